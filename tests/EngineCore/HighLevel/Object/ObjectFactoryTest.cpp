#include "EngineCore/HighLevel/Object/ObjectFactory.h"

#include <gmock/gmock.h>

#include <set>

#include "EngineCore/HighLevel/Object/ObjectGroupAttributes.h"

namespace Corvane::EngineCore {

namespace {

TEST(ObjectFactoryTest, RecyclesPlacesAndGoesOnWithoutThem) {
    ObjectFactory factory;
    Array<Ref<Object>> objects;
    for (int i = 0; i < 1100; ++i)
        objects.Add(Ref<Object>::Adopt(factory.CreateObject(Object::kTypeDummy, 7)));

    Object* const place = objects[5];
    place->CreateAttributes(Object::kTypeLight);
    place->GetTransform().SetTranslation({1, 2, 3}, Space::kParent);
    objects.RemoveAt(5);
    const auto next = Ref<Object>::Adopt(factory.CreateObject(Object::kTypeDummy, 0));
    EXPECT_EQ(next, place);
    EXPECT_EQ(next->GetTypes(), 0u);
    EXPECT_EQ(next->GetID(), 0u);
    EXPECT_EQ(next->GetRefCount(), 1u);
    EXPECT_EQ(next->GetTransform().GetTranslation(Space::kParent), Vector3());
}

TEST(ObjectFactoryTest, NumbersHierarchiesDepthFirst) {
    ObjectFactory factory;
    const auto add = [&](Object* group, uint32_t types) {
        const auto member = Ref<Object>::Adopt(factory.CreateObject(types, 0));
        group->GetGroupAttributes()->AddSubObject(member, false);
        return member.Get();
    };
    const auto group = Ref<Object>::Adopt(factory.CreateObject(Object::kTypeGroup, 0));
    Object* const first = add(group, Object::kTypeDummy);
    Object* const second = add(group, Object::kTypeGroup);
    Object* const inner = add(second, Object::kTypeDummy);

    EXPECT_EQ(factory.RecursivelyAssignID(group, 10), 14u);
    EXPECT_EQ(group->GetID(), 10u);
    EXPECT_EQ(first->GetID(), 11u);
    EXPECT_EQ(second->GetID(), 12u);
    EXPECT_EQ(inner->GetID(), 13u);

    const auto copy = Ref<Object>::Adopt(factory.CreateObject(group.Get(), 20));
    const Object* copiedSecond = copy->GetGroupAttributes()->GetSubObjects()[1];
    EXPECT_EQ(copiedSecond->GetGroupAttributes()->GetSubObjects()[0]->GetID(), 23u);
    EXPECT_EQ(copiedSecond->GetParent(), copy);
}

}  // namespace

}  // namespace Corvane::EngineCore
