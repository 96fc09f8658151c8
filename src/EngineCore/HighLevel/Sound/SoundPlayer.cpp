#include "EngineCore/HighLevel/Sound/SoundPlayer.h"

namespace Corvane::EngineCore {

SNDChannel* SoundPlayer::GetChannel(uint32_t sound) const {
    const SNDDevice::Channel* channel = m_channels.Get(sound);
    return channel && (*channel)->IsPlaying() ? channel->get() : nullptr;
}

void SoundPlayer::PlaySound(uint32_t sound, float volume, bool loop, float priority) {
    if (SNDChannel* channel = GetChannel(sound)) {
        if (!channel->IsPaused()) return;
        channel->volume = volume;
        channel->priority = priority;
        channel->SetLooping(loop);
        channel->SetPaused(false);
        return;
    }
    m_channels.Remove(sound);
    SNDDevice* device = SNDDevice::GetInstance();
    if (!device || !m_bank) return;
    const SNDDevice::Channel channel =
        device->PlaySound(m_bank->GetSound(sound), volume, loop, m_placement, priority);
    if (channel) m_channels.Add(sound, channel);
}

void SoundPlayer::StopSound(uint32_t sound) {
    if (SNDChannel* channel = GetChannel(sound)) channel->Stop();
}

void SoundPlayer::PauseSound(uint32_t sound) {
    if (SNDChannel* channel = GetChannel(sound)) channel->SetPaused(true);
}

void SoundPlayer::ResumeSound(uint32_t sound) {
    if (SNDChannel* channel = GetChannel(sound)) channel->SetPaused(false);
}

void SoundPlayer::SetSoundVolume(uint32_t sound, float volume) {
    if (SNDChannel* channel = GetChannel(sound)) channel->volume = volume;
}

void SoundPlayer::SetSoundPitch(uint32_t sound, float pitch) {
    if (SNDChannel* channel = GetChannel(sound)) channel->SetPitch(pitch);
}

void SoundPlayer::StopAllSounds() {
    for (const SNDDevice::Channel& channel : m_channels.GetValues()) channel->Stop();
    m_channels.RemoveAll(true);
}

bool SoundPlayer::IsSoundPaused(uint32_t sound) const {
    const SNDChannel* channel = GetChannel(sound);
    return channel && channel->IsPaused();
}

float SoundPlayer::GetSoundPlaybackProgress(uint32_t sound) const {
    const SNDChannel* channel = GetChannel(sound);
    return channel ? channel->GetProgress() : 0;
}

void SoundPlayer::SetSoundPlaybackProgress(uint32_t sound, float progress) {
    if (SNDChannel* channel = GetChannel(sound)) channel->SetProgress(progress);
}

void SoundPlayer::SetPlacement(const SNDChannel::Placement& placement) {
    m_placement = placement;
    for (const SNDDevice::Channel& channel : m_channels.GetValues()) channel->placement = placement;
}

}  // namespace Corvane::EngineCore
