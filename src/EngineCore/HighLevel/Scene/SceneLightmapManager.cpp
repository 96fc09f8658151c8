#include "EngineCore/HighLevel/Scene/SceneLightmapManager.h"

#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/LowLevel/Core/Compressor.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"

namespace Corvane::EngineCore {

namespace {

constexpr uint8_t kVersion = 2;

/// The pixels in three bytes each. False for formats that are not shown.
bool ConvertToRGB(SceneLightmapManager::LightmapFormat format, uint32_t width, uint32_t height,
                  const Buffer& pixels, Buffer& rgb) {
    if (format == SceneLightmapManager::kRGB) rgb = pixels;
    return format == SceneLightmapManager::kRGB ||
           (format == SceneLightmapManager::kR5G6B5 && rgb.SetDataSize(width * height * 3) &&
            ImageUtils::DecompressR5G6B5(width, height, pixels.GetData(), rgb.GetData()));
}

}  // namespace

uint32_t SceneLightmapManager::Lightmap::GetSize() const {
    if (std::max(width, height) > ImageUtils::kMaxSide) return 0;
    const uint32_t bytesPerPixel = format == kRGB ? 3 : format == kR5G6B5 ? 2 : 1;
    return width * height * bytesPerPixel;
}

bool SceneLightmapManager::Lightmap::Pack(const uint8_t* pixels) {
    return Compressor::CompressZLIB(pixels, GetSize(), packedPixels);
}

bool SceneLightmapManager::Lightmap::Unpack(Buffer& pixels) const {
    uint32_t size = GetSize();
    return pixels.SetDataSize(size) &&
           Compressor::DecompressZLIB(packedPixels.GetData(), packedPixels.GetSize(), pixels.GetData(),
                                      size) &&
           size == pixels.GetSize();
}

bool SceneLightmapManager::Lightmap::UpdateTexture(const Buffer& pixels) {
    const GFXDevice* device = GFXDevice::GetInstance();
    Buffer rgb;
    if (!texture || !device || !device->IsInitialized() || !ConvertToRGB(format, width, height, pixels, rgb))
        return false;
    const uint32_t maxSide = device->GetCapabilities().maxTextureSize;
    const uint32_t shownWidth = std::min<uint32_t>(width, maxSide),
                   shownHeight = std::min<uint32_t>(height, maxSide);
    if (shownWidth != width || shownHeight != height) {
        Buffer shown;
        if (!shown.SetDataSize(shownWidth * shownHeight * 3) ||
            !ImageUtils::Resample(width, height, 3, rgb.GetData(), shownWidth, shownHeight, shown.GetData()))
            return false;
        rgb = std::move(shown);
    }
    return texture->CreateColor24(uint16_t(shownWidth), uint16_t(shownHeight), GFXTexture::kStatic,
                                  rgb.GetData());
}

GFXMeshInstance* SceneLightmapManager::GetMeshInstance(uint32_t objectID) const {
    const Object* object = GetScene()->GetObjectWithID(objectID);
    if (!object || !object->HasType(Object::kTypeShape)) return nullptr;
    GFXMeshInstance* instance = object->GetShapeAttributes()->GetMeshInstance();
    return instance && instance->GetMesh() ? instance : nullptr;
}

bool SceneLightmapManager::AddLightmap(uint32_t objectID, LightmapFormat format, uint16_t width,
                                       uint16_t height, const void* pixels) {
    Lightmap lightmap;
    lightmap.format = format;
    lightmap.width = width;
    lightmap.height = height;
    Buffer copy;
    return lightmap.GetSize() > 0 && copy.AddData(lightmap.GetSize(), pixels) &&
           lightmap.Pack(copy.GetData()) && AddLightmap(objectID, std::move(lightmap), copy);
}

bool SceneLightmapManager::AddLightmap(uint32_t objectID, Lightmap lightmap, const Buffer& pixels) {
    RemoveLightmap(objectID);
    GFXMeshInstance* instance = GetMeshInstance(objectID);
    if (!instance) return false;
    lightmap.texture = GFXTexture::CreateTemporary();
    if (lightmap.UpdateTexture(pixels)) instance->SetLightMapTexture(lightmap.texture);
    return m_lightmaps.Add(objectID, lightmap);
}

bool SceneLightmapManager::IsUsed(uint32_t objectID) const {
    const GFXMeshInstance* instance = GetMeshInstance(objectID);
    if (instance && instance->GetMesh()->HasFlag(Resource::kMissing)) return true;
    for (uint32_t i = 0; instance && i < instance->GetMesh()->GetSubsetCount(); ++i) {
        if (instance->GetLightMapVB(i)) return true;
    }
    return false;
}

void SceneLightmapManager::RemoveUnusedLightmaps() {
    for (uint32_t i = m_lightmaps.GetCount(); i-- > 0;) {
        if (!IsUsed(m_lightmaps.GetKeyAt(i))) m_lightmaps.RemoveAt(i);
    }
}

bool SceneLightmapManager::AllocDeviceData(bool) {
    // The textures were made after this object, so they have been restored by now, all white.
    for (uint32_t i = 0; i < m_lightmaps.GetCount(); ++i) {
        Lightmap& lightmap = m_lightmaps.GetValueAt(i);
        GFXMeshInstance* instance = GetMeshInstance(m_lightmaps.GetKeyAt(i));
        Buffer pixels;
        // Without a window, the shape has got none yet.
        if (instance && lightmap.Unpack(pixels) && lightmap.UpdateTexture(pixels))
            instance->SetLightMapTexture(lightmap.texture);
    }
    return true;
}

bool SceneLightmapManager::Copy(const ScenePart& source) {
    const auto& other = static_cast<const SceneLightmapManager&>(source);
    if (&other == this) return true;
    Clear();
    for (uint32_t i = 0; i < other.m_lightmaps.GetCount(); ++i) {
        const uint32_t objectID = other.m_lightmaps.GetKeyAt(i);
        const Lightmap& lightmap = other.m_lightmaps.GetValueAt(i);
        const GFXMeshInstance* instance = other.GetMeshInstance(objectID);
        Buffer pixels;
        if (instance && lightmap.Unpack(pixels) && AddLightmap(objectID, lightmap, pixels))
            GetMeshInstance(objectID)->CopyLightMapVBs(*instance);
    }
    return true;
}

// Files.

bool SceneLightmapManager::ImportLightmapFromFile(uint32_t objectID, const String& path) {
    File file;
    if (!file.OpenForLoad(path)) return false;
    const uint8_t* data = file.GetStream().GetData();
    ImageUtils::Header header;
    Buffer pixels;
    return ImageUtils::ReadHeaderInfosTGA(data, file.GetSize(), header) && header.bytesPerPixel == 3 &&
           pixels.SetDataSize(header.width * header.height * 3) &&
           ImageUtils::DecompressTGA(data, file.GetSize(), header, pixels.GetData()) &&
           AddLightmap(objectID, kRGB, uint16_t(header.width), uint16_t(header.height), pixels.GetData());
}

bool SceneLightmapManager::ExportLightmapToFile(uint32_t objectID, const String& path) const {
    const Lightmap* lightmap = m_lightmaps.Get(objectID);
    Buffer pixels, rgb;
    return lightmap && lightmap->Unpack(pixels) &&
           ConvertToRGB(lightmap->format, lightmap->width, lightmap->height, pixels, rgb) &&
           ImageUtils::WriteTGA(path, lightmap->width, lightmap->height, 3, rgb.GetData(), true);
}

bool SceneLightmapManager::Save(File& file) {
    // The others stay here: an editor may bring their objects back.
    Array<uint32_t> used;
    for (uint32_t i = 0; i < m_lightmaps.GetCount(); ++i) {
        if (IsUsed(m_lightmaps.GetKeyAt(i))) used.Add(m_lightmaps.GetKeyAt(i));
    }
    file << kVersion << used.GetCount();
    for (const uint32_t objectID : used) {
        const Lightmap& lightmap = *m_lightmaps.Get(objectID);
        file << objectID << lightmap.format << lightmap.width << lightmap.height << lightmap.GetSize()
             << lightmap.packedPixels.GetSize();
        file.WriteBuffer(lightmap.packedPixels.GetData(), 1, lightmap.packedPixels.GetSize());
    }
    return true;
}

bool SceneLightmapManager::Load(File& file, uint8_t) {
    uint8_t version;
    uint32_t count;
    file >> version >> count;
    for (uint32_t i = 0; i < count; ++i) {
        uint32_t objectID = 0;
        Lightmap lightmap;
        Buffer pixels;
        if (!LoadLightmap(file, version, objectID, lightmap, pixels)) {
            Log::WarningF(Log::kLoadSave, "Skipping damaged light maps of '%s'", file.GetPath().GetText());
            return false;
        }
        if (!pixels.IsEmpty()) AddLightmap(objectID, std::move(lightmap), pixels);
    }
    return true;
}

/// Gives no pixels, when the file has none.
bool SceneLightmapManager::LoadLightmap(File& file, uint8_t version, uint32_t& objectID, Lightmap& lightmap,
                                        Buffer& pixels) {
    constexpr uint32_t kSizeWithoutPixels = 13;
    if (!file.CanHold(1, kSizeWithoutPixels)) return false;
    uint32_t size;
    file >> objectID >> lightmap.format >> lightmap.width >> lightmap.height >> size;
    if (size == 0) return true;
    if (size != lightmap.GetSize()) return false;

    const bool isPacked = version > 1;
    uint32_t storedSize = size;
    if (isPacked) file >> storedSize;
    // Nothing can be packed any better, so that a small file can't ask for all memory.
    constexpr uint32_t kBestRatio = 1032;
    Buffer& stored = isPacked ? lightmap.packedPixels : pixels;
    return file.CanHold(storedSize, 1) && size / kBestRatio <= storedSize && stored.SetDataSize(storedSize) &&
           file.ReadBuffer(stored.GetData(), 1, storedSize) &&
           (isPacked ? lightmap.Unpack(pixels) : lightmap.Pack(pixels.GetData()));
}

}  // namespace Corvane::EngineCore
