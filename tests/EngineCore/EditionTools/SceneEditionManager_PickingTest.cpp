#include "EngineCore/HighLevel/Object/ObjectGroupAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectLightAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectProjectorAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectSensorAttributes.h"
#include "tests/Support/EditionTest.h"
#include "tests/Support/Geometry.h"
#include "tests/Support/House.h"
#include "tests/Support/Landscape.h"
#include "tests/Support/Mouse.h"

namespace Corvane::EngineCore {

using Testing::IsNear;

namespace {

using Manager = SceneEditionManager;

class SceneEditionManagerPickingTest : public Testing::EditionTest {
protected:
    SceneEditionManagerPickingTest() { m_edition.SetDisplayFilter(0xFFFFFFFF); }

    Object* AddVisible(uint32_t types, const Vector3& place) {
        Object* object = Add(types, place);
        object->SetStatus(Object::kStatusVisible, true);
        return object;
    }
    Object* AddBox(const Vector3& place) { return m_boxes.Add(place, {1, 1, 1}, GFXColor(0xFFFFFFFF)); }
    const Manager::Picked& PickAt(const Vector3& point) {
        m_edition.SetMouseRay(m_mouse.GetRayTo(point));
        m_edition.ComputePickedObject();
        return m_edition.picked;
    }

    Manager& m_edition = GetEdition();
    Testing::Mouse m_mouse{*m_scene};
    Testing::Boxes m_boxes{*m_scene};
};

TEST_F(SceneEditionManagerPickingTest, EachFilterPicksItsKind) {
    Object* light = AddVisible(Object::kTypeLight, {});
    light->GetLightAttributes()->type = ObjectLightAttributes::kPoint;
    Object* sun = AddVisible(Object::kTypeLight, {});
    sun->GetLightAttributes()->type = ObjectLightAttributes::kDirectional;
    Object* sensor = AddVisible(Object::kTypeSensor, {});
    sensor->GetSensorAttributes()->CreateSensor();
    Object* projector = AddVisible(Object::kTypeProjector, {});
    Object* box = AddBox({});
    // What the mouse points at, from the object's place. The last filters are those of no kind.
    const struct {
        Object* object;
        Vector3 handle;
        std::vector<int> filters;
    } kCases[] = {
        {AddVisible(Object::kTypeCamera, {}), {0, 0.4f, 0}, {0, 1}},
        {AddVisible(Object::kTypeGroup, {}), {0.05f, 0, 0}, {0, 2}},
        {light, {0.1f, 0.1f, 0}, {0, 3}},
        {sun, {0, 0.1f, -0.9f}, {0, 3}},
        {AddVisible(Object::kTypeSfx, {}), {}, {0, 4}},
        {box, {0.4f, 0.4f, 0}, {0, 5, 10, 12, 13, 14}},
        {sensor, {0, 0.9f, 0}, {0, 6}},
        {AddVisible(Object::kTypeOccluder, {}), {}, {}},
        {projector, {}, {0, 15, 99}},
        {AddVisible(Object::kTypeDummy, {}), {}, {0}},
    };
    float x = 0;
    for (const auto& [object, handle, filters] : kCases) {
        x += 10;
        object->GetTransform().SetTranslation({x, 0, 0}, Space::kGlobal);
        object->Update(true);
        m_mouse.LookAt({x, 0, 0}, {x + 5, 3, 10});
        Vector3 target = Vector3(x, 0, 0) + handle;
        if (object == projector) {
            // In the middle of an edge.
            const Plane* planes = projector->GetProjectorAttributes()->GetFrustum().planes;
            Vector3 a, b;
            planes[Frustum::kFar].ComputeIntersectionPoint(planes[Frustum::kTop], planes[Frustum::kLeft], a);
            planes[Frustum::kFar].ComputeIntersectionPoint(planes[Frustum::kTop], planes[Frustum::kRight], b);
            target = (a + b) / 2;
        }
        for (const int filter : {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 99}) {
            m_edition.SetSelectionFilter(Manager::SelectionFilter(filter));
            const bool isPicked = std::count(filters.begin(), filters.end(), filter) > 0;
            EXPECT_EQ(PickAt(target).object == object, isPicked) << x << " " << filter;
        }
    }
}

TEST_F(SceneEditionManagerPickingTest, PicksTheNearestThatCanBePicked) {
    Object* far = AddBox({0, 0, -5});
    Object* near = AddBox({});
    EXPECT_EQ(PickAt({}).object, near);
    EXPECT_TRUE(IsNear(PickAt({0.2f, 0.1f, 0.5f}).point, {0.2f, 0.1f, 0.5f}, 1e-3f));

    near->SetStatus(Object::kStatusVisible, false);
    EXPECT_EQ(PickAt({}).object, far);
    near->SetStatus(Object::kStatusVisible, true);
    uint16_t layer;
    m_edition.AddLayer(layer);
    m_edition.SetObjectLayer(near, layer);
    m_edition.SetLayerFreeze(layer, true);
    EXPECT_EQ(PickAt({}).object, far);
    m_edition.SetLayerFreeze(layer, false);
    EXPECT_EQ(PickAt({}).object, near);

    // The eye is in the camera.
    m_mouse.LookAt({0, 0, -5}, {0, 0, 0.2f});
    EXPECT_EQ(PickAt({0, 0, -5}).object, far);
}

TEST_F(SceneEditionManagerPickingTest, HandlesArePickedWhereTheyAre) {
    // That of a group may lie beside its members.
    Object* group = AddVisible(Object::kTypeGroup, {});
    group->GetGroupAttributes()->AddSubObject(AddBox({30, 0, 0}), true);
    group->Update(true);
    EXPECT_EQ(PickAt({}).object, group);

    // Sensors turn with their object, and move with its group.
    Object* member = AddVisible(Object::kTypeSensor, {-3, 0, 0});
    ObjectSensorAttributes& sensors = *member->GetSensorAttributes();
    sensors.CreateSensor();
    sensors.SetSensorShapeTypeAt(0, kSensorShapeBox);
    sensors.SetSensorLocalBoxAt(0, {{0, 0, 0}, {2, 0.1f, 0.1f}});
    Quaternion rotation;
    rotation.SetAxisAngle({0, 0, 1}, -Math::kPi / 2);
    member->GetTransform().SetRotation(rotation, Space::kParent);
    Vector3 end = {1.9f, 0.05f, 0.05f};
    member->GetTransform().LocalToGlobal(end, true, true, true, true);
    EXPECT_EQ(PickAt(end).object, member);
    EXPECT_NE(PickAt({-1.1f, 0.05f, 0.05f}).object, member);
    sensors.SetSensorShapeTypeAt(0, kSensorShapeCylinder);
    group->GetGroupAttributes()->AddSubObject(member, true);
    group->GetTransform().SetTranslation({0, 4, 0}, Space::kGlobal);
    group->Update(true);
    EXPECT_EQ(PickAt({-3.5f, 4, 0}).object, member);
}

TEST_F(SceneEditionManagerPickingTest, TellsTheFaceAndItsMaterial) {
    Object* box = AddBox({});
    const Manager::Picked& picked = PickAt({0.2f, 0.1f, 0.5f});
    ASSERT_EQ(picked.meshSubset, 0u);
    EXPECT_EQ(picked.material, box->GetShapeAttributes()->GetMeshInstance()->GetMaterial(0));
    Array<uint32_t> corners;
    const GFXMeshSubset& subset = *box->GetShapeAttributes()->GetMeshInstance()->GetMesh()->GetSubset(0);
    subset.GetTriangles(corners);
    ASSERT_LT(picked.meshFace, corners.GetCount() / 3);
    for (uint32_t i = 0; i < 3; ++i) {
        const uint32_t vertex = corners[3 * picked.meshFace + i];
        EXPECT_EQ(subset.GetVB()->Get<Vector3>(GFXVertexBuffer::kPosition, vertex).z, 0.5f);
    }

    PickAt({5, 5, 0});
    EXPECT_EQ(picked.object, nullptr);
    EXPECT_EQ(picked.material, nullptr);
    EXPECT_EQ(picked.meshSubset, Manager::kNone);
}

TEST_F(SceneEditionManagerPickingTest, BehindTheObjectsLiesTheGround) {
    m_mouse.LookAt({}, {0, 10, 10});
    const Vector3 direction = m_mouse.GetRayTo({30, 0, 5}).GetDirection();
    EXPECT_TRUE(IsNear(PickAt({3, 0, 5}).point, {3, 0, 5}, 1e-3f));
    // Beside the grid, and in the sky.
    EXPECT_TRUE(IsNear(PickAt({30, 0, 5}).point, m_mouse.GetEye() + direction * 20, 1e-3f));
    m_edition.grid.cellSize = 2;
    EXPECT_TRUE(IsNear(PickAt({30, 0, 5}).point, {30, 0, 5}, 1e-2f));
    m_mouse.LookAt({0, 20, 0}, {0, 10, 10});
    EXPECT_TRUE(IsNear(PickAt({0, 20, 0}).point, {0, 10 + std::sqrt(200.f), 10 - std::sqrt(200.f)}, 1e-3f));

    // Land hides what is below it, and the other way round.
    Testing::AddLandscape(*m_scene, {.columns = 3, .rows = 1}, [](float, float) { return 1; });
    m_mouse.LookAt({}, {0, 10, 10});
    Object* low = AddBox({10, 0, 0});
    const Manager::Picked& picked = PickAt({10, 1, 0});
    EXPECT_EQ(picked.object, nullptr);
    EXPECT_EQ(picked.terrainChunk, 2u);
    EXPECT_TRUE(IsNear(picked.point, {10, 1, 0}, 1e-2f));
    low->GetTransform().SetTranslation({10, 2, 0}, Space::kGlobal);
    low->Update(true);
    PickAt({10, 2, 0});
    EXPECT_EQ(picked.object, low);
    EXPECT_EQ(picked.terrainChunk, Manager::kNone);

    // Without a ray or a camera there is nothing.
    m_edition.SetMouseRay({});
    m_edition.ComputePickedObject();
    EXPECT_EQ(picked.object, nullptr);
    EXPECT_TRUE(IsNear(picked.point, Vector3()));
    m_scene->SetActiveCamera(nullptr);
    EXPECT_EQ(PickAt({10, 2, 0}).object, nullptr);
}

}  // namespace
}  // namespace Corvane::EngineCore
