#pragma once

#include <chrono>
#include <memory>
#include <optional>

#include "EngineCore/LowLevel/Core/GFXColor.h"
#include "EngineCore/LowLevel/Core/Thread.h"
#include "EngineCore/LowLevel/Movie/MOVDecoder.h"

namespace Corvane::EngineCore {

/// A film that is decoded ahead: the player's thread makes pictures and sound, the movie takes the pictures
/// and the mixer the sound. Nobody waits while something is decoded.
class MOVStream : public Allocated<Memory::kGeneral> {
public:
    struct Picture {
        double start = 0;
        /// How much of the file it took, from 0 to 1.
        float progress = 0;
        /// What of it is transparent.
        std::optional<GFXColor> key;
        Buffer texels;

        void SetKey(std::optional<GFXColor> color);
    };

    // The movie's. Times are seconds from the film's beginning.

    /// To be opened, streamed, before `Begin`.
    File& GetFile() { return m_file.file; }
    /// False when the file holds no film.
    bool Begin(bool withSound);
    /// 0 until enough of the file has arrived.
    uint16_t GetWidth() const { return m_width; }
    uint16_t GetHeight() const { return m_height; }
    float GetBufferedShare() const { return m_bufferedShare; }
    /// Whether enough is there to play on.
    bool IsReady() const { return m_isReady; }
    /// The newest picture whose time has come; the one given before goes back. False when that is still the
    /// newest.
    bool Take(double time, Picture& picture);
    /// Whether the last picture has been shown for as long as the others.
    bool HasEnded(double time);
    /// Those that come from now on.
    void SetKey(std::optional<GFXColor> color);
    void Rewind();

    /// 0 without sound.
    int GetSoundFrequency() const { return m_soundFrequency; }
    bool HasSoundLeft();
    /// How many samples the mixer has taken, be they silent.
    uint64_t GetHeardCount();
    /// What is heard at this moment.
    double GetSoundTime();
    /// Leaves out what is ready of that much sound.
    void SkipSound(double seconds);
    /// How often it was rewound.
    uint32_t GetRun();

    // The mixer's.

    /// What is late is silent, and comes later. False at the end, and when the film has been rewound since
    /// that run.
    bool ReadSound(uint32_t run, float* samples, uint32_t count);
    /// That many samples of the mixer have been made of it.
    void AddHeard(uint32_t run, uint32_t count);

    // The thread's.

    /// False when there is nothing to do at the moment.
    bool DecodeNext();

private:
    using Clock = std::chrono::steady_clock;
    using Progress = MOVDecoder::Progress;

    /// Pictures that are ready. At 60 a second the thread may be late by three frames.
    static constexpr int kAhead = 4;

    Progress ReadHeaders();
    Progress DecodePicture(uint32_t run);
    Progress DecodeSound(uint32_t run);
    /// Under the lock.
    bool NeedsSound() const;

    // The thread's, once the film has begun.
    MOVFile m_file;
    std::unique_ptr<MOVDecoder> m_decoder;
    uint32_t m_decodedRun = 0;
    int m_hiddenCount = 0;  ///< pictures that were decoded since the last one that is shown
    bool m_withSound = false;

    std::atomic<uint16_t> m_width = 0;
    std::atomic<uint16_t> m_height = 0;
    std::atomic<int> m_soundFrequency = 0;
    std::atomic<float> m_bufferedShare = 0;
    std::atomic<bool> m_isReady = false;

    /// Guards all that follows, and is never held for long.
    Thread::Mutex m_mutex;
    uint32_t m_run = 0;
    double m_time = 0;
    std::optional<GFXColor> m_key;
    /// Behind those that are ready lies the memory for the next ones.
    Picture m_pictures[kAhead];
    int m_pictureCount = 0;
    bool m_arePicturesOver = false;
    double m_end = 0;

    /// The sound that is ready.
    Array<float> m_samples;
    bool m_isSoundOver = false;
    /// Samples of the mixer.
    uint64_t m_heardCount = 0;
    /// Samples of silence, in place of those that were late, less those that were left out.
    int64_t m_silentCount = 0;
    Clock::time_point m_lastHearing;
};

}  // namespace Corvane::EngineCore
