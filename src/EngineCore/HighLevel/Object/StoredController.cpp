#include "EngineCore/HighLevel/Object/StoredController.h"

#include <algorithm>
#include <functional>

namespace Corvane::EngineCore {

bool StoredController::Load(File& file, uint8_t version) {
    if (!m_section.Load(file)) return false;
    Upgrade(m_section.GetContent(), version);
    return true;
}

bool StoredController::Copy(const ObjectController& source) {
    m_section = static_cast<const StoredController&>(source).m_section;
    return true;
}

void StoredDYNController::Upgrade(Buffer& content, uint8_t version) const {
    if (version > 30) return;
    // Nothing of the oldest records counts: the controller is as new, without a body.
    constexpr uint8_t kNoBody = 0;
    constexpr float kSizeAndOffsets[] = {1, 1, 1, 0, 0, 0, 0, 0, 0};
    constexpr uint16_t kFlags = 0x28;  // it may turn, and has a weight
    constexpr float kMassAndSurface[] = {75, 1, 1e-5f, 0, 0};
    constexpr float kDampings[] = {0.01f, 0.01f, 0.01f, 0.01f, 0.01f, 0.01f};
    constexpr float kLimits[] = {9999, 0.01f, 0.01f, 0.1f, -9999, -9999, -9999, 9999, 9999, 9999};
    content.Empty(false);
    content.AddData(sizeof(kNoBody), &kNoBody);
    content.AddData(sizeof(kSizeAndOffsets), kSizeAndOffsets);
    content.AddData(sizeof(kFlags), &kFlags);
    content.AddData(sizeof(kMassAndSurface), kMassAndSurface);
    content.AddData(sizeof(kDampings), kDampings);
    content.AddData(sizeof(kLimits), kLimits);
}

bool StoredBankController::IsUseful() const {
    const uint8_t* content = GetContent().GetData();
    constexpr uint32_t kLengthSize = 4;
    return GetContent().GetSize() > kLengthSize &&
           std::any_of(content, content + kLengthSize, std::identity());
}

void StoredAnimController::Upgrade(Buffer& content, uint8_t version) const {
    constexpr uint32_t kNoChannelName = 0;
    constexpr struct {
        uint32_t options = 0;
        float minInterval = 0, maxInterval = 0.1f, nearSize = 0, farSize = 0;
    } kEvaluation;
    if (version < 30) content.AddData(sizeof(kNoChannelName), &kNoChannelName);
    if (version < 37) content.AddData(sizeof(kEvaluation), &kEvaluation);
    // The scales of joints were not animated yet.
    constexpr uint8_t kWithoutJointScales = 0x02;
    if (version <= 40 && content.GetSize() >= sizeof(kEvaluation))
        content.GetData()[content.GetSize() - sizeof(kEvaluation)] |= kWithoutJointScales;
}

void StoredSoundController::Upgrade(Buffer& content, uint8_t version) const {
    constexpr struct {
        uint32_t flags = 0;
        float referenceDistance = 1, rolloffFactor = 1;
    } kAttenuation;
    if (version <= 41) content.AddData(sizeof(kAttenuation), &kAttenuation);
}

}  // namespace Corvane::EngineCore
