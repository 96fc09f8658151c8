#pragma once

#include <span>

#include "EngineCore/LowLevel/Core/Array.h"

namespace Corvane::EngineCore {

/// The microphone. It listens from when it is opened until it is closed.
class SNDCapture : public Allocated<Memory::kSounds> {
public:
    /// 16 bits, one channel.
    using Samples = Array<int16_t, Memory::kSounds>;

    SNDCapture() = default;
    SNDCapture(const SNDCapture&) = delete;
    SNDCapture& operator=(const SNDCapture&) = delete;
    ~SNDCapture() { Close(); }

    /// What it has heard before and nobody has read is lost. False when there is no microphone.
    bool Open(uint32_t frequency);
    void Close();
    bool IsOpen() const { return m_device != 0; }
    uint32_t GetFrequency() const { return m_frequency; }

    /// What it has heard since the last call. It lasts until the next.
    const Samples& Read();
    /// The largest deflection, up to 32768.
    static int GetPeak(std::span<const int16_t> samples);

private:
    uint32_t m_device = 0;
    uint32_t m_frequency = 0;
    Samples m_samples;
};

}  // namespace Corvane::EngineCore
