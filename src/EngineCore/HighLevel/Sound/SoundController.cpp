#include "EngineCore/HighLevel/Sound/SoundController.h"

#include "EngineCore/HighLevel/Object/Object.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

namespace Corvane::EngineCore {

void SoundController::PlaySound(uint32_t sound, float volume, bool loop, float priority) {
    // A script may have moved the object in this frame.
    UpdatePlacement();
    SoundPlayer::PlaySound(sound, volume, loop, priority);
}

void SoundController::EnableDistanceAttenuation(bool enabled) {
    m_flags = enabled ? m_flags | kDistanceAttenuation : m_flags & ~kDistanceAttenuation;
    UpdatePlacement();
}

void SoundController::SetAttenuationReferenceDistance(float distance) {
    m_referenceDistance = distance;
    UpdatePlacement();
}

void SoundController::SetAttenuationRolloffFactor(float factor) {
    m_rolloffFactor = factor;
    UpdatePlacement();
}

void SoundController::UpdatePlacement() {
    SNDChannel::Placement placement;
    if (IsDistanceAttenuationEnabled()) {
        const Vector3 position = GetObject()->GetTransform().ComputeGlobalTranslation();
        placement = {position, m_rolloffFactor, m_referenceDistance};
    }
    SetPlacement(placement);
}

bool SoundController::Load(File& file, uint8_t version) {
    SetSoundBank(nullptr);
    if (!file.BeginReadSection()) return false;
    String bankName;
    file >> bankName;
    if (version > 41) file >> m_flags >> m_referenceDistance >> m_rolloffFactor;
    file.EndReadSection();
    if (bankName.IsEmpty()) return true;
    SetSoundBank(Resource::GetFactory()->GetReferenced<SoundBank>(Resource::kSoundBank, bankName));
    return true;
}

bool SoundController::Save(File& file) const {
    if (!file.BeginWriteSection()) return false;
    file << (GetSoundBank() ? GetSoundBank()->GetNameForSave() : String());
    file << m_flags << m_referenceDistance << m_rolloffFactor;
    file.EndWriteSection();
    return true;
}

bool SoundController::Copy(const ObjectController& source) {
    const auto& other = static_cast<const SoundController&>(source);
    SetSoundBank(other.GetSoundBank());
    m_flags = other.m_flags;
    m_referenceDistance = other.m_referenceDistance;
    m_rolloffFactor = other.m_rolloffFactor;
    return true;
}

bool SoundController::SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const {
    const SoundBank* bank = GetSoundBank();
    if (!bank) return false;
    const bool hasAdded = bank->AddReference(type, refs, onlyModified);
    return bank->SearchReferencedResources(type, refs, onlyModified) || hasAdded;
}

}  // namespace Corvane::EngineCore
