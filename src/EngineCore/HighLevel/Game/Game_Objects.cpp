#include "EngineCore/HighLevel/Game/Game.h"

#include "EngineCore/HighLevel/Model/ObjectModelFactory.h"
#include "EngineCore/HighLevel/Object/ObjectFactory.h"
#include "EngineCore/HighLevel/Object/ObjectGroupAttributes.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/HighLevel/Services/EngineServices.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

namespace Corvane::EngineCore {

namespace {

/// Calls a function for an object and, when it is a group, for all objects in it.
template <typename Call>
void ForEachInHierarchy(Object* object, Call call) {
    call(object);
    if (!object->HasType(Object::kTypeGroup)) return;
    for (Object* member : object->GetGroupAttributes()->GetSubObjects()) ForEachInHierarchy(member, call);
}

/// Holds or lets go of what a factory loads by name.
template <typename T, typename Get, typename Search>
void Keep(Array<Ref<T>>& kept, bool keep, Get get, Search search) {
    if (!keep) {
        kept.Remove(search());
    } else if (const Ref<T> loaded = Ref<T>::Adopt(get())) {
        kept.AddIfNotPresent(loaded);
    }
}

}  // namespace

Object* Game::GetObject(uint32_t objectID, uint32_t sceneID) const {
    if (sceneID == 0) {
        const Ref<Object>* object = m_runtimeObjects.Get(objectID);
        return object ? object->Get() : nullptr;
    }
    const ReferencedScene* reference = m_referencedScenes.Get(sceneID);
    return reference && reference->scene->IsLoaded() ? reference->scene->GetObjectWithID(objectID) : nullptr;
}

Object* Game::CreateRuntimeObject(ObjectModel* model, uint32_t id) {
    if (!(id & Object::kRuntimeIDBit)) {
        Log::Warning(Log::kDebug, "Trying to create a runtime object without the ID runtime flag... ignored");
        return nullptr;
    }
    ObjectFactory* factory = Object::GetFactory();
    const auto object = Ref<Object>::Adopt(factory->CreateObject(model, 0));
    if (!object) {
        Log::Warning(Log::kDebug,
                     "Could not create a runtime object : model not found or object pool is full...");
        return nullptr;
    }

    // The members of a group take the identifiers that follow.
    const bool takesNext = id == kNextRuntimeObjectID;
    bool isFree;
    do {
        if (takesNext) id = m_nextRuntimeObjectID;
        const uint32_t end = factory->RecursivelyAssignID(object, id);
        // After two thousand million objects, identifiers begin again.
        if (takesNext) m_nextRuntimeObjectID = end & Object::kRuntimeIDBit ? end : kFirstRuntimeObjectID;
        isFree = true;
        ForEachInHierarchy(object, [&](const Object* part) {
            isFree &= part->GetID() & Object::kRuntimeIDBit && !m_runtimeObjects.Contains(part->GetID());
        });
    } while (!isFree && takesNext);
    if (!isFree) {
        Log::Warning(Log::kDebug, "Could not create a runtime object : ID already in use...");
        return nullptr;
    }
    ForEachInHierarchy(object, [&](Object* part) { m_runtimeObjects.Add(part->GetID(), part); });
    return object;
}

bool Game::DestroyRuntimeObject(uint32_t id, bool deferred, bool recursive) {
    if (!(id & Object::kRuntimeIDBit)) {
        Log::Warning(Log::kDebug, "Trying to delete a non-runtime object... ignored");
        return false;
    }
    const Ref<Object> object = GetObject(id, 0);
    if (!object || object->HasRuntime(Object::kRuntimeBeingDestroyed)) return true;

    object->SetRuntime(Object::kRuntimeBeingDestroyed, true);
    if (object->HasType(Object::kTypeGroup)) {
        if (recursive) {
            const Array<Object*> members = object->GetGroupAttributes()->GetSubObjects();
            for (const Object* member : members) DestroyRuntimeObject(member->GetID(), deferred, true);
        }
        object->GetGroupAttributes()->RemoveAllSubObjects(true);
        object->DestroyAttributes(Object::kTypeGroup);
    }
    for (GamePlayer* user : m_players.GetValues()) user->InvalidateObjectReferences(object);

    if (deferred)
        m_objectsToDelete.Add(id);
    else
        RemoveRuntimeObject(id);
    return true;
}

void Game::DeleteQueuedObjects() {
    for (uint32_t id : m_objectsToDelete) RemoveRuntimeObject(id);
    m_objectsToDelete.RemoveAll(false);
}

void Game::RemoveRuntimeObject(uint32_t id) {
    const Ref<Object> object = GetObject(id, 0);
    if (!object) return;
    m_runtimeObjects.Remove(id);
    Object* parent = object->GetParent();
    if (parent && parent->HasType(Object::kTypeGroup))
        parent->GetGroupAttributes()->RemoveSubObject(object, true);
    if (Scene* scene = object->GetScene()) {
        if (scene->GetActiveCamera() == object) scene->SetActiveCamera(nullptr);
        scene->RemoveObject(object, false);
    }
    object->InvalidateHandles();
}

void Game::ForceObjectModelToBeLoaded(const String& name, bool keep) {
    ObjectModelFactory* factory = ObjectModel::GetFactory();
    Keep(
        m_forcedModels, keep, [&] { return factory->GetObjectModel(name); },
        [&] { return factory->SearchObjectModel(name); });
}

void Game::ForceResourceToBeLoaded(Resource::Type type, const String& name, bool keep) {
    ResourceFactory* factory = Resource::GetFactory();
    Keep(
        m_forcedResources, keep, [&] { return factory->GetResource(type, name); },
        [&] { return factory->SearchResource(type, name); });
}

}  // namespace Corvane::EngineCore
