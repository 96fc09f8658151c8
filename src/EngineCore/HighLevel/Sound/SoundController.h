#pragma once

#include "EngineCore/HighLevel/Object/ObjectController.h"
#include "EngineCore/HighLevel/Sound/SoundPlayer.h"

namespace Corvane::EngineCore {

/// The sounds of an object. They may fade with its distance from the listener.
class SoundController final : public ObjectController, public SoundPlayer, public Allocated<Memory::kSounds> {
public:
    using ObjectController::ObjectController;

    void PlaySound(uint32_t sound, float volume, bool loop, float priority = SNDChannel::kMiddlePriority);

    bool IsDistanceAttenuationEnabled() const { return m_flags & kDistanceAttenuation; }
    void EnableDistanceAttenuation(bool enabled);
    /// Up to here the sounds have their full volume.
    float GetAttenuationReferenceDistance() const { return m_referenceDistance; }
    void SetAttenuationReferenceDistance(float distance);
    float GetAttenuationRolloffFactor() const { return m_rolloffFactor; }
    void SetAttenuationRolloffFactor(float factor);

    bool Load(File& file, uint8_t version) override;
    bool Save(File& file) const override;
    bool Copy(const ObjectController& source) override;
    bool IsUseful() const override { return GetSoundBank(); }
    bool SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const override;

    void OnObjectUpdate() override { UpdatePlacement(); }
    void Reinit() override { StopAllSounds(); }

private:
    /// The other bits are kept for whoever knows them.
    enum Flag : uint32_t { kDistanceAttenuation = 0x2 };

    void UpdatePlacement();

    uint32_t m_flags = 0;
    float m_referenceDistance = 1;
    float m_rolloffFactor = 1;
};

}  // namespace Corvane::EngineCore
