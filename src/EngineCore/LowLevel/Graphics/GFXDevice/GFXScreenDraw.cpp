#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXScreenDraw.h"

#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Graphics/GFXRenderTarget.h"

namespace Corvane::EngineCore {

namespace {

constexpr Vector3 kLuminance = {0.299f, 0.587f, 0.114f};

struct BlendFactors {
    GFXDeviceContext::BlendFactor source;
    GFXDeviceContext::BlendFactor destination;
};

/// By mode.
constexpr BlendFactors kBlendFactors[] = {
    {GFXDeviceContext::kSourceAlpha, GFXDeviceContext::kZero},
    {GFXDeviceContext::kSourceAlpha, GFXDeviceContext::kOneMinusSourceAlpha},
    {GFXDeviceContext::kDestinationColor, GFXDeviceContext::kSourceColor},
    {GFXDeviceContext::kSourceAlpha, GFXDeviceContext::kOne},
};

Vector4 GetRow(const Matrix44& m, int row) {
    return {m[row], m[row + 4], m[row + 8], m[row + 12]};
}

}  // namespace

GFXScreenDraw::GFXScreenDraw(GFXDevice& device, uint32_t framebufferObject)
    : m_device(device),
      m_context(GFXDeviceContext::GetCurrent()),
      m_isOffScreen(framebufferObject && device.EnableRenderToFramebuffer(framebufferObject)) {
    const GFXRenderTarget* target = device.GetRenderTarget();
    // Better nothing than a part of an effect where the player sees it.
    if (!m_context || !target || m_isOffScreen != (framebufferObject != 0)) {
        m_context = nullptr;
        return;
    }
    m_context->Reset();
    const Vector2 min = target->viewportOffset * 2 - Vector2(1, 1);
    m_context->projectionMatrix.CreateOrtho(min, min + target->viewportScale * 2, -1, 1);
    // From the corners (0, 0) and (1, 1) to those of the surface.
    m_context->modelMatrix.SetColumn(0, {2, 0, 0});
    m_context->modelMatrix.SetColumn(1, {0, 2, 0});
    m_context->modelMatrix.SetColumn(3, {-1, -1, 0});
    m_device.SetupViewport(1);
    m_texel = {target->viewportScale.x * Math::InvIfNotNull(float(m_context->viewport.width)),
               target->viewportScale.y * Math::InvIfNotNull(float(m_context->viewport.height))};

    GFXVertexBuffer* quad = m_device.Get2DQuadBuffer();
    if (quad) quad->SetDrawRange(0, 4);
    m_context->SetStream(GFXDeviceContext::kPositionStream, quad, GFXVertexBuffer::kPosition);
    m_context->SetStream(GFXDeviceContext::kTexCoord0Stream, quad, GFXVertexBuffer::kTexCoord0);
    m_device.SetVertexSource(quad);
    m_device.SetIndexSource(nullptr);
    m_device.SetPrimitiveType(GFXDevice::kTriangleFan);
}

GFXScreenDraw::~GFXScreenDraw() {
    m_device.SetVertexSource(nullptr);
    if (m_context) m_context->Reset();
    if (m_isOffScreen) m_device.DisableRenderToFramebuffer();
}

void GFXScreenDraw::Draw(const Pass& pass) {
    Draw(pass, SpecialProgram::kWholePicture, {0, 0, 0, 0});
}

void GFXScreenDraw::Draw(const Pass& pass, uint32_t vertexProgram, const Vector4& offsets) {
    if (!m_context) return;
    uint32_t unit = 0;
    for (const GFXSurface* picture : pass.pictures) {
        if (!picture->GetDeviceTexture()) return;
        GFXDeviceContext::Stage& stage = m_context->stages[unit++];
        stage.texture = picture->GetDeviceTexture();
        stage.wrapU = stage.wrapV = GFXDeviceContext::kClampToEdge;
        // Not every GPU can blend depths.
        const bool isDepth = picture->GetFormat() == ImageUtils::kDepth32;
        stage.minFilter = isDepth ? GFXDeviceContext::kMinNearest : GFXDeviceContext::kMinLinear;
        stage.magFilter = isDepth ? GFXDeviceContext::kMagNearest : GFXDeviceContext::kMagLinear;
    }
    if (!m_device.GetPrograms().SetupSpecialLinkedProgram(vertexProgram, pass.fragmentProgram)) return;

    using Context = GFXDeviceContext;
    m_context->SetVertexProgramConstant(0, Context::kVPCustom0, offsets.x, offsets.y, offsets.z, offsets.w);
    m_context->SetVertexProgramConstant(1, Context::kVPCustom0 + 1, 1, 1, 1, 1);
    uint8_t i = 0;
    for (const Vector4& v : pass.constants) {
        m_context->SetFragmentProgramConstant(i, uint8_t(Context::kFPCustom0 + i), v.x, v.y, v.z, v.w);
        ++i;
    }
    const bool isOpaque = pass.mode == kReplace && pass.opacity >= 1;
    m_context->SetRenderState(Context::kBlending, !isOpaque);
    m_context->SetRenderState(Context::kSourceBlend, kBlendFactors[pass.mode].source);
    m_context->SetRenderState(Context::kDestinationBlend, kBlendFactors[pass.mode].destination);
    m_device.DrawPrimitives();
}

void GFXScreenDraw::Color(const Vector3& color, BlendMode mode) {
    if (m_context) m_context->material.emissive = GFXColor(color.x, color.y, color.z, 1);
    Draw({SpecialProgram::kPlainColor, {}, {}, mode});
}

void GFXScreenDraw::Picture(const GFXSurface& picture, BlendMode mode, float opacity) {
    Draw({SpecialProgram::kBypass, {&picture}, {{0, 0, 0, opacity}}, mode, opacity});
}

void GFXScreenDraw::Luminance(const GFXSurface& picture, BlendMode mode, float opacity) {
    Draw({SpecialProgram::kLuminance, {&picture}, {{kLuminance, opacity}}, mode, opacity});
}

void GFXScreenDraw::Monochrome(const GFXSurface& picture, const Vector3& color, float opacity) {
    Draw({SpecialProgram::kMonochrome, {&picture}, {{color, opacity}}, kBlend, opacity});
}

void GFXScreenDraw::Contrast(const GFXSurface& picture, float amount) {
    Draw({SpecialProgram::kContrast,
          {&picture},
          {{0.5f, 0.5f, 0.5f, 0.5f}, {amount, amount, amount, amount}}});
}

void GFXScreenDraw::HighPass(const GFXSurface& picture, float threshold, float coloring, float opacity) {
    // It sets in softly, or there would be an edge across every sky. But white has all of it.
    const float rise = std::min((1 - threshold) / 2, 0.1f);
    Draw({SpecialProgram::kHighPass,
          {&picture},
          {{threshold, Math::InvIfNotNull(rise), 0, opacity}, {kLuminance, coloring}},
          kBlend,
          opacity});
}

void GFXScreenDraw::Blur(const GFXSurface& picture, Direction direction) {
    const float texel = direction == kHorizontally ? m_texel.x : m_texel.y;
    // Between the texels, where the GPU mixes two of them.
    const Vector4 offsets = Vector4(0.75f, 1.75f, 2.75f, 0) * texel;
    Draw({SpecialProgram::kBlur, {&picture}, {{0.3f, 0.2f, 0.1f, 0.05f}, {1, 1, 1, 1}}}, direction, offsets);
}

void GFXScreenDraw::Sum(const GFXSurface& first, float factor, const GFXSurface& second) {
    Draw({SpecialProgram::kSum, {&first, &second}, {{factor, factor, factor, 1}}});
}

void GFXScreenDraw::Distortion(const GFXSurface& picture, float amplitude, float phase, float waves) {
    Draw({SpecialProgram::kDistortion, {&picture}, {{waves, waves, phase, amplitude}, {2, -1, 1, 5}}});
}

void GFXScreenDraw::DepthBlend(const GFXSurface& picture, const GFXSurface& depth, float opacity,
                               const Vector2& clip, float focusMin, float focusMax) {
    const float near = clip.x, far = clip.y;
    Draw({SpecialProgram::kDepthBlend,
          {&picture, &depth},
          {{1 / std::max(focusMin, 1e-9f), focusMin, 0, opacity},
           {Math::InvIfNotNull(2 * focusMax * (1 - focusMax)), focusMax, 1, opacity},
           {},
           {1 / near, -(far - near) / (far * near), 1 / (far - near), 0}},
          kBlend});
}

void GFXScreenDraw::VelocityBlur(const GFXSurface& picture, const GFXSurface& depth, float intensity,
                                 const Matrix44& previous, const Matrix44& inverse) {
    Draw({SpecialProgram::kVelocityBlur,
          {&picture, &depth},
          {{},
           {intensity * 0.5f / 7, 0.5f, 1, 2},
           GetRow(previous, 0),
           GetRow(previous, 1),
           GetRow(previous, 2),
           GetRow(previous, 3),
           GetRow(inverse, 0),
           GetRow(inverse, 1),
           GetRow(inverse, 2),
           GetRow(inverse, 3)}});
}

}  // namespace Corvane::EngineCore
