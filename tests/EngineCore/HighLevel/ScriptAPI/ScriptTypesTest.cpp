#include "EngineCore/HighLevel/ScriptAPI/ScriptTypes.h"

#include "EngineCore/HighLevel/AI/AIController.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"
#include "tests/Support/AITest.h"
#include "tests/Support/LogCapture.h"

namespace Corvane::EngineCore {

namespace {

String GetResourceName(const NamedResource<AIModel, Resource::kAIModel>& model) {
    if (!model.found) return "missing";
    return model.resource ? model.resource->GetName() : "none";
}

void SendToAll(Game& game, const char* event, MoreArguments arguments) {
    MessageManager& messages = *game.GetMessageManager();
    messages.PushMessageArgument(event);
    arguments.PushTo(messages, Log::Warning, "test.sendToAll ( ) : ");
    messages.SendAIMessage(AIInstance::GetRunningInstance()->GetObject(), "Guard",
                           MessageManager::kObjectEvent);
}

constexpr ScriptFunction kFunctions[] = {
    {"sendToAll", "", "sEvent, ...", Call<SendToAll>},
    {"getResourceName", "sName", "sName", Call<GetResourceName>},
    {"getGameName", "sName", "", Call<&Game::GetName>},
    {"getModelName", "sName", "", [](const AIInstance& instance) { return instance.GetModel()->GetName(); }},
};
constinit ScriptPackage package("test", kFunctions);

using ScriptTypesTest = Testing::AITest;

TEST_F(ScriptTypesTest, FunctionsKnowWhoCalls) {
    const Ref<AIModel> model = CreateModel("npc/Guard", {}, {});
    model->AddHandler(
        "go", "", true, "",
        "for _, name in ipairs { 'Guard', 'npc/Guard', '' } do trace ( test.getResourceName ( name ) ) end "
        "trace ( test.getGameName ( ) ) trace ( test.getModelName ( ) )");
    AIController controller(nullptr, nullptr);
    m_game->GetAIStack()->RegisterScriptAPIPackage(&package);
    EXPECT_TRUE(controller.AddAIInstance(model)->CallHandler("go"));
    EXPECT_EQ(TakeTrace(), "npc/Guard missing none Test npc/Guard");

    m_game->GetAIStack()->RunCommand(
        "trace ( test.getResourceName ( 'npc/Guard' ) ) trace ( test.getModelName ( ) )");
    EXPECT_EQ(TakeTrace(), "npc/Guard ");
}

TEST_F(ScriptTypesTest, MessagesTakeWhatTheyCanCarry) {
    const Ref<AIModel> model = CreateModel("Guard", {}, {});
    model->AddHandler("onHit", "a, b, c, d", true, "",
                      "trace ( a ) trace ( tostring ( b ) ) trace ( c ) trace ( tostring ( d ) )");
    model->AddHandler("go", "", true, "", "test.sendToAll ( 'onHit', 1, { }, nil, 'x', this.t ( ), true )");
    model->AddVariable("t", AIVariable::kTable);
    const Ref<Object> object = m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID);
    object->CreateAIController();
    m_game->GetAIStack()->RegisterScriptAPIPackage(&package);

    Testing::LogCapture log;
    EXPECT_TRUE(object->GetAIController()->AddAIInstance(model)->CallHandler("go"));
    std::string warnings;
    for (const auto& [category, text] : log.Take()) {
        if (const size_t start = text.find("test."); start != std::string::npos)
            warnings += text.substr(start) + ";";
    }
    EXPECT_EQ(warnings,
              "test.sendToAll ( ) : Unsupported argument : please contact support (because it should be);"
              "test.sendToAll ( ) : Unsupported handle argument type : only use object handles;");
    m_game->GetMessageManager()->FlushAIMessages();
    EXPECT_EQ(TakeTrace(), "1 nil x true");
}

}  // namespace

}  // namespace Corvane::EngineCore
