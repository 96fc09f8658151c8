#include "EngineCore/HighLevel/Object/SceneObjectIterator.h"

#include "EngineCore/HighLevel/Scene/Scene.h"

namespace Corvane::EngineCore {

Object* SceneObjectIterator::GetFirstObject(uint32_t types) {
    m_types = types;
    m_objects = &m_scene->GetObjectList(types);
    m_next = 0;
    return GetNextObject();
}

Object* SceneObjectIterator::GetNextObject() {
    while (m_objects && m_next < m_objects->GetCount()) {
        Object* object = (*m_objects)[m_next++];
        if (object->MatchesType(m_types)) return object;
    }
    return nullptr;
}

}  // namespace Corvane::EngineCore
