#include "ClientCore/Game/GameManager.h"

#include <utility>

#include "EngineCore/Kernel/Kernel.h"
#include "EngineCore/LowLevel/Core/Crc32.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

namespace {

/// Keeps the keys of games without one of their own apart from other uses of their names.
constexpr uint32_t kGameKeyMask = 0xC0DA;

std::string GetHookKey(const char* aiModel, const char* event) {
    return std::string(aiModel) + '.' + event;
}

void PushArgument(MessageManager& messages, const AIVariable& argument) {
    switch (argument.GetType()) {
        case AIVariable::kNumber:
            return messages.PushMessageArgument(argument.GetNumberValue());
        case AIVariable::kString:
            return messages.PushMessageArgument(argument.GetStringValue().GetText());
        case AIVariable::kBoolean:
            return messages.PushMessageArgument(argument.GetBooleanValue());
        default:
            return messages.PushMessageArgument(static_cast<const Object*>(nullptr));
    }
}

}  // namespace

void GameManager::SetGame(Game* game) {
    m_environments.SetGame(nullptr);
    if (m_game) {
        m_game->GetMessageManager()->SetFlushCallback(nullptr);
        m_game->GetHostCallbacks() = {};
        m_users.RemoveAll(true);
    }
    m_game = game;
    m_gameKey = 0;
    if (!game) return;

    m_gameKey = game->GetContent().sessionKey;
    if (m_gameKey == 0) m_gameKey = Crc32::Compute(game->GetName().GetText()) ^ kGameKeyMask;
    // An earlier game may have logged in.
    game->SetDefaultPlayerID(m_localUserID);
    game->GetMessageManager()->SetFlushCallback(
        [this](const uint8_t* record, uint32_t size) { return FilterMessage(record, size); });
    m_environments.SetGame(game);
}

void GameManager::RunOneFrame() {
    if (!m_game || !m_game->IsRunning() || m_game->IsPaused()) return;
    const Kernel::CurrentGame current(m_game);
    // What is asked for meanwhile waits for the next frame.
    for (const std::function<void()>& request : std::exchange(m_requests, {})) request();
    SendOwnVoice();
    PlaceVoices();
    m_environments.RunOneFrame();
}

void GameManager::SendEvent(const String& aiModel, const String& event, const Arguments& arguments) {
    m_requests.push_back([=, this] {
        MessageManager& messages = *m_game->GetMessageManager();
        messages.PushMessageArgument(event.GetText());
        for (const AIVariable& argument : arguments) PushArgument(messages, argument);
        messages.SendAIMessage(m_game->GetCurrentPlayer(), aiModel.GetText(), MessageManager::kUserEvent);
    });
}

void GameManager::CallHUDAction(const String& tag, const Arguments& arguments) {
    m_requests.push_back([=, this] {
        const GamePlayer* user = m_game->GetCurrentPlayer();
        PlayerInterface* interface = user ? user->GetInterface() : nullptr;
        if (interface) interface->CallAction(tag.GetText(), arguments.GetData(), arguments.GetCount());
    });
}

void GameManager::SetEventHook(const String& aiModel, const String& event, EventHook hook) {
    const std::string key = GetHookKey(aiModel.GetText(), event.GetText());
    if (hook)
        m_eventHooks[key] = std::move(hook);
    else
        m_eventHooks.erase(key);
}

bool GameManager::FilterMessage(const uint8_t* record, uint32_t size) const {
    if (m_messageRouter && m_messageRouter(record, size)) return true;
    if (m_eventHooks.empty()) return false;
    CommandBuffer message;
    message.AddData(size, record);
    message.Read_uint16();
    if (message.Read_uint8() != MessageManager::kUserEvent) return false;
    // The events of users at other devices are not for this host.
    if (message.Read_uint32() != m_game->GetCurrentPlayerID()) return false;
    const char* aiModel = message.Read_string();
    Arguments arguments;
    arguments.AddEmpty(message.Read_uint8());
    for (AIVariable& argument : arguments) m_game->GetMessageManager()->ReadArgument(message, argument);
    if (!aiModel || arguments.IsEmpty()) return false;

    const auto found = m_eventHooks.find(GetHookKey(aiModel, arguments[0].GetStringValue().GetText()));
    if (found == m_eventHooks.end()) return false;
    // The hook may remove itself.
    const EventHook hook = found->second;
    arguments.RemoveAt(0);
    return hook(arguments);
}

void GameManager::SetLocalUserID(uint32_t id) {
    if (id != m_localUserID) {
        // Whoever had the identifier before is gone.
        RemoveGameUser(id);
        m_users.Remove(m_localUserID);
        m_localUserID = id;
    }
    if (m_game) m_game->SetDefaultPlayerID(id);
    AddNewGameUser(id, 0);
}

void GameManager::AddNewGameUser(uint32_t id, uint32_t sceneID) {
    Log::MessageF(Log::kNetwork, "GameManager::AddNewGameUser %i, %i", int(id), int(sceneID));
    GameUser* user = GetGameUser(id);
    if (!user) {
        if (id != m_localUserID && m_users.GetCount() >= kMostUsers) return;
        const auto added = Ref<GameUser>::Adopt(new GameUser);
        if (!m_users.Add(id, added)) return;
        user = added;
        user->id = id;
        if (m_game && id != m_localUserID) user->player = m_game->CreatePlayer(id, false);
    }
    user->sceneID = sceneID;
    if (user->player) user->player->SetCurrentSceneID(sceneID);
}

void GameManager::RemoveGameUser(uint32_t id) {
    if (m_users.Remove(id) && m_game && id != m_localUserID) m_game->DestroyPlayer(id);
}

void GameManager::RemoveRemoteUsers() {
    for (uint32_t i = m_users.GetCount(); i-- > 0;) {
        const uint32_t id = m_users.GetKeyAt(i);
        if (id != m_localUserID) RemoveGameUser(id);
    }
}

GameUser* GameManager::GetGameUser(uint32_t id) const {
    const Ref<GameUser>* user = m_users.Get(id);
    return user ? user->Get() : nullptr;
}

void GameManager::SendOwnVoice() const {
    const SNDDevice* device = SNDDevice::GetInstance();
    Buffer message;
    if (!device || !device->voiceRecorder || !device->voiceRecorder->Take(message)) return;
    SendVoice({{message.GetData(), message.GetSize()}, uint16_t(device->voiceRecorder->GetFrequency()), 1});
}

void GameManager::PlayVoice(uint32_t userID, const Voice& voice) const {
    GameUser* user = GetGameUser(userID);
    if (user && userID != m_localUserID && voice.channelCount == 1)
        user->voice.Play(voice.samples, voice.frequency);
}

void GameManager::PlaceVoices() const {
    for (uint32_t i = 0; i < m_users.GetCount(); ++i) {
        GameUser& user = *m_users.GetValueAt(i);
        const Object* source = user.player ? user.player->GetSoundSourceObject() : nullptr;
        SNDChannel::Placement placement;
        if (source) {
            placement = {source->GetTransform().ComputeGlobalTranslation(),
                         user.player->GetSoundSourceRolloffFactor(),
                         user.player->GetSoundSourceReferenceDistance()};
        }
        user.voice.SetPlacement(placement);
    }
}

}  // namespace Corvane::ClientCore
