#include "EngineCore/HighLevel/Terrain/Terrain.h"

#include "EngineCore/HighLevel/Object/ObjectFactory.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/LowLevel/Core/EngineEnvironment.h"

namespace Corvane::EngineCore {

Terrain::Terrain() = default;
Terrain::~Terrain() = default;

void Terrain::Clear() {
    m_tree.Clear();
    m_chunks.RemoveAll(true);
    m_geometryModifiers.RemoveAll(true);
    m_materialLayers.RemoveAll(true);
    m_vegetationLayers.RemoveAll(true);
    m_roadLayers.RemoveAll(true);
    ComputeBoundingBox();
}

void Terrain::OnSceneLoaded() {
    m_tree.UpdateNodesSectors();
}

void Terrain::SetDatasURL(const String& url) {
    m_datasURL = url;
    if (!url.IsEmpty() && !url.EndsBy("/")) m_datasURL += '/';
}

void Terrain::Update(const Object* camera) {
    if (!camera || !camera->HasType(Object::kTypeCamera)) return;
    m_tree.Update(*camera);
    UpdateVegetation(*camera);
}

void Terrain::OnGroundChanged() {
    // Counts for all terrains, so that a new one is never taken for the last.
    static uint32_t s_lastRevision = 0;
    m_groundRevision = ++s_lastRevision;
}

// Chunks.

uint32_t Terrain::AddChunk() {
    // Files count them in 16 bits.
    constexpr uint32_t kMaxChunks = 0xFFFF;
    if (m_chunks.GetCount() >= kMaxChunks) return Chunks::kNone;
    auto object =
        Ref<Object>::Adopt(Object::GetFactory()->CreateObject(Object::kTypeShape | Object::kTypeCollider, 0));
    if (!object || m_chunks.AddEmpty() == Chunks::kNone) return Chunks::kNone;
    object->SetStatus(Object::kStatusVisible, true);
    m_chunks.GetLast().object = object;
    m_chunks.GetLast().boundingBox = Box::Around({}, 16);
    OnGroundChanged();
    return m_chunks.GetCount() - 1;
}

void Terrain::RemoveChunkAt(uint32_t chunk) {
    m_chunks.RemoveAt(chunk);
    OnGroundChanged();
}

void Terrain::SetChunkModifiedAt(uint32_t chunk, uint32_t flags) {
    if (chunk >= m_chunks.GetCount()) return;
    m_chunks[chunk].flags |= flags & TerrainChunk::kAllModified;
    if (flags & TerrainChunk::kGeometryModified) OnGroundChanged();
    m_tree.UpdateModificationFlags(chunk);
}

void Terrain::ComputeBoundingBox() {
    OnGroundChanged();
    m_boundingBox = m_chunks.IsEmpty() ? Box() : m_chunks[0].boundingBox;
    m_columnCount = m_rowCount = m_chunks.IsEmpty() ? 0 : 1;
    for (const TerrainChunk& chunk : m_chunks) {
        const Box& box = chunk.boundingBox;
        // A chunk that reaches farther than all before begins a column, or a row. What is next to them may
        // differ by a little.
        const auto extend = [](float from, float to, float& min, float& max, uint32_t& count) {
            const float tolerance = std::min(0.5f, (to - from) / 2);
            if (to > max + tolerance) max = to, ++count;
            if (from < min - tolerance) min = from, ++count;
        };
        extend(box.min.x, box.max.x, m_boundingBox.min.x, m_boundingBox.max.x, m_columnCount);
        extend(box.min.z, box.max.z, m_boundingBox.min.z, m_boundingBox.max.z, m_rowCount);
        m_boundingBox.min.y = std::min(m_boundingBox.min.y, box.min.y);
        m_boundingBox.max.y = std::max(m_boundingBox.max.y, box.max.y);
    }
    const Vector3 size = m_boundingBox.max - m_boundingBox.min;
    m_columnsPerMetre = float(m_columnCount) * Math::InvIfNotNull(size.x);
    m_rowsPerMetre = float(m_rowCount) * Math::InvIfNotNull(size.z);
}

void Terrain::RebuildChunkTree() {
    ComputeBoundingBox();
    m_tree.Build();
}

void Terrain::UpdateChunkBoundingBoxAt(uint32_t chunk) {
    if (chunk >= m_chunks.GetCount()) return;
    const Box& box = m_chunks[chunk].boundingBox;
    const Box old = box;
    m_chunks[chunk].FitBoundingBox();
    const bool heldBounds = old.min.y <= m_boundingBox.min.y || old.max.y >= m_boundingBox.max.y;
    if (heldBounds || box.min.y < m_boundingBox.min.y || box.max.y > m_boundingBox.max.y)
        ComputeBoundingBox();
}

void Terrain::UnifyChunkBorders(uint32_t chunk) {
    if (chunk >= m_chunks.GetCount()) return;
    const uint32_t size = m_chunks[chunk].geometryMap.GetSize();
    const auto getSide = [=](uint32_t index) { return index == 0 ? -1 : index + 1 == size ? 1 : 0; };
    for (uint32_t i = 0; i < size; ++i) {
        for (uint32_t j = 0; j < size; ++j) {
            const int alongX = getSide(j), alongZ = getSide(i);
            if (alongX == 0 && alongZ == 0) continue;
            // Up to four chunks meet here.
            struct {
                TerrainGeometryMap* map;
                uint32_t i, j;
            } samples[4];
            uint32_t count = 0;
            for (int k = 0; k < 4; ++k) {
                const int stepX = k & 1 ? alongX : 0, stepZ = k & 2 ? alongZ : 0;
                if ((k & 1 && !alongX) || (k & 2 && !alongZ)) continue;
                uint32_t neighbour = chunk;
                if (k > 0 && !GetAdjacentChunk(chunk, stepX, stepZ, neighbour)) continue;
                TerrainGeometryMap& map = m_chunks[neighbour].geometryMap;
                if (map.GetSize() != size) continue;
                samples[count++] = {&map, stepZ ? size - 1 - i : i, stepX ? size - 1 - j : j};
            }
            if (count == 1) continue;
            float height = 0;
            Vector3 normal;
            for (uint32_t k = 0; k < count; ++k) {
                height += samples[k].map->GetHeight(samples[k].i, samples[k].j);
                normal += samples[k].map->GetNormal(samples[k].i, samples[k].j);
            }
            height /= float(count);
            normal.Normalize();
            for (uint32_t k = 0; k < count; ++k) {
                samples[k].map->SetHeight(samples[k].i, samples[k].j, height);
                samples[k].map->SetNormal(samples[k].i, samples[k].j, normal);
            }
        }
    }
}

void Terrain::UnifyChunksBorders() {
    for (uint32_t chunk = 0; chunk < m_chunks.GetCount(); ++chunk) UnifyChunkBorders(chunk);
    OnGroundChanged();
}

bool Terrain::GetAdjacentChunk(uint32_t chunk, int alongX, int alongZ, uint32_t& neighbour) const {
    if (chunk >= m_chunks.GetCount() || m_columnCount == 0) return false;
    const int64_t column = int64_t(chunk % m_columnCount) + alongX;
    const int64_t row = int64_t(chunk / m_columnCount) + alongZ;
    const int64_t index = row * m_columnCount + column;
    if (column < 0 || column >= m_columnCount || row < 0 || index >= m_chunks.GetCount()) return false;
    neighbour = uint32_t(index);
    return true;
}

bool Terrain::GetContainingChunk(uint32_t& chunk, const Vector3& point, bool ignoreHeight) const {
    float u, v;
    const TerrainChunk* found = FindChunk(point.x, point.z, u, v);
    if (!found) return false;
    const Box& box = found->boundingBox;
    if (!ignoreHeight && !(point.y >= box.min.y && point.y <= box.max.y)) return false;
    chunk = uint32_t(found - m_chunks.GetData());
    return true;
}

bool Terrain::GetNearestChunk(uint32_t& chunk, const Vector3& point) const {
    float nearest = Math::kLargest;
    for (uint32_t i = 0; i < m_chunks.GetCount(); ++i) {
        const Vector3 place = m_chunks[i].object->GetTransform().ComputeGlobalTranslation();
        const float distance = (place - point).SquaredLength();
        if (distance < nearest) nearest = distance, chunk = i;
    }
    return !m_chunks.IsEmpty();
}

// Heights.

const TerrainChunk* Terrain::FindChunk(float x, float z, float& u, float& v) const {
    const Box& box = m_boundingBox;
    if (m_chunks.IsEmpty() || !(x >= box.min.x && x <= box.max.x && z >= box.min.z && z <= box.max.z))
        return nullptr;
    v = (x - box.min.x) * m_columnsPerMetre;
    u = (z - box.min.z) * m_rowsPerMetre;
    const uint32_t column = std::min(uint32_t(v), m_columnCount - 1),
                   row = std::min(uint32_t(u), m_rowCount - 1);
    v -= float(column);
    u -= float(row);
    const uint32_t chunk = row * m_columnCount + column;
    return chunk < m_chunks.GetCount() ? &m_chunks[chunk] : nullptr;
}

bool Terrain::GetHeight(float x, float z, float& height) const {
    float u, v;
    const TerrainChunk* chunk = FindChunk(x, z, u, v);
    if (chunk) height = chunk->geometryMap.GetInterpolatedHeight(u, v);
    return chunk;
}

bool Terrain::GetNormal(float x, float z, Vector3& normal) const {
    float u, v;
    const TerrainChunk* chunk = FindChunk(x, z, u, v);
    if (chunk) normal = chunk->geometryMap.GetInterpolatedNormal(u, v);
    return chunk;
}

bool Terrain::GetHeightAndNormal(float x, float z, float& height, Vector3& normal) const {
    return GetHeight(x, z, height) && GetNormal(x, z, normal);
}

// What the scene asks of its parts.

bool Terrain::Copy(const ScenePart& source) {
    const auto& other = static_cast<const Terrain&>(source);
    if (&other == this) return true;
    Clear();
    const Settings old = settings;
    settings = other.settings;
    settings.textureFilteringMode = old.textureFilteringMode;
    settings.nodeScreenSizeThreshold = old.nodeScreenSizeThreshold;

    m_geometryModifiers = other.m_geometryModifiers;
    m_materialLayers = other.m_materialLayers;
    m_roadLayers = other.m_roadLayers;
    m_vegetationLayers = other.m_vegetationLayers;
    for (TerrainVegetationLayer& layer : m_vegetationLayers) {
        const TerrainVegetationLayer unused;
        layer.textureFilteringMode = unused.textureFilteringMode;
        layer.maxVisibleInstances = unused.maxVisibleInstances;
        layer.instances.RemoveAll(true);
    }
    if (!m_chunks.Reserve(other.m_chunks.GetCount())) return false;
    for (uint32_t i = 0; i < other.m_chunks.GetCount(); ++i) {
        if (AddChunk() != i) return false;
        m_chunks[i].Copy(other.m_chunks[i]);
    }
    ComputeBoundingBox();
    m_tree.Copy(other.m_tree);
    return true;
}

bool Terrain::SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const {
    const uint32_t oldCount = refs.GetCount();
    for (const TerrainVegetationLayer& layer : m_vegetationLayers) {
        if (layer.type == TerrainVegetationLayer::kGrass && layer.grassTexture)
            layer.grassTexture->AddReference(type, refs, onlyModified);
        if (layer.type == TerrainVegetationLayer::kMesh && layer.meshModel)
            layer.meshModel->SearchReferencedResources(type, refs, onlyModified);
    }
    // The player has no use for what the ground was made from.
    const bool isEdited = EngineEnvironment::Get().mode == EngineEnvironment::Mode::kEditor;
    if (isEdited) {
        for (const GeometryModifier& modifier : m_geometryModifiers) {
            for (const Ref<Resource>& resource : modifier.resources) {
                if (resource) resource->AddReference(type, refs, onlyModified);
            }
        }
    }
    for (const uint32_t root : m_tree.GetRoots()) {
        for (const Ref<GFXTexture>& texture : m_tree.GetNodes()[root].textures) {
            if (texture) texture->AddReference(type, refs, onlyModified);
        }
    }
    if (onlyModified || (type != ResourceRef::kEveryType && type != Resource::kTexture))
        return refs.GetCount() > oldCount;

    // There are too many names to look for each of them in the whole list.
    Array<std::pair<String, bool>> names;
    const auto add = [&](const String& name) {
        if (!name.IsEmpty()) names.Add({name, true});
    };
    for (const TerrainChunkTree::Node& node : m_tree.GetNodes()) {
        if (node.parent != TerrainChunkTree::kNone && HasFlag(kKeepsNodeTexturesSecret)) continue;
        for (const String& name : node.mapNames) add(name);
    }
    if (isEdited) {
        for (const TerrainMaterialLayer& layer : m_materialLayers) {
            add(layer.albedoMapName);
            add(layer.normalMapName);
        }
    }
    StringHashTable<bool> newNames;
    newNames.AddAll(names);
    for (const ResourceRef& ref : refs) {
        if (ref.type == Resource::kTexture) newNames.Remove(ref.name);
    }
    for (uint32_t i = 0; i < newNames.GetCount(); ++i) refs.Add({Resource::kTexture, newNames.GetKeyAt(i)});
    return refs.GetCount() > oldCount;
}

bool Terrain::SearchReferencedObjectModels(ObjectModels& models) const {
    const uint32_t oldCount = models.GetCount();
    for (const TerrainVegetationLayer& layer : m_vegetationLayers) {
        if (layer.type != TerrainVegetationLayer::kMesh || !layer.meshModel) continue;
        models.AddIfNotPresent(layer.meshModel);
        layer.meshModel->SearchReferencedObjectModels(models);
    }
    return models.GetCount() > oldCount;
}

}  // namespace Corvane::EngineCore
