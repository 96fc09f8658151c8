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
#include "EngineCore/LowLevel/Graphics/GFXScreenEffects.h"

namespace Corvane::EngineCore {

/// Draws scenes through their active cameras, and the users' interfaces over them.
///
/// `DrawFrame` is a frame, `DrawView` a picture of the scene in it. Begin to read there.
class Renderer final : public Allocated<Memory::kGeneral>, public FrameRenderer {
public:
    /// Black bars, each a tenth of the screen.
    enum Mask : uint8_t { kNoMask, kBarsAboveAndBelow, kBarsAtTheSides };

    explicit Renderer(GFXDevice& device);
    /// What the kernel calls for its renderer.
    static FrameRenderer* Create();
    /// For renderers that are made from now on. Only editors have overlays.
    static void SetOverlayCreator(RendererOverlay::Creator creator) { s_overlayCreator = creator; }
    /// Null outside editors.
    RendererOverlay* GetOverlay() const { return m_overlay.get(); }

    void SetOptions(const RenderingOptions& options) override {
        m_shadows.SetOptions(options);
        m_occlusion.SetEnabled(options.occlusionCulling);
    }
    void PreparePlayer(GamePlayer* user) override { m_hud.DrawTree(HUDTree::Get(user)); }
    bool Draw(Scene* scene, bool clear) override;
    bool DrawStereo(Scene* scene, float eyeDistance, float focalDistance, uint8_t mode, bool clear) override;
    bool DrawOverlayMovie(Resource* movie) override;

    /// Draws what a camera sees into whatever is drawn into. False when the camera can't see.
    bool DrawView(const Scene& scene, const Object& camera, RendererView::Kind kind,
                  const RendererView::Surroundings* surroundings = nullptr);

    // Over everything else.

    void SetMask(Mask mask) { m_mask = mask; }
    /// A colour over the whole screen, from 0 to 1.
    void SetFade(GFXColor color, float factor) {
        m_fadeColor = color;
        m_fadeFactor = factor;
    }

private:
    bool DrawFrame(Scene* scene, bool clear);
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
    Mask m_mask = kNoMask;
    GFXColor m_fadeColor;
    float m_fadeFactor = 0;
    /// The height of the screen divided by its width.
    float m_screenAspect = 1;

    // While a frame is drawn for two eyes.
    float m_stereoAspect = 1;
    bool m_isInterlaced = false;
    uint32_t m_eye = 0;
};

}  // namespace Corvane::EngineCore
