#include "EngineCore/EditionTools/SceneEditionManager.h"

#include <gmock/gmock.h>

#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/LowLevel/Graphics/GFXMeshGenerator.h"
#include "tests/Support/EditionTest.h"
#include "tests/Support/Navigation.h"

namespace Corvane::EngineCore {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Manager = SceneEditionManager;

class SceneEditionManagerTest : public Testing::EditionTest {
protected:
    Object* AddTo(Object* group, uint32_t types = 0) {
        Object* object = Add(types);
        group->GetGroupAttributes()->AddSubObject(object, false);
        return object;
    }
    std::vector<uint32_t> GetSelection() const {
        std::vector<uint32_t> ids;
        for (Object* object = m_edition.GetFirstSelectedObject(Object::kTypeAny, false); object;
             object = m_edition.GetNextSelectedObject(object, Object::kTypeAny, false)) {
            ids.push_back(object->GetID());
        }
        EXPECT_EQ(ids.size(), m_edition.GetSelectedObjectCount());
        return ids;
    }
    std::vector<uint32_t> GetObjectsOfLayer(uint32_t layer) const {
        return GetIDs(m_edition.GetLayer(layer)->objects);
    }
    /// The axes that the tool in use may move.
    std::string GetAxes() const {
        std::string axes;
        for (const uint8_t axis : {1, 2, 3}) {
            if (m_edition.IsAxisEnabled(axis)) axes += char('W' + axis);
        }
        return axes;
    }
    static void MakeBox(Object* object) {
        const Ref<GFXMesh> mesh = GFXMesh::Create();
        GFXMeshGenerator::GenerateBox(mesh->CreateSubset(), {1, 1, 1}, {});
        auto instance = std::make_unique<GFXMeshInstance>();
        instance->SetMesh(mesh);
        object->GetShapeAttributes()->SetMeshInstance(std::move(instance));
    }

    SceneEditionManager& m_edition = GetEdition();
};

}  // namespace

TEST_F(SceneEditionManagerTest, KeepsIndicesInTheirOrder) {
    Manager::Selection selection;
    EXPECT_EQ(selection.GetLast(), Manager::kNone);
    for (const uint32_t index : {5, 3, 5, 9}) selection.Set(index, true);
    selection.Set(5, false);
    selection.Set(7, false);
    EXPECT_EQ(selection.GetCount(), 2u);
    selection.Toggle(5);
    selection.Toggle(9);
    EXPECT_THAT(std::vector(selection.GetAll().begin(), selection.GetAll().end()), ElementsAre(3, 5));
    EXPECT_EQ(selection.GetLast(), 5u);
    EXPECT_EQ(selection.GetAt(2), Manager::kNone);
}

TEST_F(SceneEditionManagerTest, SelectsObjects) {
    Object *camera = Add(Object::kTypeCamera), *light = Add(Object::kTypeLight), *dummy = Add();
    EXPECT_TRUE(m_edition.AreAllSelectedObjectsOfClass(Object::kTypeShape));
    for (Object* object : {dummy, camera, light, camera}) m_edition.SelectObject(object, true);
    EXPECT_THAT(GetSelection(), ElementsAre(3, 1, 2));
    EXPECT_EQ(m_edition.SearchSelectedObjectCount(Object::kTypeDummy), 1u);
    EXPECT_FALSE(m_edition.AreAllSelectedObjectsOfClass(Object::kTypeLight));
    EXPECT_EQ(m_edition.GetFirstSelectedObject(Object::kTypeLight, false), light);
    EXPECT_EQ(m_edition.GetLastSelectedObject(Object::kTypeDummy, false), dummy);
    EXPECT_FALSE(m_edition.GetLastSelectedObject(Object::kTypeShape, false));
    EXPECT_FALSE(m_edition.GetNextSelectedObject(light, Object::kTypeAny, false));

    m_edition.ToggleObjectSelection(camera);
    m_edition.SelectObject(camera, false);
    m_edition.SelectObject(nullptr, true);
    EXPECT_THAT(GetSelection(), ElementsAre(3, 2));
    EXPECT_FALSE(m_edition.GetNextSelectedObject(camera, Object::kTypeAny, false));
    m_edition.ClearObjectSelection(false);
    EXPECT_THAT(GetSelection(), IsEmpty());
    EXPECT_FALSE(m_edition.IsObjectSelected(light));

    // An object outside of the scene couldn't tell when it goes.
    m_edition.SelectObject(Make(0, 9), true);
    EXPECT_THAT(GetSelection(), IsEmpty());
}

TEST_F(SceneEditionManagerTest, SelectsWholeGroups) {
    Object *group = Add(Object::kTypeGroup), *inner = AddTo(group, Object::kTypeGroup);
    Object *member = AddTo(inner), *other = Add();
    // A member stands for the topmost group, and that is toggled.
    m_edition.SelectObject(member, true);
    EXPECT_THAT(GetSelection(), ElementsAre(2, 3, 1));
    EXPECT_TRUE(m_edition.IsSelectionMatchingPattern(Manager::kGroupSelected));
    EXPECT_EQ(m_edition.GetFirstSelectedObject(Object::kTypeAny, true), group);
    EXPECT_EQ(member->GetEditionData()->flags, 3u);
    EXPECT_EQ(group->GetEditionData()->flags, 1u);
    m_edition.SelectObject(other, true);
    EXPECT_FALSE(m_edition.IsSelectionMatchingPattern(Manager::kGroupSelected));
    m_edition.ToggleObjectSelection(inner);
    EXPECT_THAT(GetSelection(), ElementsAre(4));
    EXPECT_EQ(member->GetEditionData()->flags, 0u);

    m_edition.selectionMode = Manager::kSelectInRectangle;
    m_edition.SelectObject(member, true);
    EXPECT_THAT(GetSelection(), ElementsAre(4));
    m_edition.groupMode = Manager::kSingleObjects;
    m_edition.SelectObject(inner, true);
    EXPECT_THAT(GetSelection(), ElementsAre(4, 2));
}

TEST_F(SceneEditionManagerTest, KnowsPatternsOfSelections) {
    Object *group = Add(Object::kTypeGroup), *member = AddTo(group), *other = Add();
    m_edition.groupMode = Manager::kSingleObjects;
    m_edition.SetMainObject(other);
    const struct {
        std::vector<Object*> selected;
        std::vector<int> patterns;
    } cases[] = {{{}, {0}},
                 {{member}, {1}},
                 {{group}, {1, 2, 5}},
                 {{member, group}, {2, 3, 5}},
                 {{other}, {1, 4}},
                 {{group, other}, {3, 4, 5}}};
    for (const auto& [selected, patterns] : cases) {
        m_edition.ClearObjectSelection(true);
        for (Object* object : selected) m_edition.SelectObject(object, true);
        std::vector<int> matching;
        for (int pattern = 0; pattern < 7; ++pattern) {
            if (m_edition.IsSelectionMatchingPattern(Manager::SelectionPattern(pattern)))
                matching.push_back(pattern);
        }
        EXPECT_EQ(matching, patterns);
    }
}

TEST_F(SceneEditionManagerTest, ForgetsObjectsThatGo) {
    Object *group = Add(Object::kTypeGroup), *shape = AddTo(group, Object::kTypeShape);
    m_edition.SetMainObject(shape);
    m_edition.picked.object = shape;
    m_edition.SelectObject(group, true);
    m_edition.SetSelectionFilter(Manager::kSelectFaces);
    EXPECT_EQ(m_edition.GetPreviewObject(), shape);
    m_scene->RemoveObject(group, true);
    EXPECT_THAT(GetSelection(), IsEmpty());
    EXPECT_THAT(GetObjectsOfLayer(0), IsEmpty());
    EXPECT_FALSE(m_edition.GetMainObject() || m_edition.picked.object || m_edition.GetPreviewObject());

    // The next ones may lie where the old ones did.
    for (int i = 0; i < 3; ++i) EXPECT_FALSE(m_edition.IsObjectSelected(Add()));
    m_edition.SelectObject(Add(), true);
    m_scene->RemoveAllObjects();
    EXPECT_THAT(GetSelection(), IsEmpty());
    EXPECT_THAT(GetObjectsOfLayer(0), IsEmpty());
}

TEST_F(SceneEditionManagerTest, ToolsDoWhatAllSelectedObjectsAllow) {
    Object *group = Add(Object::kTypeGroup), *member = AddTo(group), *other = Add();
    member->GetEditionData()->toolConstraints = ObjectEditionData::kTranslateX | ObjectEditionData::kRotateY;
    EXPECT_EQ(GetAxes(), "");
    m_edition.SetToolMode(Manager::kTranslation);
    EXPECT_EQ(GetAxes(), "XYZ");
    // A whole group moves as one.
    m_edition.SelectObject(group, true);
    EXPECT_EQ(GetAxes(), "XYZ");
    m_edition.SelectObject(other, true);
    EXPECT_EQ(GetAxes(), "X");
    m_edition.SetToolMode(Manager::kRotation);
    EXPECT_EQ(GetAxes(), "Y");
    m_edition.SetToolMode(Manager::kScale);
    EXPECT_EQ(GetAxes(), "");
    m_edition.SetMainObject(other);
    EXPECT_EQ(GetAxes(), "XYZ");
    m_edition.isToolDisabled = true;
    EXPECT_EQ(GetAxes(), "");
    m_edition.isToolDisabled = false;
    // The mouse holds none.
    m_edition.StartToolUsage();
    EXPECT_EQ(GetAxes(), "");
}

TEST_F(SceneEditionManagerTest, CopiesWhatIsSelected) {
    Object* group = Add(Object::kTypeGroup, {1, 0, 0});
    Object* member = AddTo(group);
    member->GetTransform().SetTranslation({0, 2, 0}, Space::kParent);
    m_edition.SelectObject(group, true);
    m_edition.BackupObjectSelection();
    ASSERT_EQ(m_edition.GetCopyBuffer().GetCount(), 1u);
    EXPECT_EQ(m_edition.GetCopyBuffer()[0]->GetGroupAttributes()->GetSubObjects().GetCount(), 1u);

    m_edition.groupMode = Manager::kSingleObjects;
    m_edition.SelectObject(group, false);
    m_edition.BackupObjectSelection();
    ASSERT_EQ(m_edition.GetCopyBuffer().GetCount(), 1u);
    Object* copy = m_edition.GetCopyBuffer()[0];
    EXPECT_EQ(copy->GetTransform().GetTranslation(Space::kParent), Vector3(1, 2, 0));
    ASSERT_TRUE(m_scene->AddObject(copy, true));
    EXPECT_FALSE(m_edition.IsObjectSelected(copy));
    EXPECT_THAT(GetObjectsOfLayer(0), ElementsAre(1, 2, 3));
}

TEST_F(SceneEditionManagerTest, BringsBackDeletedObjects) {
    Object *first = Add(), *group = Add(Object::kTypeGroup, {1, 0, 0});
    Object *a = AddTo(group), *b = AddTo(group, Object::kTypeGroup), *c = AddTo(group), *below = AddTo(b);
    uint16_t layer;
    m_edition.AddLayer(layer);
    for (Object* object : {c, b, first, below, a}) m_edition.SetObjectLayer(object, layer);
    m_scene->AddObjectTag("here", below->GetID());
    m_scene->AddObjectTag("there", a->GetID());
    b->GetTransform().SetTranslation({0, 2, 0}, Space::kParent);
    EXPECT_FALSE(m_edition.SetObjectAsToBeDeleted(nullptr));

    const auto describe = [&] {
        std::string text = testing::PrintToString(GetIDs(m_scene->GetObjectList(Object::kTypeAny)));
        for (uint32_t i = 0; i < m_edition.GetLayerCount(); ++i)
            text += " " + testing::PrintToString(GetObjectsOfLayer(i));
        for (const Object* owner : {group, b}) {
            if (!owner->GetGroupAttributes()) continue;
            text += " " + testing::PrintToString(GetIDs(owner->GetGroupAttributes()->GetSubObjects()));
        }
        for (const Object* object : {a, below})
            text += std::string(" ") + m_scene->GetTagOfObject(object).GetText();
        return text;
    };
    std::vector<std::string> states;
    for (Object* object : {b, a, c, group}) {
        states.push_back(describe());
        EXPECT_TRUE(m_edition.SetObjectAsToBeDeleted(object));
        EXPECT_FALSE(object->GetScene() || object->GetParent());
        EXPECT_FALSE(m_edition.SetObjectAsToBeDeleted(object));
    }
    EXPECT_THAT(GetIDs(m_scene->GetObjectList(Object::kTypeAny)), ElementsAre(first->GetID()));
    for (Object* object : {group, c, a, b}) {
        EXPECT_EQ(m_edition.RestoreLastToBeDeletedObject(), object);
        EXPECT_EQ(describe(), states.back());
        states.pop_back();
    }
    EXPECT_EQ(below->GetTransform().ComputeGlobalTranslation(), Vector3(1, 2, 0));
    EXPECT_FALSE(m_edition.RestoreLastToBeDeletedObject());
}

TEST_F(SceneEditionManagerTest, BringsBackObjectsIntoAChangedScene) {
    Object *group = Add(Object::kTypeGroup, {1, 0, 0}), *member = AddTo(group), *other = Add();
    uint16_t second, third;
    m_edition.AddLayer(second);
    m_edition.AddLayer(third);
    m_edition.SetObjectLayer(member, third);
    m_edition.SetObjectLayer(other, second);
    const uint32_t id = other->GetID();
    m_edition.SetObjectAsToBeDeleted(member);
    m_edition.SetObjectAsToBeDeleted(other);
    m_edition.RemoveLayer(second);
    m_scene->RemoveObject(group, true);
    ASSERT_TRUE(m_scene->AddObject(Make(0, id), false));

    EXPECT_EQ(m_edition.RestoreLastToBeDeletedObject(), other);
    EXPECT_EQ(other->GetScene(), m_scene);
    EXPECT_NE(other->GetID(), id);
    EXPECT_EQ(m_edition.GetObjectLayer(other), 0);
    EXPECT_EQ(m_edition.RestoreLastToBeDeletedObject(), member);
    EXPECT_FALSE(member->GetParent());
    EXPECT_EQ(member->GetTransform().ComputeGlobalTranslation(), Vector3(1, 0, 0));
    EXPECT_EQ(m_edition.GetObjectLayer(member), 1);

    // A member that left the scene before comes along with its group.
    Object *whole = Add(Object::kTypeGroup), *lost = AddTo(whole);
    m_scene->RemoveObject(lost, true);
    m_edition.SetObjectAsToBeDeleted(whole);
    m_edition.RestoreLastToBeDeletedObject();
    EXPECT_EQ(m_edition.GetObjectLayer(lost), 0);
}

TEST_F(SceneEditionManagerTest, BringsBackObjectsIntoRestoredLayers) {
    Object *a = Add(), *b = Add(), *c = Add();
    uint16_t second, third, added;
    m_edition.AddLayer(second);
    m_edition.AddLayer(third);
    for (Object* object : {a, b}) m_edition.SetObjectLayer(object, second);
    m_edition.SetObjectLayer(c, third);
    for (Object* object : {a, c}) m_edition.SetObjectAsToBeDeleted(object);
    m_edition.RemoveLayer(second);
    // The editor undoes it all.
    m_edition.AddLayer(added);
    m_edition.SwapLayers(second, added);
    m_edition.SetObjectLayer(b, second);
    m_edition.RestoreLastToBeDeletedObject();
    m_edition.RestoreLastToBeDeletedObject();
    EXPECT_THAT(GetObjectsOfLayer(second), ElementsAre(a->GetID(), b->GetID()));
    EXPECT_THAT(GetObjectsOfLayer(third), ElementsAre(c->GetID()));
}

TEST_F(SceneEditionManagerTest, ShowsObjectsByTheirKind) {
    Object *group = Add(Object::kTypeGroup), *light = AddTo(group, Object::kTypeLight), *dummy = Add();
    for (Object* object : {group, light, dummy}) object->SetStatus(Object::kStatusVisible, true);
    m_edition.SetDisplayFilter(Manager::kDisplayFilterLights);
    EXPECT_TRUE(m_edition.TestObjectVisibility(light));
    EXPECT_FALSE(m_edition.TestObjectVisibility(dummy));
    m_edition.AddDisplayFilter(Manager::kDisplayFilterHelpers);
    EXPECT_TRUE(m_edition.TestObjectVisibility(dummy));
    m_edition.RemoveDisplayFilter(Manager::kDisplayFilterLights);
    EXPECT_FALSE(m_edition.TestObjectVisibility(light));
    m_edition.AddDisplayFilter(Manager::kDisplayFilterLights);
    group->SetStatus(Object::kStatusVisible, false);
    EXPECT_FALSE(m_edition.TestObjectVisibility(light));
}

TEST_F(SceneEditionManagerTest, PreviewsFacesOfOneShape) {
    Object *group = Add(Object::kTypeGroup, {1, 0, 0}), *shape = AddTo(group, Object::kTypeShape);
    MakeBox(shape);
    m_edition.SelectObject(group, true);
    EXPECT_FALSE(m_edition.GetTemporaryPreviewObject());
    m_edition.SetSelectionFilter(Manager::kSelectFaces);
    const Object* preview = m_edition.GetTemporaryPreviewObject();
    ASSERT_TRUE(preview && preview != shape);
    EXPECT_FALSE(preview->GetScene());
    EXPECT_EQ(preview->GetTransform().ComputeGlobalTranslation(), Vector3(1, 0, 0));
    // Nothing is selected yet.
    EXPECT_FALSE(preview->GetShapeAttributes()->GetMeshInstance()->GetMesh()->GetSubset(0)->GetVB());
    m_edition.SetSelectionFilter(Manager::kSelectCameras);
    EXPECT_FALSE(m_edition.GetTemporaryPreviewObject());
    EXPECT_THAT(GetSelection(), IsEmpty());
}

TEST_F(SceneEditionManagerTest, MarksNavigationNodes) {
    SceneNavigationManager& mesh = *m_scene->GetNavigationManager();
    Testing::LoadMap(mesh, {"..."});
    for (const uint32_t node : {2, 0, 2, 7}) m_edition.SetNavigationNodeSelected(node, true);
    m_edition.SetNavigationNodeSelected(0, false);
    EXPECT_EQ(m_edition.GetSelectedNavigationNodes().GetCount(), 1u);
    const auto isMarked = [&](uint32_t node) {
        return mesh.GetNode(node)->flags & mesh.GetNode(node)->kSelected;
    };
    EXPECT_TRUE(!isMarked(0) && isMarked(2));
    m_edition.SetSelectionFilter(Manager::kSelectLights);
    EXPECT_EQ(m_edition.GetSelectedNavigationNodes().GetCount(), 0u);
    EXPECT_FALSE(isMarked(2));
}

TEST_F(SceneEditionManagerTest, DeletesPointsOfRoads) {
    EXPECT_EQ(m_edition.GetLastSelectedTerrainRoadPointPosition(), Vector3());
    m_scene->CreateTerrain();
    auto& layers = m_scene->GetTerrain()->GetRoadLayers();
    TerrainRoadLayer& layer = layers[layers.AddEmpty()];
    for (const int count : {1, 6}) {
        Curve3& road = layer.AddCurve();
        for (int i = 0; i < count; ++i) road.AddPoint({float(i), 0, 0});
    }
    for (const uint32_t point : {2, 5, 77})
        m_edition.terrainRoadPoints.Set(Manager::EncodeTerrainRoadPoint(0, 1, point), true);
    m_edition.terrainRoadPoints.Set(Manager::EncodeTerrainRoadPoint(0, 0, 0), true);
    m_edition.terrainRoadPoints.Set(Manager::EncodeTerrainRoadPoint(7, 0, 0), true);
    EXPECT_EQ(m_edition.GetSelectedTerrainRoadPointPositionAt(1), Vector3(5, 0, 0));
    EXPECT_EQ(m_edition.GetSelectedTerrainRoadPointPositionAt(2), Vector3());
    m_edition.DeleteSelectedTerrainRoadPoints();
    EXPECT_EQ(m_edition.terrainRoadPoints.GetCount(), 0u);
    ASSERT_EQ(layer.curves.GetCount(), 1u);
    std::string places;
    for (const Vector3& point : layer.curves[0].GetPoints()) places += std::to_string(int(point.x));
    EXPECT_EQ(places, "0134");
}

}  // namespace Corvane::EngineCore
