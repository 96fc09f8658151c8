#include "EngineCore/LowLevel/Graphics/GFXTexture.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

namespace Corvane::EngineCore {

namespace {

using Format = ImageUtils::Format;

/// The format of texels once they are unpacked.
Format GetPlainFormat(Format format) {
    switch (format) {
        case ImageUtils::kRGB:
        case ImageUtils::kBGR:
        case ImageUtils::kDXT1:
        case ImageUtils::kPVRTC2:
        case ImageUtils::kPVRTC4:
        case ImageUtils::kETC1:
            return ImageUtils::kRGB;
        default:
            return ImageUtils::kRGBA;
    }
}

/// Fills `levels` with the unpacked texels and the smaller levels that follow from them.
bool MakeLevels(Format format, uint32_t width, uint32_t height, const uint8_t* texels, size_t size,
                uint32_t levelCount, Buffer& levels) {
    const Format plainFormat = GetPlainFormat(format);
    const uint32_t bytesPerTexel = plainFormat == ImageUtils::kRGB ? 3 : 4;
    if (!levels.SetDataSize(ImageUtils::GetLevelsSize(width, height, bytesPerTexel, levelCount))) {
        Log::WarningF(Log::kGeneral, "Could not allocate memory for texture (%dx%d)", int(width),
                      int(height));
        return false;
    }

    uint8_t* texel = levels.GetData();
    const uint32_t levelSize = width * height * bytesPerTexel;
    const bool isCompressed = format > ImageUtils::kABGR4;
    const bool isUnpacked =
        isCompressed
            ? ImageUtils::DecompressLevel(format, width, height, texels, uint32_t(size), texel)
            : size >= levelSize && ImageUtils::Convert(width, height, texels, format, texel, plainFormat);
    if (isUnpacked) ImageUtils::MakeSmallerLevels(width, height, bytesPerTexel, levelCount, texel);
    return isUnpacked;
}

/// Completes a chain of DXT levels that ends early, from the last one that is there.
bool AddSmallestLevels(Format format, uint32_t width, uint32_t height, const uint8_t* texels, size_t size,
                       uint32_t levelCount, Buffer& levels) {
    const auto getSide = [](uint32_t side, uint32_t level) { return std::max(side >> level, 1u); };
    const auto getSize = [&](uint32_t level) {
        return ImageUtils::GetCompressedSize(format, getSide(width, level), getSide(height, level));
    };
    uint32_t known = 0, knownSize = 0, lastSize = 0;
    for (; known < levelCount && knownSize + getSize(known) <= size; ++known) {
        lastSize = getSize(known);
        knownSize += lastSize;
    }
    if (known == 0 || known == levelCount || !levels.AddData(knownSize, texels)) return false;

    Buffer plainLevels;
    const uint32_t last = known - 1;
    if (!MakeLevels(format, getSide(width, last), getSide(height, last), texels + knownSize - lastSize,
                    lastSize, levelCount - last, plainLevels)) {
        return false;
    }
    const uint32_t bytesPerTexel = GetPlainFormat(format) == ImageUtils::kRGB ? 3 : 4;
    const uint8_t* texel = plainLevels.GetData();
    for (uint32_t level = known; level < levelCount; ++level) {
        texel += getSide(width, level - 1) * getSide(height, level - 1) * bytesPerTexel;
        const uint32_t end = levels.GetSize();
        if (!levels.AddData(getSize(level), nullptr)) return false;
        ImageUtils::CompressLevel(format, getSide(width, level), getSide(height, level), texel,
                                  levels.GetData() + end);
    }
    return true;
}

}  // namespace

Ref<GFXTexture> GFXTexture::Create() {
    return TakeNew(new GFXTexture, "texture.");
}

Ref<GFXTexture> GFXTexture::CreateTemporary() {
    ResourceFactory* factory = GetFactory();
    return Ref<GFXTexture>::Adopt(
        factory ? static_cast<GFXTexture*>(factory->CreateTemporaryResource(kTexture)) : nullptr);
}

bool GFXTexture::IsDeviceReady() {
    const GFXDevice* device = GFXDevice::GetInstance();
    if (device && device->IsInitialized()) return true;
    Log::Warning(Log::kGeneral, "Graphic device not initialized");
    return false;
}

bool GFXTexture::CheckSize(uint32_t width, uint32_t height) {
    if (width == 0 || height == 0 || !IsDeviceReady()) return false;
    const GFXCapabilities& can = GFXDevice::GetInstance()->GetCapabilities();
    const bool isPowerOfTwo = std::has_single_bit(width) && std::has_single_bit(height);
    if (!isPowerOfTwo && !can.nonPowerOfTwoTextures) {
        Log::Warning(Log::kGeneral, "Graphic device does not support non power of two textures");
        return false;
    }
    if (std::max(width, height) > can.maxTextureSize) {
        Log::WarningF(Log::kGeneral, "Graphic device does not support textures of %dx%d", int(width),
                      int(height));
        return false;
    }
    return true;
}

uint8_t GFXTexture::GetPossibleLevelCount(uint32_t width, uint32_t height) {
    const bool canHalve = std::has_single_bit(width) && std::has_single_bit(height) &&
                          GFXDevice::GetInstance()->GetCapabilities().mipmaps;
    return uint8_t(canHalve ? std::bit_width(std::max(width, height)) : 1);
}

bool GFXTexture::CreateFromMemory(Format format, Usage usage, uint16_t width, uint16_t height,
                                  const uint8_t* texels, size_t size, bool mipmaps) {
    Destroy();
    if (!texels || !CheckSize(width, height)) return false;
    const GFXCapabilities& can = GFXDevice::GetInstance()->GetCapabilities();
    const uint8_t levelCount = mipmaps ? GetPossibleLevelCount(width, height) : 1;
    mipmaps = levelCount > 1;

    // Compressed texels come with all their levels, or with too few: the chain must be whole.
    const bool isCompressed = format > ImageUtils::kABGR4;
    if ((!mipmaps || isCompressed) &&
        CreateDeviceData(format, usage, width, height, levelCount, texels, size)) {
        return true;
    }
    Buffer levels;
    const bool isDXT = format >= ImageUtils::kDXT1 && format <= ImageUtils::kDXT5;
    if (mipmaps && isDXT && can.s3tcTextures &&
        AddSmallestLevels(format, width, height, texels, size, levelCount, levels)) {
        return CreateDeviceData(format, usage, width, height, levelCount, levels.GetData(), levels.GetSize());
    }
    return MakeLevels(format, width, height, texels, size, levelCount, levels) &&
           CreateDeviceData(GetPlainFormat(format), usage, width, height, levelCount, levels.GetData(),
                            levels.GetSize());
}

bool GFXTexture::CreateColor(Format format, uint16_t width, uint16_t height, Usage usage,
                             const uint8_t* texels) {
    Destroy();
    if (usage >= kRenderBuffer) return false;
    const size_t size = GFXDevice::GetTextureLevelSize(format, width, height);
    Buffer white;
    if (!texels) {
        // Draws never write alpha: what they draw into must be opaque from the start.
        if (!CheckSize(width, height) || !white.SetDataSize(uint32_t(size))) return false;
        std::memset(white.GetData(), 255, size);
        texels = white.GetData();
    }
    return CreateFromMemory(format, usage, width, height, texels, size, false);
}

bool GFXTexture::CreateDepth(Format format, uint16_t width, uint16_t height, Usage usage) {
    Destroy();
    return CheckSize(width, height) && CreateDeviceData(format, usage, width, height, 1, nullptr, 0);
}

void GFXTexture::Destroy() {
    // Waits for a thread that is still decoding.
    m_decoder.reset();
    DestroyDeviceData();
}

bool GFXTexture::UpdateData(const uint8_t* texels, uint16_t x, uint16_t y, uint16_t width, uint16_t height) {
    if (width == 0) width = GetWidth();
    if (height == 0) height = GetHeight();
    if (!GetDeviceTexture() || x + width > GetWidth() || y + height > GetHeight()) return false;
    GFXDevice& device = *GFXDevice::GetInstance();
    if (!device.UpdateHardwareTexture2D(GetDeviceTexture(), 0, x, y, width, height, texels, GetFormat()))
        return false;
    if (GetMipCount() > 1) device.UpdateHardwareMipmaps(GetDeviceTexture());
    return true;
}

bool GFXTexture::FinishLoading() {
    if (!m_decoder) return true;
    if (m_decoder->IsRunning()) return false;
    const std::unique_ptr<ImageUtils::JPGDecompressor> decoder = std::move(m_decoder);
    if (!decoder->GetPixels() ||
        !CreateDeviceData(ImageUtils::kRGB, kStatic, uint16_t(decoder->GetWidth()),
                          uint16_t(decoder->GetHeight()), uint8_t(decoder->GetLevelCount()),
                          decoder->GetPixels(), decoder->GetPixelsSize())) {
        DestroyDeviceData();
        Log::WarningF(Log::kLoadSave, "Could not load texture '%s'", GetName().GetText());
    }
    return true;
}

uint32_t GFXTexture::ComputeDeviceMemoryUsed() const {
    // The device gives render buffers 16 bits of depth, whatever was asked for.
    const Format format = GetUsage() == kRenderBuffer ? ImageUtils::kDepth16 : GetFormat();
    size_t size = 0;
    for (uint32_t level = 0; level < GetMipCount(); ++level) {
        size += GFXDevice::GetTextureLevelSize(format, std::max(GetWidth() >> level, 1),
                                               std::max(GetHeight() >> level, 1));
    }
    return uint32_t(size);
}

bool GFXTexture::AllocDeviceData(bool upload) {
    // One that is still being decoded comes to the device later.
    if (m_decoder) return true;
    if (HasFlag(kPersistent)) return Reload();
    const bool isColor = GetFormat() == ImageUtils::kRGB || GetFormat() == ImageUtils::kRGBA;
    return isColor ? CreateColor(GetFormat(), GetWidth(), GetHeight(), GetUsage(), nullptr)
                   : GFXSurface::AllocDeviceData(upload);
}

}  // namespace Corvane::EngineCore
