#pragma once

#include "EngineCore/HighLevel/Object/Object.h"
#include "EngineCore/HighLevel/Object/StoredSection.h"

namespace Corvane::EngineCore {

/// Stands for a controller of a kind that the engine doesn't run yet: it does nothing, and keeps its record.
class StoredController : public ObjectController, public Allocated<Memory::kGeneral> {
public:
    using ObjectController::ObjectController;

    bool Load(File& file, uint8_t version) override;
    bool Save(File& file) const override { return m_section.Save(file); }
    bool Copy(const ObjectController& source) override;

protected:
    const Buffer& GetContent() const { return m_section.GetContent(); }

private:
    /// Records are written in the newest form: gives that to one of an older version.
    virtual void Upgrade(Buffer& /*content*/, uint8_t /*version*/) const {}

    StoredSection m_section;
};

class StoredDYNController : public StoredController {
public:
    using StoredController::StoredController;

private:
    void Upgrade(Buffer& content, uint8_t version) const override;
};

/// Of no use without the bank whose name begins its record.
class StoredBankController : public StoredController {
public:
    using StoredController::StoredController;

    bool IsUseful() const override;
};

class StoredAnimController : public StoredBankController {
public:
    using StoredBankController::StoredBankController;

private:
    void Upgrade(Buffer& content, uint8_t version) const override;
};

class StoredSoundController : public StoredBankController {
public:
    using StoredBankController::StoredBankController;

private:
    void Upgrade(Buffer& content, uint8_t version) const override;
};

}  // namespace Corvane::EngineCore
