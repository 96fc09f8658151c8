#pragma once

#include <cstdio>
#include <memory>
#include <span>

#include "EngineCore/LowLevel/Core/Buffer.h"
#include "EngineCore/LowLevel/Core/Memory.h"
#include "EngineCore/LowLevel/Core/String.h"
#include "EngineCore/LowLevel/Core/Thread.h"

namespace Corvane::EngineCore {

/// A recording that becomes a music. Until then its samples lie in a temporary file, so that hours of them
/// take no memory.
class SNDRecording : public Allocated<Memory::kSounds>, private Thread {
public:
    SNDRecording(const String& name, uint32_t frequency);
    ~SNDRecording() override { Wait(); }
    /// False when there is no room for it.
    bool IsOpen() const { return m_samples != nullptr; }

    const String& GetName() const { return m_name; }
    uint32_t GetFrequency() const { return m_frequency; }
    /// Of one channel.
    void Add(std::span<const int16_t> samples);

    /// Makes a music of it, as loud as can be. A long recording takes a thread for that.
    void Encode(float quality);
    bool IsEncoded() const { return !IsRunning(); }
    /// The music's file, for which this waits. Empty when there is nothing to hear.
    const Buffer& GetFile();

private:
    struct Close {
        void operator()(std::FILE* file) const { std::fclose(file); }
    };

    void Run() override;

    const String m_name;
    const uint32_t m_frequency;
    std::unique_ptr<std::FILE, Close> m_samples;
    uint64_t m_count = 0;
    int m_peak = 0;
    float m_quality = 0;
    Buffer m_file;
};

}  // namespace Corvane::EngineCore
