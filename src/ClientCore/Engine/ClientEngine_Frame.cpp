#include "ClientCore/Engine/ClientEngine.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

bool ClientEngine::RunOneFrame() {
    if (m_restartRequested) {
        RestartLoading();
        return true;
    }
    if (m_stopRequested) {
        EndGame();
        return false;
    }

    m_network->RunOneFrame();
    m_kernel->GetFileManager()->Update();
    UpdateLoading();
    if (!m_game) return false;

    m_gameManager.RunOneFrame();
    m_kernel->RunOneFrame();
    m_gameManager.GetEnvironments().WriteAll();
    CheckRendering();
    return m_game->IsRunning() && !m_game->IsPaused();
}

void ClientEngine::EndGame() {
    // Once: on a full disk it would be tried in every frame.
    if (m_game && m_game->Stop()) m_options.Save();
    m_gameManager.GetEnvironments().WriteAll();
}

void ClientEngine::UpdateLoading() {
    switch (m_state) {
        case kLoadingPackDownloading:
            return UpdateLoadingPack();
        case kApplicationPackRequested:
            return UpdateApplicationPack();
        case kWaitingForEnvironment:
            if (m_kernel->GetNetworkInfos()->status != NetworkInfos::kPending) StartGame(kRunning);
            return;
        case kIdle:
        case kLoadingPackRunning:
        case kRunning:
            return;
    }
}

}  // namespace Corvane::ClientCore
