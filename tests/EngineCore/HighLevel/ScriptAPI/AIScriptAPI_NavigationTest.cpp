#include "EngineCore/HighLevel/Navigation/NAVController.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "tests/Support/Navigation.h"
#include "tests/Support/ScriptTest.h"

namespace Corvane::EngineCore {

namespace {

struct AIScriptAPI_NavigationTest : Testing::ScriptTest {
    AIScriptAPI_NavigationTest() : ScriptTest(AIScriptAPI_Navigation) {
        m_game->AddReferencedScene("Level", 0);
        m_scene = m_game->GetReferencedScene("Level");
        Testing::LoadMap(*m_scene->GetNavigationManager(), {"...#..", "...#.."});
        m_walker = Add("walker", {0, 0, 0});
        Add("left", {2, 0, 1});
        Add("right", {5, 0, 0});
        Name("s", m_scene.Get());
    }
    Object* Add(const char* name, const Vector3& place) {
        Object* object = m_scene->CreateObject(Object::kTypeDummy);
        object->GetTransform().SetTranslation(place, Space::kGlobal);
        Name(name, object);
        return object;
    }

    Ref<Scene> m_scene;
    Object* m_walker;
};
SCRIPT_TESTS(AIScriptAPI_NavigationTest);

TEST_P(AIScriptAPI_NavigationTest, AsksObjectsThatDoNotWalk) {
    Expect({
        {"navigation.setTargetNode ( walker, 1 ), navigation.setRandomTargetNode ( walker )", "false, false"},
        {"navigation.setNearestTargetNode ( walker, left ), navigation.setNearestNode ( nil, left )",
         "false, false"},
        {"navigation.getSpeedLimit ( walker ), navigation.getPathMaxLength ( walker )", "0, 3.40282e+38"},
        {"navigation.getNode ( walker ), navigation.getPathNodeAt ( walker, 0 )", "nil, nil"},
        {"navigation.getVelocity ( walker )", "0, 0, 0"},
    });
    EXPECT_FALSE(m_walker->GetNAVController());
}

TEST_P(AIScriptAPI_NavigationTest, WalksAnObject) {
    Expect({
        {"navigation.setNearestNode ( walker, walker ), navigation.getNode ( walker )", "true, 0"},
        {"navigation.getTargetNode ( walker ), navigation.getSpeedLimit ( walker )", "nil, 10"},
        {"navigation.setNearestTargetNode ( walker, right ), navigation.getTargetNode ( walker )", "true, 4"},
        {"navigation.setTargetNode ( walker, 6 ), navigation.getTargetNode ( walker )", "false, nil"},
        {"navigation.setTargetNode ( walker, 4294967295 ), navigation.setTargetNode ( walker, 99 )",
         "false, false"},
        {"navigation.setNearestTargetNode ( walker, left ), navigation.getTargetNode ( walker )", "true, 5"},
        {"navigation.setAcceleration ( walker, -5 )", ""},
        {"navigation.setSpeedLimit ( walker, -5 )", ""},
        {"navigation.getAcceleration ( walker ), navigation.getSpeedLimit ( walker )", "-5, 0"},
        {"navigation.setAcceleration ( walker, 2 )", ""},
        {"navigation.setSpeedLimit ( walker, 0.5 )", ""},
        {"navigation.setHeightOffset ( walker, 3 )", ""},
    });
    m_walker->GetNAVController()->RunOneFrame(1, nullptr);
    Expect({
        {"navigation.getSpeed ( walker ), navigation.getHeightOffset ( walker )", "0.5, 3"},
        {"navigation.getPathNodeCount ( walker )", "2"},
        {"navigation.getPathNodeAt ( walker, 0 ), navigation.getPathNodeAt ( walker, 2 )", "5, nil"},
        {"navigation.getTargetNodeDistance ( walker ) > 3", "true"},
        {"navigation.setPathMaxLength ( walker, 0.5 )", ""},
        {"navigation.getPathNodeCount ( walker ), navigation.getPathMaxLength ( walker )", "1, 0.5"},
        {"navigation.setRandomTargetNode ( walker )", "true"},
    });
}

TEST_P(AIScriptAPI_NavigationTest, OpensAndClosesNodes) {
    Expect({
        {"navigation.getNodeTranslation ( s, 5 )", "2, 0, 1"},
        {"navigation.getNodeTranslation ( s, -1 )", "0, 0, 0"},
        {"navigation.getNodeTranslation ( s, 10 )", "nil, nil, nil"},
        {"navigation.getNodeTranslation ( nil, 0 )", "nil, nil, nil"},
        {"navigation.isNodeOnBorder ( s, 3 ), navigation.isNodeOnBorder ( s, 10 )", "true, false"},
        {"navigation.enableNode ( s, 10, false )", ""},
        {"navigation.enableNode ( s, 0 )", ""},
        {"navigation.isNodeEnabled ( s, 0 ), navigation.isNodeEnabled ( s, 10 )", "false, false"},
        {"navigation.enableNode ( s, 0, 0 )", ""},
        // The corners may come in any order.
        {"navigation.enableNodesInBox ( s, 2, 1, 1, 1, -1, 1, false )", ""},
        {"navigation.isNodeEnabled ( s, 0 ), navigation.isNodeEnabled ( s, 2 )", "true, true"},
        {"navigation.isNodeEnabled ( s, 3 ), navigation.isNodeEnabled ( s, 5 )", "false, false"},
        {"navigation.setNearestNode ( walker, left ), navigation.getNode ( walker )", "true, 4"},
    });
}

}  // namespace

}  // namespace Corvane::EngineCore
