#include "ClientCore/Engine/ClientEngine.h"

#include <GLES2/gl2.h>
#include <SDL.h>

#include <algorithm>
#include <cstdlib>

#include "ClientCore/Cache/GameFiles.h"
#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Core/SystemUtils.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"
#include "EngineCore/LowLevel/Graphics/GFXRenderTarget.h"
#include "EngineCore/LowLevel/Input/INPDevice.h"
#include "EngineCore/LowLevel/Sound/SNDDevice.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

namespace {

/// What the game does without, from a render level on downwards.
constexpr struct {
    uint32_t renderLevel;
    GameOption option;
} kSavings[] = {
    {1, kOptionDynamicShadowsQuality},
    {0, kOptionTexturesQuality},
    {0, kOptionShadersQuality},
};

/// Some errors come with a change of the window, and go by themselves.
constexpr uint32_t kToleratedRenderingErrors = 3;

uint16_t ToPixels(int length) {
    return uint16_t(std::clamp(length, 0, int(UINT16_MAX)));
}

}  // namespace

void ClientEngine::SetGraphicContainer(const Container& container) {
    const bool isNewWindow = container.window && container.window != m_graphicContainer.window;
    m_graphicContainer = container;
    if (!container.window) return StopGraphics();
    if (isNewWindow && m_fullscreen) SetFullscreen(true, m_isFullscreenOption);
    if (isNewWindow) SystemUtils::RenewWakeLock();
    if (m_game) StartGraphics();
    GFXRenderTarget* target = GFXDevice::GetInstance()->GetDefaultRenderTarget();
    if (!target) return;
    target->Resize(ToPixels(container.right - container.left), ToPixels(container.bottom - container.top));
    target->Reposition(ToPixels(container.left), ToPixels(container.top));
}

void ClientEngine::SetInputContainer(const Container& container) {
    m_inputContainer = container;
    INPDevice* device = INPDevice::GetInstance();
    if (!device) return;
    SetFocusedWindow(m_focusedWindow);
    device->SetWindow(container.window, ToPixels(container.left), ToPixels(container.top),
                      ToPixels(container.right - container.left), ToPixels(container.bottom - container.top));
}

void ClientEngine::SetFocusedWindow(const void* window) {
    m_focusedWindow = window;
    if (INPDevice* device = INPDevice::GetInstance())
        device->EnablePointerPlacing(window && window == m_inputContainer.window);
}

void ClientEngine::SetFullscreen(bool fullscreen, bool isOption) {
    m_fullscreen = fullscreen;
    m_isFullscreenOption = fullscreen && isOption;
    auto* window = static_cast<SDL_Window*>(m_graphicContainer.window);
    if (!window) return;
    const uint32_t flags = SDL_GetWindowFlags(window);
    if (!(flags & SDL_WINDOW_FULLSCREEN)) m_isMaximized = flags & SDL_WINDOW_MAXIMIZED;
    SDL_SetWindowFullscreen(window, fullscreen ? SDL_WINDOW_FULLSCREEN_DESKTOP : 0);
    // SDL forgets it.
    if (!fullscreen && m_isMaximized) SDL_MaximizeWindow(window);
}

bool ClientEngine::SetOption(const String& name, const String& value) {
    const OptionsManager::Option option = m_options.Set(name, value);
    // The game may have chosen differently for the others.
    ApplyOption(option);
    return option != OptionsManager::kOptionCount;
}

void ClientEngine::ApplyOption(OptionsManager::Option option) {
    const uint32_t value = option < OptionsManager::kOptionCount ? m_options.Get(option) : 0;
    switch (option) {
        case OptionsManager::kBackgroundColor:
            return GFXDevice::GetInstance()->SetClearColor(GFXColor(value << 8 | 0xFF));
        case OptionsManager::kSoundLevel:
        case OptionsManager::kMusicLevel: {
            SNDDevice* device = SNDDevice::GetInstance();
            const float sounds = float(m_options.Get(OptionsManager::kSoundLevel)) / 100;
            const float musics = float(m_options.Get(OptionsManager::kMusicLevel)) / 100;
            if (device) device->SetVolumes(sounds > 0 || musics > 0, sounds, musics);
            return;
        }
        case OptionsManager::kDownloadChannels:
            m_network->SetMaxDownloadChannels(value);
            return;
        case OptionsManager::kClearCacheOnQuit:
            m_cache->SetClearCacheOnQuit(value);
            return;
        case OptionsManager::kValidateCache:
            m_cache->UseW3CValidation(value);
            return;
        default:
            return;  // The next game takes it.
    }
}

void ClientEngine::ApplyOptions() {
    using enum OptionsManager::Option;
    for (const OptionsManager::Option option :
         {kBackgroundColor, kSoundLevel, kDownloadChannels, kClearCacheOnQuit, kValidateCache})
        ApplyOption(option);
}

void ClientEngine::SetGameOption(uint32_t option, uint32_t value) {
    m_gameOptions.Remove(option);
    m_gameOptions.Add(option, value);
    if (m_game) m_game->SetOption(option, value, true);
}

void ClientEngine::StartGraphics() {
    GFXDevice& device = *GFXDevice::GetInstance();
    const Container& area = m_graphicContainer;
    if (device.IsInitialized() || !area.window) return;
    const bool hasStarted =
        device.Init({ToPixels(area.left), ToPixels(area.top), ToPixels(area.right - area.left),
                     ToPixels(area.bottom - area.top), m_fullscreen, area.window});
    // What there is already was made without a window, or for an earlier one, and is in no context yet.
    if (hasStarted && (m_game || m_kernel->GetMainRenderer())) m_kernel->HandleGraphicContextLoss();
}

void ClientEngine::StopGraphics() {
    // The host may end the window's context next, and nothing of ours must stay there.
    GFXDeviceObject::FreeAll();
    GFXDevice::GetInstance()->Shutdown();
}

void ClientEngine::StartDevices() {
    if (GFXDevice::GetInstance()->IsInitialized())
        GFXDevice::GetInstance()->Reset();
    else
        StartGraphics();

    // Again with every pack: a sound card may have come meanwhile.
    m_kernel->ForEachDevice([](KernelDevice& device) { device.Init(); });
    SetInputContainer(m_inputContainer);
    ApplyOptions();
}

void ClientEngine::ApplyGameOptions() {
    Game::HostCallbacks& callbacks = m_game->GetHostCallbacks();
    callbacks.option = [this](uint32_t option, uint32_t value) { OnGameOption(option, value); };
    callbacks.screenshot = [this](const String& name, const Buffer& image) {
        // Installed games share the folder.
        const String folder = m_game->IsInstalled() ? String() : GameFiles::GetFolderName(*m_game) + "/";
        return FileUtils::SaveFileBuffer(m_kernel->GetWorkPath() + "Screenshots/" + folder + name, image);
    };
    callbacks.playExternalOverlayMovie = [this](const String& path) {
        return m_hostCallbacks.playOverlayMovie && m_hostCallbacks.playOverlayMovie(path);
    };
    callbacks.stopOverlayMovie = [this] {
        if (m_hostCallbacks.stopOverlayMovie) m_hostCallbacks.stopOverlayMovie();
    };

    // A start after rendering errors is a careful one; if it goes well, the next may be bold again.
    const bool isCareful = m_options.Get(OptionsManager::kForcedFailsafe);
    if (m_renderingErrors <= kToleratedRenderingErrors) m_options.Set(OptionsManager::kForcedFailsafe, 0);
    const bool isFullscreen = m_options.Get(OptionsManager::kFullscreen) && !isCareful;
    if (isFullscreen || m_isFullscreenOption) SetFullscreen(isFullscreen, true);
    m_game->SetOption(kOptionFullscreen, m_fullscreen, false);

    GFXDevice::DisplayMode mode;
    if (GFXDevice::DetectCurrentDisplayMode(mode)) {
        m_game->SetOption(kOptionFullscreenWidth, mode.width, false);
        m_game->SetOption(kOptionFullscreenHeight, mode.height, false);
    }
    if (const uint32_t rotation = m_options.Get(OptionsManager::kViewportRotation))
        m_game->SetOption(kOptionViewportRotation, rotation, true);
    for (const auto& saving : kSavings) {
        if (m_options.Get(OptionsManager::kRenderLevel) <= saving.renderLevel)
            m_game->SetOption(saving.option, 0, true);
    }
    GFXDevice::GetInstance()->EnableScreenEffects(m_options.Get(OptionsManager::kRenderLevel) > 0);
    for (uint32_t i = 0; i < m_gameOptions.GetCount(); ++i)
        m_game->SetOption(m_gameOptions.GetKeyAt(i), m_gameOptions.GetValueAt(i), true);
}

void ClientEngine::OnGameOption(uint32_t option, uint32_t value) {
    if (option == kOptionFullscreen) {
        m_options.Set(OptionsManager::kFullscreen, value);
        SetFullscreen(value != 0, true);
    } else if (option == kOptionNetworkStreams) {
        // A negative count means as many.
        m_network->SetMaxDownloadChannels(std::max(std::abs(std::clamp(int(value), -8, 8)), 1));
    }
}

void ClientEngine::CheckRendering() {
    if (!GFXDevice::GetInstance()->IsInitialized() || glGetError() == GL_NO_ERROR) return;
    if (++m_renderingErrors != kToleratedRenderingErrors + 1) return;
    SetFullscreen(false);
    const uint32_t level = m_options.Get(OptionsManager::kRenderLevel);
    m_options.Set(OptionsManager::kRenderLevel, level > 0 ? level - 1 : 0);
    m_options.Set(OptionsManager::kForcedFailsafe, 1);
    // At once: a driver in trouble may take the program with it.
    m_options.Save();
    Log::Warning(Log::kRendering,
                 MessageTable::Get(MessageTable::kSimplerGraphics, "VRNClient.cfg").GetText());
}

}  // namespace Corvane::ClientCore
