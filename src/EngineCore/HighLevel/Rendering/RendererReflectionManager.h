#pragma once

#include "EngineCore/HighLevel/Object/ObjectReflectorAttributes.h"
#include "EngineCore/HighLevel/Rendering/RendererOcclusionManager.h"
#include "EngineCore/HighLevel/Rendering/RendererOcean.h"

namespace Corvane::EngineCore {

class Renderer;

/// Draws what is seen in mirrors and on water, and what is seen through them, into the render maps that their
/// surfaces show.
class RendererReflectionManager {
public:
    RendererReflectionManager(Renderer& renderer, GFXDevice& device)
        : m_renderer(renderer), m_device(device) {}

    static bool IsNeeded(const Scene& scene);
    /// For the view in which the surfaces will be seen next, unless an interface covers it. Mirrors may be
    /// seen in the interface, too.
    void Update(const RendererView& view, bool isCovered, RendererOcean& ocean,
                RendererOcclusionManager& occlusion);
    /// For the view that is drawn next, if it shows the sea.
    void DrawOceanPictures(const RendererView& view, RendererOcean& maps);

private:
    void DrawReflectorPictures(const RendererView& view, const ObjectReflectorAttributes& reflector);
    /// Without a mirror, the picture is what the viewer sees behind the clip plane.
    void DrawPicture(const RendererView& view, Resource* map, const Plane* mirror, float viewDistance,
                     RendererView::Surroundings surroundings);
    bool PlaceCamera(const RendererView& view, const Plane* mirror, float viewDistance);

    Renderer& m_renderer;
    GFXDevice& m_device;
    /// Sees the pictures. Made for the first one.
    Ref<Object> m_camera;
};

}  // namespace Corvane::EngineCore
