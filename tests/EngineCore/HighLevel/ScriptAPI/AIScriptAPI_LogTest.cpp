#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"

#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"
#include "tests/Support/AITest.h"
#include "tests/Support/LogCapture.h"

namespace Corvane::EngineCore {

namespace {

class AIScriptAPI_LogTest : public Testing::AITest {};

TEST_F(AIScriptAPI_LogTest, WritesItsArgumentsInOneLine) {
    AIStack& stack = *m_game->GetAIStack();
    stack.RegisterScriptAPIPackage(&AIScriptAPI_Log);
    const Ref<Object> object = m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID);
    AIVariable argument;
    argument.SetObjectValue(object);
    const std::string id = String().Format("%#.8x", object->GetID()).GetText();
    const std::string longText(600, 'x');

    const struct {
        std::string arguments;
        std::string line;
    } cases[] = {
        {"'a', 1, true, nil", "a1truenil"},
        {"0.1", "0.1"},
        {"1234567, false", "1.23457e+06false"},
        {"", ""},
        {"{ }, 'b', print", "b"},
        {"'" + longText + "'", longText},
        {"'" + longText + "', 1", longText.substr(0, 512) + "1"},
        {"hObject, ' is here'", id + " is here"},
    };
    for (const auto& c : cases) {
        stack.RunCommand(("function write ( hObject ) log.warning ( " + c.arguments + " ) end").c_str());
        Testing::LogCapture log;
        EXPECT_TRUE(stack.CallFunction("write", 1, &argument));
        const auto lines = log.Take();
        ASSERT_EQ(lines.size(), 1u) << c.arguments;
        EXPECT_EQ(lines[0], std::pair(int(Log::kScripting), c.line));
    }

    // Plug-ins get the same line.
    const VRNX::NativeFunction message =
        VRNX::__pVRNXEAPIMI->GetCallback(VRNX::GetFunctionIdentifier("log", "message"));
    ASSERT_NE(message, nullptr);
    const VRNX::AIVariable arguments[] = {{}, VRNX::AIVariable::Number(0.5f)};
    Testing::LogCapture log;
    EXPECT_EQ(message(2, arguments, nullptr), 0);
    const auto lines = log.Take();
    ASSERT_EQ(lines.size(), 1u);
    EXPECT_EQ(lines[0].second, "nil0.5");
}

}  // namespace

}  // namespace Corvane::EngineCore
