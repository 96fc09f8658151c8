#include "EngineCore/HighLevel/Object/ObjectGroupAttributes.h"
#include "tests/Support/ScriptTest.h"

namespace Corvane::EngineCore {

namespace {

struct AIScriptAPI_GroupTest : Testing::ScriptTest {
    AIScriptAPI_GroupTest() : ScriptTest(AIScriptAPI_Group) {}
};
SCRIPT_TESTS(AIScriptAPI_GroupTest);

TEST_P(AIScriptAPI_GroupTest, ListsItsMembers) {
    const Ref<Object> group = m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID);
    const Ref<Object> first = m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID);
    const Ref<Object> second = m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID);
    group->CreateAttributes(Object::kTypeGroup);
    group->GetGroupAttributes()->AddSubObject(first, true);
    group->GetGroupAttributes()->AddSubObject(second, true);
    Name("group_", group.Get());
    Name("first", first.Get());
    Name("second", second.Get());
    Expect({
        {"group.getSubObjectCount ( group_ ), group.getSubObjectCount ( first )", "2, 0"},
        {"group.getSubObjectAt ( group_, 0 ), group.getSubObjectAt ( group_, 1 )", "first, second"},
        {"group.getSubObjectAt ( group_, 2 ), group.getSubObjectAt ( first, 0 )", "nil, nil"},
        {"group.getSubObjectCount ( nil ), group.getSubObjectAt ( nil, 0 )", "0, nil"},
    });
}

}  // namespace

}  // namespace Corvane::EngineCore
