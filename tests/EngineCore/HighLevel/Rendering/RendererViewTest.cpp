#include "EngineCore/HighLevel/Rendering/RendererView.h"

#include "EngineCore/HighLevel/Model/ObjectModelFactory.h"
#include "tests/Support/House.h"
#include "tests/Support/SceneTest.h"

namespace Corvane::EngineCore {

namespace {

/// A camera at the origin looks against the Z axis.
class RendererViewTest : public Testing::SceneTest {
protected:
    RendererViewTest() : m_camera(Add(Object::kTypeCamera)) {
        m_camera->GetCameraAttributes()->ComputeMatrices(1, 0);
    }
    RendererView GetView(RendererView::Kind kind = RendererView::kScreen) const {
        return RendererView(*m_scene, *m_camera, kind);
    }

    Object* m_camera;
};

}  // namespace

TEST_F(RendererViewTest, ShowsWhatItsParentsDoNotHide) {
    Object *parent = Add(Object::kTypeGroup), *child = Add();
    for (Object* each : {parent, child}) each->SetStatus(Object::kStatusVisible, true);
    parent->GetGroupAttributes()->AddSubObject(child, false);
    const auto getVisibility = [&](RendererView::Kind kind = RendererView::kScreen) {
        return GetView(kind).GetVisibility(*child);
    };
    EXPECT_EQ(getVisibility(), 1);

    for (Object* each : {child, parent}) {
        each->SetStatus(Object::kStatusVisible, false);
        EXPECT_EQ(getVisibility(), 0);
        each->SetStatus(Object::kStatusVisible, true);

        each->SetStatus(Object::kStatusNotReflectable, true);
        EXPECT_EQ(getVisibility(RendererView::kReflection), 0);
        EXPECT_EQ(getVisibility(RendererView::kRefraction), 1);
        each->SetStatus(Object::kStatusNotReflectable, false);
        each->SetStatus(Object::kStatusNotRefractable, true);
        EXPECT_EQ(getVisibility(RendererView::kRefraction), 0);
        EXPECT_EQ(getVisibility(RendererView::kRenderMap), 1);
        each->SetStatus(Object::kStatusNotRefractable, false);
    }

    // The nearest one that fades tells how much is left, but any of them can take the rest.
    const auto fade = [](Object* object, float seconds) {
        object->SetStatus(Object::kStatusDistanceClipping, true);
        object->GetDistances().fadeTime = 1;
        object->UpdateDistanceClipping(0, seconds);
    };
    fade(parent, 0.25f);
    EXPECT_EQ(getVisibility(), 0.25f);
    fade(child, 0.5f);
    EXPECT_EQ(getVisibility(), 0.5f);
    parent->UpdateDistanceClipping(1000, 1);
    EXPECT_EQ(getVisibility(), 0);
}

TEST_F(RendererViewTest, WaitsForModels) {
    const auto model = Ref<ObjectModel>::Adopt(ObjectModel::GetFactory()->CreateObjectModel(0));
    Object* object = Add();
    object->SetStatus(Object::kStatusVisible, true);
    object->SetModel(model);
    model->SetReady(false);
    EXPECT_EQ(GetView().GetVisibility(*object), 0);
    model->SetReady(true);
    EXPECT_EQ(GetView().GetVisibility(*object), 1);
}

/// The camera and an object are in two rooms with a wall between them.
TEST_F(RendererViewTest, SeesNothingBehindWalls) {
    Testing::Boxes boxes(*m_scene);
    for (float y : {-2.5f, 2.5f}) boxes.AddWall({0, y, -60}, {32, 1, 128});
    boxes.AddWall({0, 0, -60}, {32, 4, 1});
    Object* object = Add(0, {0, 0, -115});
    m_camera->GetCameraAttributes()->maxViewDistance = 1000;
    m_camera->GetCameraAttributes()->ComputeMatrices(1, 0);
    const auto isInSight = [&](RendererView::Kind kind = RendererView::kScreen) {
        return GetView(kind).IsInSight(*object);
    };
    EXPECT_TRUE(isInSight());
    ASSERT_TRUE(m_scene->GetSectorManager()->RebuildPVS());
    EXPECT_FALSE(isInSight());
    // The camera of a mirror's picture is behind the mirror, and so behind a wall.
    EXPECT_TRUE(isInSight(RendererView::kReflection));
    object->SetStatus(Object::kStatusNeverCulled, true);
    EXPECT_TRUE(isInSight());
    object->SetStatus(Object::kStatusNeverCulled, false);
    object->GetTransform().SetTranslation({0, 0, -50}, Space::kGlobal);
    object->Update(false);
    EXPECT_TRUE(isInSight());
    object->GetTransform().SetTranslation({0, 0, 5}, Space::kGlobal);
    object->Update(false);
    EXPECT_FALSE(isInSight()) << "It is behind the camera";
}

}  // namespace Corvane::EngineCore
