#include "EngineCore/HighLevel/AI/AIController.h"

#include <gmock/gmock.h>

#include "tests/Support/AITest.h"
#include "tests/Support/LogCapture.h"

namespace Corvane::EngineCore {

namespace {

class AIControllerTest : public Testing::AITest {
protected:
    AIControllerTest() {
        for (const char* name : {"AI/Player", "Enemy"}) {
            const Ref<AIModel> model = CreateModel(name, {}, {});
            model->AddVariable("nSize", AIVariable::kNumber);
            model->AddVariable("nSpeed", AIVariable::kNumber);
            m_models.Add(model);
        }
    }

    /// Writes a record with `write`, then loads it.
    template <typename Write>
    bool Load(AIController& controller, Write write) {
        const String path = (m_folder / "record").c_str();
        File file;
        file.OpenForSave(path);
        write(file);
        file.Close();
        file.OpenForLoad(path);
        return controller.Load(file, 0) && file.GetBytesLeft() == 0;
    }
    /// Writes the beginning of a record that has one entry without a model, and then others.
    static void BeginRecord(File& file, uint8_t version, uint8_t count) {
        file.BeginWriteSection();
        file << version << uint8_t(count + 1) << "";
    }
    static void WriteNumber(File& file, const char* name, float value) {
        file << name << AIVariable::kNumber << value;
    }
    static float GetNumber(AIController& controller, const char* model, const char* variable) {
        return controller.GetAIInstance(model)->GetVariable(variable)->GetNumberValue();
    }

    Array<Ref<AIModel>> m_models;
};

}  // namespace

TEST_F(AIControllerTest, HasOneInstanceForEachModel) {
    AIController controller(nullptr, nullptr);
    AIInstance* instance = controller.AddAIInstance(m_models[0]);
    EXPECT_EQ(controller.GetAIInstance("Player"), instance);
    EXPECT_EQ(controller.GetAIInstance("AI/Player"), nullptr);
    EXPECT_EQ(controller.AddAIInstance(m_models[0]), nullptr);
    EXPECT_EQ(controller.AddAIInstance(nullptr), nullptr);

    ResourceRefs refs;
    m_models[0]->AddFunction("jump", "", "");
    EXPECT_TRUE(controller.SearchReferencedResources(ResourceRef::kEveryType, refs, false));
    EXPECT_EQ(refs.GetCount(), 2u);
    EXPECT_FALSE(controller.SearchReferencedResources(Resource::kAIModel, refs, false));

    controller.RemoveAIInstance(m_models[0]);
    EXPECT_TRUE(controller.GetAIInstances().IsEmpty());
}

TEST_F(AIControllerTest, StoresFirstValuesOfItsOwn) {
    AIController original(nullptr, nullptr), copy(nullptr, nullptr), loaded(nullptr, nullptr);
    ASSERT_TRUE(Load(original, [](File& file) {
        BeginRecord(file, 3, 2);
        file << "AI/Player";
        file.BeginWriteSection();
        file << uint8_t(1);
        WriteNumber(file, "nSpeed", 7);
        file.EndWriteSection();
        file << "Enemy";
        file.BeginWriteSection();
        file << uint8_t(0);
        file.EndWriteSection();
        file.EndWriteSection();
    }));
    EXPECT_EQ(GetNumber(original, "Player", "nSpeed"), 0);
    original.Reinit();
    EXPECT_EQ(GetNumber(original, "Player", "nSpeed"), 7);
    original.GetAIInstance("Player")->GetVariable("nSpeed")->SetNumberValue(8);

    EXPECT_TRUE(copy.Copy(original));
    ASSERT_TRUE(Load(loaded, [&](File& file) { original.Save(file); }));
    for (AIController* other : {&copy, &loaded}) {
        EXPECT_EQ(other->GetAIInstances().GetCount(), 2u);
        EXPECT_EQ(GetNumber(*other, "Player", "nSpeed"), 0);
        other->Reinit();
        EXPECT_EQ(GetNumber(*other, "Player", "nSpeed"), 7);
    }
}

TEST_F(AIControllerTest, LoadsOlderRecords) {
    AIController controller(nullptr, nullptr);
    ASSERT_TRUE(Load(controller, [](File& file) {
        BeginRecord(file, 1, 2);
        file << "Enemy"
             << "AI/Player";
        file.EndWriteSection();
    }));
    EXPECT_EQ(controller.GetAIInstances().GetCount(), 2u);

    ASSERT_TRUE(Load(controller, [](File& file) {
        BeginRecord(file, 2, 1);
        file << "Enemy";
        file.BeginWriteSection();
        file << uint8_t(1);
        WriteNumber(file, "nSpeed", 7);
        file << uint8_t(1);
        WriteNumber(file, "nSize", 3);
        file.EndWriteSection();
        file.EndWriteSection();
    }));
    ASSERT_EQ(controller.GetAIInstances().GetCount(), 1u);
    controller.Reinit();
    EXPECT_EQ(GetNumber(controller, "Enemy", "nSpeed"), 7);
    EXPECT_EQ(GetNumber(controller, "Enemy", "nSize"), 3);
}

TEST_F(AIControllerTest, SkipsWhatItDoesNotKnow) {
    Testing::LogCapture log;
    AIController controller(nullptr, nullptr);
    Kernel::GetInstance()->PushPackName("AI/");
    ASSERT_TRUE(Load(controller, [](File& file) {
        BeginRecord(file, 3, 2);
        for (const char* name : {"Gone", "Player"}) {
            file << name;
            file.BeginWriteSection();
            file << uint8_t(3);
            WriteNumber(file, "nSize", 3);
            WriteNumber(file, "nWeight", 4);
            WriteNumber(file, "nSpeed", 5);
            file.EndWriteSection();
        }
        file.EndWriteSection();
    }));
    ASSERT_EQ(controller.GetAIInstances().GetCount(), 1u);
    EXPECT_THAT(log.Take(), testing::Contains(testing::Pair(3, "Cannot load Resource 'AI/Gone'")));
    controller.Reinit();
    EXPECT_EQ(GetNumber(controller, "Player", "nSize"), 3);
    EXPECT_EQ(GetNumber(controller, "Player", "nSpeed"), 5);
}

}  // namespace Corvane::EngineCore
