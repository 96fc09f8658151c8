#pragma once

#include <algorithm>
#include <memory>

#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Core/Vector3.h"
#include "EngineCore/LowLevel/Resource/Resource.h"
#include "EngineCore/LowLevel/Sound/SNDSource.h"

namespace Corvane::EngineCore {

/// A sound or music that plays. It may be held, and asked, for longer than that.
///
/// Whatever changes its loudness does so smoothly: a wave that jumps is heard as a click.
class SNDChannel : public Allocated<Memory::kSounds> {
public:
    /// From the reference distance on, a sound fades with the distance; without a rolloff factor it is the
    /// same everywhere.
    struct Placement {
        Vector3 position;
        float rolloffFactor = 0;
        float referenceDistance = 1;
    };

    SNDChannel(std::unique_ptr<SNDSource> source, const Resource* resource)
        : m_source(std::move(source)),
          m_resource(resource),
          m_isMusic(resource && resource->GetType() == Resource::kMusic) {}

    /// What it plays, for comparing only: it may be gone by now. Null for what is no resource.
    const Resource* GetResource() const { return m_resource; }
    bool IsMusic() const { return m_isMusic; }
    /// A paused one plays, too.
    bool IsPlaying() const { return !m_isStopped && !m_hasEnded; }
    /// For good.
    void Stop() { m_isStopped = true; }
    bool IsPaused() const { return m_isPaused && IsPlaying(); }
    void SetPaused(bool paused) { m_isPaused = paused; }
    bool IsLooping() const { return m_source && m_source->isLooping; }
    void SetLooping(bool looping) {
        if (m_source) m_source->isLooping = looping;
    }
    /// Of a sound, up to 8: 2 is an octave higher, and twice as fast. What isn't above 0 is none, and changes
    /// nothing.
    void SetPitch(float pitch) {
        if (m_source && pitch > 0) m_source->speed = std::min(pitch, 8.0f);
    }
    /// From 0 to 1.
    float GetProgress() const {
        const float wanted = m_wantedProgress;
        return wanted == kHere ? m_progress.load() : wanted;
    }
    /// Goes on from there.
    void SetProgress(float progress) { m_wantedProgress = Math::Saturate(progress); }

    /// From 0 to 1: where too many want to be heard, the lower ones make room.
    static constexpr float kMiddlePriority = 0.5f;
    float priority = kMiddlePriority;
    /// A loop without room goes on unheard until there is some: the layers of a music stay together.
    std::atomic<bool> isWaiting = false;

    // The device turns these into the gain, once a frame.

    float volume = 1;
    Placement placement;

    /// What of a sound arrives at a listener, from 0 to 1.
    static float GetAttenuation(const Placement& placement, const Vector3& listener);

    // For the device.

    void SetGain(float gain) { m_targetGain = gain; }
    float GetGain() const { return m_targetGain; }
    /// Whether its last sample has been mixed.
    bool HasEnded() const { return m_hasEnded; }
    /// Adds the next samples to the stream. On the mixer's thread.
    void MixInto(int16_t* stream, uint32_t count);
    /// The mixer is done with it. Whoever still holds the channel doesn't need the sound.
    void Close() {
        Stop();
        m_source.reset();
    }

private:
    static constexpr uint32_t kMaxBlock = 1024;

    /// A progress that nobody can want.
    static constexpr float kHere = -1;

    /// To where it is wanted, if it can already.
    void Move();
    void Skip(uint32_t count);
    void Read(int16_t* samples, uint32_t count);

    std::unique_ptr<SNDSource> m_source;
    const Resource* const m_resource;
    const bool m_isMusic;
    std::atomic<bool> m_isStopped = false;
    std::atomic<bool> m_isPaused = false;
    std::atomic<bool> m_hasEnded = false;
    std::atomic<float> m_progress = 0;
    std::atomic<float> m_wantedProgress = kHere;
    std::atomic<float> m_targetGain = 0;

    // The mixer's.
    bool m_hasBegun = false;
    float m_gain = 0;
    int16_t m_lastSample = 0;
};

}  // namespace Corvane::EngineCore
