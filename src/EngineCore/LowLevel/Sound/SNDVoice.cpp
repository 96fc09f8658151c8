#include "EngineCore/LowLevel/Sound/SNDVoice.h"

namespace Corvane::EngineCore {

namespace {

class VoiceSource : public SNDSource {
public:
    explicit VoiceSource(std::shared_ptr<SNDVoiceQueue> queue) : m_queue(std::move(queue)) {}

    uint32_t Read(int16_t* samples, uint32_t count) override { return m_queue->Read(samples, count); }
    float GetProgress() override { return 0; }

private:
    const std::shared_ptr<SNDVoiceQueue> m_queue;
};

}  // namespace

void SNDVoice::Play(std::span<const uint8_t> message, uint32_t frequency) {
    if (!SNDDevice::IsAvailable() || frequency == 0) return;
    const SNDVoiceCodec::Samples samples = SNDVoiceCodec::Decode(message);
    if (m_channel && m_channel->IsPlaying()) {
        // A speaker who changes the rate is heard again when all before it has been.
        if (frequency != m_queue->GetFrequency() || m_queue->Add(samples)) return;
    }
    if (SNDVoiceQueue::IsSilent(samples)) return;

    // A paused game has no frames, but others go on talking.
    SNDDevice::GetInstance()->Update();
    m_queue = std::make_shared<SNDVoiceQueue>(frequency, samples);
    m_channel = SNDDevice::GetInstance()->PlaySource(std::make_unique<VoiceSource>(m_queue), 1, m_placement);
}

void SNDVoice::SetPlacement(const SNDChannel::Placement& placement) {
    m_placement = placement;
    if (m_channel) m_channel->placement = placement;
}

}  // namespace Corvane::EngineCore
