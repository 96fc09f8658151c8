#include "EngineCore/HighLevel/Rendering/RendererOcclusionManager.h"

#include "EngineCore/HighLevel/Object/ObjectReflectorAttributes.h"
#include "tests/Support/GLCalls.h"
#include "tests/Support/RenderingTest.h"

namespace Corvane::EngineCore {

namespace {

using Testing::Picture;
using Testing::Screen;

constexpr GFXColor kRed = GFXColor(0x800000FF);

/// A detailed ball behind a wall.
class RendererOcclusionManagerTest : public Testing::RenderingTest {
protected:
    void SetUp() override {
        RenderingTest::SetUp();
        if (IsSkipped()) return;
        if (!GFXDevice::GetInstance()->GetCapabilities().occlusionQueries)
            GTEST_SKIP() << "No occlusion queries";
        m_wall = AddOccluder({0, 0, 4});
        AddOccluder({0, -20, 4})->SetStatus(Object::kStatusNeverCulled, true);
        m_ball = AddShape(
            CreateMesh([](GFXMeshSubset* subset) { GFXMeshGenerator::GenerateSphere(subset, {}, 0.5f, 64); }),
            CreateMaterial(kRed), {});
        m_renderer->SetOptions({.occlusionCulling = true});
    }
    Object* AddOccluder(const Vector3& place) {
        Object* wall = AddShape(CreateBox({3, 3, 0.1f}), CreateMaterial(GFXColor(0x000080FF)), place);
        wall->GetShapeAttributes()->GetMeshInstance()->SetOption(GFXMeshInstance::kIsOccluder, true);
        return wall;
    }
    bool IsBallSeen() {
        const Picture picture = Draw();
        return picture.At(Screen::kWidth / 2, Screen::kHeight / 2) == 0xFF0000FF;
    }
    /// As many frames as it takes until everything is known.
    void Wait() {
        for (int i = 0; i < 20; ++i) Draw();
    }

    Object* m_wall = nullptr;
    Object* m_ball = nullptr;
};

}  // namespace

/// What was taken away must show that the ball was left out; and then it must come back.
TEST_F(RendererOcclusionManagerTest, LeavesOutWhatIsHidden) {
    GFXMeshInstance& wall = *m_wall->GetShapeAttributes()->GetMeshInstance();
    ObjectCameraAttributes& lens = *m_camera->GetCameraAttributes();
    const struct {
        const char* name;
        bool isLeftOut;
        std::function<void()> change;
    } rows[] = {
        {"behind a wall", true, [] {}},
        {"not asked for", false, [&] { m_renderer->SetOptions({}); }},
        {"the wall hides nothing", false, [&] { wall.SetOption(GFXMeshInstance::kIsOccluder, false); }},
        {"never left out", false, [&] { m_ball->SetStatus(Object::kStatusNeverCulled, true); }},
        {"beside the wall", false,
         [&] {
             m_wall->GetTransform().Translate({2, 0, 0}, Space::kGlobal);
         }},
        {"two eyes", false, [&] { lens.stereoEyeOffset = 0.01f; }},
        {"a lost context", false,
         [&] {
             Wait();
             Kernel::GetInstance()->HandleGraphicContextLoss();
             m_wall->SetStatus(Object::kStatusVisible, false);
             Draw();
         }},
    };
    for (const auto& row : rows) {
        row.change();
        Wait();
        m_wall->SetStatus(Object::kStatusVisible, false);
        EXPECT_EQ(IsBallSeen(), !row.isLeftOut) << row.name;
        Draw();
        EXPECT_TRUE(IsBallSeen()) << row.name;

        m_wall->SetStatus(Object::kStatusVisible, true);
        m_wall->GetTransform().SetTranslation({0, 0, 4}, Space::kGlobal);
        m_ball->SetStatus(Object::kStatusNeverCulled, false);
        wall.SetOption(GFXMeshInstance::kIsOccluder, true);
        lens.stereoEyeOffset = 0;
        m_renderer->SetOptions({.occlusionCulling = true});
    }
}

TEST_F(RendererOcclusionManagerTest, ShowsEverythingBehindACut) {
    Wait();
    m_camera->GetTransform().SetTranslation({0, 0, -10}, Space::kGlobal);
    m_camera->GetTransform().Target({0, 0, 0}, {0, 1, 0}, 1, Space::kGlobal);
    EXPECT_TRUE(IsBallSeen());
}

/// Their pictures are whole views of the scene.
TEST_F(RendererOcclusionManagerTest, HiddenMirrorsShowNothing) {
    Object* object = AddVisible(Object::kTypeReflector, {});
    object->GetTransform().Target({0, 0, 1}, {0, 1, 0}, 1, Space::kGlobal);
    const Ref<GFXRenderMap> map = GFXRenderMap::Create();
    object->GetReflectorAttributes()->reflection.renderMap = map;
    const auto countCalls = [this] {
        Wait();
        const int calls = Testing::GetGLCallCount();
        Draw();
        return Testing::GetGLCallCount() - calls;
    };
    const int hidden = countCalls();
    m_renderer->SetOptions({});
    EXPECT_GT(countCalls(), hidden + 20);
}

TEST_F(RendererOcclusionManagerTest, AsksNothingBehindAMenu) {
    AddVisible(Object::kTypeReflector, {})->GetTransform().Target({0, 0, 1}, {0, 1, 0}, 1, Space::kGlobal);
    m_user = m_game->CreatePlayer(0, true);
    HUDElement* menu = HUDTree::Get(m_user)->CreateElement(HUDElement::kTypeContainer);
    menu->SetSize({2, 2});
    menu->backgroundColor = GFXColor(0x102040FF);
    const auto countCallsAfter = [&](int frameCount) {
        menu->SetFlag(HUDElement::kVisible, true);
        for (int i = 0; i < frameCount; ++i) Draw();
        menu->SetFlag(HUDElement::kVisible, false);
        const int calls = Testing::GetGLCallCount();
        Wait();
        return Testing::GetGLCallCount() - calls;
    };
    Wait();
    const int calls = countCallsAfter(2);
    EXPECT_LT(countCallsAfter(200), calls + 100);
}

}  // namespace Corvane::EngineCore
