#pragma once

#include "EngineCore/LowLevel/Core/KernelDevice.h"
#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Core/Thread.h"
#include "EngineCore/LowLevel/Sound/SNDCapture.h"
#include "EngineCore/LowLevel/Sound/SNDChannel.h"
#include "EngineCore/LowLevel/Sound/SNDRecording.h"
#include "EngineCore/LowLevel/Sound/SNDSpectrum.h"
#include "EngineCore/LowLevel/Sound/SNDVoiceRecorder.h"

namespace Corvane::EngineCore {

class SNDMusic;
class SNDSound;

/// The sound output, and the microphone. Without a sound card nothing plays, and the game goes on.
class SNDDevice : public KernelDeviceOf<SNDDevice>, public Allocated<Memory::kSounds> {
public:
    /// How many sounds are heard at once, beside the music.
    static constexpr uint32_t kMaxSounds = 31;

    using Channel = std::shared_ptr<SNDChannel>;

    ~SNDDevice() override;

    /// Whether sounds can play.
    static bool IsAvailable() { return GetInstance() && GetInstance()->m_isOpen; }

    bool Init() override;
    void Shutdown() override;
    void Update() override;
    void Pause(bool paused) override;
    void Reset() override;
    /// What the player's options say, from 0 to 1.
    virtual void SetVolumes(float master, float sounds, float musics);
    /// How loud the game wants to be among that, from 0 to 1.
    void SetGameVolume(float volume) { m_gameVolume = Math::Saturate(volume); }
    /// Where the game is heard from.
    void SetListener(const Vector3& position) { m_listener = position; }

    // These give null when there is nothing to play or no channel is free.

    /// When all channels are taken, a sound of lower priority makes room. Whoever has none doesn't play; a
    /// loop is only silent until there is room again.
    Channel PlaySound(const SNDSound* sound, float volume, bool loop,
                      const SNDChannel::Placement& placement = {},
                      float priority = SNDChannel::kMiddlePriority);
    /// Over and over. There is one music at a time; only the one that it follows may play on beside it.
    Channel PlayMusic(const SNDMusic* music, float volume, const Channel& previous = nullptr);
    /// What is no resource: a film's sound, a voice. It is as loud as sounds are, but takes none of their
    /// channels.
    Channel PlaySource(std::unique_ptr<SNDSource> source, float volume,
                       const SNDChannel::Placement& placement = {});

    /// The resource goes.
    void StopChannelsOf(const Resource* resource);

    // The microphone. It is open only while a running game wants to hear it.

    /// False when there is none, or none to switch off.
    bool EnableAudioCapture(bool enable);
    /// One of 5000, 8000, 11025, 22050 and 44100 Hz: the next lower one. A recording keeps its own.
    void SetAudioCaptureFrequency(uint32_t frequency);
    uint32_t GetAudioCaptureFrequency() const { return m_captureSettings.frequency; }
    /// How loud it is, from 0 to 1.
    float GetAudioCaptureActivityLevel() const { return m_activityLevel; }
    /// Needs the microphone.
    bool EnableAudioCaptureSpectrumAnalyzer(bool enable);
    bool IsAudioCaptureSpectrumAnalyzerEnabled() const { return m_spectrum != nullptr; }
    /// At most 256.
    void SetAudioCaptureSpectrumLevelCount(uint32_t count);
    uint32_t GetAudioCaptureSpectrumLevelCount() const { return m_captureSettings.spectrumLevelCount; }
    float GetAudioCaptureSpectrumLevelAt(uint32_t index) const {
        return m_spectrum ? m_spectrum->GetLevel(index) : 0;
    }

    // Recordings, one at a time. They may begin before the microphone is on.

    /// From 0 to 1.
    void SetRecordingQuality(float quality) { m_captureSettings.recordingQuality = Math::Saturate(quality); }
    /// In the end it becomes the music of that name, in the host's cache.
    bool StartRecordingAsMusic(const String& name);
    /// For other players.
    bool StartRecordingAsStream();
    void StopRecording();
    bool IsRecording() const { return m_recording || voiceRecorder; }
    /// Waits for a long recording that is about to be the music of that name.
    void FinishRecording(const String& name);

    /// Hears the microphone while the player talks to others; whoever sends it to them takes it from here.
    std::unique_ptr<SNDVoiceRecorder> voiceRecorder;

private:
    bool OpenOutput();
    /// Fills SDL's next block.
    static void Mix(void* self, uint8_t* stream, int size);

    Channel Play(std::unique_ptr<SNDSource> source, const Resource* resource, float volume, bool loop,
                 const SNDChannel::Placement& placement);
    void UpdateGain(SNDChannel& channel) const;
    /// False when all channels play sounds that are no less important. A loop also makes room for an equal
    /// one that waits, and has more than twice its gain.
    bool MakeRoom(float priority, float gain = 0) const;

    /// Nothing is left for another game.
    void ResetCapture();
    /// As the game wants it now.
    void OpenCapture();
    /// Hands on what the microphone has heard.
    void UpdateCapture();
    /// Puts a recording that has ended into the cache, as soon as it is encoded.
    void SaveRecording(bool waits);

    bool m_isOpen = false;
    uint32_t m_output = 0;
    float m_soundsVolume = 1;
    float m_musicsVolume = 1;
    float m_gameVolume = 1;
    Vector3 m_listener;
    bool m_hasMusic = false;
    /// Only the main thread changes the list; the mixer's thread reads it.
    Array<Channel> m_channels;
    Thread::Mutex m_mutex;

    struct CaptureSettings {
        uint32_t frequency = 11025;
        uint32_t spectrumLevelCount = SNDSpectrum::kMaxLevels;
        float recordingQuality = 0.1f;
    };
    CaptureSettings m_captureSettings;
    bool m_isCaptureWanted = false;
    SNDCapture m_capture;
    float m_activityLevel = 0;
    std::unique_ptr<SNDSpectrum> m_spectrum;
    std::unique_ptr<SNDRecording> m_recording;
    /// The one that has ended last, until it is in the cache.
    std::unique_ptr<SNDRecording> m_savedRecording;
};

}  // namespace Corvane::EngineCore
