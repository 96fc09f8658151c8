#pragma once

namespace Corvane::EngineCore {

/// Something with data on the GPU, which the GL forgets when its context is lost. Every such object is known
/// for as long as it lives, so that its data can be made again.
class GFXDeviceObject {
public:
    GFXDeviceObject(const GFXDeviceObject&) = delete;
    GFXDeviceObject& operator=(const GFXDeviceObject&) = delete;

    virtual void FreeDeviceData() = 0;
    /// False when the device refuses. With `upload`, the new data is filled from system memory.
    virtual bool AllocDeviceData(bool upload) = 0;

    /// Frees, then makes again, the device data of every living object. The device's own part of the recovery
    /// is `GFXDevice::HandleGraphicContextLoss`, which calls this first.
    static void RestoreAll();
    /// The device goes; what is still there must not use it any more.
    static void FreeAll();

protected:
    GFXDeviceObject();
    virtual ~GFXDeviceObject();

private:
    GFXDeviceObject* m_previous;
    GFXDeviceObject* m_next = nullptr;
};

}  // namespace Corvane::EngineCore
