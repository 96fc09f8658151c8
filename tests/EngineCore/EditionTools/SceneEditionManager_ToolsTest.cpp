#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectLightAttributes.h"
#include "tests/Support/EditionTest.h"
#include "tests/Support/Geometry.h"
#include "tests/Support/House.h"
#include "tests/Support/Landscape.h"
#include "tests/Support/Mouse.h"

namespace Corvane::EngineCore {

using Testing::IsNear;

namespace {

using Manager = SceneEditionManager;

/// An editor with a box of one metre in the origin, which is selected.
class SceneEditionManagerToolsTest : public Testing::EditionTest {
protected:
    SceneEditionManagerToolsTest() { m_edition.SelectObject(m_box, true); }

    Vector3 GetPosition() const { return m_box->GetTransform().ComputeGlobalTranslation(); }
    Vector3 GetAxis(int axis) const {
        const Transform& transform = m_box->GetTransform();
        return axis == 1   ? transform.GetXAxis(Space::kGlobal)
               : axis == 2 ? transform.GetYAxis(Space::kGlobal)
                           : transform.GetZAxis(Space::kGlobal);
    }
    /// Moves the mouse over a handle, near its end, and gives the place where it holds it.
    Vector3 PointAtHandle(const Vector3& axis) {
        m_edition.ComputeToolScale();
        const Vector3 place = GetPosition() + axis * (0.8f * m_edition.GetToolScale());
        m_edition.SetMouseRay(m_mouse.GetRayTo(place));
        m_edition.ComputeToolAxisOnMouseRay();
        return place;
    }

    Manager& m_edition = GetEdition();
    Testing::Mouse m_mouse{*m_scene};
    Testing::Boxes m_boxes{*m_scene};
    Object* const m_box = m_boxes.Add({}, {1, 1, 1}, GFXColor(0xFFFFFFFF));
};

TEST_F(SceneEditionManagerToolsTest, DraggedHandlesStayUnderTheMouse) {
    Testing::RandomGeometry random;
    int dragCount = 0;
    m_edition.SetToolMode(Manager::kTranslation);
    for (int i = 0; i < 200; ++i) {
        const Vector3 start = random.Vector(-20, 20);
        m_box->GetTransform().SetTranslation(start, Space::kGlobal);
        m_box->GetTransform().SetRotation(random.Rotation(), Space::kGlobal);
        m_edition.translationToolAxisMode = i % 2 ? Manager::kObjectAxes : Manager::kWorldAxes;
        const int number = 1 + i / 2 % 3;
        const Vector3 axis = i % 2 ? GetAxis(number) : Vector3(number == 1, number == 2, number == 3);
        m_mouse.LookAt(start, start + random.Direction() * random.Number(5, 50));
        // Nobody can drag what leads away from the eye, or lies behind another handle.
        const Vector3 held = PointAtHandle(axis);
        if (std::abs(m_mouse.GetDirection().Dot(axis)) > 0.9f || m_edition.GetToolSelectedAxis() != number)
            continue;
        ++dragCount;
        // The mouse goes to where the handle shall be, in as many steps as a short drag has frames.
        const float way = m_edition.GetToolScale() * 2;
        const Vector2 from = m_mouse.GetPlace(held), to = m_mouse.GetPlace(held + axis * way);
        for (int step = 1; step <= 10; ++step) {
            m_edition.SetMouseRay(m_mouse.GetRay(from + (to - from) * (float(step) / 10)));
            const Vector3 move =
                m_edition.ComputeTranslationVector(m_edition.GetPreviousMouseRay(), m_edition.GetMouseRay());
            m_box->GetTransform().Translate(move, Space::kGlobal);
        }
        EXPECT_TRUE(IsNear(GetPosition(), start + axis * way, way * 0.01f)) << i;
    }
    EXPECT_GT(dragCount, 150);
}

TEST_F(SceneEditionManagerToolsTest, MovesAlongAnAxisOnlyByWhatTheMouseGoesAlongIt) {
    m_edition.SetToolMode(Manager::kTranslation);
    PointAtHandle({1, 0, 0});
    const Ray3 from({0, 0, 10}, {0, 0, -90});
    const struct {
        Vector3 end;
        Vector3 move;
    } kCases[] = {
        {{2, 0, -90}, {0.2f, 0, 0}},
        {{-2, 0, -90}, {-0.2f, 0, 0}},
        {{0.01f, 2, -90}, {0.001f, 0, 0}},
        {{0, 2, -90}, {}},
    };
    for (const auto& [end, move] : kCases)
        EXPECT_TRUE(IsNear(m_edition.ComputeTranslationVector(from, {from.origin, end}), move, 1e-4f))
            << end.x;

    // Whoever looks along the axis can't send the object to the horizon.
    m_mouse.LookAt({}, {10, 0.3f, 0});
    PointAtHandle({1, 0, 0});
    ASSERT_EQ(m_edition.GetToolSelectedAxis(), Manager::kAxisX);
    for (float y = -1; y <= 1; y += 0.1f) {
        const Vector3 move =
            m_edition.ComputeTranslationVector(m_mouse.GetRay({0, 0}), m_mouse.GetRay({0, y}));
        EXPECT_LT(move.Length(), 10) << y;
    }
}

TEST_F(SceneEditionManagerToolsTest, TurnedObjectsShowTheMouseTheirNextSide) {
    Testing::RandomGeometry random;
    int turnCount = 0;
    m_edition.SetToolMode(Manager::kRotation);
    for (int i = 0; i < 100; ++i) {
        m_box->GetTransform().SetRotation(random.Rotation(), Space::kGlobal);
        m_mouse.LookAt({}, random.Direction() * 10);
        const int number = 1 + i % 3;
        const Vector3 axis = GetAxis(number);
        PointAtHandle(axis);
        if (std::abs(m_mouse.GetDirection().Dot(axis)) > 0.9f || m_edition.GetToolSelectedAxis() != number)
            continue;
        ++turnCount;

        // A mark on the side that faces the eye.
        Vector3 mark = m_mouse.GetEye() / 10;
        const Vector2 before = m_mouse.GetPlace(mark);
        m_box->GetTransform().GlobalToLocal(mark, true, true, true, true);
        const Vector2 drag = {random.Number(-0.1f, 0.1f), random.Number(-0.1f, 0.1f)};
        m_box->GetTransform().Rotate(
            m_edition.ComputeRotationQuaternion(m_mouse.GetRay({0, 0}), m_mouse.GetRay(drag), {}),
            Space::kLocal);
        m_box->GetTransform().LocalToGlobal(mark, true, true, true, true);
        EXPECT_GE((m_mouse.GetPlace(mark) - before).Dot(drag), -1e-4f) << i;
        EXPECT_TRUE(IsNear(GetAxis(number), axis, 1e-3f)) << i;
    }
    EXPECT_GT(turnCount, 75);
}

TEST_F(SceneEditionManagerToolsTest, ScalesByWhatTheMouseGoesAlongTheHandle) {
    m_edition.SetToolMode(Manager::kScale);
    const auto scale = [&](const Vector3& handle, const Vector3& to) {
        m_edition.SetMouseRay(m_mouse.GetRayTo(handle));
        m_edition.ComputeToolAxisOnMouseRay();
        return m_edition.ComputeScaleVector({{0, 0, 10}, {0, 0, -90}}, {{0, 0, 10}, to}, {0, 1, 0});
    };
    m_edition.ComputeToolScale();
    const float size = m_edition.GetToolScale();
    const Vector3 right = {size * 0.8f, 0, 0}, up = {0, size * 0.8f, 0};
    // 5 metres before the eye, a hundredth of the ray's way aside is 5 centimetres.
    EXPECT_TRUE(IsNear(scale(right, {1, 0, -90}), {1.05f, 1, 1}, 1e-3f));
    EXPECT_TRUE(IsNear(scale(right, {0, 50, -90}), {1, 1, 1}));
    EXPECT_TRUE(IsNear(scale(up, {0, -1, -90}), {1, 0.95f, 1}, 1e-3f));
    EXPECT_TRUE(IsNear(scale({}, {0, 1, -90}), {1.05f, 1.05f, 1.05f}, 1e-3f));
    // Nothing vanishes.
    EXPECT_TRUE(IsNear(scale(right, {-90, 0, -90}), {0.1f, 1, 1}));
    EXPECT_TRUE(IsNear(scale({}, {0, -90, -90}), {0.1f, 0.1f, 0.1f}));
}

TEST_F(SceneEditionManagerToolsTest, OffersTheHandlesThatAreShownAndAllowed) {
    const uint16_t all = ObjectEditionData::kEveryStep;
    const struct {
        Manager::ToolMode mode;
        Manager::ToolOption option;
        uint16_t constraints;
        int expected[4];  ///< of X, Y and Z, and in the middle
    } kCases[] = {
        {Manager::kNoTool, Manager::kPlainTool, all, {0, 0, 0, 0}},
        {Manager::kTranslation, Manager::kPlainTool, all, {1, 2, 3, 1}},
        {Manager::kTranslation, Manager::kPlainTool, all & ~ObjectEditionData::kTranslateY, {1, 0, 3, 1}},
        {Manager::kTranslation, Manager::kGravityTool, all, {1, 0, 3, 1}},
        {Manager::kRotation, Manager::kPlainTool, ObjectEditionData::kRotateY, {0, 2, 0, 0}},
        {Manager::kScale, Manager::kPlainTool, all, {1, 2, 3, 4}},
        {Manager::kScale, Manager::kPlainTool, all & ~ObjectEditionData::kScaleX, {0, 2, 3, 0}},
        {Manager::kScale, Manager::kPlainTool, all | ObjectEditionData::kScaleAllAxesAtOnce, {4, 4, 4, 4}},
    };
    m_mouse.LookAt({}, {5, 5, 5});
    for (const auto& [mode, option, constraints, expected] : kCases) {
        m_box->GetEditionData()->toolConstraints = constraints;
        m_edition.SetToolMode(mode);
        m_edition.SetToolOption(option);
        for (int i = 0; i < 4; ++i) {
            PointAtHandle({float(i == 0), float(i == 1), float(i == 2)});
            EXPECT_EQ(m_edition.GetToolSelectedAxis(), expected[i]) << mode << option << i;
        }
    }

    // The mouse has left the scene, or the object the selection.
    m_edition.SetMouseRay({});
    m_edition.ComputeToolAxisOnMouseRay();
    EXPECT_EQ(m_edition.GetToolSelectedAxis(), Manager::kNoAxis);
    m_edition.ClearObjectSelection(true);
    PointAtHandle({1, 0, 0});
    EXPECT_EQ(m_edition.GetToolSelectedAxis(), Manager::kNoAxis);
}

TEST_F(SceneEditionManagerToolsTest, HandlesLookEquallyLargeFromEverywhere) {
    m_edition.SetToolMode(Manager::kTranslation);
    // The mouse may be anywhere, or nowhere.
    m_edition.SetMouseRay({{3, 4, 5}, {6, 7, 8}});
    for (const float distance : {2.0f, 10.0f, 300.0f}) {
        for (const float fieldOfView : {0.2f, 0.5f}) {
            m_mouse.GetCamera()->GetCameraAttributes()->fieldOfView = fieldOfView;
            m_mouse.GetCamera()->GetCameraAttributes()->ComputeMatrices();
            m_mouse.LookAt({}, {0, 0, distance});
            m_edition.ComputeToolScale();
            EXPECT_NEAR(m_mouse.GetPlace({0, m_edition.GetToolScale(), 0}).y, 0.375f, 1e-3f) << distance;
        }
    }
    m_edition.SetToolMode(Manager::kNoTool);
    m_mouse.GetCamera()->GetCameraAttributes()->fieldOfView = std::atan(0.5f);
    m_mouse.LookAt({}, {0, 0, 7});
    m_edition.ComputeToolScale();
    EXPECT_FLOAT_EQ(m_edition.GetToolScale(), 1.5f);
}

TEST_F(SceneEditionManagerToolsTest, GravityPutsObjectsOnWhatLiesBelow) {
    Testing::AddLandscape(*m_scene, {.columns = 2, .rows = 2}, [](float, float) { return -5; });
    m_boxes.Add({4, -4, 0}, {2, 2, 2}, GFXColor(0xFFFFFFFF));
    m_edition.SetToolMode(Manager::kTranslation);
    m_edition.SetToolOption(Manager::kGravityTool);
    m_mouse.LookAt({}, {0, 10, 10});
    const auto drop = [&](float x) {
        PointAtHandle({1, 0, 0});
        EXPECT_EQ(m_edition.GetToolSelectedAxis(), Manager::kAxisX);
        const Vector2 to = m_mouse.GetPlace(GetPosition() + Vector3(x, 0, 0));
        const Vector3 move =
            m_edition.ComputeGravityVector(m_mouse.GetRayTo(GetPosition()), m_mouse.GetRay(to));
        EXPECT_NEAR(move.x, x, 1e-3f);
        EXPECT_NEAR(move.z, 0, 1e-4f);
        m_box->GetTransform().Translate(move, Space::kGlobal);
        return GetPosition().y;
    };
    EXPECT_NEAR(drop(0), -4.5f, 1e-3f);
    // On the other box, and down from it again. There was no frame in between.
    EXPECT_NEAR(drop(4), -2.5f, 1e-3f);
    EXPECT_NEAR(drop(-4), -4.5f, 1e-3f);

    // An edge is the lowest now. The object's light reaches further, but doesn't stand on the ground.
    Quaternion rotation;
    rotation.SetAxisAngle({1, 0, 0}, Math::kPi / 4);
    m_box->GetTransform().SetRotation(rotation, Space::kGlobal);
    m_box->CreateAttributes(Object::kTypeLight);
    m_box->GetLightAttributes()->type = ObjectLightAttributes::kPoint;
    m_box->GetLightAttributes()->range = 3;
    EXPECT_NEAR(drop(0), std::sqrt(0.5f) - 5, 1e-3f);

    // Beside the land there is nothing to fall onto.
    m_box->GetTransform().SetTranslation({100, 50, 0}, Space::kGlobal);
    m_mouse.LookAt(GetPosition(), GetPosition() + Vector3(0, 10, 10));
    EXPECT_NEAR(drop(0), 50, 1e-3f);
}

TEST_F(SceneEditionManagerToolsTest, WithoutAWayOfTheMouseNothingChanges) {
    const Ray3 nowhere, ray({0, 0, 10}, {1, 2, -90}), endless({0, 0, 10}, {0, 0, -INFINITY});
    for (const auto& [from, to] :
         {std::pair(nowhere, nowhere), std::pair(nowhere, ray), std::pair(ray, nowhere), std::pair(ray, ray),
          std::pair(endless, ray), std::pair(ray, endless)}) {
        for (const auto mode : {Manager::kTranslation, Manager::kRotation, Manager::kScale}) {
            m_edition.SetToolMode(mode);
            PointAtHandle({1, 0, 0});
            ASSERT_EQ(m_edition.GetToolSelectedAxis(), Manager::kAxisX);
            EXPECT_TRUE(IsNear(m_edition.ComputeTranslationVector(from, to), Vector3()));
            EXPECT_TRUE(IsNear(m_edition.ComputeRotationQuaternion(from, to, {}), Quaternion()));
            EXPECT_TRUE(IsNear(m_edition.ComputeScaleVector(from, to, {}), Vector3(1, 1, 1)));
            EXPECT_TRUE(IsNear(m_edition.ComputeGravityVector(from, to), Vector3()));
        }
    }
}

TEST_F(SceneEditionManagerToolsTest, BoundsHoldAllThatIsSelected) {
    Box box;
    Sphere sphere;
    EXPECT_TRUE(m_edition.ComputeSelectionBoundingBox(box));
    EXPECT_TRUE(IsNear(box.min, {-0.5f, -0.5f, -0.5f}));
    m_edition.SelectObject(m_boxes.Add({20000, 0, 0}, {1, 1, 1}, GFXColor(0xFFFFFFFF)), true);
    EXPECT_TRUE(m_edition.ComputeSelectionBoundingBox(box));
    EXPECT_TRUE(IsNear(box.min, {-0.5f, -0.5f, -0.5f}));
    EXPECT_TRUE(IsNear(box.max, {20000.5f, 0.5f, 0.5f}));
    EXPECT_TRUE(m_edition.ComputeSelectionBoundingSphere(sphere));
    EXPECT_TRUE(IsNear(sphere.center, {10000, 0, 0}, 0.01f));
    EXPECT_GE(sphere.radius, 10000.5f);

    // Points of roads, which have no size.
    m_edition.ClearObjectSelection(true);
    EXPECT_FALSE(m_edition.ComputeSelectionBoundingBox(box));
    EXPECT_FALSE(m_edition.ComputeSelectionBoundingSphere(sphere));
    Terrain& terrain = Testing::AddLandscape(*m_scene, {}, [](float, float) { return 0; });
    Curve3& road = terrain.GetRoadLayers()[terrain.GetRoadLayers().AddEmpty()].AddCurve();
    for (const float z : {1.0f, 2.0f, 6.0f}) road.AddPoint({3, 0, z});
    m_edition.terrainRoadPoints.Set(Manager::EncodeTerrainRoadPoint(0, 0, 1), true);
    EXPECT_FALSE(m_edition.ComputeSelectionBoundingBox(box));
    EXPECT_TRUE(m_edition.ComputeSelectionBoundingSphere(sphere));
    m_edition.terrainRoadPoints.Set(Manager::EncodeTerrainRoadPoint(0, 0, 2), true);
    EXPECT_TRUE(m_edition.ComputeSelectionBoundingBox(box));
    EXPECT_TRUE(IsNear(box.max, {3, 0, 6}));
    EXPECT_TRUE(m_edition.ComputeSelectionBoundingSphere(sphere));
    EXPECT_TRUE(IsNear(sphere.center, {3, 0, 4}));
    EXPECT_FLOAT_EQ(sphere.radius, 2);

    // The last one can be moved.
    m_edition.SetToolMode(Manager::kTranslation);
    m_mouse.LookAt({3, 0, 6}, {3, 8, 10});
    m_edition.ComputeToolScale();
    m_edition.SetMouseRay(m_mouse.GetRayTo({3, 0, 6 + m_edition.GetToolScale() / 2}));
    m_edition.ComputeToolAxisOnMouseRay();
    EXPECT_EQ(m_edition.GetToolSelectedAxis(), Manager::kAxisZ);
}

}  // namespace
}  // namespace Corvane::EngineCore
