#pragma once

#include <atomic>
#include <cstdint>

#include "EngineCore/LowLevel/Core/Memory.h"

namespace Corvane::EngineCore {

/// Where a channel gets its samples from. The mixer's thread reads it.
class SNDSource : public Allocated<Memory::kSounds> {
public:
    /// What the mixer works with: 16 bits, one channel.
    static constexpr int kFrequency = 22050;
    /// How many samples it takes at once.
    static constexpr int kBlock = 1024;
    /// Whether files may have so many samples a second. Of others, a small one could take minutes and
    /// gigabytes.
    static constexpr bool IsFrequency(int64_t frequency) { return frequency >= 4000 && frequency <= 384'000; }

    virtual ~SNDSource() = default;

    /// Gives fewer than `count` samples only at the end.
    virtual uint32_t Read(int16_t* samples, uint32_t count) = 0;
    /// Goes on as far as if it had read so many. Only sounds do it.
    virtual void Skip(uint32_t) {}
    /// How much has been read, from 0 to 1.
    virtual float GetProgress() = 0;
    /// Goes on from there. False when that has to wait.
    virtual bool SetProgress(float) { return true; }
    /// In seconds; 0 when nobody knows.
    virtual float GetLength() { return 0; }

    /// Begins anew at the end.
    std::atomic<bool> isLooping = false;
    /// How fast a sound goes, which is also heard as its pitch. Musics, films and voices keep theirs.
    std::atomic<float> speed = 1;
};

}  // namespace Corvane::EngineCore
