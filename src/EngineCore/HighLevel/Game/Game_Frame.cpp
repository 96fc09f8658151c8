#include "EngineCore/HighLevel/Game/Game.h"

#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/HighLevel/Services/EngineServices.h"
#include "EngineCore/HighLevel/Sound/SoundController.h"
#include "EngineCore/LowLevel/Sound/SNDDevice.h"

namespace Corvane::EngineCore {

namespace {

/// The game is heard from where it is seen.
void PlaceListener(const GamePlayer* user) {
    const Object* camera = user ? user->GetActiveCamera() : nullptr;
    SNDDevice* device = SNDDevice::GetInstance();
    if (camera && device) device->SetListener(camera->GetTransform().ComputeGlobalTranslation());
}

/// They move with who hears them: a car that is followed would be louder in each slow frame.
void PlaceSounds(const Scene& scene) {
    for (const Object* object : scene.GetControllerObjectList(Object::kStatusSoundController))
        object->GetSoundController()->OnObjectUpdate();
}

}  // namespace

void Game::RunOneFrame() {
    const EngineServices::CurrentGame current(this);
    TakeRequests();
    if (!m_running) return;

    EngineServices& services = *EngineServices::GetInstance();
    services.UpdateDevice(EngineServices::kInputDevice);
    services.UpdateDevice(EngineServices::kVideoDevice);
    UpdateOverlayMovie();
    UpdateUsers();
    RouteInput();

    m_messageManager.UpdateDelayedMessages(m_frameTimer.GetLastFrameTime());
    m_messageManager.FlushAIMessages();
    if (m_preloadingScene) m_preloadingScene->StepPreloading();
    RunCurrentPlayer();

    PlaceListener(GetCurrentPlayer());
    if (m_currentPlayerScene) PlaceSounds(*m_currentPlayerScene);
    services.UpdateDevice(EngineServices::kSoundDevice);
    services.UpdateDevice(EngineServices::kMoviePlayer);

    DeleteQueuedObjects();
    const bool hasUnloadedScene = UnloadQueuedScenes();
    // What the scripts of a scene left in Lua goes with it.
    if (hasUnloadedScene)
        m_aiStack.Reinit();
    else
        m_aiStack.CallGC(false);
}

void Game::TakeRequests() {
    const bool restarts = m_restartRequested && !m_stopRequested;
    if (!restarts && !m_stopRequested) return;
    Stop();
    if (!restarts) return;
    Reset();
    Run();
}

void Game::RouteInput() {
    GamePlayer* user = GetCurrentPlayer();
    PlayerInterface* interface = user ? user->GetInterface() : nullptr;
    if (!interface) return;
    if (m_overlayMovieName.IsEmpty())
        interface->UpdateFromInput();
    else
        interface->SetCursorShape(0);
}

void Game::RunCurrentPlayer() {
    const Ref<GamePlayer> user = GetCurrentPlayer();
    if (!user || !m_running) return;

    const float seconds = m_frameTimer.GetLastFrameTime();
    user->GetAIController()->RunOneFrame(seconds, nullptr);
    if (const Ref<Scene> scene = m_currentPlayerScene) {
        PrepareCurrentPlayerCamera();
        scene->RunOneFrame(seconds);
    }
    if (user->GetInterface()) user->GetInterface()->RunOneFrame(seconds);
}

}  // namespace Corvane::EngineCore
