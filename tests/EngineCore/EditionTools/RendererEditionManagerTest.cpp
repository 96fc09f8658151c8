#include "EngineCore/EditionTools/RendererEditionManager.h"

#include <functional>

#include "EngineCore/LowLevel/Graphics/GFXRenderTarget.h"
#include "tests/Support/Landscape.h"
#include "tests/Support/OverlayTest.h"

namespace Corvane::EngineCore {

namespace {

using Testing::Picture;
using Testing::Screen;
using Edition = SceneEditionManager;

/// What materials make of it is twice as bright.
constexpr GFXColor kColor = GFXColor(0x402010FF);
constexpr uint32_t kSeen = 0x804020FF;
constexpr uint32_t kBlack = 0x000000FF;

/// Nothing is shown but what each test asks for. A meter of the plane z = 0 has 32 pixels.
class RendererEditionManagerTest : public Testing::OverlayTest {
protected:
    void SetUp() override {
        OverlayTest::SetUp();
        if (IsSkipped()) return;
        m_overlay = static_cast<RendererEditionManager*>(m_renderer->GetOverlay());
        ASSERT_TRUE(m_overlay);
        m_scene->GetSettings().background.color = GFXColor(kBlack);
    }

    static bool Shows(const Picture& picture, const Vector2& point, uint32_t color = kSeen) {
        return HasColor(picture, point.x, point.y, color);
    }
    /// The colour at the end of a tool's handle.
    enum Tip { kNone = 0, kGreen = 2, kRed = 4, kYellow = 6, kGray = 7 };
    Tip GetTip(const Picture& picture, const Vector2& direction) const {
        const Vector2 place = direction * (0.8f * 32 * GetEdition().GetToolScale());
        const uint32_t color =
            picture.At(Screen::kWidth / 2 + int(place.x), Screen::kHeight / 2 + int(place.y));
        const auto isBright = [&](int shift) { return (color >> shift & 0xFF) > 0x40; };
        return Tip(isBright(24) * 4 + isBright(16) * 2 + isBright(8));
    }
    bool IsEmpty(const Picture& picture) const { return bool(Screen::IsColor(picture, kBlack, 0)); }

    RendererEditionManager* m_overlay = nullptr;
};

TEST_F(RendererEditionManagerTest, QueriesAreSeenForOneFrame) {
    RendererEditionManager& m = *m_overlay;
    Object* object = AddVisible(Object::kTypeDummy, {});
    Quaternion turn;
    turn.SetAxisAngle({0, 0, 1}, Math::kPi / 4);
    const Vector3 origin, x(1, 0, 0), y(0, 1, 0), z(0, 0, 1), corner(1, 1, 0), size(1, 2, 0.1f);
    const Vector2 middle, place(0.2f, 0.4f);
    const struct {
        const char* name;
        std::function<void()> query;
        Vector2 seen, unseen;
    } rows[] = {
        {"line", [&] { m.QueryDraw3DLine(-x, x + y, kColor); }, {0, 0.5f}, {0, 0}},
        {"line to an object", [&] { m.QueryDraw3DLine(x, object, kColor); }, {1.5f, 0.5f}, {0.5f, 0}},
        {"circle", [&] { m.QueryDraw3DCircle(origin, z * 3, 2, kColor); }, {0, 2}, {0, 0}},
        {"circle on the ground", [&] { m.QueryDraw3DCircle(origin, y, 2, kColor); }, {2, 0}, {0, 2}},
        {"circle on a ceiling", [&] { m.QueryDraw3DCircle(origin, -y, 2, kColor); }, {2, 0}, {0, 2}},
        {"circle on an object", [&] { m.QueryDraw3DCircle(object, z, 1, kColor); }, {3, 1}, {2, 1}},
        {"sphere", [&] { m.QueryDraw3DSphere(origin, 1, kColor); }, {0.6f, 0.6f}, {0.9f, 0.9f}},
        {"sphere on an object", [&] { m.QueryDraw3DSphere(object, 1, kColor); }, {2, 1}, {0, 0}},
        {"cylinder", [&] { m.QueryDraw3DCylinder(-x, x, 0.5f, kColor); }, {0.9f, 0.3f}, {0.9f, 0.8f}},
        {"upright cylinder", [&] { m.QueryDraw3DCylinder(-y, y, 0.5f, kColor); }, {0.3f, 0.9f}, {0.8f, 0.9f}},
        {"on an object", [&] { m.QueryDraw3DCylinder(x, object, 0.1f, kColor); }, {1.5f, 0.5f}, {0, 0}},
        {"box", [&] { m.QueryDraw3DBox(origin, turn, size, kColor); }, {0.6f, 0.6f}, {-0.6f, 0.6f}},
        {"box corners", [&] { m.QueryDraw3DBoxCorners(corner, {}, size, kColor); }, {1.5f, 2}, {1.5f, 1}},
        {"upright box", [&] { m.QueryDraw3DAABox(corner, corner + size, kColor); }, {1.9f, 2.9f}, {0.8f, 2}},
        {"its corners", [&] { m.QueryDraw3DAABoxCorners(corner, corner + size, kColor); }, {1, 3}, {1, 2}},
        {"rectangle", [&] { m.QueryDraw2DRectangle(middle, place, kColor); }, {0.9f, 1.4f}, {1.2f, 1.4f}},
        {"from its end", [&] { m.QueryDraw2DRectangle(place, middle, kColor); }, {0.9f, 1.4f}, {1.2f, 1.4f}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        object->GetTransform().SetTranslation({}, Space::kGlobal);
        row.query();
        // Objects are looked for when they are drawn.
        object->GetTransform().SetTranslation({2, 1, 0}, Space::kGlobal);
        const Picture picture = Draw();
        EXPECT_TRUE(Shows(picture, row.seen));
        EXPECT_FALSE(Shows(picture, row.unseen));
        EXPECT_TRUE(IsEmpty(Draw()));
    }
}

TEST_F(RendererEditionManagerTest, SomeQueriesShowNothing) {
    const Vector3 point = {1, 1, 0};
    EXPECT_EQ(m_overlay->QueryDraw3DLine(point, point, kColor), 0);
    EXPECT_EQ(m_overlay->QueryDraw3DCylinder(point, point, 1, kColor), 1);
    EXPECT_EQ(m_overlay->QueryDraw3DFace({}, {1, 0, 0}, {0, 1, 0}, kColor), 2);
    EXPECT_EQ(m_overlay->QueryDraw2DText("Nobody has chosen a font", {}, 1, kColor), 0);
    EXPECT_EQ(m_overlay->QueryDraw2DText("Nothing has no size", {1, 1}, 0, kColor), 1);
    EXPECT_TRUE(IsEmpty(Draw()));
    // Nor does what was asked for while nothing was drawn come back later.
    for (const auto mode : {Renderer::kWithoutOverlay, Renderer::kEverything}) {
        m_renderer->SetDisplayMode(mode);
        if (mode == Renderer::kWithoutOverlay) m_overlay->QueryDraw3DSphere(point, 1, kColor);
        EXPECT_TRUE(IsEmpty(Draw()));
    }
    // What an object was asked for outlives it.
    Object* object = AddVisible(Object::kTypeDummy, {});
    m_overlay->QueryDraw3DSphere(object, 1, kColor);
    m_scene->RemoveObject(object, false);
    EXPECT_TRUE(Shows(Draw(), {}));
}

TEST_F(RendererEditionManagerTest, ValuesAreWritten) {
    ChooseFont();
    RendererEditionManager& m = *m_overlay;
    const Vector2 middle, pair(1, -2.25f);
    const Vector3 three(1, 2, 3), huge(3e38f, 3e38f, 3e38f);
    constexpr float kSize = 0.1f;
    const struct {
        const char* text;
        std::function<void()> query;
    } rows[] = {
        {"1.50", [&] { m.QueryDraw2DValueFloat(1.5f, middle, kSize, kColor); }},
        {"4000000000", [&] { m.QueryDraw2DValueU32(4000000000, middle, kSize, kColor); }},
        {"-7", [&] { m.QueryDraw2DValueS32(-7, middle, kSize, kColor); }},
        {"[1.00,-2.25]", [&] { m.QueryDraw2DValueVector2(pair, middle, kSize, kColor); }},
        {"[1.00,2.00,3.00]", [&] { m.QueryDraw2DValueVector3(three, middle, kSize, kColor); }},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.text);
        m.QueryDraw2DText(row.text, middle, kSize, kColor);
        const Picture expected = Draw();
        EXPECT_FALSE(IsEmpty(expected));
        row.query();
        EXPECT_TRUE(Screen::IsSame(Draw(), expected, 0));
    }
    m.QueryDraw2DValueVector3(huge, middle, kSize, kColor);
    EXPECT_FALSE(IsEmpty(Draw()));
}

TEST_F(RendererEditionManagerTest, CallbacksAskForQueriesInTheirOrder) {
    struct Caller {
        std::string* calls;
        char name;
    };
    const auto call = [](RendererEditionManager* manager, void* userData) {
        const Caller& caller = *static_cast<Caller*>(userData);
        *caller.calls += caller.name;
        manager->QueryDraw3DSphere(Vector3(), 1, kColor);
    };
    std::string calls;
    Caller a = {&calls, 'a'}, b = {&calls, 'b'}, c = {&calls, 'c'};
    m_overlay->RegisterPrepareDrawCallback(call, &a, 5);
    m_overlay->RegisterPrepareDrawCallback(call, &b, 5);
    m_overlay->RegisterPrepareDrawCallback(call, &c, 9);
    m_overlay->RegisterPrepareDrawCallback(call, &b, 10);
    m_overlay->RegisterPrepareDrawCallback(nullptr, &b, 10);
    EXPECT_TRUE(Shows(Draw(), {}));
    EXPECT_EQ(calls, "cab");
    for (Caller* caller : {&a, &b, &c}) m_overlay->UnregisterPrepareDrawCallback(call, caller);
    EXPECT_TRUE(IsEmpty(Draw()));
    EXPECT_EQ(calls, "cab");
}

TEST_F(RendererEditionManagerTest, TheSceneHidesSurfacesButNotLines) {
    AddShape(CreateBox({4, 4, 1}), CreateMaterial(GFXColor(0x000080FF)), {0, 0, 2});
    // Each of these does something else to the picture that was drawn.
    ObjectCameraAttributes& lens = *m_camera->GetCameraAttributes();
    SceneSettings& settings = m_scene->GetSettings();
    const std::function<void()> effects[] = {
        [] {},
        [&] {
            lens.effects.depthBlurFactor = 1, lens.effects.depthBlurFocusMin = 5,
            lens.effects.depthBlurFocusMax = 9;
        },
        [&] { lens.effects.velocityBlurFactor = 1; },
        [&] { settings.bloom.exposure = 1, settings.bloom.threshold = 0.5f; },
    };
    for (const auto& addEffect : effects) {
        SCOPED_TRACE(&addEffect - effects);
        addEffect();
        m_overlay->QueryDraw3DAABox({-4, -1, 0}, {4, 1, 0.1f}, kColor);
        m_overlay->QueryDraw3DLine(Vector3(-1, 1.5f, 0), Vector3(1, 1.5f, 0), kColor);
        const Picture picture = Draw();
        EXPECT_FALSE(Shows(picture, {0, 0}));
        EXPECT_TRUE(Shows(picture, {3.5f, 0}));
        EXPECT_TRUE(Shows(picture, {0, 1.5f}));
    }
}

TEST_F(RendererEditionManagerTest, ToolsHaveHandles) {
    Edition& edition = GetEdition();
    // They are seen through it.
    AddShape(CreateBox({8, 6, 1}), CreateMaterial(GFXColor(0x101010FF)), {0, 0, 3});
    Object* object = AddVisible(Object::kTypeDummy, {});
    Quaternion turn;
    turn.SetAxisAngle({0, 0, 1}, Math::kPi / 2);
    object->GetTransform().SetRotation(turn, Space::kGlobal);
    edition.SelectObject(object, true);

    constexpr Vector2 kRight = {1, 0}, kUp = {0, 1}, kDown = {0, -1};
    const struct {
        const char* name;
        Edition::ToolMode mode;
        Edition::ToolOption option;
        Edition::TranslationToolAxisMode axes;
        Vector2 x, y;  ///< where the handles of these axes are
    } rows[] = {
        {"move", Edition::kTranslation, Edition::kPlainTool, Edition::kWorldAxes, kRight, kUp},
        {"move along own axes", Edition::kTranslation, Edition::kPlainTool, Edition::kObjectAxes, kDown,
         kRight},
        {"drop", Edition::kTranslation, Edition::kGravityTool, Edition::kObjectAxes, kRight, kUp},
        {"turn", Edition::kRotation, Edition::kPlainTool, Edition::kWorldAxes, kDown, kRight},
        {"scale", Edition::kScale, Edition::kPlainTool, Edition::kWorldAxes, kDown, kRight},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        edition.SetToolMode(row.mode);
        edition.SetToolOption(row.option);
        edition.translationToolAxisMode = row.axes;
        const Picture picture = Draw();
        Screen::Save(picture, std::string(".") + row.name);
        EXPECT_EQ(GetTip(picture, row.x), kRed);
        EXPECT_EQ(GetTip(picture, row.y), row.option == Edition::kGravityTool ? kNone : kGreen);
    }

    edition.SetToolMode(Edition::kTranslation);
    edition.SetToolOption(Edition::kPlainTool);
    edition.translationToolAxisMode = Edition::kWorldAxes;
    edition.SetMouseRay({{0.8f * edition.GetToolScale(), 0, 10}, {0, 0, -1}, 20});
    edition.ComputeToolSelectedAxis();
    Picture picture = Draw();
    EXPECT_EQ(GetTip(picture, kRight), kYellow);
    EXPECT_EQ(GetTip(picture, kUp), kGreen);
    edition.isToolDisabled = true;
    picture = Draw();
    EXPECT_EQ(GetTip(picture, kRight), kGray);
    edition.isToolDisabled = false;

    // Who looks through a camera can't take hold of it.
    edition.SelectObject(m_camera, true);
    EXPECT_EQ(GetTip(Draw(), kUp), kNone);
    edition.SelectObject(m_camera, false);
    edition.SetSelectionFilter(Edition::kSelectNavigationNodes);
    EXPECT_EQ(GetTip(Draw(), kUp), kNone);

    // The points of roads can only be moved.
    edition.ClearObjectSelection(true);
    Terrain& terrain = Testing::AddLandscape(*m_scene, {}, [](float, float) { return -3; });
    terrain.GetRoadLayers().AddEmpty();
    terrain.GetRoadLayers()[0].curves.AddEmpty();
    terrain.GetRoadLayers()[0].curves[0].AddPoint({});
    edition.terrainRoadPoints.Set(Edition::EncodeTerrainRoadPoint(0, 0, 0), true);
    edition.SetSelectionFilter(Edition::kSelectTerrainRoadPoints);
    EXPECT_EQ(GetTip(Draw(), kUp), kGreen);
    edition.SetToolMode(Edition::kScale);
    EXPECT_EQ(GetTip(Draw(), kUp), kNone);
}

TEST_F(RendererEditionManagerTest, SelectedShapesShowTheirEdges) {
    Edition& edition = GetEdition();
    Object* last = nullptr;
    for (const float x : {-2.f, 2.f}) {
        last = AddShape(CreateBox({2, 2, 2}), CreateMaterial(GFXColor(0x000040FF)), {x, 0, -1});
        edition.SelectObject(last, true);
    }
    const auto expect = [&](uint32_t first, uint32_t second) {
        const Picture picture = Draw();
        // A side of a box has a diagonal, and nothing beside it.
        EXPECT_TRUE(Shows(picture, {-2, 0}, first));
        EXPECT_TRUE(Shows(picture, {2, 0}, second));
        for (const float x : {-2.f, 2.f}) EXPECT_TRUE(Shows(picture, {x - 0.5f, 0.5f}, 0x000080FF));
    };
    constexpr uint32_t kWhite = 0xFFFFFFFF;
    expect(kWhite, 0x42FFA2FF);
    // The mesh changes under the edges that were found.
    last->GetShapeAttributes()->GetMeshInstance()->SetMesh(CreateBall(1));
    last->Update(true);
    EXPECT_FALSE(Shows(Draw(), {3, 0.9f}, 0x42FFA2FF));
    last->GetShapeAttributes()->GetMeshInstance()->SetMesh(CreateBox({2, 2, 2}));
    last->Update(true);
    edition.isSelectionGrayed = true;
    // A quarter of this grey, and the rest of what lies behind.
    expect(0x242482FF, 0x242482FF);
}

/// The same, however it is drawn.
TEST_F(RendererEditionManagerTest, EveryPictureHasItsOverlay) {
    ChooseFont();
    Edition& edition = GetEdition();
    m_camera->GetTransform().SetTranslation({1, 2, 10}, Space::kGlobal);
    m_scene->AddObjectTag("Lamp", AddVisible(Object::kTypeLight, {2, 3, 0})->GetID());
    edition.SelectObject(AddShape(CreateBox({1, 1, 1}), CreateMaterial(kColor), {0, 2, 0}), true);
    edition.SetToolMode(Edition::kTranslation);
    // Some drivers draw a long line a pixel higher when a part of it lies outside of the tile.
    edition.SetDisplayFilter(0xFFFFFFFF & ~(Edition::kDisplayFilterSectors | Edition::kDisplayFilterGrid));
    const Picture picture = Draw();
    EXPECT_TRUE(m_renderer->DrawTile(m_scene, {0, 0}, {1, 1}, true));
    EXPECT_TRUE(Screen::IsSame(Screen::ReadPixels(), picture));
    EXPECT_TRUE(m_renderer->DrawStereo(m_scene, 0, 10, 3, true));
    EXPECT_TRUE(Screen::IsSame(Screen::ReadPixels(), picture));
    constexpr int kWidth = Screen::kWidth / 2, kHeight = Screen::kHeight / 2;
    GFXDevice::GetInstance()->GetRenderTarget()->Resize(kWidth, kHeight);
    for (int i = 0; i < 4; ++i) {
        const Vector2 min = {i % 2 * 0.5f, i / 2 * 0.5f};
        EXPECT_TRUE(m_renderer->DrawTile(m_scene, min, min + Vector2(0.5f, 0.5f), true));
        Picture part = {kWidth, kHeight, {}};
        for (int pixel = 0; pixel < kWidth * kHeight; ++pixel)
            part.pixels.push_back(
                picture.At(i % 2 * kWidth + pixel % kWidth, i / 2 * kHeight + pixel / kWidth));
        EXPECT_TRUE(Screen::IsSame(Screen::ReadPixels(0, kHeight, kWidth, kHeight), part)) << i;
    }
    GFXDevice::GetInstance()->GetRenderTarget()->Resize(Screen::kWidth, Screen::kHeight);
}

TEST_F(RendererEditionManagerTest, DisplayModesLeaveOutMaterials) {
    Object* box = AddShape(CreateBox({2, 2, 2}), CreateMaterial(GFXColor(0x000080FF)), {-2, 1, -1});
    Testing::AddLandscape(*m_scene, {.cells = 4, .chunkWidth = 8}, [](float, float) { return -2; });
    Edition& edition = GetEdition();
    edition.SetObjectLayer(box, edition.GetDefaultLayer());
    edition.SetLayerColor(edition.GetDefaultLayer(), GFXColor(0x602020FF));
    // Effects of games have no place there.
    m_scene->GetSettings().monochrome = {.master = 1, .red = 1, .green = 1, .blue = 1};
    const struct {
        Renderer::DisplayMode mode;
        uint32_t side, diagonal, land;
        bool hasOverlay;
    } rows[] = {
        {Renderer::kEverything, 0x1D1D1DFF, 0x1D1D1DFF, 0x404040FF, true},
        {Renderer::kWithoutOverlay, 0x1D1D1DFF, 0x1D1D1DFF, 0x404040FF, false},
        {Renderer::kWireframe, kBlack, 0xC04040FF, kBlack, true},
        {Renderer::kShadedShapes, 0xBD5454FF, 0xBD5454FF, 0x1C1C1CFF, true},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(int(row.mode));
        m_renderer->SetDisplayMode(row.mode);
        m_overlay->QueryDraw3DSphere(Vector3(3, 2, 0), 0.5f, kColor);
        const Picture picture = Draw();
        Screen::Save(picture, std::to_string(row.mode));
        EXPECT_TRUE(Shows(picture, {-2.5f, 1.5f}, row.side));
        EXPECT_TRUE(Shows(picture, {-2, 1}, row.diagonal));
        EXPECT_TRUE(Shows(picture, {0.5f, -3}, row.land));
        EXPECT_EQ(Shows(picture, {3, 2}), row.hasOverlay);
    }
}

}  // namespace

}  // namespace Corvane::EngineCore
