#pragma once

#include "EngineCore/LowLevel/Core/Memory.h"

namespace Corvane::EngineCore {

class Object;

/// Base of what makes an object a camera, a light, a shape…
class ObjectAttributes {
public:
    virtual ~ObjectAttributes() = default;

    Object* GetObject() const { return m_object; }
    void SetObject(Object* object) { m_object = object; }

private:
    Object* m_object = nullptr;
};

}  // namespace Corvane::EngineCore
