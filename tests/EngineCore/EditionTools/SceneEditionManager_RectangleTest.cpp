#include <gmock/gmock.h>

#include "EngineCore/HighLevel/Object/ObjectGroupAttributes.h"
#include "tests/Support/EditionTest.h"
#include "tests/Support/House.h"
#include "tests/Support/Landscape.h"
#include "tests/Support/Mouse.h"
#include "tests/Support/Navigation.h"

namespace Corvane::EngineCore {

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

using Manager = SceneEditionManager;

class SceneEditionManagerRectangleTest : public Testing::EditionTest {
protected:
    SceneEditionManagerRectangleTest() {
        m_edition.SetDisplayFilter(0xFFFFFFFF);
        m_edition.selectionMode = Manager::kSelectInRectangle;
    }

    Object* AddBox(const Vector3& place, const Vector3& size = {1, 1, 1}) {
        return m_boxes.Add(place, size, GFXColor(0xFFFFFFFF));
    }
    /// The rectangle between two points, as they are seen.
    void Span(const Vector3& from, const Vector3& to) {
        m_edition.rectangle = {m_mouse.GetPlace(from), m_mouse.GetPlace(to)};
    }
    std::vector<uint32_t> GetSelectedIDs() const {
        std::vector<uint32_t> ids;
        for (Object* object = m_edition.GetFirstSelectedObject(Object::kTypeAny, false); object;
             object = m_edition.GetNextSelectedObject(object, Object::kTypeAny, false)) {
            ids.push_back(object->GetID());
        }
        return ids;
    }
    static std::vector<uint32_t> GetAll(const Manager::Selection& selection) {
        return {selection.GetAll().begin(), selection.GetAll().end()};
    }

    Manager& m_edition = GetEdition();
    Testing::Mouse m_mouse{*m_scene};
    Testing::Boxes m_boxes{*m_scene};
};

TEST_F(SceneEditionManagerRectangleTest, SelectsObjectsByTheirMiddleOrTheirPlace) {
    Object* inside = AddBox({});
    // A mesh can lie beside its object's place.
    Object* beside = AddBox({5, 0, 0});
    const Ref<GFXMesh> mesh = GFXMesh::Create();
    GFXMeshGenerator::GenerateBox(mesh->CreateSubset(), {1, 1, 1}, {-5, 0, 0});
    mesh->ComputeBoundingVolumes();
    beside->GetShapeAttributes()->GetMeshInstance()->SetMesh(mesh);
    beside->Update(true);
    AddBox({2, 0, 0}, {3, 3, 3});
    AddBox({0, 0, 20});
    AddBox({0, 0, -2000});
    AddBox({})->SetStatus(Object::kStatusVisible, false);
    Object* light = Add(Object::kTypeLight);
    light->SetStatus(Object::kStatusVisible, true);

    // Whichever way the mouse went.
    Span({1, -1, 0}, {-1, 1, 0});
    m_edition.SetSelectionFilter(Manager::kSelectShapes);
    m_edition.SelectObjectInRectangle(true);
    EXPECT_THAT(GetSelectedIDs(), ElementsAre(inside->GetID(), beside->GetID()));
    m_edition.SetSelectionFilter(Manager::kSelectLights);
    EXPECT_THAT(GetSelectedIDs(), IsEmpty());
    m_edition.ToggleInRectangleSelection();
    EXPECT_THAT(GetSelectedIDs(), ElementsAre(light->GetID()));
    m_edition.SelectObjectInRectangle(false);
    EXPECT_THAT(GetSelectedIDs(), IsEmpty());
    for (const int filter : {8, 9, 11, 14, 15, 40}) {
        m_edition.SetSelectionFilter(Manager::SelectionFilter(filter));
        m_edition.SelectObjectInRectangle(true);
        EXPECT_THAT(GetSelectedIDs(), IsEmpty()) << filter;
    }
}

TEST_F(SceneEditionManagerRectangleTest, TurnsAGroupOnceForAllOfItsMembers) {
    Object* group = Add(Object::kTypeGroup);
    group->SetStatus(Object::kStatusVisible, true);
    Object* members[] = {AddBox({-1, 0, 0}), AddBox({1, 0, 0})};
    for (Object* member : members) group->GetGroupAttributes()->AddSubObject(member, true);
    group->Update(true);
    Object* single = AddBox({0, 1, 0});
    Span({-3, -3, 0}, {3, 3, 0});
    for (const auto mode : {Manager::kSelectOne, Manager::kSelectInRectangle}) {
        m_edition.selectionMode = mode;
        for (const size_t count : {4, 0}) {
            m_edition.ToggleInRectangleSelection();
            EXPECT_EQ(GetSelectedIDs().size(), count) << mode;
        }
        for (int i = 0; i < 2; ++i) {
            m_edition.SelectObjectInRectangle(true);
            EXPECT_EQ(GetSelectedIDs().size(), 4u) << mode;
        }
        m_edition.SelectObjectInRectangle(false);
        EXPECT_THAT(GetSelectedIDs(), IsEmpty()) << mode;
    }
    m_edition.groupMode = Manager::kSingleObjects;
    Span({-3, -0.5f, 0}, {-0.5f, 3, 0});
    m_edition.ToggleInRectangleSelection();
    EXPECT_THAT(GetSelectedIDs(), ElementsAre(members[0]->GetID()));
    Span({-3, -3, 0}, {3, 3, 0});
    m_edition.ToggleInRectangleSelection();
    EXPECT_THAT(GetSelectedIDs(), ElementsAre(group->GetID(), members[1]->GetID(), single->GetID()));
}

TEST_F(SceneEditionManagerRectangleTest, SelectsPartsOfTheLand) {
    Terrain& terrain =
        Testing::AddLandscape(*m_scene, {.columns = 3, .rows = 1}, [](float, float) { return 0; });
    for (const float x : {-20.0f, 5.0f}) {
        Curve3& road = terrain.GetRoadLayers()[terrain.GetRoadLayers().AddEmpty()].AddCurve();
        for (int i = 0; i < 300; ++i) road.AddPoint({x, 0, float(i % 3)});
    }
    Testing::LoadMap(*m_scene->GetNavigationManager(), {"...", "..."});
    m_mouse.LookAt({}, {0, 40, 0.01f});

    Span({-8.5f, 0, -8}, {7.5f, 0, 1.5f});
    const auto toggle = [&](Manager::SelectionFilter filter) {
        m_edition.SetSelectionFilter(filter);
        m_edition.ToggleInRectangleSelection();
    };
    toggle(Manager::kSelectTerrainChunks);
    EXPECT_THAT(GetAll(m_edition.terrainChunks), ElementsAre(1));
    toggle(Manager::kSelectTerrainRoadPoints);
    // Only so many points of a road have a code.
    EXPECT_EQ(m_edition.terrainRoadPoints.GetCount(), 171u);
    EXPECT_EQ(m_edition.terrainRoadPoints.GetAt(2), Manager::EncodeTerrainRoadPoint(1, 0, 3));
    toggle(Manager::kSelectNavigationNodes);
    EXPECT_EQ(m_edition.GetSelectedNavigationNodes().GetCount(), 6u);

    // Once more selects none twice, and a smaller one leaves the others.
    m_edition.SelectObjectInRectangle(true);
    EXPECT_EQ(m_edition.GetSelectedNavigationNodes().GetCount(), 6u);
    Span({0.5f, 0, -1}, {5, 0, 5});
    m_edition.ToggleInRectangleSelection();
    EXPECT_EQ(m_edition.GetSelectedNavigationNodes().GetCount(), 2u);
    m_edition.SelectObjectInRectangle(false);
    EXPECT_EQ(m_edition.GetSelectedNavigationNodes().GetCount(), 2u);
}

}  // namespace
}  // namespace Corvane::EngineCore
