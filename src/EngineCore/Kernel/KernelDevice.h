#pragma once

#include "EngineCore/LowLevel/Core/Vector3.h"
#include "EngineCore/LowLevel/Graphics/GFXMovie.h"

namespace Corvane::EngineCore {

/// One of the kernel's devices beside the graphics.
class KernelDevice {
public:
    virtual ~KernelDevice() = default;

    /// Called whenever a game's pack is about to run, also when the device runs already. False leaves it
    /// idle.
    virtual bool Init() { return true; }
    virtual void Shutdown() {}
    /// The device's step in a game frame, if it has one. The game is the kernel's current one.
    virtual void Update() {}
    /// A game pauses, stops or goes on.
    virtual void Pause(bool) {}
    /// A game begins anew.
    virtual void Reset() {}
    /// A game's option changes; most concern other parts of the engine.
    virtual void SetOption(uint32_t /*option*/, uint32_t /*value*/) {}
};

/// The input device listens to the host's window.
class KernelInputDevice : public KernelDevice {
public:
    /// Positions are told within the rectangle, which is in pixels.
    virtual void SetWindow(void* window, uint16_t left, uint16_t top, uint16_t width, uint16_t height) = 0;
};

/// The sound device is as loud as the player's options say.
class KernelSoundDevice : public KernelDevice {
public:
    /// From 0 to 1.
    virtual void SetVolumes(float master, float sounds, float musics) = 0;
    /// How loud the game wants to be among that, from 0 to 1.
    virtual void SetGameVolume(float) {}
    /// Where the game is heard from.
    virtual void SetListener(const Vector3& /*position*/) {}
};

/// The movie player shows a game's full-screen movies, too.
class KernelMoviePlayer : public KernelDevice {
public:
    /// A movie below the work path, or null. Those of the game are resources.
    virtual Ref<GFXMovie> OpenMovieFile(const String& path) = 0;
    /// Opens and plays a movie of the game, or a file below the work path; null when it can't.
    virtual Ref<Resource> PlayOverlayMovie(const String& name, bool isFile) = 0;
    virtual void StopOverlayMovie(Resource* movie) = 0;
    virtual bool HasOverlayMovieEnded(Resource* movie) = 0;
};

}  // namespace Corvane::EngineCore
