#include "EngineCore/HighLevel/Object/SceneObjectIterator.h"

#include <gmock/gmock.h>

#include <vector>

#include "EngineCore/HighLevel/Object/ObjectFactory.h"
#include "EngineCore/HighLevel/Scene/Scene.h"

namespace Corvane::EngineCore {

namespace {

TEST(SceneObjectIteratorTest, FindsObjectsByType) {
    ObjectFactory factory;
    const auto scene = Ref<Scene>::Adopt(new Scene);
    constexpr auto kCamera = Object::kTypeCamera, kShape = Object::kTypeShape, kLight = Object::kTypeLight;
    for (uint32_t types : {uint32_t(kCamera), 0u, uint32_t(kShape), uint32_t(kLight), kShape | kLight}) {
        const auto object = Ref<Object>::Adopt(factory.CreateObject(types, 0));
        ASSERT_TRUE(scene->AddObject(object));
    }

    const std::vector<std::pair<uint32_t, std::vector<uint32_t>>> rows = {
        {Object::kTypeAny, {1, 2, 3, 4, 5}}, {0, {2}},         {kShape, {3, 5}},
        {kCamera | kShape, {1, 3, 5}},       {kLight, {4, 5}}, {Object::kTypeSfx, {}},
    };
    SceneObjectIterator iterator(*scene);
    EXPECT_EQ(iterator.GetNextObject(), nullptr);
    for (const auto& [types, expected] : rows) {
        std::vector<uint32_t> found;
        for (const Object* object = iterator.GetFirstObject(types); object; object = iterator.GetNextObject())
            found.push_back(object->GetID());
        EXPECT_THAT(found, testing::UnorderedElementsAreArray(expected)) << types;
        EXPECT_EQ(iterator.GetNextObject(), nullptr);
    }
}

}  // namespace

}  // namespace Corvane::EngineCore
