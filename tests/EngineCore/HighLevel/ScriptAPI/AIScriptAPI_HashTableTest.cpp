#include "tests/Support/ScriptTest.h"

namespace Corvane::EngineCore {

namespace {

struct AIScriptAPI_HashTableTest : Testing::ScriptTest {
    AIScriptAPI_HashTableTest() : ScriptTest(AIScriptAPI_HashTable) {}
};
SCRIPT_TESTS(AIScriptAPI_HashTableTest);

TEST_P(AIScriptAPI_HashTableTest, KeysAreSorted) {
    AIVariable::VariableHashTable table;
    XMLObject document;
    Name("h", &table);
    Name("document", &document);
    Expect({
        {"hashtable.isEmpty ( h )", "true"},
        {"hashtable.add ( h, 'aaa', 1 )", ""},
        {"hashtable.add ( h, 'zz', '2' )", ""},
        {"hashtable.add ( h, 'zz', 5 )", ""},
        {"hashtable.isEmpty ( h ), hashtable.getSize ( h )", "false, 2"},
        {"hashtable.getKeyAt ( h, 0 ), hashtable.getAt ( h, 0 )", "'zz', '2'"},
        {"hashtable.getKeyAt ( h, 2 ), hashtable.getAt ( h, 2 )", "'', nil"},
        {"hashtable.getIndex ( h, 'aaa' ), hashtable.getIndex ( h, 'b' )", "1, -1"},
        {"hashtable.set ( h, 'b', 1 )", ""},
        {"hashtable.set ( h, 'aaa', nil )", ""},
        {"hashtable.get ( h, 'aaa' ), hashtable.contains ( h, 'aaa' )", "nil, true"},
        {"hashtable.get ( h, 'b' ), hashtable.contains ( h, 'b' )", "nil, false"},
        {"hashtable.add ( h, 7, document )", ""},
        {"hashtable.get ( h, '7' ), hashtable.getSize ( h )", "nil, 3"},
        {"hashtable.remove ( h, 'zz' )", ""},
        {"hashtable.remove ( h, 'zz' )", ""},
        {"hashtable.getSize ( h )", "2"},
        {"hashtable.empty ( h )", ""},
        {"hashtable.getSize ( h )", "0"},
    });
}

TEST_P(AIScriptAPI_HashTableTest, WithoutATable) {
    Expect({
        {"hashtable.isEmpty ( nil ), hashtable.getSize ( nil ), hashtable.get ( nil, 'a' )", "true, 0, nil"},
        {"hashtable.getIndex ( nil, 'a' ), hashtable.getKeyAt ( nil, 0 )", "-1, ''"},
        {"hashtable.contains ( nil, 'a' )", "false"},
        {"hashtable.add ( nil, 'a', 1 )", ""},
    });
}

}  // namespace

}  // namespace Corvane::EngineCore
