#include "EngineCore/HighLevel/Dynamics/SceneDynamicsManager.h"

#include <gmock/gmock.h>

#include "EngineCore/HighLevel/Dynamics/ODE.h"
#include "EngineCore/HighLevel/Object/ObjectColliderAttributes.h"
#include "tests/Support/DynamicsTest.h"
#include "tests/Support/Landscape.h"

namespace Corvane::EngineCore {
namespace {

using testing::ElementsAre;
using Testing::IsNear;

class SceneDynamicsManagerTest : public Testing::DynamicsTest {};

TEST_F(SceneDynamicsManagerTest, StepsAtAFixedRateAndShowsWhatIsBetween) {
    // Time without bodies doesn't count.
    m_world.RunOneFrame(0.5f);
    Controller& body = AddBody({});
    body.Enable(Controller::kGravity, false);
    body.SetLinearDamping({});
    body.SetLinearVelocity({1, 0, 0});
    const auto getXAfter = [&](float seconds) {
        m_world.RunOneFrame(seconds);
        return GetPlace(body).x;
    };
    EXPECT_EQ(getXAfter(0.00001f), 0);
    EXPECT_NEAR(getXAfter(0.02f), 1.4f / 120, 1e-6f) << "two steps, of which the last one shows in part";
    EXPECT_NEAR(getXAfter(0.004f), 1.88f / 120, 1e-6f) << "no step, but more of the last one shows";
    // Of a long frame, one second counts.
    EXPECT_NEAR(getXAfter(5), 1 + 0.024f - 1.0f / 120, 1e-4f);

    m_world.SetFixedTimeStep(0.5f);
    EXPECT_NEAR(getXAfter(1), 1.5f, 0.1f);
    for (float step : {0.0f, -1.0f, NAN}) m_world.SetFixedTimeStep(step);
    EXPECT_EQ(m_world.GetFixedTimeStep(), 0.5f);
    m_world.SetIterationsPerStep(0);
    EXPECT_EQ(m_world.GetIterationsPerStep(), 1u);
    m_world.SetIterationsPerStep(250);
    EXPECT_EQ(m_world.GetIterationsPerStep(), 100u);
    m_world.SetGlobalGravity({0, 1, 0});
    m_scene->Reinit();
    EXPECT_EQ(m_world.GetFixedTimeStep(), 1.0f / 120);
    EXPECT_EQ(m_world.GetIterationsPerStep(), 10u);
    EXPECT_EQ(m_world.GetGlobalGravity(), Vector3(0, -9.81f, 0));
}

TEST_F(SceneDynamicsManagerTest, FineGroundIsAsGoodAsCoarseGround) {
    Testing::AddLandscape(*m_scene, {.cells = 160}, [](float, float) { return 0; }).settings.flags =
        Terrain::kIsCollider;
    Controller& capsule = AddBody({-3.03f, 0.31f, 0.02f});
    capsule.CreateCapsuleBody(0.3f, 2, 0);
    Controller& sledge = AddBody({0.03f, 0.5f, 0.02f});
    sledge.SetFriction(0);
    sledge.SetLinearDamping({});
    sledge.SetLinearVelocity({2, 0, 0});
    Run(3);
    EXPECT_TRUE(IsNear(GetPlace(capsule), {-3.03f, 0.3f, 0.02f}, 0.02f)) << GetPlace(capsule).x;
    EXPECT_TRUE(IsNear(GetPlace(sledge), {6.03f, 0.5f, 0.02f}, 0.1f)) << GetPlace(sledge).x;
}

TEST_F(SceneDynamicsManagerTest, SmallAndFastThingsStayOnTheGround) {
    Testing::AddLandscape(*m_scene, {.cells = 16}, [](float, float) { return 0; }).settings.flags =
        Terrain::kIsCollider;
    AddCollider({16, 0.02f, 16}, {20, -0.01f, 0});
    struct Case {
        Controller* body;
        float size;
        String text;
    };
    std::vector<Case> cases;
    for (const float x : {0, 20}) {
        int number = 0;
        for (const float size : {0.001f, 0.01f, 0.03f, 0.1f}) {
            for (const float speed : {0, 10, 40}) {
                for (int kind = Controller::kSphere; kind <= Controller::kCapsule; ++kind) {
                    const float column = float(++number % 6) - 2.5f, row = float(number / 6) - 3;
                    Controller& body = AddBody({x + column, 3 + 0.01f * float(number), row});
                    if (kind == Controller::kSphere) body.CreateSphereBody(size);
                    if (kind == Controller::kBox) body.CreateBoxBody({2 * size, 2 * size, 2 * size});
                    if (kind == Controller::kCapsule) body.CreateCapsuleBody(size, 4 * size, 0);
                    body.SetLinearVelocity({0, -speed, 0});
                    cases.push_back(
                        {&body, size,
                         String().Format("kind %d, size %g, speed %g, x %g", kind, size, speed, x)});
                }
            }
        }
    }
    Run(2);
    for (const Case& dropped : cases) {
        SCOPED_TRACE(dropped.text.GetText());
        EXPECT_NEAR(GetPlace(*dropped.body).y, dropped.size, 0.002f);
        EXPECT_LT(dropped.body->GetTimeSinceLastCollision(), 0.1f);
    }
}

TEST_F(SceneDynamicsManagerTest, NobodyGetsCaughtBetweenThePiecesOfARoad) {
    for (int i = 0; i < 4; ++i) AddCollider({5, 1, 5}, {5.0f * float(i), -0.5f, 0});
    Controller& car = AddBody({0, 0.5f, 0});
    car.SetFriction(0);
    Run(0.5f);
    // After the first step, its front is a hair beyond the edge.
    car.GetObject()->GetTransform().Translate({1.9003f, 0, 0}, Space::kGlobal);
    car.SetLinearVelocity({12, 0, 0});
    // A wheel doesn't jump at the edges of triangles either.
    Controller& wheel = AddBody({0, 0.4f, 1.5f});
    wheel.CreateSphereBody(0.4f);
    wheel.SetLinearVelocity({12, 0, 0});
    wheel.SetAngularVelocity({0, 0, -30});
    Controller& ball = AddBody({2.5f, 0.5f, -1.5f});
    ball.CreateSphereBody(0.5f);
    for (int i = 0; i < 60; ++i) {
        Run(1 / 60.0f);
        EXPECT_LT(GetPlace(wheel).y, 0.405f);
    }
    EXPECT_GT(GetPlace(car).x, 7);
    for (const Controller::Contact& contact : ball.GetContacts())
        EXPECT_GT(contact.normal.y, 0.99f) << "between two pieces, there is no wall";
}

TEST_F(SceneDynamicsManagerTest, OnlyWhatIsSolidStopsWhoIsFast) {
    const auto shoot = [&](const Vector3& place, const Vector3& velocity) -> Controller& {
        Controller& ball = AddBody(place);
        ball.CreateSphereBody(0.03f);
        ball.Enable(Controller::kGravity, false);
        ball.SetLinearVelocity(velocity);
        return ball;
    };
    // A wall and an open door.
    AddCollider({0.1f, 2, 2}, {5, 0, 0});
    Object* door = AddCollider({0.1f, 2, 2}, {5, 0, 5});
    door->GetColliderAttributes()->EnableSceneStaticGeoms(false);
    const Controller &stopped = shoot({0, 0, 0}, {50, 0, 0}), &passing = shoot({0, 0, 5}, {50, 0, 0});
    Controller& ghost = shoot({0, 0, 0.5f}, {50, 0, 0});
    ghost.Enable(Controller::kCollisions, false);
    // Whoever is placed behind the wall hasn't gone through it.
    Controller& placed = shoot({0, 0, -0.5f}, {1, 0, 0});
    Run(0.2f);
    placed.GetObject()->GetTransform().SetTranslation({8, 0, -0.5f}, Space::kGlobal);
    Run(0.3f);
    EXPECT_NEAR(GetPlace(stopped).x, 4.8f, 0.13f);
    EXPECT_NEAR(GetPlace(passing).x, 25, 0.5f);
    EXPECT_NEAR(GetPlace(ghost).x, 25, 0.5f);
    EXPECT_NEAR(GetPlace(placed).x, 8.3f, 0.05f);
}

TEST_F(SceneDynamicsManagerTest, NarrowCornersHoldWhoIsFast) {
    // A roof meets the floor at x = 3.
    constexpr float kAngle = 0.5f;
    const float cosine = std::cos(kAngle), sine = std::sin(kAngle);
    AddCollider({8, 0.1f, 8}, {0, -0.05f, 0});
    Transform& roof = AddCollider({8, 0.1f, 8}, {})->GetTransform();
    roof.SetTranslation({3 - 4 * cosine + 0.05f * sine, 4 * sine + 0.05f * cosine, 0}, Space::kGlobal);
    roof.SetRotation({0, 0, std::sin(kAngle / 2), std::cos(kAngle / 2)}, Space::kGlobal);
    m_scene->UpdateAllObjects();
    std::vector<const Controller*> balls;
    for (int i = 0; i < 40; ++i) {
        Controller& ball = AddBody({-1, 0.5f, 0.15f * float(i) - 3});
        ball.CreateSphereBody(0.03f);
        ball.Enable(Controller::kGravity, false);
        ball.SetLinearVelocity(Vector3(3 + 0.025f * float(i), -0.5f, 0).Normalize() * 60);
        balls.push_back(&ball);
    }
    Run(0.5f);
    for (const Controller* ball : balls) {
        const Vector3 place = GetPlace(*ball);
        EXPECT_GT(place.y, 0);
        EXPECT_LT(place.y, (3 - place.x) * std::tan(kAngle));
    }
}

TEST_F(SceneDynamicsManagerTest, LiftsTakeSmallThingsAlong) {
    for (const float speed : {0.5f, 2.0f, 10.0f}) {
        Object* lift = AddCollider({4, 0.1f, 4}, {0, -0.05f, 0});
        // Above it hangs something that the lift doesn't reach.
        AddCollider({1, 0.1f, 1}, {0, 90, 0});
        Controller* balls[3];
        for (int i = 0; i < 3; ++i) {
            const float radius = 0.01f * float(i + 1);
            balls[i] = &AddBody({0.3f * float(i), radius, 0});
            balls[i]->CreateSphereBody(radius);
            balls[i]->Enable(Controller::kAutoIdle, i == 0);
        }
        Run(0.5f);
        for (int i = 0; i < 60; ++i) {
            lift->GetTransform().Translate({0, speed / 60, 0}, Space::kGlobal);
            lift->Update(false);
            Run(1 / 60.0f);
        }
        for (int i = 0; i < 3; ++i)
            EXPECT_NEAR(GetPlace(*balls[i]).y, speed + 0.01f * float(i + 1), 0.03f) << speed << " " << i;
        m_scene->Clear();
    }
}

TEST_F(SceneDynamicsManagerTest, NothingPassesAGateThatComesTowardsIt) {
    Object* gate = AddCollider({12, 12, 0.2f}, {});
    std::vector<const Controller*> balls;
    for (int i = 0; i < 100; ++i) {
        Controller& ball = AddBody({float(i % 10) - 4.5f, float(i / 10) - 4.5f, 2 + 0.0037f * float(i)});
        ball.CreateSphereBody(0.11f);
        ball.Enable(Controller::kGravity, false);
        ball.SetLinearVelocity({0, 0, -20});
        balls.push_back(&ball);
    }
    for (int i = 0; i < 30; ++i) {
        gate->GetTransform().Translate({0, 0, 2.5f / 60}, Space::kGlobal);
        gate->Update(false);
        Run(1 / 60.0f);
    }
    for (const Controller* ball : balls) EXPECT_GT(GetPlace(*ball).z, GetPlace(gate).z);
}

TEST_F(SceneDynamicsManagerTest, EachOfManyLiftsTakesItsBallAlong) {
    struct Pair {
        Object* lift;
        Controller* ball;
    };
    std::vector<Pair> pairs;
    constexpr int kCount = 300;
    for (int i = 0; i < kCount; ++i) {
        // They aren't made in the order in which they stand.
        const float x = 2 * float(i * 37 % kCount);
        pairs.push_back({AddCollider({1, 0.1f, 1}, {x, -0.05f, 0}), &AddBody({x, 0.02f, 0})});
        pairs.back().ball->CreateSphereBody(0.02f);
    }
    Run(0.1f);
    for (int frame = 0; frame < 10; ++frame) {
        for (const Pair& pair : pairs) {
            pair.lift->GetTransform().Translate({0, 0.1f, 0}, Space::kGlobal);
            pair.lift->Update(false);
        }
        Run(1 / 60.0f);
    }
    for (const Pair& pair : pairs) {
        const Vector3 place = GetPlace(*pair.ball);
        EXPECT_NEAR(place.y, 1.02f, 0.03f) << place.x;
        SceneDynamicsManager::RayHit hit;
        EXPECT_TRUE(m_world.LaunchRayOnObjectStaticGeom({place, place - Vector3(0, 1, 0)}, hit));
        EXPECT_EQ(hit.object, pair.lift) << place.x;
    }
}

TEST_F(SceneDynamicsManagerTest, AStackComesToRest) {
    AddCollider({20, 1, 20}, {0, -0.5f, 0});
    Controller* boxes[8];
    for (int i = 0; i < 8; ++i) {
        boxes[i] = &AddBody({0.02f * float(i % 3), 0.5f + 1.02f * float(i), 0});
        boxes[i]->Enable(Controller::kAutoIdle, true);
    }
    // The library solves contacts in random order: mostly this takes two seconds, but sometimes eight.
    Run(20);
    for (int i = 0; i < 8; ++i) {
        EXPECT_TRUE(boxes[i]->IsEnabled(Controller::kIdle)) << i;
        EXPECT_TRUE(IsNear(GetPlace(*boxes[i]), {0.02f * float(i % 3), 0.5f + float(i), 0}, 0.06f));
    }

    // What falls on it wakes all of it, and nothing loses its hold meanwhile.
    AddBody({0, 9, 0}).SetMass(1);
    bool haveAllWoken = false;
    for (int i = 0; i < 60; ++i) {
        Run(1 / 60.0f);
        haveAllWoken |= std::none_of(boxes, boxes + 8,
                                     [](const Controller* box) { return box->IsEnabled(Controller::kIdle); });
        for (const Controller* box : boxes) EXPECT_GT(box->GetLinearVelocity().y, -0.06f);
    }
    EXPECT_TRUE(haveAllWoken);
}

TEST_F(SceneDynamicsManagerTest, NewThingsTakeThePlaceOfDestroyedOnes) {
    AddCollider({20, 1, 20}, {0, -0.5f, 0});
    Object* const old[] = {AddBody({0, 0.5f, 0}).GetObject(), AddCollider({1, 1, 1}, {4, 0.5f, 0})};
    Run(0.5f);
    // A script begins a level anew: what it destroys goes at the end of the frame, after the physics.
    for (Object* object : old) object->SetRuntime(Object::kRuntimeBeingDestroyed, true);
    const Controller* const boxes[] = {&AddBody({0.1f, 0.6f, 0}), &AddBody({4.1f, 0.6f, 0})};
    Run(1 / 60.0f);
    for (Object* object : old) m_scene->RemoveObject(object, false);
    Run(1);
    EXPECT_TRUE(IsNear(GetPlace(*boxes[0]), {0.1f, 0.5f, 0}, 0.02f));
    EXPECT_TRUE(IsNear(GetPlace(*boxes[1]), {4.1f, 0.5f, 0}, 0.02f));
}

TEST_F(SceneDynamicsManagerTest, NewThingsPushNobodyOnTheWayToTheirPlace) {
    AddCollider({20, 1, 20}, {0, -0.5f, 0});
    const Controller& box = AddBody({0, 0.5f, 0});
    // A script makes a wall, which begins in the middle of the world, and puts it somewhere else.
    AddCollider({4, 3, 0.2f}, {})->GetTransform().SetTranslation({50, 0, 0}, Space::kGlobal);
    Run(1);
    EXPECT_TRUE(IsNear(GetPlace(box), {0, 0.5f, 0}, 0.02f));
}

TEST_F(SceneDynamicsManagerTest, CamerasKeepTheirViewUntilThePicture) {
    Object* car = Add(Object::kTypeGroup | Object::kTypeCollider);
    Object* camera = Add(Object::kTypeCamera);
    car->GetGroupAttributes()->AddSubObject(camera, true);
    m_scene->UpdateAllObjects();
    car->GetTransform().SetTranslation({50, 0, 0}, Space::kGlobal);
    Run(0.1f);
    EXPECT_FALSE(camera->IsUpToDate(false));
}

TEST_F(SceneDynamicsManagerTest, SleepersWakeWhenTheirFloorMoves) {
    Object* lift = AddCollider({4, 1, 4}, {0, -0.5f, 0});
    Controller& crate = AddBody({0, 0.5f, 0});
    crate.Enable(Controller::kAutoIdle, true);
    const auto sleeps = [&] { return crate.IsEnabled(Controller::kIdle); };
    Run(1);
    ASSERT_TRUE(sleeps());
    for (int i = 0; i < 60; ++i) {
        lift->GetTransform().Translate({0, 1 / 60.0f, 0}, Space::kGlobal);
        lift->Update(false);
        Run(1 / 60.0f);
    }
    EXPECT_NEAR(GetPlace(crate).y, 1.5f, 0.1f);
    Run(2);
    ASSERT_TRUE(sleeps());
    lift->GetTransform().Translate({0, -1, 0}, Space::kGlobal);
    lift->Update(false);
    Run(2);
    EXPECT_NEAR(GetPlace(crate).y, 0.5f, 0.02f);
    ASSERT_TRUE(sleeps());
    m_scene->RemoveObject(lift, true);
    Run(1);
    EXPECT_LT(GetPlace(crate).y, -3);
}

TEST_F(SceneDynamicsManagerTest, BodiesThatAreCollidersComeToRest) {
    AddCollider({9, 1, 9}, {0, -0.5f, 0});
    Object* crate = AddCollider({1, 1, 1}, {0, 1, 0});
    Controller& body = GiveBody(crate);
    body.Enable(Controller::kAutoIdle, true);
    // This one never sleeps, but lies still beside it.
    GiveBody(AddCollider({1, 1, 1}, {1.008f, 1, 0}));
    Run(3);
    for (int i = 0; i < 60; ++i) {
        Run(1 / 60.0f);
        ASSERT_TRUE(body.IsEnabled(Controller::kIdle)) << i;
    }
    // Whom a script has lifted falls again.
    crate->GetTransform().Translate({0, 2, 0}, Space::kGlobal);
    Run(3);
    EXPECT_NEAR(GetPlace(body).y, 0.5f, 0.02f);
}

TEST_F(SceneDynamicsManagerTest, SleepersAreLeftInPeace) {
    Object* ground = AddCollider({9, 1, 9}, {0, -0.5f, 0});
    ObjectColliderAttributes& collider = *ground->GetColliderAttributes();
    collider.SetDisableWhenObjectInactive(true);
    // One of them hangs in the air, as its script wants it to.
    Controller* const sleepers[] = {&AddBody({0, 0.5f, 0}), &AddBody({0, 1.5f, 0}), &AddBody({3, 4, 0})};
    for (Controller* sleeper : sleepers) sleeper->Enable(Controller::kIdle, true);
    const auto expectPeace = [&] {
        Run(0.5f);
        for (const Controller* sleeper : sleepers) EXPECT_TRUE(sleeper->IsEnabled(Controller::kIdle));
    };
    expectPeace();
    // The player goes away from the ground, and comes back.
    ground->OnDeactivate();
    expectPeace();
    ground->OnActivate();
    sleepers[2]->GetObject()->GetTransform().SetTranslation({3, 5, 0}, Space::kGlobal);
    expectPeace();
    EXPECT_EQ(GetPlace(*sleepers[2]).y, 5);
    sleepers[2]->AddLinearImpulse({0, -1, 0});
    Run(2);
    EXPECT_NEAR(GetPlace(*sleepers[2]).y, 0.5f, 0.02f);
}

TEST_F(SceneDynamicsManagerTest, CollidersStandWhereTheirMeshesShow) {
    // One in a mirror, and one that its group stretches askew.
    AddCollider({2, 1, 6}, {-6, 0, 0}, {-1, 1, 1});
    const Ref<Object> group = Make(Object::kTypeGroup, 0), member = MakeCollider({3, 1, 1}, {1, 0, 0});
    group->GetGroupAttributes()->AddSubObject(member, false);
    group->GetTransform().SetScale({3, 1, 1});
    Quaternion turn;
    turn.SetAxisAngle({0.1f, 1, 0}, 0.8f);
    member->GetTransform().SetRotation(turn, Space::kParent);
    ASSERT_TRUE(m_scene->AddObject(group));

    Testing::RandomGeometry random;
    int hitCount = 0;
    for (int i = 0; i < 300; ++i) {
        const Vector3 origin = {random.Number(-9, 9), 5, random.Number(-4, 4)};
        const Ray3 ray = {origin, {origin.x, -5, origin.z}};
        Object* object = nullptr;
        Vector3 point;
        SceneDynamicsManager::RayHit hit;
        const bool isSeen = m_scene->LaunchRay(Object::kTypeShape, ray, object, &point, nullptr);
        ASSERT_EQ(m_world.LaunchRayOnObjectStaticGeom(ray, hit), isSeen) << origin.x << " " << origin.z;
        if (!isSeen) continue;
        ++hitCount;
        EXPECT_EQ(hit.object, object);
        EXPECT_TRUE(IsNear(hit.point, point, 1e-3f));
        EXPECT_NEAR(hit.distance, 5 - point.y, 1e-3f);
    }
    EXPECT_GT(hitCount, 50);

    // Bodies find the same.
    Controller& ball = AddBody({-6, 2, 2.9f});
    ball.CreateSphereBody(0.1f);
    Run(1.5f);
    EXPECT_NEAR(GetPlace(ball).y, 0.6f, 0.02f);
}

TEST_F(SceneDynamicsManagerTest, WhatIsSentOutOfTheWorldStandsAtItsBorder) {
    const auto isFree = [&] {
        SceneDynamicsManager::RayHit hit;
        return !m_world.LaunchRayOnObjectStaticGeom({{0, 5, 0}, {0.1f, -5, 0}}, hit);
    };
    Object* wall = AddCollider({1, 1, 1}, {});
    EXPECT_FALSE(isFree());
    for (const float x : {2e6f, NAN}) {
        wall->GetTransform().SetTranslation({}, Space::kGlobal);
        wall->Update(false);
        EXPECT_FALSE(isFree());
        wall->GetTransform().SetTranslation({x, 0, 0}, Space::kGlobal);
        wall->Update(false);
        EXPECT_TRUE(isFree()) << x;
    }
    AddCollider({1, 1, 1}, {0, -2e6f, 0});
    EXPECT_TRUE(isFree());

    Controller& body = AddBody({2e6f, 5, 0});
    Run(0.1f);
    EXPECT_EQ(GetPlace(body).x, ODE::kFarthest);
    body.GetObject()->GetTransform().SetTranslation({3, 5, 0}, Space::kGlobal);
    Run(0.5f);
    EXPECT_EQ(GetPlace(body).x, 3);
    EXPECT_LT(GetPlace(body).y, 4);
}

TEST_F(SceneDynamicsManagerTest, RaysFindTheNearestOrAnySurface) {
    Object* near = AddCollider({1, 1, 1}, {5, 0, 0});
    Object* far = AddCollider({1, 1, 1}, {9, 0, 0});
    const Ref<GFXMaterial> material = GFXMaterial::Create();
    material->surfaceID = 7;
    far->GetShapeAttributes()->GetMeshInstance()->SetMaterial(0, material);
    AddBody({2, 0, 0});
    Run(0.1f);

    const Ray3 ray = {{}, {20, 0, 0}};
    SceneDynamicsManager::RayHit hit;
    ASSERT_TRUE(m_world.LaunchRayOnObjectStaticGeom(ray, hit));
    EXPECT_EQ(hit.object, near);
    EXPECT_EQ(hit.surfaceID, 0);
    ASSERT_TRUE(m_world.LaunchRayOnObjectStaticGeomWithSurfaceID(ray, 7, hit));
    EXPECT_EQ(hit.object, far);
    EXPECT_EQ(hit.surfaceID, 7);
    EXPECT_NEAR(hit.distance, 8.5f, 1e-4f);
    EXPECT_FALSE(m_world.LaunchRayOnObjectStaticGeomWithSurfaceID(ray, 8, hit));
    EXPECT_FALSE(m_world.LaunchRayOnObjectStaticGeomWithSurfaceID(ray, 0, hit)) << "there is no material";
    ASSERT_TRUE(m_world.LaunchRayOnObjectStaticGeom({{}, {1, 0, 0}, Math::kLargest}, hit));
    EXPECT_EQ(hit.object, near);
    EXPECT_NEAR(hit.distance, 4.5f, 1e-4f);
    for (int i = 0; i < 10; ++i) {
        const Vector3 eye = {0.1f, 0.2f, 0.3f}, place = {float(i), 20, 10};
        const Object* nail = AddCollider({0.02f, 0.02f, 0.02f}, place);
        EXPECT_TRUE(m_world.LaunchRayOnObjectStaticGeom({eye, place - eye, Math::kLargest}, hit)) << i;
        EXPECT_EQ(hit.object, nail) << i;
    }
    Vector3 normal;
    ASSERT_TRUE(m_world.LaunchRayOnObjectStaticGeomFast({}, {1, 0, 0}, 20, normal));
    EXPECT_TRUE(IsNear(normal, {-1, 0, 0}));

    EXPECT_FALSE(m_world.LaunchRayOnObjectStaticGeomFast({}, {1, 0, 0}, 4, normal));
    EXPECT_FALSE(m_world.LaunchRayOnTerrainStaticGeom(ray, hit));
    for (const Vector3& end : {Vector3(), Vector3(NAN, 0, 0), Vector3(1e30f, 0, 0)})
        EXPECT_FALSE(m_world.LaunchRayOnObjectStaticGeom({{}, end}, hit));
}

TEST_F(SceneDynamicsManagerTest, TerrainsCarryBodies) {
    // A slope that rises along X, in 2 x 2 chunks.
    Terrain& terrain =
        Testing::AddLandscape(*m_scene, {.columns = 2, .rows = 2, .cells = 40, .chunkWidth = 8},
                              [](float x, float) { return x / 4; });
    SceneDynamicsManager::RayHit hit;
    const Ray3 ray = {{2, 9, 1}, {2, -9, 1}};
    EXPECT_FALSE(m_world.LaunchRayOnTerrainStaticGeom(ray, hit)) << "only those that bodies collide with";
    terrain.settings.flags = Terrain::kIsCollider;
    ASSERT_TRUE(m_world.LaunchRayOnTerrainStaticGeom(ray, hit));
    EXPECT_EQ(hit.index, 3u);
    EXPECT_TRUE(IsNear(hit.point, {2, 0.5f, 1}));
    EXPECT_NEAR(hit.distance, 8.5f, 1e-4f);
    EXPECT_FALSE(m_world.LaunchRayOnObjectStaticGeom(ray, hit));

    // Over the seams of four chunks, of the blocks in them, and beside the land. From higher up, they might
    // tumble.
    Controller *middle = &AddBody({0, 0.7f, 0}), *seam = &AddBody({6.4f, 2.3f, 6.4f}),
               *outside = &AddBody({9, 4, 0});
    Run(2);
    for (const Controller* box : {middle, seam})
        EXPECT_NEAR(GetPlace(*box).y, GetPlace(*box).x / 4 + 0.515f, 0.02f);
    EXPECT_LT(GetPlace(*outside).y, -3);

    // Whoever sleeps on it falls when it sinks.
    middle->Enable(Controller::kAutoIdle, true);
    Run(3);
    for (TerrainChunk& chunk : terrain.GetChunks()) {
        chunk.geometryMap.Clear(-5, {0, 1, 0});
        chunk.FitBoundingBox();
    }
    terrain.ComputeBoundingBox();
    Run(5);
    EXPECT_NEAR(GetPlace(*middle).y, -4.5f, 0.1f);
    m_scene->DestroyTerrain();
    Run(1);
    EXPECT_LT(GetPlace(*middle).y, -7);
}

TEST_F(SceneDynamicsManagerTest, TellsWhatIsWrongWithMeshes) {
    const Ref<GFXMesh> mesh = GFXMesh::Create();
    GFXMeshGenerator::GenerateLine(mesh->CreateSubset());
    mesh->CreateSubset();
    GFXMeshSubset* subset = mesh->CreateSubset();
    GFXMeshGenerator::GenerateBox(subset, {1, 1, 1}, {});
    Array<uint32_t> indices = subset->GetIB()->GetIndices();
    for (uint32_t index : {0, 0, 1, 2, 2, 2}) indices.Add(index);
    subset->SetIB(GFXIndexBuffer::Create(indices));
    mesh->SetName("@@ImPOrT@@Crate");

    const Ref<Object> object = Make(Object::kTypeShape | Object::kTypeCollider, 0);
    object->GetShapeAttributes()->SetMeshInstance(std::make_unique<GFXMeshInstance>());
    object->GetShapeAttributes()->GetMeshInstance()->SetMesh(mesh);
    Testing::LogCapture log;
    m_scene->AddObject(object);
    EXPECT_THAT(
        log.Take(),
        ElementsAre(std::pair(1, "Cannot build collision mesh from non triangle mesh primitives"),
                    std::pair(0, "2 null area polygon(s) detected in collision mesh 'Crate' : ignored.")));
    SceneDynamicsManager::RayHit hit;
    EXPECT_TRUE(m_world.LaunchRayOnObjectStaticGeom({{0.1f, 5, 0}, {0.1f, 0, 0}}, hit));
    EXPECT_EQ(hit.index, 2u);
}

TEST(SceneDynamicsManagerHostTest, LeavesAnotherOnesWorldsAlone) {
    dInitODE();
    const dWorldID world = dWorldCreate();
    SceneDynamicsManager::Create();
    dBodyCreate(world);
    dWorldDestroy(world);
    dCloseODE();
}

TEST_F(SceneDynamicsManagerTest, LeavesNothingBehind) {
    const auto play = [] {
        const auto scene = Ref<Scene>::Adopt(Scene::GetFactory()->CreateTemporaryScene());
        scene->AddObject(MakeCollider({9, 1, 9}, {}));
        for (int i = 0; i < 3; ++i) {
            const Ref<Object> object = Make(0, 0);
            object->GetTransform().SetTranslation({0, 1.1f + float(i), 0}, Space::kParent);
            scene->AddObject(object);
            GiveBody(object);
            object->GetDYNController()->CreateJoint(Controller::kHinge, 1, scene->GetObjectWithID(2));
        }
        for (int i = 0; i < 30; ++i) scene->RunOneFrame(0.02f);
    };
    play();
    const size_t blocks = Memory::GetAllocCount(), bytes = Memory::GetAllocSize();
    play();
    EXPECT_EQ(Memory::GetAllocCount(), blocks);
    EXPECT_EQ(Memory::GetAllocSize(), bytes);
}

}  // namespace
}  // namespace Corvane::EngineCore
