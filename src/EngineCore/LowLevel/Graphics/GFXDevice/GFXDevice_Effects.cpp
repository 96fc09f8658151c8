#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"

#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Graphics/GFXParticleSystemInstance.h"
#include "EngineCore/LowLevel/Graphics/GFXPolygonTrailInstance.h"

namespace Corvane::EngineCore {

namespace {

using Vertex = GFX2DCanvas::Vertex;

uint32_t PackColor(GFXColor color, float opacity) {
    if (opacity < 1) color.ScaleAF(opacity);
    return GFX2DCanvas::PackColor(color);
}

/// Writes the two edges of a trail's segment, which comes nearer to its middle as it grows older.
void WriteSegment(Vertex& left, Vertex& right, const GFXPolygonTrail& looks,
                  const GFXPolygonTrailInstance::Segment& segment, float row, float opacity) {
    const float time = Math::Saturate(segment.age * Math::InvIfNotNull(looks.segmentLifeTime));
    const float middle = looks.segmentMiddleTime / 255.f;
    GFXColor color = time < middle ? looks.segmentStartColor : looks.segmentMiddleColor;
    if (time < middle)
        color.FadeToColor(looks.segmentMiddleColor, time / middle);
    else
        color.FadeToColor(looks.segmentEndColor, (time - middle) * Math::InvIfNotNull(1 - middle));
    const Vector3 inwards =
        (segment.edges[1] - segment.edges[0]) * (0.5f * time * (1 - looks.segmentEndSpacing));
    left = {segment.edges[0] + inwards, PackColor(color, opacity), {0, row}};
    right = {segment.edges[1] - inwards, left.color, {1, row}};
}

}  // namespace

bool GFXDevice::OpenCanvasInWorld(bool writesDepth, uint32_t vertexProgramID, uint32_t fragmentProgramID) {
    GFXDeviceContext* context = GFXDeviceContext::GetCurrent();
    if (!context) return false;
    ReleaseSources();
    SetupViewport(1);
    context->RemoveStreams();
    context->projectionMatrix = m_projMatrix;
    context->viewMatrix = m_viewMatrix;
    context->modelMatrix.SetIdentity();
    context->SetRenderState(GFXDeviceContext::kColorWrites, 1);
    context->SetRenderState(GFXDeviceContext::kDepthTest, 1);
    context->SetRenderState(GFXDeviceContext::kDepthWrites, writesDepth);
    context->SetRenderState(GFXDeviceContext::kCulling, 0);
    context->SetRenderState(GFXDeviceContext::kPolygonOffsetFill, 0);
    return m_programs.SetupSpecialLinkedProgram(vertexProgramID, fragmentProgramID) && m_canvas.Open(*this);
}

bool GFXDevice::DrawEffectsBegin(bool isUpsideDown) {
    m_turnsParticles = isUpsideDown;
    return OpenCanvasInWorld(false, SpecialProgram::kColoredVertices, SpecialProgram::kDoubledTexture);
}

/// False while the texture is still being loaded.
bool GFXDevice::SetEffectLook(const GFXTextureMap& map, bool isAdditive, GFXDeviceContext::Wrap wrapV) {
    GFXTexture* texture = map.GetTexture(GetTime());
    if (texture && !texture->GetDeviceTexture()) return false;
    m_canvas.SetLook({.texture = texture,
                      .blendMode = isAdditive ? GFX2DShape::kAdd : GFX2DShape::kBlend,
                      .sampling = {.wrapU = GFXDeviceContext::kClampToEdge,
                                   .wrapV = wrapV,
                                   .minFilter = GFXDeviceContext::kMinLinearNearestMipmap,
                                   .magFilter = GFXDeviceContext::kMagLinear}});
    return true;
}

void GFXDevice::DrawParticles(const GFXParticleSystemInstance& emitter, float opacity) {
    const auto& particles = emitter.GetParticles();
    if (particles.IsEmpty()) return;
    const GFXParticleSystem& system = *emitter.GetParticleSystem();
    if (!SetEffectLook(system.texture, system.HasOption(GFXParticleSystem::kUseAdditiveBlending),
                       GFXDeviceContext::kClampToEdge))
        return;

    const bool isInObject = system.HasOption(GFXParticleSystem::kUseObjectTransform);
    const Matrix44& matrix = emitter.GetTransform().GetGlobalMatrix();
    const bool facesUp = system.HasOption(GFXParticleSystem::kFacesUp);
    const float side = m_turnsParticles ? -1 : 1;
    const Vector3 right = facesUp ? Vector3(0, 0, 1) : m_viewMatrixInv.GetColumn(0) * side;
    const Vector3 up = facesUp ? Vector3(1, 0, 0) : m_viewMatrixInv.GetColumn(1) * side;
    for (const GFXParticle& particle : particles) {
        const Vector3 place = isInObject ? matrix.TransformVector34(particle.position) : particle.position;
        const float angle = float(int32_t(particle.rotation)) * (Math::kPi * 0x1p-31f);
        const float cosine = Math::FastCos(angle), sine = Math::FastSin(angle);
        const Vector3 rising = (right * (cosine - sine) + up * (cosine + sine)) * particle.size;
        const Vector3 falling = (right * (cosine + sine) - up * (cosine - sine)) * particle.size;
        const uint32_t color = PackColor(particle.color, opacity);
        Vertex* corners = m_canvas.AddQuad();
        corners[0] = {place - rising, color, {0, 0}};
        corners[1] = {place + falling, color, {1, 0}};
        corners[2] = {place + rising, color, {1, 1}};
        corners[3] = {place - falling, color, {0, 1}};
    }
}

void GFXDevice::DrawTrail(const GFXPolygonTrailInstance& trail, float opacity) {
    const uint32_t count = trail.GetSegmentCount();
    if (count < 2) return;
    const GFXPolygonTrail& looks = *trail.GetPolygonTrail();
    if (!SetEffectLook(looks.texture, looks.HasOption(GFXPolygonTrail::kUseAdditiveBlending),
                       GFXDeviceContext::kRepeat))
        return;

    const bool isWrapped = looks.HasOption(GFXPolygonTrail::kUseTextureWrapping);
    const float rows = isWrapped ? looks.segmentMaxCount : float(count);
    for (uint32_t i = 1; i < count; ++i) {
        if (trail.GetSegment(i - 1).isEnd) continue;
        // No quad goes beyond the texture: not every GPU can repeat one of any size.
        const auto row = float(isWrapped ? trail.GetNumber(i - 1) : i - 1);
        Vertex* corners = m_canvas.AddQuad();
        WriteSegment(corners[0], corners[1], looks, trail.GetSegment(i - 1), row / rows, opacity);
        WriteSegment(corners[3], corners[2], looks, trail.GetSegment(i), (row + 1) / rows, opacity);
    }
}

}  // namespace Corvane::EngineCore
