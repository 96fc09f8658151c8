#include "EngineCore/HighLevel/Rendering/RendererView.h"

#include "EngineCore/HighLevel/Model/ObjectModelFactory.h"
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

/// Two sectors; from the camera, only the first one can be seen.
class TwoSectors : public SceneSectorManager {
public:
    void UpdateObject(Object*) override {}
    bool AreSectorsOverlapping(int, int) const override { return true; }
    const uint8_t* GetVisibleSectors(const Vector3& eye) const override {
        static constexpr uint8_t kFirst = 1;
        return eye == Vector3() ? &kFirst : nullptr;
    }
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

TEST_F(RendererViewTest, SeesIntoSomeSectors) {
    Scene::SetPartCreator(ScenePart::kSectors,
                          []() -> std::unique_ptr<ScenePart> { return std::make_unique<TwoSectors>(); });
    const auto scene = Ref<Scene>::Adopt(Scene::GetFactory()->CreateTemporaryScene());
    Scene::SetPartCreator(ScenePart::kSectors, nullptr);
    Object* object = Add(0, {0, 0, -5});
    const auto isInSight = [&](int sector) {
        object->SetSector(sector);
        return RendererView(*scene, *m_camera, RendererView::kScreen).IsInSight(*object);
    };
    EXPECT_TRUE(isInSight(-1));
    EXPECT_TRUE(isInSight(0));
    EXPECT_FALSE(isInSight(1));
    object->SetStatus(Object::kStatusNeverCulled, true);
    EXPECT_TRUE(isInSight(1));
    object->SetStatus(Object::kStatusNeverCulled, false);
    m_camera->GetTransform().SetTranslation({0, 0, 1}, Space::kGlobal);
    EXPECT_TRUE(isInSight(1));
    object->GetTransform().SetTranslation({0, 0, 50}, Space::kGlobal);
    object->Update(false);
    EXPECT_FALSE(isInSight(0));
}

}  // namespace Corvane::EngineCore
