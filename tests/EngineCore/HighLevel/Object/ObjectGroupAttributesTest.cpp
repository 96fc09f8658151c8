#include "EngineCore/HighLevel/Object/ObjectGroupAttributes.h"

#include "EngineCore/HighLevel/Scene/Scene.h"
#include "tests/Support/AttributesTest.h"
#include "tests/Support/Geometry.h"
#include "tests/Support/LogCapture.h"

namespace Corvane::EngineCore {

namespace {

using testing::ElementsAre;

class ObjectGroupAttributesTest : public Testing::AttributesTest {
protected:
    static bool Add(Object* group, Object* member, uint32_t index = Array<Object*>::kNone) {
        return group->GetGroupAttributes()->AddSubObject(member, true, index);
    }
    static std::vector<Object*> GetMembers(const Object* group) {
        const Array<Object*>& members = group->GetGroupAttributes()->GetSubObjects();
        return {members.begin(), members.end()};
    }

    const Ref<Object> m_group = Create(Object::kTypeGroup);
    const Ref<Object> m_other = Create(Object::kTypeGroup);
};

TEST_F(ObjectGroupAttributesTest, KeepsItsMembersInOrder) {
    Object* a = m_objects.CreateObject(Object::kTypeDummy, 0);
    const Ref<Object> b = Create(Object::kTypeDummy), c = Create(Object::kTypeDummy);
    EXPECT_TRUE(Add(m_group, a));
    a->Release();
    EXPECT_TRUE(Add(m_group, b, 0));
    EXPECT_TRUE(Add(m_group, c, 99));
    EXPECT_TRUE(Add(m_group, b, 2));
    EXPECT_THAT(GetMembers(m_group), ElementsAre(b, a, c));
    EXPECT_EQ(a->GetRefCount(), 1u);
    EXPECT_EQ(b->GetRefCount(), 2u);

    // Its old group must forget a member that goes to another one.
    EXPECT_TRUE(Add(m_other, a));
    EXPECT_THAT(GetMembers(m_group), ElementsAre(b, c));
    EXPECT_THAT(GetMembers(m_other), ElementsAre(a));
    EXPECT_EQ(a->GetRefCount(), 1u);

    EXPECT_FALSE(m_group->GetGroupAttributes()->RemoveSubObject(a, true));
    EXPECT_TRUE(m_group->GetGroupAttributes()->RemoveSubObject(b, true));
    EXPECT_EQ(b->GetParent(), nullptr);
    EXPECT_EQ(b->GetRefCount(), 1u);
    m_group->DestroyAttributes(Object::kTypeGroup);
    EXPECT_EQ(c->GetParent(), nullptr);
    EXPECT_EQ(c->GetRefCount(), 1u);
}

TEST_F(ObjectGroupAttributesTest, NeverHoldsItself) {
    const Ref<Object> inner = Create(Object::kTypeGroup);
    EXPECT_TRUE(Add(m_group, m_other));
    EXPECT_TRUE(Add(m_other, inner));
    EXPECT_FALSE(Add(inner, inner));
    EXPECT_FALSE(Add(inner, m_other));
    EXPECT_FALSE(Add(inner, m_group));
    EXPECT_EQ(m_group->GetParent(), nullptr);

    // A copy of the group above holds copies only.
    inner->GetGroupAttributes()->Copy(m_group);
    ASSERT_EQ(GetMembers(inner).size(), 1u);
    EXPECT_NE(GetMembers(inner)[0], m_other);
    EXPECT_EQ(GetMembers(m_other)[0], inner);
    // A member may stand in for its group.
    m_other->GetGroupAttributes()->Copy(inner);
    EXPECT_EQ(inner->GetParent(), nullptr);
    EXPECT_EQ(GetMembers(m_other).size(), 1u);
}

/// Scripts may build chains in either direction, or join two.
TEST_F(ObjectGroupAttributesTest, EndsHierarchiesThatAreTooDeep) {
    const Testing::LogCapture log;
    constexpr uint32_t kTooMany = 2 * Object::kMaxNesting;
    const auto countLevels = [](const Object* object) {
        uint32_t levels = 1;
        while (object->HasType(Object::kTypeGroup) && !GetMembers(object).empty()) {
            object = GetMembers(object)[0];
            ++levels;
        }
        return levels;
    };
    Ref<Object> top = m_group, bottom = m_group;
    for (uint32_t i = 0; i < kTooMany; ++i) {
        const Ref<Object> object = Create(Object::kTypeGroup);
        if (Add(bottom, object)) bottom = object;
    }
    EXPECT_EQ(countLevels(top), Object::kMaxNesting);
    const Ref<Object> half = Create(Object::kTypeGroup);
    EXPECT_FALSE(Add(half, top));
    EXPECT_FALSE(Add(bottom, half));
    EXPECT_TRUE(Add(half, GetMembers(top)[0]));
    EXPECT_EQ(countLevels(half), Object::kMaxNesting);
}

TEST_F(ObjectGroupAttributesTest, TakesMembersIntoItsScene) {
    const auto sceneA = Ref<Scene>::Adopt(new Scene), sceneB = Ref<Scene>::Adopt(new Scene);
    const Ref<Object> member = Create(Object::kTypeGroup), inner = Create(Object::kTypeDummy);
    Add(member, inner);
    sceneA->AddObject(m_group);
    sceneB->AddObject(m_other);
    Add(m_group, member);
    EXPECT_EQ(inner->GetScene(), sceneA);
    Add(m_other, member);
    EXPECT_EQ(member->GetScene(), sceneB);
    EXPECT_EQ(inner->GetScene(), sceneB);
    EXPECT_EQ(inner->GetParent(), member);
    EXPECT_TRUE(GetMembers(m_group).empty());
    m_other->GetGroupAttributes()->RemoveAllSubObjects(true);
    EXPECT_EQ(member->GetScene(), sceneB);
    Add(Create(Object::kTypeGroup), member);
    EXPECT_EQ(inner->GetScene(), nullptr);
}

TEST_F(ObjectGroupAttributesTest, EnclosesItsMembers) {
    const Ref<Object> left = Create(Object::kTypeDummy), right = Create(Object::kTypeDummy);
    left->GetTransform().SetTranslation({-5, 0, 0}, Space::kParent);
    right->GetTransform().SetTranslation({5, 1, 0}, Space::kParent);
    m_group->GetTransform().SetTranslation({100, 0, 0}, Space::kParent);
    Add(m_group, left);
    m_group->GetGroupAttributes()->AddSubObject(right, false);
    m_group->Update(true);
    EXPECT_TRUE(Testing::IsNear(m_group->GetBoundingBox().min, {-5.5f, -0.5f, -0.5f}));
    EXPECT_TRUE(Testing::IsNear(m_group->GetBoundingBox().max, {105.5f, 1.5f, 0.5f}));

    m_group->GetGroupAttributes()->SetAllSubObjectsVisible(true);
    EXPECT_TRUE(left->HasStatus(Object::kStatusVisible) && right->HasStatus(Object::kStatusVisible));
}

TEST_F(ObjectGroupAttributesTest, StoresWhatIsThereToStay) {
    const Ref<Object> members[] = {Create(Object::kTypeLight), Create(Object::kTypeDummy),
                                   Create(Object::kTypeDummy), Create(Object::kTypeGroup)};
    for (Object* member : members) Add(m_group, member);
    members[0]->SetID(5);
    members[1]->SetID(Object::kRuntimeIDBit | 6);
    members[2]->SetStatus(Object::kStatusTemporary, true);
    const std::string record = Save(m_group->GetGroupAttributes());

    ASSERT_TRUE(Load(m_other->GetGroupAttributes(), record));
    EXPECT_EQ(m_file.GetBytesLeft(), 0u);
    ASSERT_EQ(GetMembers(m_other).size(), 2u);
    EXPECT_EQ(GetMembers(m_other)[0]->GetID(), 5u);
    EXPECT_EQ(GetMembers(m_other)[0]->GetTypes(), uint32_t(Object::kTypeLight));
    EXPECT_EQ(GetMembers(m_other)[1]->GetTypes(), uint32_t(Object::kTypeGroup));
    EXPECT_EQ(Save(m_other->GetGroupAttributes()), record);

    // What there is of a damaged group, and nothing for sections without content.
    std::string damaged = record;
    damaged[4] = damaged[5] = char(0xFF);
    const Ref<Object> third = Create(Object::kTypeGroup);
    Load(third->GetGroupAttributes(), damaged);
    EXPECT_EQ(GetMembers(third).size(), 2u);
    const Ref<Object> fourth = Create(Object::kTypeGroup);
    EXPECT_TRUE(Load(fourth->GetGroupAttributes(), GetSection([](File& file) { file << 2u << 0u << 0u; })));
    EXPECT_TRUE(GetMembers(fourth).empty());
}

}  // namespace

}  // namespace Corvane::EngineCore
