#pragma once

#include <memory>

#include "EngineCore/HighLevel/Rendering/FrameRenderer.h"
#include "EngineCore/HighLevel/Rendering/RendererShadowMap.h"
#include "EngineCore/HighLevel/Rendering/RendererShapes.h"
#include "EngineCore/LowLevel/Core/Clipper.h"

namespace Corvane::EngineCore {

/// Finds what the lights of a view don't reach, because something stands in their way. They are called suns
/// when they are directional, and else lamps.
class RendererShadowManager {
public:
    explicit RendererShadowManager(GFXDevice& device);

    void SetOptions(const RenderingOptions& options) { m_options = options; }

    /// Draws what casts shadows, as the lights see it. Costs next to nothing when no shadow can be seen.
    void Prepare(const RendererView& view, const RendererLights& lights, RendererShapes& shapes);
    /// For `GFXDevice::SetShadow`, until the next `Prepare`. Null when nothing lies in the shadow.
    const GFXShadow* GetShadow() const { return m_firstShadow; }

private:
    using Shape = RendererShapes::Shape;

    struct Caster {
        Shape shape;
        /// In the light's space, as the two below.
        Box bounds;
    };
    /// What one tile of a sun's map shows.
    struct Part {
        /// Of what can be seen of the receivers.
        Box seen = Box::Nothing();
        /// Of what casts a shadow there.
        Box casting = Box::Nothing();
        // The corners of the tile.
        Vector2 min;
        Vector2 max;

        bool IsEmpty() const { return casting.min.x > casting.max.x; }
    };

    struct Source {
        explicit Source(GFXDevice& device) : map(device) {}

        RendererShadowMap map;
        GFXShadow shadow;
        uint32_t lastView = 0;  ///< that had a light for it
    };

    void DrawSources(const RendererView& view, const RendererLights& lights, RendererShapes& shapes);
    /// Logs how shadows are drawn from now on.
    void TellMethod();
    bool DrawSun(const RendererView& view, const Object& sun, RendererShapes& shapes, Source& source);
    bool DrawLamp(const RendererView& view, const GFXLight& lamp, RendererShapes& shapes, Source& source);
    void SetLook(const RendererView& view, Source& source) const;
    /// Only those that lie at least in part within the light's reach.
    bool FindCasters(const RendererView& view, const Matrix44& worldToLight, const Box& reach);
    void AddCaster(const RendererView& view, const Matrix44& worldToLight, Shape shape);
    bool FindParts(const RendererView& view, const Matrix44& worldToLight, const Box& receivers,
                   GFXShadow& shadow);
    void FindPart(const RendererView& view, const Matrix44& worldToLight, const Box& receivers, float begin,
                  float end, Part& part);
    void FindCorners(const ObjectCameraAttributes& lens, const Box& box, float nearest, float farthest);
    bool DrawMap(const RendererView& view, RendererShapes& shapes, const Matrix44& worldToLight,
                 Source& source);
    void DrawCaster(const RendererView& view, RendererShapes& shapes, const Caster& caster) const;
    GFXDrawSettings GetSettings(const Shape& shape) const;

    GFXDevice& m_device;
    /// Stand in for all materials without holes, so that more shapes are drawn as one.
    const Ref<GFXMaterial> m_plainMaterial;
    const Ref<GFXMaterial> m_doubleSidedMaterial;
    RenderingOptions m_options;
    bool m_wasCascaded = false;
    bool m_wasSoft = true;
    uint32_t m_view = 0;
    // The first ones are taken again for the next view.
    Array<std::unique_ptr<Source>> m_suns;
    Array<std::unique_ptr<Source>> m_lamps;

    // Of the view that is being drawn.

    const GFXShadow* m_firstShadow = nullptr;
    Part m_parts[GFXShadow::kMaxTileCount];
    Array<Caster> m_casters;

    Clipper m_clipper;
    Array<Vector3> m_face;
    Array<Vector3> m_clippedFace;
    /// Of what a view and a box share.
    Array<Vector3> m_corners;
};

}  // namespace Corvane::EngineCore
