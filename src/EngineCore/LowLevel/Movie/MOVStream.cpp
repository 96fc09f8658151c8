#include "EngineCore/LowLevel/Movie/MOVStream.h"

#include <algorithm>

#include "EngineCore/LowLevel/Movie/MOVColors.h"
#include "EngineCore/LowLevel/Sound/SNDSource.h"

namespace Corvane::EngineCore {

void MOVStream::Picture::SetKey(std::optional<GFXColor> color) {
    if (key == color) return;
    key = color;
    const uint32_t count = texels.GetSize() / 4;
    if (color)
        MOVColors::MakeTransparent(*color, texels.GetData(), count);
    else
        MOVColors::MakeOpaque(texels.GetData(), count);
}

bool MOVStream::Begin(bool withSound) {
    m_withSound = withSound;
    m_bufferedShare = m_file.GetBufferedShare();
    m_decoder.reset(new MOVDecoder(m_file, withSound));
    return m_decoder && ReadHeaders() != Progress::kOver;
}

MOVStream::Progress MOVStream::ReadHeaders() {
    const Progress progress = m_decoder->ReadHeaders();
    if (progress != Progress::kDone) return progress;
    const uint16_t width = m_decoder->GetWidth(), height = m_decoder->GetHeight();
    // Another film may have come in its place. Its pictures wouldn't fit.
    if (m_width) return width == m_width && height == m_height ? progress : Progress::kOver;
    m_soundFrequency = m_decoder->GetSoundFrequency();
    m_height = height;
    m_width = width;
    return progress;
}

bool MOVStream::Take(double time, Picture& picture) {
    const std::lock_guard lock(m_mutex);
    m_time = time;
    int due = 0;
    while (due < m_pictureCount && m_pictures[due].start <= time) ++due;
    if (due == 0) return false;
    std::swap(picture, m_pictures[due - 1]);
    std::rotate(m_pictures, m_pictures + due, m_pictures + m_pictureCount);
    m_pictureCount -= due;
    return true;
}

bool MOVStream::HasEnded(double time) {
    const std::lock_guard lock(m_mutex);
    return m_arePicturesOver && m_pictureCount == 0 && time >= m_end;
}

void MOVStream::SetKey(std::optional<GFXColor> color) {
    const std::lock_guard lock(m_mutex);
    m_key = color;
}

void MOVStream::Rewind() {
    const std::lock_guard lock(m_mutex);
    ++m_run;
    m_isReady = false;
    m_time = 0;
    m_pictureCount = 0;
    m_arePicturesOver = m_isSoundOver = false;
    m_heardCount = m_silentCount = 0;
    m_samples.RemoveAll(false);
}

bool MOVStream::HasSoundLeft() {
    const std::lock_guard lock(m_mutex);
    return m_soundFrequency > 0 && !(m_isSoundOver && m_samples.IsEmpty());
}

uint64_t MOVStream::GetHeardCount() {
    const std::lock_guard lock(m_mutex);
    return m_heardCount;
}

double MOVStream::GetSoundTime() {
    const std::lock_guard lock(m_mutex);
    // What the mixer took last is heard until it takes the next block.
    const double seconds = std::chrono::duration<double>(Clock::now() - m_lastHearing).count();
    constexpr double kBlock = double(SNDSource::kBlock) / SNDSource::kFrequency;
    return double(m_heardCount) / SNDSource::kFrequency - double(m_silentCount) / m_soundFrequency - kBlock +
           std::min(seconds, kBlock);
}

void MOVStream::SkipSound(double seconds) {
    const std::lock_guard lock(m_mutex);
    const auto count = uint32_t(std::clamp(seconds * m_soundFrequency, 0.0, double(m_samples.GetCount())));
    m_samples.RemoveAt(0, count);
    m_silentCount -= count;
}

uint32_t MOVStream::GetRun() {
    const std::lock_guard lock(m_mutex);
    return m_run;
}

bool MOVStream::ReadSound(uint32_t run, float* samples, uint32_t count) {
    const std::lock_guard lock(m_mutex);
    const uint32_t read = std::min(count, m_samples.GetCount());
    if (run != m_run || (read == 0 && m_isSoundOver)) return false;
    std::fill(std::copy_n(m_samples.begin(), read, samples), samples + count, 0.0f);
    m_samples.RemoveAt(0, read);
    m_silentCount += count - read;
    return true;
}

void MOVStream::AddHeard(uint32_t run, uint32_t count) {
    const std::lock_guard lock(m_mutex);
    if (run != m_run) return;
    m_heardCount += count;
    m_lastHearing = Clock::now();
}

bool MOVStream::DecodeNext() {
    m_bufferedShare = m_file.GetBufferedShare();
    uint32_t run;
    bool needsPicture, needsSound;
    {
        const std::lock_guard lock(m_mutex);
        run = m_run;
        needsPicture = m_pictureCount < kAhead && !m_arePicturesOver;
        needsSound = NeedsSound();
        // Behind a gap there should be enough for the next one to be far away.
        if (!needsPicture && !needsSound && m_bufferedShare > 0.5f) m_isReady = true;
    }
    if (!needsPicture && !needsSound) return false;

    if (std::exchange(m_decodedRun, run) != run) {
        m_file.Rewind();
        m_decoder.reset(new MOVDecoder(m_file, m_withSound));
        m_hiddenCount = 0;
    }
    Progress progress = ReadHeaders();
    if (progress == Progress::kOver) {
        const std::lock_guard lock(m_mutex);
        if (run == m_run) m_arePicturesOver = m_isSoundOver = true;
    }
    if (progress != Progress::kDone) return false;
    // The pictures come first: they tell where the sound begins.
    if (needsPicture) progress = DecodePicture(run);
    if (needsSound && DecodeSound(run) != Progress::kWaiting) return true;
    return progress != Progress::kWaiting;
}

MOVStream::Progress MOVStream::DecodePicture(uint32_t run) {
    const Progress progress = m_decoder->DecodePicture();
    if (progress == Progress::kDone) ++m_hiddenCount;
    Picture picture;
    std::optional<GFXColor> key;
    {
        const std::lock_guard lock(m_mutex);
        // Late pictures are needed to make the next ones, not to be shown. Some are, for machines that are
        // always late.
        constexpr int kMaxHidden = 8;
        const bool isLate = progress == Progress::kDone && m_decoder->GetPictureEnd() < m_time;
        if (isLate && run == m_run && m_hiddenCount < kMaxHidden) return progress;
        key = m_key;
        picture.texels.Swap(m_pictures[m_pictureCount].texels);
    }
    const bool hasPicture = std::exchange(m_hiddenCount, 0) > 0;
    const uint32_t size = uint32_t(m_width) * m_height * 4;
    if (hasPicture && picture.texels.SetDataSize(size)) {
        m_decoder->ConvertPicture(picture.texels.GetData());
        picture.start = m_decoder->GetPictureStart();
        picture.progress = m_decoder->GetProgress();
        picture.key.reset();
        picture.SetKey(key);
    }

    const std::lock_guard lock(m_mutex);
    // It may have been rewound in the meantime.
    if (run != m_run) return Progress::kDone;
    if (hasPicture) std::swap(m_pictures[m_pictureCount++], picture);
    m_arePicturesOver = progress == Progress::kOver;
    m_end = m_decoder->GetPictureEnd();
    if (progress == Progress::kWaiting && m_pictureCount == 0) m_isReady = false;
    return progress;
}

bool MOVStream::NeedsSound() const {
    // Half a second.
    return !m_isSoundOver && int(m_samples.GetCount()) < m_soundFrequency / 2;
}

MOVStream::Progress MOVStream::DecodeSound(uint32_t run) {
    Array<float> samples;
    Progress progress = Progress::kDone;
    // Enough for the time that the next pictures take, of this film and of others: those may be late.
    while (progress == Progress::kDone && int(samples.GetCount()) < m_soundFrequency / 2)
        progress = m_decoder->DecodeSound(samples);

    const std::lock_guard lock(m_mutex);
    if (run != m_run) return Progress::kDone;
    const uint32_t first = m_samples.AddEmpty(samples.GetCount());
    if (first != m_samples.kNone) std::copy(samples.begin(), samples.end(), m_samples.begin() + first);
    m_isSoundOver = progress == Progress::kOver;
    return progress;
}

}  // namespace Corvane::EngineCore
