#include <gmock/gmock.h>

#include "tests/Support/LogCapture.h"
#include "tests/Support/ScriptTest.h"

namespace Corvane::EngineCore {

namespace {

class AIScriptAPI_TableTest : public Testing::ScriptTest {
protected:
    AIScriptAPI_TableTest() : ScriptTest(AIScriptAPI_Table) {
        m_object = m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID);
        Name("t", &m_table);
        Name("object", m_object.Get());
        Name("document", &m_document);
    }

    AIVariable::Table m_table;
    Ref<Object> m_object;
    XMLObject m_document;
};
SCRIPT_TESTS(AIScriptAPI_TableTest);

TEST_P(AIScriptAPI_TableTest, ElementsTakeValuesOfEveryKind) {
    Expect({
        {"table.isEmpty ( t ), table.getFirst ( t ), table.getLast ( t )", "true, nil, nil"},
        {"table.add ( t, 1.5 )", ""},
        {"table.add ( t, 'x' )", ""},
        {"table.add ( t, true )", ""},
        {"table.add ( t, object )", ""},
        {"table.add ( t, nil )", ""},
        {"table.getSize ( t ), table.isEmpty ( t )", "5, false"},
        {"table.getRangeAt ( t, 0, 10 )", "1.5, 'x', true, object, nil"},
        {"table.getAt ( t, -1 ), table.getAt ( t, 3.9 ), table.getAt ( t, 5 )", "1.5, object, nil"},
        {"table.getLast ( t )", "nil"},
        {"table.contains ( t, 1.5 ), table.contains ( t, '1.5' )", "true, false"},
        {"table.contains ( t, 'x' ), table.contains ( t, 'X' )", "true, false"},
        {"table.contains ( t, true ), table.contains ( t, false )", "true, false"},
        {"table.contains ( t, object ), table.contains ( t, nil )", "true, true"},
        // Elements can't hold other handles.
        {"table.setAt ( t, 0, document )", ""},
        {"table.setAt ( t, 9, 2 )", ""},
        {"table.getFirst ( t ), table.getSize ( t )", "1.5, 5"},
        {"table.empty ( t )", ""},
        {"table.insertAt ( t, 0, document )", ""},
        {"table.getSize ( t ), table.getFirst ( t ), table.contains ( t, nil )", "1, nil, false"},
        {"table.getLast ( t )", ""},
    });
    m_table.AddEmpty();
    m_table.GetLast().SetType(AIVariable::kTable);
    Expect({{"table.getAt ( t, 1 )", "nil"}});
}

TEST_P(AIScriptAPI_TableTest, ElementsMove) {
    m_table.AddEmpty(3);
    Expect({
        {"table.setRangeAt ( t, 0, 1, 2, 3, 4 )", ""},
        {"table.insertAt ( t, 3, 5 )", ""},
        {"table.insertAt ( t, 5, 6 )", ""},
        {"table.insertAt ( t, 0, 0 )", ""},
        {"table.getRangeAt ( t, 0, 9 )", "0, 1, 2, 3, 5"},
        {"table.reverse ( t )", ""},
        {"table.swap ( t, 0, 1 )", ""},
        {"table.swap ( t, 0, 5 )", ""},
        {"table.getRangeAt ( t, 0, 9 )", "3, 5, 2, 1, 0"},
        {"table.removeAt ( t, 1 )", ""},
        {"table.removeAt ( t, 4 )", ""},
        {"table.removeFirst ( t )", ""},
        {"table.removeLast ( t )", ""},
        {"table.getRangeAt ( t, 0, 9 )", "2, 1"},
        {"table.setRangeAt ( t, 1, 7, 8 )", ""},
        {"table.getRangeAt ( t, 1, 9 )", "7"},
        {"table.getRangeAt ( t, 2, 9 )", ""},
        {"table.reserve ( t, 0 ), table.reserve ( t, 100 ), table.getSize ( t )", "true, true, 2"},
    });
    EXPECT_GE(m_table.GetCapacity(), 102u);

    m_table.RemoveAll(true);
    Expect({{"table.removeFirst ( t )", ""}, {"table.removeLast ( t )", ""}, {"table.shuffle ( t )", ""}});
    for (int i = 0; i < 100; ++i) {
        m_table.AddEmpty();
        m_table.GetLast().SetNumberValue(float(i));
    }
    Expect({{"table.shuffle ( t )", ""}});
    const auto isLess = [](const AIVariable& a, const AIVariable& b) {
        return a.GetNumberValue() < b.GetNumberValue();
    };
    EXPECT_FALSE(std::is_sorted(m_table.begin(), m_table.end(), isLess));
    std::sort(m_table.begin(), m_table.end(), isLess);
    for (int i = 0; i < 100; ++i) EXPECT_EQ(m_table[i].GetNumberValue(), i);
}

TEST_P(AIScriptAPI_TableTest, GivesLongRanges) {
    if (GetParam() == Testing::ScriptSide::kNative) return;
    m_table.AddEmpty(20000);
    m_table.GetLast().SetNumberValue(7);
    Expect({{"select ( '#', table.getRangeAt ( t, 0, 20000 ) )", "20000"},
            {"select ( 20000, table.getRangeAt ( t, 0, 20000 ) )", "7"}});

    m_table.AddEmpty(1'000'000);
    Testing::LogCapture log;
    Expect({{"select ( '#', table.getRangeAt ( t, 0, 1020000 ) ) < 1020000", "true"}});
    EXPECT_THAT(log.Take(), testing::Contains(testing::Field(&Testing::LogCapture::Line::second,
                                                             testing::HasSubstr("Too many results"))));
}

TEST_P(AIScriptAPI_TableTest, WithoutATable) {
    Expect({
        {"table.isEmpty ( nil ), table.getSize ( document ), table.getAt ( 1, 0 )", "true, 0, nil"},
        {"table.getFirst ( nil ), table.getLast ( nil )", "nil, nil"},
        {"table.contains ( nil, nil ), table.reserve ( nil, 0 )", "false, false"},
        {"table.getRangeAt ( nil, 0, 1 )", ""},
        {"table.add ( nil, 1 )", ""},
    });
}

}  // namespace

}  // namespace Corvane::EngineCore
