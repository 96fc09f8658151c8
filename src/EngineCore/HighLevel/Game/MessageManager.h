#pragma once

#include <functional>

#include "EngineCore/HighLevel/AI/AIVariable.h"
#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/CommandBuffer.h"

namespace Corvane::EngineCore {

class AIInstance;
class Game;
class GamePlayer;
class Object;

/// A game's bus for AI messages. Senders push arguments, then send; the flush in the game frame delivers.
///
/// A record: u16 size of what follows, u8 kind, the target (a user's or scene's u32 identifier; for objects the
/// scene's and the object's), the AI model's name, u8 argument count, the arguments, each a type byte and its value.
class MessageManager : public Allocated<Memory::kMessages> {
public:
    enum AIMessageType : uint8_t {
        kObjectEvent = 1,
        kObjectStateChange = 2,
        kObjectVariableSet = 4,
        kUserEvent = 17,
        kUserStateChange = 18,
        kUserVariableSet = 20,
        kSceneUsersEvent = 34,
    };
    static constexpr uint8_t kUserBit = 0x10;
    static constexpr uint32_t kMaxArguments = 255;

    /// Sees each record before it is delivered; true consumes it.
    using FlushCallback = std::function<bool(const uint8_t* record, uint32_t size)>;

    explicit MessageManager(Game* game) : m_game(game) {}

    void PushMessageArgument(const char* text);
    void PushMessageArgument(float number);
    void PushMessageArgument(bool value);
    /// An object may be null.
    void PushMessageArgument(const Object* object);

    /// Queues the arguments pushed so far for this frame's flush. The target is an `Object`, a `GamePlayer` or a `Scene`,
    /// as the kind says.
    bool SendAIMessage(const void* target, const char* aiModelName, AIMessageType kind);
    /// The same after a delay in seconds.
    bool PostAIMessage(const void* target, const char* aiModelName, AIMessageType kind, float delay);
    /// Appends a run of whole records that came from elsewhere.
    bool SendAIMessageBuffer(const CommandBuffer* records);

    /// Lets time pass for delayed messages; those that are due join the next flush.
    void UpdateDelayedMessages(float seconds);
    /// Delivers up to the limit for one frame; the rest waits for the next.
    void FlushAIMessages();
    void SetFlushCallback(FlushCallback callback) { m_flushCallback = std::move(callback); }

    /// Clears references to an object that is being destroyed from the messages that wait.
    void InvalidateObjectReferences(const Object* object);
    void RemoveAllMessages();

private:
    Game* m_game;
    FlushCallback m_flushCallback;
};

}  // namespace Corvane::EngineCore
