#pragma once

#include <functional>
#include <memory>

#include "EngineCore/HighLevel/AI/AIStack.h"
#include "EngineCore/HighLevel/Game/FrameTimer.h"
#include "EngineCore/HighLevel/Game/GameEditionData.h"
#include "EngineCore/HighLevel/Game/GameOptions.h"
#include "EngineCore/HighLevel/Game/GamePlayer.h"
#include "EngineCore/HighLevel/Game/MessageManager.h"
#include "EngineCore/HighLevel/Rendering/FrameRenderer.h"
#include "EngineCore/LowLevel/Core/HashTable.h"
#include "EngineCore/LowLevel/Core/SharedLibrary.h"
#include "EngineCore/LowLevel/Resource/Resource.h"

namespace Corvane::EngineCore {

class ObjectModel;
class Scene;

/// The running game.
class Game : public RefCounter, public Allocated<Memory::kGeneral> {
public:
    /// As a runtime object's identifier: the next free one.
    static constexpr uint32_t kNextRuntimeObjectID = Object::kRuntimeIDBit;
    static constexpr uint32_t kFirstRuntimeObjectID = Object::kRuntimeIDBit + 8;

    struct SceneReference {
        String name;
        uint32_t flags;
    };
    /// What the game file tells; the game begins with it each time.
    struct Content {
        /// By which the players of a session know that theirs is the same game; 0 leaves that to its name.
        uint32_t sessionKey = 0;
        /// The AI models that run for the user at this device.
        Array<String> playerMainAIModels;
        /// Models of which the user gets an object each in every scene: the first is the main object, the
        /// first camera the main camera.
        Array<String> playerMainModels;
        Array<SceneReference> referencedScenes;
        /// Kept loaded while the game runs.
        ResourceRefs additionalResources;
        Array<String> additionalModels;
        GamePlayer::Environment playerInitialEnvironment;
        /// Folders of native plug-ins.
        Array<String> nativePlugins;
    };

    struct ReferencedScene {
        Ref<Scene> scene;
        uint32_t flags;
    };

    /// What the host does for the game. A missing service answers neutrally.
    struct HostCallbacks {
        std::function<bool(GamePlayer*, const String& environment)> saveEnvironment;
        std::function<bool(GamePlayer*, const String& environment)> loadEnvironment;
        std::function<bool(GamePlayer*, const String& environment, const String& variable)>
            saveEnvironmentVariable;
        std::function<bool(GamePlayer*, const String& environment, const String& variable)>
            loadEnvironmentVariable;
        std::function<bool(const String& name, const Buffer& image)> screenshot;
        std::function<void(uint32_t option, uint32_t value)> option;
        /// Gets the path of a movie file. False leaves it to the engine's own player.
        std::function<bool(const String& path)> playExternalOverlayMovie;
        std::function<void()> stopOverlayMovie;
        /// Without it, the host's movie is over as soon as frames run again.
        std::function<bool()> isOverlayMoviePlaying;
    };

    explicit Game(const String& name);

    const String& GetName() const { return m_name; }
    Content& GetContent() { return m_content; }
    HostCallbacks& GetHostCallbacks() { return m_hostCallbacks; }
    MessageManager* GetMessageManager() { return &m_messageManager; }
    AIStack* GetAIStack() { return &m_aiStack; }
    FrameTimer& GetFrameTimer() { return m_frameTimer; }
    const FrameTimer& GetFrameTimer() const { return m_frameTimer; }

    void SetPackPath(const String& path);
    /// Whether the user put it here. Only then may it load native code, and read what others have saved.
    void SetInstalled(bool installed) { m_isInstalled = installed; }
    bool IsInstalled() const { return m_isInstalled; }
    /// Up to the pack path's last '/', or "./".
    const String& GetPackDirectory() const { return m_packDirectory; }
    /// The path of a file that a script names, below the folder of the pack or the player's. Empty when it
    /// leads out of them, or to what isn't for this game. Whoever opens a file for a script asks this first.
    String GetInnerPath(const String& uri) const;
    /// Where such a file lies on the disk: beside the pack, or else in the player's folder.
    String FindFile(const String& uri) const;

    // Running.
    /// Starts the game, or goes on with a paused one.
    bool Run();
    /// Tells the scripts, then ends. False when the game doesn't run.
    bool Stop();
    /// Between `Stop` and `Run`: begins anew. Users and their environments stay.
    void Reset();
    void Pause(bool paused);
    bool IsRunning() const { return m_running; }
    bool IsPaused() const { return m_paused; }
    /// Taken at the next frame.
    void StopNextFrame() { m_stopRequested = true; }
    void RestartNextFrame() { m_restartRequested = true; }
    void RunOneFrame();

    // Options.
    uint32_t GetOption(uint32_t option) const { return option < kOptionCount ? m_options[option] : 0; }
    /// With `apply`, tells the host and brings the option into effect.
    void SetOption(uint32_t option, uint32_t value, bool apply);
    const RenderingOptions& GetRenderingOptions() const { return m_renderingOptions; }

    // Users.
    const IntegerHashTable<Ref<GamePlayer>>& GetPlayers() const { return m_players; }
    GamePlayer* GetPlayer(uint32_t id) const;
    /// The user at this device.
    GamePlayer* GetCurrentPlayer() const { return GetPlayer(m_currentPlayerID); }
    uint32_t GetCurrentPlayerID() const { return m_currentPlayerID; }
    /// The current user, or the one to come, has this identifier from now on.
    void SetDefaultPlayerID(uint32_t id);
    /// The user of that identifier, made when missing.
    GamePlayer* CreatePlayer(uint32_t id, bool local);
    void DestroyPlayer(uint32_t id);
    /// Scripts hear of those who have entered the session or the scene before anything that these have sent.
    void AnnounceNewUsers();

    // Scenes.
    /// By the CRC-32 of their names.
    const IntegerHashTable<ReferencedScene>& GetReferencedScenes() const { return m_referencedScenes; }
    Scene* GetReferencedScene(const String& name) const;
    void AddReferencedScene(const String& name, uint32_t flags);
    /// At the end of the frame, unless it is the current user's scene by then.
    void UnloadReferencedScene(uint32_t sceneID);
    Scene* GetCurrentPlayerScene() const { return m_currentPlayerScene; }
    void SetCurrentPlayerScene(Scene* scene);
    /// The scene is seen through the user's camera, when it has one.
    void PrepareCurrentPlayerCamera();
    bool StartCurrentPlayerScenePreloading(Scene* scene);
    /// 0 to 1, or -1 while no scene is being preloaded.
    float GetCurrentPlayerScenePreloadingStatus() const;

    // Objects.
    /// An object by its identifier and that of its scene, 0 for one that was made at run time.
    Object* GetObject(uint32_t objectID, uint32_t sceneID) const;
    /// A copy of the model's object, or an empty object without a model. The game holds its reference.
    Object* CreateRuntimeObject(ObjectModel* model, uint32_t id);
    /// One new object that looks like the group's members, and is drawn faster. Null when a member can
    /// change, or only some of them are colliders.
    Object* CombineRuntimeObjectGroup(Object* group, uint32_t id);
    /// Deferred, the object stays until the end of the frame. Recursive, the members of a group go with it.
    bool DestroyRuntimeObject(uint32_t id, bool deferred, bool recursive);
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
    /// Null while the host plays it.
    Resource* GetOverlayMovie() const { return m_overlayMovie; }
    /// Encodes the last frame as the name's ending says, TGA or BMP, for the cache or for the host.
    bool TakeScreenshot(const String& name, bool toTexture, uint16_t width, uint16_t height);

    // Native plug-ins.
    /// The one in the folder of that name below "Plugins/", beside the pack.
    bool RegisterNativePlugin(const String& name);
    /// One that is linked into the program.
    bool RegisterStaticallyLinkedNativePluginAt(uint32_t index);
    bool RegisterAllNativePlugins();
    void UnregisterAllNativePlugins();

    // The game file.
    bool Load();
    bool Save() const;
    bool Load(File& file, uint8_t version);
    bool Save(File& file) const;
    bool CreateEditionData();
    void DestroyEditionData() { m_editionData.reset(); }
    GameEditionData* GetEditionData() const { return m_editionData.get(); }

private:
    struct LoadedPlugin {
        String name;
        SharedLibrary library;
        bool isRegistered;
    };

    ~Game() override;

    void TakeRequests();
    void UpdateOverlayMovie();
    void UpdateUsers();
    void UpdateSceneUsers();
    void AnnounceNewSceneUsers();
    bool IsInCurrentPlayerScene(uint32_t userID) const;
    void RouteInput();
    void RunCurrentPlayer();
    void DeleteQueuedObjects();
    bool UnloadQueuedScenes();

    void Start();
    /// Lets go of everything but the users.
    void Clear();
    void ApplyOption(uint32_t option);
    void ApplyShadowsQuality(uint32_t quality);
    /// What a menu reads is what the renderer does.
    void TellShadowOptions();

    /// Tells the current user's AI models that take it.
    template <typename... Arguments>
    void SendEvent(AIEventName<sizeof...(Arguments)> event, Arguments... arguments) {
        GamePlayer* user = GetCurrentPlayer();
        if (!user) return;
        for (const AIInstance* instance : user->GetAIController()->GetAIInstances())
            m_messageManager.SendBuiltInEvent(*instance, event.text, float(arguments)...);
    }

    void UnloadScene(Scene& scene);
    /// At the end of the frame.
    bool IsUnloading(const Scene& scene) const;
    void CreatePlayerObjects(GamePlayer& user, Scene& scene);
    void RemoveRuntimeObject(uint32_t id);
    bool PlayOverlayMovie(const String& name, bool isFile);
    /// Where a plug-in's files lie; ends with '/'.
    String GetPluginFolder(const String& name) const;

    void SaveGeneralOptions(File& file) const;
    void LoadGeneralOptions(File& file);
    void SaveOptionsData(File& file) const;
    void LoadOptionsData(File& file);
    bool SaveEditionData(File& file) const;
    bool LoadEditionData(File& file, uint8_t version);

    String m_name;
    Content m_content;
    String m_packDirectory = "./";
    HostCallbacks m_hostCallbacks;
    MessageManager m_messageManager{this};
    AIStack m_aiStack;
    FrameTimer m_frameTimer;
    bool m_running = false;
    bool m_paused = false;
    bool m_stopRequested = false;
    bool m_restartRequested = false;
    uint32_t m_options[kOptionCount] = {};
    /// Bit n: option n has been set. The others are left to the host.
    uint64_t m_chosenOptions = 0;
    RenderingOptions m_renderingOptions;
    IntegerHashTable<Ref<GamePlayer>> m_players;
    uint32_t m_currentPlayerID = 0;
    /// The other users that the scripts know of.
    IntegerHashTable<uint32_t> m_sessionUsers;
    IntegerHashTable<ReferencedScene> m_referencedScenes;
    Array<uint32_t> m_scenesToUnload;
    Ref<Scene> m_currentPlayerScene;
    /// The scene's own camera, in whose place the user's stands meanwhile.
    Ref<Object> m_sceneCamera;
    Ref<Scene> m_preloadingScene;
    /// Made of the user's models for its scene.
    Array<uint32_t> m_playerObjects;
    IntegerHashTable<Ref<Object>> m_runtimeObjects;
    Array<uint32_t> m_objectsToDelete;
    uint32_t m_nextRuntimeObjectID = kFirstRuntimeObjectID;
    Array<Ref<Resource>> m_forcedResources;
    Array<Ref<ObjectModel>> m_forcedModels;
    String m_overlayMovieName;
    Ref<Resource> m_overlayMovie;
    bool m_isInstalled = true;
    bool m_hasRegisteredPlugins = false;
    Array<LoadedPlugin> m_plugins;
    std::unique_ptr<GameEditionData> m_editionData;
};

}  // namespace Corvane::EngineCore
