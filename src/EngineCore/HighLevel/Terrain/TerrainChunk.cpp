#include "EngineCore/HighLevel/Terrain/TerrainChunk.h"

#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/HighLevel/Terrain/TerrainLimits.h"

namespace Corvane::EngineCore {

Vector3 TerrainChunk::GetPoint(uint32_t i, uint32_t j) const {
    const float scale = 1 / float(std::max(geometryMap.GetSize(), 2u) - 1);
    const Vector3& from = boundingBox.min;
    return {from.x + (boundingBox.max.x - from.x) * float(j) * scale, geometryMap.GetHeight(i, j),
            from.z + (boundingBox.max.z - from.z) * float(i) * scale};
}

void TerrainChunk::FitBoundingBox() {
    if (geometryMap.GetSize() == 0) return;
    boundingBox.min.y = geometryMap.ComputeMinHeight();
    boundingBox.max.y = geometryMap.ComputeMaxHeight();
}

void TerrainChunk::SetMesh(GFXMesh* mesh) {
    const Ref<GFXMaterial> material = object ? GFXMaterial::Create() : nullptr;
    if (!material) return;
    material->SetOption(GFXMaterial::kDynLightingShadowCaster, true);
    material->SetOption(GFXMaterial::kDynLightingShadowReceiver, true);
    auto instance = std::make_unique<GFXMeshInstance>();
    instance->SetMesh(mesh);
    instance->SetMaterial(0, material);
    object->GetShapeAttributes()->SetMeshInstance(std::move(instance));
    object->Update(true);
}

void TerrainChunk::Copy(const TerrainChunk& other) {
    flags = other.flags;
    boundingBox = other.boundingBox;
    if (object && other.object) {
        const Vector3 place = other.object->GetTransform().ComputeGlobalTranslation();
        object->GetTransform().SetTranslation(place, Space::kGlobal);
    }
    geometryMap.Copy(other.geometryMap);
    std::copy(std::begin(other.mapNames), std::end(other.mapNames), mapNames);
    vegetation = other.vegetation;
}

bool TerrainChunk::Load(File& file, uint8_t version) {
    Vector3 place;
    file >> flags >> place >> boundingBox.min >> boundingBox.max;
    flags &= ~kAllModified;
    const Vector3 size = boundingBox.max - boundingBox.min;
    if (!TerrainLimits::IsInReach(place) || !TerrainLimits::IsInReach(boundingBox.min) ||
        !TerrainLimits::IsInReach(boundingBox.max) || !(size.x >= TerrainLimits::kLeastWidth) ||
        !(size.z >= TerrainLimits::kLeastWidth)) {
        return false;
    }
    if (object) object->GetTransform().SetTranslation(place, Space::kGlobal);
    if (!geometryMap.Load(file, size.x)) return false;
    FitBoundingBox();
    for (String& name : mapNames) {
        if (version > 17 || &name != &mapNames[kLightMap]) file >> name;
    }

    uint32_t layerCount;
    file >> layerCount;
    for (uint32_t i = 0; i < layerCount; ++i) {
        uint32_t layer, count;
        file >> layer >> count;
        constexpr uint32_t kStoredSize = sizeof(Vector3) + 9 + sizeof(GFXColor);
        if (!file.CanHold(count, kStoredSize) || !vegetation.AddEmpty(layer)) return false;
        EntityAnchors& anchors = *vegetation.Get(layer);
        if (!anchors.Reserve(count)) return false;
        for (uint32_t k = 0; k < count; ++k) {
            EntityAnchor anchor;
            uint8_t scale = 0;
            file >> anchor.position;
            file.ReadBuffer(anchor.axes, 1, sizeof(anchor.axes));
            if (version <= 29) file >> scale;
            file >> anchor.color;
            if (version <= 29) anchor.color.value = (anchor.color.value & 0xFFFFFF00) | scale;
            anchors.Add(anchor);
        }
    }
    return true;
}

void TerrainChunk::Save(File& file) {
    const Vector3 place = object ? object->GetTransform().ComputeGlobalTranslation() : Vector3();
    file << flags << place << boundingBox.min << boundingBox.max;
    geometryMap.Save(file);
    for (const String& name : mapNames) file << name;
    file << vegetation.GetCount();
    for (uint32_t i = 0; i < vegetation.GetCount(); ++i) {
        const EntityAnchors& anchors = vegetation.GetValueAt(i);
        file << vegetation.GetKeyAt(i) << anchors.GetCount();
        for (const EntityAnchor& anchor : anchors) {
            file << anchor.position;
            file.WriteBuffer(anchor.axes, 1, sizeof(anchor.axes));
            file << anchor.color;
        }
    }
}

}  // namespace Corvane::EngineCore
