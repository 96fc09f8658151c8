#include "EngineCore/HighLevel/Terrain/Terrain.h"

#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/LowLevel/Graphics/GFXMeshInstance.h"

namespace Corvane::EngineCore {

namespace {

using Layer = TerrainVegetationLayer;

/// How far a plant reaches from its place at most; negative when there is nothing to draw.
float GetReach(const Layer& layer) {
    if (layer.flags & Layer::kHidden) return -1;
    if (layer.type == Layer::kGrass) return layer.size.Length();
    const GFXMeshInstance* instance = layer.GetMeshInstance();
    return instance ? instance->GetMesh()->GetBoundingSphere().radius * std::max(layer.size.x, layer.size.y)
                    : -1;
}

}  // namespace

/// What a camera may see of the plants.
struct Terrain::VegetationView {
    Vector3 eye;
    const Frustum& frustum;
    const SceneSectorPVS* visibleSectors;  ///< null when all may be seen

    bool IsInSight(const Vector3& center, float radius) const {
        return std::all_of(std::begin(frustum.planes), std::end(frustum.planes),
                           [&](const Plane& plane) { return plane.GetDistanceTo(center) >= -radius; });
    }
};

void Terrain::UpdateVegetation(const Object& camera) {
    const Vector3 eye = camera.GetTransform().ComputeGlobalTranslation();
    const SceneSectorManager* sectors = GetScene() ? GetScene()->GetSectorManager() : nullptr;
    const VegetationView view = {eye, camera.GetCameraAttributes()->GetFrustum(),
                                 sectors ? sectors->GetVisibleSectors(eye) : nullptr};
    for (uint32_t layer = 0; layer < m_vegetationLayers.GetCount(); ++layer) {
        FindVisiblePlants(view, layer);
        PlaceVisiblePlants(m_vegetationLayers[layer]);
    }
}

void Terrain::FindVisiblePlants(const VegetationView& view, uint32_t layerIndex) {
    m_visiblePlants.RemoveAll(false);
    const Layer& layer = m_vegetationLayers[layerIndex];
    const float range = layer.viewDistance, squaredRange = range * range, reach = GetReach(layer);
    if (!(range > 0) || !(reach >= 0) || m_chunks.IsEmpty()) return;

    // Only the chunks around the camera can have plants that are near enough.
    const auto getIndex = [](float place, float min, float max, uint32_t count) {
        return std::min(uint32_t(Math::Saturate((place - min) / (max - min)) * float(count)), count - 1);
    };
    const Box& box = m_boundingBox;
    const uint32_t firstColumn = getIndex(view.eye.x - range, box.min.x, box.max.x, m_columnCount),
                   lastColumn = getIndex(view.eye.x + range, box.min.x, box.max.x, m_columnCount),
                   firstRow = getIndex(view.eye.z - range, box.min.z, box.max.z, m_rowCount),
                   lastRow = getIndex(view.eye.z + range, box.min.z, box.max.z, m_rowCount);
    for (uint32_t row = firstRow; row <= lastRow; ++row) {
        for (uint32_t column = firstColumn; column <= lastColumn; ++column) {
            const uint32_t index = row * m_columnCount + column;
            if (index >= m_chunks.GetCount()) return;
            const TerrainChunk& chunk = m_chunks[index];
            const TerrainChunk::EntityAnchors* anchors = chunk.vegetation.Get(layerIndex);
            if (!anchors || anchors->IsEmpty()) continue;
            if (view.visibleSectors && !view.visibleSectors->IsSectorVisible(chunk.object->GetSector()))
                continue;
            // A tree is seen though the ground below it is not.
            const Vector3 margin = {reach, reach, reach};
            const Box plants = {chunk.boundingBox.min - margin, chunk.boundingBox.max + margin};
            if (plants.GetSquaredDistanceTo(view.eye) > squaredRange) continue;
            const Frustum::Result sight = view.frustum.Intersect(plants);
            if (sight == Frustum::kOutside) continue;

            const Vector3 origin = chunk.object->GetTransform().ComputeGlobalTranslation();
            for (const TerrainChunk::EntityAnchor& anchor : *anchors) {
                const Vector3 place = origin + anchor.position;
                const float squaredDistance = (place - view.eye).SquaredLength();
                // Places that are not numbers are not near either.
                if (!(squaredDistance <= squaredRange)) continue;
                if (sight != Frustum::kInside && !view.IsInSight(place, 2 * reach)) continue;
                m_visiblePlants.Add({&anchor, place, squaredDistance});
            }
        }
    }
}

void Terrain::PlaceVisiblePlants(Layer& layer) {
    layer.instances.RemoveAll(false);
    if (m_visiblePlants.IsEmpty() || layer.instances.AddEmpty(m_visiblePlants.GetCount()) == Chunks::kNone)
        return;

    // Blended plants hide each other when the farthest come first. Roughly will do.
    constexpr uint32_t kBucketCount = 4096;
    const float bucketsPerMetre = float(kBucketCount - 1) / layer.viewDistance;
    const auto getBucket = [=](const VisiblePlant& plant) {
        // The squares of what a damaged file tells may be endless.
        const float bucket = std::sqrt(plant.squaredDistance) * bucketsPerMetre;
        return kBucketCount - 1 - uint32_t(std::min(float(kBucketCount - 1), bucket));
    };
    uint32_t places[kBucketCount + 1] = {};
    for (const VisiblePlant& plant : m_visiblePlants) ++places[getBucket(plant) + 1];
    for (uint32_t i = 1; i < kBucketCount; ++i) places[i] += places[i - 1];

    // They begin to fade where half of the area in sight ends.
    const float half = layer.viewDistance * layer.viewDistance / 2;
    for (const VisiblePlant& plant : m_visiblePlants) {
        GFXEntityAnchor& instance = layer.instances[places[getBucket(plant)]++];
        const TerrainChunk::EntityAnchor& anchor = *plant.anchor;
        const float scale = float(anchor.color.GetAlpha()) / (255 * 127);
        for (int axis = 0; axis < 3; ++axis) {
            const Vector3 direction(anchor.axes[axis][0], anchor.axes[axis][1], anchor.axes[axis][2]);
            instance.placement.SetColumn(axis,
                                         direction * (scale * (axis == 1 ? layer.size.y : layer.size.x)));
        }
        instance.placement.SetColumn(3, plant.place);
        const float fade = plant.squaredDistance <= half ? 1 : 1 - (plant.squaredDistance - half) / half;
        instance.color.value = (anchor.color.value & 0xFFFFFF00) | uint8_t(Math::Saturate(fade) * 255);
    }
}

// For the authoring tool.

void Terrain::RemoveVegetationLayerAt(uint32_t layer) {
    if (layer >= m_vegetationLayers.GetCount()) return;
    for (TerrainChunk& chunk : m_chunks) {
        decltype(chunk.vegetation) kept;
        for (uint32_t i = 0; i < chunk.vegetation.GetCount(); ++i) {
            const uint32_t key = chunk.vegetation.GetKeyAt(i);
            if (key != layer) kept.Add(key > layer ? key - 1 : key, chunk.vegetation.GetValueAt(i));
        }
        chunk.vegetation = std::move(kept);
    }
    m_vegetationLayers.RemoveAt(layer);
}

void Terrain::SwapVegetationLayers(uint32_t a, uint32_t b) {
    const uint32_t count = m_vegetationLayers.GetCount();
    if (a == b || a >= count || b >= count) return;
    for (TerrainChunk& chunk : m_chunks) {
        const bool isNewA = chunk.vegetation.AddEmpty(a), isNewB = chunk.vegetation.AddEmpty(b);
        chunk.vegetation.Get(a)->Swap(*chunk.vegetation.Get(b));
        // What was not there before has gone to the other one.
        if (isNewA) chunk.vegetation.Remove(b);
        if (isNewB) chunk.vegetation.Remove(a);
    }
    m_vegetationLayers.Swap(a, b);
    for (const uint32_t layer : {a, b}) m_vegetationLayers[layer].instances.RemoveAll(true);
}

bool Terrain::AddChunkVegetationLayerInfluence(uint32_t chunk, uint32_t layer) {
    if (chunk >= m_chunks.GetCount() || layer >= m_vegetationLayers.GetCount()) return false;
    if (!m_chunks[chunk].vegetation.AddEmpty(layer)) return false;
    m_vegetationLayers[layer].masks.AddEmpty(chunk);
    return true;
}

void Terrain::RemoveChunkVegetationLayerInfluence(uint32_t chunk, uint32_t layer) {
    if (layer >= m_vegetationLayers.GetCount()) return;
    if (chunk < m_chunks.GetCount()) m_chunks[chunk].vegetation.Remove(layer);
    m_vegetationLayers[layer].masks.Remove(chunk);
}

bool Terrain::AddChunkVegetationAnchor(uint32_t chunk, uint32_t layer, const Vector3& position,
                                       const Vector3& xAxis, const Vector3& yAxis, const Vector3& zAxis,
                                       float scale, GFXColor color) {
    TerrainChunk::EntityAnchors* anchors =
        chunk < m_chunks.GetCount() ? m_chunks[chunk].vegetation.Get(layer) : nullptr;
    if (!anchors) return false;
    TerrainChunk::EntityAnchor anchor;
    anchor.position = position;
    const Vector3* const axes[] = {&xAxis, &yAxis, &zAxis};
    for (int axis = 0; axis < 3; ++axis) {
        for (int k = 0; k < 3; ++k)
            anchor.axes[axis][k] = int8_t(std::clamp((*axes[axis])[k], -1.f, 1.f) * 127);
    }
    anchor.color.value = (color.value & 0xFFFFFF00) | uint8_t(Math::Saturate(scale) * 255);
    return anchors->Add(anchor) != TerrainChunk::EntityAnchors::kNone;
}

void Terrain::ClearChunkVegetationAnchorList(uint32_t chunk, uint32_t layer) {
    TerrainChunk::EntityAnchors* anchors =
        chunk < m_chunks.GetCount() ? m_chunks[chunk].vegetation.Get(layer) : nullptr;
    if (anchors) anchors->RemoveAll(false);
}

}  // namespace Corvane::EngineCore
