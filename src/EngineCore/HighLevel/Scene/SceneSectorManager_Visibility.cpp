#include "EngineCore/HighLevel/Scene/SceneSectorManager.h"

#include <optional>
#include <random>

#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/HighLevel/Terrain/Terrain.h"
#include "EngineCore/LowLevel/Core/Octree.h"

// What can be seen from a leaf is connected: who sees a sector sees one beside it, too, through which he
// looks. So the search begins with the leaves around, and asks of each that is seen for those beside it. Rays
// tell: two leaves see each other when nothing stands between some place in one and some place in the other.
//
// Narrow views are easily missed by rays at random. But what is seen through a door lies behind what has been
// seen through it before: new rays go through some point of the line on which the sector before was seen.
// What still is missed is no more than a corner of a sector beside one that is seen, so those are added in
// the end.

namespace Corvane::EngineCore {

namespace {

struct Leaf {
    uint32_t sector;
    Box box;
    Array<uint32_t, Memory::kSectoring> neighbours;
};

/// The part of a segment that lies in a box.
bool Clip(const Ray3& ray, const Box& box, Ray3& part) {
    float fromOrigin, fromEnd;
    if (!ray.Intersect(box, fromOrigin) || !Ray3(ray.end, ray.origin).Intersect(box, fromEnd)) return false;
    const Vector3 direction = ray.GetDirection();
    part = {ray.origin + direction * std::sqrt(fromOrigin), ray.end - direction * std::sqrt(fromEnd)};
    return true;
}

/// Beside each other, not only with an edge in common.
bool HaveCommonSide(const Box& a, const Box& b) {
    constexpr float kNoWidth = 1e-3f;
    int flatAxes = 0;
    for (int axis = 0; axis < 3; ++axis) {
        const float width = std::min(a.max[axis], b.max[axis]) - std::max(a.min[axis], b.min[axis]);
        if (width < -kNoWidth) return false;
        flatAxes += width < kNoWidth;
    }
    return flatAxes <= 1;
}

bool AreSpheresTouching(const Box& a, const Box& b) {
    return a.GetCenter().DistTo(b.GetCenter()) <= (a.GetDiagonal() + b.GetDiagonal()) / 2;
}

/// What stops the eye.
class Obstacles {
public:
    explicit Obstacles(const Scene& scene) : m_terrain(scene.GetTerrain()) {
        Array<Vector3> points;
        for (const Object* object : scene.GetObjectList(Object::kTypeShape)) {
            if (object->IsVisible()) AddWalls(*object, points);
        }
        m_walls.Build(points, 32);
    }

    /// Whether there can be anything to see, or somebody who sees. In a wall or in the ground, nothing is in
    /// the way.
    bool IsOpen(const Vector3& place) const {
        const Ray3 up(place, place + Vector3(0, kFar, 0));
        if (m_walls.CountExits(up) > 0) return false;
        // There can be rooms below the ground, but they have ceilings.
        return !IsUnderground(place) || m_walls.CheckIntersection(up, false);
    }
    bool IsFree(const Ray3& ray) const {
        return !m_walls.CheckIntersection(ray, false) && !CrossesGround(ray);
    }

private:
    static constexpr float kFar = 1e5f;

    static void AddWalls(const Object& object, Array<Vector3>& points) {
        const GFXMeshInstance* instance = object.GetShapeAttributes()->GetMeshInstance();
        if (!instance || !instance->HasOption(GFXMeshInstance::kIsInSectors) || !instance->GetMesh()) return;
        for (uint32_t i = 0; i < instance->GetMesh()->GetSubsetCount(); ++i) {
            const uint32_t first = points.GetCount();
            object.GetShapeAttributes()->GetTriangles(i, points);
            const GFXMaterial* material = instance->GetMaterial(i);
            if (!material || !material->HasOption(GFXMaterial::kDoubleSided)) continue;
            // With two fronts, a curtain is not taken for the side of something closed.
            const uint32_t end = points.GetCount();
            for (uint32_t k = first; k < end; k += 3) {
                for (uint32_t corner : {k, k + 2, k + 1}) points.Add(Vector3(points[corner]));
            }
        }
    }

    bool IsUnderground(const Vector3& place) const {
        float height;
        return m_terrain && m_terrain->GetHeight(place.x, place.z, height) && height >= place.y;
    }
    /// Looks at each metre of the way.
    bool CrossesGround(const Ray3& ray) const {
        if (!m_terrain || m_terrain->GetChunks().IsEmpty()) return false;
        const Vector3 step = ray.GetDirection();
        const bool isUnderground = IsUnderground(ray.origin);
        const auto count = uint32_t(ray.GetLength());
        for (uint32_t i = 1; i <= count; ++i) {
            if (IsUnderground(ray.origin + step * float(i)) != isUnderground) return true;
        }
        return false;
    }

    const Terrain* m_terrain;
    Octree m_walls;
};

}  // namespace

/// Fills the visibility sets of all leaves, one after the other.
class SceneSectorManager::VisibilitySearch {
public:
    explicit VisibilitySearch(SceneSectorManager& manager);

    uint32_t GetLeafCount() const { return m_leaves.GetCount(); }
    uint32_t GetSector(uint32_t leaf) const { return m_leaves[leaf].sector; }
    void LookFrom(uint32_t viewer);
    /// When all have been looked from.
    void AddNeighbours();

private:
    Vector3 GetRandomPlace(const Box& box);
    bool HasOpenPlace(const Box& box);
    float GetRandom() { return std::uniform_real_distribution<float>()(m_random); }
    SceneSectorPVS& GetSet(uint32_t leaf) { return m_sectors[m_leaves[leaf].sector].visibilitySet; }
    /// Notes what the viewer sees at the end of a line, unless something is in the way.
    void Look(uint32_t viewer, uint32_t leaf, const Ray3& line);

    Sectors& m_sectors;
    const Box m_area;
    const float m_reach;  ///< no two places of the scene are further apart
    uint32_t m_rayCount;
    const Obstacles m_obstacles;
    std::minstd_rand m_random;
    Array<Leaf, Memory::kSectoring> m_leaves;

    // Of the leaf that is looked from.

    Array<uint32_t, Memory::kSectoring> m_seen;
    Array<std::optional<Ray3>, Memory::kSectoring> m_lines;  ///< to each leaf that is seen
};

SceneSectorManager::VisibilitySearch::VisibilitySearch(SceneSectorManager& manager)
    : m_sectors(manager.m_sectors),
      m_area(manager.m_area),
      m_reach(m_sectors[0].box.GetDiagonal()),
      m_obstacles(*manager.GetScene()) {
    const uint32_t raysPerAxis = std::clamp<uint32_t>(manager.m_resolution, 4, 512) - 1;
    m_rayCount = raysPerAxis * raysPerAxis * raysPerAxis;
    for (uint32_t i = 0; i < m_sectors.GetCount(); ++i) {
        if (!m_sectors[i].IsLeaf()) continue;
        m_leaves.Add({i, m_sectors[i].box, {}});
        m_sectors[i].visibilitySet.Create(m_sectors.GetCount());
    }
    for (uint32_t i = 0; i < m_leaves.GetCount(); ++i) {
        for (uint32_t k = 0; k < i; ++k) {
            if (!HaveCommonSide(m_leaves[i].box, m_leaves[k].box)) continue;
            m_leaves[i].neighbours.Add(k);
            m_leaves[k].neighbours.Add(i);
        }
    }
}

Vector3 SceneSectorManager::VisibilitySearch::GetRandomPlace(const Box& box) {
    const float x = GetRandom(), y = GetRandom(), z = GetRandom();
    return box.min + (box.max - box.min) * Vector3(x, y, z);
}

bool SceneSectorManager::VisibilitySearch::HasOpenPlace(const Box& box) {
    constexpr int kTries = 64;
    for (int i = 0; i < kTries; ++i) {
        if (m_obstacles.IsOpen(GetRandomPlace(box))) return true;
    }
    return false;
}

void SceneSectorManager::VisibilitySearch::LookFrom(uint32_t viewer) {
    const Leaf& from = m_leaves[viewer];
    GetSet(viewer).SetSectorVisible(from.sector, true);
    if (!m_area.Intersect(from.box)) return;
    const Box viewerBox = {Vector3::Max(from.box.min, m_area.min), Vector3::Min(from.box.max, m_area.max)};
    // Somebody who can be where nobody should be had better see everything.
    if (!HasOpenPlace(viewerBox)) return GetSet(viewer).Destroy();

    m_seen.RemoveAll(false);
    m_lines.RemoveAll(false);
    m_lines.AddEmpty(m_leaves.GetCount());
    for (uint32_t leaf = 0; leaf < m_leaves.GetCount(); ++leaf) {
        const Leaf& to = m_leaves[leaf];
        if (!AreSpheresTouching(from.box, to.box)) continue;
        GetSet(viewer).SetSectorVisible(to.sector, true);
        for (uint32_t i = 0; i < m_rayCount && !m_lines[leaf]; ++i)
            Look(viewer, leaf, {GetRandomPlace(viewerBox), GetRandomPlace(to.box)});
    }
    // The list grows meanwhile.
    for (uint32_t i = 0; i < m_seen.GetCount(); ++i) {
        const Ray3 oldLine = *m_lines[m_seen[i]];
        for (const uint32_t leaf : m_leaves[m_seen[i]].neighbours) {
            for (uint32_t k = 0; k < m_rayCount && !m_lines[leaf]; ++k) {
                const Vector3 place = GetRandomPlace(m_leaves[leaf].box);
                const Vector3 hole = Vector3::Interpolate(oldLine.origin, oldLine.end, GetRandom());
                Ray3 part;
                if (!Clip(Ray3(place, Vector3(hole - place).Normalize(), m_reach), viewerBox, part)) continue;
                Look(viewer, leaf, {Vector3::Interpolate(part.origin, part.end, GetRandom()), place});
            }
        }
    }
}

void SceneSectorManager::VisibilitySearch::Look(uint32_t viewer, uint32_t leaf, const Ray3& line) {
    if (!m_obstacles.IsFree(line) || !m_obstacles.IsOpen(line.end)) return;
    m_seen.Add(leaf);
    m_lines[leaf] = line;
    GetSet(viewer).SetSectorVisible(m_leaves[leaf].sector, true);
    // Whoever is there looks back.
    if (m_area.Contains(line.end)) GetSet(leaf).SetSectorVisible(m_leaves[viewer].sector, true);
}

void SceneSectorManager::VisibilitySearch::AddNeighbours() {
    Array<SceneSectorPVS, Memory::kSectoring> seen;
    for (uint32_t viewer = 0; viewer < m_leaves.GetCount(); ++viewer) seen.Add(GetSet(viewer));
    const auto add = [this](uint32_t viewer, uint32_t leaf) {
        if (m_area.Intersect(m_leaves[viewer].box))
            GetSet(viewer).SetSectorVisible(m_leaves[leaf].sector, true);
    };
    for (uint32_t viewer = 0; viewer < m_leaves.GetCount(); ++viewer) {
        for (const Leaf& leaf : m_leaves) {
            if (!seen[viewer].Exists() || !seen[viewer].IsSectorVisible(leaf.sector)) continue;
            for (const uint32_t neighbour : leaf.neighbours) {
                add(viewer, neighbour);
                add(neighbour, viewer);
            }
        }
    }
}

bool SceneSectorManager::RebuildPVS() {
    const uint32_t count = Sectorize() ? m_sectors.GetCount() : 0;
    if (count < SceneSectorPVS::kMinSectorCount) return false;
    ResetProgress(count);
    VisibilitySearch search(*this);
    for (uint32_t leaf = 0; leaf < search.GetLeafCount() && !IsProgressStopped(); ++leaf) {
        SetProgressStep(search.GetSector(leaf));
        SetProgressAction(String().Format("Sector %u of %u", search.GetSector(leaf), count));
        search.LookFrom(leaf);
    }
    if (IsProgressStopped()) {
        Sectorize();
        SetProgressAction("Cancelled");
        return false;
    }
    search.AddNeighbours();
    UpdateInnerSectors();
    SetFlag(kVisibilityComputed, true);
    m_hasVisibilitySets = true;
    UpdateAllObjects();
    SetProgressStep(count);
    SetProgressAction("Complete");
    return true;
}

void SceneSectorManager::UpdateInnerSectors() {
    for (Sector& leaf : m_sectors) {
        SceneSectorPVS& set = leaf.visibilitySet;
        if (!set.Exists()) continue;
        // Children come behind their parents.
        for (uint32_t i = m_sectors.GetCount(); i-- > 0;) {
            const uint32_t child = m_sectors[i].firstChild;
            if (child != kNone)
                set.SetSectorVisible(i, set.IsSectorVisible(child) || set.IsSectorVisible(child + 1));
        }
    }
}

void SceneSectorManager::ClearPVS() {
    for (Sector& sector : m_sectors) sector.visibilitySet.Destroy();
    m_hasVisibilitySets = false;
    UpdateAllObjects();
}

float SceneSectorManager::ComputePVSAverageGain() const {
    uint64_t hiddenCount = 0, count = 0;
    for (const Sector& viewer : m_sectors) {
        if (!viewer.visibilitySet.Exists()) continue;
        for (uint32_t i = 0; i < m_sectors.GetCount(); ++i) {
            if (!m_sectors[i].IsLeaf() || &m_sectors[i] == &viewer) continue;
            ++count;
            hiddenCount += !viewer.visibilitySet.IsSectorVisible(i);
        }
    }
    return count ? float(double(hiddenCount) / double(count)) : 0;
}

}  // namespace Corvane::EngineCore
