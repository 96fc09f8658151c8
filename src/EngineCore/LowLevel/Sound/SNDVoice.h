#pragma once

#include "EngineCore/LowLevel/Sound/SNDDevice.h"
#include "EngineCore/LowLevel/Sound/SNDVoiceQueue.h"

namespace Corvane::EngineCore {

/// Another player's voice.
class SNDVoice {
public:
    /// Has a message heard after those before it.
    void Play(std::span<const uint8_t> message, uint32_t frequency);
    /// Where the speaker is from now on.
    void SetPlacement(const SNDChannel::Placement& placement);

private:
    std::shared_ptr<SNDVoiceQueue> m_queue;
    SNDDevice::Channel m_channel;
    SNDChannel::Placement m_placement;
};

}  // namespace Corvane::EngineCore
