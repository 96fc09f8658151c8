#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDrawingState.h"

namespace Corvane::EngineCore {

void GFXDrawingState::SetViewMatrix(const Matrix44& matrix) {
    m_viewMatrix = matrix;
    m_viewMatrixInv.SetInverse(matrix);
    m_isViewMirrored = IsMirrored(matrix);
}

void GFXDrawingState::SetTileOffsetAndScale(const Vector2& offset, const Vector2& scale) {
    m_tileOffset = offset;
    m_tileScale = scale;
}

void GFXDrawingState::SetLightMapOffsetAndScale(const Vector2& offset, const Vector2& scale) {
    m_lightMapOffset = offset;
    m_lightMapScale = scale;
}

void GFXDrawingState::AddLight(const GFXLight* light) {
    if (!light->color.HasRGB()) return;
    (light->type == GFXLight::kDirectional ? m_dirLights : m_pointLights).Add(light);
}

void GFXDrawingState::RemoveAllLights() {
    m_dirLights.RemoveAll(false);
    m_pointLights.RemoveAll(false);
}

void GFXDrawingState::ReleaseSources() {
    SetVertexSource(nullptr);
    SetColorSource(nullptr);
    SetTangentSource(nullptr);
    SetLightMapSource(nullptr);
    SetIndexSource(nullptr);
    RemoveAllLights();
    RemoveAllProjectors();
}

bool GFXDrawingState::HasSource(const GFXVertexBuffer* buffer, GFXVertexBuffer::Component component) const {
    return buffer && buffer->Has(component) && buffer->GetCount() >= m_vertexSource->GetCount();
}

Matrix44 GFXDrawingState::GetScreenToMap(const Vector2& offset, const Vector2& scale) {
    Matrix44 matrix;
    matrix[0] = 0.5f * scale.x;
    matrix[5] = 0.5f * scale.y;
    matrix[12] = 0.5f * scale.x + offset.x;
    matrix[13] = 0.5f * scale.y + offset.y;
    return matrix;
}

}  // namespace Corvane::EngineCore
