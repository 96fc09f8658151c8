#include "EngineCore/LowLevel/Sound/SNDSound.h"

#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"
#include "EngineCore/LowLevel/Sound/SNDDevice.h"

namespace Corvane::EngineCore {

Ref<SNDSound> SNDSound::Create() {
    return TakeNew(new SNDSound, "sound");
}

SNDSound::~SNDSound() {
    if (SNDDevice* device = SNDDevice::GetInstance()) device->StopChannelsOf(this);
}

std::unique_ptr<SNDSource> SNDSound::CreateSource() const {
    return m_samples ? SNDSamples::CreateSource(m_samples) : nullptr;
}

bool SNDSound::Load() {
    File file;
    if (!OpenForLoad(file, true)) return false;
    // Without a sound card it stays silent.
    if (!SNDDevice::IsAvailable()) return true;
    // A longer one is a music: that is decoded while it plays.
    constexpr uint32_t kBigSize = 102400;
    if (file.GetSize() > kBigSize) {
        Log::WarningF(Log::kLoadSave, "Loading a big sound file : '%s' (%d bytes)", GetName().GetText(),
                      int(file.GetSize()));
    }
    m_samples = SNDSamples::Decode(file.GetStream());
    if (ResourceFactory* factory = GetFactory(); factory && m_samples) factory->AddPendingResource(this);
    SetFlag(kModified, false);
    return m_samples != nullptr;
}

bool SNDSound::Save() {
    SetFlag(kModified, false);
    return true;
}

}  // namespace Corvane::EngineCore
