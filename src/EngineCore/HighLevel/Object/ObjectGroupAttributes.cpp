#include "EngineCore/HighLevel/Object/ObjectGroupAttributes.h"

#include <algorithm>

#include "EngineCore/HighLevel/Object/ObjectFactory.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

namespace {

/// Of the hierarchy from the object downwards, itself included.
uint32_t CountLevels(const Object& object) {
    uint32_t below = 0;
    if (object.HasType(Object::kTypeGroup)) {
        for (const Object* member : object.GetGroupAttributes()->GetSubObjects())
            below = std::max(below, CountLevels(*member));
    }
    return below + 1;
}

}  // namespace

bool ObjectGroupAttributes::AddSubObject(Object* object, bool keepGlobal, uint32_t index) {
    Object* group = GetObject();
    if (object->GetParent() == group) return true;
    // A group can't be below itself.
    if (object == group || object->IsAncestorOf(group)) return false;
    uint32_t levels = CountLevels(*object);
    for (const Object* above = group; above; above = above->GetParent()) ++levels;
    if (levels > Object::kMaxNesting) {
        Log::WarningF(Log::kGeneral, "An object can't lie in more than %u others", Object::kMaxNesting - 1);
        return false;
    }

    // Its old links may have held the last references.
    const Ref<Object> hold = object;
    Scene* scene = group->GetScene();
    if (object->GetScene() != scene) {
        if (object->GetScene()) object->GetScene()->RemoveObject(object, true);
        if (scene) scene->AddObject(object);
    }
    if (Object* parent = object->GetParent())
        parent->GetGroupAttributes()->RemoveSubObject(object, keepGlobal);
    if (!m_subObjects.InsertAt(std::min(index, m_subObjects.GetCount()), object)) return false;
    object->SetParent(group, keepGlobal);
    group->GetTransform().MarkDirty();
    return true;
}

bool ObjectGroupAttributes::RemoveSubObject(Object* object, bool keepGlobal) {
    if (!m_subObjects.Remove(object)) return false;
    object->SetParent(nullptr, keepGlobal);
    GetObject()->GetTransform().MarkDirty();
    return true;
}

void ObjectGroupAttributes::RemoveAllSubObjects(bool keepGlobal) {
    Array<Object*> members;
    members.Swap(m_subObjects);
    for (Object* member : members) member->SetParent(nullptr, keepGlobal);
    GetObject()->GetTransform().MarkDirty();
}

void ObjectGroupAttributes::SetAllSubObjectsVisible(bool visible) {
    for (Object* member : m_subObjects) member->SetStatus(Object::kStatusVisible, visible);
}

bool ObjectGroupAttributes::LoadContent(File& file, uint8_t) {
    uint32_t count;
    file >> count;
    // A section that doesn't begin is the end, whatever the count says.
    for (uint32_t i = 0; i < count && file.BeginReadSection(); ++i) {
        if (file.GetCurrentSectionSize() > 0) {
            const auto member = Ref<Object>::Adopt(Object::GetFactory()->CreateObject(Object::kTypeDummy, 0));
            if (member && member->Load(file)) AddSubObject(member, false);
        }
        file.EndReadSection();
    }
    return true;
}

bool ObjectGroupAttributes::SaveContent(File& file) {
    const auto isStored = [](const Object* member) { return !member->IsTemporary(); };
    file << uint32_t(std::count_if(m_subObjects.begin(), m_subObjects.end(), isStored));
    for (const Object* member : m_subObjects) {
        if (!isStored(member) || !file.BeginWriteSection()) continue;
        member->Save(file);
        file.EndWriteSection();
    }
    return true;
}

bool ObjectGroupAttributes::Copy(const Object* source) {
    // All copies are there before a member goes: the source may be one. Then none may change, either.
    Array<Ref<Object>> copies;
    for (const Object* member : source->GetGroupAttributes()->GetSubObjects())
        copies.Add(Ref<Object>::Adopt(Object::GetFactory()->CreateObject(member, 0)));
    const bool canStay = !GetObject()->IsAncestorOf(source);
    const Array<Object*> oldMembers = m_subObjects;
    for (uint32_t i = 0; i < oldMembers.GetCount(); ++i) {
        Object* member = oldMembers[i];
        Scene* scene = member->GetScene();
        const Ref<Object> copy = canStay && i < copies.GetCount() ? copies[i] : nullptr;
        if (copy && copy->GetTypes() == member->GetTypes()) {
            // Scripts, tags and layers know it, and its maker by the name that it has in the scene.
            const String name = scene ? member->GetName() : copy->GetName();
            member->Copy(*copy, true);
            member->SetName(name);
            copies[i] = member;
            if (scene) {
                member->Update(true);
                // It has taken over the template's fade, too.
                scene->EndDistanceFade(member);
            }
            continue;
        }
        // The others don't stay behind in the scene.
        if (scene) scene->RemoveObject(member, true);
        RemoveSubObject(member, true);
    }
    for (uint32_t i = 0; i < copies.GetCount(); ++i) {
        if (copies[i]) AddSubObject(copies[i], false, i);
    }
    return true;
}

bool ObjectGroupAttributes::SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified,
                                                      bool skipModels) const {
    const uint32_t oldCount = refs.GetCount();
    for (const Object* member : m_subObjects)
        member->SearchReferencedResources(type, refs, onlyModified, skipModels);
    return refs.GetCount() > oldCount;
}

bool ObjectGroupAttributes::SearchReferencedObjectModels(ObjectModels& models) const {
    const uint32_t oldCount = models.GetCount();
    for (const Object* member : m_subObjects) member->SearchReferencedObjectModels(models);
    return models.GetCount() > oldCount;
}

bool ObjectGroupAttributes::ComputeBoundingBox(Box& box) const {
    if (m_subObjects.IsEmpty()) return false;
    box = Box::Nothing();
    for (const Object* member : m_subObjects) box.Extend(member->GetBoundingBox());
    return true;
}

}  // namespace Corvane::EngineCore
