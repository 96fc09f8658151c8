#pragma once

#include "EngineCore/LowLevel/Graphics/GFXDeviceObject.h"
#include "EngineCore/LowLevel/Graphics/GFXMovie.h"
#include "EngineCore/LowLevel/Graphics/GFXTexture.h"
#include "EngineCore/LowLevel/Movie/MOVStream.h"
#include "EngineCore/LowLevel/Sound/SNDDevice.h"

namespace Corvane::EngineCore {

/// A film, an Ogg file with Theora pictures and Vorbis sound as it stands. It plays as soon as it is loaded,
/// and pauses at its end.
class MOVMovie final : public Allocated<Memory::kGeneral>, public GFXMovie, public GFXDeviceObject {
public:
    static Ref<MOVMovie> Create();

    bool Load() override;
    /// A file by its path.
    bool LoadExternal(const String& path);
    /// The file stands as its author made it.
    bool Save() override;

    GFXTexture* GetTexture() override {
        m_isNoticed = true;
        return m_texture;
    }
    Vector2 GetTextureScale() const override;
    void Play() override {
        m_isNoticed = true;
        m_isPaused = false;
    }
    void Pause() override { m_isPaused = true; }
    void Stop() override;
    float GetPlaybackCursor() const override { return float(m_time); }
    float GetPlaybackProgress() const override;
    float GetBufferingProgress() const override { return m_stream ? m_stream->GetBufferedShare() : 0; }
    void SetTransparentColor(std::optional<GFXColor> color) override;
    bool HasEnded() const { return m_hasEnded; }
    uint32_t ComputeDeviceMemoryUsed() const override {
        return m_texture ? m_texture->ComputeDeviceMemoryUsed() : 0;
    }

    // The player's.

    /// Goes on to the present moment.
    void Update();
    /// Until the next update, no time passes.
    void Hold();

    void FreeDeviceData() override {}
    bool AllocDeviceData(bool upload) override;

private:
    using Clock = std::chrono::steady_clock;

    /// Of a screen that shows 60 a second.
    static constexpr double kHalfFrame = 0.5 / 60;

    MOVMovie() = default;
    ~MOVMovie() override;

    /// Plays the file that `open` opens.
    template <typename Open>
    bool Begin(const String& name, Open open);
    bool CreateTexture();
    void Fail(const String& name);
    void Close();
    bool ShowPicture();
    void ShowBlack();
    bool IsHeard() const { return m_channel && m_channel->IsPlaying(); }
    bool IsDeviceStill() const {
        constexpr double kLongestPause = 2;
        return m_standstill >= kLongestPause;
    }
    void UpdateSound(bool isPlaying);
    void UpdateTime(double seconds);

    std::shared_ptr<MOVStream> m_stream;
    Ref<GFXTexture> m_texture;
    /// What the texture shows.
    MOVStream::Picture m_picture;
    std::optional<GFXColor> m_key;
    SNDDevice::Channel m_channel;

    double m_time = 0;
    /// For how long the sound device has taken nothing.
    double m_standstill = 0;
    uint64_t m_heardCount = 0;
    /// By how much pictures are shown earlier than that.
    double m_phase = kHalfFrame;
    Clock::time_point m_lastUpdate;
    bool m_isPaused = false;
    bool m_wasPlaying = false;
    bool m_hasEnded = false;
    /// Stopped since the last update.
    bool m_wasStopped = false;
    /// Somebody shows it or has it played. Until then it is silent.
    bool m_isNoticed = false;
};

}  // namespace Corvane::EngineCore
