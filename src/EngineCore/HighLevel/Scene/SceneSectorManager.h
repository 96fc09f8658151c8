#pragma once

#include "EngineCore/HighLevel/Scene/ScenePart.h"
#include "EngineCore/HighLevel/Scene/SceneSectorPVS.h"
#include "EngineCore/LowLevel/Core/Box.h"
#include "EngineCore/LowLevel/Core/ProgressData.h"

namespace Corvane::EngineCore {

/// Cuts a scene's space into sectors, of which each object knows its own: a tree of boxes, each cut in two by
/// a plane across an axis. Its leaves can know what is hidden from them by the walls of the level. These
/// visibility sets are computed by who builds a game, and come with the scene's file. Without them, objects
/// have no sectors.
///
/// Walls are the shapes whose mesh instances say so (`GFXMeshInstance::kIsInSectors`).
class SceneSectorManager final : public ScenePart, public ProgressData, public Allocated<Memory::kSectoring> {
public:
    static constexpr uint32_t kNone = 0xFFFFFFFF;

    struct Sector {
        uint32_t parent = kNone;
        uint32_t firstChild = kNone;  ///< on the high side of the cut; the other child comes next
        uint8_t splitAxis = 0;        ///< 1 to 3 for x to z
        float splitPosition = 0;
        Box box;
        SceneSectorPVS visibilitySet;  ///< of leaves only

        bool IsLeaf() const { return firstChild == kNone; }
    };
    using Sectors = Array<Sector, Memory::kSectoring>;

    static std::unique_ptr<ScenePart> Create() { return std::make_unique<SceneSectorManager>(); }

    const Sectors& GetSectors() const { return m_sectors; }
    uint32_t GetLeafCount() const { return m_leafCount; }

    // Settings for the next `Sectorize` and `RebuildPVS`.

    uint16_t GetMaxDepth() const { return m_maxDepth; }
    void SetMaxDepth(uint16_t depth) { m_maxDepth = depth; }
    /// A sector with no more shapes and chunks of terrain is not cut; 0 for no such limit.
    uint16_t GetMinLeafObjects() const { return m_minLeafObjects; }
    void SetMinLeafObjects(uint16_t count) { m_minLeafObjects = count; }
    const Vector3& GetMinLeafSize() const { return m_minLeafSize; }
    void SetMinLeafSize(const Vector3& size) { m_minLeafSize = size; }
    /// Shapes beside the terrain have no sectors.
    bool GetConstraintToTerrainHBounds() const { return m_flags & kConstrainedToTerrain; }
    void SetConstraintToTerrainHBounds(bool value) { SetFlag(kConstrainedToTerrain, value); }
    /// Cuts go along the sides of objects, not through the middle.
    bool UseAdaptiveSplits() const { return m_flags & kAdaptiveSplits; }
    void SetUseAdaptiveSplits(bool value) { SetFlag(kAdaptiveSplits, value); }
    /// Where the camera can be. Elsewhere, it sees all sectors.
    const Box& GetPVSComputationArea() const { return m_area; }
    void SetPVSComputationArea(const Box& area) { m_area = area; }
    /// How many places along each axis of a sector are looked from.
    uint16_t GetPVSComputationResolution() const { return m_resolution; }
    void SetPVSComputationResolution(uint16_t resolution) {
        m_resolution = std::clamp<uint16_t>(resolution, 4, 512);
    }

    /// Cuts the scene anew, without visibility sets. False without a scene.
    bool Sectorize();
    /// The same, then finds out what can be seen from where, which takes from seconds to minutes. False when
    /// it was stopped, and for scenes that are too small. May run on a thread of its own while nobody else
    /// uses the scene.
    bool RebuildPVS();
    void ClearPVS();
    /// How much of the scene is hidden on the average, from 0 to 1.
    float ComputePVSAverageGain() const;

    /// The leaf that holds a place, or `kNone`.
    uint32_t FindSector(const Vector3& point) const;
    /// Finds the smallest sector that holds a box, or else the object's bounds.
    void UpdateObject(Object* object, const Box* box = nullptr) const;
    /// Whether objects of the two sectors can meet.
    bool AreSectorsOverlapping(int a, int b) const;
    bool IsInValidPVSArea(const Vector3& point) const { return m_area.Contains(point); }
    /// What can be seen from a place. Null when nothing is hidden from there, or nothing is known.
    const SceneSectorPVS* GetVisibleSectors(const Vector3& eye) const;
    /// The top of the terrain's chunks that lie in a box; false when there are none.
    bool FindTerrainHeightMaxInBox(const Box& box, float& height) const;

    bool Load(File& file, uint8_t sceneVersion) override;
    bool Save(File& file) override;
    bool Copy(const ScenePart& source) override;
    /// The settings stay.
    void Clear() override;
    void OnSceneLoaded() override;

private:
    /// Files keep other bits.
    enum Flags : uint32_t {
        kConstrainedToTerrain = 0x1,
        kAdaptiveSplits = 0x2,
        kVisibilityComputed = 0x4,
    };
    using Boxes = Array<Box, Memory::kSectoring>;
    class VisibilitySearch;

    void SetFlag(Flags flag, bool value) { m_flags = value ? m_flags | flag : m_flags & ~flag; }
    bool LoadSectors(File& file);
    /// An inner sector is seen where one of its children is.
    void UpdateInnerSectors();
    /// After sectors or visibility sets have changed.
    void UpdateAllObjects();

    Box ComputeRootSectorBoundingBox() const;
    /// The contents are the boxes of shapes and chunks that lie in the sector.
    void RecursivelySectorize(uint32_t sector, uint32_t depth, const Boxes& contents);
    /// Gives the axis, or 0 when the sector isn't to be cut.
    uint8_t FindBestSplitAxis(const Box& box, const Boxes& contents, bool allowXZ, bool allowY,
                              float& position) const;

    Sectors m_sectors;
    uint32_t m_leafCount = 0;
    bool m_hasVisibilitySets = false;

    uint32_t m_flags = 0;
    uint16_t m_maxDepth = 10;
    uint16_t m_minLeafObjects = 0;
    Vector3 m_minLeafSize = {16, 16, 16};
    Box m_area = Box::Around({}, 9999);
    uint16_t m_resolution = 8;
};

}  // namespace Corvane::EngineCore
