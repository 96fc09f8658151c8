#include "EngineCore/HighLevel/Rendering/RendererBatch.h"

#include <cstring>
#include <numeric>

#include "EngineCore/LowLevel/Core/Floats.h"

namespace Corvane::EngineCore {

namespace {

/// As `GFXVertexBuffer::kPNT` has it.
struct Vertex {
    Vector3 position;
    Vector3 normal;
    float u, v;
};
static_assert(sizeof(Vertex) == 32);

/// Whether normals and the fronts of triangles go the same way as the vertices.
bool KeepsShape(const Matrix44& matrix) {
    const Vector3 x = matrix.GetColumn(0), y = matrix.GetColumn(1), z = matrix.GetColumn(2);
    const float size = x.SquaredLength();
    const auto isSmall = [size](float difference) { return std::abs(difference) < size * 1e-3f; };
    return isSmall(y.SquaredLength() - size) && isSmall(z.SquaredLength() - size) && isSmall(x.Dot(y)) &&
           isSmall(x.Dot(z)) && isSmall(y.Dot(z)) && x.Cross(y).Dot(z) > 0;
}

void Place(const Vertex* source, uint32_t count, const Matrix44& matrix, Vertex* destination) {
    // Four floats at once halve the time.
    const Floats x = LoadFloats(matrix.m), y = LoadFloats(matrix.m + 4), z = LoadFloats(matrix.m + 8),
                 w = LoadFloats(matrix.m + 12);
    for (; count > 0; --count, ++source, ++destination) {
        const Vector3 &p = source->position, &n = source->normal;
        const Floats position = x * p.x + y * p.y + z * p.z + w;
        const Floats normal = x * n.x + y * n.y + z * n.z;
        // Each one's fourth number makes room for what comes after it.
        auto* numbers = reinterpret_cast<char*>(destination);
        std::memcpy(numbers, &position, sizeof position);
        std::memcpy(numbers + offsetof(Vertex, normal), &normal, sizeof normal);
        std::memcpy(numbers + offsetof(Vertex, u), &source->u, 2 * sizeof(float));
    }
}

}  // namespace

bool RendererBatch::CanHold(const Piece& piece) {
    const uint32_t count = piece.vertices->GetCount();
    if (piece.vertices->GetFormat() != GFXVertexBuffer::kPNT || count > kMaxPieceVertices) return false;
    if ((piece.colors && piece.colors->GetCount() != count) || !KeepsShape(piece.matrix)) return false;
    // An index past the vertices would tie pieces together that have nothing to do with each other.
    return !piece.indices ||
           (piece.indices->GetIndexSize() == sizeof(uint16_t) && piece.indices->GetLargestIndex() < count);
}

bool RendererBatch::Add(const Piece& piece) {
    const uint32_t vertexCount = piece.vertices->GetCount();
    const uint32_t indexCount = piece.indices ? piece.indices->GetDrawCount() : vertexCount;
    if (vertexCount > kMaxVertices - m_vertexCount || indexCount > kMaxIndices - m_indexCount) return false;
    const bool hasColors = piece.colors != nullptr;
    if (IsEmpty() ? !Begin(hasColors) : hasColors != m_hasColors) return false;

    Place(reinterpret_cast<const Vertex*>(piece.vertices->GetData()), vertexCount, piece.matrix,
          reinterpret_cast<Vertex*>(m_vertices->GetLocked()) + m_vertexCount);
    if (hasColors) {
        std::memcpy(m_colors->GetLocked() + m_vertexCount * sizeof(GFXColor), piece.colors->GetData(),
                    vertexCount * sizeof(GFXColor));
    }
    auto* indices = reinterpret_cast<uint16_t*>(m_indices->GetLocked()) + m_indexCount;
    if (piece.indices) {
        const auto* source = reinterpret_cast<const uint16_t*>(piece.indices->GetData());
        for (uint32_t i = 0; i < indexCount; ++i) indices[i] = uint16_t(source[i] + m_vertexCount);
    } else {
        std::iota(indices, indices + indexCount, uint16_t(m_vertexCount));
    }
    m_vertexCount += vertexCount;
    m_indexCount += indexCount;
    return true;
}

bool RendererBatch::Begin(bool hasColors) {
    const auto lock = [](GFXBuffer* buffer) {
        return buffer && buffer->Lock(GFXBuffer::kWrite, 0, 0, GFXBuffer::kDiscard);
    };
    if (!m_vertices) {
        m_vertices = GFXVertexBuffer::Create(GFXVertexBuffer::kPNT, GFXBuffer::kDynamic, kMaxVertices);
        m_indices = GFXIndexBuffer::Create(sizeof(uint16_t), GFXBuffer::kDynamic, kMaxIndices);
    }
    if (hasColors && !m_colors)
        m_colors = GFXVertexBuffer::Create(GFXVertexBuffer::kC, GFXBuffer::kDynamic, kMaxVertices);
    m_hasColors = hasColors;
    return lock(m_vertices) && lock(m_indices) && (!hasColors || lock(m_colors));
}

void RendererBatch::Draw(const GFXDrawSettings& settings) {
    m_vertices->Unlock(m_vertexCount);
    m_indices->Unlock(m_indexCount);
    if (m_hasColors) m_colors->Unlock(m_vertexCount);
    m_vertices->SetDrawRange(0, m_vertexCount);
    m_indices->SetDrawCount(m_indexCount);

    m_device.SetModelMatrix(Matrix44());
    m_device.SetPrimitiveType(GFXDevice::kTriangleList);
    m_device.SetVertexSource(m_vertices);
    m_device.SetIndexSource(m_indices);
    m_device.SetColorSource(m_hasColors ? m_colors.Get() : nullptr);
    m_device.SetTangentSource(nullptr);
    m_device.SetLightMapSource(nullptr);
    m_device.Draw(settings);
    m_vertexCount = m_indexCount = 0;
}

}  // namespace Corvane::EngineCore
