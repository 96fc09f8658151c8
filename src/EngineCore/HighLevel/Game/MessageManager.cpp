#include "EngineCore/HighLevel/Game/MessageManager.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/HighLevel/Services/EngineServices.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

namespace {

enum ArgumentTag : uint8_t { kBooleanTag = 1, kNumberTag = 8, kTextTag = 9, kObjectTag = 10 };

constexpr uint32_t kSizeField = sizeof(uint16_t);

void WriteReference(CommandBuffer& records, const Object* object) {
    const auto reference = AIVariable::ObjectReference::To(object);
    records.Write_uint32(reference.sceneID);
    records.Write_uint32(reference.objectID);
}

/// Where the record at the read position ends; moves on to its content.
uint32_t ReadRecordEnd(CommandBuffer& records) {
    const uint32_t size = records.Read_uint16();
    return records.GetReadOffset() + size;
}

void SetVariable(AIInstance* instance, const AIVariable* arguments, uint8_t count) {
    AIVariable* variable = count == 2 ? instance->GetVariable(arguments[0].GetStringValue()) : nullptr;
    // A variable keeps the type that its model gives it.
    if (variable && variable->GetType() == arguments[1].GetType()) *variable = arguments[1];
}

}  // namespace

bool MessageManager::BeginArgument(uint8_t tag) {
    if (m_argumentCount == kMaxArguments) {
        Log::Warning(Log::kScripting, "Too many message arguments (max 255)");
        return false;
    }
    ++m_argumentCount;
    m_arguments.Write_uint8(tag);
    return true;
}

void MessageManager::PushMessageArgument(const char* text) {
    if (BeginArgument(kTextTag)) m_arguments.Write_string(text);
}

void MessageManager::PushMessageArgument(float number) {
    if (BeginArgument(kNumberTag)) m_arguments.Write_float(number);
}

void MessageManager::PushMessageArgument(bool value) {
    if (BeginArgument(kBooleanTag)) m_arguments.Write_uint8(value);
}

void MessageManager::PushMessageArgument(const Object* object) {
    if (BeginArgument(kObjectTag)) WriteReference(m_arguments, object);
}

const CommandBuffer* MessageManager::BuildMessage(const void* target, const char* aiModelName,
                                                  AIMessageType kind) {
    if (!target) return BuildMessageTo({}, aiModelName, kind);
    if (kind == kSceneUsersEvent)
        return BuildMessageTo({static_cast<const Scene*>(target)->GetID()}, aiModelName, kind);
    if (kind & kUserBit)
        return BuildMessageTo({static_cast<const GamePlayer*>(target)->GetID()}, aiModelName, kind);
    const auto reference = AIVariable::ObjectReference::To(static_cast<const Object*>(target));
    return BuildMessageTo({reference.sceneID, reference.objectID}, aiModelName, kind);
}

const CommandBuffer* MessageManager::BuildMessageTo(std::initializer_list<uint32_t> targetIDs,
                                                    const char* aiModelName, AIMessageType kind) {
    m_message.Empty(false);
    const uint32_t argumentCount = std::exchange(m_argumentCount, 0);
    if (targetIDs.size() > 0 && aiModelName) {
        m_message.Write_uint16(0);
        m_message.Write_uint8(kind);
        for (const uint32_t id : targetIDs) m_message.Write_uint32(id);
        m_message.Write_string(aiModelName);
        m_message.Write_uint8(argumentCount);
        m_message.AddData(m_arguments.GetSize(), m_arguments.GetData());
    }
    m_arguments.Empty(false);
    if (m_message.IsEmpty()) return nullptr;

    const uint32_t size = m_message.GetSize() - kSizeField;
    if (size > UINT16_MAX) {
        Log::WarningF(Log::kScripting, "Message to AI model \"%s\" is too large", aiModelName);
        return nullptr;
    }
    m_message.WriteDataAt(kSizeField, &size, 0);
    return &m_message;
}

bool MessageManager::SendAIMessage(const void* target, const char* aiModelName, AIMessageType kind) {
    const CommandBuffer* message = BuildMessage(target, aiModelName, kind);
    if (message) m_queue.AddData(message->GetSize(), message->GetData());
    return message != nullptr;
}

bool MessageManager::SendAIMessage(uint32_t userID, const char* aiModelName) {
    const CommandBuffer* message = BuildMessageTo({userID}, aiModelName, kUserEvent);
    if (message) m_queue.AddData(message->GetSize(), message->GetData());
    return message != nullptr;
}

bool MessageManager::BeginBuiltInEvent(const AIInstance& instance, const char* name) {
    const AIHandler* handler = instance.GetModel()->GetHandler(ConstString(name));
    if (!handler || !handler->TakesBuiltInEvents()) return false;
    PushMessageArgument(name);
    return true;
}

bool MessageManager::SendAIMessageTo(const AIInstance& instance) {
    const char* model = instance.GetModel()->GetLuaName().GetText();
    return instance.GetObject() ? SendAIMessage(instance.GetObject(), model, kObjectEvent)
                                : SendAIMessage(instance.GetUser(), model, kUserEvent);
}

bool MessageManager::PostAIMessage(const void* target, const char* aiModelName, AIMessageType kind,
                                   float delay) {
    const CommandBuffer* message = BuildMessage(target, aiModelName, kind);
    if (!message) return false;
    const double time = m_time + (delay > 0 ? delay : 0);
    // Behind those that are due at the same time.
    const DelayedMessage* next =
        std::upper_bound(m_delayed.begin(), m_delayed.end(), time,
                         [](double time, const DelayedMessage& other) { return time < other.time; });
    return m_delayed.InsertAt(uint32_t(next - m_delayed.begin()), {time, *message});
}

bool MessageManager::SendAIMessageBuffer(const CommandBuffer* records) {
    CommandBuffer run = *records;
    uint32_t end = 0;
    while (run.GetSize() - end >= kSizeField) {
        run.SetReadOffset(end);
        const uint32_t next = ReadRecordEnd(run);
        if (next > run.GetSize()) break;
        end = next;
    }
    m_queue.AddData(end, run.GetData());
    if (end == run.GetSize()) return true;
    Log::Warning(Log::kScripting, "Ignored an AI message that is cut off");
    return false;
}

void MessageManager::UpdateDelayedMessages(float seconds) {
    m_time += seconds;
    uint32_t due = 0;
    while (due < m_delayed.GetCount() && m_delayed[due].time <= m_time) {
        const CommandBuffer& record = m_delayed[due++].record;
        m_queue.AddData(record.GetSize(), record.GetData());
    }
    m_delayed.RemoveAt(0, due);
}

void MessageManager::FlushAIMessages() {
    const EngineServices::CurrentGame current(m_game);
    // A handler may flush, too: what it has sent has bounced once more.
    const bool isOutermost = !std::exchange(m_isFlushing, true);
    for (uint32_t bounces = isOutermost ? 0 : m_bounces + 1; !m_queue.IsEmpty(); ++bounces)
        DeliverQueue(bounces);
    if (!isOutermost) return;
    m_isFlushing = false;
    m_queue.Swap(m_later);
}

void MessageManager::PassOn(const FlushCallback& callback) {
    for (CommandBuffer* queue : {&m_queue, &m_later}) {
        CommandBuffer records;
        records.Swap(*queue);
        while (!records.IsAtEnd()) {
            const uint32_t start = records.GetReadOffset();
            const uint32_t end = ReadRecordEnd(records);
            const uint8_t* record = records.GetData() + start;
            if (!callback(record, end - start)) queue->AddData(end - start, record);
            records.SetReadOffset(end);
        }
    }
}

void MessageManager::DeliverQueue(uint32_t bounces) {
    if (bounces > std::min(m_game->GetOption(kOptionMaxEventBouncesPerFrame), kMostBounces)) {
        m_later.AddData(m_queue.GetSize(), m_queue.GetData());
        m_queue.Empty(false);
        return;
    }
    // What the handlers send meanwhile goes into a new queue.
    CommandBuffer records;
    records.Swap(m_queue);
    const uint32_t outerBounces = std::exchange(m_bounces, bounces);
    while (!records.IsAtEnd()) {
        const uint32_t start = records.GetReadOffset();
        const uint32_t end = ReadRecordEnd(records);
        const bool isConsumed = m_flushCallback && m_flushCallback(records.GetData() + start, end - start);
        if (!isConsumed) DeliverMessage(records, end);
        records.SetReadOffset(end);
        if (m_game->GetOption(kOptionPrioritizeEventBounces) && !m_queue.IsEmpty()) DeliverQueue(bounces + 1);
    }
    m_bounces = outerBounces;
    // The next queue takes over the storage.
    records.Empty(false);
    if (m_queue.IsEmpty()) m_queue.Swap(records);
}

void MessageManager::DeliverMessage(CommandBuffer& records, uint32_t end) {
    const uint8_t kind = records.Read_uint8();
    AIInstance* instance = ReadTarget(kind, records);
    if (!instance) return;

    const uint8_t count = records.Read_uint8();
    Array<AIVariable, Memory::kMessages> arguments;
    arguments.AddEmpty(count);
    const auto read = [&](AIVariable& argument) { return ReadArgument(records, argument); };
    const bool isIntact = count > 0 && std::all_of(arguments.begin(), arguments.end(), read);
    if (!isIntact || records.GetReadOffset() > end) {
        return Log::Warning(Log::kScripting, "Ignored a damaged AI message");
    }

    const char* name = arguments[0].GetStringValue().GetText();
    WarnOfMissingMember(*instance->GetModel(), kind, name);
    switch (kind) {
        case kObjectEvent:
        case kUserEvent:
        case kSceneUsersEvent:
            instance->CallHandler(name, count - 1, arguments.GetData() + 1);
            break;
        case kObjectStateChange:
        case kUserStateChange:
            instance->CallState(name);
            break;
        case kObjectVariableSet:
        case kUserVariableSet:
            SetVariable(instance, arguments.GetData(), count);
            break;
    }
}

/// What a script has mistyped would do nothing without a word. But a model need not handle every event.
void MessageManager::WarnOfMissingMember(const AIModel& model, uint8_t kind, const char* name) const {
    AIStack& stack = *m_game->GetAIStack();
    const bool isState = kind == kObjectStateChange || kind == kUserStateChange;
    const bool isEvent = kind == kObjectEvent || kind == kUserEvent;
    if (!isState && !(isEvent && stack.GivesHints())) return;
    const ConstString member(name);
    const bool isThere = isState ? model.GetStates().Contains(member)
                                 : model.GetHandler(member) || model.GetFunctions().Contains(member);
    if (isThere) return;
    stack.WarnOnce(String().Format("AI model '%s' has no %s '%s'", model.GetName().GetText(),
                                   isState ? "state" : "handler", name));
}

AIInstance* MessageManager::FindInstance(const AIController* controller, const char* model) const {
    AIInstance* instance = controller ? controller->GetAIInstance(ConstString(model)) : nullptr;
    AIStack& stack = *m_game->GetAIStack();
    if (!instance && stack.GivesHints())
        stack.WarnOnce(String().Format("An AI message went to somebody without the AI model '%s'", model));
    return instance;
}

AIInstance* MessageManager::ReadTarget(uint8_t kind, CommandBuffer& records) const {
    const uint32_t targetID = records.Read_uint32();
    if (kind >= kUserBit) {
        const bool isForScene = kind == kSceneUsersEvent;
        GamePlayer* user = isForScene ? m_game->GetCurrentPlayer() : m_game->GetPlayer(targetID);
        if (!user || (isForScene && user->GetCurrentSceneID() != targetID)) return nullptr;
        AIInstance* instance = FindInstance(user->GetAIController(), records.Read_string());
        return instance && instance->IsEnabled() ? instance : nullptr;
    }

    const Object* object = FindObject(targetID, records.Read_uint32());
    const bool isListening = object && (object->HasRuntime(Object::kRuntimeActive) ||
                                        object->HasStatus(Object::kStatusHearsMessagesInactive));
    return isListening ? FindInstance(object->GetAIController(), records.Read_string()) : nullptr;
}

Object* MessageManager::FindObject(uint32_t sceneID, uint32_t objectID) const {
    Object* object = m_game->GetObject(objectID, sceneID);
    return object && !object->HasRuntime(Object::kRuntimeBeingDestroyed) ? object : nullptr;
}

bool MessageManager::ReadArgument(CommandBuffer& records, AIVariable& argument) const {
    switch (records.Read_uint8()) {
        case kBooleanTag:
            argument.SetBooleanValue(records.Read_uint8() != 0);
            return true;
        case kNumberTag:
            argument.SetNumberValue(records.Read_float());
            return true;
        case kTextTag:
            argument.SetStringValue(records.Read_string());
            return true;
        case kObjectTag: {
            const uint32_t sceneID = records.Read_uint32();
            argument.SetObjectValue(FindObject(sceneID, records.Read_uint32()));
            return true;
        }
        default:
            return false;
    }
}

void MessageManager::ChangeUserID(uint32_t oldID, uint32_t newID) {
    const auto readdress = [=](CommandBuffer& records) {
        while (!records.IsAtEnd()) {
            const uint32_t end = ReadRecordEnd(records);
            const bool isForUser = records.Read_uint8() & kUserBit;
            const uint32_t target = records.GetReadOffset();
            if (isForUser && records.Read_uint32() == oldID)
                records.WriteDataAt(sizeof newID, &newID, target);
            records.SetReadOffset(end);
        }
        records.SetReadOffset(0);
    };
    readdress(m_queue);
    readdress(m_later);
    for (DelayedMessage& message : m_delayed) readdress(message.record);
}

void MessageManager::ForgetObjectsOf(uint32_t sceneID) {
    for (uint32_t i = m_delayed.GetCount(); i-- > 0;) {
        CommandBuffer& record = m_delayed[i].record;
        ReadRecordEnd(record);
        const bool isForObject = record.Read_uint8() < kUserBit;
        const bool isForScene = record.Read_uint32() == sceneID;
        record.SetReadOffset(0);
        if (isForObject && isForScene) m_delayed.RemoveAt(i);
    }
}

void MessageManager::RemoveAllMessages() {
    m_queue.Empty(true);
    m_later.Empty(true);
    m_delayed.RemoveAll(true);
    m_arguments.Empty(true);
    m_argumentCount = 0;
}

}  // namespace Corvane::EngineCore
