#include "EngineCore/LowLevel/Sound/SNDMusic.h"

#include <SDL_audio.h>

#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"
#include "EngineCore/LowLevel/Sound/OGGMemoryFile.h"
#include "EngineCore/LowLevel/Sound/SNDDevice.h"

namespace Corvane::EngineCore {

namespace {

/// Decodes as it goes, and turns what it gets into what the mixer works with.
class OggSource final : public SNDSource {
public:
    /// Null when this is no Ogg Vorbis file.
    static std::unique_ptr<SNDSource> Create(std::shared_ptr<const Buffer> file) {
        std::unique_ptr<OggSource> source(new OggSource);
        if (!source || !source->m_reader.Open(file->GetData(), file->GetSize())) return nullptr;
        const OGGMemoryFile& reader = source->m_reader;
        source->m_file = std::move(file);
        source->m_converter.reset(SDL_NewAudioStream(AUDIO_S16SYS, uint8_t(reader.GetChannelCount()),
                                                     int(reader.GetFrequency()), AUDIO_S16SYS, 1,
                                                     kFrequency));
        if (!source->m_converter) return nullptr;
        return source;
    }

    uint32_t Read(int16_t* samples, uint32_t count) override {
        const int size = int(count * sizeof(int16_t));
        while (SDL_AudioStreamAvailable(m_converter.get()) < size && Decode()) {
        }
        return uint32_t(std::max(0, SDL_AudioStreamGet(m_converter.get(), samples, size))) / sizeof(int16_t);
    }
    float GetProgress() override { return m_reader.GetProgress(); }

private:
    struct Free {
        void operator()(SDL_AudioStream* converter) const { SDL_FreeAudioStream(converter); }
    };

    /// False at the end.
    bool Decode() {
        char data[4096];
        uint32_t size = m_reader.Read(data, sizeof(data));
        if (size == 0 && isLooping && m_reader.Rewind()) size = m_reader.Read(data, sizeof(data));
        if (size > 0) return SDL_AudioStreamPut(m_converter.get(), data, int(size)) == 0;
        SDL_AudioStreamFlush(m_converter.get());
        return false;
    }

    std::shared_ptr<const Buffer> m_file;
    OGGMemoryFile m_reader;
    std::unique_ptr<SDL_AudioStream, Free> m_converter;
};

}  // namespace

bool SNDMusic::Create(SNDMusic** out) {
    *out = new SNDMusic;
    if (!*out) Log::Error(Log::kGeneral, "Not enougth memory to allocate music");
    return *out != nullptr;
}

SNDMusic::~SNDMusic() {
    if (SNDDevice* device = SNDDevice::GetInstance()) device->StopChannelsOf(this);
}

std::unique_ptr<SNDSource> SNDMusic::CreateSource() const {
    if (m_file) return OggSource::Create(m_file);
    return m_samples ? SNDSamples::CreateSource(m_samples) : nullptr;
}

bool SNDMusic::Load() {
    File file;
    if (!SNDDevice::IsAvailable() || !OpenForLoad(file, true)) return false;
    const auto content = std::make_shared<Buffer>();
    content->Swap(file.GetStream());
    m_samples = nullptr;
    m_file = OggSource::Create(content) ? content : nullptr;
    if (!m_file) m_samples = SNDSamples::Decode(*content);
    SetFlag(kModified, false);
    if (ResourceFactory* factory = GetFactory(); factory && m_samples) factory->AddPendingResource(this);
    return m_file || m_samples;
}

bool SNDMusic::Save() {
    SetFlag(kModified, false);
    return true;
}

}  // namespace Corvane::EngineCore
