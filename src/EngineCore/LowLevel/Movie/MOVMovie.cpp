#include "EngineCore/LowLevel/Movie/MOVMovie.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "EngineCore/LowLevel/Core/ImageUtils.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Movie/MOVPlayer.h"
#include "EngineCore/LowLevel/Sound/SNDConvertedSource.h"

namespace Corvane::EngineCore {

namespace {

/// A film's sound on its way to the mixer.
class MovieSound final : public SNDConvertedSource {
public:
    explicit MovieSound(std::shared_ptr<MOVStream> stream)
        : m_stream(std::move(stream)), m_run(m_stream->GetRun()) {}

    bool Init() { return SetFormat(AUDIO_F32SYS, 1, uint32_t(m_stream->GetSoundFrequency())); }
    uint32_t Read(int16_t* samples, uint32_t count) override {
        const uint32_t read = SNDConvertedSource::Read(samples, count);
        m_stream->AddHeard(m_run, read);
        return read;
    }
    float GetProgress() override { return 0; }

private:
    bool Decode() override {
        float samples[256];
        return m_stream->ReadSound(m_run, samples, std::size(samples)) && Put(samples, sizeof(samples));
    }

    const std::shared_ptr<MOVStream> m_stream;
    const uint32_t m_run;
};

}  // namespace

Ref<MOVMovie> MOVMovie::Create() {
    return TakeNew(new MOVMovie, "movie");
}

MOVMovie::~MOVMovie() {
    Close();
}

bool MOVMovie::Load() {
    return Begin(GetName(), [this](File& file) { return OpenForLoad(file, true, nullptr, true); });
}

bool MOVMovie::LoadExternal(const String& path) {
    const uint32_t length = path.GetLength();
    if (length < 4 || path[length - 4] != '.') return false;
    if (!String(path).ToLower().EndsBy(".ogg")) {
        Log::WarningF(Log::kLoadSave, "Error while opening movie '%s' : unsupported file extension.",
                      path.GetText());
        return false;
    }
    return Begin(path, [&](File& file) { return file.OpenForLoad(path, true, "", true); });
}

template <typename Open>
bool MOVMovie::Begin(const String& name, Open open) {
    Close();
    m_stream.reset(new MOVStream);
    // Of a file that is still arriving, it may take a while to know the size.
    if (!open(m_stream->GetFile()) || !m_stream->Begin(SNDDevice::IsAvailable()) ||
        (m_stream->GetWidth() > 0 && !CreateTexture())) {
        Fail(name);
        return false;
    }
    m_stream->SetKey(m_key);
    m_isPaused = m_hasEnded = false;
    if (MOVPlayer* player = MOVPlayer::GetInstance()) player->Add(this, m_stream);
    SetFlag(kModified, false);
    return true;
}

bool MOVMovie::CreateTexture() {
    const uint16_t width = m_stream->GetWidth(), height = m_stream->GetHeight();
    m_texture = GFXTexture::CreateTemporary();
    return m_texture && ImageUtils::MakeBlack(width, height, m_picture.texels) &&
           m_texture->CreateColor32(std::bit_ceil(width), std::bit_ceil(height), GFXTexture::kDynamic) &&
           AllocDeviceData(true);
}

Vector2 MOVMovie::GetTextureScale() const {
    const auto getShare = [](uint16_t picture, uint16_t texture) {
        return picture < texture ? (float(picture) - 0.5f) / float(texture) : 1;
    };
    if (!m_texture) return {1, 1};
    return {getShare(m_stream->GetWidth(), m_texture->GetWidth()),
            getShare(m_stream->GetHeight(), m_texture->GetHeight())};
}

void MOVMovie::Fail(const String& name) {
    Log::WarningF(Log::kLoadSave, "Error while opening movie '%s'", name.GetText());
    Close();
    m_hasEnded = true;
}

void MOVMovie::Close() {
    if (MOVPlayer* player = MOVPlayer::GetInstance()) player->Remove(this, m_stream);
    if (m_channel) m_channel->Stop();
    m_channel = nullptr;
    m_stream = nullptr;
    m_texture = nullptr;
    m_picture = {};
    m_time = 0;
    m_heardCount = 0;
    m_wasPlaying = false;
}

bool MOVMovie::Save() {
    SetFlag(kModified, false);
    return true;
}

void MOVMovie::Stop() {
    m_isPaused = true;
    if (!m_stream) return;
    if (m_channel) m_channel->Stop();
    m_channel = nullptr;
    m_stream->Rewind();
    m_picture.progress = 0;
    m_time = 0;
    m_heardCount = 0;
    m_wasPlaying = m_hasEnded = false;
    m_wasStopped = true;
}

float MOVMovie::GetPlaybackProgress() const {
    return m_hasEnded ? 1 : std::min(m_picture.progress, 0.99f);
}

void MOVMovie::SetTransparentColor(std::optional<GFXColor> color) {
    if (std::exchange(m_key, color) == color || !m_stream) return;
    m_stream->SetKey(color);
    m_picture.SetKey(color);
    ShowPicture();
}

bool MOVMovie::AllocDeviceData(bool) {
    // The texture is younger than its movie, so it comes back first.
    if (!m_texture) return true;
    Buffer black;
    return ImageUtils::MakeBlack(m_texture->GetWidth(), m_texture->GetHeight(), black) &&
           m_texture->UpdateData(black.GetData()) && ShowPicture();
}

bool MOVMovie::ShowPicture() {
    return !m_texture || m_texture->UpdateData(m_picture.texels.GetData(), 0, 0, m_stream->GetWidth(),
                                               m_stream->GetHeight());
}

void MOVMovie::ShowBlack() {
    m_picture.key.reset();
    if (ImageUtils::MakeBlack(m_stream->GetWidth(), m_stream->GetHeight(), m_picture.texels)) ShowPicture();
}

void MOVMovie::Update() {
    if (!m_stream) return;
    if (!m_texture) {
        const bool isKnown = m_stream->GetWidth() > 0 || m_stream->HasEnded(0);
        if (isKnown && !CreateTexture()) Fail(GetName());
        if (!m_texture) return;
    }
    const Clock::time_point now = Clock::now();
    const double seconds = std::chrono::duration<double>(now - std::exchange(m_lastUpdate, now)).count();
    // One that plays again at once keeps its last picture until the first one is there.
    if (std::exchange(m_wasStopped, false) && m_isPaused) ShowBlack();

    const bool isPlaying = !m_isPaused && m_stream->IsReady();
    UpdateSound(isPlaying);
    if (std::exchange(m_wasPlaying, isPlaying) && isPlaying) UpdateTime(seconds);
    if (!isPlaying) return;

    if (m_stream->Take(m_time + m_phase, m_picture)) {
        m_picture.SetKey(m_key);
        ShowPicture();
        // Frames come a little early or late. Were a picture due just then, it would now miss its frame and
        // now share it with the next: so it becomes due in the middle between two frames.
        const double lateness = std::min(m_time + m_phase - m_picture.start, 2 * kHalfFrame);
        m_phase = std::clamp(m_phase + (kHalfFrame - lateness) / 8, 0.0, 2 * kHalfFrame);
    }
    if (m_stream->HasEnded(m_time) && (!IsHeard() || IsDeviceStill())) m_isPaused = m_hasEnded = true;
}

void MOVMovie::Hold() {
    m_wasPlaying = false;
    if (m_channel) m_channel->SetPaused(true);
}

void MOVMovie::UpdateSound(bool isPlaying) {
    if (isPlaying && !IsHeard() && m_stream->HasSoundLeft() && SNDDevice::IsAvailable()) {
        std::unique_ptr<MovieSound> sound(new MovieSound(m_stream));
        if (!sound || !sound->Init()) return;
        m_channel = SNDDevice::GetInstance()->PlaySource(std::move(sound), m_isNoticed);
    }
    if (!m_channel) return;
    m_channel->SetPaused(!isPlaying);
    m_channel->volume = m_isNoticed;
}

void MOVMovie::UpdateTime(double seconds) {
    m_time += seconds;
    if (!IsHeard()) return;
    const uint64_t heardCount = m_stream->GetHeardCount();
    m_standstill = std::exchange(m_heardCount, heardCount) == heardCount ? m_standstill + seconds : 0;
    const double lead = m_time - m_stream->GetSoundTime();
    // A sound device that stands still must not hold the film for ever: it goes on in silence, and is heard
    // again when the device is back.
    if (IsDeviceStill()) return m_stream->SkipSound(lead);
    // The pictures follow the sound, but not each of its steps: nobody hears a difference that small.
    constexpr double kTolerance = 0.02, kGap = 0.25;
    if (std::abs(lead) > kTolerance) m_time -= std::abs(lead) > kGap ? lead : lead / 30;
}

}  // namespace Corvane::EngineCore
