#include "EngineCore/HighLevel/Object/ObjectLightAttributes.h"
#include "tests/Support/ScriptTest.h"

namespace Corvane::EngineCore {

namespace {

class AIScriptAPI_LightTest : public Testing::ScriptTest {
protected:
    AIScriptAPI_LightTest() : ScriptTest(AIScriptAPI_Light) {
        m_object = m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID);
        Name("object", m_object.Get());
    }

    Ref<Object> m_object;
};
SCRIPT_TESTS(AIScriptAPI_LightTest);

TEST_P(AIScriptAPI_LightTest, LightsShineAsScriptsWish) {
    Expect({
        {"light.getType ( object ), light.isActive ( object ), light.getColor ( object )",
         "nil, false, 0, 0, 0"},
        {"light.setActive ( object, true )", ""},
    });

    m_object->CreateAttributes(Object::kTypeLight);
    ObjectLightAttributes& light = *m_object->GetLightAttributes();
    light.type = ObjectLightAttributes::kDirectional;
    light.flags = ObjectLightAttributes::kDynamic | ObjectLightAttributes::kActive;
    Expect({
        {"light.getType ( object ) == light.kTypeDirectional", "true"},
        {"light.isDynamic ( object ), light.isActive ( object )", "true, true"},
        {"light.setActive ( object )", ""},
        {"light.isDynamic ( object ), light.isActive ( object )", "true, false"},
        // Only nil and false are false.
        {"light.setActive ( object, 0 )", ""},
        {"light.isActive ( object )", "true"},
        {"light.setColor ( object, 2, -1, 0.5 )", ""},
        {"light.getColor ( object )", "1, 0, 0.498039"},
    });
    EXPECT_EQ(light.color, GFXColor(0xFF007FFF));
}

}  // namespace

}  // namespace Corvane::EngineCore
