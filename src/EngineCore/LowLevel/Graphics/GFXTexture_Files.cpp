#include "EngineCore/LowLevel/Graphics/GFXTexture.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "EngineCore/LowLevel/Core/Compressor.h"
#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

namespace Corvane::EngineCore {

namespace {

/// Unpacks the levels of a DDZ file.
bool Inflate(File& file, const ImageUtils::Header& header, Buffer& levels) {
    const uint32_t mipCount = header.format < ImageUtils::kDXT1 ? 1 : header.mipCount;
    uint32_t needed = 0;
    for (uint32_t level = 0; level < mipCount; ++level) {
        const uint32_t width = std::max(header.width >> level, 1u);
        const uint32_t height = std::max(header.height >> level, 1u);
        const uint32_t compressed = ImageUtils::GetCompressedSize(header.format, width, height);
        needed += compressed ? compressed : width * height * header.bytesPerPixel;
    }
    if (!levels.SetDataSize(needed)) return false;
    uint32_t size = needed;
    const bool isWhole =
        Compressor::DecompressZLIB(file.GetStream().GetData() + header.dataOffset,
                                   file.GetSize() - header.dataOffset, levels.GetData(), size);
    // More may follow what is needed.
    return (isWhole || size == needed) && levels.SetDataSize(size);
}

bool WarnOfSize(const File& file) {
    Log::WarningF(Log::kLoadSave, "Invalid size image file : '%s'", file.GetPath().GetText());
    return false;
}

/// Says what is wrong with a file of another kind.
bool CheckTGA(File& file) {
    constexpr uint32_t kHeaderSize = 18;
    if (file.GetSize() < kHeaderSize) return WarnOfSize(file);

    const char* path = file.GetPath().GetText();
    const uint8_t* data = file.GetStream().GetData();
    const uint8_t colorMapType = data[1], imageType = data[2], depth = data[16];
    if (imageType != 2 && imageType != 10) {
        Log::WarningF(Log::kLoadSave, "Unknown TGA image format (%d) : '%s'", imageType, path);
        return false;
    }
    if (colorMapType != 0 || (depth != 24 && depth != 32)) {
        Log::WarningF(Log::kLoadSave, "Unknown TGA image format (%d/%d) : '%s'", colorMapType, depth, path);
        return false;
    }
    if (data[8] || data[9] || data[10] || data[11]) {
        Log::WarningF(Log::kLoadSave, "TGA internal offset not supported, image wil be incorrect : '%s'",
                      path);
    }
    return true;
}

/// Pictures are stretched to powers of two. The largest shrink: a small file could take gigabytes.
uint32_t GetTextureSide(uint32_t side) {
    constexpr uint32_t kLargestSide = 8192;
    return std::min(std::bit_ceil(side), kLargestSide);
}

}  // namespace

bool GFXTexture::Load() {
    if (!IsDeviceReady()) return false;
    const auto load = [this](const ImageUtils::FileFormat* format) { return LoadFileOf(format->extension); };
    const Array<const ImageUtils::FileFormat*> formats = GetFileFormats();
    if (!LoadNewerExport() && std::none_of(formats.begin(), formats.end(), load)) {
        Destroy();
        Log::WarningF(Log::kLoadSave, "Could not load texture '%s'", GetName().GetText());
        return false;
    }
    LoadEditionData();
    return true;
}

Array<const ImageUtils::FileFormat*> GFXTexture::GetFileFormats() {
    Array<const ImageUtils::FileFormat*> formats;
    for (const ImageUtils::FileFormat& format : ImageUtils::GetTextureFormats()) formats.Add(&format);
    if (EngineEnvironment::Get().mode == EngineEnvironment::Mode::kEditor) return formats;
    std::reverse(formats.begin(), formats.end());
    // What the device must have unpacked is better than no texture.
    const GFXDevice* device = GFXDevice::GetInstance();
    std::stable_partition(formats.begin(), formats.end(), [device](const ImageUtils::FileFormat* format) {
        return !format->container || (device && device->HasTextureFormat(format->container->firstFormat));
    });
    return formats;
}

/// Editors write a DDS file beside the picture from which it is made.
bool GFXTexture::LoadNewerExport() {
    const EngineEnvironment& environment = EngineEnvironment::Get();
    if (environment.mode != EngineEnvironment::Mode::kEditor) return false;
    const auto getPath = [this](const String& base, const char* extension) {
        return base + ResourceFactory::GetFilePath(kTexture, GetName(), extension);
    };
    const String& exportPath =
        environment.overridePath.IsEmpty() ? environment.workPath : environment.overridePath;
    const String exported = getPath(exportPath, "dds");
    FileUtils::FileTime sourceTime, exportTime;
    const bool isExportNewer =
        FileUtils::GetFileLastWriteTime(getPath(environment.workPath, "tga"), sourceTime) &&
        FileUtils::GetFileLastWriteTime(exported, exportTime) &&
        FileUtils::CompareFileTime(sourceTime, exportTime) < 0;
    return isExportNewer && ReadFile(exported);
}

bool GFXTexture::LoadFileOf(const char* extension) {
    const EngineEnvironment& environment = EngineEnvironment::Get();
    const String path = ResourceFactory::GetFilePath(kTexture, GetName(), extension);
    return (!environment.overridePath.IsEmpty() && ReadFile(environment.overridePath + path)) ||
           ReadFile(environment.workPath + path);
}

bool GFXTexture::CreateFromFile(const String& path) {
    if (ReadFile(path)) return true;
    Destroy();
    return false;
}

bool GFXTexture::ReadFile(const String& path) {
    m_decoder.reset();
    const ImageUtils::FileFormat* format = ImageUtils::FindFileFormat(path);
    const String extension = format ? format->extension : "";
    if (ResourceFactory::GetTypeByExtension(extension) != kTexture) {
        Log::Warning(Log::kLoadSave, "Unknown texture file format");
        return false;
    }
    File file;
    if (!file.OpenForLoad(path)) return false;
    if (format->container) return CreateFromContainer(file, *format);
    if (extension == "jpg") return CreateFromJPG(file);
    return (extension != "tga" || CheckTGA(file)) && CreateFromPicture(file, *format);
}

bool GFXTexture::CreateFromContainer(File& file, const ImageUtils::FileFormat& fileFormat) {
    const ImageUtils::Container& container = *fileFormat.container;
    const char* path = file.GetPath().GetText();
    const uint8_t* data = file.GetStream().GetData();
    uint32_t size = file.GetSize();
    if (size < container.tagOffset + 4) return false;
    if (std::memcmp(data + container.tagOffset, container.tag, 4) != 0) {
        Log::WarningF(Log::kLoadSave, "The file \"%s\" doesn't appear to be a valid .%s file !", path,
                      fileFormat.extension);
        return false;
    }
    ImageUtils::Header header;
    const bool isValid = fileFormat.readHeader(data, size, header);
    if (header.format < container.firstFormat || header.format > container.lastFormat) {
        Log::WarningF(Log::kLoadSave, "The file \"%s\" doesn't appear to be %s !", path, container.formats);
        return false;
    }
    if (isValid && !CheckSize(header.width, header.height)) return false;
    Buffer levels;
    if (!isValid || (container.isDeflated && !Inflate(file, header, levels))) {
        Log::WarningF(Log::kLoadSave, "The file \"%s\" is damaged !", path);
        return false;
    }
    if (container.lastFormat == ImageUtils::kDXT5 && std::min(header.width, header.height) < 8) {
        Log::WarningF(
            Log::kLoadSave,
            "The file \"%s\" has a width and/or height smaller than 8, this may crash on some systems", path);
    }
    data = container.isDeflated ? levels.GetData() : data + header.dataOffset;
    size = container.isDeflated ? levels.GetSize() : size - header.dataOffset;
    // These files put blue first.
    const Format format = header.format == ImageUtils::kRGB    ? ImageUtils::kBGR
                          : header.format == ImageUtils::kARGB ? ImageUtils::kBGRA
                                                               : header.format;
    return CreateFromMemory(format, kStatic, uint16_t(header.width), uint16_t(header.height), data, size,
                            header.mipCount > 1);
}

bool GFXTexture::CreateFromPicture(File& file, const ImageUtils::FileFormat& fileFormat) {
    const char* path = file.GetPath().GetText();
    const uint8_t* data = file.GetStream().GetData();
    const uint32_t size = file.GetSize();
    ImageUtils::Header header;
    if (!fileFormat.readHeader(data, size, header)) return WarnOfSize(file);
    const uint32_t width = GetTextureSide(header.width), height = GetTextureSide(header.height);
    if (!CheckSize(width, height)) return false;

    Buffer pixels;
    if (!pixels.SetDataSize(header.width * header.height * header.bytesPerPixel)) return false;
    if (!fileFormat.decompress(data, size, header, pixels.GetData())) return WarnOfSize(file);
    if (width != header.width || height != header.height) {
        Log::WarningF(Log::kLoadSave, "Bad texture size (%dx%d) : '%s'", int(header.width),
                      int(header.height), path);
        Buffer resampled;
        if (!resampled.SetDataSize(width * height * header.bytesPerPixel)) return false;
        ImageUtils::Resample(header.width, header.height, header.bytesPerPixel, pixels.GetData(), width,
                             height, resampled.GetData());
        pixels.Swap(resampled);
    }
    const Format format = header.bytesPerPixel == 4 ? ImageUtils::kRGBA : ImageUtils::kRGB;
    return CreateFromMemory(format, kStatic, uint16_t(width), uint16_t(height), pixels.GetData(),
                            pixels.GetSize(), true);
}

bool GFXTexture::CreateFromJPG(File& file) {
    Buffer& data = file.GetStream();
    ImageUtils::Header header;
    if (!ImageUtils::ReadHeaderInfosJPG(data.GetData(), data.GetSize(), header)) return false;
    const uint32_t width = GetTextureSide(header.width), height = GetTextureSide(header.height);
    if (!CheckSize(width, height)) return false;

    m_decoder = std::make_unique<ImageUtils::JPGDecompressor>(std::move(data), width, height,
                                                              GetPossibleLevelCount(width, height));
    if (ResourceFactory* factory = GetFactory(); factory && m_decoder->Start()) {
        factory->AddPendingResource(this);
        return true;
    }
    m_decoder->Run();
    FinishLoading();
    return GetDeviceTexture() != 0;
}

}  // namespace Corvane::EngineCore
