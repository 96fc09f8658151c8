#include "EngineCore/HighLevel/Scene/OceanWaves.h"

#include <algorithm>
#include <cmath>

#include "EngineCore/LowLevel/Core/Math.h"

namespace Corvane::EngineCore {

namespace {

constexpr float kGravity = 9.81f;
/// After this time, the sea begins anew: every wave swings a whole number of times in it.
constexpr float kPeriod = 200;
/// From here on, a float has no parts of a turn left.
constexpr float kMostTurns = 1 << 23;

/// How much a wave has of the wind's power.
float GetPhillipsSpectrum(const Vector2& wave, const Vector2& wind) {
    constexpr float kLongest = 0.1f;
    const float length = wave.Length(), speed = wind.Length();
    if (length < kLongest || speed < Math::kEpsilon) return 0;
    const float size = length * speed * speed / kGravity;
    const float along = wave.Dot(wind) / (length * speed);
    return std::exp(-1 / (size * size)) * along * along / (length * length * length * length);
}

/// Numbers around 0 with a variance of 1. The seed of the others is theirs, too, so that a sea can come back.
float GetGaussianRand() {
    while (true) {
        // One by one: compilers choose the order of arguments.
        const float y = Math::Rand(-1, 1);
        const Vector2 point(Math::Rand(-1, 1), y);
        const float square = point.Dot(point);
        if (square > 0 && square < 1) return point.x * std::sqrt(-2 * std::log(square) / square);
    }
}

}  // namespace

bool OceanWaves::Create(uint32_t side, float tiling, const Vector2& wind) {
    Clear();
    if (!m_transform.Initialize(side)) return false;
    const uint32_t count = side * side;
    const bool hasRoom = m_turns.Reserve(count) && m_cosines.Reserve(count) && m_sines.Reserve(count) &&
                         m_spectrum.AddEmpty(count) != m_spectrum.kNone &&
                         m_samples.AddEmpty(count) != m_samples.kNone;
    if (!hasRoom) {
        Clear();
        return false;
    }
    BuildSpectrum(tiling, wind);
    Run(0);
    return true;
}

void OceanWaves::BuildSpectrum(float tiling, const Vector2& wind) {
    const uint32_t side = GetSide();
    const auto getWave = [&](uint32_t row, uint32_t column) {
        const float step = 2 * Math::kPi / tiling, middle = float(side / 2);
        return Vector2((float(row) - middle) * step, (float(column) - middle) * step);
    };
    Array<Complex>& amplitudes = m_spectrum;
    for (uint32_t i = 0; i < side * side; ++i) {
        const float power = GetPhillipsSpectrum(getWave(i / side, i % side), wind);
        const float size = std::isfinite(power) ? std::sqrt(power / 2) : 0;
        const float imaginary = GetGaussianRand();
        amplitudes[i] = Complex(GetGaussianRand(), imaginary) * size;
    }
    for (uint32_t i = 0; i < side * side; ++i) {
        // Together with the opposite wave, it is real everywhere.
        const uint32_t row = i / side, column = i % side, mask = side - 1;
        const Complex opposite =
            std::conj(amplitudes[((side - row) & mask) * side + ((side - column) & mask)]);
        m_cosines.Add(amplitudes[i] + opposite);
        m_sines.Add((amplitudes[i] - opposite) * Complex(0, 1));
        // Long waves are faster than short ones.
        const float speed = std::sqrt(kGravity * getWave(row, column).Length());
        m_turns.Add(std::min(std::round(speed / (2 * Math::kPi) * kPeriod), kMostTurns));
    }
}

void OceanWaves::Run(float seconds) {
    m_time = std::fmod(m_time + seconds, kPeriod);
    if (m_time < 0) m_time += kPeriod;
    if (!std::isfinite(m_time)) m_time = 0;
    UpdateSpectrum();
    m_transform.SetSource(m_spectrum.GetData());
    m_transform.Execute();
    m_transform.Normalize(0);
    UpdateSamples();
}

void OceanWaves::UpdateSpectrum() {
    const float share = m_time / kPeriod;
    const float* turns = m_turns.GetData();
    const auto* cosines = reinterpret_cast<const float*>(m_cosines.GetData());
    const auto* sines = reinterpret_cast<const float*>(m_sines.GetData());
    auto* spectrum = reinterpret_cast<float*>(m_spectrum.GetData());
    for (uint32_t i = 0; i < m_turns.GetCount(); ++i) {
        // Half a turn ahead, where both change their signs.
        const float turn = turns[i] * share - float(int(turns[i] * share)) - 0.5f;
        const float angle = 2 * Math::kPi * turn;
        const float sine = -Math::FastSin(angle), cosine = -Math::FastSin(Math::kPi / 2 - std::abs(angle));
        spectrum[2 * i] = cosines[2 * i] * cosine + sines[2 * i] * sine;
        spectrum[2 * i + 1] = cosines[2 * i + 1] * cosine + sines[2 * i + 1] * sine;
    }
}

void OceanWaves::UpdateSamples() {
    const uint32_t side = GetSide(), mask = side - 1;
    const Complex* heights = m_transform.GetData();
    for (uint32_t row = 0; row < side; ++row) {
        const Complex* here = heights + row * side;
        const Complex* before = heights + ((row - 1) & mask) * side;
        const Complex* behind = heights + ((row + 1) & mask) * side;
        Sample* sample = m_samples.GetData() + row * side;
        for (uint32_t i = 0; i < side; ++i) {
            sample[i] = {here[i].real() - 0.5f, (behind[i].real() - before[i].real()) / 2,
                         (here[(i + 1) & mask].real() - here[(i - 1) & mask].real()) / 2};
        }
    }
}

uint32_t OceanWaves::GetIndex(float place) const {
    // Whole first: what is a little below 0 lies in the last one.
    const float side = float(GetSide()), whole = std::floor(place);
    const float index = whole - side * std::floor(whole / side);
    return index >= 0 && index < side ? uint32_t(index) : 0;
}

OceanWaves::Sample OceanWaves::GetSampleAt(float x, float z) const {
    const uint32_t side = GetSide(), mask = side - 1;
    const uint32_t row = GetIndex(x), column = GetIndex(z);
    const float shareX = x - std::floor(x), shareZ = z - std::floor(z);
    Sample result;
    const auto add = [&](uint32_t i, uint32_t j, float share) {
        const Sample& sample = m_samples[(i & mask) * side + (j & mask)];
        result.height += share * sample.height;
        result.slopeX += share * sample.slopeX;
        result.slopeZ += share * sample.slopeZ;
    };
    add(row, column, (1 - shareX) * (1 - shareZ));
    add(row, column + 1, (1 - shareX) * shareZ);
    add(row + 1, column, shareX * (1 - shareZ));
    add(row + 1, column + 1, shareX * shareZ);
    return result;
}

}  // namespace Corvane::EngineCore
