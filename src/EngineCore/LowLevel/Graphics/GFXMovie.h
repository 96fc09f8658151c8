#pragma once

#include <optional>

#include "EngineCore/LowLevel/Core/GFXColor.h"
#include "EngineCore/LowLevel/Core/Vector2.h"
#include "EngineCore/LowLevel/Resource/Resource.h"

namespace Corvane::EngineCore {

class GFXTexture;

/// What every movie is to the graphics and the interface: a texture that changes.
class GFXMovie : public Resource {
public:
    /// With the current picture; null before the first one. Its sides are powers of two, for which materials
    /// are made: the picture lies at the lower left, and beside it all is black.
    virtual GFXTexture* GetTexture() = 0;
    /// How much of the texture the picture takes, without what a filter would mix with the black.
    virtual Vector2 GetTextureScale() const { return {1, 1}; }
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

protected:
    GFXMovie() : Resource(kMovie) {}
};

}  // namespace Corvane::EngineCore
