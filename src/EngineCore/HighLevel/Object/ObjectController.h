#pragma once

#include "EngineCore/LowLevel/Core/File.h"
#include "EngineCore/LowLevel/Resource/ResourceRef.h"

namespace Corvane::EngineCore {

class Object;

/// Base of what makes an object act. `ObjectControllerKind.h` lists the classes.
class ObjectController {
public:
    explicit ObjectController(Object* object) : m_object(object) {}
    ObjectController(const ObjectController&) = delete;
    ObjectController& operator=(const ObjectController&) = delete;
    virtual ~ObjectController() = default;

    Object* GetObject() const { return m_object; }

    /// One section of the object's record, whose version decides what is in it.
    virtual bool Load(File& file, uint8_t version) = 0;
    virtual bool Save(File& file) const = 0;
    /// Takes over the settings of a controller of the same kind.
    virtual bool Copy(const ObjectController& source) = 0;
    /// False when it has nothing to work with. An object gives up such a controller after loading.
    virtual bool IsUseful() const { return true; }
    /// Appends what the controller refers to; tells whether it added any.
    virtual bool SearchReferencedResources(uint32_t /*type*/, ResourceRefs&, bool /*onlyModified*/) const {
        return false;
    }

    /// Every frame while the object is active. There may be no camera.
    virtual void RunOneFrame(float /*seconds*/, const Object* /*camera*/) {}
    virtual void OnObjectActivate() {}
    virtual void OnObjectDeactivate() {}
    /// The object's global placement has changed.
    virtual void OnObjectUpdate() {}
    virtual void Reinit() {}

private:
    Object* m_object;
};

}  // namespace Corvane::EngineCore
