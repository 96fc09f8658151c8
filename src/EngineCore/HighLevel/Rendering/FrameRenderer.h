#pragma once

#include "EngineCore/LowLevel/Core/Memory.h"

namespace Corvane::EngineCore {

class GamePlayer;
class Resource;
class Scene;

/// What a game's options ask of the renderer, which takes from it what its device can do.
struct RenderingOptions {
    bool shadows = true;
    bool cascadedShadows = true;
    bool softShadows = true;
    bool fixedShadowResolution = false;
    uint8_t shadowCascadeCount = 2;
    uint8_t shadowSampleCount = 0;  ///< 0, 4 or 8
    uint16_t shadowMapSize = 1024;
    bool occlusionCulling = false;

    bool operator==(const RenderingOptions&) const = default;
};

/// Draws what the kernel asks for.
class FrameRenderer {
public:
    virtual ~FrameRenderer() = default;

    /// Called before each frame.
    virtual void SetOptions(const RenderingOptions& options) = 0;
    /// Queues the user's interface for the next drawing.
    virtual void PreparePlayer(GamePlayer* user) = 0;
    /// The scene may be null. Its objects are up to date.
    virtual bool Draw(Scene* scene, bool clear) = 0;
    virtual bool DrawStereo(Scene* scene, float eyeDistance, float focalDistance, uint8_t mode,
                            bool clear) = 0;
    virtual bool DrawOverlayMovie(Resource* movie) = 0;
};

}  // namespace Corvane::EngineCore
