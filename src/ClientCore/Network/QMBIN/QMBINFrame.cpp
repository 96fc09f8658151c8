#include "ClientCore/Network/QMBIN/QMBINFrame.h"

#include <cstring>

#include "EngineCore/HighLevel/Game/MessageManager.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

namespace {

/// As it travels.
struct [[gnu::packed]] Head {
    char magic[4];
    uint8_t kind;
    uint32_t size;
    uint32_t sender;
    uint32_t target;
};
static_assert(sizeof(Head) == QMBINFrame::kHeadSize);

constexpr char kPlayerMagic[] = "SMN3", kEditorMagic[] = "SMS3";

bool HasMagic(const Head& head, const char* magic) {
    return std::memcmp(head.magic, magic, sizeof(head.magic)) == 0;
}

}  // namespace

QMBINFrame::Result QMBINFrame::Read(std::span<const uint8_t> bytes) {
    if (bytes.size() < kHeadSize) return kIncomplete;
    Head head;
    std::memcpy(&head, bytes.data(), sizeof(head));
    if (!HasMagic(head, kPlayerMagic) && !HasMagic(head, kEditorMagic)) return kForeign;
    kind = Kind(head.kind);
    sender = head.sender;
    target = head.target;
    // The size is known before the payload is there: nobody waits for one that can't be.
    if (head.size > (IsMessage() ? kMaxMessageSize : kMaxSize)) return kBroken;
    if (bytes.size() - kHeadSize < head.size) return kIncomplete;
    payload = bytes.subspan(kHeadSize, head.size);
    return kComplete;
}

void QMBINFrame::AppendTo(std::vector<uint8_t>& bytes) const {
    Head head = {{}, kind, uint32_t(payload.size()), sender, target};
    std::memcpy(head.magic, s_isEditor ? kEditorMagic : kPlayerMagic, sizeof(head.magic));
    const uint8_t* const data = reinterpret_cast<const uint8_t*>(&head);
    bytes.insert(bytes.end(), data, data + sizeof(head));
    bytes.insert(bytes.end(), payload.begin(), payload.end());
}

uint32_t QMBINFrame::GetNumber(size_t offset) const {
    uint32_t number = 0;
    if (payload.size() >= offset + sizeof(number))
        std::memcpy(&number, payload.data() + offset, sizeof(number));
    return number;
}

bool QMBINFrame::HasRecord() const {
    if (!IsMessage() || payload.size() < kRecordTarget + sizeof(uint32_t)) return false;
    uint16_t size;
    std::memcpy(&size, payload.data(), sizeof(size));
    // One for many is made a user's event by whoever gets it, and may be one already.
    const bool isEvent = payload[kRecordKind] == MessageManager::kUserEvent ||
                         (kind != kUserMessage && payload[kRecordKind] == MessageManager::kSceneUsersEvent);
    return size + sizeof(size) == payload.size() && isEvent;
}

}  // namespace Corvane::ClientCore
