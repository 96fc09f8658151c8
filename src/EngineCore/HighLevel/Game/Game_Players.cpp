#include "EngineCore/HighLevel/Game/Game.h"

#include <algorithm>

#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/HighLevel/Services/EngineServices.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

namespace Corvane::EngineCore {

GamePlayer* Game::GetPlayer(uint32_t id) const {
    const Ref<GamePlayer>* player = m_players.Get(id);
    return player ? player->Get() : nullptr;
}

void Game::SetDefaultPlayerID(uint32_t id) {
    if (m_players.Contains(id)) return;
    if (const Ref<GamePlayer> user = GetCurrentPlayer()) {
        m_players.Remove(m_currentPlayerID);
        m_players.Add(id, user);
        user->SetID(id);
        m_messageManager.ChangeUserID(m_currentPlayerID, id);
        if (m_currentPlayerScene) {
            m_currentPlayerScene->RemovePlayer(m_currentPlayerID);
            m_currentPlayerScene->AddPlayer(id);
        }
    }
    m_currentPlayerID = id;
}

GamePlayer* Game::CreatePlayer(uint32_t id, bool local) {
    if (GamePlayer* existing = GetPlayer(id)) return existing;
    const auto user = Ref<GamePlayer>::Adopt(new GamePlayer(this));
    if (!user) return nullptr;
    user->SetID(id);
    user->SetLocal(local);
    m_players.Add(id, user);
    if (!local) return user;

    user->GetEnvironment() = m_content.playerInitialEnvironment;
    for (const String& name : m_content.playerMainAIModels) {
        const Ref<AIModel> model = Resource::GetFactory()->Get<AIModel>(Resource::kAIModel, name);
        user->GetAIController()->AddAIInstance(model);
    }
    return user;
}

void Game::DestroyPlayer(uint32_t id) {
    if (id == m_currentPlayerID) SetCurrentPlayerScene(nullptr);
    m_players.Remove(id);
}

// The scripts hear of the other users: of all in the session, and of those in the user's own scene.

void Game::UpdateUsers() {
    UpdateSceneUsers();
    for (uint32_t i = m_sessionUsers.GetCount(); i-- > 0;) {
        const uint32_t id = m_sessionUsers.GetKeyAt(i);
        if (m_players.Contains(id)) continue;
        m_sessionUsers.RemoveAt(i);
        SendEvent("onUserLeaveSession", id);
    }
    AnnounceNewUsers();
}

void Game::AnnounceNewUsers() {
    for (uint32_t i = 0; i < m_players.GetCount(); ++i) {
        const uint32_t id = m_players.GetKeyAt(i);
        if (id == m_currentPlayerID || !m_sessionUsers.Add(id, id)) continue;
        SendEvent("onUserEnterSession", id);
    }
    AnnounceNewSceneUsers();
}

bool Game::SaveCurrentPlayerEnvironment() {
    GamePlayer* user = GetCurrentPlayer();
    return user && m_hostCallbacks.saveEnvironment &&
           m_hostCallbacks.saveEnvironment(user, user->GetEnvironmentName());
}

bool Game::LoadCurrentPlayerEnvironment(const String& name) {
    GamePlayer* user = GetCurrentPlayer();
    if (!user) return false;
    user->SetEnvironmentName(name);
    return m_hostCallbacks.loadEnvironment && m_hostCallbacks.loadEnvironment(user, name);
}

bool Game::SaveCurrentPlayerEnvironmentVariable(const String& name) {
    GamePlayer* user = GetCurrentPlayer();
    return user && m_hostCallbacks.saveEnvironmentVariable &&
           m_hostCallbacks.saveEnvironmentVariable(user, user->GetEnvironmentName(), name);
}

bool Game::LoadCurrentPlayerEnvironmentVariable(const String& name) {
    GamePlayer* user = GetCurrentPlayer();
    return user && m_hostCallbacks.loadEnvironmentVariable &&
           m_hostCallbacks.loadEnvironmentVariable(user, user->GetEnvironmentName(), name);
}

void Game::SetCurrentPlayerEnvironmentURL(const String& url) {
    EngineServices::GetInstance()->GetNetworkInfos()->environmentURL = url;
}

const String& Game::GetCurrentPlayerEnvironmentURL() const {
    return EngineServices::GetInstance()->GetNetworkInfos()->environmentURL;
}

void Game::SetCurrentPlayerEnvironmentMethod(uint8_t method) {
    EngineServices::GetInstance()->GetNetworkInfos()->environmentMethod = method;
}

}  // namespace Corvane::EngineCore
