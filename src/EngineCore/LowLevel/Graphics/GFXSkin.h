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
    /// Whether vertices, tangents and pose are those of the last update. `pose` is a number that changes
    /// whenever any joint does.
    bool IsUpToDate(const GFXVertexBuffer* vertices, const GFXVertexBuffer* tangents, uint32_t pose) const {
        return IsSameMesh(vertices, tangents) && pose == m_pose;
    }
    /// Does nothing while it is up to date. The matrices are those that the vertices' joint indices count;
    /// null stands for a joint that is not there, and moves nothing. False, without buffers, when there is no
    /// memory.
    bool Update(GFXVertexBuffer* vertices, GFXVertexBuffer* tangents, std::span<const Matrix44* const> joints,
                uint32_t pose);

    /// Null before the first update.
    GFXVertexBuffer* GetVertices() const { return m_vertices; }
    /// Null for a subset without tangents.
    GFXVertexBuffer* GetTangents() const { return m_tangents; }

private:
    bool IsSameMesh(const GFXVertexBuffer* vertices, const GFXVertexBuffer* tangents) const {
        return m_vertices && m_source == vertices && m_sourceRevision == vertices->GetRevision() &&
               m_tangentSource == tangents;
    }
    bool CreateBuffers(GFXVertexBuffer& vertices, GFXVertexBuffer* tangents);

    Ref<GFXVertexBuffer> m_source;
    uint32_t m_sourceRevision = 0;
    Ref<GFXVertexBuffer> m_tangentSource;
    Ref<GFXVertexBuffer> m_vertices;
    Ref<GFXVertexBuffer> m_tangents;
    uint32_t m_pose = 0;
};

}  // namespace Corvane::EngineCore
