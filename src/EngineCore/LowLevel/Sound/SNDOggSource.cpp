#include "EngineCore/LowLevel/Sound/SNDOggSource.h"

namespace Corvane::EngineCore {

std::unique_ptr<SNDSource> SNDOggSource::Create(std::shared_ptr<const Buffer> file) {
    std::unique_ptr<SNDOggSource> source(new SNDOggSource);
    if (!source || !source->m_reader.Open(file->GetData(), file->GetSize())) return nullptr;
    source->m_file = std::move(file);
    const OGGMemoryFile& reader = source->m_reader;
    if (!source->SetFormat(AUDIO_S16SYS, reader.GetChannelCount(), reader.GetFrequency())) return nullptr;
    return source;
}

bool SNDOggSource::Decode() {
    char data[4096];
    uint32_t size = m_reader.Read(data, sizeof(data));
    if (size == 0 && isLooping && m_reader.Rewind()) size = m_reader.Read(data, sizeof(data));
    return size > 0 && Put(data, size);
}

}  // namespace Corvane::EngineCore
