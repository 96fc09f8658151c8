#include "EngineCore/HighLevel/Dynamics/SceneDynamicsManager.h"

#include <algorithm>
#include <sstream>

#include "EngineCore/HighLevel/Dynamics/DYNController.h"
#include "EngineCore/HighLevel/Dynamics/ODE.h"
#include "EngineCore/HighLevel/Object/ObjectColliderAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/HighLevel/Terrain/Terrain.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

namespace {

constexpr float kTimeStep = 1.0f / 120;
constexpr uint32_t kIterationsPerStep = 10;
constexpr Vector3 kGravity = {0, -9.81f, 0};
/// Of two shapes, before the best are chosen.
constexpr int kMostContacts = 256;

uint32_t s_libraryUsers = 0;

/// Moves those to the front that hold a body best: the deepest one, and then always the one that is farthest
/// from all before it.
void SpreadContacts(dContactGeom* contacts, int count, int neededCount) {
    std::swap(*contacts, *std::max_element(contacts, contacts + count,
                                           [](const auto& a, const auto& b) { return a.depth < b.depth; }));
    float distances[kMostContacts];
    std::fill_n(distances, count, Math::kLargest);
    for (int chosen = 1; chosen < neededCount; ++chosen) {
        int farthest = chosen;
        for (int i = chosen; i < count; ++i) {
            const Vector3 way = ODE::ToVector3(contacts[i].pos) - ODE::ToVector3(contacts[chosen - 1].pos);
            distances[i] = std::min(distances[i], way.SquaredLength());
            if (distances[i] > distances[farthest]) farthest = i;
        }
        std::swap(contacts[chosen], contacts[farthest]);
        std::swap(distances[chosen], distances[farthest]);
    }
}

/// What a body touches of a mesh.
struct Triangle {
    explicit Triangle(const dContactGeom& contact) : normal(ODE::ToVector3(contact.normal)) {
        std::fill_n(corners, 3, ODE::ToVector3(contact.pos));
        if (contact.side2 < 0) return;
        dVector3 places[3];
        dGeomTriMeshGetTriangle(contact.g2, contact.side2, &places[0], &places[1], &places[2]);
        std::transform(places, places + 3, corners, ODE::ToVector3);
        normal = (corners[1] - corners[0]).Cross(corners[2] - corners[0]).Normalize();
    }
    /// Whether a place is no higher than its plane.
    bool Covers(const Vector3& place) const { return (place - corners[0]).Dot(normal) < 0.001f; }
    bool Covers(const Triangle& other) const {
        return std::all_of(other.corners, other.corners + 3, [this](auto& corner) { return Covers(corner); });
    }
    Vector3 corners[3];
    Vector3 normal;
};

/// Gives how many contacts are left. Where a body lies on the triangles of a ground, the library takes their
/// seams for edges, which would push it aside.
int RemoveSeams(dContactGeom* contacts, int count) {
    const auto areParallel = [](const Vector3& a, const Vector3& b, float least) {
        return std::abs(a.Dot(b)) > least;
    };
    const auto isFace = [&](const dContactGeom& contact, const Vector3& normal) {
        return areParallel(normal, ODE::ToVector3(contact.normal), 0.9999f);
    };
    Vector3 faces[8];
    Vector3* end = faces;
    for (int i = 0; i < count && end != std::end(faces); ++i) {
        const Vector3 normal = Triangle(contacts[i]).normal;
        const auto isKnown = [&](const Vector3& face) { return areParallel(face, normal, 0.99f); };
        if (isFace(contacts[i], normal) && std::none_of(faces, end, isKnown)) *end++ = normal;
    }
    const auto isSeam = [&](const dContactGeom& contact) {
        const Vector3 normal = Triangle(contact).normal;
        const auto isNeighbour = [&](const Vector3& face) { return areParallel(face, normal, 0.9f); };
        return !isFace(contact, normal) && std::any_of(faces, end, isNeighbour);
    };
    return int(std::remove_if(contacts, contacts + count, isSeam) - contacts);
}

/// Whether a ball touches only the edge of a triangle. The library gives it the triangle's normal even there.
bool IsEdgeOfBall(const dContactGeom& contact) {
    Vector3 push = ODE::ToVector3(dGeomGetPosition(contact.g1)) - ODE::ToVector3(contact.pos);
    return push.Normalize().Dot(ODE::ToVector3(contact.normal)) < 0.9999f;
}

/// Whether a body that lies on a floor touches something else that is no higher. It would be caught there, or
/// jump if it is a ball.
bool IsHidden(const dContactGeom& contact, const dContactGeom& floor) {
    if (dGeomGetClass(contact.g1) == dSphereClass)
        return IsEdgeOfBall(contact) && !IsEdgeOfBall(floor) &&
               Triangle(floor).Covers(ODE::ToVector3(contact.pos));
    const Vector3 up = ODE::ToVector3(floor.normal), push = ODE::ToVector3(contact.normal);
    if (up.Dot(push) > 0.9999f) return false;
    const Triangle ground(floor), other(contact);
    // Where two sides of a box meet, each is lower than the other, and both push outwards.
    return up.Dot(ground.normal) > 0.9999f && ground.Covers(other) &&
           (push.Dot(other.normal) < 0.5f || !other.Covers(ground));
}

}  // namespace

SceneDynamicsManager::Library::Library() {
    if (s_libraryUsers++) return;
    // Its memory stays the system's: another part of the program may have worlds, too, and free blocks of
    // theirs. It speaks of the axes that joints have before they get their own.
    dSetMessageHandler([](int, const char*, va_list) {});
    dInitODE();
}

SceneDynamicsManager::Library::~Library() {
    if (--s_libraryUsers == 0) dCloseODE();
}

SceneDynamicsManager::SceneDynamicsManager()
    : m_world(dWorldCreate()),
      m_space(dSweepAndPruneSpaceCreate(nullptr, dSAP_AXES_XZY)),
      m_contactGroup(dJointGroupCreate(0)) {
    dWorldSetContactSurfaceLayer(m_world, 0.001);
    dWorldSetAutoDisableSteps(m_world, 0);
    // Boxes in a stack tremble a little for ever: what counts is whether they get anywhere.
    dWorldSetAutoDisableAverageSamplesCount(m_world, 12);
    // Games know joints as soft as they are in single precision.
    dWorldSetCFM(m_world, 1e-5);
    SceneDynamicsManager::Reinit();
}

SceneDynamicsManager::~SceneDynamicsManager() {
    dJointGroupDestroy(m_contactGroup);
    dSpaceDestroy(m_space);
    dWorldDestroy(m_world);
}

void SceneDynamicsManager::SetFixedTimeStep(float seconds) {
    // A frame would never end without one, nor with a tiny one.
    constexpr float kShortest = 0.0001f;
    if (seconds > 0) m_timeStep = std::max(seconds, kShortest);
}

void SceneDynamicsManager::SetIterationsPerStep(uint32_t count) {
    m_iterationsPerStep = std::clamp(count, 1u, 100u);
}

void SceneDynamicsManager::SetGlobalGravity(const Vector3& gravity) {
    if (!ODE::IsFinite(gravity)) return;
    m_gravity = gravity;
    dWorldSetGravity(m_world, gravity.x, gravity.y, gravity.z);
}

bool SceneDynamicsManager::Load(File& file, uint8_t) {
    uint8_t version;
    file >> version;
    return true;
}

bool SceneDynamicsManager::Save(File& file) {
    file << uint8_t(1);
    return true;
}

void SceneDynamicsManager::Clear() {
    m_ground.Update(nullptr);
    m_controllers.RemoveAll(true);
    m_awakeControllers.RemoveAll(true);
    m_pairs.RemoveAll(true);
    m_contacts.RemoveAll(true);
    m_regionsToWake.RemoveAll(true);
    m_bodiesAlongX.RemoveAll(true);
}

void SceneDynamicsManager::Reinit() {
    m_accumulator = 0;
    SetFixedTimeStep(kTimeStep);
    SetIterationsPerStep(kIterationsPerStep);
    SetGlobalGravity(kGravity);
}

void SceneDynamicsManager::RunOneFrame(float seconds) {
    constexpr float kShortest = 0.00001f, kLongest = 1;
    seconds = seconds > kShortest ? std::min(seconds, kLongest) : 0;
    // Shapes that scripts have made or moved in this frame stand in the way where they are now. The rest of
    // their objects waits for the picture: a car's camera may be half-way to its place.
    for (Object* object : GetScene()->GetObjectList(Object::kTypeCollider)) {
        if (!object->GetTransform().IsUpToDate()) object->GetColliderAttributes()->OnObjectUpdate();
    }
    m_bodiesAlongX.RemoveAll(false);
    GatherControllers();
    // While time stands still, forces do nothing.
    for (DYNController* controller : m_controllers) controller->GatherForces(seconds);
    if (seconds == 0) return;
    m_accumulator += seconds;
    m_forceTime += seconds;
    if (m_controllers.IsEmpty()) {
        // The first one that comes must not run after the lost time.
        m_accumulator = m_forceTime = 0;
        return;
    }
    UpdateGround();
    for (DYNController* controller : m_controllers) {
        controller->CreateODEBody(this, m_world, m_space);
        controller->UpdateBeforeODE();
    }
    for (DYNController* controller : m_controllers) controller->UpdateJointsBeforeODE(m_world);
    if (m_accumulator >= m_timeStep) {
        for (DYNController* controller : m_controllers) controller->SetStepForces(m_forceTime);
        m_forceTime = 0;
    }
    for (; m_accumulator >= m_timeStep; m_accumulator -= m_timeStep) Step();
    for (DYNController* controller : m_controllers) controller->UpdateAfterODE(m_accumulator / m_timeStep);
}

const Terrain* SceneDynamicsManager::GetCollidingTerrain() const {
    const Terrain* terrain = GetScene()->GetTerrain();
    return terrain && terrain->HasFlag(Terrain::kIsCollider) ? terrain : nullptr;
}

void SceneDynamicsManager::UpdateGround() {
    const Box oldGround = m_ground.GetBox();
    if (m_ground.Update(GetCollidingTerrain()) && !oldGround.IsNull()) WakeBodies(oldGround);
}

void SceneDynamicsManager::GatherControllers() {
    m_controllers.RemoveAll(false);
    const auto getDepth = [](const DYNController* controller) {
        int depth = 0;
        for (const Object* object = controller->GetObject(); object->GetParent(); ++depth)
            object = object->GetParent();
        return depth;
    };
    bool hasMembers = false;
    for (const Object* object : GetScene()->GetControllerObjectList(Object::kStatusDYNController)) {
        m_controllers.Add(object->GetDYNController());
        hasMembers |= object->GetParent() != nullptr;
    }
    // Who moves a group moves its members, too: they find their own places after it.
    if (!hasMembers) return;
    std::stable_sort(
        m_controllers.begin(), m_controllers.end(),
        [&](const DYNController* a, const DYNController* b) { return getDepth(a) < getDepth(b); });
}

void SceneDynamicsManager::Step() {
    for (DYNController* controller : m_controllers) controller->StepBeforeODE(m_timeStep);
    GatherAwakeControllers();
    CollideBodies();
    dWorldSetQuickStepNumIterations(m_world, int(m_iterationsPerStep));
    dWorldQuickStep(m_world, m_timeStep);
    dJointGroupEmpty(m_contactGroup);
    for (DYNController* controller : m_controllers) controller->StepAfterODE(m_timeStep);
    for (DYNController* controller : m_awakeControllers)
        StopAtStaticGeoms(controller, !controller->m_contacts.IsEmpty());
}

void SceneDynamicsManager::WakeBodies(const Box& region) {
    constexpr uint32_t kMaxCount = 64;
    constexpr Vector3 kMargin = {0.01f, 0.01f, 0.01f};
    const Box box = {region.min - kMargin, region.max + kMargin};
    if (m_regionsToWake.GetCount() < kMaxCount)
        m_regionsToWake.Add(box);
    else
        m_regionsToWake.GetLast().Extend(box);
}

void SceneDynamicsManager::WakeUp(DYNController* controller) {
    dBodyEnable(controller->m_body);
    m_awakeControllers.Add(controller);
}

void SceneDynamicsManager::GatherAwakeControllers() {
    m_awakeControllers.RemoveAll(false);
    for (DYNController* controller : m_controllers) {
        if (controller->IsAwake()) {
            m_awakeControllers.Add(controller);
        } else if (!m_regionsToWake.IsEmpty() && controller->CanWakeUp() && !controller->m_isNew) {
            const Box bounds = controller->GetBounds();
            if (std::any_of(m_regionsToWake.begin(), m_regionsToWake.end(),
                            [&](const Box& region) { return region.Intersect(bounds); }))
                WakeUp(controller);
        }
    }
    m_regionsToWake.RemoveAll(false);
}

void SceneDynamicsManager::CollideBodies() {
    if (m_awakeControllers.IsEmpty()) return;
    m_pairs.RemoveAll(false);
    dSpaceCollide(m_space, &m_pairs, [](void* pairs, dGeomID a, dGeomID b) {
        dBodyID bodies[2] = {dGeomGetBody(a), dGeomGetBody(b)};
        // What a joint ties together may lie in each other.
        if (dAreConnectedExcluding(bodies[0], bodies[1], dJointTypeContact)) return;
        const auto getController = [](dBodyID body) {
            return static_cast<DYNController*>(dBodyGetData(body));
        };
        const Pair pair = {{a, b}, {getController(bodies[0]), getController(bodies[1])}};
        // What is destroyed in this frame makes room for what comes in its place.
        for (const DYNController* controller : pair.controllers)
            if (controller->GetObject()->HasRuntime(Object::kRuntimeBeingDestroyed)) return;
        static_cast<decltype(m_pairs)*>(pairs)->Add(pair);
    });

    // Whoever is touched by somebody awake wakes up, and then needs what it rests on in the same step.
    uint32_t next = 0;
    while (next < m_awakeControllers.GetCount()) {
        while (next < m_awakeControllers.GetCount()) CollideWithStaticGeoms(m_awakeControllers[next++]);
        uint32_t sleepingCount = 0;
        for (const Pair& pair : m_pairs) {
            const bool areAwake[2] = {pair.controllers[0]->IsAwake(), pair.controllers[1]->IsAwake()};
            if (!areAwake[0] && !areAwake[1]) {
                m_pairs[sleepingCount++] = pair;
            } else if (Collide(pair)) {
                for (int i = 0; i < 2; ++i) {
                    if (!areAwake[i] && pair.controllers[i]->CanWakeUp()) WakeUp(pair.controllers[i]);
                }
            }
        }
        m_pairs.RemoveAt(sleepingCount, m_pairs.GetCount() - sleepingCount);
    }
}

void SceneDynamicsManager::CollideWithStaticGeoms(DYNController* controller) {
    for (dGeomID geom = dBodyGetFirstGeom(controller->m_body); geom; geom = dBodyGetNextGeom(geom)) {
        if (!dGeomIsEnabled(geom)) continue;
        const Box bounds = ODE::GetBounds(geom);
        m_contacts.RemoveAll(false);
        for (const dGeomID ground : m_ground.GetGeomsIn(bounds)) FindContacts(geom, ground);
        m_staticGeoms.ForEachIn(bounds, [&](const StaticGeom& obstacle) {
            if (obstacle.Stops(controller->GetObject())) FindContacts(geom, obstacle.GetGeom());
            return true;
        });
        // A floor may have several pieces. Walls hide nothing: their edges help heroes up open stairs.
        for (uint32_t i = m_contacts.GetCount(); i-- > 0;) {
            const auto hides = [&](const dContactGeom& other) {
                const bool isFloor = ODE::ToVector3(other.normal).Dot(m_gravity) < -1;
                return isFloor && IsHidden(m_contacts[i], other);
            };
            if (std::any_of(m_contacts.begin(), m_contacts.end(), hides)) m_contacts.RemoveAt(i);
        }
        JoinContacts(controller, nullptr);
    }
}

bool SceneDynamicsManager::Collide(const Pair& pair) {
    m_contacts.RemoveAll(false);
    FindContacts(pair.geoms[0], pair.geoms[1]);
    JoinContacts(pair.controllers[0], pair.controllers[1]);
    return !m_contacts.IsEmpty();
}

void SceneDynamicsManager::FindContacts(dxGeom* geom, dxGeom* other) {
    dContactGeom contacts[kMostContacts];
    int count = dCollide(geom, other, kMostContacts, contacts, sizeof(dContactGeom));
    // Giants can touch tiny triangles at a depth that is no number.
    const auto isBroken = [](const dContactGeom& contact) { return !std::isfinite(contact.depth); };
    count = int(std::remove_if(contacts, contacts + count, isBroken) - contacts);
    if (dGeomGetClass(other) == dTriMeshClass) count = RemoveSeams(contacts, count);
    // The first ones may all lie at one end of the body.
    constexpr int kEnough = 16;
    if (count > kEnough) SpreadContacts(contacts, std::exchange(count, kEnough), kEnough);
    for (int i = 0; i < count; ++i) m_contacts.Add(contacts[i]);
}

void SceneDynamicsManager::JoinContacts(DYNController* first, DYNController* second) {
    const DYNController::Surface& a = first->m_surface;
    const DYNController::Surface& b = second ? second->m_surface : a;
    dSurfaceParameters surface = {};
    surface.mode = dContactBounce | dContactSoftCFM | dContactApprox1;
    surface.mu = std::min(a.friction, b.friction);
    surface.bounce = std::max(a.bounce, b.bounce);
    surface.bounce_vel = std::min(a.bounceThreshold, b.bounceThreshold);
    surface.soft_cfm = std::max(a.softness, b.softness);

    // What doesn't move by itself pushes others without being pushed.
    const auto getBody = [](const DYNController* controller) {
        return controller && controller->IsEnabled(DYNController::kDynamics) ? controller->m_body : nullptr;
    };
    const dBodyID bodies[2] = {getBody(first), getBody(second)};
    // Where nobody gives way, there is nothing to solve.
    const bool isPush = std::any_of(bodies, bodies + 2, [](dBodyID b) { return b && !dBodyIsKinematic(b); });
    for (const dContactGeom& place : m_contacts) {
        const dContact joint = {surface, place, {}};
        if (isPush) dJointAttach(dJointCreateContact(m_world, m_contactGroup, &joint), bodies[0], bodies[1]);
        const DYNController::Contact contact = {ODE::ToVector3(place.pos), ODE::ToVector3(place.normal)};
        first->AddContact(contact);
        if (second) second->AddContact(contact);
    }
}

void SceneDynamicsManager::StopAtStaticGeoms(DYNController* controller, bool wasNear) {
    const DYNController::Place& previous = controller->m_previous;
    DYNController::Place& next = controller->m_next;
    if (!controller->CanWakeUp() || dBodyIsKinematic(controller->m_body)) return;
    const auto findSurface = [&](const Ray3& way, RayHit& hit) {
        RayHit obstacle;
        const bool isOnGround = LaunchRayOnTerrainStaticGeom(way, hit);
        if (!m_staticGeoms.LaunchRay(way, {.body = controller->GetObject()}, obstacle)) return isOnGround;
        if (!isOnGround || obstacle.distance < hit.distance) hit = obstacle;
        return true;
    };
    for (dGeomID geom = dBodyGetFirstGeom(controller->m_body); geom; geom = dBodyGetNextGeom(geom)) {
        if (!dGeomIsEnabled(geom)) continue;
        const Vector3 place = ODE::ToVector3(dGeomGetPosition(geom));
        const Vector3 offset = next.rotation.TransformVector(place - next.position);
        const Ray3 way = {previous.position + previous.rotation.GetConjugate().TransformVector(offset),
                          place};
        // Whoever was away from everything and has gone no farther than this still touches what it has met.
        // Sleepers may lie a little deep.
        const float radius = ODE::GetInnerRadius(geom);
        if (!wasNear && way.GetLength() < radius / 2) continue;
        RayHit hit, opposite;
        if (!findSurface(way, hit)) continue;
        // Deep enough to touch it.
        const float depth = std::min(radius / 2, 0.001f);
        Ray3 lift(hit.point, hit.normal, radius - depth);
        // In a narrow corner, it stays between both sides.
        if (findSurface(lift, opposite)) lift.end = (hit.point + opposite.point) * 0.5f;
        next.position += lift.end - place;
        dBodySetPosition(controller->m_body, next.position.x, next.position.y, next.position.z);
    }
}

void SceneDynamicsManager::PrintODEConfiguration() {
    Log::Message(Log::kDebug, "ODE Configuration :");
    std::istringstream words(dGetConfiguration());
    for (std::string word; words >> word;) Log::Message(Log::kDebug, word.c_str());
}

}  // namespace Corvane::EngineCore
