#pragma once

namespace Corvane::EngineCore {

class Object;
class Renderer;
class Scene;

/// What an editor draws into the pictures on the screen. Games have none.
class RendererOverlay {
public:
    using Creator = RendererOverlay* (*)(Renderer&);

    virtual ~RendererOverlay() = default;

    /// Before anything of the scene, once its fog and lights are set.
    virtual bool DrawGrid(const Scene& scene) = 0;
    /// Over everything of the scene. False when nothing was drawn.
    virtual bool Draw(const Scene& scene, const Object& camera) = 0;
};

}  // namespace Corvane::EngineCore
