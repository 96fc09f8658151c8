#include "EngineCore/LowLevel/Sound/SNDMusic.h"

#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Sound/SNDDevice.h"
#include "EngineCore/LowLevel/Sound/SNDFileSource.h"
#include "EngineCore/LowLevel/Sound/SNDOggSource.h"

namespace Corvane::EngineCore {

Ref<SNDMusic> SNDMusic::Create() {
    return TakeNew(new SNDMusic, "music");
}

SNDMusic::~SNDMusic() {
    if (SNDDevice* device = SNDDevice::GetInstance()) device->StopChannelsOf(this);
}

std::unique_ptr<SNDSource> SNDMusic::CreateSource() const {
    if (!m_file) return nullptr;
    // Vorbis has a decoder of its own, as libsndfile crashes on damaged code books.
    const bool isOgg = OGGMemoryFile::IsOgg(m_file->GetData(), m_file->GetSize());
    return isOgg ? SNDOggSource::Create(m_file) : SNDFileSource::Create(m_file);
}

bool SNDMusic::Load() {
    File file;
    if (SNDDevice* device = SNDDevice::GetInstance()) device->FinishRecording(GetName());
    if (!OpenForLoad(file, true)) return false;
    // Without a sound card it stays silent.
    if (!SNDDevice::IsAvailable()) return true;
    // Whoever plays it again wants the new one.
    SNDDevice::GetInstance()->StopChannelsOf(this);
    const auto content = std::make_shared<Buffer>();
    content->Swap(file.GetStream());
    m_file = content;
    const std::unique_ptr<SNDSource> source = CreateSource();
    if (!source) {
        Log::WarningF(Log::kSound, "Cannot decode the music '%s'", GetName().GetText());
        m_file = nullptr;
    }
    m_length = source ? source->GetLength() : 0;
    SetFlag(kModified, false);
    return source != nullptr;
}

bool SNDMusic::Save() {
    SetFlag(kModified, false);
    return true;
}

}  // namespace Corvane::EngineCore
