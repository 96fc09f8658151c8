#pragma once

#include "EngineCore/LowLevel/Core/Box.h"
#include "EngineCore/LowLevel/Core/File.h"
#include "EngineCore/LowLevel/Core/Memory.h"
#include "EngineCore/LowLevel/Resource/Resource.h"

namespace Corvane::EngineCore {

class Object;
class ObjectModel;

using ObjectModels = Array<ObjectModel*>;

/// Base of what makes an object a camera, a light, a shape… The object creates it and tells it what happens.
class ObjectAttributes : public Allocated<Memory::kGeneral> {
public:
    ObjectAttributes() = default;
    ObjectAttributes(const ObjectAttributes&) = delete;
    ObjectAttributes& operator=(const ObjectAttributes&) = delete;
    virtual ~ObjectAttributes() = default;

    /// Set right after construction, before `OnObjectChanged`.
    Object* GetObject() const { return m_object; }
    void SetObject(Object* object) { m_object = object; }

    /// One section of the object's record, whose version decides what is in it.
    virtual bool Load(File& file, uint8_t version);
    bool Save(File& file);
    /// Takes over the attributes that another object has of the same type.
    virtual bool Copy(const Object*) { return true; }

    /// Append what is referred to; tell whether they added any.
    virtual bool SearchReferencedResources(uint32_t /*type*/, ResourceRefs&, bool /*onlyModified*/,
                                           bool /*skipModels*/) const {
        return false;
    }
    virtual bool SearchReferencedObjectModels(ObjectModels&) const { return false; }

    virtual void OnObjectModelChanged() {}
    virtual void OnObjectParentChanged() {}
    virtual void OnObjectSceneWillChange() {}
    virtual void OnObjectSceneChanged() {}
    /// The object's global placement has changed.
    virtual void OnObjectUpdate() {}
    virtual void OnObjectReinit() {}
    /// Called for sfx attributes only.
    virtual void OnObjectRunOneFrame(float /*seconds*/) {}
    virtual void OnObjectChanged() {}
    /// These two are called for collider attributes only.
    virtual void OnObjectActivate() {}
    virtual void OnObjectDeactivate() {}

    /// The global bounds; false when there are none. Never called for cameras and colliders.
    virtual bool ComputeBoundingBox(Box& box) const = 0;

protected:
    // What is in that section.

    virtual bool LoadContent(File& file, uint8_t version) = 0;
    virtual bool SaveContent(File& file) = 0;

private:
    Object* m_object = nullptr;
};

}  // namespace Corvane::EngineCore
