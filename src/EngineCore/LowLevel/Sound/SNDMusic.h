#pragma once

#include "EngineCore/LowLevel/Resource/Resource.h"
#include "EngineCore/LowLevel/Sound/SNDSamples.h"

namespace Corvane::EngineCore {

/// A music. Its file is an Ogg Vorbis file as it stands, which is decoded while it plays. What else the mixer
/// knows is decoded as a whole.
class SNDMusic final : public Allocated<Memory::kSounds>, public Resource {
public:
    static Ref<SNDMusic> Create();

    /// Null before it is loaded.
    std::unique_ptr<SNDSource> CreateSource() const;

    uint32_t ComputeSystemMemoryUsed() const override { return m_file ? m_file->GetSize() : 0; }
    /// False while there is no sound device.
    bool Load() override;
    bool FinishLoading() override { return !m_samples || m_samples->IsDecoded(); }
    /// The file stands as its author made it.
    bool Save() override;

private:
    SNDMusic() : Resource(kMusic) {}
    ~SNDMusic() override;

    // One of them. Channels that play it share it.
    std::shared_ptr<const Buffer> m_file;
    std::shared_ptr<const SNDSamples> m_samples;
};

}  // namespace Corvane::EngineCore
