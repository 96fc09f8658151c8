#include "EngineCore/HighLevel/Dynamics/DYNController.h"

#include "tests/Support/DynamicsTest.h"

namespace Corvane::EngineCore {
namespace {

using Testing::IsNear;

class DYNControllerTest : public Testing::DynamicsTest {
protected:
    static constexpr float kStep = 1.0f / 120;

    /// A body without weight and damping.
    Controller& AddFloating(const Vector3& place) {
        Controller& body = AddBody(place);
        body.Enable(Controller::kGravity, false);
        body.SetLinearDamping({});
        body.SetAngularDamping({});
        return body;
    }
};

TEST_F(DYNControllerTest, ForcesActForAFrameAndImpulsesOnce) {
    Controller& body = AddFloating({});
    body.SetMass(2);
    body.AddForce({30, 0, 0});
    body.AddForce({30, 0, 0});
    body.AddLinearImpulse({0, 10, 0});
    m_world.RunOneFrame(2.5f * kStep);
    EXPECT_TRUE(IsNear(body.GetLinearVelocity(), {60 / 2.0f * 2 * kStep, 5, 0}));
    m_world.RunOneFrame(2 * kStep);
    EXPECT_TRUE(IsNear(body.GetLinearVelocity(), {0.5f, 5, 0}));

    // The inertia of a cube is a sixth of its mass.
    body.AddAngularImpulse({0, 1, 0});
    m_world.RunOneFrame(kStep);
    EXPECT_TRUE(IsNear(body.GetAngularVelocity(), {0, 3, 0}, 1e-3f));
    Run(0.5f);
    const Vector3 axis = body.GetObject()->GetTransform().GetXAxis(Space::kGlobal);
    EXPECT_NEAR(std::atan2(-axis.z, axis.x), 1.5f, 0.05f) << "counter-clockwise";
}

TEST_F(DYNControllerTest, ForcesAreTheSameAtEveryFrameRate) {
    for (float frameRate : {25, 60, 144, 1000}) {
        SCOPED_TRACE(frameRate);
        Controller& held = AddBody({});
        Controller& pushed = AddFloating({0, 0, 5});
        float x = 0, shortestWay = 1;
        for (int i = 0; i < int(frameRate); ++i) {
            held.AddForce({0, held.GetMass() * 9.81f, 0});
            pushed.AddForce({pushed.GetMass(), 0, 0});
            m_world.RunOneFrame(1 / frameRate);
            if (i > frameRate / 2) shortestWay = std::min(shortestWay, GetPlace(pushed).x - x);
            x = GetPlace(pushed).x;
        }
        EXPECT_NEAR(held.GetLinearVelocity().y, 0, 0.01f);
        EXPECT_NEAR(pushed.GetLinearVelocity().x, 1, 0.02f);
        EXPECT_GT(shortestWay, 0.4f / frameRate) << "it moves in every frame";
        m_scene->RemoveObject(held.GetObject(), true);
        m_scene->RemoveObject(pushed.GetObject(), true);
    }
    // While time stands still or the scene is paused, nothing adds up.
    Controller& body = AddFloating({});
    for (int i = 0; i < 100; ++i) {
        m_scene->SetPaused(i % 2);
        body.AddForce({1000, 0, 0});
        m_scene->RunOneFrame(i % 2 ? 0.01f : 0);
    }
    Run(0.1f);
    EXPECT_EQ(body.GetLinearVelocity(), Vector3());
}

TEST_F(DYNControllerTest, LimitsMotion) {
    Controller& body = AddFloating({});
    body.SetLinearVelocity({3, 0, 4});
    body.SetLinearDamping({12, 120, 0});
    m_world.RunOneFrame(kStep);
    EXPECT_TRUE(IsNear(body.GetLinearVelocity(), {2.7f, 0, 4}));
    body.SetLinearDamping({});
    body.SetLinearVelocity({30, 0, 40});
    body.SetLinearSpeedLimit(5);
    m_world.RunOneFrame(kStep);
    EXPECT_TRUE(IsNear(body.GetLinearVelocity(), {3, 0, 4}));

    body.SetGuardBox({{-1, -1, -1}, {1, 1, 100}});
    body.Enable(Controller::kGuardBox, true);
    Run(2);
    EXPECT_EQ(GetPlace(body).x, 1);
    EXPECT_GT(GetPlace(body).z, 7);
    EXPECT_TRUE(IsNear(body.GetLinearVelocity(), {0, 0, 4}));

    body.Enable(Controller::kRotations, false);
    body.AddTorque({0, 1000, 0});
    Run(0.1f);
    EXPECT_TRUE(IsNear(body.GetObject()->GetTransform().GetXAxis(Space::kGlobal), {1, 0, 0}));
}

TEST_F(DYNControllerTest, FollowsWhoeverMovesItsObject) {
    Controller& body = AddFloating({});
    body.SetLinearVelocity({1, 0, 0});
    Run(1);
    body.GetObject()->GetTransform().SetTranslation({50, 0, 0}, Space::kGlobal);
    m_world.RunOneFrame(kStep);
    EXPECT_NEAR(GetPlace(body).x, 50, 1e-3f) << "shown at its new place at once";
    Run(1);
    EXPECT_NEAR(GetPlace(body).x, 51, 0.02f);
}

TEST_F(DYNControllerTest, FallsAsFastWhileAScriptMovesItSideways) {
    const Controller &walker = AddBody({}), &other = AddBody({5, 0, 0});
    for (int i = 0; i < 60; ++i) {
        walker.GetObject()->GetTransform().Translate({0, 0, 0.02f}, Space::kGlobal);
        Run(1 / 60.0f);
    }
    EXPECT_TRUE(IsNear(GetPlace(walker), {0, GetPlace(other).y, 1.2f}, 0.001f));

    // Nor does it lose the way that it makes by itself in the same direction.
    Controller& rider = AddFloating({10, 0, 0});
    rider.SetLinearVelocity({0, 0, 4});
    for (int i = 0; i < 76; ++i) {
        rider.GetObject()->GetTransform().Translate({0, 0, 0.02f}, Space::kGlobal);
        m_world.RunOneFrame(1 / 75.0f);
    }
    EXPECT_NEAR(GetPlace(rider).z, 5.57f, 0.05f);
    // Who leaps is put there.
    rider.GetObject()->GetTransform().SetTranslation({10, 0, 0}, Space::kGlobal);
    rider.SetLinearVelocity({});
    Run(0.1f);
    EXPECT_EQ(GetPlace(rider).z, 0);
}

TEST_F(DYNControllerTest, TurnsAroundItsOriginWhileAScriptMovesIt) {
    Controller& body = AddFloating({});
    body.SetOffset({0, 0, 2});
    Run(0.1f);
    Quaternion turn;
    turn.SetAxisAngle({0, 1, 0}, 90 * Math::kDegreesToRadians);
    body.GetObject()->GetTransform().SetRotation(turn, Space::kGlobal);
    body.GetObject()->GetTransform().Translate({1, 0, 0}, Space::kGlobal);
    Run(0.1f);
    EXPECT_TRUE(IsNear(GetPlace(body), {1, 0, 0}, 0.001f));

    // However slowly.
    for (int i = 0; i < 600; ++i) {
        turn.SetAxisAngle({0, 1, 0}, (90 + 0.002f * i) * Math::kDegreesToRadians);
        body.GetObject()->GetTransform().SetRotation(turn, Space::kGlobal);
        body.GetObject()->GetTransform().Translate({0.01f, 0, 0}, Space::kGlobal);
        Run(1 / 60.0f);
    }
    EXPECT_TRUE(IsNear(GetPlace(body), {7, 0, 0}, 0.002f));
}

/// Rounding makes a member of a group stand where it was not quite sent.
TEST_F(DYNControllerTest, MovesFreelyInAGroupFarFromTheOrigin) {
    Object* group = Add(Object::kTypeGroup, {160, 3, 70});
    Quaternion turn;
    turn.SetAxisAngle({1, 2, 3}, 1);
    group->GetTransform().SetRotation(turn, Space::kParent);
    Controller& member = AddFloating({160, 3, 70});
    group->GetGroupAttributes()->AddSubObject(member.GetObject(), true);
    member.SetLinearVelocity({0.3f, 0, 0});
    Run(10);
    EXPECT_NEAR(GetPlace(member).x, 163, 0.01f);

    // A member is where its own body is, whatever that of the group does.
    GiveBody(group).Enable(Controller::kGravity, false);
    group->GetDYNController()->Enable(Controller::kCollisions, false);
    group->GetDYNController()->SetLinearVelocity({0, 2, 0});
    Run(1);
    EXPECT_NEAR(GetPlace(group).y, 5, 0.05f);
    EXPECT_NEAR(GetPlace(member).y, 3, 0.01f);
}

TEST_F(DYNControllerTest, PushesWithoutBeingPushedWhileDynamicsAreOff) {
    Controller& holder = AddBody({0, 10, 0});
    holder.Enable(Controller::kDynamics, false);
    Controller& lamp = AddBody({0, 8, 0});
    ASSERT_TRUE(lamp.CreateJoint(Controller::kBall, 1, holder.GetObject()));
    Controller& box = AddBody({0.2f, 11.5f, 0});
    Run(3);
    EXPECT_EQ(GetPlace(holder), Vector3(0, 10, 0));
    EXPECT_TRUE(IsNear(GetPlace(lamp), {0, 8, 0}, 0.01f));
    EXPECT_NEAR(GetPlace(box).y, 11, 0.01f);
    EXPECT_GT(box.GetContacts().GetCount(), 0u);
    EXPECT_EQ(box.GetTimeSinceLastCollision(), 0);
    EXPECT_TRUE(holder.IsEnabled(Controller::kIdle));
}

TEST_F(DYNControllerTest, WhoIsMovedByAScriptPushesABoxOverTheEdge) {
    AddCollider({10, 1, 10}, {0, -0.5f, 0});
    Controller& walker = AddBody({-2, 0.9f, 0});
    walker.CreateCapsuleBody(0.4f, 1, 1);
    walker.Enable(Controller::kDynamics, false);
    Controller& box = AddBody({0, 0.5f, 0});
    box.Enable(Controller::kAutoIdle, true);
    const auto walk = [&](float seconds) {
        for (int i = 0; i < int(seconds * 60); ++i) {
            walker.GetObject()->GetTransform().Translate({1.5f / 60, 0, 0}, Space::kGlobal);
            Run(1 / 60.0f);
        }
    };
    walk(3);
    EXPECT_NEAR(GetPlace(box).x - GetPlace(walker).x, 0.9f, 0.1f);
    EXPECT_NEAR(GetPlace(box).y, 0.5f, 0.02f);
    walk(2.5f);
    EXPECT_LT(GetPlace(box).y, -1);
}

TEST_F(DYNControllerTest, ABodyOfEndlessMassGoesItsWay) {
    AddCollider({9, 1, 9}, {0, -0.5f, 0});
    Controller& ferry = AddBody({-3, 0.4f, 0});
    ferry.CreateBoxBody({2, 1, 2});
    ferry.SetMass(Controller::kKinematicMass);
    ferry.SetSoftness(0);
    ferry.SetLinearDamping({});
    ferry.SetLinearVelocity({1, 0, 0});
    Controller& box = AddBody({-3, 1.4f, 0});
    box.SetSoftness(0);
    Run(3);
    EXPECT_TRUE(IsNear(GetPlace(ferry), {0, 0.4f, 0}, 0.02f));
    EXPECT_TRUE(IsNear(GetPlace(box), {0, 1.4f, 0}, 0.1f)) << "carried along";
    EXPECT_GT(ferry.GetContacts().GetCount(), 4u) << "with the ground, too";
}

TEST_F(DYNControllerTest, ACompositeBodyTurnsAroundItsCentre) {
    Controller& hammer = AddFloating({1, 0, 0});
    EXPECT_FALSE(hammer.FinalizeCompositeBody());
    EXPECT_FALSE(hammer.AddCompositeBodySphereGeom({}, 1));
    hammer.CreateCompositeBody();
    EXPECT_FALSE(hammer.FinalizeCompositeBody());
    EXPECT_TRUE(hammer.AddCompositeBodyBoxGeom({0, 2, 0}, {1, 1, 1}));
    EXPECT_TRUE(hammer.AddCompositeBodyBoxGeom({0, 4, 0}, {1, 1, 1}));
    EXPECT_TRUE(hammer.FinalizeCompositeBody());
    hammer.SetAngularVelocity({0, 0, Math::kPi});
    Run(1);
    EXPECT_TRUE(IsNear(GetPlace(hammer), {1, 6, 0}, 0.2f));
    Run(1);
    EXPECT_TRUE(IsNear(GetPlace(hammer), {1, 0, 0}, 0.2f));
}

TEST_F(DYNControllerTest, KeepsItsShapeUntilItGetsAnother) {
    Controller& body = AddFloating({});
    body.CreateCompositeBody();
    body.AddCompositeBodySphereGeom({}, 0.5f);
    body.FinalizeCompositeBody();
    Run(0.1f);
    // It would move the centre, but comes too late for this body.
    body.AddCompositeBodySphereGeom({4, 0, 0}, 0.5f);
    body.SetMass(20);
    Run(0.1f);
    EXPECT_TRUE(IsNear(GetPlace(body), {}, 1e-3f));

    body.Enable(Controller::kGravity, true);
    const auto falls = [&] {
        const float height = GetPlace(body).y;
        Run(0.5f);
        return GetPlace(body).y < height - 1;
    };
    // The old body's sleep isn't that of the new one.
    body.Enable(Controller::kIdle, true);
    EXPECT_FALSE(falls());
    body.CreateSphereBody(0.5f);
    EXPECT_TRUE(falls());
    body.DestroyBody();
    EXPECT_FALSE(falls());
    body.CreateSphereBody(0.5f);
    EXPECT_TRUE(falls());
}

TEST_F(DYNControllerTest, ADoorSwingsToItsLimit) {
    Controller& door = AddFloating({});
    door.CreateBoxBody({1, 2, 0.1f});
    ASSERT_TRUE(door.CreateJoint(Controller::kHinge, 1, nullptr));
    EXPECT_FALSE(door.CreateJoint(Controller::kBall, 1, nullptr)) << "there is one already";
    EXPECT_TRUE(door.SetJointVector(Controller::kHinge, 1, Controller::kAnchor, {-0.5f, 0, 0}));
    door.SetJointNumber(Controller::kHinge, 1, Controller::kAxis1AngleMin, -9);
    door.SetJointNumber(Controller::kHinge, 1, Controller::kAxis1AngleMax, 1);
    door.SetJointNumber(Controller::kUniversal, 1, Controller::kAxis1AngleMax, 0);
    const auto getAngle = [&] {
        const Vector3 axis = door.GetObject()->GetTransform().GetXAxis(Space::kGlobal);
        EXPECT_TRUE(IsNear(GetPlace(door), Vector3(-0.5f, 0, 0) + axis * 0.5f, 0.02f));
        return std::atan2(-axis.z, axis.x);
    };
    float largest = 0;
    for (int i = 0; i < 240; ++i) {
        door.AddForce({0, 0, -20});
        Run(1 / 60.0f);
        largest = std::max(largest, getAngle());
    }
    EXPECT_NEAR(largest, 1, 0.06f);

    EXPECT_FALSE(door.SetJointVector(Controller::kHinge, 1, Controller::kAnchor, {})) << "it is built";
    door.RemoveJoint(1);
    door.RemoveJoint(2);
    door.SetAngularVelocity({});
    door.SetLinearVelocity({0, 1, 0});
    Run(1);
    EXPECT_NEAR(GetPlace(door).y, 1, 0.05f);
}

TEST_F(DYNControllerTest, ATrapdoorOpensAfterALongRest) {
    Controller& door = AddBody({});
    door.SetMass(10);
    door.Enable(Controller::kAutoIdle, true);
    ASSERT_TRUE(door.CreateJoint(Controller::kHinge, 1, nullptr));
    door.SetJointVector(Controller::kHinge, 1, Controller::kAnchor, {-0.5f, 0, 0});
    door.SetJointVector(Controller::kHinge, 1, Controller::kAxis1, {0, 0, 1});
    for (const Controller::JointNumber limit : {Controller::kAxis1AngleMin, Controller::kAxis1AngleMax})
        door.SetJointNumber(Controller::kHinge, 1, limit, 0);
    Run(2);
    ASSERT_TRUE(door.IsEnabled(Controller::kIdle));
    // Whom a script has put to sleep only a script wakes.
    door.Enable(Controller::kIdle, true);
    door.SetJointNumber(Controller::kHinge, 1, Controller::kAxis1AngleMin, -0.5f);
    Run(1);
    EXPECT_NEAR(GetPlace(door).y, 0, 0.01f);
    door.SetJointNumber(Controller::kHinge, 1, Controller::kAxis1AngleMin, 0);
    door.Enable(Controller::kIdle, false);
    Run(2);
    ASSERT_TRUE(door.IsEnabled(Controller::kIdle));
    door.SetJointNumber(Controller::kHinge, 1, Controller::kAxis1AngleMin, -1);
    Run(1);
    EXPECT_LT(GetPlace(door).y, -0.3f);
}

TEST_F(DYNControllerTest, JointsHoldTwoBodies) {
    constexpr struct {
        Controller::JointKind kind;
        Vector3 free;  ///< where the joint lets the partner go
    } kCases[] = {
        {Controller::kBall, {0, 0, 0}},      {Controller::kHinge, {0, 0, 0}},
        {Controller::kHinge2, {0, 0, 0}},    {Controller::kSlider, {1, 0, 0}},
        {Controller::kUniversal, {0, 0, 0}},
    };
    for (const auto& [kind, free] : kCases) {
        SCOPED_TRACE(kind);
        Controller& owner = AddFloating({0, 0, 0});
        owner.SetMass(Controller::kKinematicMass);
        Controller& partner = AddFloating({3, 0, 0});
        // So the axes that the library begins with are the same.
        Quaternion turn;
        turn.SetAxisAngle({0, 0, 1}, Math::kPi / 2);
        partner.GetObject()->GetTransform().SetRotation(turn, Space::kParent);
        ASSERT_TRUE(owner.CreateJoint(kind, 5, partner.GetObject()));
        const auto pull = [&] {
            partner.SetLinearVelocity({1, 0, 0});
            Run(1);
            return Vector3(GetPlace(partner) - Vector3(3, 0, 0));
        };
        EXPECT_TRUE(IsNear(pull(), free, 0.1f));

        // A partner with a new body is held again.
        partner.GetObject()->GetTransform().SetTranslation({3, 0, 0}, Space::kParent);
        partner.Reinit();
        EXPECT_TRUE(IsNear(pull(), free, 0.1f));
        owner.GetObject()->GetTransform().SetTranslation({0, 0, 0}, Space::kParent);
        partner.GetObject()->GetTransform().SetTranslation({3, 0, 0}, Space::kParent);
        owner.Reinit();
        EXPECT_TRUE(IsNear(pull(), free, 0.1f));

        owner.RemoveAllJoints();
        EXPECT_TRUE(IsNear(pull() - free, {1, 0, 0}, 0.1f));
        m_scene->RemoveObject(partner.GetObject(), true);
        m_scene->RemoveObject(owner.GetObject(), true);
    }
}

/// A wheel on a suspension, with a motor.
TEST_F(DYNControllerTest, AMotorDrives) {
    AddCollider({200, 1, 20}, {0, -0.5f, 0});
    Controller& car = AddBody({0, 0.8f, 0});
    car.CreateBoxBody({2.4f, 0.3f, 1});
    const Vector3 places[] = {{1, 0.4f, 0.8f}, {1, 0.4f, -0.8f}, {-1, 0.4f, 0.8f}, {-1, 0.4f, -0.8f}};
    for (uint32_t i = 0; i < 4; ++i) {
        Controller& wheel = AddBody(places[i]);
        wheel.CreateSphereBody(0.4f);
        wheel.SetMass(5);
        ASSERT_TRUE(car.CreateJoint(Controller::kHinge2, i, wheel.GetObject()));
        const auto set = [&](Controller::JointNumber number, float value) {
            car.SetJointNumber(Controller::kHinge2, i, number, value);
        };
        car.SetJointVector(Controller::kHinge2, i, Controller::kAnchor, places[i] - Vector3(0, 0.8f, 0));
        car.SetJointVector(Controller::kHinge2, i, Controller::kAxis2, {0, 0, 1});
        set(Controller::kAxis1AngleMin, 0);
        set(Controller::kAxis1AngleMax, 0);
        set(Controller::kMotorTargetSpeed, 10);
        set(Controller::kMotorPower, 50);
    }
    Run(5);
    EXPECT_NEAR(std::abs(car.GetLinearVelocity().x), 4, 0.5f);
    EXPECT_NEAR(GetPlace(car).y, 0.8f, 0.15f);
    EXPECT_NEAR(GetPlace(car).z, 0, 0.5f);
}

/// Scripts set anything, at any time. The library ends the program when it is told nonsense.
TEST_F(DYNControllerTest, SurvivesAnyCallsWithAnyValues) {
    constexpr float kOdd[] = {0,     -1,    1e-12f,         1e-3f, 1e4f,     1e9f,
                              1e18f, 1e30f, Math::kLargest, NAN,   INFINITY, -INFINITY};
    Testing::RandomGeometry random;
    const auto number = [&] {
        return random.Below(4) ? random.Number(-3, 3) : kOdd[random.Below(std::size(kOdd))];
    };
    const auto vector = [&] {
        const float x = number(), y = number();
        return Vector3(x, y, number());
    };
    AddCollider({30, 1, 30}, {0, -0.5f, 0});
    Array<Controller*> bodies;
    for (int i = 0; i < 30; ++i) bodies.Add(&AddBody(random.Vector(0, 5)));
    const auto any = [&]() -> Controller& { return *bodies[random.Below(bodies.GetCount())]; };
    const auto kind = [&] { return Controller::JointKind(1 + random.Below(Controller::kUniversal)); };

    const std::function<void(Controller&)> calls[] = {
        [&](Controller& body) { body.CreateSphereBody(number()); },
        [&](Controller& body) { body.CreateBoxBody(vector()); },
        [&](Controller& body) { body.CreateCapsuleBody(number(), number(), uint8_t(random.Below(4))); },
        [&](Controller& body) {
            body.CreateCompositeBody();
            body.AddCompositeBodyBoxGeom(vector(), vector());
            body.AddCompositeBodySphereGeom(vector(), number());
            body.FinalizeCompositeBody();
        },
        [&](Controller& body) { body.Enable(Controller::Switch(2 << random.Below(7)), random.Below(3)); },
        [&](Controller& body) { body.SetMass(number()); },
        [&](Controller& body) { body.SetFriction(number()); },
        [&](Controller& body) { body.SetSoftness(number()); },
        [&](Controller& body) { body.SetBounce(number()); },
        [&](Controller& body) { body.SetLinearDamping(vector()); },
        [&](Controller& body) { body.SetAngularDamping(vector()); },
        [&](Controller& body) { body.SetAngularSpeedLimit(number()); },
        [&](Controller& body) { body.SetLinearSpeedLimit(number()); },
        [&](Controller& body) {
            body.SetGuardBox({vector(), vector()});
        },
        [&](Controller& body) { body.SetOffset(vector()); },
        [&](Controller& body) {
            body.SetAutoIdle({number(), number(), number()});
        },
        [&](Controller& body) { body.AddForce(vector()); },
        [&](Controller& body) { body.AddAngularImpulse(vector()); },
        [&](Controller& body) { body.SetLinearVelocity(vector()); },
        [&](Controller& body) { body.SetAngularVelocity(vector()); },
        [&](Controller& body) { body.CreateJoint(kind(), random.Below(5), any().GetObject()); },
        [&](Controller& body) { body.CreateJoint(kind(), random.Below(5), nullptr); },
        [&](Controller& body) {
            const auto which = Controller::JointVector(random.Below(Controller::kJointVectorCount));
            body.SetJointVector(kind(), random.Below(5), which, vector());
        },
        [&](Controller& body) {
            const auto which = Controller::JointNumber(random.Below(Controller::kJointNumberCount));
            body.SetJointNumber(kind(), random.Below(5), which, number());
        },
        [&](Controller& body) { body.RemoveJoint(random.Below(5)); },
        [&](Controller& body) { body.Copy(any()); },
        [&](Controller& body) { body.Reinit(); },
        [&](Controller& body) { body.GetObject()->GetTransform().SetTranslation(vector(), Space::kGlobal); },
        [&](Controller& body) { body.GetObject()->GetTransform().SetScale(vector()); },
        [&](Controller&) { m_world.SetGlobalGravity(vector()); },
    };
    for (int i = 0; i < 20000; ++i) {
        calls[random.Below(std::size(calls))](any());
        if (random.Below(5) == 0) m_world.RunOneFrame(1 / 60.0f);
    }
    for (const Controller* body : bodies) {
        const Vector3 speeds = {body->GetLinearVelocity().Length(), body->GetAngularVelocity().Length(), 0};
        EXPECT_TRUE(std::isfinite(speeds.Length()));
        m_scene->RemoveObject(body->GetObject(), true);
    }

    // The world is as good as new.
    m_world.SetGlobalGravity({0, -9.81f, 0});
    const Controller& witness = AddBody({0, 2, 0});
    Run(2);
    EXPECT_TRUE(IsNear(GetPlace(witness), {0, 0.5f, 0}, 0.01f));
}

TEST_F(DYNControllerTest, ImpossibleJointsWaitOrAreNeverMade) {
    Object* bodiless = Add();
    EXPECT_FALSE((bodiless->CreateDYNController(),
                  bodiless->GetDYNController()->CreateJoint(Controller::kBall, 1, nullptr)));
    Controller& body = AddFloating({});
    Controller& other = AddFloating({0, 5, 0});
    const Ref<Object> gone = Add();
    uint32_t id = 0;
    for (Controller::JointKind kind : {Controller::kBall, Controller::kHinge, Controller::kHinge2,
                                       Controller::kSlider, Controller::kUniversal}) {
        EXPECT_TRUE(body.CreateJoint(kind, ++id, body.GetObject()));
        EXPECT_TRUE(body.CreateJoint(kind, ++id, gone));
        EXPECT_TRUE(body.CreateJoint(kind, ++id, bodiless));
        if (kind == Controller::kBall) continue;
        // Axes without length, broken ones, and two that are one.
        EXPECT_TRUE(body.CreateJoint(kind, ++id, other.GetObject()));
        body.SetJointVector(kind, id, Controller::kAxis1, {});
        body.SetJointVector(kind, id, Controller::kAxis1, {NAN, 1, 0});
        if (kind != Controller::kHinge2 && kind != Controller::kUniversal) continue;
        EXPECT_TRUE(body.CreateJoint(kind, ++id, other.GetObject()));
        body.SetJointVector(kind, id, Controller::kAxis2, {0, -2, 0});
    }
    EXPECT_TRUE(body.CreateJoint(Controller::kHinge2, ++id, nullptr));
    m_scene->RemoveObject(gone, true);
    body.SetLinearVelocity({1, 0, 0});
    Run(1);
    EXPECT_NEAR(GetPlace(body).x, 1, 0.02f) << "nothing holds it";
}

TEST_F(DYNControllerTest, KeepsItsRecord) {
    Controller& body = AddBody({});
    body.CreateCompositeBody();
    body.AddCompositeBodyCapsuleGeom({1, 2, 3}, 0.5f, 2, 1);
    body.AddCompositeBodyBoxGeom({4, 5, 6}, {7, 8, 9});
    body.SetMass(3);
    body.SetBounce(0.5f);
    body.SetOffset({0, 1, 0});
    body.SetGuardBox({{-1, -2, -3}, {1, 2, 3}});
    const auto save = [&](const Controller& controller) {
        File file;
        file.OpenForSave((m_folder / "record").c_str());
        controller.Save(file);
        file << "behind";
        file.Close();
        return m_folder.Read("record");
    };
    const auto load = [&](Controller& controller, uint8_t version) {
        File file;
        file.OpenForLoad((m_folder / "record").c_str());
        EXPECT_TRUE(controller.Load(file, version));
        String behind;
        file >> behind;
        EXPECT_EQ(behind, "behind");
    };
    const std::string record = save(body);
    Object* object = Add();
    object->CreateDYNController();
    Controller& other = *object->GetDYNController();
    load(other, 30);
    EXPECT_EQ(other.GetBodyKind(), Controller::kNoBody);
    EXPECT_EQ(other.GetMass(), 75);
    load(other, 43);
    EXPECT_EQ(save(other), record);
    Controller& copy = AddBody({});
    copy.Copy(other);
    EXPECT_EQ(save(copy), record);

    // Whatever is in a record, it can be played.
    for (size_t i = 0; i < record.size(); ++i) {
        std::string broken = record;
        broken[i] = char(0xFF);
        m_folder.Write("record", broken);
        File file;
        file.OpenForLoad((m_folder / "record").c_str());
        other.Load(file, 43);
        Run(1 / 60.0f);
    }
}

}  // namespace
}  // namespace Corvane::EngineCore
