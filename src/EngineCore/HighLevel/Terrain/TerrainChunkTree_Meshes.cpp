#include "EngineCore/HighLevel/Terrain/TerrainChunkTree.h"

#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/HighLevel/Terrain/Terrain.h"

namespace Corvane::EngineCore {

using VB = GFXVertexBuffer;

/// A place along one axis: in which column, or row, of chunks it is, and where in there, from 0 to 1.
struct TerrainChunkTree::GridPlace {
    uint32_t chunk;
    float offset;
};

/// One side of a node's block of chunks. All numbers count chunks.
struct TerrainChunkTree::Border {
    bool isAlongX;
    bool isLast;  ///< the side with the higher coordinate
    uint32_t line, first, length, lineCount, totalLength;
};

bool TerrainChunkTree::PrepareMeshes() {
    for (Ref<GFXMaterial>& material : m_materials) {
        if (material) continue;
        material = GFXMaterial::Create();
        if (!material) return false;
        material->SetOption(GFXMaterial::kNormalMapUseBaseMapUVs, true);
        material->SetOption(GFXMaterial::kUsePerPixelDynLighting, true);
        material->SetOption(GFXMaterial::kUseFog, true);
        material->textureAddressingMode = GFXMaterial::kClampToEdge;
        material->baseMapAlphaMode = GFXMaterial::kAlphaIsIgnored;
        material->specularPower = 127;
        if (material != m_materials[0]) {
            material->SetOption(GFXMaterial::kPreLightingReceiver, true);
            material->SetOption(GFXMaterial::kPreLightingInLightMap, true);
        }
    }
    for (const Ref<GFXMaterial>& material : m_materials) {
        const Terrain::Settings& settings = m_terrain.settings;
        material->emissive = settings.emissive;
        material->ambient = settings.ambient;
        material->diffuse = settings.diffuse;
        material->specular = settings.specular;
        material->textureFilteringMode = GFXMaterial::TextureFilteringMode(settings.textureFilteringMode);
        material->SetOption(GFXMaterial::kDynLightingReceiver, m_terrain.HasFlag(Terrain::kIsDynamicallyLit));
        material->SetOption(GFXMaterial::kDynLightingShadowCaster, m_terrain.HasFlag(Terrain::kCastsShadows));
        material->SetOption(GFXMaterial::kDynLightingShadowReceiver,
                            m_terrain.HasFlag(Terrain::kReceivesShadows));
    }

    // All roots are shown, of which narrow land has many.
    const auto affordableSize = uint32_t(std::sqrt(float(kMaxActiveCells / m_roots.GetCount())));
    const uint32_t n = std::clamp<uint32_t>(std::min<uint32_t>(m_terrain.settings.chunkSize, affordableSize),
                                            1, kMaxMeshSize);
    if (m_indices && n == m_meshSize) return true;
    Array<uint32_t> indices;
    indices.Reserve(6 * n * n + 24 * n);
    const auto addQuad = [&](uint32_t a, uint32_t b, uint32_t c, uint32_t d) {
        for (const uint32_t corner : {a, b, c, c, d, a}) indices.Add(corner);
    };
    const auto getVertex = [=](uint32_t i, uint32_t j) { return i * (n + 1) + j; };
    for (uint32_t j = 0; j < n; ++j) {
        for (uint32_t i = 0; i < n; ++i)
            addQuad(getVertex(i, j), getVertex(i, j + 1), getVertex(i + 1, j + 1), getVertex(i + 1, j));
    }
    for (uint32_t side = 0; side < 4; ++side) {
        const uint32_t skirt = (n + 1) * (n + 1) + side * (n + 1);
        for (uint32_t k = 0; k < n; ++k) {
            const uint32_t edge = side % 2 * n;
            const uint32_t from = side < 2 ? getVertex(k, edge) : getVertex(edge, k);
            const uint32_t to = side < 2 ? getVertex(k + 1, edge) : getVertex(edge, k + 1);
            // Each side is seen from outside.
            if (side == 0 || side == 3)
                addQuad(from, to, skirt + k + 1, skirt + k);
            else
                addQuad(to, from, skirt + k, skirt + k + 1);
        }
    }
    m_indices = GFXIndexBuffer::Create(indices);
    if (!m_indices) return false;
    // Skirts cast no shadows.
    m_indices->SetShadowDrawLimit(6 * n * n);
    m_meshSize = n;
    for (Node& node : m_nodes) node.flags |= kMeshOutOfDate;
    return true;
}

TerrainChunkTree::GridPlace TerrainChunkTree::GetVertexPlace(uint32_t vertex, uint32_t first, uint32_t length,
                                                             uint32_t totalLength) const {
    const uint32_t chunk = first + vertex * length / m_meshSize;
    // What neighbours share is taken from the same one of them.
    if (chunk >= totalLength) return {totalLength - 1, 1};
    return {chunk, float(vertex * length % m_meshSize) / float(m_meshSize)};
}

float TerrainChunkTree::GetHeight(const GridPlace& x, const GridPlace& z) const {
    return m_terrain.GetChunks()[z.chunk * m_terrain.GetColumnCount() + x.chunk]
        .geometryMap.GetInterpolatedHeight(z.offset, x.offset);
}

float TerrainChunkTree::GetBorderHeight(const Border& border, const GridPlace& place) const {
    GridPlace line = {border.line, 0};
    if (border.line == border.lineCount) line = {border.line - 1, 1};
    return border.isAlongX ? GetHeight(place, line) : GetHeight(line, place);
}

/// Skirts hang down to the lowest line that any level draws there, so that no gap is left at all.
void TerrainChunkTree::FindSkirtHeights(const Border& border, float* heights) const {
    const uint32_t n = m_meshSize;
    std::fill_n(heights, n + 1, Math::kLargest);
    // Finer meshes have their vertices on the ground.
    const uint32_t size = m_terrain.GetChunks()[0].geometryMap.GetSize();
    const uint32_t cellCount = std::max(size, 2u) - 1, totalCellCount = border.length * cellCount;
    for (uint32_t k = 0; k < n; ++k) {
        float lowest = Math::kLargest;
        const uint32_t end = ((k + 1) * totalCellCount + n - 1) / n;
        for (uint32_t cell = k * totalCellCount / n; cell <= end; ++cell) {
            GridPlace place = {border.first + cell / cellCount, float(cell % cellCount) / float(cellCount)};
            if (place.chunk == border.totalLength) place = {place.chunk - 1, 1};
            lowest = std::min(lowest, GetBorderHeight(border, place));
        }
        heights[k] = std::min(heights[k], lowest);
        heights[k + 1] = std::min(heights[k + 1], lowest);
    }
    // Coarser ones pass below it.
    const uint32_t columnCount = m_terrain.GetColumnCount();
    Array<uint32_t> roots;
    for (uint32_t place = border.first; place < border.first + border.length; ++place) {
        for (const uint32_t line : {border.line - 1, border.line}) {
            // The land may end here. Before the first line, the number wraps around.
            if (line >= border.lineCount) continue;
            uint32_t node =
                m_leaves[border.isAlongX ? line * columnCount + place : place * columnCount + line];
            while (m_nodes[node].parent != kNone) node = m_nodes[node].parent;
            roots.AddIfNotPresent(node);
        }
    }
    for (const uint32_t root : roots) LowerSkirt(m_nodes[root], border, heights);
}

void TerrainChunkTree::LowerSkirt(const Node& node, const Border& border, float* heights) const {
    const uint32_t first = border.isAlongX ? node.column : node.row,
                   length = border.isAlongX ? node.columnCount : node.rowCount,
                   firstLine = border.isAlongX ? node.row : node.column,
                   lastLine = firstLine + (border.isAlongX ? node.rowCount : node.columnCount);
    if (first >= border.first + border.length || first + length <= border.first) return;
    if (border.line < firstLine || border.line > lastLine) return;
    // The neighbours are on the other side of the border.
    if (border.line == (border.isLast ? firstLine : lastLine)) {
        const float n = float(m_meshSize), scale = n / float(length);
        const auto getLineHeight = [&](float place) {
            const float position = std::clamp((place - float(first)) * scale, 0.f, n);
            const uint32_t vertex = std::min(uint32_t(position), m_meshSize - 1);
            const auto getHeight = [&](uint32_t i) {
                return GetBorderHeight(border, GetVertexPlace(i, first, length, border.totalLength));
            };
            const float from = getHeight(vertex), to = getHeight(vertex + 1);
            return from + (to - from) * (position - float(vertex));
        };
        const float step = float(border.length) / n;
        const float from = float(std::max(first, border.first)),
                    to = float(std::min(first + length, border.first + border.length));
        const uint32_t begin = uint32_t((from - float(border.first)) / step);
        for (uint32_t k = begin; k <= m_meshSize; ++k) {
            const float middle = float(border.first) + float(k) * step;
            if (middle - step > to) break;
            heights[k] = std::min({heights[k], getLineHeight(std::clamp(middle - step, from, to)),
                                   getLineHeight(std::clamp(middle + step, from, to))});
        }
    }
    for (const uint32_t child : node.children) {
        if (child != kNone) LowerSkirt(m_nodes[child], border, heights);
    }
}

void TerrainChunkTree::BuildNodeMesh(uint32_t index) {
    Node& node = m_nodes[index];
    node.flags &= ~kMeshOutOfDate;
    if (!node.object || !m_indices) return;
    const uint32_t n = m_meshSize, gridCount = (n + 1) * (n + 1);
    const uint32_t columnCount = m_terrain.GetColumnCount(), rowCount = m_terrain.GetRowCount();
    const Ref<VB> vertices = VB::Create(VB::kPNT, GFXBuffer::kStatic, gridCount + 4 * (n + 1));
    const Ref<GFXMesh> mesh = GFXMesh::Create();
    if (!vertices || !mesh) return;
    GFXMeshSubset* subset = mesh->CreateSubset();
    if (!subset || !vertices->Lock(GFXBuffer::kWrite)) return;

    const Box& land = m_terrain.GetBoundingBox();
    const Vector3 origin = node.object->GetTransform().ComputeGlobalTranslation();
    const auto getCoordinate = [=](uint32_t vertex, uint32_t first, uint32_t length, uint32_t total,
                                   float min, float max) {
        return min + (max - min) * float(first * n + vertex * length) / float(total * n);
    };
    for (uint32_t i = 0; i <= n; ++i) {
        const GridPlace x = GetVertexPlace(i, node.column, node.columnCount, columnCount);
        const float worldX =
            getCoordinate(i, node.column, node.columnCount, columnCount, land.min.x, land.max.x);
        for (uint32_t j = 0; j <= n; ++j) {
            const GridPlace z = GetVertexPlace(j, node.row, node.rowCount, rowCount);
            const float worldZ = getCoordinate(j, node.row, node.rowCount, rowCount, land.min.z, land.max.z);
            const TerrainGeometryMap& map =
                m_terrain.GetChunks()[z.chunk * columnCount + x.chunk].geometryMap;
            const uint32_t vertex = i * (n + 1) + j;
            vertices->GetLocked<Vector3>(VB::kPosition, vertex) =
                Vector3(worldX, GetHeight(x, z), worldZ) - origin;
            vertices->GetLocked<Vector3>(VB::kNormal, vertex) = map.GetInterpolatedNormal(z.offset, x.offset);
            vertices->GetLocked<Vector2>(VB::kTexCoord0, vertex) = {float(j) / float(n), float(i) / float(n)};
        }
    }
    const auto getEdge = [=](uint32_t side, uint32_t k) {
        const uint32_t edge = side % 2 * n;
        return side < 2 ? k * (n + 1) + edge : edge * (n + 1) + k;
    };
    for (uint32_t k = 0; k < 4 * (n + 1); ++k) {
        const size_t stride = vertices->GetStride();
        std::memcpy(vertices->GetLocked() + (gridCount + k) * stride,
                    vertices->GetLocked() + getEdge(k / (n + 1), k % (n + 1)) * stride, stride);
    }
    subset->SetVB(vertices);
    subset->SetIB(m_indices);
    // What hides gaps doesn't count for what is seen, or where fog and shadows are.
    mesh->ComputeBoundingVolumes();

    float heights[kMaxMeshSize + 1];
    for (uint32_t side = 0; side < 4; ++side) {
        const bool isAlongX = side < 2, isLast = side % 2;
        const Border border = {
            .isAlongX = isAlongX,
            .isLast = isLast,
            .line = isAlongX ? node.row + isLast * node.rowCount : node.column + isLast * node.columnCount,
            .first = isAlongX ? node.column : node.row,
            .length = isAlongX ? node.columnCount : node.rowCount,
            .lineCount = isAlongX ? rowCount : columnCount,
            .totalLength = isAlongX ? columnCount : rowCount};
        FindSkirtHeights(border, heights);
        // Rounding must not leave a gap either.
        constexpr float kMargin = 0.01f;
        for (uint32_t k = 0; k <= n; ++k) {
            vertices->GetLocked<Vector3>(VB::kPosition, gridCount + side * (n + 1) + k).y =
                heights[k] - kMargin - origin.y;
        }
    }
    vertices->Unlock();

    ObjectShapeAttributes& shape = *node.object->GetShapeAttributes();
    if (!shape.GetMeshInstance()) shape.SetMeshInstance(std::make_unique<GFXMeshInstance>());
    shape.GetMeshInstance()->SetMesh(mesh);
    shape.GetMeshInstance()->SetMaterial(0, m_materials[0]);
    shape.GetMeshInstance()->SetOption(GFXMeshInstance::kIsOccluder, true);
    node.shownMaps = kNone;
    node.object->Update(true);
    if (!node.isHeld) m_heldNodes.Add(index);
    node.isHeld = true;
}

void TerrainChunkTree::DestroyNodeMesh(Node& node) {
    GFXMeshInstance* instance = node.object ? node.object->GetShapeAttributes()->GetMeshInstance() : nullptr;
    if (instance) instance->SetMesh(nullptr);
    node.flags |= kMeshOutOfDate;
}

}  // namespace Corvane::EngineCore
