#pragma once

namespace Corvane::EngineCore {

class Object;
class Renderer;
class RendererView;
class Scene;

/// What an editor draws into the pictures on the screen. Games have none.
class RendererOverlay {
public:
    using Creator = RendererOverlay* (*)(Renderer&);

    virtual ~RendererOverlay() = default;

    /// Before anything of the scene but its sky.
    virtual bool DrawGrid(const Scene& scene) = 0;
    /// In place of the scene's shapes and land, while the display mode asks for that.
    virtual void DrawPlainShapes(const RendererView& view) = 0;
    /// Over everything of the scene. False when nothing was drawn.
    virtual bool Draw(const Scene& scene, const Object& camera) = 0;
    /// Behind each frame, whatever was drawn of it.
    virtual void EmptyQueries() = 0;
};

}  // namespace Corvane::EngineCore
