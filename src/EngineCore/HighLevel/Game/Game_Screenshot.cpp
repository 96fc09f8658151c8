#include "EngineCore/HighLevel/Game/Game.h"

#include <cstring>

#include "EngineCore/HighLevel/Services/EngineServices.h"
#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "EngineCore/LowLevel/Core/ImageUtils.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Graphics/GFXRenderTarget.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

namespace Corvane::EngineCore {

namespace {

constexpr uint32_t kBytesPerPixel = 3;

/// Rows of pixels, the bottom one first.
struct Picture {
    uint32_t width = 0;
    uint32_t height = 0;
    Buffer pixels;

    Picture(uint32_t width, uint32_t height) : width(width), height(height) {
        pixels.SetDataSize(width * height * kBytesPerPixel);
    }
    bool IsEmpty() const { return pixels.IsEmpty(); }
    uint8_t* At(uint32_t x, uint32_t y) {
        return pixels.GetData() + (size_t(y) * width + x) * kBytesPerPixel;
    }
};

/// The frame that was drawn last; it has not been shown yet.
Picture ReadFrame(GFXRenderTarget& target) {
    Picture picture(target.GetWidth(), target.GetHeight());
    const auto buffer = GFXPixelBuffer::Create(picture.width * picture.height, GFXPixelBuffer::kRGB);
    const bool succeeded = !picture.IsEmpty() && buffer &&
                           target.CopyToPixelBuffer(buffer, 0, 0, target.GetWidth(), target.GetHeight()) &&
                           buffer->Lock(GFXBuffer::kRead);
    if (!succeeded) return Picture(0, 0);
    std::memcpy(picture.pixels.GetData(), buffer->GetLocked(), picture.pixels.GetSize());
    buffer->Unlock();
    return picture;
}

Picture Resize(Picture&& picture, uint32_t width, uint32_t height) {
    if (width == 0 || height == 0 || (width == picture.width && height == picture.height))
        return std::move(picture);
    Picture resized(width, height);
    const bool succeeded =
        !resized.IsEmpty() &&
        ImageUtils::Resample(picture.width, picture.height, kBytesPerPixel, picture.pixels.GetData(), width,
                             height, resized.pixels.GetData());
    return succeeded ? std::move(resized) : Picture(0, 0);
}

/// From how the device draws the picture on a turned screen to how the user sees it.
Picture TurnUpright(Picture&& picture, ScreenRotation rotation) {
    if (rotation == ScreenRotation()) return std::move(picture);
    const bool isOnItsSide = rotation.IsOnItsSide();
    Picture turned(isOnItsSide ? picture.height : picture.width,
                   isOnItsSide ? picture.width : picture.height);
    if (turned.IsEmpty()) return turned;
    // From the corner that is the user's lower left one.
    const Vector2 right = rotation.ToDevice({1, 0}), up = rotation.ToDevice({0, 1});
    const Vector2 corner(right.x + up.x > 0 ? 0 : picture.width - 1,
                         right.y + up.y > 0 ? 0 : picture.height - 1);
    for (uint32_t y = 0; y < turned.height; ++y) {
        for (uint32_t x = 0; x < turned.width; ++x) {
            const Vector2 source = corner + right * x + up * y;
            std::memcpy(turned.At(x, y), picture.At(uint32_t(source.x), uint32_t(source.y)), kBytesPerPixel);
        }
    }
    return turned;
}

bool Encode(const Picture& picture, const String& extension, Buffer& file) {
    const ImageUtils::FileFormat* format = ImageUtils::FindFileFormat(extension);
    if (format && format->compress) {
        return format->compress(picture.width, picture.height, kBytesPerPixel, picture.pixels.GetData(),
                                file);
    }
    Log::WarningF(Log::kGame, "Screenshots can't be saved as '%s' files", extension.GetText());
    return false;
}

}  // namespace

bool Game::TakeScreenshot(const String& name, bool toTexture, uint16_t width, uint16_t height) {
    GFXDevice& device = *GFXDevice::GetInstance();
    if (!device.IsInitialized() || !GetCurrentPlayer() || !FileUtils::StaysInside(name)) return false;
    if (!toTexture && !m_hostCallbacks.screenshot) return false;

    String baseName = name, extension = ".tga";
    const uint32_t length = name.GetLength();
    if (length > 4 && name[length - 4] == '.') {
        extension = name.Mid(length - 4).ToLower();
        baseName = name.Left(length - 4);
    }

    const Picture picture = TurnUpright(Resize(ReadFrame(*device.GetDefaultRenderTarget()), width, height),
                                        device.GetViewportRotation());
    Buffer file;
    if (picture.IsEmpty() || !Encode(picture, extension, file)) return false;
    if (toTexture) {
        return Resource::GetFactory()->SaveInCache(Resource::kTexture, baseName, baseName + extension, file);
    }
    return m_hostCallbacks.screenshot(baseName + extension, file);
}

}  // namespace Corvane::EngineCore
