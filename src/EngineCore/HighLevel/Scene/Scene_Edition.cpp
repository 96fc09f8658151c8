#include "EngineCore/HighLevel/Scene/Scene.h"

#include "EngineCore/EditionLevel/ObjectEditionData.h"
#include "EngineCore/HighLevel/Model/ObjectModelFactory.h"
#include "EngineCore/HighLevel/Object/ObjectFactory.h"
#include "EngineCore/HighLevel/Object/ObjectGroupAttributes.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

namespace {

void CopyIDs(const Object& from, Object* to) {
    to->SetID(from.GetID());
    if (!from.HasType(Object::kTypeGroup) || !to->HasType(Object::kTypeGroup)) return;
    const Array<Object*>& members = from.GetGroupAttributes()->GetSubObjects();
    const Array<Object*>& copies = to->GetGroupAttributes()->GetSubObjects();
    for (uint32_t i = 0; i < std::min(members.GetCount(), copies.GetCount()); ++i)
        CopyIDs(*members[i], copies[i]);
}

}  // namespace

void Scene::RebuildObjectsNames() {
    for (Object* object : m_objects.GetValues()) {
        if (object->GetModel()) object->SetName(object->GetModel()->GetName());
    }
    for (Object* object : m_objects.GetValues()) object->SetName(GenerateValidObjectName(object->GetName()));
}

Ref<ObjectModel> Scene::CreateObjectModel() {
    Array<Object*> objects;
    SearchObjectsIf(Object::kTypeAny, objects, [](const Object* object) {
        return !object->IsTemporary() && !object->HasStatus(Object::kStatusLeftOutOfModels) &&
               !object->GetParent();
    });
    if (objects.IsEmpty()) {
        Log::Warning(Log::kDebug, "Cannot create an empty object model");
        return nullptr;
    }
    if (objects.GetCount() == 1) {
        Object* object = objects[0];
        if (object->GetModel()) {
            Log::Warning(Log::kDebug, "Cannot create an object model for an object that already have one");
            return nullptr;
        }
        object->CreateModel();
        return object->GetModel();
    }
    const auto model =
        Ref<ObjectModel>::Adopt(ObjectModel::GetFactory()->CreateObjectModel(Object::kTypeGroup));
    if (!model || !model->GetDefaultObject()) {
        Log::Warning(Log::kDebug, "Cannot create object model : unknown reason");
        return nullptr;
    }
    // The scene keeps its objects.
    for (const Object* object : objects) {
        const auto copy = Ref<Object>::Adopt(Object::GetFactory()->CreateObject(object, 0));
        if (copy) model->GetDefaultObject()->GetGroupAttributes()->AddSubObject(copy, true);
    }
    return model;
}

bool Scene::Copy(const Scene& source) {
    if (&source == this) return true;
    StopPreloading();
    Clear();
    if (source.GetPart(ScenePart::kTerrain)) CreateTerrain();
    for (ScenePart::Kind kind :
         {ScenePart::kTerrain, ScenePart::kNavigation, ScenePart::kSound, ScenePart::kSectors})
        CopyPart(source, kind);

    for (const Object* object : source.m_objects.GetValues()) {
        if (object->GetParent()) continue;
        const auto copy = Ref<Object>::Adopt(Object::GetFactory()->CreateObject(object, 0));
        if (!copy) continue;
        CopyIDs(*object, copy);
        AddObject(copy, false);
    }
    ComputeNextValidObjectID();
    for (uint32_t i = 0; i < source.m_tags.GetCount(); ++i)
        AddObjectTag(source.m_tags.GetKeyAt(i), source.m_tags.GetValueAt(i)->GetID());
    if (const Object* camera = source.m_activeCamera) SetActiveCamera(GetObjectWithID(camera->GetID()));

    m_settings = source.m_settings;
    for (ScenePart::Kind kind : {ScenePart::kLightmaps, ScenePart::kEdition, ScenePart::kOcean})
        CopyPart(source, kind);
    return true;
}

void Scene::CopyPart(const Scene& source, ScenePart::Kind kind) {
    const ScenePart* part = source.GetPart(kind);
    if (m_parts[kind] && part) m_parts[kind]->Copy(*part);
    m_storedSections[kind] = source.m_storedSections[kind];
}

}  // namespace Corvane::EngineCore
