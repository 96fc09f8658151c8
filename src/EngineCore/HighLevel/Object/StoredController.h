#pragma once

#include "EngineCore/HighLevel/Object/Object.h"
#include "EngineCore/HighLevel/Object/StoredSection.h"

namespace Corvane::EngineCore {

/// Stands for a controller of a kind that the engine doesn't run yet: it does nothing, and keeps its record.
class StoredController : public ObjectController, public Allocated<Memory::kGeneral> {
public:
    using ObjectController::ObjectController;

    bool Load(File& file, uint8_t version) override;
    bool Save(File& file) const override;
    bool Copy(const ObjectController& source) override;

protected:
    const Buffer& GetContent() const { return m_section.GetContent(); }

private:
    StoredSection m_section;
    uint8_t m_version = Object::kRecordVersion;
};

/// The same for controllers that are of no use without the bank whose name begins their record.
class StoredBankController : public StoredController {
public:
    using StoredController::StoredController;

    bool IsUseful() const override;
};

}  // namespace Corvane::EngineCore
