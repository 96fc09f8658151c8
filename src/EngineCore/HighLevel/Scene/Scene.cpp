#include "EngineCore/HighLevel/Scene/Scene.h"

#include "EngineCore/EditionLevel/ObjectEditionData.h"
#include "EngineCore/HighLevel/Animation/AnimController.h"
#include "EngineCore/HighLevel/Navigation/SceneNavigationManager.h"
#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectFactory.h"
#include "EngineCore/HighLevel/Object/ObjectGroupAttributes.h"
#include "EngineCore/HighLevel/Scene/SceneFactory.h"
#include "EngineCore/HighLevel/Scene/SceneOcean.h"
#include "EngineCore/HighLevel/Services/EngineServices.h"
#include "EngineCore/HighLevel/Terrain/Terrain.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

namespace {

/// Long enough to end every fade at once.
constexpr float kAnyFadeTime = 1000;

}  // namespace

Scene::Scene() : m_headerKind(EngineEnvironment::Get().resourceHeaderKind) {
    const bool isEdited = EngineEnvironment::Get().mode == EngineEnvironment::Mode::kEditor;
    for (int i = 0; i < ScenePart::kKindCount; ++i) {
        const auto kind = ScenePart::Kind(i);
        if (kind != ScenePart::kTerrain && (kind != ScenePart::kEdition || isEdited)) CreatePart(kind);
    }
}

Scene::~Scene() {
    // Whoever hears that it is unloaded must not find it any more.
    if (GetFactory()) GetFactory()->RemoveScene(this);
    StopPreloading();
    Clear();
    if (!m_name.IsEmpty()) Log::MessageF(Log::kGeneral, "Closed Scene '%s'", m_name.GetText());
}

SceneFactory* Scene::GetFactory() {
    return EngineServices::GetInstance()->GetSceneFactory();
}

bool Scene::SetPersistant(const String& name) {
    return GetFactory()->SetScenePersistant(this, name);
}

bool Scene::CreatePart(ScenePart::Kind kind) {
    if (s_partCreators[kind]) SetPart(kind, s_partCreators[kind]());
    return GetPart(kind);
}

void Scene::SetPart(ScenePart::Kind kind, std::unique_ptr<ScenePart> part) {
    m_parts[kind] = std::move(part);
    m_storedSections[kind].Empty(true);
    if (m_parts[kind]) m_parts[kind]->SetScene(this);
}

SceneNavigationManager* Scene::GetNavigationManager() const {
    return static_cast<SceneNavigationManager*>(GetPart(ScenePart::kNavigation));
}

SceneOcean* Scene::GetOcean() const {
    return static_cast<SceneOcean*>(GetPart(ScenePart::kOcean));
}

Terrain* Scene::GetTerrain() const {
    return static_cast<Terrain*>(GetPart(ScenePart::kTerrain));
}

void Scene::Clear() {
    RemoveAllPlayers();
    SetActiveCamera(nullptr);
    EngineServices* services = EngineServices::GetInstance();
    if (services->GetSceneToRenderOnMainRenderTarget() == this)
        services->SetSceneToRenderOnMainRenderTarget(nullptr);

    for (ScenePart::Kind kind : {ScenePart::kOcean, ScenePart::kLightmaps, ScenePart::kNavigation,
                                 ScenePart::kSectors, ScenePart::kEdition, ScenePart::kSound}) {
        if (m_parts[kind]) m_parts[kind]->Clear();
    }
    RemoveAllObjects();
    DestroyTerrain();
    if (m_parts[ScenePart::kDynamics]) m_parts[ScenePart::kDynamics]->Clear();
    for (Buffer& section : m_storedSections) section.Empty(true);

    m_settings.Clear();
    m_loaded = m_paused = false;
    m_sensorPairs.RemoveAll(true);
    if (GetFactory()) GetFactory()->OnSceneUnloaded(*this);
}

void Scene::Reinit() {
    Log::MessageF(Log::kLoadSave, "Reinitializing scene '%s'", m_name.GetText());
    for (Object* object : m_objects.GetValues()) {
        object->Reinit();
        UpdateSector(object);
    }
    for (ScenePart::Kind kind : {ScenePart::kDynamics, ScenePart::kSound}) {
        if (m_parts[kind]) m_parts[kind]->Reinit();
    }
    Log::MessageF(Log::kGeneral, "Scene '%s' reinitialized", m_name.GetText());
}

bool Scene::AddObject(Object* object, bool newID) {
    // An object is in one scene at a time, and there only once.
    if (object->GetScene()) return object->GetScene() == this;
    const uint32_t id = newID ? GenerateValidObjectID() : object->GetID();
    if (id == 0) {
        Log::Warning(Log::kGeneral, "Skipping object with invalid ID");
        return false;
    }
    if (!EnterObject(object, id)) return false;
    if (object->HasType(Object::kTypeGroup)) {
        const Array<Object*>& members = object->GetGroupAttributes()->GetSubObjects();
        if (!std::all_of(members.begin(), members.end(),
                         [=, this](Object* member) { return AddObject(member, newID); })) {
            Log::Warning(Log::kGeneral, "Could not add group object sub objects");
            return false;
        }
    }
    // What is made while the game runs may show before its first frame.
    if (id & Object::kRuntimeIDBit && object->GetAnimController()) object->GetAnimController()->Pose();
    object->Update(true);
    EndDistanceFade(object);
    return true;
}

bool Scene::EnterObject(Object* object, uint32_t id) {
    uint32_t index;
    if (m_objects.SearchIndex(id, index) || !m_idleUntil.InsertAt(index, 0)) return false;
    m_objects.Add(id, object);
    m_names.Add(object->GetName());
    object->SetID(id);
    object->SetScene(this);
    object->GetTransform().MarkDirty();
    UpdateFastAccessCacheForObject(object);
    ScenePart* edition = GetPart(ScenePart::kEdition);
    if (edition && object->GetEditionData() && !(id & Object::kRuntimeIDBit)) edition->OnObjectAdded(object);
    return true;
}

bool Scene::RemoveObject(Object* object, bool recursive) {
    if (!object) return false;
    const uint32_t id = object->GetID();
    uint32_t index;
    if (!m_objects.SearchIndex(id, index) || m_objects.GetValueAt(index) != object) {
        Log::WarningF(Log::kGeneral, "Trying to remove an object which is not in the scene (ID:%x)", id);
        return false;
    }
    const Ref<Object> hold = object;
    ScenePart* edition = GetPart(ScenePart::kEdition);
    if (edition && object->GetEditionData()) edition->OnObjectRemoved(object);
    RemoveTagOfObject(object);
    m_objects.RemoveAt(index);
    m_names.Remove(object->GetName());
    m_idleUntil.RemoveAt(index);
    if (object->HasType(Object::kTypeGroup)) {
        ObjectGroupAttributes* group = object->GetGroupAttributes();
        if (!recursive) group->RemoveAllSubObjects(true);
        for (Object* member : group->GetSubObjects()) RemoveObject(member, true);
    }
    object->SetScene(nullptr);
    for (IntegerHashTable<Object*>& list : m_fastAccessCache) list.Remove(id);
    m_activeSensors.Remove(object);
    return true;
}

void Scene::RemoveAllObjects() {
    RemoveAllObjectTags();
    for (IntegerHashTable<Object*>& list : m_fastAccessCache) list.RemoveAll(true);
    m_activeSensors.RemoveAll(true);
    SetActiveCamera(nullptr);
    m_nextObjectID = 1;

    // Objects that go may take others with them: by now, nobody finds them here any more.
    const IntegerHashTable<Object*> objects = std::move(m_objects);
    m_names.Clear();
    m_idleUntil.RemoveAll(true);
    ScenePart* edition = GetPart(ScenePart::kEdition);
    for (Object* object : objects.GetValues()) {
        if (edition && object->GetEditionData()) edition->OnObjectRemoved(object);
        object->SetScene(nullptr);
    }
}

template <typename Condition>
bool Scene::RemoveAllObjectsIf(Condition condition) {
    Array<Object*> objects;
    for (Object* object : m_objects.GetValues()) {
        if (!object->GetParent() && condition(object)) objects.Add(object);
    }
    bool areAllRemoved = true;
    for (Object* object : objects) areAllRemoved &= RemoveObject(object, true);
    return areAllRemoved;
}

bool Scene::RemoveAllTemporaryObjects() {
    return RemoveAllObjectsIf([](const Object* object) { return object->IsTemporary(); });
}

bool Scene::RemoveAllImportedObjects() {
    return RemoveAllObjectsIf([](const Object* object) {
        return object->GetEditionData() && object->GetEditionData()->flags & ObjectEditionData::kImported;
    });
}

template <typename Source>
Object* Scene::CreateObjectFrom(Source source) {
    const auto object = Ref<Object>::Adopt(Object::GetFactory()->CreateObject(source, 0));
    return object && AddObject(object) ? object.Get() : nullptr;
}

Object* Scene::CreateObject(Object::Type type) {
    return CreateObjectFrom(type);
}

Object* Scene::CreateObject(const ObjectModel* model) {
    return CreateObjectFrom(model);
}

Object* Scene::CreateObject(const Object* source) {
    return CreateObjectFrom(source);
}

uint32_t Scene::GenerateValidObjectID() {
    // Damaged files hold the highest identifiers, behind which those of the game begin.
    const auto isFree = [this](uint32_t id) {
        return id && !(id & Object::kRuntimeIDBit) && !m_objects.Contains(id);
    };
    while (!isFree(m_nextObjectID))
        m_nextObjectID = m_nextObjectID & Object::kRuntimeIDBit ? 1 : m_nextObjectID + 1;
    return m_nextObjectID++;
}

void Scene::ComputeNextValidObjectID() {
    uint32_t index;
    m_objects.SearchIndex(Object::kRuntimeIDBit, index);
    m_nextObjectID = index == 0 ? 1 : m_objects.GetKeyAt(index - 1) + 1;
}

bool Scene::CheckIntegrity(bool correct) {
    bool isSound = true;
    for (uint32_t i = 0; i < m_objects.GetCount(); ++i) {
        Object* object = m_objects.GetValueAt(i);
        if (object->GetID() == m_objects.GetKeyAt(i)) continue;
        if (correct) object->SetID(m_objects.GetKeyAt(i));
        isSound = correct && isSound;
        Log::Warning(Log::kLoadSave, correct ? "Found bad object SceneID, problem corrected"
                                             : "Found bad object SceneID, problem not corrected");
    }
    return isSound;
}

const Array<Object*>& Scene::GetObjectList(uint32_t types) const {
    const bool isOneType = std::has_single_bit(types) && types < 1u << Object::kTypeCount;
    return isOneType ? m_fastAccessCache[std::countr_zero(types)].GetValues() : m_objects.GetValues();
}

const Array<Object*>& Scene::GetControllerObjectList(Object::Status controller) const {
    return m_fastAccessCache[Object::kTypeCount + Object::GetControllerIndex(controller)].GetValues();
}

void Scene::UpdateFastAccessCacheForObject(Object* object) {
    const uint32_t id = object->GetID();
    if (GetObjectWithID(id) != object) return;
    WakeObject(object);
    const auto update = [&](uint32_t list, bool isInList) {
        if (isInList)
            m_fastAccessCache[list].Add(id, object);
        else
            m_fastAccessCache[list].Remove(id);
    };
    for (uint32_t i = 0; i < Object::kTypeCount; ++i) update(i, object->HasType(1u << i));
    uint32_t list = Object::kTypeCount;
    for (uint32_t left = Object::kStatusControllers; left; left &= left - 1)
        update(list++, object->HasStatus(left & -left));
}

void Scene::SetActiveCamera(Object* camera) {
    if (camera == m_activeCamera) return;
    m_lastCamera = camera ? GetLastingCamera() : kNoObject;
    m_activeCamera = camera;
    if (!camera) return;
    // It may never have seen anything, and the next frame goes by what it sees.
    if (ObjectCameraAttributes* lens = camera->GetCameraAttributes()) lens->ComputeMatrices();
    ForceDistanceClippingHardUpdate();
}

uint32_t Scene::GetLastingCamera() const {
    // Nor does the file have what lies in a temporary group.
    for (const Object* object = m_activeCamera; object; object = object->GetParent()) {
        if (object->IsTemporary()) return m_lastCamera;
    }
    return m_activeCamera ? m_activeCamera->GetID() : kNoObject;
}

void Scene::EndDistanceFade(Object* object) {
    if (!m_activeCamera || !object->HasStatus(Object::kStatusDistanceClipping)) return;
    const Vector3 eye = m_activeCamera->GetTransform().ComputeGlobalTranslation();
    object->UpdateDistanceClipping(eye.DistTo(object->GetBoundingSphere().center), kAnyFadeTime);
}

void Scene::ForceDistanceClippingHardUpdate() {
    constexpr uint32_t kVisible = Object::kTypeGroup | Object::kTypeLight | Object::kTypeSfx |
                                  Object::kTypeShape | Object::kTypeReflector | Object::kTypeProjector;
    for (Object* object : m_objects.GetValues()) {
        if (object->HasType(kVisible)) EndDistanceFade(object);
    }
}

void Scene::UpdateAllObjects() {
    for (Object* object : m_objects.GetValues()) {
        if (!object->GetParent()) object->Update(false);
    }
}

void Scene::DeactivateAllObjects() {
    WakeAllObjects();
    // Scripts hear of it, and may add and remove objects.
    Array<Ref<Object>> objects;
    for (Object* object : m_objects.GetValues()) {
        if (object->HasRuntime(Object::kRuntimeActive)) objects.Add(object);
    }
    for (Object* object : objects) {
        object->SetRuntime(Object::kRuntimeActive, false);
        object->OnDeactivate();
    }
}

void Scene::UpdateSector(Object* object) {
    if (SceneSectorManager* sectors = GetSectorManager()) sectors->UpdateObject(object);
}

void Scene::ForceUpdateAllObjectsSectors() {
    for (Object* object : m_objects.GetValues()) UpdateSector(object);
}

bool Scene::AddObjectTag(const String& tag, uint32_t objectID) {
    if (const Ref<Object>* tagged = m_tags.Get(tag)) {
        if ((*tagged)->GetID() == objectID) return true;
        Log::WarningF(Log::kDebug, "Tag '%s' already in use", tag.GetText());
        return false;
    }
    Object* object = GetObjectWithID(objectID);
    if (!object) return false;
    RemoveTagOfObject(object);
    m_tags.Add(tag, object);
    m_tagsOfObjects.Add(uintptr_t(object), tag);
    return true;
}

void Scene::RemoveObjectTag(const String& tag) {
    uint32_t index;
    if (!m_tags.SearchIndex(tag, index)) return;
    const Ref<Object> object = m_tags.GetValueAt(index);
    m_tags.RemoveAt(index);
    m_tagsOfObjects.Remove(uintptr_t(object.Get()));
}

void Scene::RemoveTagOfObject(const Object* object) {
    if (const String* tag = m_tagsOfObjects.Get(uintptr_t(object))) RemoveObjectTag(*tag);
}

void Scene::RemoveAllObjectTags() {
    m_tagsOfObjects.RemoveAll(true);
    m_tags.RemoveAll(true);
}

const String& Scene::GetTagOfObject(const Object* object) const {
    static const String kNone;
    const String* tag = m_tagsOfObjects.Get(uintptr_t(object));
    return tag ? *tag : kNone;
}

}  // namespace Corvane::EngineCore
