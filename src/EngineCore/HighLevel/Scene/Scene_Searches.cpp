#include "EngineCore/HighLevel/Scene/Scene.h"

#include "EngineCore/HighLevel/Model/ObjectModel.h"

namespace Corvane::EngineCore {

namespace {

/// Where a text must stand in a name.
enum Place { kAtStart, kAnywhere };

bool HasText(const String& name, const String& text, Place place, bool caseSensitive) {
    const uint32_t end = place == kAtStart ? text.GetLength() : String::kToEnd;
    return name.FindFirst(text.GetText(), 0, end, caseSensitive) >= 0;
}

/// Removes the elements whose names don't have the text. Those without a name stay.
template <typename T, typename GetName>
bool Keep(Array<T>& elements, GetName getName, const String& text, Place place, bool caseSensitive) {
    if (text.IsEmpty()) return false;
    for (uint32_t i = elements.GetCount(); i-- > 0;) {
        const String& name = getName(elements[i]);
        if (!name.IsEmpty() && !HasText(name, text, place, caseSensitive)) elements.RemoveAt(i);
    }
    return true;
}

const String& GetNameOfModel(const ObjectModel* model) {
    return model->GetName();
}

const String& GetNameOfRef(const ResourceRef& ref) {
    return ref.name;
}

}  // namespace

bool Scene::SearchAllObjects(uint32_t types, Array<Object*>& objects) const {
    return SearchObjectsIf(types, objects, [](const Object*) { return true; });
}

Object* Scene::SearchObjectWithName(uint32_t types, const String& name) const {
    if (name.IsEmpty()) return nullptr;
    for (Object* object : GetObjectList(types)) {
        if (object->MatchesType(types) && object->GetName() == name) return object;
    }
    return nullptr;
}

bool Scene::SearchObjectsWitchNameBeginsWith(uint32_t types, const String& text, Array<Object*>& objects,
                                             bool caseSensitive) const {
    return !text.IsEmpty() && SearchObjectsIf(types, objects, [&](const Object* object) {
        return HasText(object->GetName(), text, kAtStart, caseSensitive);
    });
}

bool Scene::SearchObjectsWitchNameContains(uint32_t types, const String& text, Array<Object*>& objects,
                                           bool caseSensitive) const {
    return !text.IsEmpty() && SearchObjectsIf(types, objects, [&](const Object* object) {
        return HasText(object->GetName(), text, kAnywhere, caseSensitive);
    });
}

bool Scene::ContainsObjectsOfType(uint32_t types) const {
    return SearchObjectCount(types) > 0;
}

uint32_t Scene::SearchObjectCount(uint32_t types) const {
    return CountObjectsIf(types, [](const Object*) { return true; });
}

uint32_t Scene::SearchTemporaryObjectCount(uint32_t types) const {
    return CountObjectsIf(types, [](const Object* object) { return object->IsTemporary(); });
}

uint32_t Scene::SearchInGroupObjectCount(uint32_t types) const {
    return CountObjectsIf(types, [](const Object* object) { return object->GetParent() != nullptr; });
}

uint32_t Scene::SearchSaveableObjectCount(uint32_t types) const {
    return CountObjectsIf(types, IsSaveable);
}

bool Scene::SearchReferencedResources(uint32_t types, uint32_t resourceType, ResourceRefs& refs,
                                      bool onlyModified, bool skipModels, bool skipTerrain) const {
    const uint32_t oldCount = refs.GetCount();
    const auto searchPart = [&](ScenePart::Kind kind) {
        if (m_parts[kind]) m_parts[kind]->SearchReferencedResources(resourceType, refs, onlyModified);
    };
    ForEachObject(types, [&](const Object* object) {
        object->SearchReferencedResources(resourceType, refs, onlyModified, skipModels);
    });
    searchPart(ScenePart::kSound);
    if (m_settings.background.texture)
        m_settings.background.texture->AddReference(resourceType, refs, onlyModified);
    for (const GFXTexture* texture : m_settings.skyBox.textures) {
        if (texture) texture->AddReference(resourceType, refs, onlyModified);
    }
    if (!skipTerrain) searchPart(ScenePart::kTerrain);
    searchPart(ScenePart::kOcean);
    return refs.GetCount() > oldCount;
}

bool Scene::SearchReferencedResourcesWitchNameContains(uint32_t types, uint32_t resourceType,
                                                       const String& text, ResourceRefs& refs,
                                                       bool caseSensitive) const {
    return SearchReferencedResources(types, resourceType, refs, false, false, false) &&
           Keep(refs, GetNameOfRef, text, kAnywhere, caseSensitive);
}

bool Scene::SearchReferencedResourcesWitchNameBeginsWith(uint32_t types, uint32_t resourceType,
                                                         const String& text, ResourceRefs& refs,
                                                         bool caseSensitive) const {
    return SearchReferencedResources(types, resourceType, refs, false, false, false) &&
           Keep(refs, GetNameOfRef, text, kAtStart, caseSensitive);
}

bool Scene::SearchReferencedObjectModels(uint32_t types, ObjectModels& models, bool terrainOnly) const {
    const uint32_t oldCount = models.GetCount();
    if (!terrainOnly)
        ForEachObject(types, [&](const Object* object) { object->SearchReferencedObjectModels(models); });
    if (const ScenePart* terrain = GetPart(ScenePart::kTerrain))
        terrain->SearchReferencedObjectModels(models);
    return models.GetCount() > oldCount;
}

bool Scene::SearchReferencedObjectModelsWitchNameContains(uint32_t types, const String& text,
                                                          ObjectModels& models, bool caseSensitive) const {
    return SearchReferencedObjectModels(types, models, false) &&
           Keep(models, GetNameOfModel, text, kAnywhere, caseSensitive);
}

bool Scene::SearchReferencedObjectModelsWitchNameBeginsWith(uint32_t types, const String& text,
                                                            ObjectModels& models, bool caseSensitive) const {
    return SearchReferencedObjectModels(types, models, false) &&
           Keep(models, GetNameOfModel, text, kAtStart, caseSensitive);
}

}  // namespace Corvane::EngineCore
