#pragma once

#include <memory>

#include "EngineCore/LowLevel/Core/Buffer.h"
#include "EngineCore/LowLevel/Resource/Resource.h"
#include "EngineCore/LowLevel/Sound/SNDSource.h"

namespace Corvane::EngineCore {

/// A music. Its file is an Ogg Vorbis, MP3, FLAC or WAV file as it stands, which is decoded while it plays.
class SNDMusic final : public Allocated<Memory::kSounds>, public Resource {
public:
    static Ref<SNDMusic> Create();

    /// Null before it is loaded.
    std::unique_ptr<SNDSource> CreateSource() const;
    /// In seconds.
    float GetLength() const { return m_length; }

    uint32_t ComputeSystemMemoryUsed() const override { return m_file ? m_file->GetSize() : 0; }
    /// False while there is no sound device.
    bool Load() override;
    /// The file stands as its author made it.
    bool Save() override;

private:
    SNDMusic() : Resource(kMusic) {}
    ~SNDMusic() override;

    /// Channels that play it share it.
    std::shared_ptr<const Buffer> m_file;
    float m_length = 0;
};

}  // namespace Corvane::EngineCore
