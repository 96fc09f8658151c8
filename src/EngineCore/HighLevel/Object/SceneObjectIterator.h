#pragma once

#include "EngineCore/HighLevel/Object/Object.h"

namespace Corvane::EngineCore {

/// Walks through the objects of a scene that are of one of some types.
class SceneObjectIterator {
public:
    explicit SceneObjectIterator(const Scene& scene) : m_scene(&scene) {}

    /// Type 0 finds the objects without any type. Null at the end.
    Object* GetFirstObject(uint32_t types);
    Object* GetNextObject();

private:
    const Scene* m_scene;
    const Array<Object*>* m_objects = nullptr;
    uint32_t m_next = 0;
    uint32_t m_types = Object::kTypeAny;
};

}  // namespace Corvane::EngineCore
