#pragma once

#include <memory>
#include <optional>

#include "EngineCore/HighLevel/Dynamics/SceneDynamicsManager.h"
#include "EngineCore/HighLevel/Object/Object.h"
#include "EngineCore/HighLevel/Scene/ObjectNames.h"
#include "EngineCore/HighLevel/Scene/SceneSectorManager.h"
#include "EngineCore/HighLevel/Scene/SceneSettings.h"
#include "EngineCore/LowLevel/Core/HashTable.h"
#include "EngineCore/LowLevel/Resource/RefCounter.h"

namespace Corvane::EngineCore {

class MessageManager;
class SceneFactory;
class SceneNavigationManager;
class SceneOcean;
class Terrain;
struct Ray3;

/// One level of a game: its objects, how it is drawn, and what else it has.
class Scene : public RefCounter, public ScriptTarget, public Allocated<Memory::kGeneral> {
public:
    /// For the scene factory, from which everybody else gets scenes.
    Scene();
    static SceneFactory* GetFactory();

    const String& GetName() const { return m_name; }
    /// The CRC-32 of the name; 0 while the scene is temporary.
    uint32_t GetID() const { return m_id; }
    /// For the scene factory.
    void SetName(const String& name, uint32_t id) {
        m_name = name;
        m_id = id;
    }
    bool SetPersistant(const String& name);

    // Life.

    /// From the scene's file, unless it is loaded already.
    bool Load();
    bool Reload();
    bool Save();
    bool IsLoaded() const { return m_loaded; }
    void Clear();
    /// Lets everything begin anew.
    void Reinit();
    /// Takes over all of another scene but its name.
    bool Copy(const Scene& source);

    void RunOneFrame(float seconds);
    /// While it is paused, only its music goes on.
    void SetPaused(bool paused) { m_paused = paused; }
    bool IsPaused() const { return m_paused; }

    // Objects. The scene holds a reference on each.

    /// With its members, when it is a group. An object gets a new identifier unless the game made it while
    /// running.
    bool AddObject(Object* object) { return AddObject(object, !(object->GetID() & Object::kRuntimeIDBit)); }
    /// False when the object is to keep an identifier that is 0 or taken.
    bool AddObject(Object* object, bool newID);
    /// The members of a group leave the scene, too, or else the group.
    bool RemoveObject(Object* object, bool recursive);
    void RemoveAllObjects();
    bool RemoveAllTemporaryObjects();
    bool RemoveAllImportedObjects();

    // These give the new object, which the scene holds, or null.

    Object* CreateObject(Object::Type type);
    Object* CreateObject(const ObjectModel* model);
    Object* CreateObject(const Object* source);

    /// Null when there is none.
    Object* GetObjectWithID(uint32_t id) const {
        Object* const* object = m_objects.Get(id);
        return object ? *object : nullptr;
    }
    uint32_t GenerateValidObjectID();
    /// Goes on behind the highest identifier that the scene's objects have.
    void ComputeNextValidObjectID();
    /// Whether every object knows its identifier.
    bool CheckIntegrity(bool correct);

    /// The objects of one type; for any other number of types, all objects in the order of their identifiers.
    const Array<Object*>& GetObjectList(uint32_t types) const;
    /// The objects with a controller, given by its status bit.
    const Array<Object*>& GetControllerObjectList(Object::Status controller) const;
    /// Called by an object of the scene when its types or controllers have changed.
    void UpdateFastAccessCacheForObject(Object* object);
    /// Called by an object of the scene when it has got another name.
    void OnObjectRenamed(const String& oldName, const String& name) {
        m_names.Remove(oldName);
        m_names.Add(name);
    }
    /// Called by an idle object of the scene when the next frame must look at it again.
    void WakeObject(const Object* object);

    Object* GetActiveCamera() const { return m_activeCamera; }
    void SetActiveCamera(Object* camera);
    /// Brings placements and bounds up to date.
    void UpdateAllObjects();
    void DeactivateAllObjects();
    void ForceUpdateAllObjectsSectors();
    /// Ends an object's fade by distance at once.
    void EndDistanceFade(Object* object);
    /// Ends all of them.
    void ForceDistanceClippingHardUpdate();

    // Tags: names by which scripts find objects, one for each.

    bool AddObjectTag(const String& tag, uint32_t objectID);
    void RemoveObjectTag(const String& tag);
    void RemoveAllObjectTags();
    const StringHashTable<Ref<Object>>& GetObjectTags() const { return m_tags; }
    /// Empty when the object has none.
    const String& GetTagOfObject(const Object* object) const;

    // The users who are in the scene, by their identifiers.

    void AddPlayer(uint32_t userID) { m_players.Add(userID, userID); }
    void RemovePlayer(uint32_t userID) { m_players.Remove(userID); }
    void RemoveAllPlayers() { m_players.RemoveAll(true); }
    const IntegerHashTable<uint32_t>& GetPlayers() const { return m_players; }

    // What else the scene has.

    SceneSettings& GetSettings() { return m_settings; }
    const SceneSettings& GetSettings() const { return m_settings; }
    /// How the classes of parts join the scenes, before any is made. What files hold of other parts is kept.
    using PartCreator = std::unique_ptr<ScenePart> (*)();
    static void SetPartCreator(ScenePart::Kind kind, PartCreator creator) { s_partCreators[kind] = creator; }
    /// Null for what the engine or this scene doesn't have.
    ScenePart* GetPart(ScenePart::Kind kind) const { return m_parts[kind].get(); }
    SceneDynamicsManager* GetDynamicsManager() const {
        return static_cast<SceneDynamicsManager*>(GetPart(ScenePart::kDynamics));
    }
    SceneNavigationManager* GetNavigationManager() const;
    SceneOcean* GetOcean() const;
    /// Null for a scene without one.
    Terrain* GetTerrain() const;
    SceneSectorManager* GetSectorManager() const {
        return static_cast<SceneSectorManager*>(GetPart(ScenePart::kSectors));
    }
    bool CreateTerrain() { return CreatePart(ScenePart::kTerrain); }
    void DestroyTerrain() { SetPart(ScenePart::kTerrain, nullptr); }

    // What a ray hits first. Distances are squared.

    /// The nearest active sensor.
    bool GetFirstHitSensorObject(const Ray3& ray, Object*& object, float& distance, uint8_t& sensorID) const {
        return GetFirstHitSensorObjectWithIDInRange(ray, object, distance, sensorID, 0, 255);
    }
    bool GetFirstHitSensorObjectWithID(const Ray3& ray, Object*& object, float& distance, uint8_t id) const {
        return GetFirstHitSensorObjectWithIDInRange(ray, object, distance, id, id, id);
    }
    /// Both ends of the range count.
    bool GetFirstHitSensorObjectWithIDInRange(const Ray3& ray, Object*& object, float& distance,
                                              uint8_t& sensorID, uint8_t minID, uint8_t maxID) const;
    /// The nearest mesh. The point and the normal may be null; the normal always points up.
    bool LaunchRay(uint32_t types, const Ray3& ray, Object*& object, Vector3* hitPoint,
                   Vector3* hitNormal) const;

    // These append objects of some types, and tell whether there are any. Volumes meet by bounding spheres.

    bool SearchCollidingObjects(uint32_t types, const Ray3& ray, Array<Object*>& objects) const;
    bool SearchCollidingObjects(uint32_t types, const Sphere& sphere, Array<Object*>& objects) const;
    bool SearchCollidingObjects(uint32_t types, const Object& object, Array<Object*>& objects) const;
    bool SearchAllObjectsInFrustum(uint32_t types, const Frustum& frustum, Array<Object*>& objects) const;
    bool SearchAllObjects(uint32_t types, Array<Object*>& objects) const;
    /// Names are known in the editor only.
    bool SearchObjectsWitchNameBeginsWith(uint32_t types, const String& text, Array<Object*>& objects,
                                          bool caseSensitive) const;
    bool SearchObjectsWitchNameContains(uint32_t types, const String& text, Array<Object*>& objects,
                                        bool caseSensitive) const;
    Object* SearchObjectWithName(uint32_t types, const String& name) const;

    Sphere ComputeBoundingSphere(uint32_t types, bool excludeActiveCamera);

    bool ContainsObjectsOfType(uint32_t types) const;
    uint32_t SearchObjectCount(uint32_t types) const;
    uint32_t SearchTemporaryObjectCount(uint32_t types) const;
    uint32_t SearchInGroupObjectCount(uint32_t types) const;
    /// Those that have records of their own in the scene's file.
    uint32_t SearchSaveableObjectCount(uint32_t types) const;

    // These append what the scene refers to, and tell whether they added any. The filters keep what fits of
    // the whole list.

    bool SearchReferencedResources(uint32_t types, uint32_t resourceType, ResourceRefs& refs,
                                   bool onlyModified, bool skipModels, bool skipTerrain) const;
    bool SearchReferencedResourcesWitchNameContains(uint32_t types, uint32_t resourceType, const String& text,
                                                    ResourceRefs& refs, bool caseSensitive) const;
    bool SearchReferencedResourcesWitchNameBeginsWith(uint32_t types, uint32_t resourceType,
                                                      const String& text, ResourceRefs& refs,
                                                      bool caseSensitive) const;
    bool SearchReferencedObjectModels(uint32_t types, ObjectModels& models, bool terrainOnly) const;
    bool SearchReferencedObjectModelsWitchNameContains(uint32_t types, const String& text,
                                                       ObjectModels& models, bool caseSensitive) const;
    bool SearchReferencedObjectModelsWitchNameBeginsWith(uint32_t types, const String& text,
                                                         ObjectModels& models, bool caseSensitive) const;

    // For the editor.

    /// A name that no object has yet, such as "Box (4)".
    String GenerateValidObjectName(const String& base) const { return m_names.MakeNew(base); }
    void RebuildObjectsNames();
    /// A model of all that lasts in the scene, or null.
    Ref<ObjectModel> CreateObjectModel();

    // Preloading: while the scene isn't loaded yet, one of its resources is loaded at each step.

    bool StartPreloading();
    float StepPreloading();
    /// Gives the resources back.
    void StopPreloading();
    /// From 0 to 1.
    float GetPreloadingStatus() const;

private:
    /// One for each type, then one for each kind of controller.
    static constexpr uint32_t kListCount = Object::kTypeCount + Object::kControllerCount;
    static constexpr uint32_t kNoObject = 0xFFFFFFFF;

    /// The members' order gives that of the events.
    struct SensorID {
        bool isOfGame;  ///< its object was made by the game
        uint8_t id;
        uint32_t objectID;
        auto operator<=>(const SensorID&) const = default;
    };
    /// Two sensors that meet. The first one's object has the lower identifier.
    struct SensorPair {
        SensorID first;
        SensorID second;
        auto operator<=>(const SensorPair&) const = default;
    };

    ~Scene() override;

    bool CreatePart(ScenePart::Kind kind);
    void SetPart(ScenePart::Kind kind, std::unique_ptr<ScenePart> part);
    void CopyPart(const Scene& source, ScenePart::Kind kind);

    /// Whether it has a record of its own in the scene's file.
    static bool IsSaveable(const Object* object) { return !object->IsTemporary() && !object->GetParent(); }
    template <typename Call>
    void ForEachObject(uint32_t types, Call call) const {
        for (Object* object : GetObjectList(types)) {
            if (object->MatchesType(types)) call(object);
        }
    }
    uint32_t GetLastingObjectCount() const {
        return SearchObjectCount(Object::kTypeAny) - SearchTemporaryObjectCount(Object::kTypeAny);
    }
    template <typename Condition>
    uint32_t CountObjectsIf(uint32_t types, Condition condition) const {
        uint32_t count = 0;
        ForEachObject(types, [&](const Object* object) { count += condition(object); });
        return count;
    }
    template <typename Condition>
    bool SearchObjectsIf(uint32_t types, Array<Object*>& objects, Condition condition) const {
        const uint32_t oldCount = objects.GetCount();
        ForEachObject(types, [&](Object* object) {
            if (condition(object)) objects.Add(object);
        });
        return objects.GetCount() > oldCount;
    }

    /// False when the identifier is taken. The object's bounds are not up to date afterwards.
    bool EnterObject(Object* object, uint32_t id);
    template <typename Source>
    Object* CreateObjectFrom(Source source);
    template <typename Condition>
    bool RemoveAllObjectsIf(Condition condition);
    void RemoveTagOfObject(const Object* object);
    /// The identifier of the active camera or, while that is a temporary one of the editor, of the last
    /// other.
    uint32_t GetLastingCamera() const;
    void UpdateSector(Object* object);

    // The file.

    bool OpenForLoadAndCheckHeader(File& file, uint8_t& version);
    /// False when it holds what this scene can't save again.
    bool Load(File& file, uint8_t version);
    void Save(File& file);
    void LoadObjects(File& file, uint8_t version);
    void SaveObjects(File& file) const;
    /// Enters an object and its members under their own identifiers, but for those that can't keep theirs.
    void RestoreObject(Object* object, Array<Ref<Object>>& setAside);
    void LoadActiveCamera(File& file);
    void LoadObjectTags(File& file);
    void SaveObjectTags(File& file) const;
    void SaveReferencedResources(File& file) const;
    bool LoadReferencedResources(File& file);
    /// False when the section is skipped.
    bool LoadPart(File& file, uint8_t version, ScenePart::Kind kind);
    void SavePart(File& file, ScenePart::Kind kind);

    // The frame.

    struct View;
    void RunPart(ScenePart::Kind kind, float seconds);
    void RunObjects(float seconds);
    void UpdateTravel(const View* view);
    void WakeAllObjects();
    /// Gives how far the camera must go before the object needs another frame; 0 for the next one.
    double RunObject(Object* object, const View* view, float seconds);
    static double GetIdleTravel(const Object& object, const View* view);
    static bool UpdateActivation(Object* object, const View& view, float seconds);
    void UpdateSensors();
    struct SensorObject;
    void SearchSensorPairs();
    bool CanSensorsMeet(const Object& a, const Object& b) const;
    void SearchSensorPairs(const SensorObject& a, const SensorObject& b);
    static bool DoSensorsMeet(const SensorObject& a, uint32_t i, const SensorObject& b, uint32_t j);
    void SendSensorEvents(MessageManager& messages, const SensorPair& pair, bool didMeet, bool doMeet) const;

    static inline PartCreator s_partCreators[ScenePart::kKindCount] = {};

    String m_name;
    uint32_t m_id = 0;
    uint8_t m_headerKind;
    bool m_loaded = false;
    bool m_paused = false;

    IntegerHashTable<Object*> m_objects;
    IntegerHashTable<Object*> m_fastAccessCache[kListCount];
    ObjectNames m_names;
    uint32_t m_nextObjectID = 1;
    uint32_t m_lastCamera = kNoObject;  ///< the lasting one before the active camera
    Ref<Object> m_activeCamera;
    StringHashTable<Ref<Object>> m_tags;
    PointerHashTable<String> m_tagsOfObjects;
    IntegerHashTable<uint32_t> m_players;

    // The frame passes over idle objects; Scene_Frame.cpp explains how.

    Array<double> m_idleUntil;  ///< what `m_travel` must have reached, in the objects' order
    double m_travel = 0;        ///< how far the active camera has gone
    std::optional<Vector3> m_eye;

    Array<Object*> m_activeSensors;  ///< the objects with sensors that are active in this frame
    Array<SensorPair> m_sensorPairs;
    Array<SensorPair> m_lastSensorPairs;  ///< those of the last frame

    SceneSettings m_settings;
    std::unique_ptr<ScenePart> m_parts[ScenePart::kKindCount];
    Buffer m_storedSections[ScenePart::kKindCount];  ///< the content for parts that are not there

    ResourceRefs m_preloadRefs;  ///< the next one is last
    Array<Ref<Resource>> m_preloadedResources;
};

}  // namespace Corvane::EngineCore
