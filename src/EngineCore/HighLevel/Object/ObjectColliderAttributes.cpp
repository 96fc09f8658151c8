#include "EngineCore/HighLevel/Object/ObjectColliderAttributes.h"

#include "EngineCore/HighLevel/Dynamics/SceneDynamicsManager.h"
#include "EngineCore/HighLevel/Scene/Scene.h"

namespace Corvane::EngineCore {

ObjectColliderAttributes::~ObjectColliderAttributes() {
    ObjectColliderAttributes::OnObjectSceneWillChange();
}

SceneDynamicsManager* ObjectColliderAttributes::GetDynamicsManager() const {
    const Scene* scene = GetObject() ? GetObject()->GetScene() : nullptr;
    return scene ? scene->GetDynamicsManager() : nullptr;
}

void ObjectColliderAttributes::EnableSceneStaticGeoms(bool enable) {
    SceneDynamicsManager* manager = GetDynamicsManager();
    if (!manager) return;
    for (uint32_t id : m_geomIDs) manager->EnableStaticGeom(id, enable);
    m_areGeomsEnabled = enable;
}

void ObjectColliderAttributes::SetDisableWhenObjectInactive(bool disable) {
    if (disable == m_isDisabledWhenInactive) return;
    m_isDisabledWhenInactive = disable;
    const bool isInactive = GetObject() && !GetObject()->HasRuntime(Object::kRuntimeActive);
    EnableSceneStaticGeoms(!(disable && isInactive));
}

void ObjectColliderAttributes::OnObjectActivate() {
    if (m_isDisabledWhenInactive) EnableSceneStaticGeoms(true);
}

void ObjectColliderAttributes::OnObjectDeactivate() {
    if (m_isDisabledWhenInactive) EnableSceneStaticGeoms(false);
}

void ObjectColliderAttributes::OnObjectSceneWillChange() {
    SceneDynamicsManager* manager = GetDynamicsManager();
    if (manager && !m_geomIDs.IsEmpty()) manager->RemoveObjectStaticGeom(GetObject());
}

void ObjectColliderAttributes::CreateSceneStaticGeoms(SceneDynamicsManager& manager) {
    m_scale = GetObject()->GetTransform().ComputeGlobalScale();
    manager.CreateObjectStaticGeom(GetObject());
    if (!m_areGeomsEnabled) EnableSceneStaticGeoms(false);
}

void ObjectColliderAttributes::OnObjectSceneChanged() {
    if (SceneDynamicsManager* manager = GetDynamicsManager()) CreateSceneStaticGeoms(*manager);
}

void ObjectColliderAttributes::OnObjectUpdate() {
    SceneDynamicsManager* manager = GetDynamicsManager();
    if (!manager) return;
    // Shapes can be moved and turned, but not scaled.
    if (m_scale != GetObject()->GetTransform().ComputeGlobalScale()) return CreateSceneStaticGeoms(*manager);
    for (uint32_t id : m_geomIDs) manager->UpdateStaticGeom(id);
}

bool ObjectColliderAttributes::LoadContent(File& file, uint8_t version) {
    uint32_t flags = 0;
    if (version >= 43) file >> flags;
    m_isDisabledWhenInactive = flags & 1;
    return true;
}

bool ObjectColliderAttributes::SaveContent(File& file) {
    file << uint32_t(m_isDisabledWhenInactive);
    return true;
}

bool ObjectColliderAttributes::Copy(const Object* source) {
    SetDisableWhenObjectInactive(source->GetColliderAttributes()->IsDisabledWhenObjectInactive());
    // The object has the other's shape by now.
    if (SceneDynamicsManager* manager = GetDynamicsManager()) CreateSceneStaticGeoms(*manager);
    return true;
}

bool ObjectColliderAttributes::ComputeBoundingBox(Box& box) const {
    box = {};
    return true;
}

}  // namespace Corvane::EngineCore
