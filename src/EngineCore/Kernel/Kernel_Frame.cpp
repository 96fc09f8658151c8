#include "EngineCore/Kernel/Kernel.h"

#include <bit>

#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/Game/GameFactory.h"
#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"

namespace Corvane::EngineCore {

void Kernel::RunOneFrame() {
    if (m_willShutdown) return;
    m_fileManager->Update();
    m_locationManager->Update();

    for (uint32_t i = 0; i < m_gameFactory->GetGames().GetCount(); ++i) {
        // The host may let go of a game within its frame.
        const Ref<Game> game = m_gameFactory->GetGames()[i];
        if (!game->IsRunning() || game->IsPaused()) continue;
        const CurrentGame current(game);
        game->RunOneFrame();
        Render(true);
    }
}

void Kernel::Render(bool swap) {
    if (m_willShutdown) return;
    constexpr std::chrono::milliseconds kLoadingTime(4);
    m_resourceFactory->UpdatePendingResources(kLoadingTime);

    // The picture of the last frame is shown only now: until here, scripts could take it.
    if (m_gfxDevice->IsInitialized()) {
        m_gfxDevice->SetDefaultRenderTarget();
        if (swap) m_gfxDevice->Swap();
    }
    if (m_currentGame) m_currentGame->GetFrameTimer().Update();

    // Sensors, distances and frustums go by these, whether there is a picture or not.
    Scene* scene = m_currentGame ? m_currentGame->GetCurrentPlayerScene() : m_sceneToRender;
    if (scene) {
        scene->UpdateAllObjects();
        const Object* camera = scene->GetActiveCamera();
        if (camera && camera->GetCameraAttributes()) camera->GetCameraAttributes()->ComputeMatrices();
    }

    FrameRenderer* renderer = GetOrCreateRenderer();
    if (!renderer) return;
    if (m_currentGame)
        DrawGame(*renderer, *m_currentGame);
    else
        renderer->Draw(m_sceneToRender, true);
}

FrameRenderer* Kernel::GetOrCreateRenderer() {
    const bool canDraw = m_gfxDevice->IsInitialized();
    if (!m_renderer && s_rendererCreator && canDraw) m_renderer.reset(s_rendererCreator());
    if (!m_renderer && !std::exchange(m_hasWarnedOfRenderer, true)) {
        Log::Warning(Log::kRendering, "Kernel::Render ( ) failed : main renderer not set");
    }
    // The host may have taken its window away.
    return canDraw ? m_renderer.get() : nullptr;
}

void Kernel::DrawGame(FrameRenderer& renderer, Game& game) {
    if (!game.GetOverlayMovieName().IsEmpty()) {
        // A movie that the host plays needs no picture of ours.
        if (Resource* movie = game.GetOverlayMovie()) renderer.DrawOverlayMovie(movie);
        return;
    }
    if (!game.GetOption(kOptionRenderingEnabled)) return;

    Scene* scene = game.GetCurrentPlayerScene();
    renderer.SetOptions(game.GetRenderingOptions());
    game.PrepareCurrentPlayerCamera();
    if (GamePlayer* user = game.GetCurrentPlayer()) renderer.PreparePlayer(user);

    const uint8_t stereoMode = uint8_t(game.GetOption(kOptionStereoscopic3DMode));
    if (stereoMode == 0) {
        renderer.Draw(scene, true);
        return;
    }
    renderer.DrawStereo(scene, std::bit_cast<float>(game.GetOption(kOptionStereoscopic3DSeparation)),
                        std::bit_cast<float>(game.GetOption(kOptionStereoscopic3DConvergence)), stereoMode,
                        true);
}

}  // namespace Corvane::EngineCore
