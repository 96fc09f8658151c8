#pragma once

namespace Corvane::EngineCore {

/// One of the kernel's devices beside the graphics. Each class has a `GetInstance`, the way to its device.
class KernelDevice {
public:
    virtual ~KernelDevice() = default;

    /// Called whenever a game's pack is about to run, also when the device runs already. False leaves it
    /// idle.
    virtual bool Init() { return true; }
    virtual void Shutdown() {}
    /// The device's step in a game frame, if it has one. The game is the kernel's current one.
    virtual void Update() {}
    /// A game pauses, stops or goes on.
    virtual void Pause(bool) {}
    /// A game begins anew.
    virtual void Reset() {}
};

}  // namespace Corvane::EngineCore
