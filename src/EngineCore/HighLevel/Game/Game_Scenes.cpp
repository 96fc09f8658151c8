#include "EngineCore/HighLevel/Game/Game.h"

#include "EngineCore/HighLevel/Model/ObjectModelFactory.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/HighLevel/Scene/SceneFactory.h"
#include "EngineCore/HighLevel/Services/EngineServices.h"
#include "EngineCore/LowLevel/Core/Crc32.h"
#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

Scene* Game::GetReferencedScene(const String& name) const {
    const ReferencedScene* reference = m_referencedScenes.Get(Crc32::Compute(name.GetText()));
    return reference ? reference->scene.Get() : nullptr;
}

void Game::AddReferencedScene(const String& name, uint32_t flags) {
    if (GetReferencedScene(name)) return;
    if (!FileUtils::StaysInside(name)) {
        return Log::WarningF(Log::kGame, "Scene '%s' lies outside the game", name.GetText());
    }
    const auto scene = Ref<Scene>::Adopt(Scene::GetFactory()->GetScene(name));
    if (scene) m_referencedScenes.Add(Crc32::Compute(name.GetText()), {scene, flags});
}

void Game::UnloadReferencedScene(uint32_t sceneID) {
    if (m_referencedScenes.Contains(sceneID)) m_scenesToUnload.AddIfNotPresent(sceneID);
}

bool Game::IsUnloading(const Scene& scene) const {
    return m_scenesToUnload.Search(scene.GetID()) != m_scenesToUnload.kNone;
}

bool Game::UnloadQueuedScenes() {
    bool hasUnloaded = false;
    // Whoever hears of one may ask for more.
    const Array<uint32_t> sceneIDs = std::move(m_scenesToUnload);
    for (uint32_t sceneID : sceneIDs) {
        const ReferencedScene* reference = m_referencedScenes.Get(sceneID);
        // The user may have come back to it.
        if (!reference || reference->scene == m_currentPlayerScene) continue;
        UnloadScene(*reference->scene);
        hasUnloaded = true;
    }
    return hasUnloaded;
}

void Game::UnloadScene(Scene& scene) {
    m_messageManager.ForgetObjectsOf(scene.GetID());
    for (GamePlayer* user : m_players.GetValues()) user->ReleaseObjects(&scene);
    for (uint32_t i = m_runtimeObjects.GetCount(); i-- > 0;) {
        if (m_runtimeObjects.GetValueAt(i)->GetScene() == &scene) m_runtimeObjects.RemoveAt(i);
    }
    scene.StopPreloading();
    scene.Clear();
    // The user may have asked for it again right after leaving it.
    if (m_preloadingScene == &scene) scene.StartPreloading();
}

void Game::SetCurrentPlayerScene(Scene* scene) {
    GamePlayer* user = GetCurrentPlayer();
    if (!user || scene == m_currentPlayerScene) return;
    if (m_currentPlayerScene) {
        for (uint32_t id : m_playerObjects) DestroyRuntimeObject(id, true, true);
        m_playerObjects.RemoveAll(false);
        user->ReleaseObjects(m_currentPlayerScene);
        m_currentPlayerScene->RemovePlayer(user->GetID());
        m_currentPlayerScene->SetActiveCamera(m_sceneCamera);
    }

    m_currentPlayerScene = scene;
    m_sceneCamera = scene ? scene->GetActiveCamera() : nullptr;
    user->SetCurrentSceneID(scene ? scene->GetID() : 0);
    if (!scene) return;
    if (m_preloadingScene == scene) m_preloadingScene = nullptr;
    scene->AddPlayer(user->GetID());
    CreatePlayerObjects(*user, *scene);
    m_frameTimer.Restart();
}

void Game::CreatePlayerObjects(GamePlayer& user, Scene& scene) {
    Object* camera = nullptr;
    for (const String& name : m_content.playerMainModels) {
        const auto model = Ref<ObjectModel>::Adopt(ObjectModel::GetFactory()->GetObjectModel(name));
        Object* object = model ? CreateRuntimeObject(model, kNextRuntimeObjectID) : nullptr;
        if (!object) continue;
        scene.AddObject(object);
        m_playerObjects.Add(object->GetID());
        if (!user.GetMainObject()) user.SetMainObject(object);
        if (!camera && object->HasType(Object::kTypeCamera)) camera = object;
    }
    // A user without a camera of its own looks through the scene's.
    user.SetMainCamera(camera ? camera : m_sceneCamera.Get());
}

void Game::PrepareCurrentPlayerCamera() {
    const GamePlayer* user = GetCurrentPlayer();
    if (!m_currentPlayerScene || !user || !user->GetActiveCamera()) return;
    m_currentPlayerScene->SetActiveCamera(user->GetActiveCamera());
}

bool Game::StartCurrentPlayerScenePreloading(Scene* scene) {
    if (!scene || scene == m_currentPlayerScene) return false;
    if (scene == m_preloadingScene) return true;
    if (m_preloadingScene) m_preloadingScene->StopPreloading();
    m_preloadingScene = scene;
    return IsUnloading(*scene) || scene->StartPreloading();
}

float Game::GetCurrentPlayerScenePreloadingStatus() const {
    if (!m_preloadingScene) return -1;
    return IsUnloading(*m_preloadingScene) ? 0 : m_preloadingScene->GetPreloadingStatus();
}

bool Game::IsInCurrentPlayerScene(uint32_t userID) const {
    const GamePlayer* user = GetPlayer(userID);
    return user && m_currentPlayerScene && user->GetCurrentSceneID() == m_currentPlayerScene->GetID();
}

void Game::UpdateSceneUsers() {
    if (!m_currentPlayerScene) return;
    Scene& scene = *m_currentPlayerScene;
    for (uint32_t i = scene.GetPlayers().GetCount(); i-- > 0;) {
        const uint32_t id = scene.GetPlayers().GetKeyAt(i);
        if (IsInCurrentPlayerScene(id)) continue;
        scene.RemovePlayer(id);
        SendEvent("onUserLeaveScene", id);
    }
    AnnounceNewSceneUsers();
}

void Game::AnnounceNewSceneUsers() {
    for (uint32_t i = 0; i < m_players.GetCount(); ++i) {
        const uint32_t id = m_players.GetKeyAt(i);
        if (!IsInCurrentPlayerScene(id) || m_currentPlayerScene->GetPlayers().Contains(id)) continue;
        m_currentPlayerScene->AddPlayer(id);
        SendEvent("onUserEnterScene", id);
    }
}

}  // namespace Corvane::EngineCore
