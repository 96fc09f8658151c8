#include "EngineCore/LowLevel/Graphics/GFXPixelMap.h"

#include <span>

#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

namespace Corvane::EngineCore {

namespace {

struct Codec {
    const char* extension;
    decltype(&ImageUtils::ReadHeaderInfosTGA) readHeader;
    decltype(&ImageUtils::DecompressTGA) decompress;
};

constexpr Codec kDDS = {"dds", ImageUtils::ReadHeaderInfosDDS, ImageUtils::DecompressDDS};
constexpr Codec kPVR = {"pvr", ImageUtils::ReadHeaderInfosPVR, ImageUtils::DecompressPVR};
constexpr Codec kJPG = {"jpg", ImageUtils::ReadHeaderInfosJPG, ImageUtils::DecompressJPG};
constexpr Codec kTGA = {"tga", ImageUtils::ReadHeaderInfosTGA, ImageUtils::DecompressTGA};
constexpr Codec kRuntimeOrder[] = {kDDS, kPVR, kJPG, kTGA};
constexpr Codec kEditorOrder[] = {kTGA, kJPG, kDDS};

bool OpenTexture(const String& name, const char* extension, File& file) {
    const String path = ResourceFactory::GetFilePath(Resource::kTexture, name, extension);
    return FileUtils::StaysInside(path) && file.OpenForLoad(EngineEnvironment::Get().workPath + path);
}

/// Opens the first file that the texture has, and gives its codec; null when there is none that can be read.
const Codec* FindFile(const String& name, File& file) {
    const bool isRuntime = EngineEnvironment::Get().mode == EngineEnvironment::Mode::kRuntime;
    const bool isPacked = isRuntime && OpenTexture(name, "ddz", file);
    const std::span<const Codec> codecs =
        isRuntime ? std::span<const Codec>(kRuntimeOrder) : std::span<const Codec>(kEditorOrder);
    for (const Codec& codec : codecs) {
        if (!isPacked && OpenTexture(name, codec.extension, file)) return &codec;
    }
    if (isPacked || OpenTexture(name, "ddz", file)) {
        Log::WarningF(Log::kGeneral, "Could not open file '%s' : unhandled compression type",
                      file.GetPath().GetText());
    }
    return nullptr;
}

}  // namespace

bool GFXPixelMap::CreateBrushFromTexture(const String& name, const String& textureName) {
    File file;
    const Codec* codec = FindFile(textureName, file);
    if (!codec) return false;
    const uint8_t* data = file.GetStream().GetData();
    ImageUtils::Header header;
    Array<Pixel> pixels;
    if (!codec->readHeader(data, file.GetSize(), header) || header.width * header.height > kMaxPixels ||
        pixels.AddEmpty(header.width * header.height) == pixels.kNone ||
        !codec->decompress(data, file.GetSize(), header, &pixels.GetData()->red)) {
        return false;
    }
    if (header.bytesPerPixel == 3) {
        uint8_t* bytes = &pixels.GetData()->red;
        ImageUtils::Convert(header.width, header.height, bytes, ImageUtils::kRGB, bytes, ImageUtils::kRGBA);
    }
    Brush* brush = CreateEmptyBrush(name, uint16_t(header.width), uint16_t(header.height));
    if (brush) brush->pixels.Swap(pixels);
    return brush != nullptr;
}

bool GFXPixelMap::EncodeToTGA(Buffer* file) {
    if (!Lock()) return false;
    const bool isEncoded =
        ImageUtils::CompressTGA(m_width, m_height, 4, &m_pixels.GetData()->red, *file, true);
    Unlock();
    return isEncoded;
}

bool GFXPixelMap::EncodeToJPG(Buffer* file) {
    constexpr uint8_t kQuality = 90;
    if (!Lock()) return false;
    Buffer colors;
    const bool isEncoded = colors.SetDataSize(m_pixels.GetCount() * 3) &&
                           ImageUtils::Convert(m_width, m_height, &m_pixels.GetData()->red, ImageUtils::kRGBA,
                                               colors.GetData(), ImageUtils::kRGB) &&
                           ImageUtils::CompressJPG(m_width, m_height, 3, colors.GetData(), *file, kQuality);
    Unlock();
    return isEncoded;
}

bool GFXPixelMap::SaveToTexture(const String& name) {
    const uint32_t length = name.GetLength();
    const bool hasExtension = length >= 4 && name[length - 4] == '.';
    const String textureName = hasExtension ? name.Left(length - 4) : name;
    const String extension = hasExtension ? name.Mid(length - 3).ToLower() : String("tga");

    Buffer file;
    const bool isEncoded = extension == "tga"   ? EncodeToTGA(&file)
                           : extension == "jpg" ? EncodeToJPG(&file)
                                                : false;
    if (!isEncoded || !s_cacheWriter) return false;
    if (!s_cacheWriter(hasExtension ? name : name + ".tga", file)) return false;
    const Ref<Resource> texture = GetFactory()->SearchResource(kTexture, textureName);
    if (texture) texture->Reload();
    return true;
}

}  // namespace Corvane::EngineCore
