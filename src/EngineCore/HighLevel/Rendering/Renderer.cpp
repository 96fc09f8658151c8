#include "EngineCore/HighLevel/Rendering/Renderer.h"

#include "EngineCore/HighLevel/Rendering/RenderMapTarget.h"
#include "EngineCore/HighLevel/Services/EngineServices.h"
#include "EngineCore/HighLevel/Terrain/Terrain.h"
#include "EngineCore/LowLevel/Graphics/GFXRenderTarget.h"

namespace Corvane::EngineCore {

bool Renderer::DrawFrame(const Scene* scene, bool clear) {
    const GFXRenderTarget* target = m_device.GetRenderTarget();
    if (!target || target->GetWidth() == 0 || target->GetHeight() == 0) return false;
    // Pictures in textures come first: the others show them.
    DrawTextures(scene);
    return DrawPicture(scene, clear);
}

bool Renderer::DrawPicture(const Scene* scene, bool clear) {
    if (!BeginScene(scene, clear)) return false;
    DrawScene(scene);
    DrawOverScene();
    return m_device.EndScene();
}

void Renderer::DrawTextures(const Scene* scene) {
    // The second eye sees what was made for the first.
    if (m_eye == 0) {
        if (scene) UpdateTerrain(*scene);
        if (scene) DrawRenderMaps(*scene);
        m_hud.DrawOffscreenOutputs();
    }
    if (scene) UpdateReflections(*scene);
}

void Renderer::DrawScene(const Scene* scene) {
    const Object* camera = m_hud.IsEntireScreenCovered() ? nullptr : GetCamera(scene);
    if (!camera) m_occlusion.Reset();
    // Nothing of another level, or of what was seen before a menu, belongs in the picture.
    const Scene* seenScene = camera ? scene : nullptr;
    if (std::exchange(m_seenScene, seenScene) != seenScene) m_screenEffects.ForgetFrames();
    if (camera) DrawView(*scene, *camera, RendererView::kScreen);
}

void Renderer::DrawOverScene() {
    m_hud.Draw(m_stereoAspect);
    DrawMask();
    if (m_fade == kColorFade) m_device.BlendColor(m_fadeColor, m_fadeFactor);
}

bool Renderer::DrawView(const Scene& scene, const Object& camera, RendererView::Kind kind,
                        const RendererView::Surroundings* surroundings) {
    ObjectCameraAttributes* lens = camera.GetCameraAttributes();
    if (!lens || !SetupLens(*lens, kind)) return false;
    const RendererView view(scene, camera, kind, surroundings);
    const bool isOnScreen = kind == RendererView::kScreen;
    // Of shapes without their materials, there is nothing but the shapes.
    const bool isPlain = m_overlay && (m_displayMode == kWireframe || m_displayMode == kShadedShapes);
    const bool isRich = isOnScreen && !isPlain;
    m_lights.Build(view);
    if (isRich) m_occlusion.Begin(view);
    m_shapes.Build(view, isRich ? &m_occlusion : nullptr, isPlain);
    if (isRich) m_shadows.Prepare(view, m_lights, m_shapes);
    if (isRich) BeginScreenEffects(view);

    if (isOnScreen) m_backdrop.DrawPicture(view);
    SetupMatrices(*lens, nullptr);
    if (!surroundings || surroundings->hasSky) m_backdrop.DrawSkyBox(view);
    if (surroundings) SetupMatrices(*lens, &surroundings->clipPlane);
    if (isOnScreen && HasOverlay()) m_overlay->DrawGrid(scene);
    if (isPlain) m_overlay->DrawPlainShapes(view);
    SetupAmbience(view);
    m_device.SetDepthBufferAccess(true, true);
    if (isRich) m_device.SetShadow(m_shadows.GetShadow());
    m_device.SetBackFaces(surroundings && surroundings->hasBackFaces);

    m_shapes.DrawOccluders(view, m_lights);
    if (isRich) m_occlusion.Submit(m_shapes.HasOccluders());
    m_shapes.DrawOpaque(view, m_lights);
    if (!surroundings && !isPlain) m_ocean.Draw(view);
    m_shapes.DrawSky(view, m_lights);
    m_shapes.DrawTransparent(view, m_lights);
    m_terrain.DrawGrass(view);
    m_shapes.DrawCurves();
    m_effects.Draw(view);
    m_device.SetShadow(nullptr);
    m_device.SetBackFaces(false);

    if (isRich) m_screenEffects.End();
    if (isOnScreen && HasOverlay()) {
        SetupMatrices(*lens, nullptr);
        m_overlay->Draw(scene, camera);
    }
    return true;
}

Renderer::Renderer(GFXDevice& device)
    : m_device(device),
      m_lights(device),
      m_backdrop(device),
      m_shapes(device),
      m_occlusion(device),
      m_shadows(device),
      m_terrain(device),
      m_ocean(device),
      m_reflections(*this, device),
      m_effects(device),
      m_hud(device),
      m_screenEffects(device) {
    if (s_overlayCreator && EngineServices::GetInstance()->GetMode() == EngineServices::Mode::kEditor)
        m_overlay.reset(s_overlayCreator(*this));
}

bool Renderer::Draw(Scene* scene, bool clear) {
    const bool succeeded = m_fade >= kFrozen || DrawFrame(scene, clear);
    EmptyQueries();
    return succeeded;
}

void Renderer::EmptyQueries() {
    m_hud.EmptyQueries();
    if (m_overlay) m_overlay->EmptyQueries();
}

FrameRenderer* Renderer::Create() {
    return new Renderer(*GFXDevice::GetInstance());
}

const Object* Renderer::GetCamera(const Scene* scene) const {
    if (m_shotCamera) return m_shotCamera;
    return scene ? scene->GetActiveCamera() : nullptr;
}

bool Renderer::BeginScene(const Scene* scene, bool clear) {
    // The host's colour is what is seen without a scene.
    const GFXColor hostColor = m_device.GetClearColor();
    if (scene) m_device.SetClearColor(scene->GetSettings().background.color);
    const bool isBegun = m_device.BeginScene(clear);
    m_device.SetClearColor(hostColor);
    return isBegun;
}

bool Renderer::SetupLens(ObjectCameraAttributes& lens, RendererView::Kind kind) {
    m_device.SetupViewport(m_stereoAspect);
    const GFXDeviceContext::Viewport& viewport = GFXDeviceContext::GetCurrent()->viewport;
    if (viewport.width <= 0 || viewport.height <= 0) return false;
    if (kind == RendererView::kScreen) {
        m_viewAspect = float(viewport.height) / float(viewport.width) * m_stereoAspect;
        m_viewRotation = m_device.GetViewportRotation();
    }
    // Mirrors' pictures show as much as the view, whatever their own shape is. A reflection is upside down,
    // and so turns the other way.
    lens.ComputeMatrices(m_viewAspect, kind == RendererView::kReflection ? -m_viewRotation : m_viewRotation);
    return true;
}

void Renderer::SetupMatrices(const ObjectCameraAttributes& lens, const Plane* clipPlane) {
    m_device.SetViewMatrix(lens.GetViewMatrix());
    Matrix44 clip;
    if (clipPlane) clip.CreateOblique(lens.GetViewProjectionMatrix(), *clipPlane);
    m_device.SetProjMatrix(clip * lens.GetProjectionMatrix());
}

void Renderer::SetupAmbience(const RendererView& view) {
    m_device.SetAmbientColor(view.GetSettings().ambientColor);
    m_device.SetFog({view.GetFog().color, view.GetFog().density, view.GetFog().height});
}

void Renderer::UpdateTerrain(const Scene& scene) {
    const Object* camera = GetCamera(&scene);
    ObjectCameraAttributes* lens = camera ? camera->GetCameraAttributes() : nullptr;
    if (scene.GetTerrain() && lens && SetupLens(*lens, RendererView::kScreen))
        scene.GetTerrain()->Update(camera);
}

void Renderer::DrawRenderMaps(const Scene& scene) {
    for (const Object* camera : scene.GetObjectList(Object::kTypeCamera)) {
        const GFXTextureMap& map = camera->GetCameraAttributes()->renderMap;
        if (map.GetType() != GFXTextureMap::kRenderMap || !map || !camera->IsVisible()) continue;
        // Maps are square, and upright on a screen that is turned.
        m_viewAspect = 1;
        m_viewRotation = {};
        camera->GetCameraAttributes()->ComputeMatrices(m_viewAspect, m_viewRotation);
        m_reflections.DrawOceanPictures(RendererView(scene, *camera, RendererView::kRenderMap), m_ocean);
        const RenderMapTarget target(m_device, static_cast<GFXRenderMap&>(*map),
                                     RenderMapTarget::kScreenSize);
        if (!target.IsReady() || !BeginScene(&scene, true)) continue;
        DrawView(scene, *camera, RendererView::kRenderMap);
        m_device.EndScene();
    }
}

void Renderer::UpdateReflections(const Scene& scene) {
    const Object* camera = GetCamera(&scene);
    ObjectCameraAttributes* lens = camera ? camera->GetCameraAttributes() : nullptr;
    if (!RendererReflectionManager::IsNeeded(scene) || !lens || !SetupLens(*lens, RendererView::kScreen))
        return;
    m_reflections.Update(RendererView(scene, *camera, RendererView::kScreen), m_hud.IsEntireScreenCovered(),
                         m_ocean, m_occlusion);
}

void Renderer::DrawMask() {
    if (m_mask == kNoMask || !m_device.Draw2DBegin()) return;
    constexpr float kInner = 0.8f;
    const Vector2 inner = m_mask == kBarsAtTheSides ? Vector2(kInner, -1) : Vector2(-1, kInner);
    constexpr GFXColor kBlack = GFXColor(0x000000FF);
    m_device.Draw2DRectangle({.min = inner, .max = {1, 1}, .color = kBlack});
    m_device.Draw2DRectangle({.min = {-1, -1}, .max = inner * -1, .color = kBlack});
    m_device.Draw2DEnd();
}

bool Renderer::DrawOverlayMovie(Resource* resource) {
    m_seenScene = nullptr;
    auto* movie = static_cast<GFXMovie*>(resource);
    GFXTexture* texture = movie ? movie->GetTexture() : nullptr;
    GFXRenderTarget* target = m_device.GetRenderTarget();
    if (!target) return false;
    const Vector2 offset = std::exchange(target->viewportOffset, {0, 0});
    const Vector2 scale = std::exchange(target->viewportScale, {1, 1});
    const bool isBegun = m_device.Draw2DBegin();
    target->viewportOffset = offset;
    target->viewportScale = scale;
    if (!isBegun) return false;
    m_device.Draw2DRectangle({.min = {-1, -1}, .max = {1, 1}, .color = GFXColor(0x000000FF)});
    if (texture) {
        // As large as fits.
        const Vector2 shown = movie->GetTextureScale();
        const float aspect = texture->GetWidth() * shown.x * m_device.GetAspectRatio() /
                             std::max(texture->GetHeight() * shown.y, 1.0f);
        const Vector2 reach = aspect > 1 ? Vector2(1, 1 / aspect) : Vector2(aspect, 1);
        m_device.Draw2DRectangle(
            {.min = reach * -1, .max = reach, .texture = texture, .textureScale = shown});
    }
    m_device.Draw2DEnd();
    return true;
}

}  // namespace Corvane::EngineCore
