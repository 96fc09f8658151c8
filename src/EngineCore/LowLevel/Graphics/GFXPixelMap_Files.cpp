#include "EngineCore/LowLevel/Graphics/GFXPixelMap.h"

#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Graphics/GFXTexture.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

namespace Corvane::EngineCore {

namespace {

bool OpenTexture(const String& name, const char* extension, File& file) {
    const String path = ResourceFactory::GetFilePath(Resource::kTexture, name, extension);
    return FileUtils::StaysInside(path) && file.OpenForLoad(EngineEnvironment::Get().workPath + path);
}

/// Opens the first file that the texture has, and gives its format; null when it can't be read.
const ImageUtils::FileFormat* FindFile(const String& name, File& file) {
    for (const ImageUtils::FileFormat* format : GFXTexture::GetFileFormats()) {
        if (!OpenTexture(name, format->extension, file)) continue;
        if (format->decompress) return format;
        Log::WarningF(Log::kGeneral, "Could not open file '%s' : unhandled compression type",
                      file.GetPath().GetText());
        return nullptr;
    }
    return nullptr;
}

}  // namespace

bool GFXPixelMap::CreateBrushFromTexture(const String& name, const String& textureName) {
    File file;
    const ImageUtils::FileFormat* format = FindFile(textureName, file);
    if (!format) return false;
    const uint8_t* data = file.GetStream().GetData();
    ImageUtils::Header header;
    Array<Pixel> pixels;
    if (!format->readHeader(data, file.GetSize(), header) || header.width * header.height > kMaxPixels ||
        pixels.AddEmpty(header.width * header.height) == pixels.kNone ||
        !format->decompress(data, file.GetSize(), header, &pixels.GetData()->red)) {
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

bool GFXPixelMap::Encode(const String& fileName, Buffer& file) {
    const ImageUtils::FileFormat* format = ImageUtils::FindFileFormat(fileName);
    if (!format || !format->compress || !Lock()) return false;
    const bool isEncoded = format->compress(m_width, m_height, 4, &m_pixels.GetData()->red, file);
    Unlock();
    return isEncoded;
}

bool GFXPixelMap::SaveToTexture(const String& name) {
    const uint32_t length = name.GetLength();
    const bool hasExtension = length >= 4 && name[length - 4] == '.';
    const String textureName = hasExtension ? name.Left(length - 4) : name;
    const String fileName = hasExtension ? name : name + ".tga";
    const String extension = fileName.Mid(fileName.GetLength() - 3).ToLower();

    Buffer file;
    return ResourceFactory::GetTypeByExtension(extension) == kTexture && Encode(fileName, file) &&
           GetFactory()->SaveInCache(kTexture, textureName, fileName, file);
}

}  // namespace Corvane::EngineCore
