#include "EngineCore/HighLevel/Object/Object.h"

#include "EngineCore/EditionLevel/ObjectEditionData.h"
#include "EngineCore/HighLevel/AI/AIController.h"
#include "EngineCore/HighLevel/Animation/AnimController.h"
#include "EngineCore/HighLevel/Dynamics/DYNController.h"
#include "EngineCore/HighLevel/Model/ObjectModelFactory.h"
#include "EngineCore/HighLevel/Navigation/NAVController.h"
#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectColliderAttributes.h"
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
#include "EngineCore/HighLevel/Sound/SoundController.h"
#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

namespace {

template <typename T>
ObjectAttributes* NewAttributes() {
    return new T;
}

template <typename T>
ObjectController* NewController(Object* object) {
    return new T(object);
}

/// In the order of the types' bits.
constexpr ObjectAttributes* (*kNewAttributes[Object::kTypeCount])() = {
    NewAttributes<ObjectCameraAttributes>,    NewAttributes<ObjectGroupAttributes>,
    NewAttributes<ObjectLightAttributes>,     NewAttributes<ObjectSfxAttributes>,
    NewAttributes<ObjectShapeAttributes>,     NewAttributes<ObjectSensorAttributes>,
    NewAttributes<ObjectOccluderAttributes>,  NewAttributes<ObjectColliderAttributes>,
    NewAttributes<ObjectReflectorAttributes>, NewAttributes<ObjectProjectorAttributes>,
};

/// Animation, navigation, dynamics, sound.
constexpr ObjectController* (*kNewController[])(Object*) = {
    NewController<AnimController>,
    NewController<NAVController>,
    NewController<DYNController>,
    NewController<SoundController>,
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
T* Object::GetController(ControllerKind kind) const {
    return static_cast<T*>(m_controllers[kind].get());
}
template AnimController* Object::GetController(ControllerKind) const;
template NAVController* Object::GetController(ControllerKind) const;
template DYNController* Object::GetController(ControllerKind) const;
template SoundController* Object::GetController(ControllerKind) const;

Object::Object() {
    if (EngineEnvironment::Get().mode == EngineEnvironment::Mode::kEditor)
        m_editionData.reset(new ObjectEditionData);
}

Object::~Object() {
    SetModel(nullptr);
    DestroyAttributes(kTypeAny);
    // They may still ask for the object's placement.
    m_aiController.reset();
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
    return m_editionData ? m_editionData->name : kNoName;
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

bool Object::CreateAIController() {
    if (!m_aiController) m_aiController.reset(new AIController(this, nullptr));
    return OnControllerChanged(kStatusAIController, m_aiController != nullptr);
}

void Object::DestroyAIController() {
    if (!m_aiController) return;
    m_aiController.reset();
    OnControllerChanged(kStatusAIController, false);
}

bool Object::CreateController(ControllerKind kind) {
    if (!m_controllers[kind]) m_controllers[kind].reset(kNewController[kind](this));
    return OnControllerChanged(GetStatusBit(kind), m_controllers[kind] != nullptr);
}

void Object::DestroyController(ControllerKind kind) {
    if (!m_controllers[kind]) return;
    m_controllers[kind].reset();
    OnControllerChanged(GetStatusBit(kind), false);
}

bool Object::OnControllerChanged(uint32_t statusBit, bool isThere) {
    SetStatus(statusBit, isThere);
    if (m_scene) m_scene->UpdateFastAccessCacheForObject(this);
    return isThere;
}

void Object::SetModel(ObjectModel* model) {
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
    m_transform.SetParent(parent ? &parent->m_transform : nullptr, keepGlobal);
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
    if (!m_scene) AddRef();
    m_scene = scene;
    ForEachAttributes([](ObjectAttributes& attributes) { attributes.OnObjectSceneChanged(); });
    if (m_aiController) m_aiController->Reinit();
    for (const auto& controller : m_controllers) {
        if (controller) controller->Reinit();
    }
    if (!scene) Release();
}

bool Object::Copy(const Object& other, bool withModel) {
    if (withModel) SetModel(other.m_model);
    SetRuntime(kRuntimeActive, other.HasRuntime(kRuntimeActive));
    m_fadeTimer = other.m_fadeTimer;
    m_clippingFactor = other.m_clippingFactor;

    // The other object's parent may go before this one does.
    Transform* parent = m_transform.GetParent();
    m_transform = other.m_transform;
    m_transform.SetParent(parent, false);

    CopyContent(other);
    if (m_editionData && other.m_editionData) m_editionData->Copy(*other.m_editionData);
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

    if (!other.m_aiController)
        DestroyAIController();
    else if (CreateAIController())
        m_aiController->Copy(other.m_aiController.get());
    for (uint32_t i = 0; i < kControllerCount; ++i) {
        const auto kind = ControllerKind(i);
        if (!other.m_controllers[kind])
            DestroyController(kind);
        else if (CreateController(kind))
            m_controllers[kind]->Copy(*other.m_controllers[kind]);
    }

    DestroyAttributes(~other.m_types);
    CreateAttributes(other.m_types);
    ForEachAttributes([&](ObjectAttributes& attributes) { attributes.Copy(&other); });
}

}  // namespace Corvane::EngineCore
