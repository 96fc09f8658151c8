#pragma once

#include <memory>

#include "EngineCore/HighLevel/Object/Object.h"
#include "EngineCore/LowLevel/Core/Pool.h"

namespace Corvane::EngineCore {

/// Makes and destroys all objects. Those it makes have one reference, for the caller.
class ObjectFactory : public Allocated<Memory::kGeneral> {
public:
    ObjectFactory();
    ~ObjectFactory();
    static ObjectFactory* GetInstance();

    // Null without memory. An identifier other than 0 is given to the object and counts on through its
    // members.
    Object* CreateObject(uint32_t types, uint32_t id);
    /// Like the model's template. Without a model, an object of no type.
    Object* CreateObject(const ObjectModel* model, uint32_t id);
    /// A copy of another object, or null without one.
    Object* CreateObject(const Object* source, uint32_t id);
    /// For `Object::Release`.
    void RemoveObject(Object* object);

    /// Numbers an object and, depth first, the members of a group; gives the first identifier left over.
    uint32_t RecursivelyAssignID(Object* object, uint32_t id);

    void DumpContent() const;

private:
    /// Enough for most scenes; further objects come from the heap.
    static constexpr uint32_t kPoolSize = 1024;

    std::unique_ptr<Pool<Object>> m_pool = std::make_unique<Pool<Object>>();
};

}  // namespace Corvane::EngineCore
