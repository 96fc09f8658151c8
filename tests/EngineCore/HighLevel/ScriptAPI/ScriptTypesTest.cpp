#include "EngineCore/HighLevel/ScriptAPI/ScriptTypes.h"

#include "EngineCore/HighLevel/AI/AIController.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"
#include "tests/Support/AITest.h"

namespace Corvane::EngineCore {

namespace {

String GetResourceName(const NamedResource<AIModel, Resource::kAIModel>& model) {
    if (!model.found) return "missing";
    return model.resource ? model.resource->GetName() : "none";
}

constexpr ScriptFunction kFunctions[] = {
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

}  // namespace

}  // namespace Corvane::EngineCore
