#include "ClientCore/Engine/ClientEngine.h"

#include <SDL.h>

#include "ClientCore/Network/HTTP/HTTPClient.h"
#include "EngineCore/LowLevel/Core/CapturePermission.h"
#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

namespace {

/// The web address that a game means, or an empty text: by any other, systems open files and start programs.
String GetWebAddress(const String& url) {
    if (HTTPClient::IsWebAddress(url) && !HTTPClient::IsFTPAddress(url)) return url;
    const bool isMail = url.FindFirst("mailto:", 0, 7, false) == 0;
    return url.IsEmpty() || HTTPClient::HasScheme(url) || isMail ? String() : "http://" + url;
}

}  // namespace

bool ClientEngine::Init(const String& dataPath) {
    Kernel* kernel = Kernel::GetInstance();
    if (!kernel->Init(Kernel::Mode::kRuntime)) return false;
    m_kernel = kernel;
    kernel->SetWorkPath(dataPath.IsEmpty() ? "." : dataPath);
    const String& workPath = kernel->GetWorkPath();
    FileUtils::CreateDirectory(workPath);
    RegisterHostServices();

    // To write over a file makes some file systems wait for the disk.
    const String logPath = workPath + "VRNClient.log";
    FileUtils::DeleteFile(logPath);
    if (!Log::SetOutputFile(logPath.GetText()))
        Log::WarningF(Log::kLoadSave, "Could not write file '%s'", logPath.GetText());
    m_options.Load(workPath + "VRNClient.cfg");

    m_gameManager.GetEnvironments().SetRoot(workPath + "Saves/");
    m_network = std::make_unique<NetworkManager>(m_gameManager);
    m_network->SetClientType(m_clientType);
    m_cache = std::make_unique<CacheManager>(*m_network);
    // The first pack may come out of the cache, or not.
    ApplyOptions();
    m_cache->CleanCache(false);
    return true;
}

void ClientEngine::RegisterHostServices() {
    Kernel::HostServices& services = m_kernel->GetHostServices();
    services.openURL = [this](const String& url, const String& target) {
        // Only a program that embeds the player may want to open files for it.
        const String address = m_clientType == kEmbedded ? url : GetWebAddress(url);
        if (address.IsEmpty() || !m_hostCallbacks.openURL) return;
        m_hostCallbacks.openURL(address, target.IsEmpty() ? "_self" : target);
    };
    services.launchPack = [this](const String& packURI, const String& configURI) {
        if (m_state != kApplicationPackRequested) m_stateBeforeLaunch = m_state;
        m_state = kApplicationPackRequested;
        m_applicationPackURI = CompleteAddress(packURI);
        m_applicationConfigURI = configURI == "none" ? String() : CompleteAddress(configURI);
        RequestPack(m_applicationPackURI);
        return true;
    };
    CapturePermission::SetQuestion([this] { return MayCapture(); });
}

bool ClientEngine::MayCapture() {
    if (!m_game || m_game->IsInstalled()) return true;
    const String site = HTTPClient::GetSite(m_game->GetPackDirectory());
    if (const bool* answer = m_captureAnswers.Get(site)) return *answer;
    auto* window = static_cast<SDL_Window*>(m_graphicContainer.window);
    if (!window) return false;

    // Whoever was hitting keys when the question came has not agreed.
    constexpr uint32_t kForKeys =
        SDL_MESSAGEBOX_BUTTON_RETURNKEY_DEFAULT | SDL_MESSAGEBOX_BUTTON_ESCAPEKEY_DEFAULT;
    constexpr SDL_MessageBoxButtonData kButtons[] = {{kForKeys, 0, "No"}, {0, 1, "Yes"}};
    const String question = MessageTable::Get(MessageTable::kCaptureQuestion, site.GetText());
    const SDL_MessageBoxData box = {SDL_MESSAGEBOX_INFORMATION,
                                    window,
                                    SDL_GetWindowTitle(window),
                                    question.GetText(),
                                    int(std::size(kButtons)),
                                    kButtons,
                                    nullptr};
    int button = 0;
    const bool isAllowed = SDL_ShowMessageBox(&box, &button) == 0 && button == 1;
    m_captureAnswers.Add(site, isAllowed);
    return isAllowed;
}

void ClientEngine::Shutdown() {
    if (!m_kernel) return;
    m_kernel->SetWillShutdown();
    ReleaseGame();
    m_cache.reset();
    m_network.reset();
    m_options.Save();
    m_kernel->Shutdown();
    CapturePermission::SetQuestion(nullptr);
    m_kernel = nullptr;
    Log::SetOutputFile(nullptr);
}

void ClientEngine::SetClientType(int type) {
    m_clientType = type;
    if (m_network) m_network->SetClientType(type);
}

void ClientEngine::LoadPack(const String& packURI, const String& startUpPackURI,
                            const String& startUpConfigURI) {
    m_packURI = packURI;
    m_startUpPackURI = startUpPackURI;
    m_startUpConfigURI = startUpConfigURI;
    m_error.Empty();
    m_restartRequested = true;
    m_stopRequested = false;
    // What the host asks for from now on is for the new game.
    m_gameManager.ForgetRequests();
}

void ClientEngine::Pause(bool paused, Pauser pauser) {
    m_pausers = paused ? m_pausers | pauser : m_pausers & ~pauser;
    if (m_game) m_game->Pause(m_pausers != 0);
}

bool ClientEngine::IsStopped() const {
    if (m_stopRequested || !m_error.IsEmpty()) return true;
    const bool hasStarted = m_state == kLoadingPackRunning || m_state == kRunning;
    return hasStarted && !m_restartRequested && !m_game->IsRunning();
}

bool ClientEngine::IsVirtualKeyboardNeeded() const {
    const GamePlayer* user = m_game ? m_game->GetCurrentPlayer() : nullptr;
    return user && user->GetInterface() && user->GetInterface()->IsVirtualKeyboardNeeded();
}

void ClientEngine::Fail(MessageTable::Message message, const String& subject) {
    m_error = MessageTable::Get(message, subject.GetText());
    Log::Error(Log::kGeneral, m_error.GetText());
    m_state = kIdle;
}

}  // namespace Corvane::ClientCore
