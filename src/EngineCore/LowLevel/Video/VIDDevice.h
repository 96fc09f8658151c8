#pragma once

#include <string>
#include <vector>

#include "EngineCore/LowLevel/Core/KernelDevice.h"
#include "EngineCore/LowLevel/Core/Timer.h"
#include "EngineCore/LowLevel/Graphics/GFXPixelMap.h"
#include "EngineCore/LowLevel/Video/VIDDeviceThread.h"

namespace Corvane::EngineCore {

/// Shows players what their camera sees: as a texture, which any number of users share, and in a pixel map.
/// It captures from when the first of them begins until the last one stops.
class VIDDevice final : public KernelDeviceOf<VIDDevice>, public Allocated<Memory::kGeneral> {
public:
    /// What a capture begins with.
    struct Wishes {
        uint8_t rate = 15;
        uint16_t width = 320;
        uint16_t height = 240;
        uint8_t device = 0;
    };

    bool Init() override;
    void Shutdown() override { CaptureStop(); }
    void Update() override;
    void Pause(bool paused) override;
    void Reset() override;

    /// The names of the cameras. To look for them wakes them, so it is done when somebody asks.
    const std::vector<std::string>& GetCaps();
    /// Not while a capture runs.
    void CaptureSetDesiredDevice(uint8_t device);
    /// Players see themselves as in a mirror until a game wants it otherwise.
    void CaptureSetHorizontalFlip(bool flip) { m_thread.CaptureEnableHorizontalFlip(flip); }
    bool CaptureGetHorizontalFlip() const { return m_thread.IsHorizontalFlipEnabled(); }

    /// False when there is no camera, or none for this game.
    bool CaptureStart();
    /// For all. Those who use the texture see it again with the next capture.
    void CaptureStop();

    // The texture. Whoever was refused has nothing to release.

    bool CaptureToTextureAddRef();
    void CaptureToTextureRelease();
    /// With the newest picture; null when nothing captures.
    GFXTexture* CaptureGetTexture();

    // The pixel map, one at a time. Pictures that are larger stay away from it.

    bool CaptureToPixelMapStart(GFXPixelMap* pixelMap);
    void CaptureToPixelMapStop();
    GFXPixelMap* CaptureGetPixelMap() const { return m_pixelMap; }

    // Any thread may call these.

    bool CaptureGetImageSize(uint16_t& width, uint16_t& height) {
        return m_thread.CaptureGetImageSize(width, height);
    }
    bool CaptureGetImageData(std::span<uint8_t> pixels) { return m_thread.CaptureGetImageData(pixels); }

    Wishes wishes;

private:
    /// Into `m_image`.
    bool ReadImage(uint16_t& width, uint16_t& height);

    std::vector<std::string> m_caps;
    VIDDeviceThread m_thread;
    bool m_isCapturing = false;
    Buffer m_image;
    uint32_t m_textureUsers = 0;
    Ref<GFXTexture> m_texture;
    Ref<GFXPixelMap> m_pixelMap;
    Timer m_timer;
};

}  // namespace Corvane::EngineCore
