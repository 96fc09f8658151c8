#pragma once

#include "EngineCore/LowLevel/Resource/ResourceBank.h"
#include "EngineCore/LowLevel/Sound/SNDSound.h"

namespace Corvane::EngineCore {

/// The sounds of an object or an interface, by numbers.
class SoundBank final : public Allocated<Memory::kSounds>, public ResourceBank {
public:
    static Ref<SoundBank> Create();

    /// Null when there is none.
    SNDSound* GetSound(uint32_t number) const { return static_cast<SNDSound*>(GetItem(number)); }
    /// Null removes the sound. False without memory.
    bool SetSound(uint32_t number, SNDSound* sound) { return SetItem(number, sound); }

private:
    SoundBank() : ResourceBank(kSoundBank, kSound) {}
};

}  // namespace Corvane::EngineCore
