#include "EngineCore/HighLevel/Object/Object.h"

#include <iterator>

#include "EngineCore/EditionLevel/ObjectEditionData.h"
#include "EngineCore/HighLevel/Model/ObjectModelFactory.h"
#include "EngineCore/HighLevel/Object/ObjectControllerKind.h"
#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

namespace {

/// Counts how deep a walk through groups and models is. Files may nest them without end, the stack may not.
class Nesting {
public:
    Nesting() { ++s_depth; }
    ~Nesting() { --s_depth; }
    static bool IsTooDeep() { return s_depth > Object::kMaxNesting; }

private:
    static inline uint32_t s_depth = 0;
};

/// Up to version 7 an object was of one type, given by its number.
uint32_t ConvertOldType(uint32_t type) {
    constexpr uint32_t kTypes[] = {0,
                                   Object::kTypeCamera,
                                   Object::kTypeShape,
                                   Object::kTypeGroup,
                                   Object::kTypeDummy,
                                   Object::kTypeLight,
                                   Object::kTypeSfx,
                                   Object::kTypeSensor};
    return type < std::size(kTypes) ? kTypes[type] : type;
}

}  // namespace

bool Object::Save(File& file) const {
    file << m_types << kRecordVersion << uint8_t(0) << uint16_t(0) << m_id << m_status;
    file << m_distances.activation << m_distances.clippingNear << m_distances.clippingFar
         << m_distances.fadeTime;
    file << m_transform.GetFlags() << m_transform.GetTranslation(Space::kParent)
         << m_transform.GetRotation(Space::kParent) << m_transform.GetScale() << m_transform.GetShear();
    if (m_model && !IsTemplate())
        file << m_model->GetName();
    else
        file << (m_editionData ? m_editionData->missingModel : String());

    if (!file.BeginWriteSection()) return false;
    if (m_editionData) m_editionData->Save(file);
    file.EndWriteSection();

    for (const auto& controller : m_controllers) {
        if (controller) controller->Save(file);
    }
    ForEachAttributes([&](ObjectAttributes& attributes) { attributes.Save(file); });
    return true;
}

bool Object::LoadHeader(File& file, FileHeader& header) {
    uint8_t reserved8;
    uint16_t reserved16;
    file >> header.types >> header.version >> reserved8 >> reserved16;
    if (header.version <= 7) header.types = ConvertOldType(header.types);
    return true;
}

bool Object::Load(File& file) {
    const Nesting nesting;
    if (nesting.IsTooDeep()) {
        Log::WarningF(Log::kLoadSave, "Skipping an object that lies in more than %u others", kMaxNesting);
        return false;
    }
    FileHeader header;
    LoadHeader(file, header);
    if (const uint32_t unknown = header.types >> kTypeCount << kTypeCount)
        Log::WarningF(Log::kLoadSave, "Loading an object without its unknown types %#x", unknown);
    DestroyAttributes(kTypeAny);
    CreateAttributes(header.types);
    return Load(file, header.version);
}

bool Object::Load(File& file, uint8_t version) {
    uint32_t status;
    file >> m_id >> status;
    if (version <= 16) {
        String unused;
        file >> unused;
    }
    if (version >= 21) file >> m_distances.activation;
    if (version >= 22) file >> m_distances.clippingNear;
    if (version >= 26) file >> m_distances.clippingFar >> m_distances.fadeTime;
    const bool isFarMissing = version >= 22 && version <= 25;
    if (isFarMissing || m_distances.clippingNear > m_distances.clippingFar)
        m_distances.clippingFar = m_distances.clippingNear + 5;
    LoadPlacement(file, version);
    if (file.GetBytesLeft() == 0) {
        Log::WarningF(Log::kLoadSave, "Skipping an object whose record in '%s' ends too early",
                      file.GetPath().GetText());
        return false;
    }

    LoadModel(file);
    if (file.BeginReadSection()) {
        if (m_editionData && file.GetCurrentSectionSize() > 0) {
            const String oldName = GetName();
            m_editionData->Load(file);
            OnRenamed(oldName);
        }
        file.EndReadSection();
    }
    // The links are those that the object has now.
    constexpr uint32_t kLinks = kStatusHasParent | kStatusControllers;
    m_status = (m_status & kLinks) | (status & ~kLinks);
    LoadControllers(file, version, status);
    ForEachAttributes([&](ObjectAttributes& attributes) { attributes.Load(file, version); });
    return true;
}

void Object::LoadPlacement(File& file, uint8_t version) {
    uint32_t flags = 0;
    Vector3 translation, scale, shear;
    Quaternion rotation;
    if (version >= 10) file >> flags;
    file >> translation >> rotation >> scale;
    if (version >= 35) file >> shear;

    m_transform.SetTranslation(translation, Space::kParent);
    m_transform.SetRotation(rotation, Space::kParent);
    m_transform.SetScale(scale);
    if (version >= 35) m_transform.SetShear(shear);
    if (version >= 10) m_transform.SetFlags(flags);
    if (version > 19) return;
    // Older objects had no options of their own for what happens to their translation.
    m_transform.SetOption(Transform::kTranslationAffectedByParentRotation,
                          m_transform.HasFlags(Transform::kInheritsRotation));
    m_transform.SetOption(Transform::kTranslationAffectedByParentScale,
                          m_transform.HasFlags(Transform::kInheritsScale));
}

void Object::LoadModel(File& file) {
    String storedName;
    file >> storedName;
    if (m_editionData) m_editionData->missingModel.Empty();
    if (storedName.IsEmpty()) return;
    ObjectModelFactory* factory = ObjectModel::GetFactory();
    const String name = factory->GetReferencedName(storedName);
    auto model = Ref<ObjectModel>::Adopt(factory->GetObjectModel(name));
    // In the player an object keeps its link even when the model is missing.
    if (!model && EngineEnvironment::Get().mode == EngineEnvironment::Mode::kRuntime) {
        model = Ref<ObjectModel>::Adopt(factory->CreateObjectModel(kTypeDummy));
        if (model) model->SetName(name);
    }
    if (!model && m_editionData) m_editionData->missingModel = storedName;
    if (!model) return;
    // The object belongs to the model's own template, or to that of a model used there.
    if (model->IsLoading()) return model->LogLoopFixed();
    SetModel(model);
}

void Object::LoadControllers(File& file, uint8_t version, uint32_t status) {
    for (const ObjectControllerKind& kind : kObjectControllerKinds) {
        DestroyController(kind.status);
        if (!(status & kind.status)) continue;
        if (CreateController(kind.status)) {
            GetController(kind.status)->Load(file, version);
            if (!GetController(kind.status)->IsUseful()) DestroyController(kind.status);
            continue;
        }
        Log::WarningF(Log::kLoadSave, "Unable to create %s when loading object '%s'", kind.name,
                      GetName().GetText());
        if (file.BeginReadSection()) file.EndReadSection();
    }
}

bool Object::SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified,
                                       bool skipModels) const {
    const uint32_t oldCount = refs.GetCount();
    if (!skipModels) {
        // Models use each other, even in circles: all of them are gathered first.
        ObjectModels models;
        SearchReferencedObjectModels(models);
        for (const ObjectModel* model : models) {
            const Object* part = model->GetDefaultObject();
            if (part) part->SearchReferencedResources(type, refs, onlyModified, true);
        }
    }
    for (const auto& controller : m_controllers) {
        if (controller) controller->SearchReferencedResources(type, refs, onlyModified);
    }
    ForEachAttributes([&](const ObjectAttributes& attributes) {
        attributes.SearchReferencedResources(type, refs, onlyModified, true);
    });
    return refs.GetCount() > oldCount;
}

bool Object::SearchReferencedObjectModels(ObjectModels& models) const {
    const Nesting nesting;
    if (nesting.IsTooDeep()) return false;
    const uint32_t oldCount = models.GetCount();
    if (m_model && !IsTemplate() && models.AddIfNotPresent(m_model))
        m_model->SearchReferencedObjectModels(models);
    ForEachAttributes(
        [&](const ObjectAttributes& attributes) { attributes.SearchReferencedObjectModels(models); });
    return models.GetCount() > oldCount;
}

}  // namespace Corvane::EngineCore
