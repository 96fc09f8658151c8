#pragma once

#include <functional>
#include <memory>

#include "ClientCore/Cache/CacheManager.h"
#include "ClientCore/Engine/MessageTable.h"
#include "ClientCore/Engine/OptionsManager.h"
#include "ClientCore/Game/GameManager.h"
#include "ClientCore/Network/NetworkManager.h"
#include "EngineCore/Kernel/Kernel.h"

namespace Corvane::ClientCore {

/// The client shell's root. It starts the kernel, brings the game of a pack to run, drives both frame by
/// frame, and ends them in order.
class ClientEngine {
public:
    /// The way from a pack's address to its running game. The pack that the player starts with may be a
    /// loader, which installs the application pack and launches it.
    enum State : uint8_t {
        kIdle = 0,
        kLoadingPackDownloading = 1,
        kLoadingPackRunning = 2,
        kApplicationPackRequested = 3,
        kWaitingForEnvironment = 4,
        kRunning = 5,
    };
    enum ClientType { kEmbedded = 0, kStandalone = 1 };
    /// The host's window, and the game's part of it in pixels.
    struct Container {
        void* window = nullptr;
        int left = 0;
        int top = 0;
        int right = 0;
        int bottom = 0;
    };
    /// What the game asks of the host.
    struct HostCallbacks {
        std::function<void(const EngineCore::String& url, const EngineCore::String& target)> openURL;
        /// False leaves the movie to the engine.
        std::function<bool(const EngineCore::String& path)> playOverlayMovie;
        std::function<void()> stopOverlayMovie;
    };

    ClientEngine() = default;
    ClientEngine(const ClientEngine&) = delete;
    ClientEngine& operator=(const ClientEngine&) = delete;
    ~ClientEngine() { Shutdown(); }

    /// Once. False when the kernel runs already.
    bool Init(const EngineCore::String& dataPath);
    void Shutdown();

    void SetGraphicContainer(const Container& container);
    void SetInputContainer(const Container& container);
    const Container& GetInputContainer() const { return m_inputContainer; }
    /// The window that is all the game's and has the focus, or null. Its pointer goes where a game puts the
    /// mouse.
    void SetFocusedWindow(const void* window);
    /// An option ends only what an option has begun.
    void SetFullscreen(bool fullscreen, bool isOption = false);
    void SetClientType(int type);
    /// Of the configuration file. False when there is no such option.
    bool SetOption(const EngineCore::String& name, const EngineCore::String& value);
    /// Of the running game and of those to come.
    void SetGameOption(uint32_t option, uint32_t value);
    HostCallbacks& GetHostCallbacks() { return m_hostCallbacks; }

    /// The next frames load the pack and run its game. A loader finds the other two addresses in its user's
    /// environment: those of the pack to launch, and of its configuration.
    void LoadPack(const EngineCore::String& packURI, const EngineCore::String& startUpPackURI,
                  const EngineCore::String& startUpConfigURI);
    /// False when there is nothing to do but wait.
    bool RunOneFrame();
    void Stop() { m_stopRequested = true; }
    /// Stops the game at once, and saves what there is to save.
    void EndGame();
    /// Who wants the game to stand still. It goes on when none does, and so does one that starts meanwhile.
    enum Pauser : uint8_t { kHost = 1, kMinimizedWindow = 2 };
    void Pause(bool paused, Pauser pauser = kHost);
    /// Whether the game has ended, was stopped, or could not start.
    bool IsStopped() const;
    /// In one sentence, what kept the last pack from running; empty when nothing did.
    const EngineCore::String& GetError() const { return m_error; }
    /// How much of the pack that is on its way has come, from 0 to 1; 1 when none is.
    float GetLoadingProgress() const;
    /// Tells the user what keeps a game from running.
    void Fail(MessageTable::Message message, const EngineCore::String& subject);

    /// Whether the user is to type into the game's interface.
    bool IsVirtualKeyboardNeeded() const;

    State GetState() const { return m_state; }
    EngineCore::Game* GetGame() const { return m_game; }
    GameManager& GetGameManager() { return m_gameManager; }
    /// Null while the client doesn't run.
    NetworkManager* GetNetworkManager() { return m_network.get(); }

private:
    /// A pack on its way to run. Without a file it is still being downloaded.
    struct Pack {
        std::unique_ptr<EngineCore::PakFile> file;
        /// Or its address.
        EngineCore::String path;
        EngineCore::String gameName;
    };

    void RegisterHostServices();
    /// Whether the game may see and hear its user, who is asked once for each site.
    bool MayCapture();

    // The way to a game.

    void RestartLoading();
    /// Begins to download one that is elsewhere.
    void RequestPack(const EngineCore::String& uri);
    void UpdateLoading();
    void UpdateLoadingPack();
    void UpdateApplicationPack();
    /// What is wrong with the pack, or `kNoMessage`.
    MessageTable::Message FindPack(const EngineCore::String& uri, Pack& pack) const;
    static MessageTable::Message OpenPack(const EngineCore::String& path, uint32_t offset, Pack& pack);
    bool LoadGame(Pack& pack);
    /// Takes the application's configuration, from a server or from a file; from one site alone if it is
    /// given.
    void RequestEnvironment(const EngineCore::String& path, const EngineCore::String& site);
    void StartGame(State state);
    void ReleaseGame();
    /// A relative address in full.
    EngineCore::String CompleteAddress(const EngineCore::String& uri) const;
    /// Where a file lies that the running game names. What the host named itself may lie anywhere.
    EngineCore::String FindGameFile(const EngineCore::String& uri) const;
    void PassStartUpOptions();

    // Options.

    void ApplyOption(OptionsManager::Option option);
    void ApplyOptions();
    void StartGraphics();
    void StopGraphics();
    void StartDevices();
    void ApplyGameOptions();
    void OnGameOption(uint32_t option, uint32_t value);
    void CheckRendering();

    /// This, the network and the cache are null while the client doesn't run.
    EngineCore::Kernel* m_kernel = nullptr;
    OptionsManager m_options;
    GameManager m_gameManager;
    std::unique_ptr<NetworkManager> m_network;
    std::unique_ptr<CacheManager> m_cache;
    HostCallbacks m_hostCallbacks;

    Container m_graphicContainer;
    Container m_inputContainer;
    const void* m_focusedWindow = nullptr;
    bool m_fullscreen = false;
    bool m_isFullscreenOption = false;
    /// Whether the window was, before full screen.
    bool m_isMaximized = false;
    int m_clientType = kStandalone;
    EngineCore::IntegerHashTable<uint32_t> m_gameOptions;

    State m_state = kIdle;
    /// Where a game goes on whose launch of another pack fails.
    State m_stateBeforeLaunch = kIdle;
    bool m_restartRequested = false;
    bool m_stopRequested = false;
    uint8_t m_pausers = 0;
    EngineCore::String m_error;
    EngineCore::String m_packURI;
    EngineCore::String m_startUpPackURI;
    EngineCore::String m_startUpConfigURI;
    /// What the running game has launched.
    EngineCore::String m_applicationPackURI;
    EngineCore::String m_applicationConfigURI;
    EngineCore::Ref<EngineCore::Game> m_game;
    uint32_t m_renderingErrors = 0;
    /// What the user has said, by site.
    EngineCore::StringHashTable<bool> m_captureAnswers;
};

}  // namespace Corvane::ClientCore
