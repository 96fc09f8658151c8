#include "EngineCore/LowLevel/Sound/SNDMusic.h"

#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"
#include "EngineCore/LowLevel/Sound/SNDDevice.h"
#include "EngineCore/LowLevel/Sound/SNDOggSource.h"

namespace Corvane::EngineCore {

Ref<SNDMusic> SNDMusic::Create() {
    return TakeNew(new SNDMusic, "music");
}

SNDMusic::~SNDMusic() {
    if (SNDDevice* device = SNDDevice::GetInstance()) device->StopChannelsOf(this);
}

std::unique_ptr<SNDSource> SNDMusic::CreateSource() const {
    if (m_file) return SNDOggSource::Create(m_file);
    return m_samples ? SNDSamples::CreateSource(m_samples) : nullptr;
}

bool SNDMusic::Load() {
    File file;
    if (SNDDevice* device = SNDDevice::GetInstance()) device->FinishRecording(GetName());
    if (!OpenForLoad(file, true)) return false;
    // Without a sound card it stays silent.
    if (!SNDDevice::IsAvailable()) return true;
    const auto content = std::make_shared<Buffer>();
    content->Swap(file.GetStream());
    // Whoever plays it again wants the new one.
    SNDDevice::GetInstance()->StopChannelsOf(this);
    m_samples = nullptr;
    m_file = SNDOggSource::Create(content) ? content : nullptr;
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
