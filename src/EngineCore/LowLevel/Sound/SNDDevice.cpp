#include "EngineCore/LowLevel/Sound/SNDDevice.h"

#include <SDL.h>

#include <algorithm>

#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Sound/SNDMusic.h"
#include "EngineCore/LowLevel/Sound/SNDSound.h"
#include "Platform/Host/Host.h"

namespace Corvane::EngineCore {

namespace {

bool InitSystem() {
    std::lock_guard lock(SNDSamples::s_systemMutex);
    return SDL_InitSubSystem(SDL_INIT_AUDIO) == 0;
}

void QuitSystem() {
    std::lock_guard lock(SNDSamples::s_systemMutex);
    SDL_QuitSubSystem(SDL_INIT_AUDIO);
}

/// Of equals, the quietest is missed least.
std::pair<float, float> GetRank(const SNDChannel& channel) {
    return {channel.priority, channel.GetGain()};
}

}  // namespace

SNDDevice::~SNDDevice() {
    Shutdown();
}

bool SNDDevice::Init() {
    if (m_isOpen) return true;
    // The plain way leaves out the filter: high notes of a music would come back as low ones.
    SDL_SetHint(SDL_HINT_AUDIO_RESAMPLING_MODE, "medium");
    Host::SilenceSoundDriver();
    const bool hasDriver = InitSystem();
    m_isOpen = hasDriver && OpenOutput();
    if (!m_isOpen) {
        Log::WarningF(Log::kGeneral, "No sound: %s", SDL_GetError());
        if (hasDriver) QuitSystem();
        return false;
    }
    // The driver's old name: who reads logs knows it.
    for (const char* line : {"--------------------------------------------", "SND Driver : SDL_mixer"})
        Log::Message(Log::kGeneral, line);
    Log::MessageF(Log::kGeneral, "SND Max Channels : %d", int(kMaxSounds + 1));
    Log::Message(Log::kGeneral, "--------------------------------------------");
    return true;
}

bool SNDDevice::OpenOutput() {
    // A program that embeds the player may have other devices for sounds of its own.
    SDL_AudioSpec format = {};
    format.freq = SNDSource::kFrequency;
    format.format = AUDIO_S16SYS;
    format.channels = 1;
    format.samples = SNDSource::kBlock;
    format.callback = Mix;
    format.userdata = this;
    m_output = SDL_OpenAudioDevice(nullptr, 0, &format, nullptr, 0);
    if (m_output) SDL_PauseAudioDevice(m_output, 0);
    return m_output != 0;
}

void SNDDevice::Shutdown() {
    if (!m_isOpen) return;
    ResetCapture();
    SDL_CloseAudioDevice(std::exchange(m_output, 0));
    // What decodes a music can't be freed without the system.
    for (const Channel& channel : m_channels) channel->Close();
    m_channels.RemoveAll(true);
    QuitSystem();
    m_isOpen = false;
    Update();
}

void SNDDevice::Update() {
    UpdateCapture();
    SaveRecording(false);
    bool hasMusic = false;
    SNDChannel* waiting = nullptr;
    for (uint32_t i = m_channels.GetCount(); i-- > 0;) {
        const Channel channel = m_channels[i];
        if (channel->HasEnded()) {
            const std::lock_guard lock(m_mutex);
            m_channels.RemoveAt(i);
            channel->Close();
            continue;
        }
        UpdateGain(*channel);
        hasMusic |= channel->IsMusic() && channel->IsPlaying();
        if (channel->isWaiting && channel->IsPlaying() && !channel->IsPaused() &&
            !(waiting && GetRank(*waiting) >= GetRank(*channel)))
            waiting = channel.get();
    }
    if (waiting) waiting->isWaiting = !MakeRoom(waiting->priority, waiting->GetGain());
    if (std::exchange(m_hasMusic, hasMusic) != hasMusic) Host::NotifyMusicPlaying(hasMusic);
}

void SNDDevice::UpdateGain(SNDChannel& channel) const {
    channel.SetGain(Math::Saturate(channel.volume) * m_gameVolume *
                    (channel.IsMusic() ? m_musicsVolume : m_soundsVolume) *
                    SNDChannel::GetAttenuation(channel.placement, m_listener));
}

void SNDDevice::Reset() {
    m_gameVolume = 1;
    m_listener = {};
    ResetCapture();
    for (const Channel& channel : m_channels) channel->Stop();
}

void SNDDevice::SetVolumes(float master, float sounds, float musics) {
    m_soundsVolume = Math::Saturate(master * sounds);
    m_musicsVolume = Math::Saturate(master * musics);
    // A game that pauses has no frames, but may still be heard.
    Update();
}

SNDDevice::Channel SNDDevice::PlaySound(const SNDSound* sound, float volume, bool loop,
                                        const SNDChannel::Placement& placement, float priority) {
    std::unique_ptr<SNDSource> source = sound ? sound->CreateSource() : nullptr;
    if (!source) return nullptr;
    const bool isWaiting = !MakeRoom(priority);
    if (isWaiting && !loop) return nullptr;
    // The mixer may be quicker than what follows.
    const Channel channel = Play(std::move(source), sound, isWaiting ? 0 : volume, loop, placement);
    if (!channel) return nullptr;
    channel->volume = volume;
    channel->priority = priority;
    channel->isWaiting = isWaiting;
    return channel;
}

bool SNDDevice::MakeRoom(float priority, float gain) const {
    uint32_t count = 0;
    SNDChannel* least = nullptr;
    for (const Channel& channel : m_channels) {
        if (!channel->GetResource() || channel->IsMusic() || !channel->IsPlaying() || channel->isWaiting)
            continue;
        ++count;
        if (!least || GetRank(*channel) < GetRank(*least)) least = channel.get();
    }
    if (count < kMaxSounds) return true;
    // Whoever walks along a hundred torches hears the nearest ones. Nearly equal ones don't take turns.
    const bool isFaint = least->priority == priority && least->IsLooping() && 2 * least->GetGain() < gain;
    if (!(least->priority < priority || isFaint)) return false;
    // Games begin a loop once, and count on it.
    least->isWaiting = least->IsLooping();
    if (!least->isWaiting) least->Stop();
    return true;
}

SNDDevice::Channel SNDDevice::PlayMusic(const SNDMusic* music, float volume, const Channel& previous) {
    if (!music) return nullptr;
    for (const Channel& channel : m_channels) {
        if (channel->IsMusic() && channel != previous) channel->Stop();
    }
    return Play(music->CreateSource(), music, volume, true, {});
}

SNDDevice::Channel SNDDevice::PlaySource(std::unique_ptr<SNDSource> source, float volume,
                                         const SNDChannel::Placement& placement) {
    return Play(std::move(source), nullptr, volume, false, placement);
}

SNDDevice::Channel SNDDevice::Play(std::unique_ptr<SNDSource> source, const Resource* resource, float volume,
                                   bool loop, const SNDChannel::Placement& placement) {
    if (!m_isOpen || !source) return nullptr;
    source->isLooping = loop;
    const Channel channel(new SNDChannel(std::move(source), resource));
    if (!channel) return nullptr;
    channel->volume = volume;
    channel->placement = placement;
    // It must not begin at another volume.
    UpdateGain(*channel);
    const std::lock_guard lock(m_mutex);
    m_channels.Add(channel);
    return channel;
}

void SNDDevice::StopChannelsOf(const Resource* resource) {
    for (const Channel& channel : m_channels) {
        if (channel->GetResource() == resource) channel->Stop();
    }
}

void SNDDevice::Mix(void* self, uint8_t* stream, int size) {
    // It would tell of each block that comes too late.
    Host::SilenceSoundDriver();
    std::fill_n(stream, size, 0);
    auto* device = static_cast<SNDDevice*>(self);
    const std::lock_guard lock(device->m_mutex);
    for (const Channel& channel : device->m_channels)
        channel->MixInto(reinterpret_cast<int16_t*>(stream), uint32_t(size) / sizeof(int16_t));
}

}  // namespace Corvane::EngineCore
