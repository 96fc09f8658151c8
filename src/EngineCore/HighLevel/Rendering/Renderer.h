#pragma once

#include "EngineCore/HighLevel/Rendering/FrameRenderer.h"
#include "EngineCore/HighLevel/Rendering/RendererBackdrop.h"
#include "EngineCore/HighLevel/Rendering/RendererEffects.h"
#include "EngineCore/HighLevel/Rendering/RendererHUDManager.h"
#include "EngineCore/HighLevel/Rendering/RendererLights.h"
#include "EngineCore/HighLevel/Rendering/RendererOcclusionManager.h"
#include "EngineCore/HighLevel/Rendering/RendererOcean.h"
#include "EngineCore/HighLevel/Rendering/RendererOverlay.h"
#include "EngineCore/HighLevel/Rendering/RendererReflectionManager.h"
#include "EngineCore/HighLevel/Rendering/RendererShadowManager.h"
#include "EngineCore/HighLevel/Rendering/RendererShapes.h"
#include "EngineCore/HighLevel/Rendering/RendererTerrain.h"
#include "EngineCore/LowLevel/Graphics/GFXPixelBuffer.h"
#include "EngineCore/LowLevel/Graphics/GFXScreenEffects.h"

namespace Corvane::EngineCore {

/// Draws scenes through their active cameras, and the users' interfaces over them.
///
/// `DrawFrame` is a frame, `DrawView` a picture of the scene in it. Begin to read there.
class Renderer final : public Allocated<Memory::kGeneral>, public FrameRenderer {
public:
    /// What an editor shows of a scene.
    enum DisplayMode : uint8_t { kEverything, kWireframe, kShadedShapes, kWithoutOverlay };
    /// Black bars, each a tenth of the screen.
    enum Mask : uint8_t { kNoMask, kBarsAboveAndBelow, kBarsAtTheSides };
    /// From `kFrozen` on, no frame is drawn: what the target shows stays.
    enum Fade : uint8_t { kNoFade, kColorFade, kFrozen };

    explicit Renderer(GFXDevice& device);
    /// What the kernel calls for its renderer.
    static FrameRenderer* Create();
    /// For renderers that are made from now on. Only editors have overlays.
    static void SetOverlayCreator(RendererOverlay::Creator creator) { s_overlayCreator = creator; }
    /// Null outside editors.
    RendererOverlay* GetOverlay() const { return m_overlay.get(); }
    void SetDisplayMode(DisplayMode mode) { m_displayMode = mode; }
    DisplayMode GetDisplayMode() const { return m_displayMode; }

    void SetOptions(const RenderingOptions& options) override {
        m_shadows.SetOptions(options);
        m_occlusion.SetEnabled(options.occlusionCulling);
    }
    void PreparePlayer(GamePlayer* user) override { m_hud.DrawTree(HUDTree::Get(user)); }
    /// For what hosts and tools lay over the next picture.
    RendererHUDManager& GetHUDManager() { return m_hud; }
    bool Draw(Scene* scene, bool clear) override;
    bool DrawStereo(Scene* scene, float eyeDistance, float focalDistance, uint8_t mode, bool clear) override;
    bool DrawOverlayMovie(Resource* movie) override;

    /// Draws what a camera sees into whatever is drawn into. False when the camera can't see.
    bool DrawView(const Scene& scene, const Object& camera, RendererView::Kind kind,
                  const RendererView::Surroundings* surroundings = nullptr);

    // Pictures that are not the game's next frame. They are taken from where the active camera is, with the
    // interfaces that were prepared, and are upright however the user holds the screen. What the render
    // target showed is lost. Where pictures are to be joined, only the effects that change colours are seen.

    /// Draws a part of a larger picture over the whole target. The corners go from (0, 0) at the lower left
    /// to (1, 1), or beyond.
    bool DrawTile(Scene* scene, const Vector2& min, const Vector2& max, bool clear);
    /// Of any size, in tiles if need be: rows without gaps, the bottom one first.
    bool DrawToPixelBuffer(Scene* scene, uint16_t width, uint16_t height, GFXPixelBuffer* buffer);
    /// Draws over the whole target what is seen on one side of a cube around the camera: 0 ahead, then 1 to
    /// the right, 2 behind, 3 to the left, 4 up and 5 down, for the camera's parent.
    bool DrawCubeFace(Scene* scene, uint8_t face, bool clear);
    /// All around the camera, from left to right, ahead in the first quarter.
    bool DrawPanoramic(Scene* scene, bool clear);

    // Over everything else.

    void SetMask(Mask mask) { m_mask = mask; }
    /// The colour lies over the whole screen, from 0 to 1.
    void SetFade(Fade fade, GFXColor color = GFXColor(0x000000FF), float factor = 0) {
        m_fade = fade;
        m_fadeColor = color;
        m_fadeFactor = factor;
    }

private:
    class Shot;

    bool DrawFrame(const Scene* scene, bool clear);
    /// Brings up to date what the picture shows in textures.
    void DrawTextures(const Scene* scene);
    bool DrawPicture(const Scene* scene, bool clear);
    void DrawScene(const Scene* scene);
    void DrawOverScene();
    bool DrawTile(const Shot& shot, const Scene* scene, const Vector2& min, const Vector2& size, bool clear);

    const Object* GetCamera(const Scene* scene) const;
    bool BeginScene(const Scene* scene, bool clear);
    void EmptyQueries();
    bool HasOverlay() const { return m_overlay && m_displayMode != kWithoutOverlay; }
    bool SetupLens(ObjectCameraAttributes& lens, RendererView::Kind kind);
    void SetupMatrices(const ObjectCameraAttributes& lens, const Plane* clipPlane);
    void SetupAmbience(const RendererView& view);
    void SetupStencil();
    void BeginScreenEffects(const RendererView& view);
    void UpdateTerrain(const Scene& scene);
    void DrawRenderMaps(const Scene& scene);
    void UpdateReflections(const Scene& scene);
    void DrawMask();

    static inline RendererOverlay::Creator s_overlayCreator = nullptr;

    GFXDevice& m_device;
    RendererLights m_lights;
    RendererBackdrop m_backdrop;
    RendererShapes m_shapes;
    RendererOcclusionManager m_occlusion;
    RendererShadowManager m_shadows;
    RendererTerrain m_terrain;
    RendererOcean m_ocean;
    RendererReflectionManager m_reflections;
    RendererEffects m_effects;
    RendererHUDManager m_hud;
    GFXScreenEffects m_screenEffects;
    std::unique_ptr<RendererOverlay> m_overlay;
    DisplayMode m_displayMode = kEverything;
    Mask m_mask = kNoMask;
    Fade m_fade = kNoFade;
    GFXColor m_fadeColor;
    float m_fadeFactor = 0;
    // Of the last view that is no mirror's picture: its height divided by its width, and how it is turned.
    float m_viewAspect = 1;
    ScreenRotation m_viewRotation;
    /// In the last picture; null when it showed none.
    const Scene* m_seenScene = nullptr;
    /// In place of the active one, while a picture is taken that is not the next frame.
    Ref<Object> m_shotCamera;
    /// Whether the picture will be joined to others.
    bool m_isPiece = false;

    // While a frame is drawn for two eyes.
    float m_stereoAspect = 1;
    bool m_isInterlaced = false;
    uint32_t m_eye = 0;
};

}  // namespace Corvane::EngineCore
