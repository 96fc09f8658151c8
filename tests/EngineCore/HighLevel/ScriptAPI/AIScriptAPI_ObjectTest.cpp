#include "EngineCore/HighLevel/Object/ObjectGroupAttributes.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/ScriptTest.h"

namespace Corvane::EngineCore {

namespace {

class AIScriptAPI_ObjectTest : public Testing::ScriptTest {
protected:
    AIScriptAPI_ObjectTest() : ScriptTest(AIScriptAPI_Object) {
        Name("a", m_a.Get());
        Name("b", m_b.Get());
        Name("c", m_c.Get());
    }

    Ref<Object> MakeObject() { return m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID); }

    const Ref<Object> m_a = MakeObject();
    const Ref<Object> m_b = MakeObject();
    const Ref<Object> m_c = MakeObject();
};
SCRIPT_TESTS(AIScriptAPI_ObjectTest);

TEST_P(AIScriptAPI_ObjectTest, TellsWhatAnObjectIs) {
    m_a->SetID(42);
    m_a->CreateAttributes(Object::kTypeShape);
    m_a->CreateSoundController();
    Expect({
        {"object.getHashCode ( a ), object.getHashCode ( nil )", "'0000002a', '00000000'"},
        {"object.isEqualTo ( a, a ), object.isEqualTo ( a, b ), object.isEqualTo ( a, nil )",
         "true, false, false"},
        {"object.isEqualTo ( nil, 5 )", "true"},
        {"object.isKindOf ( a, object.kTypeShape + object.kTypeLight )", "true"},
        {"object.isKindOf ( a, object.kTypeDummy ), object.isKindOf ( b, object.kTypeDummy )", "false, true"},
        {"object.hasController ( a, object.kControllerTypeAny )", "true"},
        {"object.hasController ( a, object.kControllerTypeSound ), object.hasController ( a, 6 )",
         "true, false"},
        {"object.getModelName ( a ), object.getParent ( a ), object.isActive ( a )", "'', nil, true"},
    });
}

TEST_P(AIScriptAPI_ObjectTest, MovesInTheHierarchy) {
    Expect({
        {"object.setParent ( b, a, true )", ""},
        {"object.setParent ( c, b, true )", ""},
        {"object.getParent ( b ), object.getParent ( c )", "a, b"},
        {"object.setVisible ( a, false )", ""},
        {"object.isVisible ( c ), object.canBeReflected ( c )", "false, true"},
        {"object.setCanBeReflected ( a, false )", ""},
        {"object.canBeReflected ( c ), object.canBeRefracted ( c )", "false, true"},
        // Nobody can be among those below him.
        {"object.setParent ( a, c, true )", ""},
        {"object.getParent ( a ), object.getParent ( c )", "nil, b"},
        {"object.setParent ( c, c, true )", ""},
        {"object.getParent ( c )", "nil"},
        {"object.isKindOf ( a, object.kTypeGroup ), object.isKindOf ( b, object.kTypeGroup )", "true, false"},
    });
}

TEST_P(AIScriptAPI_ObjectTest, PlacesObjects) {
    Expect({
        {"object.setTranslation ( a, 1, 2, 3, object.kGlobalSpace )", ""},
        {"object.getTranslation ( a, object.kGlobalSpace )", "1, 2, 3"},
        {"object.translate ( a, 0, 0, 1, object.kLocalSpace )", ""},
        {"object.matchTranslation ( b, a, object.kGlobalSpace )", ""},
        {"object.getTranslation ( b, object.kGlobalSpace )", "1, 2, 4"},
        {"object.translateTo ( b, 3, 2, 4, object.kGlobalSpace, 0.5 )", ""},
        {"object.getDistanceToObject ( a, b ), object.getDistanceToObject ( a, nil )", "1, nil"},
        {"object.setScale ( a, 2, 2, 2 )", ""},
        {"object.getScale ( a )", "2, 2, 2"},
        {"object.getScale ( nil )", "1, 1, 1"},
        {"object.transformPoint ( a, 1, 0, 0, object.kLocalSpace, object.kGlobalSpace )", "3, 2, 4"},
        {"object.transformVector ( a, 1, 0, 0, object.kLocalSpace, object.kGlobalSpace )", "1, 0, 0"},
        {"object.transformPoint ( nil, 1, 2, 3, object.kLocalSpace, object.kGlobalSpace )", "1, 2, 3"},
        {"object.getBoundingBoxMin ( nil )", "3.40282e+38, 3.40282e+38, 3.40282e+38"},
        {"object.getTranslation ( nil, object.kGlobalSpace )", "0, 0, 0"},
    });
}

TEST_P(AIScriptAPI_ObjectTest, TurnsObjects) {
    const auto expect = [&](const std::string& call, const Vector3& expected) {
        const std::string results = Call(call);
        Vector3 actual;
        ASSERT_EQ(std::sscanf(results.c_str(), "%f, %f, %f", &actual.x, &actual.y, &actual.z), 3) << results;
        EXPECT_TRUE(actual.IsEqualTo(expected, 0.01f)) << call << " gives " << results;
    };
    Expect({{"object.setRotation ( a, 30, 45, 60, object.kGlobalSpace )", ""}});
    expect("object.getRotation ( a, object.kGlobalSpace )", {30, 45, 60});
    Expect({{"object.resetRotation ( a, object.kGlobalSpace )", ""}});
    expect("object.getDirection ( a, object.kGlobalSpace )", {0, 0, -1});
    for (const char* turn : {"rotate ( a, 0, 90, 0, 0 )", "rotateYPR ( a, 90, 0, 0, 0 )",
                             "rotateAxisAngle ( a, 0, 1, 0, 90, 0 )", "rotateTo ( a, 0, 90, 0, 0, 1 )",
                             "rotateToYPR ( a, 90, 0, 0, 0, 1 )", "lookAt ( a, -5, 0, 0, 0, 1 )",
                             "lookAtWithUp ( a, -5, 0, 0, 0, 1, 0, 0, 1 )"}) {
        Expect(
            {{"object.resetRotation ( a, object.kGlobalSpace )", ""}, {std::string("object.") + turn, ""}});
        expect("object.getDirection ( a, object.kGlobalSpace )", {-1, 0, 0});
    }
}

TEST_P(AIScriptAPI_ObjectTest, InheritsWithinTheRules) {
    Expect({
        {"object.setTransformOption ( a, object.kTransformOptionInheritsParentTranslation, false )", "false"},
        {"object.setTransformOption ( a, object.kTransformOptionInheritsParentRotation, false )", "false"},
        {"object.setTransformOption ( a, object.kTransformOptionInheritsParentScale, false )", "true"},
        {"object.setTransformOption ( a, object.kTransformOptionInheritsParentTranslation, false )", "true"},
        {"object.setTransformOption ( a, object.kTransformOptionInheritsParentScale, true )", "false"},
        {"object.getTransformOption ( a, object.kTransformOptionInheritsParentRotation )", "true"},
        {"object.setTransformOption ( a, 5, true ), object.getTransformOption ( a, 5 )", "false, false"},
    });
}

TEST_P(AIScriptAPI_ObjectTest, TalksToAIModels) {
    const Ref<AIModel> model = CreateModel("Folder/Guard", {"Asleep"}, {"onNoise"});
    model->AddVariable("loudness", AIVariable::kNumber);
    Testing::LogCapture log;
    Expect({
        {"object.addAIModel ( a, 'Folder/Guard' ), object.addAIModel ( a, 'Folder/Guard' )", "true, true"},
        {"object.addAIModel ( b, 'Missing' ), object.getAIModelCount ( b )", "false, 0"},
        {"object.getAIModelCount ( a ), object.getAIModelNameAt ( a, 0 )", "1, 'Folder/Guard'"},
        {"object.getAIModelNameAt ( a, 1 ), object.hasAIModel ( a, 'Guard' )", "'', true"},
        {"object.hasAIEventHandler ( a, 'Guard', 'onNoise' )", "true"},
        {"object.hasAIEventHandler ( a, 'Guard', 'onSmell' )", "false"},
        {"object.setAIVariable ( a, 'Guard', 'loudness', '12' )", "true"},
        {"object.setAIVariable ( a, 'Guard', 'loudness', true )", "false"},
        {"object.getAIVariable ( a, 'Guard', 'loudness' ), object.getAIVariable ( a, 'Guard', 'x' )",
         "12, nil"},
        {"object.sendEvent ( a, 'Guard', 'onNoise', 1, true, 'text', nil, b )", ""},
    });
    m_game->GetMessageManager()->FlushAIMessages();
    EXPECT_TRUE(TakeTrace().ends_with("onNoise"));
    Name("a", m_a.Get());
    AIVariable::Table table;
    Name("t", &table);
    log.Take();
    Expect({{"object.sendEvent ( a, 'Guard', 'onNoise', t )", ""}});
    const auto lines = log.Take();
    ASSERT_EQ(lines.size(), 1u);
    EXPECT_EQ(lines[0].second,
              "object.sendEvent ( ) : Unsupported handle argument type : only use object handles");
    Expect({
        {"object.removeAIModel ( a, 'Guard' )", ""},
        {"object.getAIModelCount ( a )", "1"},
        {"object.removeAIModel ( a, 'Folder/Guard' )", ""},
        {"object.getAIModelCount ( a ), object.getAIState ( a, 'Guard' )", "0, ''"},
        {"object.setAnimBank ( a, '' ), object.setAnimBank ( a, 'Missing' )", "true, false"},
        {"object.hasController ( a, object.kControllerTypeAnimation )", "true"},
        {"object.setSoundBank ( a, 'Missing' ), object.setSoundBank ( a, nil )", "false, true"},
        {"object.hasController ( a, object.kControllerTypeSound )", "false"},
    });
}

}  // namespace

}  // namespace Corvane::EngineCore
