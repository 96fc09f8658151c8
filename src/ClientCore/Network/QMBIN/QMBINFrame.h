#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace Corvane::ClientCore {

/// What travels between the players of a session.
///
/// A head of 17 bytes, then the payload: the text "SMN3", or "SMS3" from an editor; u8 kind; u32 size of the
/// payload; u32 sender, a user; u32 target. All numbers are little-endian.
struct QMBINFrame {
    enum Kind : uint8_t {
        // One record of the game's message bus.
        kUserMessage = 'M',     ///< the target is a user
        kSceneMessage = 'B',    ///< the target is a scene until a host puts in the user who gets the frame
        kSessionMessage = 'C',  ///< alike, for everybody
        /// u32 size of the samples, u32 format (frequency, and from bit 16 on the count of channels),
        /// samples.
        kVoice = 'N',
        /// The target is a `Command`, and the sender the user whom it is about.
        kSystem = 'S',
    };
    enum Command : uint32_t {
        kJoin = 1,           ///< u32 game key, the session's name as a text
        kLeave = 2,          ///< nothing
        kConnect = 4,        ///< from a client u32 game key, from a host its sessions and the client's user
        kScene = 16,         ///< u32 scene in which the user is
        kNoScene = 32,       ///< nothing
        kVoiceTargets = 64,  ///< u32 0, u32 count, u32 users who hear the sender
        kPing = 256,         ///< nothing
        kPong = 512,         ///< nothing
        kDisconnect = 1024,  ///< nothing; from a host that has no place for the client any more
        /// u64 secret that a host gives a user. Ahead of `kConnect`, it tells who comes from a new address.
        kKey = 2048,
    };
    enum Result { kComplete, kIncomplete, kForeign, kBroken };

    static constexpr uint32_t kHeadSize = 17;
    /// The u16 size of a record doesn't count itself.
    static constexpr uint32_t kMaxMessageSize = UINT16_MAX + sizeof(uint16_t);
    /// Where a record names its kind, and its target behind that.
    static constexpr size_t kRecordKind = sizeof(uint16_t), kRecordTarget = kRecordKind + 1;
    /// Of voices and system messages: several seconds of good sound.
    static constexpr uint32_t kMaxSize = 1 << 20;

    Kind kind = kSystem;
    uint32_t sender = 0;
    uint32_t target = 0;
    /// The frame doesn't own it.
    std::span<const uint8_t> payload;

    /// An editor's frames are marked as such. Both are read.
    static void SetEditor(bool isEditor) { s_isEditor = isEditor; }

    /// Reads the frame with which the bytes begin, unless they are foreign. A broken one tells nothing of
    /// what follows.
    Result Read(std::span<const uint8_t> bytes);
    void AppendTo(std::vector<uint8_t>& bytes) const;
    uint32_t GetSize() const { return kHeadSize + uint32_t(payload.size()); }

    /// A u32 of the payload; 0 where it has none.
    uint32_t GetNumber(size_t offset) const;
    uint64_t GetKey() const { return GetNumber(0) | uint64_t(GetNumber(sizeof(uint32_t))) << 32; }
    bool IsMessage() const {
        return kind == kUserMessage || kind == kSceneMessage || kind == kSessionMessage;
    }
    /// Whether a message's payload is one event for users, as the message bus takes it.
    bool HasRecord() const;

private:
    static inline bool s_isEditor = false;
};

}  // namespace Corvane::ClientCore
