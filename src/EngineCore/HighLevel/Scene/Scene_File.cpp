#include "EngineCore/HighLevel/Scene/Scene.h"

#include "EngineCore/HighLevel/Object/ObjectFactory.h"
#include "EngineCore/HighLevel/Object/ObjectGroupAttributes.h"
#include "EngineCore/HighLevel/Scene/SceneFactory.h"
#include "EngineCore/HighLevel/Services/EngineServices.h"
#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Resource/FileTag.h"

namespace Corvane::EngineCore {

namespace {

constexpr uint8_t kVersion = 35;

String GetNameForSave(const ResourceRef& ref) {
    const ConstString marker(Resource::kImportMarker);
    return ref.name.BeginsBy(marker) ? ref.name.Mid(marker.GetLength()) : ref.name;
}

void SkipSection(File& file) {
    if (file.BeginReadSection()) file.EndReadSection();
}

}  // namespace

bool Scene::Load() {
    if (m_loaded) {
        Log::Warning(Log::kLoadSave, "Scene already loaded...");
        return true;
    }
    Clear();
    File file;
    uint8_t version;
    if (!OpenForLoadAndCheckHeader(file, version)) return false;
    const bool isComplete = Load(file, version) && !file.HasOverrun();
    file.Close();

    UpdateAllObjects();
    for (const std::unique_ptr<ScenePart>& part : m_parts) {
        if (part) part->OnSceneLoaded();
    }
    Reinit();
    Log::MessageF(Log::kLoadSave, "Scene '%s' loaded (%u objects, memory used: %zu)", m_name.GetText(),
                  GetLastingObjectCount(), Memory::GetAllocSize());
    m_loaded = true;
    // The editor brings old scenes up to date at once.
    if (version <= 6 && isComplete && EngineEnvironment::Get().mode == EngineEnvironment::Mode::kEditor)
        Save();
    // The objects hold their resources themselves now.
    StopPreloading();
    GetFactory()->OnSceneLoaded(*this);
    return true;
}

bool Scene::Reload() {
    m_loaded = false;
    return Load();
}

bool Scene::OpenForLoadAndCheckHeader(File& file, uint8_t& version) {
    if (m_name.IsEmpty()) {
        Log::Warning(Log::kLoadSave, "Trying to load a scene file an empty file name");
        return false;
    }
    const String path = SceneFactory::GetFilePath(m_name);
    if (!file.OpenForLoad(EngineEnvironment::Get().workPath + path)) {
        Log::WarningF(Log::kLoadSave, "Cannot open scene file '%s'", path.GetText());
        return false;
    }
    if (!FileTag::Read(file, m_headerKind)) {
        Log::WarningF(Log::kLoadSave, "Trying to load scene file '%s' with a bad magic number",
                      path.GetText());
        return false;
    }
    file >> version;
    if (version > kVersion) {
        Log::WarningF(Log::kLoadSave,
                      "Trying to load file '%s' which has been saved in a more recent format...",
                      path.GetText());
    }
    return true;
}

bool Scene::Save() {
    if (m_name.IsEmpty()) {
        Log::Warning(Log::kLoadSave, "Trying to save a scene file an empty file name");
        return false;
    }
    CheckIntegrity(true);
    const String savePath = SceneFactory::GetSavePath(m_name);
    File file;
    if (!FileUtils::StaysInside(savePath) || !file.OpenForSave(EngineEnvironment::Get().workPath + savePath))
        return false;
    FileTag::Write(file, m_headerKind);
    file << kVersion;
    Save(file);
    if (!file.Close()) return false;
    Log::MessageF(Log::kLoadSave, "Saved scene '%s' ( %u objects )", m_name.GetText(),
                  GetLastingObjectCount());
    return true;
}

bool Scene::Load(File& file, uint8_t version) {
    // What was saved names all in full.
    const bool isSaved = file.GetPath().EndsBy(SceneFactory::GetSavePath(m_name));
    const OwnFolder folder(isSaved ? String() : m_name);
    if (version >= 24) SkipSection(file);
    m_settings.TransferLook(file, version, false);
    if (version >= 31) LoadPart(file, version, ScenePart::kOcean);
    m_settings.TransferShadows(file, version, false);
    LoadObjects(file, version);
    if (version >= 6) LoadActiveCamera(file);
    if (version >= 12) LoadObjectTags(file);
    if (version >= 8) LoadPart(file, version, ScenePart::kNavigation);
    if (version >= 9) LoadPart(file, version, ScenePart::kSound);
    if (version >= 16) LoadPart(file, version, ScenePart::kLightmaps);
    if (version >= 18) LoadPart(file, version, ScenePart::kTerrain);
    if (version >= 22) LoadPart(file, version, ScenePart::kSectors);
    return LoadPart(file, version, ScenePart::kEdition);
}

void Scene::Save(File& file) {
    SaveReferencedResources(file);
    m_settings.TransferLook(file, kVersion, true);
    SavePart(file, ScenePart::kOcean);
    m_settings.TransferShadows(file, kVersion, true);
    SaveObjects(file);
    file << GetLastingCamera();
    SaveObjectTags(file);
    for (ScenePart::Kind kind : {ScenePart::kNavigation, ScenePart::kSound, ScenePart::kLightmaps,
                                 ScenePart::kTerrain, ScenePart::kSectors, ScenePart::kEdition}) {
        SavePart(file, kind);
    }
}

void Scene::LoadObjects(File& file, uint8_t version) {
    Array<Ref<Object>> setAside;
    // Once there was a list for each kind of object.
    for (int lists = version <= 6 ? 7 : 1; lists > 0; --lists) {
        uint32_t count;
        file >> count;
        // A section that doesn't begin is the end, whatever the count says.
        for (uint32_t i = 0; i < count && file.BeginReadSection(); ++i) {
            const auto object = Ref<Object>::Adopt(Object::GetFactory()->CreateObject(Object::kTypeDummy, 0));
            if (file.GetCurrentSectionSize() > 0 && object && object->Load(file))
                RestoreObject(object, setAside);
            file.EndReadSection();
        }
    }
    ComputeNextValidObjectID();
    for (Object* object : setAside) {
        if (!EnterObject(object, GenerateValidObjectID())) continue;
        Log::WarningF(Log::kLoadSave, "Changed ID of object '%s' to %#.8x", object->GetName().GetText(),
                      object->GetID());
    }
    UpdateAllObjects();
}

void Scene::RestoreObject(Object* object, Array<Ref<Object>>& setAside) {
    // Identifiers of the game's own objects are none for a file.
    const uint32_t id = object->GetID();
    if (!id || id & Object::kRuntimeIDBit || !EnterObject(object, id)) setAside.Add(object);
    if (!object->HasType(Object::kTypeGroup)) return;
    for (Object* member : object->GetGroupAttributes()->GetSubObjects()) RestoreObject(member, setAside);
}

void Scene::SaveObjects(File& file) const {
    file << SearchSaveableObjectCount(Object::kTypeAny);
    for (const Object* object : m_objects.GetValues()) {
        if (!IsSaveable(object) || !file.BeginWriteSection()) continue;
        object->Save(file);
        file.EndWriteSection();
    }
}

void Scene::LoadActiveCamera(File& file) {
    uint32_t id;
    file >> id;
    Object* camera = GetObjectWithID(id);
    SetActiveCamera(camera && camera->HasType(Object::kTypeCamera) ? camera : nullptr);
}

void Scene::LoadObjectTags(File& file) {
    if (!file.BeginReadSection()) return;
    uint32_t count;
    file >> count;
    for (uint32_t i = 0; i < count && file.GetBytesLeft() > 0; ++i) {
        String tag;
        uint32_t objectID;
        file >> tag >> objectID;
        AddObjectTag(tag, objectID);
    }
    file.EndReadSection();
}

void Scene::SaveObjectTags(File& file) const {
    if (!file.BeginWriteSection()) return;
    file << m_tags.GetCount();
    for (uint32_t i = 0; i < m_tags.GetCount(); ++i)
        file << m_tags.GetKeyAt(i) << m_tags.GetValueAt(i)->GetID();
    file.EndWriteSection();
}

void Scene::SaveReferencedResources(File& file) const {
    if (!file.BeginWriteSection()) return;
    ResourceRefs refs;
    SearchReferencedResources(Object::kTypeAny, ResourceRef::kEveryType, refs, false, true, true);
    file << refs.GetCount();
    for (const ResourceRef& ref : refs) file << ref.type << GetNameForSave(ref);
    file.EndWriteSection();
}

bool Scene::LoadPart(File& file, uint8_t version, ScenePart::Kind kind) {
    if (!file.BeginReadSection()) return false;
    const uint32_t size = file.GetCurrentSectionSize(), start = file.GetPosition();
    const bool isEdition = kind == ScenePart::kEdition;
    if (isEdition && size == 0) Log::Message(Log::kLoadSave, "No edition data found");
    // A scene without a terrain leaves the section empty.
    if (kind == ScenePart::kTerrain && size > 0) CreateTerrain();

    const bool isSkipped =
        isEdition && size > 0 && EngineServices::GetInstance()->GetMode() == EngineServices::Mode::kRuntime;
    ScenePart* part = GetPart(kind);
    const bool wasWhole = !file.HasOverrun();
    if (part && size > 0 && !part->Load(file, version) && kind == ScenePart::kTerrain) {
        // Saving must not lose what can still be repaired.
        DestroyTerrain();
        file.SetPosition(start);
        if (wasWhole) file.ForgetOverrun();
        part = nullptr;
    }
    if (!part && !isSkipped) {
        Buffer& content = m_storedSections[kind];
        content.AddData(size, nullptr);
        file.ReadBuffer(content.GetData(), 1, content.GetSize());
    }
    file.EndReadSection();
    return !isSkipped;
}

void Scene::SavePart(File& file, ScenePart::Kind kind) {
    if (!file.BeginWriteSection()) return;
    if (ScenePart* part = GetPart(kind))
        part->Save(file);
    else
        file.WriteBuffer(m_storedSections[kind].GetData(), 1, m_storedSections[kind].GetSize());
    file.EndWriteSection();
}

}  // namespace Corvane::EngineCore
