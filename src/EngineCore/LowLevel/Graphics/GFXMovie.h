#pragma once

#include "EngineCore/LowLevel/Resource/Resource.h"

namespace Corvane::EngineCore {

class GFXTexture;

/// What every movie is to the graphics: a texture that changes.
class GFXMovie : public Resource {
public:
    /// With the current picture; null before the first one.
    virtual GFXTexture* GetTexture() = 0;

protected:
    GFXMovie() : Resource(kMovie) {}
};

}  // namespace Corvane::EngineCore
