#include "EngineCore/HighLevel/Model/ObjectModelFactory.h"

#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

namespace {

ObjectModelFactory* s_instance = nullptr;

}  // namespace

ObjectModelFactory::ObjectModelFactory() {
    s_instance = this;
}

ObjectModelFactory::~ObjectModelFactory() {
    s_instance = nullptr;
}

ObjectModelFactory* ObjectModelFactory::GetInstance() {
    return s_instance;
}

String ObjectModelFactory::GetFilePath(const String& name) {
    const String savePath = GetSavePath(name), folder = name.TrimAfterLastSlash();
    if (folder.IsEmpty() || File::Exists(EngineEnvironment::Get().workPath + savePath)) return savePath;
    return folder + GetSavePath(name.Mid(folder.GetLength()));
}

bool ObjectModelFactory::OpenForLoad(File& file, const String& name) {
    return FileUtils::StaysInside(name) &&
           file.OpenForLoad(EngineEnvironment::Get().workPath + GetFilePath(name));
}

String ObjectModelFactory::GetReferencedName(const String& name) const {
    const EngineEnvironment& environment = EngineEnvironment::Get();
    return environment.FindName(name, [&](const String& fullName) {
        return SearchObjectModel(fullName) || File::Exists(environment.workPath + GetFilePath(fullName));
    });
}

ObjectModel* ObjectModelFactory::GetObjectModel(const String& name) {
    if (name.IsEmpty()) return nullptr;
    if (ObjectModel* model = SearchObjectModel(name)) {
        model->AddRef();
        return model;
    }
    ObjectModel* model = LoadObjectModel(name);
    if (!model) Log::WarningF(Log::kGeneral, "Cannot load object model '%s'", name.GetText());
    return model;
}

ObjectModel* ObjectModelFactory::CreateObjectModel(uint32_t types) {
    auto* model = new ObjectModel;
    if (!model) {
        Log::Error(Log::kGeneral, "Cannot allocate memory for a model object");
        return nullptr;
    }
    model->CreateDefaultObject(types);
    AddObjectModel(model);
    model->SetReady(true);
    return model;
}

ObjectModel* ObjectModelFactory::LoadObjectModel(const String& name) {
    if (name.IsEmpty()) {
        Log::Warning(Log::kGeneral, "Trying to load a model with an empty name");
        return nullptr;
    }
    File file;
    ObjectModel* model = OpenForLoad(file, name) ? CreateObjectModel(Object::kTypeDummy) : nullptr;
    if (!model) return nullptr;
    model->SetName(name);
    // What could be read of it serves better than nothing.
    model->Load(file);
    return model;
}

ObjectModel* ObjectModelFactory::CloneObjectModel(const ObjectModel& original) {
    ObjectModel* model = CreateObjectModel(Object::kTypeDummy);
    if (model) model->Copy(original);
    return model;
}

ObjectModel* ObjectModelFactory::SearchObjectModel(const String& name) const {
    const ObjectModels* models = m_modelsByName.Get(name);
    return models ? (*models)[0] : nullptr;
}

void ObjectModelFactory::AddObjectModel(ObjectModel* model) {
    m_models.Add(model);
    AddName(model, model->GetName());
}

void ObjectModelFactory::RemoveObjectModel(ObjectModel* model) {
    if (m_models.Remove(model)) RemoveName(model);
}

void ObjectModelFactory::RenameObjectModel(ObjectModel* model, const String& name) {
    if (m_models.Search(model) == m_models.kNone) return;
    RemoveName(model);
    AddName(model, name);
}

void ObjectModelFactory::AddName(ObjectModel* model, const String& name) {
    m_modelsByName.AddEmpty(name);
    if (ObjectModels* models = m_modelsByName.Get(name)) models->Add(model);
}

void ObjectModelFactory::RemoveName(ObjectModel* model) {
    ObjectModels* models = m_modelsByName.Get(model->GetName());
    if (models && models->Remove(model) && models->IsEmpty()) m_modelsByName.Remove(model->GetName());
}

void ObjectModelFactory::DumpContent() const {
    constexpr const char* kLine = "==============================";
    for (const char* text : {kLine, "Dumping Object Model Factory :", kLine})
        Log::Message(Log::kGeneral, text);
    for (const ObjectModel* model : m_models) {
        const char* name = model->GetName().IsEmpty() ? "Unknown" : model->GetName().GetText();
        Log::MessageF(Log::kGeneral, "    -> '%s' (%u)", name, model->GetRefCount());
    }
    Log::Message(Log::kGeneral, kLine);
}

}  // namespace Corvane::EngineCore
