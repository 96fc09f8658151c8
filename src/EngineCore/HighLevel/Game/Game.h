#pragma once

#include <functional>
#include <memory>

#include "EngineCore/HighLevel/AI/AIStack.h"
#include "EngineCore/HighLevel/Game/FrameTimer.h"
#include "EngineCore/HighLevel/Game/GameEditionData.h"
#include "EngineCore/HighLevel/Game/GameOptions.h"
#include "EngineCore/HighLevel/Game/GamePlayer.h"
#include "EngineCore/HighLevel/Game/MessageManager.h"
#include "EngineCore/LowLevel/Core/HashTable.h"
#include "EngineCore/LowLevel/Core/SharedLibrary.h"
#include "EngineCore/LowLevel/Resource/Resource.h"

namespace Corvane::EngineCore {

class Object;
class ObjectModel;
class Scene;

/// The running game.
class Game : public RefCounter, public Allocated<Memory::kGeneral> {
public:
    /// Marks the identifiers of objects that are made while the game runs.
    static constexpr uint32_t kRuntimeObjectBit = 0x80000000;
    /// As a runtime object's identifier: the next free one.
    static constexpr uint32_t kNextRuntimeObjectID = 0x80000000;

    struct ReferencedScene {
        Ref<Scene> scene;
        uint32_t flags;
    };

    /// What the host does for the game. A missing service answers neutrally.
    struct HostCallbacks {
        std::function<bool(GamePlayer*, const String& environment)> saveEnvironment;
        std::function<bool(GamePlayer*, const String& environment)> loadEnvironment;
        std::function<bool(GamePlayer*, const String& environment, const String& variable)> saveEnvironmentVariable;
        std::function<bool(GamePlayer*, const String& environment, const String& variable)> loadEnvironmentVariable;
        std::function<bool(const String& name, const Buffer& image)> screenshot;
        std::function<void(uint32_t option, uint32_t value)> option;
        std::function<bool(const String& path)> playExternalOverlayMovie;
        std::function<void()> stopOverlayMovie;
    };

    explicit Game(const String& name);

    const String& GetName() const { return m_name; }
    HostCallbacks& GetHostCallbacks() { return m_hostCallbacks; }
    MessageManager* GetMessageManager() { return &m_messageManager; }
    AIStack* GetAIStack() { return &m_aiStack; }
    FrameTimer& GetFrameTimer() { return m_frameTimer; }
    const FrameTimer& GetFrameTimer() const { return m_frameTimer; }

    void SetPackPath(const String& path);
    const String& GetPackPath() const { return m_packPath; }
    /// Up to the pack path's last '/', or "./".
    const String& GetPackDirectory() const { return m_packDirectory; }

    // Running.
    bool Run();
    bool Stop();
    void Pause(bool paused);
    bool IsRunning() const { return m_running; }
    bool IsPaused() const { return m_paused; }
    /// Taken at the next frame.
    void StopNextFrame() { m_stopRequested = true; }
    void RestartNextFrame() { m_restartRequested = true; }
    void RunOneFrame();
    /// Sends a built-in event to the current user's AI models that take it.
    void SendOnApplicationMessage(const char* handlerName);

    // Options.
    uint32_t GetOption(uint32_t option) const { return option < kOptionCount ? m_options[option] : 0; }
    /// With `apply`, tells the host and brings the option into effect.
    void SetOption(uint32_t option, uint32_t value, bool apply);

    // Users.
    const IntegerHashTable<GamePlayer*>& GetPlayers() const { return m_players; }
    GamePlayer* GetPlayer(uint32_t id) const;
    GamePlayer* GetCurrentPlayer() const { return GetPlayer(m_currentPlayerID); }
    uint32_t GetCurrentPlayerID() const { return m_currentPlayerID; }
    void SetDefaultPlayerID(uint32_t id) { m_defaultPlayerID = id; }
    GamePlayer* CreatePlayer(uint32_t id, bool local);
    void DestroyPlayer(uint32_t id);

    // Scenes.
    const IntegerHashTable<ReferencedScene>& GetReferencedScenes() const { return m_referencedScenes; }
    Scene* GetReferencedScene(const String& name) const;
    void AddReferencedScene(const String& name, uint32_t flags);
    void UnloadReferencedScene(uint32_t sceneID);
    Scene* GetCurrentPlayerScene() const { return m_currentPlayerScene; }
    void SetCurrentPlayerScene(Scene* scene);
    bool StartCurrentPlayerScenePreloading(Scene* scene);
    float GetCurrentPlayerScenePreloadingStatus() const;

    // Objects.
    /// An object by its identifier and that of its scene, 0 for an object made at run time that is in none.
    Object* GetObject(uint32_t objectID, uint32_t sceneID) const;
    Object* CreateRuntimeObject(ObjectModel* model, uint32_t id);
    bool DestroyRuntimeObject(uint32_t id, bool deferred, bool recursive);
    /// One object whose mesh is that of a whole group of static shapes, or null.
    Object* CombineRuntimeObjectGroup(Object* group, uint32_t id);
    void ForceObjectModelToBeLoaded(const String& name, bool keep);
    void ForceResourceToBeLoaded(Resource::Type type, const String& name, bool keep);

    // The current user's environment.
    bool SaveCurrentPlayerEnvironment();
    bool LoadCurrentPlayerEnvironment(const String& name);
    bool SaveCurrentPlayerEnvironmentVariable(const String& name);
    bool LoadCurrentPlayerEnvironmentVariable(const String& name);
    void SetCurrentPlayerEnvironmentURL(const String& url);
    const String& GetCurrentPlayerEnvironmentURL() const;
    void SetCurrentPlayerEnvironmentMethod(uint8_t method);

    // Pictures.
    bool PlayOverlayMovie(const String& name);
    bool PlayOverlayExternalMovie(const String& path);
    void StopOverlayMovie();
    /// Empty while no full-screen movie plays.
    const String& GetOverlayMovieName() const { return m_overlayMovieName; }
    bool TakeScreenshot(const String& name, bool toTexture, uint16_t width, uint16_t height);

    // Native plug-ins.
    bool RegisterNativePlugin(const String& name);
    bool RegisterAllNativePlugins();
    void UnregisterAllNativePlugins();

    // The game file.
    bool Load();
    bool Save();
    bool Save(File& file) const;
    bool Load(File& file, uint8_t version);
    GameEditionData* GetEditionData() const { return m_editionData.get(); }

private:
    struct LoadedPlugin {
        String name;
        SharedLibrary library;
    };

    ~Game() override;

    String m_name;
    String m_packPath;
    String m_packDirectory;
    HostCallbacks m_hostCallbacks;
    MessageManager m_messageManager{this};
    AIStack m_aiStack;
    FrameTimer m_frameTimer;
    bool m_running = false;
    bool m_paused = false;
    bool m_stopRequested = false;
    bool m_restartRequested = false;
    uint32_t m_options[kOptionCount] = {};
    IntegerHashTable<GamePlayer*> m_players;
    uint32_t m_currentPlayerID = 0;
    uint32_t m_defaultPlayerID = 0;
    IntegerHashTable<ReferencedScene> m_referencedScenes;
    Scene* m_currentPlayerScene = nullptr;
    Scene* m_preloadingScene = nullptr;
    IntegerHashTable<Ref<Object>> m_runtimeObjects;
    uint32_t m_nextRuntimeObjectID = 0x80000008;
    String m_overlayMovieName;
    Array<LoadedPlugin> m_plugins;
    std::unique_ptr<GameEditionData> m_editionData;
};

}  // namespace Corvane::EngineCore
