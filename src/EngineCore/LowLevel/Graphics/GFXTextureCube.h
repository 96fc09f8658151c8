#pragma once

#include "EngineCore/LowLevel/Resource/Resource.h"

namespace Corvane::EngineCore {

/// A name for a cube texture. Its file is a header without a picture, and nothing draws it.
class GFXTextureCube final : public Allocated<Memory::kGeneral>, public Resource {
public:
    static Ref<GFXTextureCube> Create();

    bool Load() override;
    bool Save() override;

private:
    GFXTextureCube() : Resource(kTextureCube) { SetFlag(kCanBeSaved, true); }
};

}  // namespace Corvane::EngineCore
