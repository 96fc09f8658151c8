#include <gmock/gmock.h>

#include "EngineCore/EditionLevel/ObjectEditionData.h"
#include "EngineCore/HighLevel/Model/ObjectModelFactory.h"
#include "tests/Support/SceneTest.h"

namespace Corvane::EngineCore {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

/// In the editor objects have names.
class SceneEditionTest : public Testing::SceneTest {
protected:
    SceneEditionTest() { EngineEnvironment::Edit().mode = EngineEnvironment::Mode::kEditor; }

    Object* AddNamed(const char* name, uint32_t types = 0) {
        Object* object = Add(types);
        object->SetName(name);
        return object;
    }
    /// What a search finds.
    template <typename Search>
    static std::vector<uint32_t> Find(Search search) {
        Array<Object*> found;
        const bool hasFound = search(found);
        EXPECT_EQ(hasFound, !found.IsEmpty());
        return GetIDs(found);
    }
};

}  // namespace

TEST_F(SceneEditionTest, FindsObjectsByName) {
    AddNamed("DoorLeft");
    AddNamed("door", Object::kTypeLight);
    AddNamed("trapdoor");
    AddNamed("");
    const auto begins = [this](const char* text, bool caseSensitive) {
        return Find([&](auto& found) {
            return m_scene->SearchObjectsWitchNameBeginsWith(Object::kTypeAny, text, found, caseSensitive);
        });
    };
    const auto contains = [this](const char* text, bool caseSensitive) {
        return Find([&](auto& found) {
            return m_scene->SearchObjectsWitchNameContains(Object::kTypeAny, text, found, caseSensitive);
        });
    };
    EXPECT_THAT(begins("door", true), ElementsAre(2));
    EXPECT_THAT(begins("door", false), ElementsAre(1, 2));
    EXPECT_THAT(contains("door", true), ElementsAre(2, 3));
    EXPECT_THAT(contains("door", false), ElementsAre(1, 2, 3));
    EXPECT_THAT(contains("", false), IsEmpty());
    EXPECT_EQ(m_scene->SearchObjectWithName(Object::kTypeAny, "door")->GetID(), 2u);
    EXPECT_FALSE(m_scene->SearchObjectWithName(Object::kTypeDummy, "door"));
    EXPECT_FALSE(m_scene->SearchObjectWithName(Object::kTypeAny, ""));
}

TEST_F(SceneEditionTest, MakesNewNames) {
    const auto generate = [this](const char* base) {
        return std::string(m_scene->GenerateValidObjectName(base).GetText());
    };
    EXPECT_EQ(generate(""), "New Object");
    EXPECT_EQ(generate("Box"), "Box");
    AddNamed("Box");
    EXPECT_EQ(generate("Box"), "Box (1)");
    AddNamed("Box (3)");
    AddNamed("Box (x");
    AddNamed("Boxer (9)");
    EXPECT_EQ(generate("Box"), "Box (4)");
    EXPECT_EQ(generate("Box (3)"), "Box (4)");
    EXPECT_EQ(generate("Bo"), "Bo (1)") << "others begin so";
    // Whatever happens to an object, the scene knows its name.
    Object* other = AddNamed("Box (7) (2)");
    EXPECT_EQ(generate("Box"), "Box (8)");
    std::string numbers = "Hull";
    for (int i = 0; i < 20; ++i) numbers += " (1)";
    AddNamed(numbers.c_str());
    EXPECT_EQ(generate(numbers.c_str()), numbers.substr(0, numbers.size() - 2) + "2)");
    Object* fifth = AddNamed("Box (5)");
    other->Copy(*fifth, false);
    EXPECT_EQ(generate("Box"), "Box (6)");
    m_scene->RemoveObject(other, true);
    EXPECT_EQ(generate("Box"), "Box (6)");
    fifth->SetName("Ball");
    EXPECT_EQ(generate("Box"), "Box (4)");

    const auto model = Ref<ObjectModel>::Adopt(ObjectModel::GetFactory()->CreateObjectModel(0));
    model->SetName("Chair");
    m_scene->Clear();
    AddNamed("a")->SetModel(model);
    AddNamed("b")->SetModel(model);
    m_scene->RebuildObjectsNames();
    EXPECT_EQ(m_scene->GetObjectWithID(1)->GetName(), "Chair (1)");
    EXPECT_EQ(m_scene->GetObjectWithID(2)->GetName(), "Chair (2)");
}

TEST_F(SceneEditionTest, MakesAModelOfItsObjects) {
    Testing::LogCapture log;
    EXPECT_FALSE(m_scene->CreateObjectModel());
    EXPECT_THAT(log.Take(), ElementsAre(Pair(1, "Cannot create an empty object model")));
    Object* first = Add(Object::kTypeLight);
    const Ref<ObjectModel> own = m_scene->CreateObjectModel();
    ASSERT_TRUE(own);
    EXPECT_EQ(first->GetModel(), own.Get());
    EXPECT_FALSE(m_scene->CreateObjectModel());
    EXPECT_THAT(log.Take(),
                ElementsAre(Pair(1, "Cannot create an object model for an object that already have one")));

    Add(Object::kTypeShape);
    Add()->SetStatus(Object::kStatusLeftOutOfModels, true);
    Add()->SetStatus(Object::kStatusTemporary, true);
    const Ref<ObjectModel> model = m_scene->CreateObjectModel();
    ASSERT_TRUE(model);
    const Array<Object*>& members = model->GetDefaultObject()->GetGroupAttributes()->GetSubObjects();
    ASSERT_EQ(members.GetCount(), 2u);
    EXPECT_TRUE(members[0]->HasType(Object::kTypeLight) && members[1]->HasType(Object::kTypeShape));
    EXPECT_EQ(m_scene->SearchObjectCount(Object::kTypeAny), 4u);

    // The search for models goes on from one to the next, and may be narrowed by name.
    own->SetName("Lamp");
    model->SetName("Room");
    m_scene->GetObjectWithID(2)->SetModel(model);
    ObjectModels models;
    EXPECT_TRUE(m_scene->SearchReferencedObjectModels(Object::kTypeShape, models, false));
    EXPECT_EQ(models.GetCount(), 2u);
    models.RemoveAll(false);
    EXPECT_TRUE(
        m_scene->SearchReferencedObjectModelsWitchNameBeginsWith(Object::kTypeAny, "la", models, false));
    ASSERT_EQ(models.GetCount(), 1u);
    EXPECT_EQ(models[0], own.Get());
}

TEST_F(SceneEditionTest, AGroupGetsTheMembersOfItsModelOnce) {
    const auto model =
        Ref<ObjectModel>::Adopt(ObjectModel::GetFactory()->CreateObjectModel(Object::kTypeGroup));
    for (int i = 0; i < 2; ++i)
        model->GetDefaultObject()->GetGroupAttributes()->AddSubObject(Make(Object::kTypeDummy, 0), false);
    Object* group = m_scene->CreateObject(model.Get());
    const Array<Object*>& members = group->GetGroupAttributes()->GetSubObjects();
    Object* member = members[1];
    member->SetName("Lamp");
    m_scene->AddObjectTag("lamp", member->GetID());
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(m_scene->GetObjectList(Object::kTypeAny).GetCount(), 3u);
        EXPECT_TRUE(group->UpdateFromModel());
    }
    // One of another type is another one.
    const Array<Object*>& parts = model->GetDefaultObject()->GetGroupAttributes()->GetSubObjects();
    parts[0]->CreateAttributes(Object::kTypeLight);
    parts[1]->SetStatus(Object::kStatusDistanceClipping, true);
    m_scene->SetActiveCamera(Add(Object::kTypeCamera));
    EXPECT_TRUE(group->UpdateFromModel());
    ASSERT_EQ(members.GetCount(), 2u);
    EXPECT_TRUE(members[0]->HasType(Object::kTypeLight));
    EXPECT_EQ(members[1], member);
    EXPECT_EQ(member->GetClippingFactor(), 1);
    EXPECT_EQ(member->GetName(), "Lamp");
    EXPECT_EQ(m_scene->GetTagOfObject(member), "lamp");
}

TEST_F(SceneEditionTest, SavesTheGamesCamera) {
    Object *camera = Add(Object::kTypeCamera), *group = Add(Object::kTypeGroup),
           *own = Add(Object::kTypeCamera);
    const uint32_t id = camera->GetID();
    m_scene->SetActiveCamera(camera);
    group->SetStatus(Object::kStatusTemporary, true);
    group->GetGroupAttributes()->AddSubObject(own, false);
    m_scene->SetActiveCamera(own);
    ASSERT_TRUE(m_scene->Save() && m_scene->Reload());
    ASSERT_TRUE(m_scene->GetActiveCamera());
    EXPECT_EQ(m_scene->GetActiveCamera()->GetID(), id);
    m_scene->SetActiveCamera(nullptr);
    ASSERT_TRUE(m_scene->Save() && m_scene->Reload());
    EXPECT_EQ(m_scene->GetActiveCamera(), nullptr);
}

TEST_F(SceneEditionTest, FiltersResourcesByName) {
    std::vector<Ref<AIModel>> kept;
    for (const char* name : {"b1", "a1", "b2", "a2"}) {
        kept.push_back(CreateModel(name, {}, {}));
        AddAI(Add(), kept.back());
    }
    const auto find = [this](const char* text, bool atStart) {
        ResourceRefs refs;
        constexpr auto kAny = ResourceRef::kEveryType;
        if (atStart)
            m_scene->SearchReferencedResourcesWitchNameBeginsWith(Object::kTypeAny, kAny, text, refs, false);
        else
            m_scene->SearchReferencedResourcesWitchNameContains(Object::kTypeAny, kAny, text, refs, false);
        std::string names;
        for (const ResourceRef& ref : refs) names += ref.name.GetText();
        return names;
    };
    EXPECT_EQ(find("A", true), "a1a2");
    EXPECT_EQ(find("2", false), "b2a2");
    EXPECT_EQ(find("2", true), "");
}

TEST_F(SceneEditionTest, CopiesAScene) {
    Object* group = Add(Object::kTypeGroup, {1, 0, 0});
    Object* camera = Add(Object::kTypeCamera);
    group->GetGroupAttributes()->AddSubObject(camera, false);
    ASSERT_TRUE(m_scene->AddObject(Make(0, 7), false));
    m_scene->SetActiveCamera(camera);
    m_scene->AddObjectTag("eye", camera->GetID());
    m_scene->GetSettings().fog.density = 3;

    const auto copy = Ref<Scene>::Adopt(Scene::GetFactory()->CreateTemporaryScene("Copy"));
    copy->CreateObject(Object::kTypeShape);
    ASSERT_TRUE(copy->Copy(*m_scene));
    EXPECT_THAT(GetIDs(copy->GetObjectList(Object::kTypeAny)), ElementsAre(1, 2, 7));
    const Object* copiedCamera = copy->GetObjectWithID(2);
    EXPECT_NE(copiedCamera, camera);
    EXPECT_EQ(copiedCamera->GetParent(), copy->GetObjectWithID(1));
    EXPECT_EQ(copiedCamera->GetTransform().ComputeGlobalTranslation(), Vector3(1, 0, 0));
    EXPECT_EQ(copy->GetActiveCamera(), copiedCamera);
    EXPECT_EQ(copy->GetTagOfObject(copiedCamera), "eye");
    EXPECT_EQ(copy->GetSettings().fog.density, 3);
    EXPECT_EQ(copy->CreateObject(Object::kTypeDummy)->GetID(), 8u);
    EXPECT_EQ(m_scene->SearchObjectCount(Object::kTypeAny), 3u);
}

}  // namespace Corvane::EngineCore
