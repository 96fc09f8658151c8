#pragma once

#include "EngineCore/HighLevel/Object/ObjectAttributes.h"
#include "EngineCore/LowLevel/Core/Box.h"
#include "EngineCore/LowLevel/Core/Frustum.h"
#include "EngineCore/LowLevel/Core/Memory.h"
#include "EngineCore/LowLevel/Core/Sphere.h"
#include "EngineCore/LowLevel/Core/Transform.h"
#include "EngineCore/LowLevel/Resource/Resource.h"

namespace Corvane::EngineCore {

class AIController;
class AnimController;
class DYNController;
class NAVController;
class ObjectCameraAttributes;
class ObjectColliderAttributes;
class ObjectEditionData;
class ObjectFactory;
class ObjectGroupAttributes;
class ObjectLightAttributes;
class ObjectModel;
class ObjectOccluderAttributes;
class ObjectProjectorAttributes;
class ObjectReflectorAttributes;
class ObjectSensorAttributes;
class ObjectSfxAttributes;
class ObjectShapeAttributes;
class Scene;
class SoundController;

/// A node of a scene: a placement, attributes that say what it is, and controllers that make it act. The object factory
/// makes and recycles all objects.
class Object {
public:
    /// What an object is; one attribute object for each bit.
    enum Type : uint32_t {
        kTypeDummy = 0,
        kTypeCamera = 0x001,
        kTypeGroup = 0x002,
        kTypeLight = 0x004,
        kTypeSfx = 0x008,
        kTypeShape = 0x010,
        kTypeSensor = 0x020,
        kTypeOccluder = 0x040,
        kTypeCollider = 0x080,
        kTypeReflector = 0x100,
        kTypeProjector = 0x200,
        kTypeAny = 0x7fffffff,
    };
    static constexpr uint32_t kTypeCount = 10;

    enum Status : uint32_t {
        kStatusVisible = 0x0001,
        kStatusActivatedByDistance = 0x0002,
        kStatusTemporary = 0x0004,
        kStatusDistanceClipping = 0x0008,
        kStatusLeftOutOfModels = 0x0010,
        kStatusHasParent = 0x0020,
        kStatusAIController = 0x0040,
        kStatusAnimController = 0x0080,
        kStatusNAVController = 0x0100,
        kStatusDYNController = 0x0200,
        kStatusSoundController = 0x0400,
        kStatusNeverCulled = 0x0800,
        kStatusNotReflectable = 0x1000,
        kStatusNotRefractable = 0x2000,
        kStatusActivatedByFrustum = 0x4000,
        kStatusHearsMessagesInactive = 0x8000,
    };

    enum Runtime : uint32_t {
        kRuntimeActive = 0x1,
        kRuntimeBeingDestroyed = 0x2,
        kRuntimeBoundsOutOfDate = 0x4,
    };

    void AddRef() { ++m_refCount; }
    /// Gives the object back to its factory when the last reference goes.
    void Release();
    uint32_t GetRefCount() const { return m_refCount; }

    uint32_t GetID() const { return m_id; }
    void SetID(uint32_t id) { m_id = id; }
    Scene* GetScene() const { return m_scene; }
    Object* GetParent() const { return m_parent; }
    Transform& GetTransform() { return m_transform; }
    const Transform& GetTransform() const { return m_transform; }

    uint32_t GetTypes() const { return m_types; }
    /// Whether the object is of one of the types.
    bool HasType(uint32_t types) const { return m_types & types; }
    bool HasStatus(uint32_t status) const { return (m_status & status) == status; }
    void SetStatus(uint32_t status, bool value) { m_status = value ? m_status | status : m_status & ~status; }
    bool HasRuntime(uint32_t runtime) const { return (m_runtime & runtime) == runtime; }
    void SetRuntime(uint32_t runtime, bool value) { m_runtime = value ? m_runtime | runtime : m_runtime & ~runtime; }

    /// Null unless the object is of the type.
    ObjectCameraAttributes* GetCameraAttributes() const { return GetAttributes<ObjectCameraAttributes>(0); }
    ObjectGroupAttributes* GetGroupAttributes() const { return GetAttributes<ObjectGroupAttributes>(1); }
    ObjectLightAttributes* GetLightAttributes() const { return GetAttributes<ObjectLightAttributes>(2); }
    ObjectSfxAttributes* GetSfxAttributes() const { return GetAttributes<ObjectSfxAttributes>(3); }
    ObjectShapeAttributes* GetShapeAttributes() const { return GetAttributes<ObjectShapeAttributes>(4); }
    ObjectSensorAttributes* GetSensorAttributes() const { return GetAttributes<ObjectSensorAttributes>(5); }
    ObjectOccluderAttributes* GetOccluderAttributes() const { return GetAttributes<ObjectOccluderAttributes>(6); }
    ObjectColliderAttributes* GetColliderAttributes() const { return GetAttributes<ObjectColliderAttributes>(7); }
    ObjectReflectorAttributes* GetReflectorAttributes() const { return GetAttributes<ObjectReflectorAttributes>(8); }
    ObjectProjectorAttributes* GetProjectorAttributes() const { return GetAttributes<ObjectProjectorAttributes>(9); }

    /// Null unless the object has the controller.
    AIController* GetAIController() const { return m_aiController; }
    AnimController* GetAnimController() const { return m_animController; }
    NAVController* GetNAVController() const { return m_navController; }
    DYNController* GetDYNController() const { return m_dynController; }
    SoundController* GetSoundController() const { return m_soundController; }

private:
    template <typename T>
    T* GetAttributes(int index) const {
        return reinterpret_cast<T*>(m_attributes[index]);
    }

    uint32_t m_types = 0;
    uint32_t m_status = 0;
    uint32_t m_runtime = kRuntimeActive;
    uint32_t m_refCount = 1;
    uint32_t m_id = 0;
    Object* m_parent = nullptr;
    Scene* m_scene = nullptr;
    Transform m_transform;
    ObjectAttributes* m_attributes[kTypeCount] = {};
    AIController* m_aiController = nullptr;
    AnimController* m_animController = nullptr;
    NAVController* m_navController = nullptr;
    DYNController* m_dynController = nullptr;
    SoundController* m_soundController = nullptr;
};

}  // namespace Corvane::EngineCore
