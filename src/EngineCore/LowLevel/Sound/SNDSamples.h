#pragma once

#include <memory>
#include <shared_mutex>

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/Buffer.h"
#include "EngineCore/LowLevel/Core/Thread.h"
#include "EngineCore/LowLevel/Sound/SNDSource.h"

namespace Corvane::EngineCore {

/// A sound that is decoded as a whole, on a thread of its own. Channels that play it share it; who plays it
/// earlier hears it as soon as it is decoded.
class SNDSamples : public Allocated<Memory::kSounds>, private Thread {
public:
    /// Takes WAV and Ogg Vorbis files; null, with a warning, for other files.
    static std::shared_ptr<const SNDSamples> Decode(const Buffer& file);
    static std::unique_ptr<SNDSource> CreateSource(std::shared_ptr<const SNDSamples> samples);
    ~SNDSamples() override;

    bool IsDecoded() const { return m_isDecoded; }
    /// In seconds; 0 before it is decoded.
    float GetLength() const { return m_isDecoded ? float(m_samples.GetCount()) / SNDSource::kFrequency : 0; }

    /// Held while SDL's sound system, which converts the samples, begins or ends.
    static inline std::shared_mutex s_systemMutex;

private:
    class Source;
    /// Samples as the file has them.
    struct Recording {
        uint16_t format;
        uint8_t channelCount;
        int frequency;
        Buffer samples;
    };

    SNDSamples() { SetName("SoundDecoder"); }

    /// These tell what is wrong with the file, or give null.
    const char* Open(const Buffer& file);
    const char* OpenOgg(const Buffer& file);
    const char* OpenWAV(const Buffer& file);
    void Run() override;
    bool DecodeOgg();
    bool Convert();

    /// Until it is decoded.
    Buffer m_oggFile;
    Recording m_recording = {};
    bool m_isPlain = false;
    std::atomic<bool> m_isCancelled = false;
    /// The samples don't change any more.
    std::atomic<bool> m_isDecoded = false;
    Array<int16_t, Memory::kSounds> m_samples;
};

}  // namespace Corvane::EngineCore
