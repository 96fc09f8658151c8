#include "EngineCore/HighLevel/AI/AIVariable.h"

#include <gmock/gmock.h>

#include <string>

#include "EngineCore/HighLevel/Scene/Scene.h"
#include "tests/Support/AITest.h"
#include "tests/Support/LogCapture.h"

namespace Corvane::EngineCore {

namespace {

using namespace std::string_literals;

AIVariable MakeNumber(float number) {
    AIVariable variable;
    variable.SetNumberValue(number);
    return variable;
}

AIVariable MakeTable(const AIVariable::Table& elements) {
    AIVariable variable;
    variable.SetTableValue(elements);
    return variable;
}

class AIVariableTest : public testing::Test {
protected:
    std::string Save(const AIVariable& variable) {
        File file;
        file.OpenForSave(m_folder.GetPath().c_str() + String("variable"));
        EXPECT_TRUE(variable.Save(file));
        file.Close();
        return m_folder.Read("variable");
    }
    bool Load(const std::string& record, AIVariable& variable) {
        File file;
        file.OpenForLoad(m_folder.Write("variable", record).c_str());
        return variable.Load(file);
    }

    const Testing::TemporaryFolder m_folder;
};

class AIVariableObjectTest : public Testing::AITest {};

}  // namespace

TEST_F(AIVariableTest, OnlyAnotherTypeEmptiesTheValue) {
    AIVariable variable;
    variable.SetStringValue("a text that is too long to lie inside the object");
    variable.SetType(AIVariable::kString);
    EXPECT_EQ(variable.GetStringValue().GetLength(), 48u);
    variable.SetType(AIVariable::kNumber);
    EXPECT_EQ(variable.GetNumberValue(), 0);
    EXPECT_TRUE(variable.GetStringValue().IsEmpty());
    variable.SetType(AIVariable::kXMLObject);
    EXPECT_EQ(variable.GetXMLObjectValue()->GetDocument().RootElement()->GetName(), "xml");
}

TEST_F(AIVariableTest, CopiesAreDeepAndKeepTheirPlace) {
    const AIVariable original = MakeTable({MakeNumber(1), MakeTable({MakeNumber(2)})});
    AIVariable copy = MakeTable({});
    AIVariable::Table* const place = copy.GetTableValue();
    copy = original;
    EXPECT_EQ(copy.GetTableValue(), place);
    copy.GetTableValue()->GetLast().GetTableValue()->GetLast().SetNumberValue(3);
    EXPECT_EQ(original.GetTableValue()->GetLast().GetTableValue()->GetLast().GetNumberValue(), 2);
}

TEST_F(AIVariableTest, TakesWhatItHoldsItself) {
    AIVariable variable = MakeTable({MakeTable({MakeNumber(1), MakeNumber(2)})});
    variable.SetTableValue(*variable.GetTableValue());
    ASSERT_EQ(variable.GetTableValue()->GetCount(), 1u);
    variable = variable.GetTableValue()->GetLast();
    ASSERT_EQ(variable.GetTableValue()->GetCount(), 2u);
    variable = std::move(variable.GetTableValue()->GetLast());
    EXPECT_EQ(variable.GetNumberValue(), 2);

    AIVariable::VariableHashTable values;
    values.Add("a", MakeNumber(5));
    values.Add("b", variable);
    variable.SetHashTableValue(values);
    variable.SetHashTableValue(*variable.GetHashTableValue());
    ASSERT_EQ(variable.GetHashTableValue()->GetCount(), 2u);
    variable = *variable.GetHashTableValue()->Get("a");
    EXPECT_EQ(variable.GetNumberValue(), 5);
}

TEST_F(AIVariableTest, StoresItsTypeAndValue) {
    AIVariable text, yes, object, hashTable, xml;
    text.SetStringValue("hi");
    yes.SetBooleanValue(true);
    object.SetType(AIVariable::kObject);
    hashTable.SetType(AIVariable::kHashTable);
    hashTable.GetHashTableValue()->Add("a", yes);
    xml.SetType(AIVariable::kXMLObject);
    xml.GetXMLObjectValue()->Empty();
    const std::string number = "\x01\x00\x00\x80\x3f"s;
    const std::string pair =
        "\x04\x02\x00\x00\x00"s + "\x05\x00\x00\x00"s + number + "\x05\x00\x00\x00"s + number;
    const AIVariable one = MakeNumber(1);
    const struct {
        const AIVariable& variable;
        std::string record;
    } cases[] = {
        {AIVariable(), "\x00"s},
        {one, number},
        {text, "\x02\x02\x00\x00\x00hi"s},
        {yes, "\x03\x01"s},
        {object, "\x05"s},
        {hashTable, "\x06"s},
        {xml, "\x07\x00\x00\x00\x00"s},
        {MakeTable({yes, MakeTable({one, one}), hashTable}),
         "\x04\x03\x00\x00\x00"s + "\x02\x00\x00\x00\x03\x01"s + "\x17\x00\x00\x00"s + pair +
             "\x01\x00\x00\x00\x06"s},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Save(c.variable), c.record);
        AIVariable loaded;
        EXPECT_TRUE(Load(c.record, loaded));
        EXPECT_EQ(loaded.GetType(), c.variable.GetType());
        if (loaded.GetType() == AIVariable::kHashTable) EXPECT_TRUE(loaded.GetHashTableValue()->IsEmpty());
        // A document without text is a new one.
        else if (loaded.GetType() == AIVariable::kXMLObject)
            EXPECT_FALSE(loaded.GetXMLObjectValue()->IsEmpty());
        else
            EXPECT_EQ(Save(loaded), c.record);
    }
    AIVariable loaded;
    Load("\x03\x07"s, loaded);
    EXPECT_TRUE(loaded.GetBooleanValue());
}

TEST_F(AIVariableTest, SurvivesDamagedRecords) {
    Testing::LogCapture log;
    AIVariable variable;
    // As many elements as a number can say, of which one is there.
    EXPECT_FALSE(Load("\x04\xff\xff\xff\xff\x02\x00\x00\x00\x03\x01"s, variable));
    ASSERT_EQ(variable.GetTableValue()->GetCount(), 1u);
    EXPECT_TRUE(variable.GetTableValue()->GetLast().GetBooleanValue());
    EXPECT_EQ(log.Take().size(), 1u);

    EXPECT_TRUE(Load("\xc8"s, variable));
    EXPECT_EQ(variable.GetType(), AIVariable::kNil);

    // Each table holds one table.
    std::string record;
    for (uint32_t depth = 200000, size = 9 * depth; depth > 0; --depth, size -= 9) {
        const uint32_t elementSize = size - 9;
        record += "\x04\x01\x00\x00\x00"s + std::string(reinterpret_cast<const char*>(&elementSize), 4);
    }
    EXPECT_TRUE(Load(record, variable));
    EXPECT_THAT(log.Take(), testing::ElementsAre(testing::Pair(3, testing::HasSubstr("Too many tables"))));
}

TEST_F(AIVariableObjectTest, ReferencesAreLookedUpWhenRead) {
    Object* object = m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID);
    AIVariable variable;
    variable.SetObjectValue(object);
    const AIVariable copy = variable;
    EXPECT_EQ(copy.GetObjectValue(), object);
    m_game->DestroyRuntimeObject(object->GetID(), false, false);
    EXPECT_EQ(copy.GetObjectValue(), nullptr);
    EXPECT_NE(copy.GetObjectReference().objectID, 0u);
    EXPECT_EQ(AIVariable(copy).GetObjectReference().objectID, 0u);
}

TEST_F(AIVariableObjectTest, ForgetsADestroyedObject) {
    m_game->AddReferencedScene("Level", 1);
    m_game->AddReferencedScene("Other", 1);
    Object* object = m_game->GetReferencedScene("Level")->CreateObject(Object::kTypeDummy);
    Object* other = m_game->GetReferencedScene("Other")->CreateObject(Object::kTypeDummy);
    ASSERT_EQ(object->GetID(), other->GetID());
    Object* runtimeObject = m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID);

    AIVariable variable;
    variable.SetType(AIVariable::kHashTable);
    variable.GetHashTableValue()->Add("list", MakeTable({AIVariable(), AIVariable(), AIVariable()}));
    AIVariable::Table& list = *variable.GetHashTableValue()->Get("list")->GetTableValue();
    list[0].SetObjectValue(object);
    list[1].SetObjectValue(other);
    list[2].SetObjectValue(runtimeObject);

    variable.InvalidateObjectReferences(nullptr);
    variable.InvalidateObjectReferences(object);
    EXPECT_EQ(list[0].GetObjectReference().objectID, 0u);
    EXPECT_EQ(list[0].GetType(), AIVariable::kObject);
    EXPECT_EQ(list[1].GetObjectReference().objectID, other->GetID());
    // Objects made at run time are known by their identifiers alone, wherever they are by now.
    m_game->GetReferencedScene("Level")->AddObject(runtimeObject);
    variable.InvalidateObjectReferences(runtimeObject);
    EXPECT_EQ(list[2].GetObjectReference().objectID, 0u);
}

TEST_F(AIVariableObjectTest, HandlesOfAValueEndWithIt) {
    AIVariable variable = MakeTable({MakeTable({})});
    AIStack* stack = m_game->GetAIStack();
    m_act = [&] {
        AIVariable::Table* list = variable.GetTableValue();
        const uint32_t outer = Handle::Create(Handle::kTable, list);
        const uint32_t inner = Handle::Create(Handle::kTable, (*list)[0].GetTableValue());
        variable.SetTableValue({});
        EXPECT_EQ(Handle::Get(outer)->target, list);
        EXPECT_EQ(Handle::Get(inner), nullptr);
        variable.SetType(AIVariable::kNil);
        EXPECT_EQ(Handle::Get(outer), nullptr);
    };
    EXPECT_TRUE(stack->RunCommand("act ( )"));
}

}  // namespace Corvane::EngineCore
