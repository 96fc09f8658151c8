#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"

#include "tests/Support/AttributesTest.h"
#include "tests/Support/Geometry.h"

namespace Corvane::EngineCore {

namespace {

using Testing::IsNear;

class ObjectCameraAttributesTest : public Testing::AttributesTest {
protected:
    ObjectCameraAttributesTest() {
        Transform& transform = m_object->GetTransform();
        transform.SetTranslation({1, 2, 3}, Space::kParent);
        transform.SetRotation(m_random.Rotation(), Space::kParent);
        m_camera.fieldOfView = Math::kPi / 4;
    }

    /// Where a point of the camera's own space is seen.
    Vector3 See(Vector3 point) const {
        m_object->GetTransform().LocalToGlobal(point, true, true, true, true);
        m_camera.ProjectPoint(point, point);
        return point;
    }

    Testing::RandomGeometry m_random;
    const Ref<Object> m_object = Create(Object::kTypeCamera);
    ObjectCameraAttributes& m_camera = *m_object->GetCameraAttributes();
};

TEST_F(ObjectCameraAttributesTest, SeesWhatIsInFrontOfIt) {
    // The upper edge of a view that is twice as wide as high, and its right edge.
    const Vector3 top(0, 10, -10), right(20, 0, -10);
    m_camera.ComputeMatrices(0.5f, 0);
    EXPECT_TRUE(IsNear(See({0, 0, -m_camera.minViewDistance}), {0, 0, -1}));
    EXPECT_NEAR(See(top).y, 1, 1e-4f);
    EXPECT_NEAR(See(right).x, 1, 1e-4f);
    EXPECT_TRUE(IsNear(m_camera.GetViewMatrix(), m_object->GetTransform().GetInverseGlobalMatrix()));

    Vector3 point = See({1, 2, -5});
    m_camera.UnProjectPoint(point, point);
    m_object->GetTransform().GlobalToLocal(point, true, true, true, true);
    EXPECT_TRUE(IsNear(point, {1, 2, -5}, 0.01f));

    Vector3 before(0, 0, -5), behind(0, 0, 5);
    m_object->GetTransform().LocalToGlobal(before, true, true, true, true);
    m_object->GetTransform().LocalToGlobal(behind, true, true, true, true);
    EXPECT_TRUE(m_camera.GetFrustum().IntersectFast(Sphere{before, 0.1f}));
    EXPECT_FALSE(m_camera.GetFrustum().IntersectFast(Sphere{behind, 0.1f}));
}

TEST_F(ObjectCameraAttributesTest, SeesTheSameFromAScaledParent) {
    const Ref<Object> hero = Create(Object::kTypeGroup);
    hero->GetTransform().SetScale({2, 3, 2});
    m_camera.OnObjectUpdate();
    const Matrix44 view = m_camera.GetViewMatrix();
    for (Object* parent : {hero.Get(), static_cast<Object*>(nullptr)}) {
        m_object->SetParent(parent, true);
        m_camera.OnObjectUpdate();
        EXPECT_TRUE(IsNear(m_camera.GetViewMatrix(), view));
    }
}

TEST_F(ObjectCameraAttributesTest, ACameraWithAShapeStaysAsLargeOnAScaledParent) {
    const Ref<Object> car = Create(Object::kTypeGroup);
    car->GetTransform().SetScale({2, 2, 2});
    m_object->CreateAttributes(Object::kTypeShape);
    m_object->SetParent(car, true);
    EXPECT_TRUE(IsNear(m_object->GetTransform().ComputeGlobalScale(), {1, 1, 1}));
    m_object->SetParent(nullptr, true);
}

TEST_F(ObjectCameraAttributesTest, TurnsWithTheScreen) {
    struct Row {
        int rotation;
        Vector3 top;  // where the upper edge of the picture goes
    };
    const Row rows[] = {
        {0, {0, 1, 0}}, {90, {1, 0, 0}}, {-90, {-1, 0, 0}}, {180, {0, -1, 0}}, {45, {0, 1, 0}}};
    for (const Row& row : rows) {
        m_camera.ComputeMatrices(1.5f, row.rotation);
        const Vector3 top = See({0, 10, -10});
        EXPECT_TRUE(IsNear({top.x, top.y, 0}, row.top)) << row.rotation;
        // On its side, the view is as wide as it was high.
        const bool isOnItsSide = std::abs(row.rotation) == 90;
        const Vector3 right = See({isOnItsSide ? 15.0f : 10 / 1.5f, 0, -10});
        EXPECT_NEAR(std::hypot(right.x, right.y), 1, 1e-4f) << row.rotation;
    }
}

TEST_F(ObjectCameraAttributesTest, DrawsTilesAndEyes) {
    m_camera.stereoEyeOffset = 0.5f;
    m_camera.stereoFocalDistance = 10;
    m_camera.ComputeMatrices(1, 0);
    // What lies half a unit beside this eye, at the focal distance, is in the middle for both eyes.
    EXPECT_NEAR(See({0.5f, 0, -10}).x, 0, 1e-3f);

    m_camera.tileMax = {0.5f, 1};
    m_camera.ComputeMatrices(1, 0);
    EXPECT_NEAR(See({-10, 0, -10}).x, -1, 1e-4f);
    EXPECT_NEAR(See({0, 0, -10}).x, 1, 1e-4f);
}

TEST_F(ObjectCameraAttributesTest, TellsHowBigObjectsLook) {
    const Ref<Object> object = Create(Object::kTypeDummy);
    Vector3 place(0, 0, -10);
    m_object->GetTransform().LocalToGlobal(place, true, true, true, true);
    object->GetTransform().SetTranslation(place, Space::kParent);
    object->Update(true);
    m_camera.ComputeMatrices(1, 0);
    // The diagonal of a cube, over the height of the view at its distance.
    EXPECT_NEAR(m_camera.ComputeScreenSize(object), std::sqrt(3.0f) / 20, 1e-4f);

    object->GetTransform().SetTranslation({1.1f, 2, 3}, Space::kParent);
    object->Update(true);
    EXPECT_EQ(m_camera.ComputeScreenSize(object), 1);
    object->GetTransform().SetTranslation({1, 2, 3}, Space::kParent);
    object->Update(true);
    EXPECT_EQ(m_camera.ComputeScreenSize(object), 0);
}

}  // namespace

}  // namespace Corvane::EngineCore
