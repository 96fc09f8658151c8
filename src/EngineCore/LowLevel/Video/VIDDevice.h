#pragma once

#include "EngineCore/LowLevel/Core/KernelDevice.h"
#include "EngineCore/LowLevel/Core/Memory.h"

namespace Corvane::EngineCore {

class GFXPixelMap;

/// Shows players what their camera sees. Nothing here can ask a camera: there is no device, and a capture
/// never starts. What games wish for is kept all the same.
class VIDDevice final : public KernelDevice, public Allocated<Memory::kGeneral> {
public:
    struct Wishes {
        uint8_t rate = 15;
        uint16_t width = 320;
        uint16_t height = 240;
        uint8_t device = 0;
    };

    VIDDevice() { s_instance = this; }
    VIDDevice(const VIDDevice&) = delete;
    VIDDevice& operator=(const VIDDevice&) = delete;
    ~VIDDevice() override { s_instance = nullptr; }

    /// For `Kernel::SetDeviceCreator`.
    static KernelDevice* Create() { return new VIDDevice; }
    /// Null when there is none.
    static VIDDevice* GetInstance() { return s_instance; }

    void Reset() override { wishes = {}; }

    static bool StartCapture(GFXPixelMap*) { return false; }

    Wishes wishes;
    bool isMirrored = true;

private:
    static inline VIDDevice* s_instance = nullptr;
};

}  // namespace Corvane::EngineCore
