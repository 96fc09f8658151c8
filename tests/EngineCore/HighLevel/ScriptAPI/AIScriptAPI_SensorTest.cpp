#include "EngineCore/HighLevel/Object/ObjectSensorAttributes.h"
#include "tests/Support/ScriptTest.h"

namespace Corvane::EngineCore {

namespace {

struct AIScriptAPI_SensorTest : Testing::ScriptTest {
    AIScriptAPI_SensorTest() : ScriptTest(AIScriptAPI_Sensor) {
        m_object->GetTransform().SetTranslation({10, 0, 0}, Space::kGlobal);
        Name("o", m_object.Get());
    }

    const Ref<Object> m_object = m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID);
};
SCRIPT_TESTS(AIScriptAPI_SensorTest);

TEST_P(AIScriptAPI_SensorTest, AddsAndRemoves) {
    Expect({
        {"sensor.kShapeTypeBox, sensor.kShapeTypeSphere", "2, 1"},
        {"sensor.getCount ( o ), sensor.isActiveAt ( o, 0 ), sensor.getIDAt ( o, 0 )", "0, false, nil"},
        {"sensor.add ( nil, 1 ), sensor.add ( o, 2 ), sensor.add ( o, 257 )", "false, true, true"},
        {"sensor.getShapeTypeAt ( o, 0 ), sensor.getShapeTypeAt ( o, 1 )", "2, 1"},
        {"sensor.getSphereRadiusAt ( o, 0 ), sensor.getSphereRadiusAt ( o, 2 )", "1, nil"},
        {"sensor.setIDAt ( o, 1, 300 )", ""},
        {"sensor.getIDAt ( o, 0 ), sensor.getIDAt ( o, 1 )", "0, 44"},
        {"sensor.setActiveAt ( o, 1, false )", ""},
        {"sensor.isActiveAt ( o, 0 ), sensor.isActiveAt ( o, 1 )", "true, false"},
        {"sensor.setAllActive ( o )", ""},
        {"sensor.isActiveAt ( o, 0 )", "false"},
        {"sensor.removeAt ( o, 2 )", ""},
        {"sensor.removeAt ( o, 0 )", ""},
        {"sensor.getCount ( o ), sensor.getIDAt ( o, 0 )", "1, 44"},
        {"sensor.removeAt ( o, 0 )", ""},
    });
    EXPECT_FALSE(m_object->HasType(Object::kTypeSensor));
    Expect({{"sensor.add ( o, 1 )", "true"}, {"sensor.removeAll ( o )", ""}, {"sensor.getCount ( o )", "0"}});
    EXPECT_FALSE(m_object->HasType(Object::kTypeSensor));
}

TEST_P(AIScriptAPI_SensorTest, PlacesVolumes) {
    Expect({
        {"sensor.add ( o, sensor.kShapeTypeSphere )", "true"},
        {"sensor.setSphereCenterAt ( o, 0, 12, 1, 0, 0 )", ""},
        {"sensor.setSphereRadiusAt ( o, 0, 3 )", ""},
        {"sensor.getSphereCenterAt ( o, 0, 2 )", "2, 1, 0"},
        {"sensor.getSphereCenterAt ( o, 0, 1 )", "12, 1, 0"},
        {"sensor.getSphereCenterAt ( o, 1, 0 )", "nil, nil, nil"},
        {"sensor.getSphereRadiusAt ( o, 0 )", "3"},

        {"sensor.add ( o, sensor.kShapeTypeBox )", "true"},
        {"sensor.setBoxSizeAt ( o, 1, 2, -4, 6 )", ""},
        {"sensor.setBoxCenterAt ( o, 1, 10, 1, 0, 0 )", ""},
        {"sensor.getBoxSizeAt ( o, 1 )", "2, 4, 6"},
        {"sensor.getBoxCenterAt ( o, 1, 0 )", "10, 1, 0"},
        {"sensor.getBoxCenterAt ( o, 1, 5 )", "0, 1, 0"},
        {"sensor.getBoxSizeAt ( o, 2 )", "nil, nil, nil"},
    });
    EXPECT_EQ(m_object->GetBoundingBox().max.x, 15);
}

}  // namespace

}  // namespace Corvane::EngineCore
