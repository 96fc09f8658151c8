#pragma once

#include "EngineCore/HighLevel/Animation/AnimClip.h"
#include "EngineCore/LowLevel/Resource/ResourceBank.h"

namespace Corvane::EngineCore {

/// The clips of an object, by numbers.
class AnimBank final : public Allocated<Memory::kAnimations>, public ResourceBank {
public:
    static Ref<AnimBank> Create();

    /// Null when there is none.
    AnimClip* GetClip(uint32_t number) const { return static_cast<AnimClip*>(GetItem(number)); }
    /// Null removes the clip. False without memory.
    bool SetClip(uint32_t number, AnimClip* clip) { return SetItem(number, clip); }

private:
    AnimBank() : ResourceBank(kAnimBank, kAnimClip) {}
};

}  // namespace Corvane::EngineCore
