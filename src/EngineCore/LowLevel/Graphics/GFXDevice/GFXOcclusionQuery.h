#pragma once

#include <cstdint>

#include "EngineCore/LowLevel/Graphics/GFXDeviceObject.h"

namespace Corvane::EngineCore {

/// Asks the GPU whether anything of some draws is seen. The answer comes later.
class GFXOcclusionQuery final : public GFXDeviceObject {
public:
    enum Answer : uint8_t { kPending, kHidden, kSeen };

    GFXOcclusionQuery() = default;
    ~GFXOcclusionQuery() override { FreeDeviceData(); }

    /// What is drawn between these two is asked for. One query at a time; false when the GPU can't answer.
    bool Begin();
    void End();
    /// Of the last question. What can't be told is seen.
    Answer GetAnswer();

    /// A question that was asked before is forgotten.
    void FreeDeviceData() override;
    bool AllocDeviceData(bool) override { return true; }

private:
    uint32_t m_name = 0;
};

}  // namespace Corvane::EngineCore
