#pragma once

#include <bit>
#include <memory>

#include "EngineCore/HighLevel/Object/ObjectAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectController.h"
#include "EngineCore/LowLevel/Core/Box.h"
#include "EngineCore/LowLevel/Core/Frustum.h"
#include "EngineCore/LowLevel/Core/Memory.h"
#include "EngineCore/LowLevel/Core/ScriptTarget.h"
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
struct ObjectEditionData;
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

/// A node of a scene: a placement, attributes that say what it is, and controllers that make it act. The
/// object factory makes and recycles all objects.
class Object : public ScriptTarget, public Allocated<Memory::kGeneral> {
public:
    /// What an object is; one attribute object for each bit. Masks of several types are plain numbers.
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
        /// What makes an object depend on where the active camera is.
        kStatusFollowsCamera =
            kStatusActivatedByDistance | kStatusActivatedByFrustum | kStatusDistanceClipping,
        kStatusControllers = kStatusAIController | kStatusAnimController | kStatusNAVController |
                             kStatusDYNController | kStatusSoundController,
    };
    static constexpr uint32_t kControllerCount = std::popcount(uint32_t(kStatusControllers));

    enum Runtime : uint32_t {
        kRuntimeActive = 0x1,
        kRuntimeBeingDestroyed = 0x2,
        kRuntimeBoundsOutOfDate = 0x4,
        kRuntimeIdle = 0x8,  ///< the scene's frame passes it over until `WakeUp`
    };

    /// How far from the active camera an object acts and shows.
    struct Distances {
        float activation = 100;
        float clippingNear = 100;  ///< up to here the object fades in
        float clippingFar = 125;   ///< from here on it fades out
        float fadeTime = 0.5f;     ///< in seconds
    };

    /// The beginning of an object's record.
    struct FileHeader {
        uint32_t types;
        uint8_t version;
    };

    static constexpr uint8_t kRecordVersion = 43;
    /// Identifiers with this bit belong to objects that the game makes while it runs.
    static constexpr uint32_t kRuntimeIDBit = 0x80000000;
    /// How many objects may lie in each other: whatever goes through a hierarchy does so by recursion.
    static constexpr uint32_t kMaxNesting = 256;

    /// For the object factory, from which everybody else gets objects.
    Object();
    Object(const Object&) = delete;
    Object& operator=(const Object&) = delete;
    ~Object();

    void AddRef() { ++m_refCount; }
    /// Gives the object back to its factory when the last reference goes.
    void Release();
    uint32_t GetRefCount() const { return m_refCount; }
    static ObjectFactory* GetFactory();

    uint32_t GetID() const { return m_id; }
    void SetID(uint32_t id) { m_id = id; }
    /// The name that the editor knows the object by; empty in the player.
    const String& GetName() const;
    void SetName(const String& name);

    uint32_t GetTypes() const { return m_types; }
    /// Whether the object is of one of the types.
    bool HasType(uint32_t types) const { return m_types & types; }
    /// Whether a search for these types finds the object. Type 0 finds the objects without any.
    bool MatchesType(uint32_t types) const {
        return types == kTypeAny || (types ? HasType(types) : !m_types);
    }
    uint32_t GetStatus() const { return m_status; }
    bool HasStatus(uint32_t status) const { return (m_status & status) == status; }
    void SetStatus(uint32_t status, bool value) {
        m_status = value ? m_status | status : m_status & ~status;
        WakeUp();
    }
    bool HasRuntime(uint32_t runtime) const { return (m_runtime & runtime) == runtime; }
    void SetRuntime(uint32_t runtime, bool value) {
        m_runtime = value ? m_runtime | runtime : m_runtime & ~runtime;
    }
    /// Neither the scene's file nor a group's record stores a temporary object.
    bool IsTemporary() const { return HasStatus(kStatusTemporary) || m_id & kRuntimeIDBit; }

    // Attributes.

    /// Makes the object be of these types, too.
    void CreateAttributes(uint32_t types);
    void DestroyAttributes(uint32_t types);
    /// Null unless the object is of the type.
    ObjectCameraAttributes* GetCameraAttributes() const {
        return GetAttributes<ObjectCameraAttributes>(kTypeCamera);
    }
    ObjectGroupAttributes* GetGroupAttributes() const {
        return GetAttributes<ObjectGroupAttributes>(kTypeGroup);
    }
    ObjectLightAttributes* GetLightAttributes() const {
        return GetAttributes<ObjectLightAttributes>(kTypeLight);
    }
    ObjectSfxAttributes* GetSfxAttributes() const { return GetAttributes<ObjectSfxAttributes>(kTypeSfx); }
    ObjectShapeAttributes* GetShapeAttributes() const {
        return GetAttributes<ObjectShapeAttributes>(kTypeShape);
    }
    ObjectSensorAttributes* GetSensorAttributes() const {
        return GetAttributes<ObjectSensorAttributes>(kTypeSensor);
    }
    ObjectOccluderAttributes* GetOccluderAttributes() const {
        return GetAttributes<ObjectOccluderAttributes>(kTypeOccluder);
    }
    ObjectColliderAttributes* GetColliderAttributes() const {
        return GetAttributes<ObjectColliderAttributes>(kTypeCollider);
    }
    ObjectReflectorAttributes* GetReflectorAttributes() const {
        return GetAttributes<ObjectReflectorAttributes>(kTypeReflector);
    }
    ObjectProjectorAttributes* GetProjectorAttributes() const {
        return GetAttributes<ObjectProjectorAttributes>(kTypeProjector);
    }

    // Controllers, each given by its status bit.

    /// True when the object has it already.
    bool CreateController(Status kind);
    void DestroyController(Status kind);
    ObjectController* GetController(Status kind) const {
        return m_controllers[GetControllerIndex(kind)].get();
    }
    /// The place of a kind in the order of the status bits, which is that of the records in files.
    static constexpr uint32_t GetControllerIndex(Status kind) {
        return std::popcount(kStatusControllers & (uint32_t(kind) - 1));
    }
    bool CreateAIController() { return CreateController(kStatusAIController); }
    void DestroyAIController() { DestroyController(kStatusAIController); }
    bool CreateAnimController() { return CreateController(kStatusAnimController); }
    void DestroyAnimController() { DestroyController(kStatusAnimController); }
    bool CreateNAVController() { return CreateController(kStatusNAVController); }
    void DestroyNAVController() { DestroyController(kStatusNAVController); }
    bool CreateDYNController() { return CreateController(kStatusDYNController); }
    void DestroyDYNController() { DestroyController(kStatusDYNController); }
    bool CreateSoundController() { return CreateController(kStatusSoundController); }
    void DestroySoundController() { DestroyController(kStatusSoundController); }
    AIController* GetAIController() const { return GetController<AIController>(kStatusAIController); }
    AnimController* GetAnimController() const { return GetController<AnimController>(kStatusAnimController); }
    NAVController* GetNAVController() const { return GetController<NAVController>(kStatusNAVController); }
    DYNController* GetDYNController() const { return GetController<DYNController>(kStatusDYNController); }
    SoundController* GetSoundController() const {
        return GetController<SoundController>(kStatusSoundController);
    }

    // The model from which the object was made.

    ObjectModel* GetModel() const { return m_model; }
    void SetModel(ObjectModel* model);
    void DetachModel() { SetModel(nullptr); }
    /// Makes a new model with a copy of this object as its template.
    bool CreateModel();
    /// Takes over everything but the placement from the model's template again. In a scene, members that are
    /// still of the same types stay, with their names.
    bool UpdateFromModel();

    // Hierarchy and scene. Both links hold a reference to the object.

    Object* GetParent() const { return m_parent; }
    /// For group attributes, which keep the list of their members.
    void SetParent(Object* parent, bool keepGlobal);
    /// Leaves the parent's group, which ends with its last member.
    void LeaveParent(bool keepGlobal);
    bool IsAncestorOf(const Object* object) const;
    Scene* GetScene() const { return m_scene; }
    /// For the scene, which keeps the list of its objects.
    void SetScene(Scene* scene);

    // Placement and bounds.

    Transform& GetTransform() { return m_transform; }
    const Transform& GetTransform() const { return m_transform; }
    /// Brings what depends on the placement up to date, in the members of a group too; tells whether anything
    /// had moved.
    bool Update(bool force);
    bool IsUpToDate(bool recursive) const;
    void UpdateBoundingBox();
    const Box& GetBoundingBox() const { return m_boundingBox; }
    const Sphere& GetBoundingSphere() const { return m_boundingSphere; }
    bool IsInFrustum(const Frustum& frustum) const;
    float DistTo(const Vector3& point) const;
    /// The scene's sector that holds the object; -1 for none.
    int GetSector() const { return m_sector; }
    void SetSector(int sector) { m_sector = sector; }

    // The frame. The scene decides whether the object is active, and calls these.

    void RunOneFrame(float seconds, const Object* camera);
    void OnActivate();
    void OnDeactivate();
    void Reinit();
    Distances& GetDistances() {
        WakeUp();
        return m_distances;
    }
    const Distances& GetDistances() const { return m_distances; }
    /// Fades the object by its distance from the camera, when it has distance clipping.
    void UpdateDistanceClipping(float distance, float seconds);
    /// From 0, invisible, to 1.
    float GetClippingFactor() const { return m_clippingFactor; }

    // These ask the parents, too.
    bool IsVisible() const;
    bool IsReflectable() const;
    bool IsRefractable() const;

    /// Becomes like another object, except for its identifier and its place among other objects.
    bool Copy(const Object& other, bool withModel);
    /// Append what the object refers to; tell whether they added any.
    bool SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified,
                                   bool skipModels) const;
    bool SearchReferencedObjectModels(ObjectModels& models) const;

    /// Null in the player.
    ObjectEditionData* GetEditionData() const { return m_editionData.get(); }

    bool Save(File& file) const;
    bool Load(File& file);
    /// Reads what follows the header. The object has the attributes of the header's types already.
    bool Load(File& file, uint8_t version);
    static bool LoadHeader(File& file, FileHeader& header);

private:
    void WakeUp() {
        if (HasRuntime(kRuntimeIdle)) EndIdleness();
    }
    void EndIdleness();
    void OnControllerChanged(Status kind);
    void OnRenamed(const String& oldName);
    void OnTypesChanged();
    bool IsTemplate() const;
    /// What an object has in common with its model.
    void CopyContent(const Object& other);
    void LoadPlacement(File& file, uint8_t version);
    void LoadModel(File& file);
    void LoadControllers(File& file, uint8_t version, uint32_t status);

    ObjectAttributes* GetAttributes(Type type) const {
        return m_attributes[std::countr_zero(uint32_t(type))];
    }
    /// Defined where the classes are known.
    template <typename T>
    T* GetAttributes(Type type) const;
    template <typename T>
    T* GetController(Status kind) const;
    /// Calls a function for all controllers. Scripts come last: they may do away with any of them.
    template <typename Call>
    void ForEachController(Call call) const;
    /// Calls a function for all attributes, in the order of the types' bits.
    template <typename Call>
    void ForEachAttributes(Call call) const {
        for (uint32_t left = m_types; left; left &= left - 1) call(*m_attributes[std::countr_zero(left)]);
    }

    // What a scene's frame asks of every object comes first, in one line of the processor's cache.
    uint32_t m_types = 0;
    uint32_t m_status = 0;
    uint32_t m_runtime = kRuntimeActive;
    Distances m_distances;
    float m_fadeTimer = 0;  ///< positive while the object fades in, negative while it fades out
    float m_clippingFactor = 0;
    Sphere m_boundingSphere;
    int m_sector = -1;
    uint32_t m_refCount = 1;
    uint32_t m_id = 0;

    Box m_boundingBox;
    Scene* m_scene = nullptr;
    Object* m_parent = nullptr;
    ObjectModel* m_model = nullptr;  ///< with a reference, unless this object is the model's template
    std::unique_ptr<ObjectController> m_controllers[kControllerCount];
    ObjectAttributes* m_attributes[kTypeCount] = {};
    Transform m_transform;
    std::unique_ptr<ObjectEditionData> m_editionData;
};

}  // namespace Corvane::EngineCore
