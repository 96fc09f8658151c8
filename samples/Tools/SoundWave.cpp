#include "SoundWave.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"
#include "EngineCore/LowLevel/Sound/OGGEncoder.h"
#include "EngineCore/LowLevel/Sound/SNDSource.h"

namespace GameTools {

namespace {

constexpr uint32_t kFrequency = SNDSource::kFrequency;

/// Lets through what is near a pitch.
class BandFilter {
public:
    /// In turns for each sample.
    void SetPitch(float speed) {
        m_width = std::tan(Math::kPi * speed);
        m_gain = m_width / (1 + m_width + m_width * m_width);
    }
    float Run(float sample) {
        const float band = m_band + m_gain * (sample - m_low - (1 + m_width) * m_band);
        const float low = m_low + m_width * band;
        m_band = 2 * band - m_band;
        m_low = 2 * low - m_low;
        return band;
    }

private:
    float m_width = 0, m_gain = 0;
    float m_band = 0, m_low = 0;
};

}  // namespace

SoundWave::SoundWave(float seconds) : m_samples(size_t(seconds * kFrequency)) {}

void SoundWave::Play(const Instrument& instrument, float time, int pitch, float volume, float duration) {
    // The pitch changes slowly: it is computed once for so many samples.
    constexpr uint32_t kStep = 32;
    // In decays, and in seconds.
    constexpr float kSilence = 7, kBendTime = 0.03f;
    // In turns for each sample: more than half a turn comes back as another pitch.
    constexpr float kHighest = 0.45f;
    static const auto sines = [] {
        std::array<float, 1 << 14> values;
        for (size_t i = 0; i < values.size(); ++i)
            values[i] = std::sin(2 * Math::kPi * float(i) / float(values.size()));
        return values;
    }();

    struct Voice {
        float ratio, level, fade;
        float phase = 0;
    };
    std::vector<Voice> voices;
    const auto addVoice = [&](const Instrument::Partial& partial) {
        const float decay = instrument.decay / (1 + instrument.damping * std::max(partial.ratio - 1, 0.f));
        voices.push_back({partial.ratio, partial.level * volume, std::exp(-1 / (decay * kFrequency))});
    };
    for (const Instrument::Partial& partial : instrument.partials) addVoice(partial);
    const bool isNoise = voices.empty();
    if (isNoise) addVoice({1, 1});
    BandFilter filters[2];

    const float fadesFrom = instrument.attack + duration;
    const auto count = uint32_t((fadesFrom + kSilence * instrument.decay) * kFrequency);
    size_t position = size_t(time * kFrequency) % m_samples.size();
    float speed = 0;
    for (uint32_t i = 0; i < count; ++i) {
        const float now = float(i) / kFrequency;
        if (i % kStep == 0) {
            const float bend = instrument.bend * std::exp(-now / kBendTime) + instrument.slide * now;
            speed = 440 * std::exp2((float(pitch - 69) + bend) / 12) / kFrequency;
            for (BandFilter& filter : filters) filter.SetPitch(std::min(speed, kHighest));
        }
        float sample = 0;
        for (Voice& voice : voices) {
            const float step = speed * voice.ratio;
            if (step > kHighest) continue;
            sample += voice.level * (isNoise ? filters[1].Run(filters[0].Run(2 * GetRandom() - 1))
                                             : sines[size_t(voice.phase * float(sines.size()))]);
            voice.phase += step;
            if (voice.phase >= 1) voice.phase -= 1;
            if (now > fadesFrom) voice.level *= voice.fade;
        }
        const float rise = std::min(now / instrument.attack, 1.f);
        m_samples[position] += sample * rise * rise * (3 - 2 * rise);
        if (++position == m_samples.size()) position = 0;
    }
}

void SoundWave::AddEchoes(float volume) {
    constexpr int kCount = 32;
    std::vector<float> sound = m_samples;
    // Walls nearby make many echoes of the sound, those further away many of all these.
    for (const float seconds : {0.05f, 0.8f}) {
        std::vector<float> echoes(sound.size());
        for (int i = 0; i < kCount; ++i) {
            const float delay = (float(i) + GetRandom()) / kCount;
            const float level = std::exp(-5 * delay) * (GetRandom() < 0.5f ? -1 : 1);
            size_t position = size_t(delay * seconds * kFrequency) % echoes.size();
            for (const float sample : sound) {
                echoes[position] += sample * level;
                if (++position == echoes.size()) position = 0;
            }
        }
        sound.swap(echoes);
    }
    for (size_t i = 0; i < sound.size(); ++i) m_samples[i] += sound[i] * volume;
}

void SoundWave::SetPeak(float peak) {
    const auto isQuieter = [](float a, float b) { return std::abs(a) < std::abs(b); };
    const float loudest = std::abs(*std::max_element(m_samples.begin(), m_samples.end(), isQuieter));
    if (loudest == 0) return;
    for (float& sample : m_samples) sample *= peak / loudest;
}

void SoundWave::Trim() {
    constexpr float kSilence = 0.001f;
    constexpr size_t kFade = kFrequency / 20;
    while (m_samples.size() > kFade && std::abs(m_samples.back()) < kSilence) m_samples.pop_back();
    const size_t fade = std::min(kFade, m_samples.size());
    for (size_t i = 0; i < fade; ++i) m_samples[m_samples.size() - 1 - i] *= float(i) / float(fade);
}

bool SoundWave::Save(Resource::Type type, const char* name, float quality) const {
    const String path = EngineEnvironment::Get().workPath + ResourceFactory::GetFilePath(type, name);
    return FileUtils::SaveFileBuffer(
        path, OGGEncoder::Encode(m_samples.data(), uint32_t(m_samples.size()), 1, kFrequency, quality));
}

}  // namespace GameTools
