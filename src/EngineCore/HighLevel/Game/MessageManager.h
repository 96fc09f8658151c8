#pragma once

#include <functional>
#include <initializer_list>

#include "EngineCore/HighLevel/AI/AIVariable.h"
#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/CommandBuffer.h"

namespace Corvane::EngineCore {

class AIController;
class AIInstance;
class AIModel;
class Game;
class Object;

/// A game's bus for AI messages. Senders push arguments, then send; the flush in the game frame delivers.
///
/// A record, which also travels between the players of a session: u16 size of what follows; u8 kind; the
/// target, a user's or scene's u32 identifier, or for objects the scene's and the object's; the AI model's
/// name; u8 argument count; the arguments, each a tag byte and its value: 1 and a byte for a boolean, 8 and a
/// float for a number, 9 and a text, 10 and two u32 for an object, its scene's identifier and its own. A text
/// is a u32 length that counts its terminating zero, the characters and the zero.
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
    /// Each bounce may be a call within a call; more than this many wait for the next frame.
    static constexpr uint32_t kMostBounces = 64;

    /// Sees each record before it is delivered; true consumes it.
    using FlushCallback = std::function<bool(const uint8_t* record, uint32_t size)>;

    explicit MessageManager(Game* game) : m_game(game) {}

    /// The first argument names the handler, state or variable.
    void PushMessageArgument(const char* text);
    void PushMessageArgument(float number);
    void PushMessageArgument(bool value);
    /// An object may be null.
    void PushMessageArgument(const Object* object);
    void PushMessageArgument(const Array<float>& numbers) {
        for (const float number : numbers) PushMessageArgument(number);
    }

    /// Queues the arguments pushed so far for this frame's flush. The target is an `Object`, a `GamePlayer`
    /// or a `Scene`, as the kind says. False for a message that is too large, or without a target.
    bool SendAIMessage(const void* target, const char* aiModelName, AIMessageType kind);
    /// Sends an event of the engine's own to an instance whose model handles it.
    template <typename... Arguments>
    void SendBuiltInEvent(const AIInstance& instance, const char* name, const Arguments&... arguments) {
        if (!BeginBuiltInEvent(instance, name)) return;
        (PushMessageArgument(arguments), ...);
        SendAIMessageTo(instance);
    }
    /// The same as `SendAIMessage` for an event of whoever has the identifier in the session: a user, or a
    /// server.
    bool SendAIMessage(uint32_t userID, const char* aiModelName);
    /// The same after a delay in seconds.
    bool PostAIMessage(const void* target, const char* aiModelName, AIMessageType kind, float delay);
    /// Appends a run of whole records that came from elsewhere.
    bool SendAIMessageBuffer(const CommandBuffer* records);

    /// Lets time pass for delayed messages; those that are due join the next flush.
    void UpdateDelayedMessages(float seconds);
    /// Delivers what waits, and what the handlers send meanwhile: a message that was sent for another one has
    /// bounced once. Those that bounced more often than the game's option allows wait for the next flush.
    void FlushAIMessages();
    void SetFlushCallback(FlushCallback callback) { m_flushCallback = std::move(callback); }
    /// Shows what waits for the next flush ahead of it. What is consumed is gone; the rest is delivered then.
    void PassOn(const FlushCallback& callback);
    /// Reads an argument of a record. False for one that no player writes.
    bool ReadArgument(CommandBuffer& records, AIVariable& argument) const;

    /// What waits for a user follows when somebody else gets the old identifier.
    void ChangeUserID(uint32_t oldID, uint32_t newID);
    /// When the scene begins anew, its objects have the same identifiers, but must not hear what was posted
    /// to the old ones.
    void ForgetObjectsOf(uint32_t sceneID);
    void RemoveAllMessages();

private:
    struct DelayedMessage {
        double time;  ///< when it is due
        CommandBuffer record;
    };

    bool BeginBuiltInEvent(const AIInstance& instance, const char* name);
    bool SendAIMessageTo(const AIInstance& instance);
    /// Begins one more argument; false when there are enough.
    bool BeginArgument(uint8_t tag);
    /// The arguments pushed so far as a record, or null when they can't be sent.
    const CommandBuffer* BuildMessage(const void* target, const char* aiModelName, AIMessageType kind);
    const CommandBuffer* BuildMessageTo(std::initializer_list<uint32_t> targetIDs, const char* aiModelName,
                                        AIMessageType kind);

    void DeliverQueue(uint32_t bounces);
    void DeliverMessage(CommandBuffer& records, uint32_t end);
    void WarnOfMissingMember(const AIModel& model, uint8_t kind, const char* name) const;
    AIInstance* FindInstance(const AIController* controller, const char* model) const;
    /// Reads the target and the model's name; null when there is nobody to hear.
    AIInstance* ReadTarget(uint8_t kind, CommandBuffer& records) const;
    Object* FindObject(uint32_t sceneID, uint32_t objectID) const;

    Game* m_game;
    FlushCallback m_flushCallback;
    CommandBuffer m_arguments;
    uint32_t m_argumentCount = 0;
    CommandBuffer m_message;
    CommandBuffer m_queue;
    /// Waits for the next flush.
    CommandBuffer m_later;
    double m_time = 0;
    /// The next one first.
    Array<DelayedMessage, Memory::kMessages> m_delayed;
    bool m_isFlushing = false;
    uint32_t m_bounces = 0;
};

}  // namespace Corvane::EngineCore
