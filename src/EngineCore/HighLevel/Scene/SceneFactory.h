#pragma once

#include <functional>

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/String.h"

namespace Corvane::EngineCore {

class Scene;

/// The registry of scenes. It holds no references: whoever asks for a scene releases it.
class SceneFactory : public Allocated<Memory::kGeneral> {
public:
    using Callback = std::function<void(const String& name)>;

    /// The path of a scene's file below the work path. In a game, the folders in its name stand before
    /// "Scenes/". What was saved since lies where `GetSavePath` says, and comes first.
    static String GetFilePath(const String& name);
    static String GetSavePath(const String& name) { return "Scenes/" + name + ".scn"; }

    // These give a scene with one reference for the caller, or null. It is not loaded.

    /// The registered scene of that name, which is made when needed.
    Scene* GetScene(const String& name);
    /// Null when there is such a scene already.
    Scene* CreatePersistantScene(const String& name);
    /// A scene that can't be found by its name.
    Scene* CreateTemporaryScene(const String& name = {});

    /// Names a scene, which gets an identifier by it. False when a registered scene has the name.
    bool SetScenePersistant(Scene* scene, const String& name);
    bool RemoveScene(Scene* scene) { return m_scenes.Remove(scene); }
    /// In the order in which they were made.
    const Array<Scene*>& GetScenes() const { return m_scenes; }

    // The host may hear of scenes that come and go.

    void SetSceneLoadedCallback(Callback callback) { m_sceneLoaded = std::move(callback); }
    void SetSceneUnloadedCallback(Callback callback) { m_sceneUnloaded = std::move(callback); }
    void OnSceneLoaded(const Scene& scene) const;
    void OnSceneUnloaded(const Scene& scene) const;

    void DumpContent() const;

private:
    Scene* SearchScene(const String& name) const;

    Array<Scene*> m_scenes;
    Callback m_sceneLoaded;
    Callback m_sceneUnloaded;
};

}  // namespace Corvane::EngineCore
