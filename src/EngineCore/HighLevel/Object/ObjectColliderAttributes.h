#pragma once

#include "EngineCore/HighLevel/Object/ObjectAttributes.h"

namespace Corvane::EngineCore {

class SceneDynamicsManager;

/// Makes an object's mesh something that others collide with: the scene's physics world has static shapes for
/// it while the object is in the scene.
class ObjectColliderAttributes : public ObjectAttributes {
public:
    ~ObjectColliderAttributes() override;

    const Array<uint32_t>& GetSceneStaticGeomIDs() const { return m_geomIDs; }
    /// For the physics world, when it has made or removed a shape.
    void AddSceneStaticGeomID(uint32_t id) { m_geomIDs.AddIfNotPresent(id); }
    void RemoveSceneStaticGeomID(uint32_t id) { m_geomIDs.Remove(id); }

    void EnableSceneStaticGeoms(bool enable);
    bool AreSceneStaticGeomsEnabled() const { return m_areGeomsEnabled; }
    /// Whether only an active object can be collided with.
    void SetDisableWhenObjectInactive(bool disable);
    bool IsDisabledWhenObjectInactive() const { return m_isDisabledWhenInactive; }

    bool Copy(const Object* source) override;
    void OnObjectSceneWillChange() override;
    void OnObjectSceneChanged() override;
    void OnObjectUpdate() override;
    void OnObjectActivate() override;
    void OnObjectDeactivate() override;
    bool ComputeBoundingBox(Box& box) const override;

private:
    bool LoadContent(File& file, uint8_t version) override;
    bool SaveContent(File& file) override;

    /// Null when the object is in no scene, and while the scene has no physics world.
    SceneDynamicsManager* GetDynamicsManager() const;
    void CreateSceneStaticGeoms(SceneDynamicsManager& manager);

    bool m_isDisabledWhenInactive = false;
    bool m_areGeomsEnabled = true;
    Array<uint32_t> m_geomIDs;
    /// That of the object when the shapes were made.
    Vector3 m_scale;
};

}  // namespace Corvane::EngineCore
