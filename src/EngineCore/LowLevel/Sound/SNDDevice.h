#pragma once

#include "EngineCore/LowLevel/Core/KernelDevice.h"
#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Core/Thread.h"
#include "EngineCore/LowLevel/Sound/SNDChannel.h"
#include "EngineCore/LowLevel/Sound/SNDVoiceRecorder.h"

namespace Corvane::EngineCore {

class SNDMusic;
class SNDSound;

/// The sound output. Without a sound card nothing plays, and the game goes on.
class SNDDevice : public KernelDevice, public Allocated<Memory::kSounds> {
public:
    /// How many sounds are heard at once, beside the music.
    static constexpr uint32_t kMaxSounds = 31;

    using Channel = std::shared_ptr<SNDChannel>;

    SNDDevice() { s_instance = this; }
    SNDDevice(const SNDDevice&) = delete;
    SNDDevice& operator=(const SNDDevice&) = delete;
    ~SNDDevice() override;

    /// For `Kernel::SetDeviceCreator`.
    static KernelDevice* Create() { return new SNDDevice; }
    /// Null when there is none.
    static SNDDevice* GetInstance() { return s_instance; }
    /// Whether sounds can play.
    static bool IsAvailable() { return s_instance && s_instance->m_isOpen; }

    bool Init() override;
    void Shutdown() override;
    void Update() override;
    void Reset() override;
    /// What the player's options say, from 0 to 1.
    virtual void SetVolumes(float master, float sounds, float musics);
    /// How loud the game wants to be among that, from 0 to 1.
    void SetGameVolume(float volume) { m_gameVolume = Math::Saturate(volume); }
    /// Where the game is heard from.
    void SetListener(const Vector3& position) { m_listener = position; }

    // These give null when there is nothing to play or no channel is free.

    Channel PlaySound(const SNDSound* sound, float volume, bool loop,
                      const SNDChannel::Placement& placement = {});
    /// Over and over. There is one music at a time; only the one that it follows may play on beside it.
    Channel PlayMusic(const SNDMusic* music, float volume, const Channel& previous = nullptr);
    /// What is no resource: a film's sound, a voice. It is as loud as sounds are, but takes none of their
    /// channels.
    Channel PlaySource(std::unique_ptr<SNDSource> source, float volume);

    /// The resource goes.
    void StopChannelsOf(const Resource* resource);

    /// Hears the microphone while the player talks to others; whoever sends it to them takes it from here.
    std::unique_ptr<SNDVoiceRecorder> voiceRecorder;

private:
    static void Mix(void* self, uint8_t* stream, int size);

    Channel Play(std::unique_ptr<SNDSource> source, const Resource* resource, float volume, bool loop,
                 const SNDChannel::Placement& placement);
    void UpdateGain(SNDChannel& channel) const;

    static inline SNDDevice* s_instance = nullptr;

    bool OpenOutput();
    /// Fills a block that holds nothing yet.
    static void PlayAlone(void* self, uint8_t* stream, int size);

    bool m_isOpen = false;
    /// 0 where the mixer's device is ours.
    uint32_t m_ownOutput = 0;
    float m_soundsVolume = 1;
    float m_musicsVolume = 1;
    float m_gameVolume = 1;
    Vector3 m_listener;
    bool m_hasMusic = false;
    /// Only the main thread changes the list; the mixer's thread reads it.
    Array<Channel> m_channels;
    Thread::Mutex m_mutex;
};

}  // namespace Corvane::EngineCore
