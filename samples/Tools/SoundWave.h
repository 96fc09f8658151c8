#pragma once

#include <random>
#include <vector>

#include "EngineCore/LowLevel/Resource/Resource.h"

namespace GameTools {

using namespace Corvane::EngineCore;

struct Instrument {
    /// One of the sines that make its tone.
    struct Partial {
        float ratio;  ///< of its pitch to that of the note
        float level;
    };

    /// Without any it is noise around the pitch of the note.
    std::vector<Partial> partials;
    // In seconds: up to the full loudness, and down to a third of it.
    float attack;
    float decay;
    /// How much sooner the higher partials die away.
    float damping = 0;
    // In semitones: how far beside its pitch a note begins, and how far it slides in a second.
    float bend = 0;
    float slide = 0;
};

/// A sound in the making. It begins anew at its end: what rings on there is heard at the beginning, so that
/// it may be played in a loop.
class SoundWave {
public:
    explicit SoundWave(float seconds);

    /// The pitch is in semitones; 69 is the A of 440 Hz. The note keeps its full loudness for the duration.
    void Play(const Instrument& instrument, float time, int pitch, float volume, float duration = 0);
    /// Those of a room.
    void AddEchoes(float volume);
    /// Makes the loudest sample this loud. Silence stays silent.
    void SetPeak(float peak);
    /// Removes the silence at the end of a sound that isn't played in a loop.
    void Trim();
    /// As Ogg Vorbis; the quality goes from -0.1 to 1.
    bool Save(Resource::Type type, const char* name, float quality) const;

private:
    /// From 0 to 1.
    float GetRandom() { return float(m_random()) / float(std::minstd_rand::max()); }

    std::vector<float> m_samples;
    std::minstd_rand m_random;
};

}  // namespace GameTools
