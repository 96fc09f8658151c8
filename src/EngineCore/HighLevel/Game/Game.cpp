#include "EngineCore/HighLevel/Game/Game.h"

#include <algorithm>

#include "EngineCore/HighLevel/Game/GameFactory.h"
#include "EngineCore/HighLevel/Model/ObjectModel.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/HighLevel/Services/EngineServices.h"
#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

namespace {

void PauseDevices(bool paused) {
    EngineServices::GetInstance()->ForEachDevice([paused](KernelDevice& device) { device.Pause(paused); });
}

}  // namespace

Game::Game(const String& name) : m_name(name) {
    CreateEditionData();
    EngineServices* services = EngineServices::GetInstance();
    m_aiStack.LoadScriptAPI(services->GetScriptAPI());
    m_aiStack.LoadNativeAPI(services->GetNativeAPI());

    // What scripts read here. No quality of shadows is quite that with which games begin.
    TellShadowOptions();
    m_options[kOptionDynamicShadowsQuality] = 2;
    m_options[kOptionAudioMasterVolume] = 255;
    m_options[kOptionTerrainsQuality] = 4;
    m_options[kOptionTexturesAnisotropyLevel] = 1;
    m_options[kOptionRenderingEnabled] = 1;
    m_options[kOptionMaxEventBouncesPerFrame] = 16;
}

Game::~Game() {
    // A host that is called meanwhile may hold it for a while, but must not find it any more.
    AddRef();
    if (GameFactory* factory = EngineServices::GetInstance()->GetGameFactory()) factory->RemoveGame(this);
    const EngineServices::CurrentGame current(this);
    Clear();
    while (!m_players.IsEmpty()) DestroyPlayer(m_players.GetKeyAt(0));
    UnregisterAllNativePlugins();
}

void Game::SetPackPath(const String& path) {
    m_packDirectory = String(path).Replace('\\', '/').TrimAfterLastSlash();
    if (m_packDirectory.IsEmpty()) m_packDirectory = "./";
    // The address of a site alone.
    if (m_packDirectory.EndsBy("://")) m_packDirectory = path + "/";
}

String Game::GetInnerPath(const String& uri) const {
    String path = uri;
    FileUtils::ConvertToValidFileName(path);
    // `File` finds a file behind one more '/', too.
    path.TrimRight("/");
    const String* const folders[] = {&m_packDirectory, &EngineEnvironment::Get().workPath};
    for (const String* folder : folders) {
        if (!folder->IsEmpty() && path.BeginsBy(*folder)) path.RemoveData(0, folder->GetLength());
    }
    // A game that nobody has installed here could send away what it reads. On the disk, nothing is its own.
    const auto isThere = [&](const String* folder) { return FileUtils::FileExists(*folder + path); };
    const bool isOpen =
        FileUtils::StaysInside(path) && (m_isInstalled || std::ranges::none_of(folders, isThere));
    return isOpen ? path : String();
}

String Game::FindFile(const String& uri) const {
    const String path = GetInnerPath(uri);
    if (path.IsEmpty()) return path;
    const String besidePack = m_packDirectory + path;
    return FileUtils::FileExists(besidePack) ? besidePack : EngineEnvironment::Get().workPath + path;
}

bool Game::Run() {
    const EngineServices::CurrentGame current(this);
    if (m_paused) Pause(false);
    if (!m_running) Start();
    return m_running;
}

void Game::Start() {
    if (!std::exchange(m_hasRegisteredPlugins, true)) RegisterAllNativePlugins();
    for (const SceneReference& scene : m_content.referencedScenes)
        AddReferencedScene(scene.name, scene.flags);
    for (const ResourceRef& resource : m_content.additionalResources) {
        ForceResourceToBeLoaded(Resource::Type(resource.type), resource.name, true);
    }
    for (const String& model : m_content.additionalModels) ForceObjectModelToBeLoaded(model, true);

    m_running = true;
    PauseDevices(false);
    // The devices know those of the last game, or none any more.
    for (const GameOption option : {kOptionViewportRotation, kOptionAudioMasterVolume,
                                    kOptionTexturesAnisotropyLevel, kOptionDumpShaders}) {
        ApplyOption(option);
    }
    if (GamePlayer* user = CreatePlayer(m_currentPlayerID, true)) {
        user->GetAIController()->Reinit();
        if (user->GetInterface()) user->GetInterface()->Reset();
    }
    m_frameTimer.Restart();
}

bool Game::Stop() {
    if (!m_running) return false;
    const EngineServices::CurrentGame current(this);
    SendEvent("onApplicationWillQuit");
    m_messageManager.FlushAIMessages();
    StopOverlayMovie();
    m_running = m_paused = m_stopRequested = m_restartRequested = false;
    PauseDevices(true);
    return true;
}

void Game::Pause(bool paused) {
    if (!m_running || paused == m_paused) return;
    const EngineServices::CurrentGame current(this);
    if (paused) {
        // No frame delivers it any more.
        SendEvent("onApplicationWillPause");
        m_messageManager.FlushAIMessages();
    }
    m_paused = paused;
    PauseDevices(paused);
    if (paused) return;
    SendEvent("onApplicationHasResumed");
    m_frameTimer.Restart();
}

void Game::Reset() {
    const EngineServices::CurrentGame current(this);
    Clear();
    m_frameTimer.SetTotalFrameTime(0);
    m_frameTimer.SetFrameTimeFactor(1);
    m_aiStack.Reinit();
    EngineServices::GetInstance()->ResetDevices();
}

void Game::Clear() {
    m_messageManager.RemoveAllMessages();
    StopOverlayMovie();
    SetCurrentPlayerScene(nullptr);
    m_preloadingScene = nullptr;
    m_sessionUsers.RemoveAll(true);
    m_scenesToUnload.RemoveAll(true);
    // Whoever hears that one is unloaded may ask for another.
    const IntegerHashTable<ReferencedScene> scenes = std::move(m_referencedScenes);
    for (const ReferencedScene& reference : scenes.GetValues()) UnloadScene(*reference.scene);
    while (!m_runtimeObjects.IsEmpty()) RemoveRuntimeObject(m_runtimeObjects.GetKeyAt(0));
    m_objectsToDelete.RemoveAll(true);
    m_forcedResources.RemoveAll(true);
    m_forcedModels.RemoveAll(true);
}

bool Game::CreateEditionData() {
    m_editionData.reset(new GameEditionData);
    return m_editionData != nullptr;
}

}  // namespace Corvane::EngineCore
