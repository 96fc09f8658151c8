#include "EngineCore/HighLevel/Model/ObjectModel.h"

#include <gmock/gmock.h>

#include "EngineCore/HighLevel/Model/ObjectModelFactory.h"
#include "EngineCore/HighLevel/Object/ObjectFactory.h"
#include "EngineCore/HighLevel/Object/ObjectGroupAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectLightAttributes.h"
#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "EngineCore/LowLevel/Resource/FileTag.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/TemporaryFolder.h"

namespace Corvane::EngineCore {

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Pair;

class ObjectModelTest : public testing::Test {
protected:
    ObjectModelTest() { EngineEnvironment::Edit().workPath = m_folder.GetPath().c_str(); }
    ~ObjectModelTest() override {
        EXPECT_TRUE(m_models.GetObjectModels().IsEmpty());
        EngineEnvironment::Edit() = {};
    }

    Ref<ObjectModel> Get(const char* name) { return Ref<ObjectModel>::Adopt(m_models.GetObjectModel(name)); }
    Ref<Object> Create(const ObjectModel* model) {
        return Ref<Object>::Adopt(m_objects.CreateObject(model, 0));
    }

    /// Writes a model whose template is a group with one member, made from another model.
    void WriteModel(const std::string& path, const char* memberModel, uint8_t version = 5) {
        m_folder.Write(path, "");
        File file;
        file.OpenForSave((m_folder / path).c_str());
        FileTag::Write(file, 1);
        file << uint32_t(0) << version << uint8_t(0) << uint16_t(0) << uint32_t(11) << uint32_t(22);
        if (version <= 3) file << "old name";
        if (version <= 4) file << Vector3(1, 2, 3) << 4.0f;
        const Ref<Object> group = Ref<Object>::Adopt(m_objects.CreateObject(Object::kTypeGroup, 33));
        const Ref<Object> member = Ref<Object>::Adopt(m_objects.CreateObject(Object::kTypeLight, 0));
        group->GetGroupAttributes()->AddSubObject(member, false);
        const auto model = Ref<ObjectModel>::Adopt(m_models.CreateObjectModel(0));
        model->SetName(memberModel);
        member->SetModel(model);
        file.BeginWriteSection();
        group->Save(file);
        file.EndWriteSection();
        file.Close();
    }
    static const Object* GetMember(const ObjectModel* model) {
        return model->GetDefaultObject()->GetGroupAttributes()->GetSubObjects()[0];
    }

    Testing::TemporaryFolder m_folder;
    ObjectFactory m_objects;
    ObjectModelFactory m_models;
};

TEST_F(ObjectModelTest, LoadsEveryVersionOnce) {
    for (uint8_t version = 1; version <= 5; ++version) {
        SCOPED_TRACE(int(version));
        WriteModel("Models/chair.mdo", "", version);
        const std::string content = m_folder.Read("Models/chair.mdo");
        const Ref<ObjectModel> model = Get("chair");
        EXPECT_EQ(Get("chair"), model);
        EXPECT_EQ(model->GetRefCount(), 1u);
        EXPECT_TRUE(model->IsReady());
        ASSERT_TRUE(model->GetDefaultObject()->HasType(Object::kTypeGroup));
        EXPECT_EQ(model->GetDefaultObject()->GetID(), 0u);
        EXPECT_TRUE(GetMember(model)->HasType(Object::kTypeLight));

        EXPECT_EQ(m_folder.Read("Models/chair.mdo"), content);
        model->SaveToDisk();
        WriteModel("expected", "");
        constexpr size_t kIDPosition = 7 + 8 + 8 + 4 + 8;
        EXPECT_EQ(m_folder.Read("Models/chair.mdo"),
                  m_folder.Read("expected").replace(kIDPosition, 1, 1, '\0'));
    }
}

TEST_F(ObjectModelTest, IsFoundByTheNameItHas) {
    const auto first = Ref<ObjectModel>::Adopt(m_models.CreateObjectModel(0));
    first->SetName("chair");
    auto clone = Ref<ObjectModel>::Adopt(m_models.CloneObjectModel(*first));
    EXPECT_EQ(m_models.SearchObjectModel("chair"), first);
    first->SetName("stool");
    EXPECT_EQ(m_models.SearchObjectModel("stool"), first);
    EXPECT_EQ(m_models.SearchObjectModel("chair"), clone);
    clone = nullptr;
    EXPECT_EQ(m_models.SearchObjectModel("chair"), nullptr);
}

TEST_F(ObjectModelTest, FindsWhatIsBesideIt) {
    WriteModel("props/Models/table.mdo", "cup");
    WriteModel("props/Models/cup.mdo", "");
    const Ref<ObjectModel> table = Get("props/table");
    ASSERT_TRUE(GetMember(table)->GetModel());
    EXPECT_EQ(GetMember(table)->GetModel()->GetName(), "props/cup");
    EXPECT_TRUE(GetMember(table)->GetModel()->GetDefaultObject()->HasType(Object::kTypeGroup));
    EXPECT_EQ(EngineEnvironment::Get().GetPackName(), "");
}

/// Names in a model's file are relative to its folder, those in memory are not. The editor saves old files
/// anew, elsewhere.
TEST_F(ObjectModelTest, SavedModelsFindWhatIsBesideThem) {
    WriteModel("props/Models/table.mdo", "cup", 2);
    WriteModel("props/Models/cup.mdo", "");
    for (const auto mode : {EngineEnvironment::Mode::kRuntime, EngineEnvironment::Mode::kEditor,
                            EngineEnvironment::Mode::kRuntime}) {
        EngineEnvironment::Edit().mode = mode;
        const Ref<ObjectModel> table = Get("props/table");
        ASSERT_TRUE(GetMember(table)->GetModel());
        EXPECT_EQ(GetMember(table)->GetModel()->GetName(), "props/cup");
    }
    // Those in saved ones are complete, too.
    WriteModel("Models/props/shelf.mdo", "cup");
    WriteModel("Models/cup.mdo", "");
    const Ref<ObjectModel> shelf = Get("props/shelf");
    EXPECT_EQ(GetMember(shelf)->GetModel()->GetName(), "cup");
}

TEST_F(ObjectModelTest, CutsLoops) {
    WriteModel("Models/self.mdo", "self");
    WriteModel("Models/hen.mdo", "egg");
    WriteModel("Models/egg.mdo", "hen");
    Testing::LogCapture log;
    EXPECT_EQ(GetMember(Get("self"))->GetModel(), nullptr);
    const char* message = "Model 'self' had an integrity problem (looping references): fixed.";
    EXPECT_THAT(log.Take(), ElementsAre(Pair(int(Log::kLoadSave), message)));

    const Ref<ObjectModel> hen = Get("hen");
    EXPECT_THAT(log.Take(),
                ElementsAre(Pair(int(Log::kLoadSave), HasSubstr("'hen' had an integrity problem"))));
    const ObjectModel* egg = GetMember(hen)->GetModel();
    ASSERT_TRUE(egg);
    EXPECT_EQ(GetMember(egg)->GetModel(), nullptr);

    // The editor may close a loop in memory, which is cut when the model is saved.
    const Ref<Object> object = Create(hen);
    hen->GetDefaultObject()->GetGroupAttributes()->AddSubObject(object, false);
    EXPECT_FALSE(hen->CheckIntegrity(false));
    ObjectModels models;
    EXPECT_TRUE(hen->SearchReferencedObjectModels(models));
    ResourceRefs resources;
    EXPECT_FALSE(hen->SearchReferencedResources(ResourceRef::kEveryType, resources, false));
    EXPECT_TRUE(hen->SaveToDisk());
    EXPECT_TRUE(hen->CheckIntegrity(false));
    EXPECT_EQ(object->GetModel(), nullptr);
}

TEST_F(ObjectModelTest, FailsCleanly) {
    Testing::LogCapture log;
    EXPECT_EQ(Get(""), nullptr);
    EXPECT_THAT(log.Take(), IsEmpty());
    EXPECT_EQ(Get("missing"), nullptr);
    EXPECT_THAT(log.Take(), ElementsAre(Pair(int(Log::kGeneral), "Cannot load object model 'missing'")));

    struct Row {
        std::string content;
        const char* message;
    };
    const std::string header("\3\0\0\0NcX\0\0\0\0", 11);
    const Row rows[] = {
        {std::string("\3\0\0\0XXX", 7), "Trying to load a model file with a bad magic number"},
        {header + std::string(4, '\0'), "Trying to load a model with an unknown file version number"},
        {header + "\5", "damaged"},
    };
    for (const Row& row : rows) {
        m_folder.Write("Models/bad.mdo", row.content);
        const Ref<ObjectModel> model = Get("bad");
        EXPECT_THAT(log.Take(), ElementsAre(Pair(int(Log::kLoadSave), HasSubstr(row.message))));
        ASSERT_TRUE(model);
        EXPECT_FALSE(model->Reload());
        log.Take();
        EXPECT_EQ(Create(model)->GetTypes(), 0u);
    }
}

TEST_F(ObjectModelTest, IsMadeFromAnObjectAndChangesThoseMadeFromIt) {
    const Ref<Object> object = Ref<Object>::Adopt(m_objects.CreateObject(Object::kTypeLight, 5));
    object->GetTransform().SetTranslation({1, 2, 3}, Space::kParent);
    object->SetStatus(Object::kStatusTemporary, true);
    ASSERT_TRUE(object->CreateModel());
    const Ref<ObjectModel> model = object->GetModel();
    EXPECT_EQ(model->GetRefCount(), 2u);
    Object* original = model->GetDefaultObject();
    EXPECT_EQ(original->GetTransform().GetTranslation(Space::kParent), Vector3());
    EXPECT_FALSE(original->HasStatus(Object::kStatusTemporary));
    EXPECT_EQ(original->GetID(), 0u);

    const Ref<Object> copy = Create(model);
    EXPECT_EQ(copy->GetModel(), model);
    EXPECT_EQ(model->GetRefCount(), 3u);
    copy->GetTransform().SetTranslation({7, 8, 9}, Space::kParent);
    original->GetLightAttributes()->type = ObjectLightAttributes::kPoint;
    original->CreateAttributes(Object::kTypeGroup);
    original->GetDistances().activation = 6;
    ASSERT_TRUE(copy->UpdateFromModel());
    EXPECT_EQ(copy->GetTypes(), uint32_t(Object::kTypeLight | Object::kTypeGroup));
    EXPECT_EQ(copy->GetLightAttributes()->type, ObjectLightAttributes::kPoint);
    EXPECT_EQ(copy->GetDistances().activation, 6);
    EXPECT_EQ(copy->GetTransform().GetTranslation(Space::kParent), Vector3(7, 8, 9));
    copy->DetachModel();
    EXPECT_FALSE(copy->UpdateFromModel());

    Testing::LogCapture log;
    EXPECT_TRUE(object->CreateModel());
    EXPECT_THAT(log.Take(), ElementsAre(Pair(int(Log::kGeneral), HasSubstr("that have already a model"))));
    EXPECT_EQ(object->GetModel(), model);

    const auto clone = Ref<ObjectModel>::Adopt(m_models.CloneObjectModel(*model));
    EXPECT_TRUE(clone->GetDefaultObject()->HasType(Object::kTypeLight));
}

}  // namespace

}  // namespace Corvane::EngineCore
