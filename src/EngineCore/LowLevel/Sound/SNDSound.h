#pragma once

#include "EngineCore/LowLevel/Resource/Resource.h"
#include "EngineCore/LowLevel/Sound/SNDSamples.h"

namespace Corvane::EngineCore {

/// A short sound. Its file is a WAV or Ogg Vorbis file as it stands.
class SNDSound final : public Allocated<Memory::kSounds>, public Resource {
public:
    static Ref<SNDSound> Create();

    /// Null before it is loaded.
    std::unique_ptr<SNDSource> CreateSource() const;
    /// In seconds; 0 until it is decoded.
    float GetLength() const { return m_samples ? m_samples->GetLength() : 0; }

    /// False while there is no sound device. The sound can play at once, but is heard when it is decoded.
    bool Load() override;
    bool FinishLoading() override { return !m_samples || m_samples->IsDecoded(); }
    /// The file stands as its author made it.
    bool Save() override;

private:
    SNDSound() : Resource(kSound) {}
    ~SNDSound() override;

    std::shared_ptr<const SNDSamples> m_samples;
};

}  // namespace Corvane::EngineCore
