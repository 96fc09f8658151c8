#pragma once

#include "EngineCore/LowLevel/Core/KernelDevice.h"
#include "EngineCore/LowLevel/Graphics/GFXMovie.h"

namespace Corvane::EngineCore {

/// The movie player shows a game's full-screen movies, too.
class KernelMoviePlayer : public KernelDevice {
public:
    KernelMoviePlayer() { s_instance = this; }
    KernelMoviePlayer(const KernelMoviePlayer&) = delete;
    KernelMoviePlayer& operator=(const KernelMoviePlayer&) = delete;
    ~KernelMoviePlayer() override { s_instance = nullptr; }

    /// Null when there is none.
    static KernelMoviePlayer* GetInstance() { return s_instance; }

    /// A movie file, or null. Those of the game are resources.
    virtual Ref<GFXMovie> OpenMovieFile(const String& path) = 0;
    /// Opens and plays a movie of the game, or a file; null when it can't.
    virtual Ref<Resource> PlayOverlayMovie(const String& name, bool isFile) = 0;
    virtual void StopOverlayMovie(Resource* movie) = 0;
    virtual bool HasOverlayMovieEnded(Resource* movie) = 0;

private:
    static inline KernelMoviePlayer* s_instance = nullptr;
};

}  // namespace Corvane::EngineCore
