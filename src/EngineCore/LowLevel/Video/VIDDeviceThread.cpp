#include "EngineCore/LowLevel/Video/VIDDeviceThread.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "EngineCore/LowLevel/Core/ImageUtils.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

using Host::Camera;

bool VIDDeviceThread::CaptureStart(uint8_t device, uint16_t width, uint16_t height, uint8_t rate) {
    if (m_isCapturing) return true;
    // The last camera may have ended by itself.
    InternalCaptureStop();
    m_isCapturing = InternalCaptureStart(device, width, height, rate);
    if (!m_isCapturing || !Start()) CaptureStop();
    return m_isCapturing;
}

void VIDDeviceThread::CaptureStop() {
    m_isCapturing = false;
    InternalCaptureStop();
}

void VIDDeviceThread::Warn(const std::string& fault) {
    // Games may try again in every frame.
    if (!std::exchange(m_hasWarned, true))
        Log::WarningF(Log::kGeneral, "The camera can't be used: %s", fault.c_str());
}

bool VIDDeviceThread::InternalCaptureStart(uint8_t device, uint16_t width, uint16_t height, uint8_t rate) {
    std::string fault;
    m_camera = Camera::Open(device, width, height, rate, fault);
    if (!m_camera) {
        Warn(fault);
        return false;
    }

    const uint32_t cameraWidth = m_camera->GetWidth(), cameraHeight = m_camera->GetHeight();
    const float scale = std::min({1.0f, float(width) / cameraWidth, float(height) / cameraHeight});
    std::lock_guard lock(m_mutex);
    m_width = uint16_t(std::max(std::lround(cameraWidth * scale), 1l));
    m_height = uint16_t(std::max(std::lround(cameraHeight * scale), 1l));
    return ImageUtils::MakeBlack(cameraWidth, cameraHeight, m_cameraImage) &&
           ImageUtils::MakeBlack(m_width, m_height, m_image);
}

void VIDDeviceThread::InternalCaptureStop() {
    m_isStopping = true;
    Wait();
    m_isStopping = false;
    m_camera.reset();
    m_cameraImage.Empty(true);
    m_smallerImage.Empty(true);
    std::lock_guard lock(m_mutex);
    m_width = m_height = 0;
    m_image.Empty(true);
}

void VIDDeviceThread::Run() {
    Camera::Picture picture;
    std::string fault;
    while (!m_isStopping) {
        if (!m_camera->Read(picture, fault)) {
            Warn(fault);
            m_isCapturing = false;
            return;
        }
        if (!picture.data) continue;
        m_hasWarned = false;
        if (Convert(picture)) Show();
    }
}

bool VIDDeviceThread::Convert(const Camera::Picture& picture) {
    const uint32_t width = m_camera->GetWidth(), height = m_camera->GetHeight();
    uint8_t* pixels = m_cameraImage.GetData();
    const Camera::Format format = m_camera->GetFormat();
    if (format == Camera::kJPEG) {
        ImageUtils::Header header;
        return ImageUtils::ReadHeaderInfosJPG(picture.data, picture.size, header) && header.width == width &&
               header.height == height &&
               ImageUtils::DecompressJPG(picture.data, picture.size, header, pixels) &&
               ImageUtils::Convert(width, height, pixels, ImageUtils::kRGB, pixels, ImageUtils::kRGBA) &&
               (!m_flipsHorizontally || ImageUtils::Flip(width, height, 4, pixels, false));
    }

    Converter* const convert = format == Camera::kBGR24   ? RGB24ToRGB32
                               : format == Camera::kRGB16 ? RGB16ToRGBA32
                                                          : YUY2ToRGBA32;
    const uint32_t usedSize = width * (format == Camera::kBGR24 ? 3 : 2);
    const size_t rowSize = m_camera->GetRowSize();
    if (picture.size < rowSize * (height - 1) + usedSize) return false;
    for (uint32_t y = 0; y < height; ++y) {
        convert(picture.data + y * rowSize, usedSize, pixels + size_t(height - 1 - y) * width * 4,
                m_flipsHorizontally, false, width);
    }
    return true;
}

void VIDDeviceThread::Show() {
    const uint32_t width = m_camera->GetWidth(), height = m_camera->GetHeight();
    // Nobody changes the size while this runs.
    const bool isSmaller = m_width != width || m_height != height;
    if (isSmaller && !(m_smallerImage.SetDataSize(uint32_t(m_width) * m_height * 4) &&
                       ImageUtils::Resample(width, height, 4, m_cameraImage.GetData(), m_width, m_height,
                                            m_smallerImage.GetData())))
        return;
    std::lock_guard lock(m_mutex);
    m_image.Swap(isSmaller ? m_smallerImage : m_cameraImage);
}

bool VIDDeviceThread::CaptureGetImageSize(uint16_t& width, uint16_t& height) {
    std::lock_guard lock(m_mutex);
    width = m_isCapturing ? m_width : 0;
    height = m_isCapturing ? m_height : 0;
    return width > 0;
}

bool VIDDeviceThread::CaptureGetImageData(std::span<uint8_t> pixels) {
    std::lock_guard lock(m_mutex);
    if (!m_isCapturing || pixels.size() != m_image.GetSize()) return false;
    std::memcpy(pixels.data(), m_image.GetData(), pixels.size());
    return true;
}

}  // namespace Corvane::EngineCore
