#include <gmock/gmock.h>

#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectSensorAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/LowLevel/Core/Ray3.h"
#include "EngineCore/LowLevel/Graphics/GFXMeshGenerator.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"
#include "tests/Support/Geometry.h"
#include "tests/Support/SceneTest.h"

namespace Corvane::EngineCore {

namespace {

using testing::ElementsAre;
using Testing::IsNear;

using SceneQueriesTest = Testing::SceneTest;

}  // namespace

TEST_F(SceneQueriesTest, RaysHitTheNearestSensor) {
    const auto addSensor = [this](uint8_t id, float z, ObjectSensorShapeType shape) {
        Object* object = Add(Object::kTypeSensor, {0, 0, z});
        ObjectSensorAttributes* sensors = object->GetSensorAttributes();
        const uint32_t index = sensors->CreateSensor();
        sensors->SetSensorIDAt(index, id);
        sensors->SetSensorShapeTypeAt(index, shape);
        sensors->SetSensorLocalSphereAt(index, {{}, 1});
        if (shape == kSensorShapeBox) sensors->SetSensorLocalBoxAt(index, {{-1, -1, -1}, {1, 1, 1}});
        return object;
    };
    Object* off = addSensor(3, 5, kSensorShapeSphere);
    Object* otherKind = addSensor(3, 6, kSensorShapeSphere);
    Object* inactive = addSensor(3, 7, kSensorShapeSphere);
    Object* sphere = addSensor(4, 10, kSensorShapeSphere);
    // Turned by 45 degrees, it shows an edge.
    Object* box = addSensor(2, 20, kSensorShapeBox);
    Quaternion turn;
    turn.SetAngles(0, Math::kPi / 4, 0);
    box->GetTransform().SetRotation(turn, Space::kParent);
    box->Update(false);
    off->GetSensorAttributes()->SetSensorActiveAt(0, false);
    otherKind->GetSensorAttributes()->SetSensorTypeAt(0, ObjectSensorType(1));
    inactive->SetRuntime(Object::kRuntimeActive, false);

    const Ray3 ray({0, 0, 0}, {0, 0, 100});
    Object* object;
    float distance;
    uint8_t id;
    EXPECT_TRUE(m_scene->GetFirstHitSensorObject(ray, object, distance, id));
    EXPECT_EQ(object, sphere);
    EXPECT_FLOAT_EQ(distance, 81);
    EXPECT_EQ(id, 4);
    EXPECT_TRUE(m_scene->GetFirstHitSensorObjectWithID(ray, object, distance, 2));
    EXPECT_EQ(object, box);
    EXPECT_NEAR(std::sqrt(distance), 20 - std::sqrt(2.0f), 1e-4f);

    const struct {
        uint8_t min, max;
        Object* hit;
    } ranges[] = {{2, 4, sphere}, {4, 9, sphere},  {0, 3, box},
                  {2, 2, box},    {3, 3, nullptr}, {5, 255, nullptr}};
    for (const auto& range : ranges) {
        EXPECT_EQ(
            m_scene->GetFirstHitSensorObjectWithIDInRange(ray, object, distance, id, range.min, range.max),
            range.hit != nullptr);
        EXPECT_EQ(object, range.hit);
        EXPECT_EQ(id, range.hit ? range.hit->GetSensorAttributes()->GetSensors()[0].id : 0);
    }
    EXPECT_FALSE(m_scene->GetFirstHitSensorObject({{0, 0, 0}, {0, 0, 8}}, object, distance, id));
}

TEST_F(SceneQueriesTest, RaysHitTheNearestMesh) {
    Object *far = Add(Object::kTypeShape, {0, 0, 8}), *near = Add(Object::kTypeShape, {0, 0, 4});
    Add(Object::kTypeLight, {0, 0, 2});
    const auto wall = Ref<GFXMesh>::Adopt(
        static_cast<GFXMesh*>(Resource::GetFactory()->CreateTemporaryResource(Resource::kMesh)));
    GFXMeshGenerator::GenerateBox(wall->CreateSubset(), {2, 2, 0.002f}, {});
    wall->ComputeBoundingVolumes();
    for (Object* object : {far, near}) {
        object->GetShapeAttributes()->SetMeshInstance(std::make_unique<GFXMeshInstance>());
        object->GetShapeAttributes()->GetMeshInstance()->SetMesh(wall);
        object->Update(true);
    }
    Object* object;
    Vector3 point, normal;
    ASSERT_TRUE(m_scene->LaunchRay(Object::kTypeAny, {{0, 0, 0}, {0, 0, 10}}, object, &point, &normal));
    EXPECT_EQ(object, near);
    EXPECT_TRUE(IsNear(point, {0, 0, 4}, 0.002f));
    EXPECT_EQ(normal, Vector3(0, 1, 0));
    EXPECT_TRUE(m_scene->LaunchRay(Object::kTypeShape, {{0, 0, 10}, {0, 0, 0}}, object, nullptr, nullptr));
    EXPECT_EQ(object, far);
    EXPECT_FALSE(m_scene->LaunchRay(Object::kTypeLight, {{0, 0, 0}, {0, 0, 10}}, object, nullptr, nullptr));
    EXPECT_FALSE(m_scene->LaunchRay(Object::kTypeAny, {{0, 5, 0}, {0, 5, 10}}, object, nullptr, nullptr));
}

TEST_F(SceneQueriesTest, FindsObjectsInVolumes) {
    // Each is a cube of size 1.
    Add(0, {0, 0, -5});
    const Object* second = Add(Object::kTypeCollider, {0, 0, -8});
    Object* camera = Add(Object::kTypeCamera, {0, 0, 10});
    camera->GetCameraAttributes()->ComputeMatrices(1, 0);
    const auto find = [this](auto search) {
        Array<Object*> found;
        const bool hasFound = search(found);
        EXPECT_EQ(hasFound, !found.IsEmpty());
        return GetIDs(found);
    };
    constexpr auto kAny = Object::kTypeAny;
    const Ray3 ray({0, 0, 0}, {0, 0, -6});
    EXPECT_THAT(find([&](auto& found) { return m_scene->SearchCollidingObjects(kAny, ray, found); }),
                ElementsAre(1));
    EXPECT_THAT(find([&](auto& found) { return m_scene->SearchCollidingObjects(kAny, *second, found); }),
                ElementsAre(2));
    const Sphere sphere = {{0, 0, -6.5f}, 1};
    EXPECT_THAT(find([&](auto& found) { return m_scene->SearchCollidingObjects(kAny, sphere, found); }),
                ElementsAre(1, 2));
    EXPECT_THAT(
        find([&](auto& found) { return m_scene->SearchCollidingObjects(Object::kTypeDummy, sphere, found); }),
        ElementsAre(1));
    const auto search = [&](auto& found) {
        return m_scene->SearchAllObjectsInFrustum(kAny, camera->GetCameraAttributes()->GetFrustum(), found);
    };
    EXPECT_THAT(find(search), ElementsAre(1, 2, 3));
    camera->GetTransform().SetTranslation({0, 0, -50}, Space::kParent);
    camera->Update(false);
    EXPECT_THAT(find(search), ElementsAre(3));
}

TEST_F(SceneQueriesTest, EnclosesItsObjects) {
    EXPECT_EQ(m_scene->ComputeBoundingSphere(Object::kTypeAny, false).radius, 0);
    Add(0, {10, 0, 0});
    Object* camera = Add(Object::kTypeCamera, {50, 50, 50});
    m_scene->SetActiveCamera(camera);
    EXPECT_EQ(m_scene->ComputeBoundingSphere(Object::kTypeAny, true).center, Vector3(10, 0, 0));
    Add(0, {0, 10, 0});
    const Sphere bounds = m_scene->ComputeBoundingSphere(Object::kTypeAny, true);
    EXPECT_TRUE(IsNear(bounds.center, {5, 5, 0}));
    EXPECT_FLOAT_EQ(bounds.radius, std::sqrt(50.0f) + std::sqrt(3.0f) / 2);
}

}  // namespace Corvane::EngineCore
