#pragma once

#include "EngineCore/LowLevel/Core/Memory.h"

namespace Corvane::EngineCore {

/// One of the kernel's input, sound and picture devices.
class KernelDevice {
public:
    virtual ~KernelDevice() = default;

    /// Called when a game's pack is about to run; false leaves the device idle.
    virtual bool Init() { return true; }
    virtual void Shutdown() {}
    /// Once per game frame.
    virtual void Update() {}
    virtual void Pause(bool) {}
    virtual void Reset() {}
};

}  // namespace Corvane::EngineCore
