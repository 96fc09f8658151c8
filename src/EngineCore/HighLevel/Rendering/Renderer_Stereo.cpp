#include "EngineCore/HighLevel/Rendering/Renderer.h"

#include "EngineCore/LowLevel/Graphics/GFXRenderTarget.h"

namespace Corvane::EngineCore {

namespace {

/// The numbers by which games choose them. Any other one draws both pictures over each other.
enum StereoMode : uint8_t { kAboveAndBelow = 1, kSideBySide = 2, kRowByRow = 3, kColumnByColumn = 4 };

}  // namespace

bool Renderer::DrawStereo(Scene* scene, float eyeDistance, float focalDistance, uint8_t mode, bool clear) {
    GFXRenderTarget* target = m_device.GetRenderTarget();
    if (!target) return false;
    if (m_fade >= kFrozen) return Draw(scene, clear);
    const Vector2 offset = target->viewportOffset, scale = target->viewportScale;
    Object* camera = scene ? scene->GetActiveCamera() : nullptr;
    ObjectCameraAttributes* lens = camera ? camera->GetCameraAttributes() : nullptr;
    const Vector3 middle = camera ? camera->GetTransform().GetTranslation(Space::kParent) : Vector3();
    const auto moveEye = [&](float distance) {
        if (!lens) return;
        camera->GetTransform().SetTranslation(middle, Space::kParent);
        camera->GetTransform().Translate({distance, 0, 0}, Space::kLocal);
        lens->stereoEyeOffset = -distance;
        lens->stereoFocalDistance = focalDistance;
    };

    // The screen stretches the halves again.
    m_stereoAspect = mode == kAboveAndBelow ? 2 : mode == kSideBySide ? 0.5f : 1;
    m_isInterlaced = mode == kRowByRow || mode == kColumnByColumn;
    if (m_isInterlaced) {
        // The stencil tells the eyes apart, so nothing may clear it from here on.
        const GFXColor color = scene ? scene->GetSettings().background.color : m_device.GetClearColor();
        if (clear) m_device.Clear(true, true, true, color);
        clear &= !m_device.PrepareStencilForStereoRendering(mode == kRowByRow);
    }
    bool succeeded = true;
    for (m_eye = 0; m_eye < 2; ++m_eye) {
        if (mode == kAboveAndBelow) {
            target->viewportOffset = {0, m_eye == 0 ? 0.5f : 0};
            target->viewportScale = {1, 0.5f};
        } else if (mode == kSideBySide) {
            target->viewportOffset = {m_eye == 0 ? 0 : 0.5f, 0};
            target->viewportScale = {0.5f, 1};
        }
        moveEye(m_eye == 0 ? -eyeDistance / 2 : eyeDistance / 2);
        SetupStencil();
        succeeded &= DrawFrame(scene, clear && m_eye == 0);
    }
    EmptyQueries();

    m_eye = 0;
    focalDistance = 0;
    moveEye(0);
    m_stereoAspect = 1;
    m_isInterlaced = false;
    SetupStencil();
    target->viewportOffset = offset;
    target->viewportScale = scale;
    // The game looks through the middle again.
    if (lens) lens->ComputeMatrices();
    return succeeded;
}

void Renderer::SetupStencil() {
    GFXDeviceContext& context = *GFXDeviceContext::GetCurrent();
    context.SetRenderState(GFXDeviceContext::kStencilTest, m_isInterlaced);
    context.SetRenderState(GFXDeviceContext::kStencilFunction, GFXDeviceContext::kEqual);
    context.SetRenderState(GFXDeviceContext::kStencilReference, m_eye);
    context.SetRenderState(GFXDeviceContext::kStencilMask, 1);
}

}  // namespace Corvane::EngineCore
