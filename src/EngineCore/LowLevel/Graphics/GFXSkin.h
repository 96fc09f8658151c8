#pragma once

#include <span>

#include "EngineCore/LowLevel/Core/Matrix44.h"
#include "EngineCore/LowLevel/Graphics/GFXVertexBuffer.h"

namespace Corvane::EngineCore {

/// The vertices of one subset as a pose bends them. Whoever has the pose keeps one for each skinned subset
/// and hands its buffers to the device in place of the mesh's own. Vertices are computed once for each pose,
/// however many views, lights and passes they are drawn in.
class GFXSkin {
public:
    /// The matrices are those that the vertices' joint indices count; null stands for a joint that is not
    /// there, and moves nothing. Does nothing while `pose`, a number that changes whenever any of them does,
    /// the vertices and the tangents are the same as before. False, without buffers, when there is no memory.
    bool Update(GFXVertexBuffer* vertices, GFXVertexBuffer* tangents, std::span<const Matrix44* const> joints,
                uint32_t pose);

    /// Null before the first update.
    GFXVertexBuffer* GetVertices() const { return m_vertices; }
    /// Null for a subset without tangents.
    GFXVertexBuffer* GetTangents() const { return m_tangents; }

private:
    bool CreateBuffers(GFXVertexBuffer& vertices, GFXVertexBuffer* tangents);

    Ref<GFXVertexBuffer> m_source;
    uint32_t m_sourceRevision = 0;
    Ref<GFXVertexBuffer> m_tangentSource;
    Ref<GFXVertexBuffer> m_vertices;
    Ref<GFXVertexBuffer> m_tangents;
    uint32_t m_pose = 0;
};

}  // namespace Corvane::EngineCore
