#include "EngineCore/HighLevel/Dynamics/TerrainGround.h"

#include <algorithm>
#include <cmath>

#include "EngineCore/HighLevel/Terrain/Terrain.h"

namespace Corvane::EngineCore {

namespace {

/// Cells along a side. Smaller blocks are made sooner, larger ones take less memory in all.
constexpr uint32_t kBlockSize = 32;
/// Chunks have no more blocks along a side.
constexpr uint32_t kMaxBlocks = 8;

/// The first and the last cell of a row that something comes near to.
struct Range {
    Range(float min, float max, float start, float end, uint32_t count) {
        const float scale = float(count) / (end - start), limit = float(count - 1);
        first = uint32_t(std::clamp((min - start) * scale, 0.f, limit));
        last = uint32_t(std::clamp((max - start) * scale, 0.f, limit));
    }
    uint32_t first, last;
};

}  // namespace

bool TerrainGround::Update(const Terrain* terrain) {
    ++m_frame;
    const uint32_t revision = terrain ? terrain->GetGroundRevision() : 0;
    if (revision == m_revision) {
        DropUnusedBlocks();
        return false;
    }
    m_terrain = terrain;
    m_revision = revision;
    m_box = terrain ? terrain->GetBoundingBox() : Box();
    m_blocks.RemoveAll(true);
    return true;
}

void TerrainGround::DropUnusedBlocks() {
    // 30 MB. Whoever walks on and on would fill the memory.
    constexpr uint32_t kMaxCount = 256;
    constexpr uint32_t kPatience = 1000;
    if (m_blocks.GetCount() <= kMaxCount || m_frame % kPatience) return;
    for (uint32_t i = m_blocks.GetCount(); i-- > 0;) {
        if (m_frame - m_blocks.GetValueAt(i).lastFrame > kPatience) m_blocks.RemoveAt(i);
    }
}

const Array<dxGeom*>& TerrainGround::GetGeomsIn(const Box& box) {
    m_found.RemoveAll(false);
    const uint32_t columnCount = m_terrain ? m_terrain->GetColumnCount() : 0;
    if (columnCount == 0 || !m_box.Intersect(box)) return m_found;
    const Range columns(box.min.x, box.max.x, m_box.min.x, m_box.max.x, columnCount);
    const Range rows(box.min.z, box.max.z, m_box.min.z, m_box.max.z, m_terrain->GetRowCount());
    for (uint32_t row = rows.first; row <= rows.last; ++row) {
        for (uint32_t column = columns.first; column <= columns.last; ++column)
            AddGeomsIn(box, row * columnCount + column);
    }
    return m_found;
}

void TerrainGround::AddGeomsIn(const Box& box, uint32_t chunk) {
    if (chunk >= m_terrain->GetChunks().GetCount()) return;
    const TerrainChunk& ground = m_terrain->GetChunks()[chunk];
    const Box& bounds = ground.boundingBox;
    const uint32_t size = ground.geometryMap.GetSize();
    if (size < 2 || !bounds.Intersect(box)) return;
    const Range cellsX(box.min.x, box.max.x, bounds.min.x, bounds.max.x, size - 1);
    const Range cellsZ(box.min.z, box.max.z, bounds.min.z, bounds.max.z, size - 1);
    for (uint32_t z = cellsZ.first / kBlockSize; z <= cellsZ.last / kBlockSize; ++z) {
        for (uint32_t x = cellsX.first / kBlockSize; x <= cellsX.last / kBlockSize; ++x) {
            const uint32_t key = (chunk * kMaxBlocks + z) * kMaxBlocks + x;
            if (!m_blocks.Contains(key)) m_blocks.Add(key, {MakeBlock(chunk, x, z), 0});
            Block* block = m_blocks.Get(key);
            if (!block) continue;
            block->lastFrame = m_frame;
            m_found.Add(block->geom->GetGeom());
        }
    }
}

std::shared_ptr<StaticGeom> TerrainGround::MakeBlock(uint32_t chunk, uint32_t blockX, uint32_t blockZ) const {
    const TerrainChunk& ground = m_terrain->GetChunks()[chunk];
    const uint32_t lastSample = ground.geometryMap.GetSize() - 1;
    const uint32_t firstX = blockX * kBlockSize, firstZ = blockZ * kBlockSize;
    const uint32_t width = std::min(kBlockSize, lastSample - firstX);
    const uint32_t depth = std::min(kBlockSize, lastSample - firstZ);
    const Vector3 corner = ground.GetPoint(firstZ, firstX);
    StaticGeom::Vertices vertices;
    StaticGeom::Indices indices;
    vertices.Reserve((width + 1) * (depth + 1));
    indices.Reserve(6 * width * depth);
    for (uint32_t z = 0; z <= depth; ++z) {
        for (uint32_t x = 0; x <= width; ++x) vertices.Add(ground.GetPoint(firstZ + z, firstX + x) - corner);
    }
    const uint32_t row = width + 1;
    for (uint32_t z = 0; z < depth; ++z) {
        for (uint32_t x = 0; x < width; ++x) {
            const uint32_t k = z * row + x;
            for (uint32_t index : {k, k + row + 1, k + 1, k + row + 1, k, k + row}) indices.Add(index);
        }
    }
    auto geom = std::make_shared<StaticGeom>(nullptr, chunk, std::move(vertices), std::move(indices));
    geom->Place(corner, {});
    return geom;
}

}  // namespace Corvane::EngineCore
