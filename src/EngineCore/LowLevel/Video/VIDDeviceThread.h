#pragma once

#include <atomic>
#include <memory>
#include <span>

#include "EngineCore/LowLevel/Core/Buffer.h"
#include "EngineCore/LowLevel/Core/Thread.h"
#include "Platform/Host/Camera.h"

namespace Corvane::EngineCore {

/// Keeps the newest picture of a camera, in the bytes R, G, B, A and with the bottom row first. Any thread
/// may ask for it; one alone starts and stops the capture.
class VIDDeviceThread final : public Thread {
public:
    VIDDeviceThread() { SetName("VIDDeviceThread"); }
    ~VIDDeviceThread() override { CaptureStop(); }

    /// The camera takes the size and the rate that come nearest; larger pictures shrink to fit. False when it
    /// can't be used, which the log explains once.
    bool CaptureStart(uint8_t device, uint16_t width, uint16_t height, uint8_t rate);
    void CaptureStop();
    /// Also ends when the camera does.
    bool IsCapturing() const { return m_isCapturing; }
    void CaptureEnableHorizontalFlip(bool enable) { m_flipsHorizontally = enable; }
    bool IsHorizontalFlipEnabled() const { return m_flipsHorizontally; }

    /// False, and 0, while nothing captures.
    bool CaptureGetImageSize(uint16_t& width, uint16_t& height);
    /// Black before the first picture. False when the picture has another size by now.
    bool CaptureGetImageData(std::span<uint8_t> pixels);

    // What cameras send, turned into pixels of 3 or 4 bytes; a fourth one stays as it is. The flips reverse
    // the order of the pixels in each row, and that of the rows. The width is in pixels.

    using Converter = void(const uint8_t* source, uint32_t size, uint8_t* pixels, bool flipsHorizontally,
                           bool flipsVertically, uint32_t width);
    /// Blue comes first.
    static Converter *const RGB24ToRGB24, *const RGB24ToRGB32;
    /// 5, 6 and 5 bits, which become the highest of their bytes.
    static Converter *const RGB16ToRGB24, *const RGB16ToRGBA32;
    /// Two pixels share their colour, so the width is even.
    static Converter *const YUY2ToRGB24, *const YUY2ToRGBA32;

private:
    bool InternalCaptureStart(uint8_t device, uint16_t width, uint16_t height, uint8_t rate);
    void InternalCaptureStop();
    /// Once, until there are pictures again.
    void Warn(const std::string& fault);
    void Run() override;
    /// Into `m_cameraImage`. False when the picture is damaged.
    bool Convert(const Host::Camera::Picture& picture);
    /// Lets others see it.
    void Show();

    std::unique_ptr<Host::Camera> m_camera;
    std::atomic<bool> m_isCapturing = false;
    std::atomic<bool> m_isStopping = false;
    std::atomic<bool> m_flipsHorizontally = true;
    bool m_hasWarned = false;
    Buffer m_cameraImage;
    Buffer m_smallerImage;

    /// Guards what follows.
    Mutex m_mutex;
    uint16_t m_width = 0;
    uint16_t m_height = 0;
    Buffer m_image;
};

}  // namespace Corvane::EngineCore
