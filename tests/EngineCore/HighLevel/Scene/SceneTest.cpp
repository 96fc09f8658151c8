#include "tests/Support/SceneTest.h"

#include <gmock/gmock.h>

#include "EngineCore/HighLevel/Animation/AnimController.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

namespace Corvane::EngineCore {

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using Testing::SceneTest;

std::string s_notes;

/// Notes what a scene asks of it.
template <int kKind>
class NotingPart : public ScenePart {
public:
    static std::unique_ptr<ScenePart> Create() { return std::make_unique<NotingPart>(); }

    void Clear() override { Note("clear"); }
    void RunOneFrame(float) override { Note("frame"); }
    void Reinit() override { Note("reinit"); }

private:
    static void Note(const char* call) {
        constexpr const char* kNames[] = {"sound",   "paths",   "physics", "light",
                                          "sectors", "edition", "ocean",   "terrain"};
        s_notes += kNames[kKind] + std::string(".") + call + " ";
    }
};

/// Gives every new scene all parts but the sectors.
class NotingParts {
public:
    NotingParts() {
        Register<ScenePart::kSound, ScenePart::kNavigation, ScenePart::kDynamics, ScenePart::kLightmaps,
                 ScenePart::kEdition, ScenePart::kOcean, ScenePart::kTerrain>();
    }
    ~NotingParts() {
        for (int i = 0; i < ScenePart::kKindCount; ++i) Scene::SetPartCreator(ScenePart::Kind(i), nullptr);
    }

private:
    template <ScenePart::Kind... kKinds>
    static void Register() {
        (Scene::SetPartCreator(kKinds, NotingPart<kKinds>::Create), ...);
    }
};

}  // namespace

TEST_F(SceneTest, NumbersObjects) {
    Testing::LogCapture log;
    EXPECT_FALSE(m_scene->AddObject(Make(0, 0), false));
    EXPECT_THAT(log.Take(), ElementsAre(std::pair(0, "Skipping object with invalid ID")));
    EXPECT_TRUE(m_scene->AddObject(Make(0, 7)));
    EXPECT_TRUE(m_scene->AddObject(Make(0, 7), false));
    EXPECT_TRUE(m_scene->AddObject(Make(0, 0x80000005)));
    EXPECT_FALSE(m_scene->AddObject(Make(0, 7), false));
    EXPECT_THAT(GetIDs(m_scene->GetObjectList(Object::kTypeAny)), ElementsAre(1, 7, 0x80000005));
    EXPECT_TRUE(log.Take().empty());

    m_scene->ComputeNextValidObjectID();
    EXPECT_EQ(Add()->GetID(), 8u);
    // The highest number of all is followed by those of the game.
    ASSERT_TRUE(m_scene->AddObject(Make(0, 0x7FFFFFFF), false));
    m_scene->ComputeNextValidObjectID();
    EXPECT_EQ(Add()->GetID(), 2u);
    m_scene->RemoveAllObjects();
    m_scene->ComputeNextValidObjectID();
    EXPECT_EQ(Add()->GetID(), 1u);
}

/// Nobody shall see it as it was before its first frame.
TEST_F(SceneTest, PosesWhatIsMadeWhileTheGameRuns) {
    ResourceFactory* resources = Resource::GetFactory();
    const auto clip =
        Ref<AnimClip>::Adopt(static_cast<AnimClip*>(resources->CreateTemporaryResource(Resource::kAnimClip)));
    const auto bank =
        Ref<AnimBank>::Adopt(static_cast<AnimBank*>(resources->CreateTemporaryResource(Resource::kAnimBank)));
    clip->AddKey("Object", AnimChannel::kTranslation, 0, Vector3(1, 2, 3));
    bank->SetClip(0, clip);
    for (uint32_t id : {7u, 7u | Object::kRuntimeIDBit}) {
        const Ref<Object> object = Make(0, id);
        object->CreateAnimController();
        object->GetAnimController()->SetAnimBank(bank);
        object->GetAnimController()->SetObjectChannel("Object");
        m_scene->AddObject(object, false);
        EXPECT_EQ(object->GetTransform().GetTranslation(Space::kGlobal) == Vector3(1, 2, 3), id != 7);
    }
}

TEST_F(SceneTest, HoldsObjectsWithTheirMembers) {
    const Ref<Object> group = Make(Object::kTypeGroup, 0), inner = Make(Object::kTypeGroup, 0),
                      member = Make(0, 0);
    inner->GetGroupAttributes()->AddSubObject(member, false);
    group->GetGroupAttributes()->AddSubObject(inner, false);
    ASSERT_TRUE(m_scene->AddObject(group));
    // There is nothing left to add.
    ASSERT_TRUE(m_scene->AddObject(member));
    EXPECT_THAT(GetIDs(m_scene->GetObjectList(Object::kTypeAny)), ElementsAre(1, 2, 3));
    EXPECT_EQ(group->GetRefCount(), 2u);
    EXPECT_EQ(member->GetRefCount(), 3u);

    EXPECT_TRUE(m_scene->RemoveObject(inner, true));
    EXPECT_EQ(member->GetParent(), inner.Get());
    EXPECT_THAT(GetIDs(m_scene->GetObjectList(Object::kTypeAny)), ElementsAre(1));
    ASSERT_TRUE(m_scene->AddObject(inner));
    EXPECT_TRUE(m_scene->RemoveObject(inner, false));
    EXPECT_EQ(member->GetParent(), nullptr);
    EXPECT_EQ(member->GetScene(), m_scene.Get());

    // A member whose number is taken leaves what was added in place.
    const Ref<Object> other = Make(Object::kTypeGroup, 20), twin = Make(0, member->GetID());
    other->GetGroupAttributes()->AddSubObject(twin, false);
    Testing::LogCapture log;
    EXPECT_FALSE(m_scene->AddObject(other, false));
    EXPECT_THAT(log.Take(), ElementsAre(std::pair(0, "Could not add group object sub objects")));
    EXPECT_EQ(m_scene->GetObjectWithID(20), other.Get());
    EXPECT_EQ(twin->GetScene(), nullptr);
}

TEST_F(SceneTest, RemovesOnlyItsOwnObjects) {
    Object* object = Add();
    const auto other = Ref<Scene>::Adopt(Scene::GetFactory()->CreateTemporaryScene());
    const Ref<Object> foreign = other->CreateObject(Object::kTypeDummy);
    ASSERT_EQ(foreign->GetID(), object->GetID());
    Testing::LogCapture log;
    EXPECT_FALSE(m_scene->RemoveObject(foreign, true));
    EXPECT_THAT(log.Take(),
                ElementsAre(std::pair(0, "Trying to remove an object which is not in the scene (ID:1)")));
    EXPECT_FALSE(m_scene->AddObject(foreign));
    EXPECT_EQ(foreign->GetScene(), other.Get());
    EXPECT_FALSE(m_scene->RemoveObject(nullptr, true));
    EXPECT_EQ(m_scene->GetObjectWithID(1), object);
}

TEST_F(SceneTest, RemovesWhatIsTemporary) {
    Add();
    Object* group = Add(Object::kTypeGroup);
    group->GetGroupAttributes()->AddSubObject(Add(), false);
    group->SetStatus(Object::kStatusTemporary, true);
    m_scene->AddObject(Make(0, 0x80000008));
    constexpr auto kAny = Object::kTypeAny;
    EXPECT_EQ(m_scene->SearchObjectCount(kAny), 4u);
    EXPECT_EQ(m_scene->SearchObjectCount(Object::kTypeDummy), 3u);
    EXPECT_EQ(m_scene->SearchTemporaryObjectCount(kAny), 2u);
    EXPECT_EQ(m_scene->SearchInGroupObjectCount(kAny), 1u);
    EXPECT_EQ(m_scene->SearchSaveableObjectCount(kAny), 1u);
    EXPECT_TRUE(m_scene->RemoveAllTemporaryObjects());
    EXPECT_THAT(GetIDs(m_scene->GetObjectList(Object::kTypeAny)), ElementsAre(1));
}

TEST_F(SceneTest, ListsObjectsByTypeAndController) {
    Object* lamp = Add(Object::kTypeLight);
    Object* object = Add(Object::kTypeLight | Object::kTypeShape);
    EXPECT_THAT(GetIDs(m_scene->GetObjectList(Object::kTypeLight)), ElementsAre(1, 2));
    lamp->DestroyAttributes(Object::kTypeLight);
    lamp->CreateAttributes(Object::kTypeSensor);
    EXPECT_THAT(GetIDs(m_scene->GetObjectList(Object::kTypeLight)), ElementsAre(2));
    EXPECT_THAT(GetIDs(m_scene->GetObjectList(Object::kTypeSensor)), ElementsAre(1));

    lamp->CreateAIController();
    object->CreateSoundController();
    EXPECT_THAT(GetIDs(m_scene->GetControllerObjectList(Object::kStatusAIController)), ElementsAre(1));
    EXPECT_THAT(GetIDs(m_scene->GetControllerObjectList(Object::kStatusSoundController)), ElementsAre(2));
    m_scene->RemoveObject(object, true);
    EXPECT_TRUE(m_scene->GetControllerObjectList(Object::kStatusSoundController).IsEmpty());
    EXPECT_TRUE(m_scene->GetObjectList(Object::kTypeLight).IsEmpty());
}

TEST_F(SceneTest, TagsObjects) {
    Object *door = Add(), *gate = Add();
    const uint32_t oldCount = door->GetRefCount();
    EXPECT_TRUE(m_scene->AddObjectTag("door", door->GetID()));
    EXPECT_TRUE(m_scene->AddObjectTag("door", door->GetID()));
    EXPECT_EQ(door->GetRefCount(), oldCount + 1);
    Testing::LogCapture log;
    EXPECT_FALSE(m_scene->AddObjectTag("door", gate->GetID()));
    EXPECT_THAT(log.Take(), ElementsAre(std::pair(1, "Tag 'door' already in use")));
    EXPECT_FALSE(m_scene->AddObjectTag("nobody", 99));

    EXPECT_TRUE(m_scene->AddObjectTag("gate", door->GetID()));
    EXPECT_EQ(door->GetRefCount(), oldCount + 1);
    EXPECT_EQ(m_scene->GetTagOfObject(door), "gate");
    EXPECT_EQ(m_scene->GetObjectTags().GetCount(), 1u);

    const Ref<Object> hold = door;
    m_scene->RemoveObject(door, false);
    EXPECT_EQ(door->GetRefCount(), 1u);
    EXPECT_TRUE(m_scene->GetObjectTags().IsEmpty());
    EXPECT_TRUE(m_scene->GetTagOfObject(door).IsEmpty());
}

TEST_F(SceneTest, FindsObjectsThatForgotTheirNumber) {
    Object* object = Add();
    EXPECT_TRUE(m_scene->CheckIntegrity(false));
    object->SetID(99);
    Testing::LogCapture log;
    EXPECT_FALSE(m_scene->CheckIntegrity(false));
    EXPECT_TRUE(m_scene->CheckIntegrity(true));
    EXPECT_THAT(log.Take(), ElementsAre(std::pair(3, "Found bad object SceneID, problem not corrected"),
                                        std::pair(3, "Found bad object SceneID, problem corrected")));
    EXPECT_EQ(object->GetID(), 1u);
}

TEST_F(SceneTest, AsksItsPartsInOrder) {
    const NotingParts parts;
    const auto scene = Ref<Scene>::Adopt(Scene::GetFactory()->CreateTemporaryScene());
    const auto takeNotes = [] { return std::exchange(s_notes, {}); };
    takeNotes();
    scene->RunOneFrame(0.1f);
    EXPECT_EQ(takeNotes(), "physics.frame ocean.frame sound.frame ");
    scene->SetPaused(true);
    scene->RunOneFrame(0.1f);
    EXPECT_EQ(takeNotes(), "sound.frame ");
    scene->Reinit();
    EXPECT_EQ(takeNotes(), "physics.reinit sound.reinit ");

    // Only the editor has edition data, and not every scene a terrain.
    EXPECT_FALSE(scene->GetPart(ScenePart::kEdition));
    EXPECT_FALSE(scene->GetPart(ScenePart::kTerrain));
    ASSERT_TRUE(scene->CreateTerrain());
    EXPECT_EQ(scene->GetPart(ScenePart::kTerrain)->GetScene(), scene.Get());
    scene->Clear();
    EXPECT_EQ(takeNotes(), "ocean.clear light.clear paths.clear sound.clear physics.clear ");
    EXPECT_FALSE(scene->GetPart(ScenePart::kTerrain));
    EXPECT_FALSE(scene->IsPaused());
}

TEST_F(SceneTest, LetsGoOfEverything) {
    const Ref<Object> camera = Add(Object::kTypeCamera), object = Add();
    m_scene->SetActiveCamera(camera);
    m_scene->AddObjectTag("tag", object->GetID());
    m_scene->AddPlayer(5);
    Kernel::GetInstance()->SetSceneToRenderOnMainRenderTarget(m_scene);
    m_scene->Clear();
    EXPECT_EQ(camera->GetRefCount(), 1u);
    EXPECT_EQ(object->GetRefCount(), 1u);
    EXPECT_EQ(object->GetScene(), nullptr);
    EXPECT_TRUE(m_scene->GetPlayers().IsEmpty());
    EXPECT_EQ(Kernel::GetInstance()->GetSceneToRenderOnMainRenderTarget(), nullptr);
    EXPECT_EQ(Add()->GetID(), 1u);
}

}  // namespace Corvane::EngineCore
