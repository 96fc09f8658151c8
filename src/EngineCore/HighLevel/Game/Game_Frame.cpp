#include "EngineCore/HighLevel/Game/Game.h"

#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/Kernel/Kernel.h"

namespace Corvane::EngineCore {

namespace {

void UpdateDevice(Kernel::Device device) {
    if (KernelDevice* found = Kernel::GetInstance()->GetDevice(device)) found->Update();
}

/// The game is heard from where it is seen.
void PlaceListener(const GamePlayer* user) {
    const Object* camera = user ? user->GetActiveCamera() : nullptr;
    auto* device = dynamic_cast<KernelSoundDevice*>(Kernel::GetInstance()->GetDevice(Kernel::kSoundDevice));
    if (camera && device) device->SetListener(camera->GetTransform().ComputeGlobalTranslation());
}

}  // namespace

void Game::RunOneFrame() {
    const Kernel::CurrentGame current(this);
    TakeRequests();
    if (!m_running) return;

    UpdateDevice(Kernel::kInputDevice);
    UpdateDevice(Kernel::kVideoDevice);
    UpdateOverlayMovie();
    UpdateUsers();
    RouteInput();

    m_messageManager.UpdateDelayedMessages(m_frameTimer.GetLastFrameTime());
    m_messageManager.FlushAIMessages();
    if (m_preloadingScene) m_preloadingScene->StepPreloading();
    RunCurrentPlayer();

    PlaceListener(GetCurrentPlayer());
    UpdateDevice(Kernel::kSoundDevice);
    UpdateDevice(Kernel::kMoviePlayer);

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
    user->GetAIController()->RunOneFrame(seconds);
    if (const Ref<Scene> scene = m_currentPlayerScene) {
        PrepareCurrentPlayerCamera();
        scene->RunOneFrame(seconds);
    }
    if (user->GetInterface()) user->GetInterface()->RunOneFrame(seconds);
}

}  // namespace Corvane::EngineCore
