#pragma once

#include <memory>

#include "EngineCore/LowLevel/Graphics/GFXSurface.h"
#include "EngineCore/LowLevel/Resource/Resource.h"

namespace Corvane::EngineCore {

/// A texture: loaded from an image file by its name, or made by the engine from texels or to be drawn into.
/// Row 0 is the bottom row of the picture.
class GFXTexture final : public Allocated<Memory::kTextures>, public Resource, public GFXSurface {
public:
    using Format = ImageUtils::Format;

    static Ref<GFXTexture> Create();
    /// An empty texture without a name of its own, or null.
    static Ref<GFXTexture> CreateTemporary();
    /// Whether the device takes textures of this size. The log tells why not.
    static bool CheckSize(uint32_t width, uint32_t height);

    // All of these replace the old texels. After a failure the texture is empty.

    /// Converts or unpacks texels that the device does not take. With `mipmaps` the texture gets all levels
    /// down to a single texel; compressed texels may bring them along. Sides that are no powers of two allow
    /// no further levels.
    bool CreateFromMemory(Format format, Usage usage, uint16_t width, uint16_t height, const uint8_t* texels,
                          size_t size, bool mipmaps);
    /// White unless there are texels, in the bytes R, G, B (, A).
    bool CreateColor32(uint16_t width, uint16_t height, Usage usage, const uint8_t* texels = nullptr) {
        return CreateColor(ImageUtils::kRGBA, width, height, usage, texels);
    }
    bool CreateColor24(uint16_t width, uint16_t height, Usage usage, const uint8_t* texels = nullptr) {
        return CreateColor(ImageUtils::kRGB, width, height, usage, texels);
    }
    /// Many devices only have depth textures of 16 bits, or none. Render buffers work everywhere.
    bool CreateDepth32(uint16_t width, uint16_t height, Usage usage) {
        return CreateDepth(ImageUtils::kDepth32, width, height, usage);
    }
    bool CreateDepth24(uint16_t width, uint16_t height, Usage usage) {
        return CreateDepth(ImageUtils::kDepth24, width, height, usage);
    }
    bool CreateDepth16(uint16_t width, uint16_t height, Usage usage) {
        return CreateDepth(ImageUtils::kDepth16, width, height, usage);
    }
    /// What a texture's file may be, in the order in which it is looked for. Games begin with what the device
    /// takes as it is, editors with what people paint.
    static Array<const ImageUtils::FileFormat*> GetFileFormats();
    /// The file's ending tells its format. A JPEG file is decoded on a thread of its own: the texture stays
    /// as it is until `FinishLoading` finds it done.
    bool CreateFromFile(const String& path);
    void Destroy();

    /// Replaces a rectangle of an uncompressed texture. A width or height of 0 stands for the texture's.
    bool UpdateData(const uint8_t* texels, uint16_t x = 0, uint16_t y = 0, uint16_t width = 0,
                    uint16_t height = 0);

    bool Load() override;
    bool FinishLoading() override;
    uint32_t ComputeDeviceMemoryUsed() const override;
    /// Files are read again. Other textures are white until their owner fills them.
    bool AllocDeviceData(bool upload) override;

private:
    GFXTexture() : Resource(kTexture) {}

    static bool IsDeviceReady();
    /// Down to a single texel, where the device and the sides allow it.
    static uint8_t GetPossibleLevelCount(uint32_t width, uint32_t height);
    bool CreateColor(Format format, uint16_t width, uint16_t height, Usage usage, const uint8_t* texels);
    bool CreateDepth(Format format, uint16_t width, uint16_t height, Usage usage);

    bool LoadNewerExport();
    bool LoadFileOf(const char* extension);
    /// The same as `CreateFromFile`, but the old texels stay until there are new ones.
    bool ReadFile(const String& path);
    bool CreateFromContainer(File& file, const ImageUtils::FileFormat& fileFormat);
    bool CreateFromPicture(File& file, const ImageUtils::FileFormat& fileFormat);
    bool CreateFromJPG(File& file);

    std::unique_ptr<ImageUtils::JPGDecompressor> m_decoder;
};

}  // namespace Corvane::EngineCore
