#include "EngineCore/HighLevel/Dynamics/SceneDynamicsManager.h"

#include <benchmark/benchmark.h>
#include <ode/ode.h>

#include <memory>

#include "EngineCore/HighLevel/Dynamics/DYNController.h"
#include "EngineCore/HighLevel/Object/ObjectFactory.h"
#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/HighLevel/Scene/SceneFactory.h"
#include "EngineCore/Kernel/Kernel.h"
#include "EngineCore/LowLevel/Graphics/GFXMeshGenerator.h"
#include "tests/Support/Landscape.h"

namespace Corvane::EngineCore {

namespace {

constexpr float kStep = 1.0f / 120;
constexpr int kStepsPerFrame = 2;
constexpr int kBoxCount = 500;
constexpr Vector3 kGroundSize = {200, 1, 200};

enum State { kResting, kFalling, kSleeping };

/// 100 stacks of 5 boxes on the ground or, while they fall, high above it.
Vector3 GetPlace(int box, int state) {
    const int stack = box / 5;
    const float height = state == kFalling ? 5000 + 3 * float(box % 5) : 0.5f + float(box % 5);
    return {3 * float(stack % 10), height, 3 * float(stack / 10)};
}

Ref<GFXMesh> MakeBox(const Vector3& size) {
    Ref<GFXMesh> mesh = GFXMesh::Create();
    GFXMeshGenerator::GenerateBox(mesh->CreateSubset(), size, {});
    return mesh;
}

/// The engine's world.
class EngineWorld {
public:
    explicit EngineWorld(int state) {
        Kernel::GetInstance()->Init(Kernel::Mode::kRuntime);
        m_scene = Ref<Scene>::Adopt(Scene::GetFactory()->CreateTemporaryScene());
        AddCollider(kGroundSize, {0, -0.5f, 0});
        for (int i = 0; i < kBoxCount; ++i) {
            Object* object = m_scene->CreateObject(Object::kTypeDummy);
            object->GetTransform().SetTranslation(GetPlace(i, state), Space::kParent);
            object->CreateDYNController();
            DYNController* body = object->GetDYNController();
            body->CreateBoxBody({1, 1, 1});
            body->Enable(DYNController::kDynamics, true);
            body->Enable(DYNController::kCollisions, true);
            body->Enable(DYNController::kAutoIdle, state == kSleeping);
        }
    }
    ~EngineWorld() {
        m_scene = nullptr;
        Kernel::GetInstance()->Shutdown();
    }
    void AddCollider(const Vector3& size, const Vector3& place) {
        const auto object = Ref<Object>::Adopt(
            Object::GetFactory()->CreateObject(Object::kTypeShape | Object::kTypeCollider, 0));
        object->GetShapeAttributes()->SetMeshInstance(std::make_unique<GFXMeshInstance>());
        object->GetShapeAttributes()->GetMeshInstance()->SetMesh(MakeBox(size));
        object->GetTransform().SetTranslation(place, Space::kParent);
        m_scene->AddObject(object);
    }
    void RunOneFrame() { GetWorld().RunOneFrame(kStepsPerFrame * kStep); }
    const Scene& GetScene() const { return *m_scene; }
    SceneDynamicsManager& GetWorld() { return *m_scene->GetDynamicsManager(); }

private:
    Ref<Scene> m_scene;
};

/// The same with nothing but the library.
class PlainWorld {
public:
    explicit PlainWorld(int state) {
        dInitODE();
        m_world = dWorldCreate();
        m_space = dHashSpaceCreate(nullptr);
        m_contacts = dJointGroupCreate(0);
        dWorldSetGravity(m_world, 0, -9.81, 0);
        dWorldSetContactSurfaceLayer(m_world, 0.001);
        dWorldSetQuickStepNumIterations(m_world, 10);

        const Ref<GFXMesh> ground = MakeBox(kGroundSize);
        const GFXVertexBuffer* vertices = ground->GetSubset(0)->GetVB();
        for (uint32_t i = 0; i < vertices->GetCount(); ++i)
            m_vertices.Add(vertices->Get<Vector3>(GFXVertexBuffer::kPosition, i));
        ground->GetSubset(0)->GetTriangles(m_indices);
        m_mesh = dGeomTriMeshDataCreate();
        dGeomTriMeshDataBuildSingle(m_mesh, m_vertices.GetData(), sizeof(Vector3), int(m_vertices.GetCount()),
                                    m_indices.GetData(), int(m_indices.GetCount()), 3 * sizeof(uint32_t));
        dGeomSetPosition(dCreateTriMesh(m_space, m_mesh, nullptr, nullptr, nullptr), 0, -0.5, 0);

        dMass mass;
        dMassSetBoxTotal(&mass, 75, 1, 1, 1);
        for (int i = 0; i < kBoxCount; ++i) {
            const Vector3 place = GetPlace(i, state);
            dBodyID body = dBodyCreate(m_world);
            dBodySetMass(body, &mass);
            dGeomSetBody(dCreateBox(m_space, 1, 1, 1), body);
            dBodySetPosition(body, place.x, place.y, place.z);
        }
    }
    ~PlainWorld() {
        dJointGroupDestroy(m_contacts);
        dSpaceDestroy(m_space);
        dGeomTriMeshDataDestroy(m_mesh);
        dWorldDestroy(m_world);
        dCloseODE();
    }
    void RunOneFrame() {
        for (int i = 0; i < kStepsPerFrame; ++i) Step();
    }

private:
    void Step() {
        dSpaceCollide(m_space, this, [](void* data, dGeomID a, dGeomID b) {
            const auto* world = static_cast<PlainWorld*>(data);
            dContact contacts[16];
            const int count = dCollide(a, b, 16, &contacts[0].geom, sizeof(dContact));
            for (int i = 0; i < count; ++i) {
                contacts[i].surface = {};
                contacts[i].surface.mode = dContactBounce | dContactSoftCFM | dContactApprox1;
                contacts[i].surface.mu = 1;
                contacts[i].surface.soft_cfm = 1e-5;
                dJointAttach(dJointCreateContact(world->m_world, world->m_contacts, &contacts[i]),
                             dGeomGetBody(a), dGeomGetBody(b));
            }
        });
        dWorldQuickStep(m_world, kStep);
        dJointGroupEmpty(m_contacts);
    }

    dWorldID m_world;
    dSpaceID m_space;
    dJointGroupID m_contacts;
    dTriMeshDataID m_mesh;
    Array<Vector3> m_vertices;
    Array<uint32_t> m_indices;
};

/// One frame of 1/60 s, with two steps.
template <typename World>
void RunBoxes(benchmark::State& state) {
    World world(int(state.range(0)));
    constexpr int kFramesToSettle = 300;
    for (int i = 0; i < kFramesToSettle; ++i) world.RunOneFrame();
    // The falling ones don't arrive within a benchmark's number of frames.
    for (auto _ : state) world.RunOneFrame();
}
BENCHMARK_TEMPLATE(RunBoxes, EngineWorld)
    ->ArgName("state")
    ->Arg(kResting)
    ->Arg(kFalling)
    ->Arg(kSleeping)
    ->Iterations(1000)
    ->Unit(benchmark::kMicrosecond);
BENCHMARK_TEMPLATE(RunBoxes, PlainWorld)
    ->ArgName("state")
    ->Arg(kResting)
    ->Arg(kFalling)
    ->Iterations(1000)
    ->Unit(benchmark::kMicrosecond);

/// A level's 3,000 colliders, beside the boxes.
void AddColliders(EngineWorld& world) {
    for (int i = 0; i < 3000; ++i)
        world.AddCollider({1, 1, 1}, {3 * float(i % 60) - 90, 0, -3 * float(i / 60) - 5});
}

void RunBoxesAmongColliders(benchmark::State& state) {
    EngineWorld world(int(state.range(0)));
    AddColliders(world);
    for (int i = 0; i < 300; ++i) world.RunOneFrame();
    for (auto _ : state) world.RunOneFrame();
}
BENCHMARK(RunBoxesAmongColliders)
    ->ArgName("state")
    ->Arg(kFalling)
    ->Arg(kSleeping)
    ->Iterations(1000)
    ->Unit(benchmark::kMicrosecond);

void LaunchRayAmongColliders(benchmark::State& state) {
    EngineWorld world(kSleeping);
    AddColliders(world);
    SceneDynamicsManager::RayHit hit;
    for (auto _ : state)
        benchmark::DoNotOptimize(
            world.GetWorld().LaunchRayOnObjectStaticGeom({{0, 5, -50}, {0.5f, -5, -50}}, hit));
}
BENCHMARK(LaunchRayAmongColliders)->Unit(benchmark::kMicrosecond);

/// All of them rise, and none of the bodies is near.
void MoveColliders(benchmark::State& state) {
    EngineWorld world(kSleeping);
    AddColliders(world);
    world.RunOneFrame();
    const Array<Object*>& colliders = world.GetScene().GetObjectList(Object::kTypeCollider);
    for (auto _ : state) {
        // The first is the ground.
        for (uint32_t i = 1; i < colliders.GetCount(); ++i) {
            colliders[i]->GetTransform().Translate({0, 0.001f, 0}, Space::kGlobal);
            world.GetWorld().UpdateStaticGeom(i);
        }
    }
}
BENCHMARK(MoveColliders)->Unit(benchmark::kMicrosecond);

/// A thousand balls on their way down a mountain, which never rest. The ground comes into being below them.
void RollBalls(benchmark::State& state) {
    Kernel::GetInstance()->Init(Kernel::Mode::kRuntime);
    {
        const auto scene = Ref<Scene>::Adopt(Scene::GetFactory()->CreateTemporaryScene());
        Terrain& terrain = Testing::AddLandscape(
            *scene, {.columns = 32, .rows = 32, .cells = 32, .chunkWidth = 32},
            [](float x, float z) { return x * 0.3f + std::sin(x * 0.5f) * std::cos(z * 0.4f); });
        terrain.settings.flags = Terrain::kIsCollider;
        for (int i = 0; i < 1000; ++i) {
            Object* object = scene->CreateObject(Object::kTypeDummy);
            const float x = 300 + 2 * float(i % 40), z = 2 * float(i / 40) - 25;
            object->GetTransform().SetTranslation({x, x * 0.3f + 2, z}, Space::kParent);
            object->CreateDYNController();
            DYNController* body = object->GetDYNController();
            body->CreateSphereBody(0.5f);
            body->Enable(DYNController::kDynamics, true);
            body->Enable(DYNController::kCollisions, true);
        }
        for (auto _ : state) scene->GetDynamicsManager()->RunOneFrame(kStepsPerFrame * kStep);
        int fallenCount = 0;
        for (const Object* object : scene->GetObjectList(Object::kTypeAny)) {
            const Vector3 place = object->GetTransform().ComputeGlobalTranslation();
            fallenCount += place.y < place.x * 0.3f - 1;
        }
        state.counters["fallen through"] = fallenCount;
    }
    Kernel::GetInstance()->Shutdown();
}
BENCHMARK(RollBalls)->Iterations(600)->Unit(benchmark::kMicrosecond);

}  // namespace

}  // namespace Corvane::EngineCore
