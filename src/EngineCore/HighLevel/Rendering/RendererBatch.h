#pragma once

#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"

namespace Corvane::EngineCore {

/// Small pieces of geometry that are drawn as one, with vertices that are placed in the world already: for
/// them, a draw costs more than the copy.
class RendererBatch {
public:
    /// Larger pieces are drawn on their own.
    static constexpr uint32_t kMaxPieceVertices = 32;

    struct Piece {
        GFXVertexBuffer* vertices = nullptr;
        /// May be null, as may the colours, of which there is one for each vertex.
        GFXIndexBuffer* indices = nullptr;
        GFXVertexBuffer* colors = nullptr;
        Matrix44 matrix;
    };

    explicit RendererBatch(GFXDevice& device) : m_device(device) {}

    /// Whether a piece, which must be a list of triangles, can be part of a batch at all.
    static bool CanHold(const Piece& piece);
    bool IsEmpty() const { return m_vertexCount == 0; }
    /// Without room, nothing is added. All pieces of a batch have colours, or none has.
    bool Add(const Piece& piece);
    /// The device has the lights. The batch is empty afterwards.
    void Draw(const GFXDrawSettings& settings);

private:
    static constexpr uint32_t kMaxVertices = 1024;
    static constexpr uint32_t kMaxIndices = 3 * kMaxVertices;

    bool Begin(bool hasColors);

    GFXDevice& m_device;
    Ref<GFXVertexBuffer> m_vertices;
    Ref<GFXVertexBuffer> m_colors;
    Ref<GFXIndexBuffer> m_indices;
    uint32_t m_vertexCount = 0;
    uint32_t m_indexCount = 0;
    bool m_hasColors = false;
};

}  // namespace Corvane::EngineCore
