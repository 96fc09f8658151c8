#pragma once

#include "EngineCore/LowLevel/Core/KernelDevice.h"
#include "EngineCore/LowLevel/Graphics/GFXMovie.h"

namespace Corvane::EngineCore {

/// The movie player shows a game's full-screen movies, too.
class KernelMoviePlayer : public KernelDeviceOf<KernelMoviePlayer> {
public:
    /// A movie file, or null. Those of the game are resources.
    virtual Ref<GFXMovie> OpenMovieFile(const String& path) = 0;
    /// Opens and plays a movie of the game, or a file; null when it can't.
    virtual Ref<Resource> PlayOverlayMovie(const String& name, bool isFile) = 0;
    virtual void StopOverlayMovie(Resource* movie) = 0;
    virtual bool HasOverlayMovieEnded(Resource* movie) = 0;
};

}  // namespace Corvane::EngineCore
