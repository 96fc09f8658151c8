#pragma once

#include "EngineCore/HighLevel/Scene/ScenePart.h"
#include "EngineCore/LowLevel/Core/Buffer.h"
#include "EngineCore/LowLevel/Core/HashTable.h"
#include "EngineCore/LowLevel/Graphics/GFXDeviceObject.h"
#include "EngineCore/LowLevel/Graphics/GFXTexture.h"

namespace Corvane::EngineCore {

class GFXMeshInstance;

/// Light that was computed before, as a picture for each shape that has one. The shapes know themselves where
/// their vertices lie on it. Packed pictures are kept, to be saved again and for when the GL forgets its
/// textures.
class SceneLightmapManager final : public ScenePart,
                                   public GFXDeviceObject,
                                   public Allocated<Memory::kGeneral> {
public:
    /// The numbers are those of files. Other formats have one byte per pixel, and are not shown.
    enum LightmapFormat : uint8_t { kRGB, kR5G6B5 };

    static std::unique_ptr<ScenePart> Create() { return std::make_unique<SceneLightmapManager>(); }

    /// Replaces the light map of a shape with a mesh. False for any other object.
    bool AddLightmap(uint32_t objectID, LightmapFormat format, uint16_t width, uint16_t height,
                     const void* pixels);
    void RemoveLightmap(uint32_t objectID) { m_lightmaps.Remove(objectID); }
    /// Those of shapes that are gone, or don't know any more where their vertices lie.
    void RemoveUnusedLightmaps();
    uint32_t GetLightmapCount() const { return m_lightmaps.GetCount(); }

    /// TGA images of 24 bits per pixel.
    bool ImportLightmapFromFile(uint32_t objectID, const String& path);
    bool ExportLightmapToFile(uint32_t objectID, const String& path) const;

    bool Load(File& file, uint8_t sceneVersion) override;
    bool Save(File& file) override;
    /// The objects are those of the same identifiers.
    bool Copy(const ScenePart& source) override;
    void Clear() override { m_lightmaps.RemoveAll(true); }

    void FreeDeviceData() override {}
    bool AllocDeviceData(bool upload) override;

private:
    struct Lightmap {
        LightmapFormat format = kRGB;
        uint16_t width = 0;
        uint16_t height = 0;
        Buffer packedPixels;
        Ref<GFXTexture> texture;

        /// 0 for sides that no picture may have.
        uint32_t GetSize() const;
        bool Pack(const uint8_t* pixels);
        /// False for damaged data.
        bool Unpack(Buffer& pixels) const;
        bool UpdateTexture(const Buffer& pixels);
    };

    /// Null unless the object can have a light map.
    GFXMeshInstance* GetMeshInstance(uint32_t objectID) const;
    /// Whether a shape knows where its vertices lie on its light map.
    bool IsUsed(uint32_t objectID) const;
    bool AddLightmap(uint32_t objectID, Lightmap lightmap, const Buffer& pixels);
    static bool LoadLightmap(File& file, uint8_t version, uint32_t& objectID, Lightmap& lightmap,
                             Buffer& pixels);

    IntegerHashTable<Lightmap> m_lightmaps;  ///< by the objects' identifiers
};

}  // namespace Corvane::EngineCore
