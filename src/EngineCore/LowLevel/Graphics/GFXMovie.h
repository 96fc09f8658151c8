#pragma once

#include <optional>

#include "EngineCore/LowLevel/Core/GFXColor.h"
#include "EngineCore/LowLevel/Resource/Resource.h"

namespace Corvane::EngineCore {

class GFXTexture;

/// What every movie is to the graphics and the interface: a texture that changes.
class GFXMovie : public Resource {
public:
    /// With the current picture; null before the first one.
    virtual GFXTexture* GetTexture() = 0;
    virtual void Play() = 0;
    virtual void Pause() = 0;
    /// The next time, it plays from its beginning.
    virtual void Stop() = 0;
    /// Seconds from the beginning.
    virtual float GetPlaybackCursor() const = 0;
    /// What has been played of the movie, and what is there of it, from 0 to 1.
    virtual float GetPlaybackProgress() const = 0;
    virtual float GetBufferingProgress() const = 0;
    /// Shows nothing where the picture has that colour; its alpha is the tolerance.
    virtual void SetTransparentColor(std::optional<GFXColor> color) = 0;
    /// For materials, which are made for textures whose sides are powers of two. It is black beside the
    /// picture.
    virtual GFXTexture* GetSurfaceTexture() { return GetTexture(); }

protected:
    GFXMovie() : Resource(kMovie) {}
};

}  // namespace Corvane::EngineCore
