#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"

#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Graphics/GFXOcean.h"

namespace Corvane::EngineCore {

namespace {

using Context = GFXDeviceContext;

}  // namespace

void GFXDevice::DrawOcean(const GFXOcean& ocean, const GFXSurface& reflection, const GFXSurface& refraction,
                          const GFXSurface& normals, GFXIndexBuffer* horizon) {
    Context* context = Context::GetCurrent();
    if (!context || !m_vertexSource) return;
    SetupViewport(1);
    context->projectionMatrix = m_projMatrix;
    context->viewMatrix = m_viewMatrix;
    context->modelMatrix = m_modelMatrix;
    for (Context::RenderState state :
         {Context::kBlending, Context::kAlphaTest, Context::kCulling, Context::kPolygonOffsetFill}) {
        context->SetRenderState(state, 0);
    }
    context->SetRenderState(Context::kDepthWrites, m_writesDepth);
    context->SetRenderState(Context::kDepthFunction, Context::kLessOrEqual);

    const bool hasFoam = ocean.foamMap && ocean.foamMap->GetDeviceTexture();
    const GFXSurface* const maps[] = {&reflection, &refraction, &normals, ocean.foamMap};
    for (uint32_t i = 0; i < (hasFoam ? 4 : 3); ++i) {
        const bool isPicture = i < 2;
        Context::Stage& stage = context->stages[i];
        stage.texture = maps[i]->GetDeviceTexture();
        stage.wrapU = stage.wrapV = isPicture ? Context::kMirroredRepeat : Context::kRepeat;
        stage.minFilter = isPicture ? Context::kMinLinear : Context::kMinLinearLinearMipmap;
        stage.magFilter = Context::kMagLinear;
        stage.anisotropy = isPicture ? 1 : GetAnisotropyLevel();
    }
    const Matrix44 toScreen = m_projMatrix * m_viewMatrix * m_modelMatrix;
    const Matrix44 toMap = GetScreenToMap(m_tileOffset, m_tileScale) * toScreen;
    // On the whole map, whatever part of it the screen shows.
    Matrix44 upsideDown;
    upsideDown.Scale(1, -1, 1);
    upsideDown.SetColumn(3, {0, 1, 0});
    context->stages[0].generationMatrix = upsideDown * toMap;
    context->stages[1].generationMatrix = toMap;

    const Vector3 place = m_modelMatrix.GetTranslation(), eye = m_viewMatrixInv.GetTranslation();
    const float foamShare = hasFoam ? Math::InvIfNotNull(0.5f * ocean.wavesAmplitude) : 0;
    context->SetVertexProgramConstant(0, Context::kVPCustom0, place.x, place.y, place.z, foamShare);
    context->SetVertexProgramConstant(1, Context::kVPCustom0 + 1, ocean.normalMapTiling, ocean.foamMapTiling,
                                      0, 0);
    const GFXColor color = ocean.surfaceColor;
    const auto setConstant = [&](uint32_t index, float x, float y, float z, float w) {
        context->SetFragmentProgramConstant(index, uint8_t(Context::kFPCustom0 + index), x, y, z, w);
    };
    setConstant(0, eye.x, eye.y, eye.z, 1);
    setConstant(1, color.GetRed() / 255.f, color.GetGreen() / 255.f, color.GetBlue() / 255.f,
                1 - color.GetAlpha() / 255.f);
    setConstant(2, ocean.fresnelPower, ocean.fresnelBias, ocean.surfaceColorMaxDistance, 1);
    const Vector3 right = Vector3(m_viewMatrixInv[0], 0, m_viewMatrixInv[2]).Normalize();
    setConstant(3, ocean.reflectionNoiseScale, ocean.refractionNoiseScale, right.x, right.z);

    const uint32_t fragmentProgram =
        hasFoam ? SpecialProgram::kOceanWithFoam : SpecialProgram::kOceanWithoutFoam;
    if (!m_programs.SetupSpecialLinkedProgram(SpecialProgram::kOceanVertices, fragmentProgram)) return;
    context->RemoveStreams();
    context->SetStream(Context::kPositionStream, m_vertexSource, GFXVertexBuffer::kPosition);
    context->SetStream(Context::kNormalStream, m_vertexSource, GFXVertexBuffer::kNormal);
    DrawPrimitives();

    // It is put to the far end, where nothing has been drawn yet.
    SetIndexSource(horizon);
    for (int column = 0; column < 16; column += 4)
        context->projectionMatrix[column + 2] = m_projMatrix[column + 3];
    DrawPrimitives();
}

}  // namespace Corvane::EngineCore
