#pragma once

#include "EngineCore/LowLevel/Core/Memory.h"

namespace Corvane::EngineCore {

class GamePlayer;
class Resource;
class Scene;

/// Draws what the kernel asks for.
class FrameRenderer {
public:
    virtual ~FrameRenderer() = default;

    /// Readies the user's camera and queues the user's interface for the next drawing.
    virtual void PreparePlayer(GamePlayer* user) = 0;
    virtual bool Draw(Scene* scene, bool swap) = 0;
    virtual bool DrawStereo(Scene* scene, float eyeDistance, float focalDistance, uint8_t mode, bool swap) = 0;
    virtual bool DrawOverlayMovie(Resource* movie) = 0;
};

}  // namespace Corvane::EngineCore
