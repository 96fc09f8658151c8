#pragma once

#include "EngineCore/HighLevel/Dynamics/TerrainGround.h"
#include "EngineCore/HighLevel/Scene/ScenePart.h"

struct dContactGeom;
struct dxJointGroup;
struct dxSpace;
struct dxWorld;

namespace Corvane::EngineCore {

class DYNController;

/// The physics world of one scene. It moves the objects that have a `DYNController`, in steps of a fixed
/// length, and shows them between the last two steps. Meshes of colliders and the ground of a terrain stand
/// in their way.
class SceneDynamicsManager final : public ScenePart, public Allocated<Memory::kDynamics> {
public:
    static std::unique_ptr<ScenePart> Create() { return std::make_unique<SceneDynamicsManager>(); }
    SceneDynamicsManager();
    ~SceneDynamicsManager() override;

    // These return to their defaults when the scene begins anew.

    /// In seconds.
    float GetFixedTimeStep() const { return m_timeStep; }
    void SetFixedTimeStep(float seconds);
    /// 1 to 100: more of them make stacks and chains stiffer.
    uint32_t GetIterationsPerStep() const { return m_iterationsPerStep; }
    void SetIterationsPerStep(uint32_t count);
    const Vector3& GetGlobalGravity() const { return m_gravity; }
    void SetGlobalGravity(const Vector3& gravity);

    /// A record without settings. Scenes don't have it in their files.
    bool Load(File& file, uint8_t version) override;
    bool Save(File& file) override;

    void RunOneFrame(float seconds) override;
    void Clear() override;
    void Reinit() override;

    // Static shapes. Those of an object stand for its mesh; its collider keeps their identifiers.

    void CreateObjectStaticGeom(Object* object);
    void RemoveObjectStaticGeom(Object* object);
    /// Moves a shape to where its object is.
    void UpdateStaticGeom(uint32_t id);
    /// Rays hit a disabled shape, too.
    void EnableStaticGeom(uint32_t id, bool enable);

    // What a ray hits of the static shapes. Bodies don't count.

    using RayHit = StaticGeoms::RayHit;
    bool LaunchRayOnObjectStaticGeom(const Ray3& ray, RayHit& hit) const;
    /// Only what has a material with this surface identifier counts.
    bool LaunchRayOnObjectStaticGeomWithSurfaceID(const Ray3& ray, uint8_t surfaceID, RayHit& hit) const;
    /// The ground, if bodies collide with it. Only its upper side is hit.
    bool LaunchRayOnTerrainStaticGeom(const Ray3& ray, RayHit& hit) const;
    /// Any hit will do, not just the nearest. The direction has length 1.
    bool LaunchRayOnObjectStaticGeomFast(const Vector3& origin, const Vector3& direction, float length,
                                         Vector3& normal) const;

    /// Bodies that sleep there wake up before the next step, as something has gone or moved. New ones sleep
    /// on.
    void WakeBodies(const Box& region);

    /// Logs how the physics library was built.
    static void PrintODEConfiguration();

private:
    /// The library is ready while somebody has one of these.
    struct Library {
        Library();
        ~Library();
    };
    /// Two shapes of bodies whose boxes meet.
    struct Pair {
        dxGeom* geoms[2];
        DYNController* controllers[2];
    };

    const Terrain* GetCollidingTerrain() const;
    void UpdateGround();
    void GatherControllers();
    void Step();
    void WakeUp(DYNController* controller);
    void GatherAwakeControllers();
    void CollideBodies();
    void CollideWithStaticGeoms(DYNController* controller);
    /// Tells whether they touch.
    bool Collide(const Pair& pair);
    /// Adds those of two shapes to the contacts.
    void FindContacts(dxGeom* geom, dxGeom* other);
    /// Lets two bodies meet at the contacts, or one meet what stands still.
    void JoinContacts(DYNController* first, DYNController* second);
    /// Puts a body that has gone through a surface back on it. The next step then collides them. `wasNear`
    /// tells whether it may have touched the surface before.
    void StopAtStaticGeoms(DYNController* controller, bool wasNear);
    void SortBodies();

    const Library m_library;
    float m_accumulator = 0;  ///< the time that is still to be stepped
    float m_forceTime = 0;    ///< that of the frames since the last step
    float m_timeStep;
    uint32_t m_iterationsPerStep;
    Vector3 m_gravity;
    dxWorld* m_world;
    dxSpace* m_space;  ///< the shapes of bodies
    dxJointGroup* m_contactGroup;

    StaticGeoms m_staticGeoms;
    TerrainGround m_ground;

    // What a frame works with.

    Array<DYNController*, Memory::kDynamics> m_controllers;
    Array<DYNController*, Memory::kDynamics> m_awakeControllers;
    Array<Pair, Memory::kDynamics> m_pairs;
    Array<dContactGeom, Memory::kDynamics> m_contacts;
    Array<Box, Memory::kDynamics> m_regionsToWake;
    /// Where the last frame has left them, with their objects' identifiers. Shapes that move between two
    /// frames find the bodies near them here, and the first one sorts them.
    Array<std::pair<float, uint32_t>, Memory::kDynamics> m_bodiesAlongX;
};

}  // namespace Corvane::EngineCore
