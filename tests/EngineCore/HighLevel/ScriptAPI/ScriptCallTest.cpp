#include "EngineCore/HighLevel/ScriptAPI/ScriptCall.h"

#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"
#include "tests/Support/AITest.h"
#include "tests/Support/LogCapture.h"

namespace Corvane::EngineCore {

namespace {

/// The variable is read when a game begins.
struct Hints {
    Hints() { setenv("CORVANE_HINTS", "1", true); }
    ~Hints() { unsetenv("CORVANE_HINTS"); }
};

struct ScriptHintsTest : private Hints, Testing::AITest {
    ScriptHintsTest() {
        for (ScriptPackage* package : {&AIScriptAPI_Dynamics, &AIScriptAPI_Object, &AIScriptAPI_Sound})
            m_game->GetAIStack()->RegisterScriptAPIPackage(package);
    }

    /// What is logged while an object's model does something twice, in the lines behind its first ten.
    std::vector<std::string> Run(const char* body) {
        const Ref<AIModel> model = CreateModel("M", {}, {});
        model->AddHandler("run", "", false, "", body);
        const Ref<Object> object = m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID);
        object->CreateAIController();
        object->CreateSoundController();
        AIInstance* instance = object->GetAIController()->AddAIInstance(model);
        m_game->GetAIStack()->RegisterAIModel(model);
        Testing::LogCapture log;
        for (int i = 0; i < 2; ++i) {
            instance->CallHandler("run");
            m_game->GetMessageManager()->FlushAIMessages();
        }
        std::vector<std::string> lines;
        for (const auto& [category, text] : log.Take()) lines.push_back(text);
        return lines;
    }
};

}  // namespace

TEST_F(ScriptHintsTest, TellsOnceOfCallsThatDoNothing) {
    const std::vector<std::string> lines = {
        "[Handler] M.run (line 12): dynamics.setMass ( hObject, nMass ) did nothing: argument 1 lacks what "
        "it needs",
        "[Handler] M.run (line 13): object.setVisible ( hObject, bVisible ) did nothing: argument 1 is nil "
        "or gone",
        "[Handler] M.run (line 16): sound.play ( hObject, nSoundIndex, nVolume, bLoop, nPriority ) did "
        "nothing: the object has no sound of that number",
    };
    // Whoever asks for a result learns it from that.
    EXPECT_EQ(Run("local hSelf = this.getObject ( )\n"
                  "dynamics.setMass ( hSelf, 1 ) dynamics.setMass ( hSelf, 2 )\n"
                  "object.setVisible ( nil, true )\n"
                  "object.setVisible ( hSelf, true )\n"
                  "dynamics.getMass ( hSelf )\n"
                  "sound.play ( hSelf, 0, 1, false, 0 )"),
              lines);
}

TEST_F(ScriptHintsTest, TellsOfEventsThatNobodyHandles) {
    const std::vector<std::string> lines = {"AI model 'M' has no handler 'onTypo'",
                                            "An AI message went to somebody without the AI model 'N'",
                                            "AI model 'M' has no state 'Typo'"};
    EXPECT_EQ(Run("this.sendEvent ( 'onTypo' ) object.sendEvent ( this.getObject ( ), 'N', 'run' )\n"
                  "this.sendStateChange ( 'Typo' )"),
              lines);
}

}  // namespace Corvane::EngineCore
