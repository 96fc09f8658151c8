#pragma once

#include "EngineCore/LowLevel/Core/Buffer.h"
#include "EngineCore/LowLevel/Sound/OGGMemoryFile.h"
#include "EngineCore/LowLevel/Sound/SNDConvertedSource.h"

namespace Corvane::EngineCore {

/// Decodes an Ogg Vorbis file while it plays.
class SNDOggSource final : public SNDConvertedSource {
public:
    /// Null when this is no Ogg Vorbis file.
    static std::unique_ptr<SNDSource> Create(std::shared_ptr<const Buffer> file);

    float GetProgress() override { return m_reader.GetProgress(); }
    bool SetProgress(float progress) override {
        Clear();
        m_reader.SetProgress(progress);
        return true;
    }
    float GetLength() override { return m_reader.GetLengthInSeconds(); }

private:
    bool Decode() override;

    std::shared_ptr<const Buffer> m_file;
    OGGMemoryFile m_reader;
};

}  // namespace Corvane::EngineCore
