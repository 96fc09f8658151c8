#pragma once

#include "EngineCore/HighLevel/Rendering/FrameRenderer.h"
#include "EngineCore/HighLevel/Rendering/RendererShadowMap.h"
#include "EngineCore/HighLevel/Rendering/RendererShapes.h"
#include "EngineCore/LowLevel/Core/Clipper.h"

namespace Corvane::EngineCore {

/// Finds what the sun of a view doesn't reach, because something stands in its way. The sun is the first
/// directional light that casts shadows.
class RendererShadowManager {
public:
    explicit RendererShadowManager(GFXDevice& device);

    void SetOptions(const RenderingOptions& options) { m_options = options; }

    /// Draws what casts shadows, as the sun sees it. Costs next to nothing when no shadow can be seen.
    void Prepare(const RendererView& view, const RendererLights& lights, RendererShapes& shapes);
    /// For `GFXDevice::SetShadow`, until the next `Prepare`. Null when nothing lies in the shadow.
    const GFXShadow* GetShadow() const { return m_isThere ? &m_shadow : nullptr; }

private:
    using Shape = RendererShapes::Shape;

    struct Caster {
        Shape shape;
        /// In the light's space, as the two below.
        Box bounds;
    };
    /// What one half of the map shows.
    struct Part {
        /// Of what can be seen of the receivers.
        Box seen;
        /// Of what casts a shadow there.
        Box casting;

        bool IsEmpty() const { return casting.min.x > casting.max.x; }
    };

    const Object* FindSun(const RendererLights& lights) const;
    bool FindCasters(const RendererView& view, const Matrix44& worldToLight);
    bool FindParts(const RendererView& view, const Matrix44& worldToLight, const Box& receivers);
    void FindCorners(const ObjectCameraAttributes& lens, const Box& box, float nearest, float farthest);
    bool DrawMap(const RendererView& view, RendererShapes& shapes, const Matrix44& worldToLight);
    GFXDrawSettings GetSettings(const Shape& shape) const;

    GFXDevice& m_device;
    /// Stand in for all materials without holes, so that more shapes are drawn as one.
    const Ref<GFXMaterial> m_plainMaterial;
    const Ref<GFXMaterial> m_doubleSidedMaterial;
    RenderingOptions m_options;
    RendererShadowMap m_map;

    // Of the view that is being drawn.

    bool m_isThere = false;
    GFXShadow m_shadow;
    Part m_parts[2];
    Array<Caster> m_casters;

    Clipper m_clipper;
    Array<Vector3> m_face;
    Array<Vector3> m_clippedFace;
    /// Of what a view and a box share.
    Array<Vector3> m_corners;
};

}  // namespace Corvane::EngineCore
