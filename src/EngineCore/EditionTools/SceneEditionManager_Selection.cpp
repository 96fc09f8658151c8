#include "EngineCore/EditionTools/SceneEditionManager.h"

#include "EngineCore/HighLevel/Object/ObjectFactory.h"
#include "EngineCore/HighLevel/Object/ObjectGroupAttributes.h"
#include "EngineCore/HighLevel/Scene/Scene.h"

namespace Corvane::EngineCore {

namespace {

/// The first of a row of objects that a walk stops at, or the end.
template <typename Iterator>
Iterator FindMatch(Iterator begin, Iterator end, Object::Type type, bool skipChildren) {
    return std::find_if(begin, end, [=](const Object* object) {
        return object->MatchesType(type) && !(skipChildren && object->GetParent());
    });
}

/// An object that was placed in a parent stands where it would if it were still there.
void LeavePlaceOf(Object* parent, Object* object) {
    object->GetTransform().SetParent(&parent->GetTransform(), false);
    object->GetTransform().SetParent(nullptr, true);
}

}  // namespace

uint32_t SceneEditionManager::SearchSelectedObjectCount(Object::Type type) const {
    return uint32_t(std::count_if(m_selectedObjects.begin(), m_selectedObjects.end(),
                                  [=](const Object* object) { return object->MatchesType(type); }));
}

bool SceneEditionManager::AreAllSelectedObjectsOfClass(Object::Type type) const {
    return SearchSelectedObjectCount(type) == GetSelectedObjectCount();
}

bool SceneEditionManager::IsSelectionMatchingPattern(SelectionPattern pattern) const {
    switch (pattern) {
        case kNothingSelected:
            return m_selectedObjects.IsEmpty();
        case kOneSelected:
            return GetSelectedObjectCount() == 1;
        case kGroupSelected:
            return IsWholeGroupSelected();
        case kManySelected:
            return GetSelectedObjectCount() > 1;
        case kMainObjectSelected:
            return IsObjectSelected(m_mainObject);
        case kAnyGroupSelected:
            return SearchSelectedObjectCount(Object::kTypeGroup) > 0;
    }
    return false;
}

bool SceneEditionManager::IsWholeGroupSelected() const {
    if (m_selectedObjects.IsEmpty()) return false;
    // All others can only descend from the topmost one.
    const Object* top = m_selectedObjects[0];
    for (const Object* object = top; object; object = object->GetParent()) {
        if (IsObjectSelected(object)) top = object;
    }
    return top->HasType(Object::kTypeGroup) &&
           std::all_of(m_selectedObjects.begin(), m_selectedObjects.end(),
                       [=](const Object* object) { return object == top || top->IsAncestorOf(object); });
}

Object* SceneEditionManager::GetFirstSelectedObject(Object::Type type, bool skipChildren) const {
    Object* const* end = m_selectedObjects.end();
    Object* const* object = FindMatch(m_selectedObjects.begin(), end, type, skipChildren);
    return object == end ? nullptr : *object;
}

Object* SceneEditionManager::GetLastSelectedObject(Object::Type type, bool skipChildren) const {
    const auto end = std::make_reverse_iterator(m_selectedObjects.begin());
    const auto object =
        FindMatch(std::make_reverse_iterator(m_selectedObjects.end()), end, type, skipChildren);
    return object == end ? nullptr : *object;
}

Object* SceneEditionManager::GetNextSelectedObject(Object* current, Object::Type type,
                                                   bool skipChildren) const {
    // A walk goes on where it was.
    const bool isAtCursor =
        m_selectionCursor < GetSelectedObjectCount() && m_selectedObjects[m_selectionCursor] == current;
    const uint32_t place = isAtCursor ? m_selectionCursor : m_selectedObjects.Search(current);
    if (place == m_selectedObjects.kNone) return nullptr;
    Object* const* end = m_selectedObjects.end();
    Object* const* next = FindMatch(m_selectedObjects.begin() + place + 1, end, type, skipChildren);
    if (next == end) return nullptr;
    m_selectionCursor = uint32_t(next - m_selectedObjects.begin());
    return *next;
}

bool SceneEditionManager::IsObjectSelected(const Object* object) {
    return object && object->GetEditionData() &&
           object->GetEditionData()->flags & ObjectEditionData::kSelected;
}

void SceneEditionManager::SelectObject(Object* object, bool select) {
    if (!object) return;
    const bool isInGroup = groupMode == kWholeGroups && object->GetParent();
    if (isInGroup && selectionMode != kSelectOne) return;
    if (isInGroup) {
        while (object->GetParent()) object = object->GetParent();
        select = !IsObjectSelected(object);
    }
    if (groupMode == kWholeGroups && object->HasType(Object::kTypeGroup))
        SetGroupSelected(object, select);
    else
        SetSelected(object, select, false);
}

void SceneEditionManager::ToggleObjectSelection(Object* object) {
    SelectObject(object, !IsObjectSelected(object));
}

void SceneEditionManager::SetGroupSelected(Object* group, bool select) {
    if (!group || !group->HasType(Object::kTypeGroup)) return;
    for (Object* member : group->GetGroupAttributes()->GetSubObjects()) {
        SetSelected(member, select, true);
        SetGroupSelected(member, select);
    }
    SetSelected(group, select, false);
}

void SceneEditionManager::SetSelected(Object* object, bool selected, bool isInGroup) {
    if (!IsOfScene(object)) return;
    ObjectEditionData* data = object->GetEditionData();
    const bool wasSelected = data->flags & ObjectEditionData::kSelected;
    if (selected) {
        // What comes from files may be marked, but not listed.
        if (!wasSelected || m_selectedObjects.Search(object) == m_selectedObjects.kNone)
            m_selectedObjects.Add(object);
        data->flags |= ObjectEditionData::kSelected;
        if (isInGroup) data->flags |= ObjectEditionData::kSelectedInGroup;
    } else {
        if (wasSelected) m_selectedObjects.Remove(object);
        data->flags &= ~(ObjectEditionData::kSelected | ObjectEditionData::kSelectedInGroup);
    }
    ComputeToolConstraints();
}

void SceneEditionManager::ClearObjectSelection(bool allObjects) {
    const Array<Object*>* objects = &m_selectedObjects;
    if (allObjects && GetScene()) objects = &GetScene()->GetObjectList(Object::kTypeAny);
    for (const Object* object : *objects) {
        if (ObjectEditionData* data = object->GetEditionData())
            data->flags &= ~(ObjectEditionData::kSelected | ObjectEditionData::kSelectedInGroup);
    }
    m_selectedObjects.RemoveAll(false);
    ComputeToolConstraints();
}

void SceneEditionManager::RebuildObjectSelectionFromScene() {
    ClearObjectSelection(false);
    if (!GetScene()) return;
    for (Object* object : GetScene()->GetObjectList(Object::kTypeAny)) {
        if (IsObjectSelected(object)) m_selectedObjects.Add(object);
    }
}

Ref<Object> SceneEditionManager::CreateCopy(const Object& source) {
    const auto copy = Ref<Object>::Adopt(Object::GetFactory()->CreateObject(&source, 0));
    if (copy && source.GetParent()) LeavePlaceOf(source.GetParent(), copy);
    return copy;
}

void SceneEditionManager::BackupObjectSelection() {
    ClearObjectSelectionBackup();
    for (const Object* object : m_selectedObjects) {
        // Groups bring their members along.
        if (groupMode == kWholeGroups && object->GetParent()) continue;
        if (Ref<Object> copy = CreateCopy(*object)) m_copyBuffer.Add(std::move(copy));
    }
}

bool SceneEditionManager::SetObjectAsToBeDeleted(Object* object) {
    if (!IsOfScene(object)) return false;
    DeletedObject& deleted = m_deletedObjects.emplace_back();
    RememberParts(object, deleted.parts);
    if (Object* parent = object->GetParent()) {
        ObjectGroupAttributes* group = parent->GetGroupAttributes();
        deleted.parent = parent;
        deleted.placeInParent = group->FindSubObjectIndex(object);
        group->RemoveSubObject(object, false);
    }
    return GetScene()->RemoveObject(object, true);
}

void SceneEditionManager::RememberParts(Object* object, std::vector<DeletedObject::Part>& parts) {
    const Layer* layer = GetLayer(GetObjectLayer(object));
    parts.push_back({object, GetScene()->GetTagOfObject(object), layer ? layer->id : kNone,
                     layer ? layer->objects.Search(object) : kNone});
    SetObjectLayer(object, ObjectEditionData::kNoLayer);
    if (!object->HasType(Object::kTypeGroup)) return;
    for (Object* member : object->GetGroupAttributes()->GetSubObjects()) {
        // What left the scene alone has no layer to go back to.
        if (IsOfScene(member)) RememberParts(member, parts);
    }
}

Object* SceneEditionManager::RestoreLastToBeDeletedObject() {
    Scene* scene = GetScene();
    if (!scene || m_deletedObjects.empty()) return nullptr;
    const DeletedObject deleted = std::move(m_deletedObjects.back());
    m_deletedObjects.pop_back();
    Object* object = deleted.parts[0].object;

    for (const DeletedObject::Part& part : deleted.parts) {
        // Somebody else may have got the identifier since.
        if (!part.object->GetScene() && !scene->AddObject(part.object, false))
            scene->AddObject(part.object, true);
    }
    if (deleted.parent && deleted.parent->GetScene() == scene) {
        // It may have ceased to be a group when others left it.
        deleted.parent->CreateAttributes(Object::kTypeGroup);
        deleted.parent->GetGroupAttributes()->AddSubObject(object, false, deleted.placeInParent);
    } else if (deleted.parent) {
        LeavePlaceOf(deleted.parent, object);
    }
    // The last one was the first to leave its layer's list to the others.
    for (auto part = deleted.parts.rbegin(); part != deleted.parts.rend(); ++part) {
        if (!IsOfScene(part->object)) continue;
        const auto layer = std::find_if(m_layers.begin(), m_layers.end(), [&](const Layer& candidate) {
            return candidate.id == part->layerID;
        });
        if (part->layerID == kNone)
            MoveToLayer(part->object, ObjectEditionData::kNoLayer, kNone);
        else if (layer == m_layers.end())
            MoveToLayer(part->object, m_defaultLayer, kNone);
        else
            MoveToLayer(part->object, uint16_t(layer - m_layers.begin()), part->placeInLayer);
        if (!part->tag.IsEmpty()) scene->AddObjectTag(part->tag, part->object->GetID());
    }
    object->Update(true);
    return object;
}

void SceneEditionManager::ReleaseToBeDeletedObjects() {
    m_deletedObjects = {};
}

}  // namespace Corvane::EngineCore
