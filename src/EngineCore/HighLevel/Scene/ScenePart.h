#pragma once

#include "EngineCore/HighLevel/Object/ObjectAttributes.h"

namespace Corvane::EngineCore {

class Scene;

/// Base of what a scene has besides its objects and settings. Each kind has a section in the scene's file.
class ScenePart {
public:
    /// In the order in which a scene makes them.
    enum Kind : uint8_t {
        kSound,
        kNavigation,
        kDynamics,  ///< not stored
        kLightmaps,
        kSectors,
        kEdition,  ///< in the editor only
        kOcean,
        kTerrain,  ///< only in scenes with a terrain
        kKindCount,
    };

    ScenePart() = default;
    ScenePart(const ScenePart&) = delete;
    ScenePart& operator=(const ScenePart&) = delete;
    virtual ~ScenePart() = default;

    /// Set right after construction.
    Scene* GetScene() const { return m_scene; }
    void SetScene(Scene* scene) { m_scene = scene; }

    /// The content of the section. The version is that of the scene's file.
    virtual bool Load(File&, uint8_t /*version*/) { return true; }
    virtual bool Save(File&) { return true; }
    /// Takes over what the same part of another scene has.
    virtual bool Copy(const ScenePart&) { return true; }
    virtual void Clear() {}
    /// All of the scene has been loaded, and its objects are up to date.
    virtual void OnSceneLoaded() {}

    /// Called for physics, ocean and sound, in this order.
    virtual void RunOneFrame(float /*seconds*/) {}
    /// The scene begins anew. Called for physics and sound.
    virtual void Reinit() {}

    /// The editor keeps its objects in layers.
    virtual void OnObjectAdded(Object*) {}
    virtual void OnObjectRemoved(Object*) {}

    /// Append what is referred to; tell whether they added any.
    virtual bool SearchReferencedResources(uint32_t /*type*/, ResourceRefs&, bool /*onlyModified*/) const {
        return false;
    }
    virtual bool SearchReferencedObjectModels(ObjectModels&) const { return false; }

private:
    Scene* m_scene = nullptr;
};

}  // namespace Corvane::EngineCore
