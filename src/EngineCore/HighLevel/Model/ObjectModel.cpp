#include "EngineCore/HighLevel/Model/ObjectModel.h"

#include "EngineCore/HighLevel/Model/ObjectModelFactory.h"
#include "EngineCore/HighLevel/Object/ObjectFactory.h"
#include "EngineCore/HighLevel/Object/ObjectGroupAttributes.h"
#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Resource/FileTag.h"

namespace Corvane::EngineCore {

ObjectModel::ObjectModel() : m_headerKind(EngineEnvironment::Get().resourceHeaderKind) {}

ObjectModel::~ObjectModel() {
    if (GetFactory()) GetFactory()->RemoveObjectModel(this);
    DestroyDefaultObject();
}

ObjectModelFactory* ObjectModel::GetFactory() {
    return ObjectModelFactory::GetInstance();
}

void ObjectModel::SetName(const String& name) {
    if (GetFactory()) GetFactory()->RenameObjectModel(this, name);
    m_name = name;
}

bool ObjectModel::CreateDefaultObject(uint32_t types) {
    if (m_defaultObject) return true;
    m_defaultObject = Object::GetFactory()->CreateObject(types, 0);
    if (m_defaultObject) m_defaultObject->SetModel(this);
    return m_defaultObject;
}

void ObjectModel::DestroyDefaultObject() {
    if (!m_defaultObject) return;
    // Whoever still holds the template must not find a model that has gone.
    m_defaultObject->DetachModel();
    std::exchange(m_defaultObject, nullptr)->Release();
}

bool ObjectModel::UpdateDefaultObject(const Object& source) {
    if (!CreateDefaultObject(source.GetTypes())) return false;
    m_defaultObject->Copy(source, false);
    m_defaultObject->GetTransform().SetTranslation({}, Space::kParent);
    m_defaultObject->GetTransform().SetRotation({}, Space::kGlobal);
    m_defaultObject->SetStatus(Object::kStatusTemporary, false);
    m_defaultObject->SetID(0);
    return true;
}

bool ObjectModel::Copy(const ObjectModel& other) {
    SetName(other.m_name);
    m_ready = other.m_ready;
    m_valueA = other.m_valueA;
    m_valueB = other.m_valueB;
    const Object* source = other.m_defaultObject;
    return !source || (CreateDefaultObject(source->GetTypes()) && m_defaultObject->Copy(*source, false));
}

bool ObjectModel::CheckIntegrity(bool fix) {
    return !m_defaultObject || CheckMembers(*m_defaultObject, fix);
}

bool ObjectModel::CheckMembers(const Object& object, bool fix) {
    if (!object.HasType(Object::kTypeGroup)) return true;
    for (Object* member : object.GetGroupAttributes()->GetSubObjects()) {
        if (member->GetModel() == this) {
            if (!fix) return false;
            LogLoopFixed();
            member->DetachModel();
        }
        if (!CheckMembers(*member, fix)) return false;
    }
    return true;
}

void ObjectModel::LogLoopFixed() const {
    Log::WarningF(Log::kLoadSave, "Model '%s' had an integrity problem (looping references): fixed.",
                  m_name.GetText());
}

bool ObjectModel::SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const {
    return m_defaultObject && m_defaultObject->SearchReferencedResources(type, refs, onlyModified, false);
}

bool ObjectModel::SearchReferencedObjectModels(ObjectModels& models) const {
    return m_defaultObject && m_defaultObject->SearchReferencedObjectModels(models);
}

bool ObjectModel::SaveToDisk() {
    const String savePath = ObjectModelFactory::GetSavePath(m_name);
    File file;
    if (!FileUtils::StaysInside(savePath) || !file.OpenForSave(EngineEnvironment::Get().workPath + savePath))
        return false;
    constexpr uint8_t kVersion = 5;
    FileTag::Write(file, m_headerKind);
    file << uint32_t(0) << kVersion << uint8_t(0) << uint16_t(0);
    return Save(file) && file.Close();
}

bool ObjectModel::Save(File& file) {
    CheckIntegrity(true);
    file << m_valueA << m_valueB;
    if (!file.BeginWriteSection()) return false;
    if (m_defaultObject) m_defaultObject->Save(file);
    file.EndWriteSection();
    if (!m_defaultObject)
        Log::WarningF(Log::kLoadSave, "Trying to save model '%s' without default object", m_name.GetText());
    return m_defaultObject;
}

bool ObjectModel::Reload() {
    File file;
    return ObjectModelFactory::OpenForLoad(file, m_name) && Load(file);
}

bool ObjectModel::Load(File& file) {
    // What was saved names all in full.
    const bool isSaved = file.GetPath().EndsBy(ObjectModelFactory::GetSavePath(m_name));
    const OwnFolder folder(isSaved ? String() : m_name);
    FileHeader header;
    return LoadHeader(file, header) && Load(file, header.version);
}

bool ObjectModel::LoadHeader(File& file, FileHeader& header) {
    if (!FileTag::Read(file, m_headerKind)) {
        Log::Warning(Log::kLoadSave, "Trying to load a model file with a bad magic number");
        return false;
    }
    uint32_t reserved32;
    uint8_t reserved8;
    uint16_t reserved16;
    file >> reserved32 >> header.version >> reserved8 >> reserved16;
    return true;
}

bool ObjectModel::Load(File& file, uint8_t version) {
    if (version == 0) {
        Log::Warning(Log::kLoadSave, "Trying to load a model with an unknown file version number");
        return false;
    }
    file >> m_valueA >> m_valueB;
    if (version <= 3) {
        String oldName;
        file >> oldName;
    }
    if (version <= 4) {
        Vector3 oldPlace;
        float oldSize;
        file >> oldPlace >> oldSize;
    }
    if (!file.BeginReadSection()) return false;
    bool isLoaded = true;
    if (file.GetCurrentSectionSize() > 0) {
        m_loading = true;
        isLoaded = CreateDefaultObject(Object::kTypeDummy) && m_defaultObject->Load(file);
        if (m_defaultObject) m_defaultObject->SetID(0);
        m_loading = false;
    }
    file.EndReadSection();
    CheckIntegrity(true);
    // The editor brings old models up to date at once, but puts no half a model in place of a damaged one.
    const bool isEdited = EngineEnvironment::Get().mode == EngineEnvironment::Mode::kEditor;
    if (isLoaded && version <= 2 && isEdited && !file.HasOverrun()) SaveToDisk();
    return isLoaded;
}

}  // namespace Corvane::EngineCore
