#pragma once

#include "EngineCore/HighLevel/Object/ObjectAttributes.h"

namespace Corvane::EngineCore {

/// Makes an object the parent of others, which move with it. Each member's link to its parent holds the
/// reference.
class ObjectGroupAttributes : public ObjectAttributes {
public:
    ~ObjectGroupAttributes() override { RemoveAllSubObjects(true); }

    const Array<Object*>& GetSubObjects() const { return m_subObjects; }
    /// `Array::kNone` when the object is no member.
    uint32_t FindSubObjectIndex(Object* object) const { return m_subObjects.Search(object); }

    /// Takes the object from the group and the scene where it is now. Unless the index is that of a member,
    /// before which it goes, the object becomes the last one. False when the group belongs to the object, or
    /// lies too deep.
    /// With `keepGlobal` a member stays where it is in the world; otherwise its placement counts as relative
    /// to the new parent.
    bool AddSubObject(Object* object, bool keepGlobal, uint32_t index = Array<Object*>::kNone);
    /// Leaves the object in the scene.
    bool RemoveSubObject(Object* object, bool keepGlobal);
    void RemoveAllSubObjects(bool keepGlobal);
    void SetAllSubObjectsVisible(bool visible);

    bool Copy(const Object* source) override;
    bool SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified,
                                   bool skipModels) const override;
    bool SearchReferencedObjectModels(ObjectModels& models) const override;
    bool ComputeBoundingBox(Box& box) const override;

private:
    bool LoadContent(File& file, uint8_t version) override;
    bool SaveContent(File& file) override;

    Array<Object*> m_subObjects;
};

}  // namespace Corvane::EngineCore
