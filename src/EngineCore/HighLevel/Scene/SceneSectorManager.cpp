#include "EngineCore/HighLevel/Scene/SceneSectorManager.h"

#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/HighLevel/Terrain/Terrain.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

namespace {

constexpr float kTolerance = 1e-6f;

bool IsInside(const Box& box, const Box& outer) {
    for (int axis = 0; axis < 3; ++axis) {
        if (!(box.min[axis] + kTolerance >= outer.min[axis] && box.max[axis] - kTolerance <= outer.max[axis]))
            return false;
    }
    return true;
}

}  // namespace

void SceneSectorManager::Clear() {
    m_sectors.RemoveAll(true);
    m_leafCount = 0;
    SetFlag(kVisibilityComputed, false);
    // Objects must not go on naming sectors that are gone.
    if (std::exchange(m_hasVisibilitySets, false)) UpdateAllObjects();
}

bool SceneSectorManager::Copy(const ScenePart& source) {
    const auto& other = static_cast<const SceneSectorManager&>(source);
    m_sectors = other.m_sectors;
    m_leafCount = other.m_leafCount;
    m_hasVisibilitySets = other.m_hasVisibilitySets;
    m_flags = other.m_flags;
    m_maxDepth = other.m_maxDepth;
    m_minLeafObjects = other.m_minLeafObjects;
    m_minLeafSize = other.m_minLeafSize;
    m_area = other.m_area;
    m_resolution = other.m_resolution;
    UpdateAllObjects();
    return true;
}

void SceneSectorManager::OnSceneLoaded() {
    const auto hasRoom = [](const Box& box) {
        return box.min.x < box.max.x && box.min.y < box.max.y && box.min.z < box.max.z;
    };
    if (!m_sectors.IsEmpty() && hasRoom(m_sectors[0].box)) return;
    Log::MessageF(Log::kLoadSave, "Sectorizing scene '%s'", GetScene()->GetName().GetText());
    Sectorize();
}

// Building the tree.

bool SceneSectorManager::Sectorize() {
    Scene* scene = GetScene();
    if (!scene) return false;
    Clear();
    if (m_sectors.AddEmpty() == kNone) return false;
    const Box bounds = m_sectors[0].box = ComputeRootSectorBoundingBox();
    Boxes contents;
    for (const Object* object : scene->GetObjectList(Object::kTypeShape)) {
        if (IsInside(object->GetBoundingBox(), bounds)) contents.Add(object->GetBoundingBox());
    }
    if (const Terrain* terrain = scene->GetTerrain()) {
        for (const TerrainChunk& chunk : terrain->GetChunks()) contents.Add(chunk.boundingBox);
    }
    // Each level can double the sectors.
    constexpr uint16_t kMostLevels = 14;
    RecursivelySectorize(0, std::min(m_maxDepth, kMostLevels), contents);
    Log::MessageF(Log::kGeneral, "Scene '%s' successfully sectorized (%u sectors)",
                  scene->GetName().GetText(), m_sectors.GetCount());
    return true;
}

void SceneSectorManager::UpdateAllObjects() {
    if (!GetScene()) return;
    GetScene()->ForceUpdateAllObjectsSectors();
    if (Terrain* terrain = GetScene()->GetTerrain()) terrain->GetChunkTree().UpdateNodesSectors();
}

Box SceneSectorManager::ComputeRootSectorBoundingBox() const {
    const Array<Object*>& shapes = GetScene()->GetObjectList(Object::kTypeShape);
    const auto isWall = [](const Object* object) {
        const GFXMeshInstance* instance = object->GetShapeAttributes()->GetMeshInstance();
        return instance && instance->HasOption(GFXMeshInstance::kIsInSectors);
    };
    const bool hasWalls = std::any_of(shapes.begin(), shapes.end(), isWall);
    const Terrain* terrain = GetScene()->GetTerrain();
    const bool hasGround = terrain && !terrain->GetChunks().IsEmpty();
    Box box = Box::Nothing();
    if (hasGround) {
        box = terrain->GetBoundingBox();
        const float margin = 0.1f * (box.max.y - box.min.y);
        box.min.y -= margin;
        box.max.y += margin;
    }
    for (const Object* object : shapes) {
        // Skies and other things far away would leave few sectors for the level itself.
        if (hasWalls && !isWall(object)) continue;
        Box bounds = object->GetBoundingBox();
        if (hasGround && GetConstraintToTerrainHBounds()) {
            bounds.min = {box.min.x, bounds.min.y, box.min.z};
            bounds.max = {box.max.x, bounds.max.y, box.max.z};
        }
        box.Extend(bounds);
    }
    if (box.min.x > box.max.x) return {};
    // Room above the roofs would let everything be seen from everywhere. Only what is flat needs some.
    for (int axis = 0; axis < 3; ++axis) {
        if (box.min[axis] < box.max[axis]) continue;
        box.min[axis] -= m_minLeafSize[axis] / 2;
        box.max[axis] += m_minLeafSize[axis] / 2;
    }
    return box;
}

void SceneSectorManager::RecursivelySectorize(uint32_t index, uint32_t depth, const Boxes& contents) {
    const Box box = m_sectors[index].box;
    float position = 0;
    uint8_t axis = 0;
    if (depth > 0) {
        // A landscape is cut into layers only where it can't be cut into squares any more.
        const bool hasTerrain = GetScene()->GetTerrain();
        axis = FindBestSplitAxis(box, contents, true, !hasTerrain, position);
        if (axis == 0 && hasTerrain) axis = FindBestSplitAxis(box, contents, false, true, position);
    }
    const uint32_t firstChild = axis ? m_sectors.AddEmpty(2) : kNone;
    if (firstChild == kNone) {
        ++m_leafCount;
        return;
    }
    Sector& sector = m_sectors[index];
    sector.firstChild = firstChild;
    sector.splitAxis = axis;
    sector.splitPosition = position;
    for (uint32_t child : {firstChild, firstChild + 1}) {
        m_sectors[child].parent = index;
        m_sectors[child].box = box;
    }
    m_sectors[firstChild].box.min[axis - 1] = position;
    m_sectors[firstChild + 1].box.max[axis - 1] = position;

    for (uint32_t child : {firstChild, firstChild + 1}) {
        const Box childBox = m_sectors[child].box;
        Boxes childContents;
        for (const Box& content : contents) {
            if (IsInside(content, childBox)) childContents.Add(content);
        }
        RecursivelySectorize(child, depth - 1, childContents);
    }
}

uint8_t SceneSectorManager::FindBestSplitAxis(const Box& box, const Boxes& contents, bool allowXZ,
                                              bool allowY, float& position) const {
    const bool isAdaptive = UseAdaptiveSplits();
    if (m_minLeafObjects > 0 && m_minLeafObjects >= contents.GetCount()) return 0;
    if (isAdaptive && contents.IsEmpty()) return 0;

    // The longest axis; of equals, the last one in this order.
    const Vector3 extent = box.max - box.min;
    int axis = allowY && (!allowXZ || extent.y >= extent.x) ? 1 : 0;
    if (allowXZ && extent.z >= extent[axis]) axis = 2;

    float ratio = 0.5f;
    if (isAdaptive) {
        const float center = box.GetCenter()[axis];
        float side = contents[0].min[axis];
        for (const Box& content : contents) {
            for (const Vector3& corner : {content.min, content.max}) {
                if (std::abs(corner[axis] - center) < std::abs(side - center)) side = corner[axis];
            }
        }
        ratio = (side - box.min[axis]) / extent[axis];
        if (!(ratio >= 0.05f && ratio <= 0.95f)) return 0;
    }
    const float size = extent[axis] * ratio;
    if (!(size >= m_minLeafSize[axis])) return 0;
    position = box.min[axis] + size;
    return uint8_t(axis + 1);
}

// Questions.

uint32_t SceneSectorManager::FindSector(const Vector3& point) const {
    if (m_sectors.IsEmpty() || !m_sectors[0].box.Contains(point)) return kNone;
    uint32_t index = 0;
    while (!m_sectors[index].IsLeaf()) {
        const Sector& sector = m_sectors[index];
        index = sector.firstChild + (point[sector.splitAxis - 1] < sector.splitPosition);
    }
    return index;
}

void SceneSectorManager::UpdateObject(Object* object, const Box* givenBox) const {
    object->SetSector(-1);
    // Nobody asks where an object is but to know whether it is hidden.
    if (!m_hasVisibilitySets) return;
    const Box& box = givenBox ? *givenBox : object->GetBoundingBox();
    if (!IsInside(box, m_sectors[0].box)) return;
    uint32_t index = 0;
    while (!m_sectors[index].IsLeaf()) {
        const Sector& sector = m_sectors[index];
        const int axis = sector.splitAxis - 1;
        if (box.min[axis] + kTolerance >= sector.splitPosition)
            index = sector.firstChild;
        else if (box.max[axis] - kTolerance <= sector.splitPosition)
            index = sector.firstChild + 1;
        else
            break;
    }
    object->SetSector(int(index));
}

bool SceneSectorManager::AreSectorsOverlapping(int a, int b) const {
    if (a < 0 || b < 0) return true;
    // Parents come before their children.
    auto inner = uint32_t(std::max(a, b));
    const auto outer = uint32_t(std::min(a, b));
    while (inner > outer) inner = m_sectors[inner].parent;
    return inner == outer;
}

const SceneSectorPVS* SceneSectorManager::GetVisibleSectors(const Vector3& eye) const {
    if (!m_hasVisibilitySets || !IsInValidPVSArea(eye)) return nullptr;
    const uint32_t sector = FindSector(eye);
    const bool isKnown = sector != kNone && m_sectors[sector].visibilitySet.Exists();
    return isKnown ? &m_sectors[sector].visibilitySet : nullptr;
}

bool SceneSectorManager::FindTerrainHeightMaxInBox(const Box& box, float& height) const {
    const Terrain* terrain = GetScene() ? GetScene()->GetTerrain() : nullptr;
    if (!terrain) return false;
    bool isFound = false;
    for (const TerrainChunk& chunk : terrain->GetChunks()) {
        if (!IsInside(chunk.boundingBox, box)) continue;
        height = isFound ? std::max(height, chunk.boundingBox.max.y) : chunk.boundingBox.max.y;
        isFound = true;
    }
    return isFound;
}

// The record.

bool SceneSectorManager::Save(File& file) {
    constexpr uint16_t kUnused = 1;
    file << m_flags << m_maxDepth << m_minLeafObjects << m_minLeafSize << m_resolution << kUnused
         << m_area.min << m_area.max << m_sectors.GetCount();
    for (const Sector& sector : m_sectors) {
        const Buffer& bits = sector.visibilitySet.GetBits();
        file << sector.parent << sector.firstChild << (sector.IsLeaf() ? kNone : sector.firstChild + 1)
             << sector.splitAxis << sector.splitPosition << bits.GetSize();
        file.WriteBuffer(bits.GetData(), 1, bits.GetSize());
        file << sector.box.min << sector.box.max;
    }
    return true;
}

bool SceneSectorManager::Load(File& file, uint8_t sceneVersion) {
    if (sceneVersion >= 30) file >> m_flags;
    file >> m_maxDepth >> m_minLeafObjects >> m_minLeafSize;
    if (sceneVersion >= 35) {
        uint16_t unused;
        file >> m_resolution >> unused >> m_area.min >> m_area.max;
    }
    const bool isSound = LoadSectors(file);
    if (!isSound) {
        Log::WarningF(Log::kLoadSave, "Skipping the damaged sectors of '%s'", file.GetPath().GetText());
        Clear();
    }
    UpdateAllObjects();
    return isSound;
}

bool SceneSectorManager::LoadSectors(File& file) {
    // Without its visibility set.
    constexpr uint32_t kStoredSize = 4 * sizeof(uint32_t) + sizeof(uint8_t) + sizeof(float) + sizeof(Box);
    uint32_t count;
    file >> count;
    if (count == 0) return true;
    m_sectors.RemoveAll(false);
    m_leafCount = 0;
    m_hasVisibilitySets = false;
    if (!file.CanHold(count, kStoredSize) || m_sectors.AddEmpty(count) == kNone) return false;
    for (uint32_t i = 0; i < count; ++i) {
        if (!file.CanHold(1, kStoredSize)) return false;
        Sector& sector = m_sectors[i];
        uint32_t secondChild, setSize;
        file >> sector.parent >> sector.firstChild >> secondChild >> sector.splitAxis >>
            sector.splitPosition >> setSize;
        if (setSize > 0) {
            if (setSize != SceneSectorPVS::GetSize(count) || !file.CanHold(1, setSize + sizeof(Box)) ||
                !sector.visibilitySet.Create(count))
                return false;
            file.ReadBuffer(sector.visibilitySet.GetBits().GetData(), 1, setSize);
            m_hasVisibilitySets = true;
        }
        file >> sector.box.min >> sector.box.max;

        // Walks up and down the tree must come to an end.
        if (i > 0 && sector.parent >= i) return false;
        if (sector.IsLeaf()) {
            ++m_leafCount;
        } else if (sector.firstChild <= i || sector.firstChild >= count - 1 ||
                   secondChild != sector.firstChild + 1 || sector.splitAxis < 1 || sector.splitAxis > 3) {
            return false;
        }
    }
    return true;
}

}  // namespace Corvane::EngineCore
