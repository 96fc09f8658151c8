#include "EngineCore/HighLevel/Object/Object.h"

#include <gmock/gmock.h>

#include <cmath>

#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectFactory.h"
#include "EngineCore/HighLevel/Object/ObjectGroupAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectLightAttributes.h"

namespace Corvane::EngineCore {

namespace {

class ObjectTest : public testing::Test {
protected:
    Ref<Object> Create(uint32_t types = Object::kTypeDummy, const Vector3& place = {}) {
        const auto object = Ref<Object>::Adopt(m_factory.CreateObject(types, 0));
        object->GetTransform().SetTranslation(place, Space::kParent);
        return object;
    }
    Ref<Object> AddMember(Object* group, uint32_t types = Object::kTypeDummy, const Vector3& place = {}) {
        Ref<Object> member = Create(types, place);
        EXPECT_TRUE(group->GetGroupAttributes()->AddSubObject(member, false));
        return member;
    }

    ObjectFactory m_factory;
};

TEST_F(ObjectTest, IsACubeWithoutAnExtent) {
    for (uint32_t type :
         {Object::kTypeDummy, Object::kTypeCamera, Object::kTypeCollider, Object::kTypeOccluder}) {
        const Ref<Object> object = Create(type, {1, 2, 3});
        EXPECT_TRUE(object->Update(false));
        EXPECT_EQ(object->GetBoundingBox().min, Vector3(0.5f, 1.5f, 2.5f)) << type;
        EXPECT_EQ(object->GetBoundingBox().max, Vector3(1.5f, 2.5f, 3.5f)) << type;
        EXPECT_EQ(object->GetBoundingSphere().center, Vector3(1, 2, 3));
        EXPECT_FLOAT_EQ(object->GetBoundingSphere().radius, std::sqrt(3.0f) / 2);
    }
    const Ref<Object> nowhere = Create(Object::kTypeDummy, {NAN, 0, 0});
    nowhere->Update(false);
    EXPECT_EQ(nowhere->GetBoundingSphere().center, Vector3());
}

TEST_F(ObjectTest, EnclosesAllItsAttributes) {
    const Ref<Object> object = Create(Object::kTypeGroup | Object::kTypeLight, {10, 0, 0});
    object->GetLightAttributes()->type = ObjectLightAttributes::kPoint;
    const Ref<Object> member = AddMember(object, Object::kTypeDummy, {5, 0, 0});
    object->Update(false);
    EXPECT_EQ(object->GetBoundingBox().min, Vector3(9, -1, -1));
    EXPECT_EQ(object->GetBoundingBox().max, Vector3(15.5f, 1, 1));
    EXPECT_TRUE(object->IsUpToDate(true));

    // A member that is brought up to date alone moves the group's bounds.
    member->GetTransform().SetTranslation({7, 0, 0}, Space::kParent);
    EXPECT_FALSE(object->IsUpToDate(true));
    member->Update(false);
    EXPECT_FALSE(object->IsUpToDate(true));
    EXPECT_FALSE(object->Update(false));
    EXPECT_EQ(object->GetBoundingBox().max.x, 17.5f);
    EXPECT_TRUE(object->IsUpToDate(true));
}

TEST_F(ObjectTest, TellsItsAttributesOfMoves) {
    const Ref<Object> group = Create(Object::kTypeGroup);
    const Ref<Object> camera = AddMember(group, Object::kTypeCamera);
    group->Update(false);
    const auto getViewPosition = [&] {
        return camera->GetCameraAttributes()->GetInverseViewMatrix().GetTranslation();
    };
    EXPECT_EQ(getViewPosition(), Vector3());

    group->GetTransform().SetTranslation({0, 4, 0}, Space::kParent);
    camera->SetRuntime(Object::kRuntimeBoundsOutOfDate, true);
    EXPECT_FALSE(camera->IsUpToDate(false));
    EXPECT_TRUE(group->Update(false));
    EXPECT_EQ(getViewPosition(), Vector3(0, 4, 0));
    EXPECT_FALSE(group->Update(false));

    // It moves by losing its parent, too.
    group->GetGroupAttributes()->RemoveSubObject(camera, false);
    EXPECT_TRUE(camera->Update(false));
    EXPECT_EQ(getViewPosition(), Vector3());
}

TEST_F(ObjectTest, FadesByDistance) {
    struct Step {
        float distance, seconds, factor;
    };
    const auto check = [](Object& object, std::initializer_list<Step> steps) {
        int number = 0;
        for (const Step& step : steps) {
            object.UpdateDistanceClipping(step.distance, step.seconds);
            EXPECT_FLOAT_EQ(object.GetClippingFactor(), step.factor) << number;
            ++number;
        }
    };
    const Ref<Object> still = Create();
    check(*still, {{0, 1, 0}});

    const Ref<Object> object = Create();
    object->SetStatus(Object::kStatusDistanceClipping, true);
    object->GetDistances() = {100, 100, 125, 0.5f};
    check(*object, {
                       {130, 0.1f, 0.8f},   // out, from full visibility
                       {110, 0.1f, 0.6f},   // and further on the way back
                       {100, 0.25f, 0.5f},  // in, from none
                       {110, 0.125f, 0.75f},
                       {110, 1000, 1},
                       {110, 1, 1},
                       {125, 1000, 0},
                       {110, 1, 0},
                       {90, 1000, 1},
                   });
    object->GetDistances().fadeTime = 0;
    check(*object, {{110, 1, 1}, {125, 0, 0}, {110, 1, 0}, {100, 0, 1}});
}

TEST_F(ObjectTest, AsksItsParents) {
    const Ref<Object> top = Create(Object::kTypeGroup);
    const Ref<Object> middle = AddMember(top, Object::kTypeGroup);
    const Ref<Object> object = AddMember(middle);
    for (Object* each : {top.Get(), middle.Get(), object.Get()})
        each->SetStatus(Object::kStatusVisible, true);
    EXPECT_TRUE(object->IsVisible() && object->IsReflectable() && object->IsRefractable());
    EXPECT_TRUE(top->IsAncestorOf(object));
    EXPECT_FALSE(object->IsAncestorOf(object));

    top->SetStatus(Object::kStatusVisible, false);
    EXPECT_FALSE(object->IsVisible());
    middle->SetStatus(Object::kStatusNotReflectable, true);
    EXPECT_FALSE(object->IsReflectable());
    EXPECT_TRUE(top->IsReflectable());
    middle->SetStatus(Object::kStatusNotRefractable, true);
    EXPECT_FALSE(object->IsRefractable());
}

TEST_F(ObjectTest, IsHeldByItsParent) {
    Ref<Object> group = Create(Object::kTypeGroup);
    const Ref<Object> member = AddMember(group);
    EXPECT_EQ(member->GetRefCount(), 2u);
    EXPECT_TRUE(member->HasStatus(Object::kStatusHasParent));
    group = nullptr;
    EXPECT_EQ(member->GetRefCount(), 1u);
    EXPECT_FALSE(member->HasStatus(Object::kStatusHasParent));
}

TEST_F(ObjectTest, CopiesStandOnTheirOwn) {
    Ref<Object> group = Create(Object::kTypeGroup, {100, 0, 0});
    const Ref<Object> member = AddMember(group, Object::kTypeLight | Object::kTypeGroup, {1, 2, 3});
    const Ref<Object> inner = AddMember(member, Object::kTypeDummy, {0, 0, 1});
    member->SetStatus(Object::kStatusVisible | Object::kStatusNeverCulled, true);
    member->SetRuntime(Object::kRuntimeBeingDestroyed, true);
    member->GetDistances().activation = 8;
    member->GetLightAttributes()->type = ObjectLightAttributes::kPoint;
    member->CreateAIController();

    const Ref<Object> copy = Create(Object::kTypeCamera);
    copy->CreateSoundController();
    ASSERT_TRUE(copy->Copy(*member, true));
    EXPECT_EQ(copy->GetTypes(), uint32_t(Object::kTypeLight | Object::kTypeGroup));
    EXPECT_EQ(copy->GetLightAttributes()->type, ObjectLightAttributes::kPoint);
    EXPECT_EQ(copy->GetStatus(),
              uint32_t(Object::kStatusVisible | Object::kStatusNeverCulled | Object::kStatusAIController));
    EXPECT_EQ(copy->GetDistances().activation, 8);
    EXPECT_FALSE(copy->HasRuntime(Object::kRuntimeBeingDestroyed));

    group = nullptr;
    copy->Update(false);
    EXPECT_EQ(copy->GetTransform().GetTranslation(Space::kGlobal), Vector3(1, 2, 3));
    const Object* copiedInner = copy->GetGroupAttributes()->GetSubObjects()[0];
    EXPECT_NE(copiedInner, inner);
    EXPECT_EQ(copiedInner->GetTransform().GetTranslation(Space::kGlobal), Vector3(1, 2, 4));
}

}  // namespace

}  // namespace Corvane::EngineCore
