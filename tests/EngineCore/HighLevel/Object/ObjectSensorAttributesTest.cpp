#include "EngineCore/HighLevel/Object/ObjectSensorAttributes.h"

#include "tests/Support/AttributesTest.h"
#include "tests/Support/Geometry.h"

namespace Corvane::EngineCore {

namespace {

using Testing::IsNear;

class ObjectSensorAttributesTest : public Testing::AttributesTest {
protected:
    ObjectSensorAttributesTest() {
        // A quarter turn around Y: the object's X axis points against the world's Z axis.
        Quaternion rotation;
        rotation.SetAxis({0, 0, -1}, {0, 1, 0}, {1, 0, 0});
        m_object->GetTransform().SetRotation(rotation, Space::kParent);
        m_object->GetTransform().SetTranslation({10, 0, 0}, Space::kParent);
    }

    const Ref<Object> m_object = Create(Object::kTypeSensor);
    ObjectSensorAttributes& m_sensors = *m_object->GetSensorAttributes();
};

TEST_F(ObjectSensorAttributesTest, MovesSpheresWithTheObject) {
    EXPECT_EQ(m_sensors.CreateSensor(), 0u);
    m_sensors.SetSensorLocalSphereAt(0, {{1, 0, 0}, 1});
    m_object->GetTransform().SetScale({2, 2, 2});
    m_object->Update(true);
    EXPECT_TRUE(IsNear(m_sensors.GetSensorSphereAt(0).center, {10, 0, -2}));
    EXPECT_FLOAT_EQ(m_sensors.GetSensorSphereAt(0).radius, 2);
    EXPECT_TRUE(IsNear(m_object->GetBoundingBox().min, {8, -2, -4}));
    EXPECT_TRUE(IsNear(m_object->GetBoundingBox().max, {12, 2, 0}));

    m_object->GetTransform().SetScale({1, 2, 3});
    EXPECT_FLOAT_EQ(m_sensors.GetSensorSphereAt(0).radius, 2);
    const Cylinder cylinder = m_sensors.GetSensorCylinder();
    EXPECT_TRUE(IsNear(cylinder.start, {8.5f, 0, 0}));
    EXPECT_TRUE(IsNear(cylinder.end, {11.5f, 0, 0}));
}

TEST_F(ObjectSensorAttributesTest, MovesBoxesWithTheObject) {
    m_sensors.CreateSensor();
    m_sensors.SetSensorShapeTypeAt(0, kSensorShapeBox);
    m_sensors.SetSensorLocalBoxAt(0, {{0, 0, 0}, {4, 1, 1}});
    EXPECT_TRUE(IsNear(m_object->GetBoundingBox().min, {10, 0, -4}));
    EXPECT_TRUE(IsNear(m_object->GetBoundingBox().max, {11, 1, 0}));

    // A mirrored object's box has its corners in order all the same.
    m_object->GetTransform().SetScale({-2, 1, 1});
    EXPECT_EQ(m_sensors.GetSensorLocalBoxScaledAt(0).min, Vector3(-8, 0, 0));
    EXPECT_EQ(m_sensors.GetSensorLocalBoxScaledAt(0).max, Vector3(0, 1, 1));
    m_object->Update(true);
    EXPECT_TRUE(IsNear(m_object->GetBoundingBox().max, {11, 1, 8}));

    // Without any volume there is a place for the object.
    m_sensors.DestroySensorAt(5);
    EXPECT_EQ(m_sensors.GetSensors().GetCount(), 1u);
    m_sensors.DestroySensorAt(0);
    EXPECT_TRUE(IsNear(m_object->GetBoundingBox().min, {9.5f, -0.5f, -0.5f}));
}

TEST_F(ObjectSensorAttributesTest, CopiesSensorsToOtherPlaces) {
    for (uint8_t i : {0, 1}) {
        m_sensors.CreateSensor();
        m_sensors.SetSensorIDAt(i, i + 5);
        m_sensors.SetSensorActiveAt(i, false);
        m_sensors.SetSensorLocalBoxAt(i, {{1, 0, 0}, {3, 1, 1}});
    }
    m_sensors.SetSensorShapeTypeAt(1, kSensorShapeBox);

    const Ref<Object> target = Create(Object::kTypeSensor);
    ObjectSensorAttributes& copies = *target->GetSensorAttributes();
    const Matrix44& matrix = m_object->GetTransform().GetGlobalMatrix();
    EXPECT_EQ(copies.CreateSensor(*m_object, 0, &matrix), 0u);
    EXPECT_EQ(copies.CreateSensor(*m_object, 1, &matrix), 1u);
    EXPECT_EQ(copies.CreateSensor(*m_object, 1), 2u);
    EXPECT_EQ(copies.CreateSensor(*m_object, 2), Array<int>::kNone);
    EXPECT_EQ(copies.CreateSensor(*Create(Object::kTypeDummy), 0), Array<int>::kNone);

    EXPECT_EQ(copies.GetSensors()[0].id, 5);
    EXPECT_FALSE(copies.GetSensors()[0].isActive);
    EXPECT_TRUE(IsNear(copies.GetSensorLocalSphereAt(0).center, {10, 0, -1}));
    EXPECT_TRUE(IsNear(copies.GetSensors()[1].box.min, {10, 0, -3}));
    EXPECT_TRUE(IsNear(copies.GetSensors()[1].box.max, {11, 1, -1}));
    EXPECT_EQ(copies.GetSensors()[2].box.max, Vector3(3, 1, 1));

    copies.Copy(m_object);
    EXPECT_EQ(copies.GetSensors().GetCount(), 2u);
    copies.DestroyAllSensors();
    EXPECT_TRUE(copies.GetSensors().IsEmpty());
}

}  // namespace

}  // namespace Corvane::EngineCore
