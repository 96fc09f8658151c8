#pragma once

namespace Corvane::EngineCore {

/// One of the kernel's devices beside the graphics.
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

/// What the classes of devices derive from. There is one device of each, which they know.
template <typename T>
class KernelDeviceOf : public KernelDevice {
public:
    KernelDeviceOf(const KernelDeviceOf&) = delete;
    KernelDeviceOf& operator=(const KernelDeviceOf&) = delete;
    ~KernelDeviceOf() override { s_instance = nullptr; }

    /// For `Kernel::SetDeviceCreator`.
    static KernelDevice* Create() { return new T; }
    /// Null when there is none.
    static T* GetInstance() { return static_cast<T*>(s_instance); }

protected:
    KernelDeviceOf() { s_instance = this; }

private:
    static inline KernelDeviceOf* s_instance = nullptr;
};

}  // namespace Corvane::EngineCore
