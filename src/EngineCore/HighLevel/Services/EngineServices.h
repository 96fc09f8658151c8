#pragma once

#include <functional>
#include <memory>

#include "EngineCore/HighLevel/Game/PlayerInterface.h"
#include "EngineCore/HighLevel/Services/LocationManager.h"
#include "EngineCore/HighLevel/Services/NetworkInfos.h"
#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/Buffer.h"
#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "EngineCore/LowLevel/Core/FileManager.h"
#include "EngineCore/LowLevel/Core/KernelDevice.h"
#include "EngineCore/LowLevel/Core/String.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

namespace VRNX {
class AIEngineAPI;
}

namespace Corvane::EngineCore {

class Game;
class GameFactory;
class ObjectFactory;
class ObjectModelFactory;
class Scene;
class SceneFactory;
class Script;
class ScriptAPI;

/// What games, scenes and scripts may ask of the running engine. The kernel creates, runs and ends it all.
class EngineServices {
public:
    using Mode = EngineEnvironment::Mode;

    /// The devices beside the graphics, in the order in which they are made. Whoever wants one of them asks
    /// its class, as in `SNDDevice::GetInstance`.
    enum Device : uint8_t {
        kInputDevice,
        kSoundDevice,
        kMoviePlayer,  ///< a `KernelMoviePlayer`
        kVideoDevice,
        kCameraZoneTracker,
        kWebView,
        kDeviceCount,
    };

    /// The host's services. A call without one logs a warning and answers neutrally.
    struct HostServices {
        std::function<void(const String& url, const String& target)> openURL;
        std::function<bool(const String& packURI, const String& configURI)> launchPack;
        std::function<void()> refreshEditorUI;

        std::function<void(const String& name, const String& url, const String& postData, bool stream)>
            addCacheFile;
        std::function<bool(const String& name)> deleteCacheFile;
        std::function<void(const String& name)> pauseCacheFileReceive;
        std::function<void(const String& name)> resumeCacheFileReceive;
        std::function<float(const String& name)> getCacheFileStatus;
        std::function<float(const String& name)> getCacheFileSendStatus;
        std::function<bool(const String& name, const Buffer& data)> createCacheFile;
        std::function<bool(const String& name, const String& url)> sendCacheFile;
        std::function<void()> clearCache;

        std::function<void(uint16_t port)> networkCreateHost;
        std::function<void(uint16_t port)> networkSearchLANServer;
        std::function<void(const String& url, const String& login, const String& password)>
            networkAuthenticate;
        std::function<void()> networkDisconnect;
    };

    /// Makes a game the current one while it lives. Whoever runs scripts outside the game's frame needs one.
    class CurrentGame {
    public:
        explicit CurrentGame(Game* game) : m_previous(GetInstance()->GetCurrentGame()) {
            GetInstance()->SetCurrentGame(game);
        }
        CurrentGame(const CurrentGame&) = delete;
        CurrentGame& operator=(const CurrentGame&) = delete;
        ~CurrentGame() { GetInstance()->SetCurrentGame(m_previous); }

    private:
        Game* m_previous;
    };

    /// Those of the kernel. Without one there is an instance, too, which has nothing to offer.
    static EngineServices* GetInstance();

    bool WillShutdown() const { return m_willShutdown; }
    Mode GetMode() const { return EngineEnvironment::Get().mode; }
    /// Whether the player runs within another program.
    bool IsEmbedded() const { return m_isEmbedded; }
    void SetEmbedded(bool embedded) { m_isEmbedded = embedded; }

    // Each is null while the kernel isn't initialised. Objects, models and resources know their factories.
    SceneFactory* GetSceneFactory() const { return m_sceneFactory.get(); }
    GameFactory* GetGameFactory() const { return m_gameFactory.get(); }
    FileManager* GetFileManager() const { return m_fileManager.get(); }
    ScriptAPI* GetScriptAPI() const { return m_scriptAPI.get(); }
    VRNX::AIEngineAPI* GetNativeAPI() const { return m_nativeAPI.get(); }
    LocationManager* GetLocationManager() const { return m_locationManager.get(); }
    NetworkInfos* GetNetworkInfos() const { return m_networkInfos.get(); }

    /// The device's step in a game frame, if there is that device.
    void UpdateDevice(Device device) {
        if (m_devices[device]) m_devices[device]->Update();
    }
    /// Calls a function for every device that there is, in their order.
    template <typename Call>
    void ForEachDevice(Call call) {
        for (const std::unique_ptr<KernelDevice>& device : m_devices) {
            if (device) call(*device);
        }
    }

    /// What one game has asked of them is not for the next.
    void ResetDevices();

    static void SetPlayerInterfaceCreator(PlayerInterface::Creator creator) {
        s_playerInterfaceCreator = creator;
    }
    static PlayerInterface::Creator GetPlayerInterfaceCreator() { return s_playerInterfaceCreator; }

    /// The game whose frame or script call is under way.
    Game* GetCurrentGame() const { return m_currentGame; }
    void SetCurrentGame(Game* game) { m_currentGame = game; }
    Scene* GetSceneToRenderOnMainRenderTarget() const { return m_sceneToRender; }
    void SetSceneToRenderOnMainRenderTarget(Scene* scene) { m_sceneToRender = scene; }
    Script* GetLastAIErrorScript() const;
    void SetLastAIErrorScript(Script* script);

    // Names and paths.
    const String& GetWorkPath() const { return EngineEnvironment::Get().workPath; }
    void SetWorkPath(const String& path);
    const String& GetPackName() const { return EngineEnvironment::Get().GetPackName(); }
    void PushPackName(const String& name);
    void PopPackName();

    // The host.
    HostServices& GetHostServices() { return m_host; }
    void OpenURL(const String& url, const String& target);
    void Install(const String& packURI);
    bool IsInstalled(const String& packURI);
    float GetInstallationStatus(const String& packURI);
    bool Launch(const String& packURI, const String& configURI);
    void RefreshEditorUI();

    // The download cache. Names are "file.ext"; the ending tells the folder.
    enum CacheFileProperty : uint32_t { kWidth = 1, kHeight = 2, kSize = 6 };
    void AddCacheFile(const String& name, const String& url, const String& postData, bool stream);
    bool CreateCacheFile(const String& name, const Buffer& data);
    bool SendCacheFile(const String& name, const String& url);
    bool DeleteCacheFile(const String& name);
    void PauseCacheFileReceive(const String& name);
    void ResumeCacheFileReceive(const String& name);
    void CancelCacheFileReceive(const String& name);
    float GetCacheFileStatus(const String& name);
    float GetCacheFileSendStatus(const String& name);
    bool OpenCacheFile(const String& name, File& file, bool streamed = false);
    bool GetCacheFileProperty(const String& name, uint32_t property, uint32_t& value);
    void ClearCache();

    // The network.
    void NetworkAuthenticate(const String& url, const String& login, const String& password);
    void NetworkDisconnect();
    void NetworkCreateHost(uint16_t port);
    void NetworkSearchLANServer(uint16_t port);

protected:
    EngineServices();
    EngineServices(const EngineServices&) = delete;
    EngineServices& operator=(const EngineServices&) = delete;
    ~EngineServices();

    static EngineServices* s_instance;

    bool m_willShutdown = false;
    std::unique_ptr<ObjectFactory> m_objectFactory;
    std::unique_ptr<ObjectModelFactory> m_objectModelFactory;
    std::unique_ptr<ResourceFactory> m_resourceFactory;
    std::unique_ptr<SceneFactory> m_sceneFactory;
    std::unique_ptr<GameFactory> m_gameFactory;
    std::unique_ptr<KernelDevice> m_devices[kDeviceCount];
    std::unique_ptr<ScriptAPI> m_scriptAPI;
    std::unique_ptr<VRNX::AIEngineAPI> m_nativeAPI;
    std::unique_ptr<FileManager> m_fileManager;
    std::unique_ptr<LocationManager> m_locationManager;
    std::unique_ptr<NetworkInfos> m_networkInfos;
    HostServices m_host;
    Game* m_currentGame = nullptr;
    Scene* m_sceneToRender = nullptr;
    Ref<Script> m_lastAIErrorScript;

private:
    /// Where the game's file layout puts a cache file; empty, with a warning, for a name without a proper
    /// ending and for one that leads out of the game's folder.
    static String GetCachePath(const String& name);
    /// The same for whoever needs the file itself: waits for a long recording that is still on its way there.
    static String FinishCacheFile(const String& name);

    static PlayerInterface::Creator s_playerInterfaceCreator;

    bool m_isEmbedded = false;
};

}  // namespace Corvane::EngineCore
