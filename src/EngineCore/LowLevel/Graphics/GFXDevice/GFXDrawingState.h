#pragma once

#include "EngineCore/LowLevel/Graphics/GFXIndexBuffer.h"
#include "EngineCore/LowLevel/Graphics/GFXVertexBuffer.h"

namespace Corvane::EngineCore {

/// The part of the device in which callers store what the next draw takes. It keeps its values until they are
/// replaced.
class GFXDrawingState {
public:
    enum PrimitiveType : uint32_t {
        kTriangleList = 0,
        kTriangleStrip = 1,
        kTriangleFan = 2,
        kLineList = 3,
        kLineStrip = 4,
    };

    void SetVertexSource(GFXVertexBuffer* buffer) { m_vertexSource = buffer; }
    void SetColorSource(GFXVertexBuffer* buffer) { m_colorSource = buffer; }
    void SetTangentSource(GFXVertexBuffer* buffer) { m_tangentSource = buffer; }
    void SetLightMapSource(GFXVertexBuffer* buffer) { m_lightMapSource = buffer; }
    void SetIndexSource(GFXIndexBuffer* buffer) { m_indexSource = buffer; }
    GFXVertexBuffer* GetVertexSource() const { return m_vertexSource; }
    GFXVertexBuffer* GetColorSource() const { return m_colorSource; }
    GFXVertexBuffer* GetTangentSource() const { return m_tangentSource; }
    GFXVertexBuffer* GetLightMapSource() const { return m_lightMapSource; }
    GFXIndexBuffer* GetIndexSource() const { return m_indexSource; }

    void SetPrimitiveType(PrimitiveType type) { m_primitiveType = type; }

protected:
    GFXDrawingState() = default;
    ~GFXDrawingState() = default;

    /// Lets go of what the last draws took.
    void ReleaseSources();

    Ref<GFXVertexBuffer> m_vertexSource;
    Ref<GFXVertexBuffer> m_colorSource;
    Ref<GFXVertexBuffer> m_tangentSource;
    Ref<GFXVertexBuffer> m_lightMapSource;
    Ref<GFXIndexBuffer> m_indexSource;
    PrimitiveType m_primitiveType = kTriangleList;
    /// While shadows are drawn, index buffers stop at their shadow limit.
    bool m_shadowDrawing = false;
};

}  // namespace Corvane::EngineCore
