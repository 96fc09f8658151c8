#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"

#include <algorithm>
#include <cmath>

#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXLitDraw.h"
#include "EngineCore/LowLevel/Graphics/GFXGrass.h"

namespace Corvane::EngineCore {

namespace {

using Context = GFXDeviceContext;

}  // namespace

bool GFXDevice::DrawGrassBegin(GFXDrawSettings::Fog fog) {
    if (!OpenCanvasInWorld(true, SpecialProgram::kSwayingVertices, SpecialProgram::kCutTexture)) return false;
    Context& context = *Context::GetCurrent();
    // Series for the sine and, after its leading 1, for the cosine.
    context.SetVertexProgramConstant(1, Context::kVPCustom0 + 1, 1, -0.161616161f, 0.00833330024f,
                                     -0.000198409994f);
    context.SetVertexProgramConstant(2, Context::kVPCustom0 + 2, -0.5f, 0.0416666642f, -0.00138888892f,
                                     0.0000248015876f);
    constexpr float kLog2OfE = 1.442695f;
    const float density = m_fog.density * kLog2OfE;
    context.SetVertexProgramConstant(3, Context::kVPCustom0 + 3,
                                     fog == GFXDrawSettings::kDistanceFog ? density : 0,
                                     fog == GFXDrawSettings::kHeightFog ? density : 0, m_fog.height, 0);
    context.SetFragmentProgramConstant(0, Context::kFPAlphaParams, 0, 0, 0, 1);
    context.SetFragmentProgramConstant(1, Context::kFPFogParams, m_fog.color.GetRed() / 255.f,
                                       m_fog.color.GetGreen() / 255.f, m_fog.color.GetBlue() / 255.f, 0);
    return true;
}

void GFXDevice::DrawGrass(const GFXGrass& grass) {
    // A texture that is still being loaded, or could not be, is not there.
    if (!m_canvas.IsOpen() || grass.count == 0 || !grass.texture || !grass.texture->GetDeviceTexture())
        return;
    const bool isMode = grass.filteringMode <= GFXMaterial::kBilinearWithoutMipmaps;
    const auto mode = isMode ? grass.filteringMode : GFXMaterial::kBilinear;
    GFX2DCanvas::Look look = {.texture = grass.texture, .sampling = GFXLitDraw::GetSampling(*this, mode)};
    look.sampling.wrapU = look.sampling.wrapV = Context::kClampToEdge;
    m_canvas.Draw();
    m_canvas.SetLook(look);
    Context& context = *Context::GetCurrent();
    context.SetRenderStateFloat(Context::kAlphaReference, grass.alphaReference);
    const float phase = float(std::fmod(grass.windSpeed * GetTime(), 2.0 * Math::kPi));
    context.SetVertexProgramConstant(0, Context::kVPCustom0, phase, std::max(grass.windAmplitude, 0.f), 0, 1);

    for (const GFXEntityAnchor* anchor = grass.anchors; anchor != grass.anchors + grass.count; ++anchor) {
        const Vector3 half = anchor->placement.GetColumn(0) * 0.5f, up = anchor->placement.GetColumn(1);
        const Vector3 left = anchor->placement.GetTranslation() - half, right = left + half + half;
        const uint32_t color = GFX2DCanvas::PackColor(anchor->color);
        GFX2DCanvas::Vertex* corners = m_canvas.AddQuad();
        corners[0] = {left, color, {0, 0}};
        corners[1] = {right, color, {1, 0}};
        corners[2] = {right + up, color, {1, 1}};
        corners[3] = {left + up, color, {0, 1}};
    }
}

}  // namespace Corvane::EngineCore
