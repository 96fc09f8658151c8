#include "EngineCore/HighLevel/AI/AIController.h"
#include "tests/Support/AITest.h"
#include "tests/Support/LogCapture.h"

namespace Corvane::EngineCore {

namespace {

/// The functions that AI models offer to their own scripts.
class AIScriptAPI_AITest : public Testing::AITest {
protected:
    AIScriptAPI_AITest() : m_object(m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID)) {
        m_object->CreateAIController();
        m_model = CreateModel("npc/Guard", {"idle", "run"}, {});
        m_instance = m_object->GetAIController()->AddAIInstance(m_model);
        m_instance->CallState("idle");
        TakeTrace();
    }
    ~AIScriptAPI_AITest() override { m_object = nullptr; }

    /// Runs code as a handler of the model.
    void Execute(const char* body) {
        const std::string name = "test" + std::to_string(m_model->GetHandlers().GetCount());
        ASSERT_TRUE(m_model->AddHandler(name.c_str(), "", true, "", body));
        m_game->GetAIStack()->UnregisterAIModel(m_model);
        EXPECT_TRUE(m_instance->CallHandler(name.c_str())) << body;
    }
    std::string Flush(float seconds = 0) {
        m_game->GetMessageManager()->UpdateDelayedMessages(seconds);
        m_game->GetMessageManager()->FlushAIMessages();
        return TakeTrace();
    }

    Ref<Object> m_object;
    Ref<AIModel> m_model;
    AIInstance* m_instance;
};

TEST_F(AIScriptAPI_AITest, VariablesKeepTheirTypes) {
    const struct {
        const char* name;
        AIVariable::Type type;
    } variables[] = {
        {"n", AIVariable::kNumber},    {"s", AIVariable::kString},    {"b", AIVariable::kBoolean},
        {"o", AIVariable::kObject},    {"t", AIVariable::kTable},     {"t2", AIVariable::kTable},
        {"h", AIVariable::kHashTable}, {"x", AIVariable::kXMLObject}, {"none", AIVariable::kNil}};
    for (const auto& variable : variables) m_model->AddVariable(variable.name, variable.type);
    m_instance->RebuildVariablesMapping();

    const struct {
        const char* access;
        const char* result;
    } cases[] = {
        {"this.n ( )", "0"},
        {"this.n ( 2 )", "2"},
        {"this.n ( '3.5' )", "3.5"},
        {"this.n ( 'x' )", "3.5"},
        {"this.n ( 7, 8 )", "3.5"},
        {"this.s ( 5 )", "5"},
        {"this.s ( true )", "5"},
        {"this.b ( true )", "true"},
        {"this.b ( 0 )", "true"},
        {"this.b ( false )", "false"},
        {"this.o ( this.getObject ( ) ) ~= nil", "true"},
        {"this.o ( 5 ) ~= nil", "true"},
        {"this.o ( this.t ( ) ) ~= nil", "true"},
        {"this.setBaseVariable ( 'o' )", "nil"},
        {"this.o ( this.getObject ( ) ) ~= nil", "true"},
        {"this.o ( nil )", "nil"},
        {"this.t ( ) == this.t ( )", "false"},
        {"this.t ( ) ~= nil", "true"},
        {"this.h ( this.t ( ) ) ~= nil", "true"},
        {"this.x ( ) ~= nil", "true"},
        {"this.none ( 1 )", "nil"},
        {"ai.setget ( 'missing' )", "nil"},
        {"this.getUser ( )", "nil"},
    };
    for (const auto& c : cases) {
        Execute((std::string("trace ( tostring ( ") + c.access + " ) )").c_str());
        EXPECT_EQ(TakeTrace(), c.result) << c.access;
    }

    // Tables are copied.
    m_instance->GetVariable("t")->GetTableValue()->AddEmpty(3);
    Execute("this.t2 ( this.t ( ) )");
    m_instance->GetVariable("t")->GetTableValue()->RemoveAll(true);
    EXPECT_EQ(m_instance->GetVariable("t2")->GetTableValue()->GetCount(), 3u);
    // Outside of a call there is no instance.
    EXPECT_TRUE(
        m_game->GetAIStack()->RunCommand("trace ( ai.setget ( 'n' ) ) trace ( ai.getLinkedObject ( ) )"));
    EXPECT_EQ(TakeTrace(), "nil nil");
}

TEST_F(AIScriptAPI_AITest, EventsAndStateChangesWaitForTheFlush) {
    m_model->AddHandler(
        "onHit", "a, b, c, d, e", true, "",
        "trace ( a ) trace ( tostring ( b ) ) trace ( c ) trace ( d ) trace ( tostring ( e ) )");
    Execute("this.sendEvent ( 'onHit', 1, true, 'x', this.getObject ( ), nil )");
    EXPECT_EQ(TakeTrace(), "");
    EXPECT_EQ(Flush(), "1 true x userdata nil");

    Execute("this.postEvent ( 2, 'onHit', 2 ) this.postStateChange ( 1, 'run' )");
    EXPECT_EQ(Flush(0.5f), "");
    EXPECT_EQ(Flush(1), "idle_onLeave run_onEnter");
    EXPECT_EQ(Flush(1), "2 nil nil nil nil");

    for (const char* change :
         {"this.idle ( )", "this.sendStateChange ( 'run' )", "ai.changeState ( 'idle', 'run' )"}) {
        Execute(change);
        EXPECT_EQ(TakeTrace(), "") << change;
        EXPECT_NE(Flush(), "") << change;
    }
    EXPECT_EQ(m_model->GetStates().GetKeyAt(m_instance->GetCurrentState()), "idle");
}

TEST_F(AIScriptAPI_AITest, EventsLeaveOutWhatTheyCannotCarry) {
    m_model->AddHandler("onHit", "a, b, c", true, "", "trace ( tostring ( a ) ) trace ( b ) trace ( c )");
    m_model->AddVariable("t", AIVariable::kTable);
    m_instance->RebuildVariablesMapping();
    Testing::LogCapture log;
    Execute("this.sendEvent ( 'onHit', this.t ( ), { }, 5 )");
    std::string errors;
    for (const auto& [category, text] : log.Take()) {
        if (text.find("nsupported") != std::string::npos)
            errors += text.substr(text.find("Unsupported")) + ";";
    }
    EXPECT_EQ(errors,
              "Unsupported handle argument type : only use object handles;"
              "Unsupported argument : please contact support (because it should be);");
    EXPECT_EQ(Flush(), "nil 5 nil");
}

}  // namespace

}  // namespace Corvane::EngineCore
