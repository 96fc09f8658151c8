#pragma once

#include "EngineCore/HighLevel/Sound/SoundBank.h"
#include "EngineCore/LowLevel/Sound/SNDDevice.h"

namespace Corvane::EngineCore {

/// Plays the sounds of a bank, each once at a time. Numbers that the bank doesn't have are ignored.
class SoundPlayer {
public:
    SoundPlayer() = default;
    SoundPlayer(const SoundPlayer&) = delete;
    SoundPlayer& operator=(const SoundPlayer&) = delete;
    ~SoundPlayer() { StopAllSounds(); }

    SoundBank* GetSoundBank() const { return m_bank; }
    /// Sounds that play go on.
    void SetSoundBank(SoundBank* bank) { m_bank = bank; }

    bool HasSound(uint32_t sound) const { return m_bank && m_bank->GetSound(sound); }
    /// A paused sound goes on with the new settings; one that plays is left alone.
    void PlaySound(uint32_t sound, float volume, bool loop, float priority = SNDChannel::kMiddlePriority);
    /// After that: whether too many others play, of which none is less important.
    bool LacksChannel(uint32_t sound) const {
        return HasSound(sound) && SNDDevice::IsAvailable() && !IsSoundPlaying(sound);
    }
    void StopSound(uint32_t sound);
    void PauseSound(uint32_t sound);
    void ResumeSound(uint32_t sound);
    void SetSoundVolume(uint32_t sound, float volume);
    /// 2 is an octave higher, and twice as fast. It lasts until the sound ends.
    void SetSoundPitch(uint32_t sound, float pitch);
    void StopAllSounds();

    /// A paused sound plays, too.
    bool IsSoundPlaying(uint32_t sound) const { return GetChannel(sound); }
    bool IsSoundPaused(uint32_t sound) const;
    /// From 0 to 1.
    float GetSoundPlaybackProgress(uint32_t sound) const;
    void SetSoundPlaybackProgress(uint32_t sound, float progress);

protected:
    /// For the sounds to come and those that play.
    void SetPlacement(const SNDChannel::Placement& placement);

private:
    /// Null unless the sound plays.
    SNDChannel* GetChannel(uint32_t sound) const;

    Ref<SoundBank> m_bank;
    SNDChannel::Placement m_placement;
    /// Those that have ended stay until their sound plays again.
    IntegerHashTable<SNDDevice::Channel> m_channels;
};

}  // namespace Corvane::EngineCore
