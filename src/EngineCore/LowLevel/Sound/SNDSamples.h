#pragma once

#include <memory>

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/Buffer.h"
#include "EngineCore/LowLevel/Sound/SNDSource.h"

namespace Corvane::EngineCore {

/// A sound that is decoded as a whole. Channels that play it share it.
class SNDSamples : public Allocated<Memory::kSounds> {
public:
    /// Takes WAV, Ogg Vorbis and what else the mixer knows; null, with a warning, for other files and while
    /// there is no sound device.
    static std::shared_ptr<const SNDSamples> Decode(const Buffer& file);
    static std::unique_ptr<SNDSource> CreateSource(std::shared_ptr<const SNDSamples> samples);

private:
    Array<int16_t, Memory::kSounds> m_samples;
};

}  // namespace Corvane::EngineCore
