#include "EngineCore/HighLevel/Dynamics/DYNController.h"
#include "EngineCore/HighLevel/Dynamics/SceneDynamicsManager.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/HighLevel/Scene/SceneFactory.h"
#include "tests/Support/ScriptTest.h"

namespace Corvane::EngineCore {

namespace {

class AIScriptAPI_DynamicsTest : public Testing::ScriptTest {
protected:
    AIScriptAPI_DynamicsTest() : ScriptTest(AIScriptAPI_Dynamics) {
        Name("a", MakeObject());
        Name("b", MakeObject());
    }

    Object* MakeObject() {
        Object* object = m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID);
        m_scene->AddObject(object);
        return object;
    }

    const Ref<Scene> m_scene =
        Ref<Scene>::Adopt(Kernel::GetInstance()->GetSceneFactory()->CreateTemporaryScene());
};
SCRIPT_TESTS(AIScriptAPI_DynamicsTest);

TEST_P(AIScriptAPI_DynamicsTest, SetsUpBodies) {
    Expect({
        {"dynamics.getBodyType ( a ), dynamics.isIdle ( a ), dynamics.getMass ( a )", "nil, true, 0"},
        {"dynamics.setMass ( a, 5 )", ""},
        {"dynamics.createSphereBody ( a, 1 ), dynamics.createSphereBody ( nil, 1 )", "true, false"},
        {"dynamics.getBodyType ( a ), dynamics.isIdle ( a )", "1, false"},
        {"dynamics.createCompositeBody ( a )", "true"},
        {"dynamics.addCompositeBodyBoxGeometry ( a, 1, 1, 1, 0, 0, 0 )", "true"},
        {"dynamics.finalizeCompositeBody ( a ), dynamics.finalizeCompositeBody ( b )", "true, false"},
        {"dynamics.getBodyType ( a )", "4"},
        {"dynamics.setMass ( a, -2 )", ""},
        {"dynamics.setLinearDamping ( a, 0.5 )", ""},
        {"dynamics.getMass ( a ), dynamics.getLinearDamping ( a )", "0, 0.5, 0.5, 0.5"},
        {"dynamics.getLastCollisionContactCount ( a )", "0"},
        {"dynamics.getLastCollisionContactPositionAt ( a, 0 )", "nil, nil, nil"},
        {"dynamics.destroyBody ( a )", ""},
        {"dynamics.getBodyType ( a )", "nil"},
    });
}

TEST_P(AIScriptAPI_DynamicsTest, PushesInAnySpace) {
    Object* object = m_scene->GetObjectList(Object::kTypeAny)[0];
    Quaternion turn;
    turn.SetYawPitchRoll(90 * Math::kDegreesToRadians, 0, 0);
    object->GetTransform().SetRotation(turn, Space::kGlobal);
    object->GetTransform().SetScale({2, 2, 2});
    Expect({
        {"dynamics.createBoxBody ( a, 1, 1, 1 )", "true"},
        {"dynamics.setLinearVelocity ( a, 3, 0, 0, 2 )", ""},
        {"dynamics.getLinearSpeed ( a )", "3"},
    });
    const Vector3& velocity = object->GetDYNController()->GetLinearVelocity();
    EXPECT_TRUE(velocity.IsEqualTo({0, 0, -3}, 1e-4f))
        << velocity.x << " " << velocity.y << " " << velocity.z;
    Expect({
        {"dynamics.enableDynamics ( a, true )", ""},
        {"dynamics.enableGravity ( a, false )", ""},
        {"dynamics.setLinearVelocity ( a, 0, 0, 0, 0 )", ""},
        {"dynamics.setMass ( a, 1 )", ""},
        {"dynamics.setLinearDamping ( a, 0 )", ""},
        {"dynamics.addLinearImpulse ( a, 0, 4, 0, 0 )", ""},
        {"dynamics.addLinearImpulse ( a, 0, 1, 0, 9 )", ""},
    });
    m_scene->GetDynamicsManager()->RunOneFrame(0.1f);
    EXPECT_GT(object->GetDYNController()->GetLinearVelocity().y, 1);
}

TEST_P(AIScriptAPI_DynamicsTest, TiesBodies) {
    Expect({
        {"dynamics.createHingeJoint ( a, b, 'door' )", "false"},
        {"dynamics.createBoxBody ( a, 1, 1, 1 )", "true"},
        {"dynamics.createHingeJoint ( a, nil, 'door' ), dynamics.createHingeJoint ( a, nil, 'door' )",
         "true, false"},
        {"dynamics.createHinge2Joint ( a, b, 'wheel' ), dynamics.createBallJoint ( a, b, 'ball' )",
         "false, true"},
        {"dynamics.setHingeJointAxis ( a, 'door', 0, 1, 0, 0 )", ""},
        {"dynamics.setHingeJointAxisAngleLimitMin ( a, 'door', -90 )", ""},
        {"dynamics.setHinge2JointAxis1AngleMin ( a, 'nothing', 5 )", ""},
        {"dynamics.destroyJoint ( a, 'door' )", ""},
        {"dynamics.createSliderJoint ( a, b, 'door' )", "true"},
    });
    m_scene->GetDynamicsManager()->RunOneFrame(0.1f);
}

}  // namespace

}  // namespace Corvane::EngineCore
