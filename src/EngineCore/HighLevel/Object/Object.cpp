#include "EngineCore/HighLevel/Object/Object.h"

#include "EngineCore/EditionLevel/ObjectEditionData.h"
#include "EngineCore/HighLevel/Model/ObjectModelFactory.h"
#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectColliderAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectControllerKind.h"
#include "EngineCore/HighLevel/Object/ObjectFactory.h"
#include "EngineCore/HighLevel/Object/ObjectGroupAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectLightAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectOccluderAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectProjectorAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectReflectorAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectSensorAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectSfxAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

namespace {

template <typename T>
ObjectAttributes* NewAttributes() {
    return new T;
}

/// In the order of the types' bits.
constexpr ObjectAttributes* (*kNewAttributes[Object::kTypeCount])() = {
    NewAttributes<ObjectCameraAttributes>,    NewAttributes<ObjectGroupAttributes>,
    NewAttributes<ObjectLightAttributes>,     NewAttributes<ObjectSfxAttributes>,
    NewAttributes<ObjectShapeAttributes>,     NewAttributes<ObjectSensorAttributes>,
    NewAttributes<ObjectOccluderAttributes>,  NewAttributes<ObjectColliderAttributes>,
    NewAttributes<ObjectReflectorAttributes>, NewAttributes<ObjectProjectorAttributes>,
};

}  // namespace

template <typename T>
T* Object::GetAttributes(Type type) const {
    return static_cast<T*>(GetAttributes(type));
}
template ObjectCameraAttributes* Object::GetAttributes(Type) const;
template ObjectGroupAttributes* Object::GetAttributes(Type) const;
template ObjectLightAttributes* Object::GetAttributes(Type) const;
template ObjectSfxAttributes* Object::GetAttributes(Type) const;
template ObjectShapeAttributes* Object::GetAttributes(Type) const;
template ObjectSensorAttributes* Object::GetAttributes(Type) const;
template ObjectOccluderAttributes* Object::GetAttributes(Type) const;
template ObjectColliderAttributes* Object::GetAttributes(Type) const;
template ObjectReflectorAttributes* Object::GetAttributes(Type) const;
template ObjectProjectorAttributes* Object::GetAttributes(Type) const;

template <typename T>
T* Object::GetController(Status kind) const {
    return static_cast<T*>(GetController(kind));
}
template AIController* Object::GetController(Status) const;
template AnimController* Object::GetController(Status) const;
template NAVController* Object::GetController(Status) const;
template DYNController* Object::GetController(Status) const;
template SoundController* Object::GetController(Status) const;

Object::Object() {
    if (EngineEnvironment::Get().mode == EngineEnvironment::Mode::kEditor)
        m_editionData.reset(new ObjectEditionData);
}

Object::~Object() {
    SetModel(nullptr);
    DestroyAttributes(kTypeAny);
    // They may still ask for the object's placement.
    for (auto& controller : m_controllers) controller.reset();
}

void Object::Release() {
    if (--m_refCount == 0 && GetFactory()) GetFactory()->RemoveObject(this);
}

ObjectFactory* Object::GetFactory() {
    return ObjectFactory::GetInstance();
}

const String& Object::GetName() const {
    static const String kNoName;
    return m_editionData ? m_editionData->GetName() : kNoName;
}

void Object::SetName(const String& name) {
    if (m_editionData) OnRenamed(std::exchange(m_editionData->m_name, name));
}

void Object::OnRenamed(const String& oldName) {
    if (m_scene) m_scene->OnObjectRenamed(oldName, GetName());
}

void Object::CreateAttributes(uint32_t types) {
    for (uint32_t i = 0; i < kTypeCount; ++i) {
        const uint32_t type = 1u << i;
        if (!(types & type) || HasType(type)) continue;
        m_attributes[i] = kNewAttributes[i]();
        if (!m_attributes[i]) continue;
        m_attributes[i]->SetObject(this);
        m_attributes[i]->OnObjectChanged();
        m_types |= type;
    }
    OnTypesChanged();
}

void Object::DestroyAttributes(uint32_t types) {
    if (!HasType(types)) return;
    for (uint32_t i = 0; i < kTypeCount; ++i) {
        const uint32_t type = 1u << i;
        if (!(m_types & types & type)) continue;
        // Until they are gone, they can be asked for: the scene lets go of what it made for them.
        delete m_attributes[i];
        m_attributes[i] = nullptr;
        m_types &= ~type;
    }
    OnTypesChanged();
}

void Object::OnTypesChanged() {
    if (m_scene) m_scene->UpdateFastAccessCacheForObject(this);
    UpdateBoundingBox();
}

bool Object::CreateController(Status kind) {
    const uint32_t index = GetControllerIndex(kind);
    if (!m_controllers[index]) m_controllers[index].reset(kObjectControllerKinds[index].create(this));
    OnControllerChanged(kind);
    return m_controllers[index] != nullptr;
}

void Object::DestroyController(Status kind) {
    if (!GetController(kind)) return;
    m_controllers[GetControllerIndex(kind)].reset();
    OnControllerChanged(kind);
}

void Object::OnControllerChanged(Status kind) {
    SetStatus(kind, GetController(kind));
    if (m_scene) m_scene->UpdateFastAccessCacheForObject(this);
}

void Object::SetModel(ObjectModel* model) {
    if (m_editionData) m_editionData->missingModel.Empty();
    if (model == m_model) return;
    ObjectModel* oldModel = m_model;
    m_model = model;
    if (model && !IsTemplate()) model->AddRef();
    if (oldModel && oldModel->GetDefaultObject() != this) oldModel->Release();
    m_transform.MarkDirty();
    ForEachAttributes([](ObjectAttributes& attributes) { attributes.OnObjectModelChanged(); });
}

bool Object::IsTemplate() const {
    return m_model && m_model->GetDefaultObject() == this;
}

bool Object::CreateModel() {
    if (m_model) {
        Log::WarningF(Log::kGeneral, "Trying to create a model for object '%s' that have already a model",
                      GetName().GetText());
        return true;
    }
    const auto model = Ref<ObjectModel>::Adopt(ObjectModel::GetFactory()->CreateObjectModel(m_types));
    if (!model) return false;
    SetModel(model);
    return model->UpdateDefaultObject(*this);
}

bool Object::UpdateFromModel() {
    const Object* source = m_model ? m_model->GetDefaultObject() : nullptr;
    if (!source) return false;
    CopyContent(*source);
    Update(true);
    return true;
}

void Object::SetParent(Object* parent, bool keepGlobal) {
    if (parent == m_parent) return;
    if (!m_parent) AddRef();
    m_parent = parent;
    SetStatus(kStatusHasParent, parent);
    // A camera's own scale is that of all it sees, so it doesn't make up for its parent's. One that has a
    // shape, too, is seen itself.
    const bool keepSize = !HasType(kTypeCamera) || HasType(kTypeShape);
    m_transform.SetParent(parent ? &parent->m_transform : nullptr, keepGlobal, keepSize);
    UpdateBoundingBox();
    ForEachAttributes([](ObjectAttributes& attributes) { attributes.OnObjectParentChanged(); });
    if (!parent) Release();
}

void Object::LeaveParent(bool keepGlobal) {
    const Ref<Object> parent = m_parent, hold = this;
    if (!parent) return;
    ObjectGroupAttributes* group = parent->GetGroupAttributes();
    group->RemoveSubObject(this, keepGlobal);
    if (group->GetSubObjects().IsEmpty()) parent->DestroyAttributes(kTypeGroup);
}

bool Object::IsAncestorOf(const Object* object) const {
    while (object && object->m_parent != this) object = object->m_parent;
    return object;
}

void Object::SetScene(Scene* scene) {
    if (scene == m_scene) return;
    ForEachAttributes([](ObjectAttributes& attributes) { attributes.OnObjectSceneWillChange(); });
    // They still find what they hold there.
    for (const auto& controller : m_controllers) {
        if (controller) controller->Reinit();
    }
    if (!m_scene) AddRef();
    m_scene = scene;
    ForEachAttributes([](ObjectAttributes& attributes) { attributes.OnObjectSceneChanged(); });
    if (!scene) Release();
}

bool Object::Copy(const Object& other, bool withModel) {
    if (withModel) SetModel(other.m_model);
    if (withModel && m_editionData && other.m_editionData)
        m_editionData->missingModel = other.m_editionData->missingModel;
    SetRuntime(kRuntimeActive, other.HasRuntime(kRuntimeActive));
    m_fadeTimer = other.m_fadeTimer;
    m_clippingFactor = other.m_clippingFactor;

    // The other object's parent may go before this one does.
    Transform* parent = m_transform.GetParent();
    m_transform = other.m_transform;
    m_transform.SetParent(parent, false);

    CopyContent(other);
    if (m_editionData && other.m_editionData) {
        const String oldName = GetName();
        m_editionData->Copy(*other.m_editionData);
        OnRenamed(oldName);
    }
    m_boundingBox = other.m_boundingBox;
    m_boundingSphere = other.m_boundingSphere;
    return true;
}

void Object::CopyContent(const Object& other) {
    // A template is updated from its model, too.
    if (&other == this) return;
    constexpr uint32_t kCopied = kStatusVisible | kStatusActivatedByDistance | kStatusTemporary |
                                 kStatusDistanceClipping | kStatusLeftOutOfModels | kStatusNeverCulled |
                                 kStatusNotReflectable | kStatusNotRefractable | kStatusActivatedByFrustum |
                                 kStatusHearsMessagesInactive;
    m_status = (m_status & ~kCopied) | (other.m_status & kCopied);
    m_distances = other.m_distances;

    for (const ObjectControllerKind& kind : kObjectControllerKinds) {
        const ObjectController* source = other.GetController(kind.status);
        if (!source)
            DestroyController(kind.status);
        else if (CreateController(kind.status))
            GetController(kind.status)->Copy(*source);
    }

    DestroyAttributes(~other.m_types);
    CreateAttributes(other.m_types);
    ForEachAttributes([&](ObjectAttributes& attributes) { attributes.Copy(&other); });
}

}  // namespace Corvane::EngineCore
