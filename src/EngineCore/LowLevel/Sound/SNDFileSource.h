#pragma once

#include <sndfile.h>

#include "EngineCore/LowLevel/Core/Buffer.h"
#include "EngineCore/LowLevel/Sound/SNDConvertedSource.h"

namespace Corvane::EngineCore {

/// Decodes whatever libsndfile knows, such as MP3, FLAC and WAV files, while it plays.
class SNDFileSource final : public SNDConvertedSource {
public:
    /// Null when this is no such file.
    static std::unique_ptr<SNDSource> Create(std::shared_ptr<const Buffer> file);
    ~SNDFileSource() override;

    float GetProgress() override { return m_length > 0 ? float(double(m_position) / double(m_length)) : 0; }
    bool SetProgress(float progress) override;
    float GetLength() override { return float(double(m_length) / m_format.samplerate); }

private:
    bool Open();
    bool Decode() override;
    /// Positions count samples of all channels at once.
    bool Seek(sf_count_t position);

    std::shared_ptr<const Buffer> m_file;
    SDL_RWops* m_bytes = nullptr;
    SNDFILE* m_reader = nullptr;
    SF_INFO m_format = {};
    /// 0 when nobody knows.
    sf_count_t m_length = 0;
    sf_count_t m_position = 0;
};

}  // namespace Corvane::EngineCore
