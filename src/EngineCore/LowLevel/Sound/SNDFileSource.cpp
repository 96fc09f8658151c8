#include "EngineCore/LowLevel/Sound/SNDFileSource.h"

namespace Corvane::EngineCore {

std::unique_ptr<SNDSource> SNDFileSource::Create(std::shared_ptr<const Buffer> file) {
    std::unique_ptr<SNDFileSource> source(new SNDFileSource);
    if (!source) return nullptr;
    source->m_file = std::move(file);
    if (!source->Open()) return nullptr;
    return source;
}

bool SNDFileSource::Open() {
    SF_VIRTUAL_IO calls = {
        [](void* bytes) { return sf_count_t(SDL_RWsize(static_cast<SDL_RWops*>(bytes))); },
        [](sf_count_t offset, int origin, void* bytes) {
            return sf_count_t(SDL_RWseek(static_cast<SDL_RWops*>(bytes), offset, origin));
        },
        [](void* data, sf_count_t size, void* bytes) {
            return sf_count_t(SDL_RWread(static_cast<SDL_RWops*>(bytes), data, 1, size_t(size)));
        },
        nullptr,
        [](void* bytes) { return sf_count_t(SDL_RWtell(static_cast<SDL_RWops*>(bytes))); },
    };
    m_bytes = SDL_RWFromConstMem(m_file->GetData(), int(m_file->GetSize()));
    m_reader = m_bytes ? sf_open_virtual(&calls, SFM_READ, &m_format, m_bytes) : nullptr;
    if (!m_reader || m_format.frames <= 0) return false;
    // Whoever wrote the file while it was recorded couldn't say it.
    m_length = m_format.frames == SF_COUNT_MAX ? 0 : m_format.frames;
    return SetFormat(AUDIO_F32SYS, uint32_t(m_format.channels), uint32_t(m_format.samplerate));
}

SNDFileSource::~SNDFileSource() {
    if (m_reader) sf_close(m_reader);
    if (m_bytes) SDL_RWclose(m_bytes);
}

bool SNDFileSource::Decode() {
    float samples[4096];
    const int channelCount = m_format.channels;
    const auto room = sf_count_t(std::size(samples)) / channelCount;
    sf_count_t count = sf_readf_float(m_reader, samples, room);
    if (count == 0 && isLooping && Seek(0)) count = sf_readf_float(m_reader, samples, room);
    m_position += count;
    return count > 0 && Put(samples, uint32_t(count * channelCount) * uint32_t(sizeof(float)));
}

bool SNDFileSource::SetProgress(float progress) {
    Clear();
    Seek(sf_count_t(double(progress) * double(m_length)));
    return true;
}

bool SNDFileSource::Seek(sf_count_t position) {
    if (sf_seek(m_reader, position, SEEK_SET) < 0) return false;
    m_position = position;
    return true;
}

}  // namespace Corvane::EngineCore
