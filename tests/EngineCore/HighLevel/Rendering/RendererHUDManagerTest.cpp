#include "EngineCore/HighLevel/Rendering/RendererHUDManager.h"

#include <chrono>
#include <functional>

#include "EngineCore/LowLevel/Resource/ResourceFactory.h"
#include "EngineCore/LowLevel/Video/VIDDevice.h"
#include "EngineCore/LowLevel/Video/WEBBrowser.h"
#include "tests/Support/FakeCamera.h"
#include "tests/Support/FakeMovie.h"
#include "tests/Support/RenderingTest.h"

namespace Corvane::EngineCore {

namespace {

using Testing::Picture;
using Testing::Screen;
using Type = HUDElement::Type;

class RendererHUDManagerTest : public Testing::RenderingTest {
protected:
    void SetUp() override {
        RenderingTest::SetUp();
        if (!m_renderer) return;
        m_user = m_game->CreatePlayer(0, true);
        m_tree = HUDTree::Get(m_user);
    }

    /// In plain white, without a border.
    HUDElement* AddElement(Type type, const Vector2& position, const Vector2& size) {
        HUDElement* element = m_tree->CreateElement(type);
        element->position = position;
        element->SetSize(size);
        element->backgroundColor = GFXColor(0x808080FF);
        element->borderColor = GFXColor(0u);
        return element;
    }
    /// The pixel at a point of the screen's space, which goes from -1 to 1.
    static uint32_t At(const Picture& picture, float x, float y) {
        return picture.At(int((x + 1) / 2 * Screen::kWidth), int((y + 1) / 2 * Screen::kHeight));
    }
    static Ref<GFXTexture> CreateArrow() {
        constexpr uint16_t kSide = 16;
        std::vector<uint8_t> texels;
        for (int y = 0; y < kSide; ++y) {
            for (int x = 0; x < kSide; ++x) {
                const bool isInside = std::abs(x - 7.5f) < (kSide - y) / 2.f;
                texels.insert(texels.end(), {255, 255, 255, uint8_t(isInside ? 255 : 0)});
            }
        }
        const Ref<GFXTexture> texture = GFXTexture::CreateTemporary();
        texture->CreateColor32(kSide, kSide, GFXTexture::kStatic, texels.data());
        return texture;
    }

    HUDTree* m_tree = nullptr;
};

}  // namespace

TEST_F(RendererHUDManagerTest, DrawsTextsOfHostsOnce) {
    m_scene->GetSettings().background.color = GFXColor(0x204060FF);
    const Picture empty = Draw();
    {
        const Ref<GFXFont> font = CreateFont();
        RendererHUDManager& manager = m_renderer->GetHUDManager();
        manager.DrawText({-0.9f, 0.4f}, {0.9f, 0.9f}, "HHH", font, GFX2DText::kLeft);
        manager.DrawText({-0.9f, -0.9f}, {0.9f, -0.4f}, "HHH", font, GFX2DText::kRight);
    }
    const Picture picture = Draw();
    Screen::Save(picture, "-shown");
    // How much of a quarter of the screen is white.
    const auto countWhite = [&](int left, int bottom) {
        int count = 0;
        for (int y = 0; y < Screen::kHeight / 2; ++y) {
            for (int x = 0; x < Screen::kWidth / 2; ++x)
                count +=
                    picture.At(left * Screen::kWidth / 2 + x, bottom * Screen::kHeight / 2 + y) == 0xFFFFFFFF;
        }
        return count;
    };
    EXPECT_GT(countWhite(0, 1), 500);
    EXPECT_GT(countWhite(1, 0), 500);
    EXPECT_GT(countWhite(0, 1), countWhite(1, 1));
    EXPECT_GT(countWhite(1, 0), countWhite(0, 0));
    EXPECT_TRUE(Screen::IsSame(Draw(), empty, 0));
}

/// Everything at once, to be looked at.
TEST_F(RendererHUDManagerTest, DrawsEveryKindOfComponent) {
    m_tree->defaultFont = CreateFont();
    m_tree->defaultTextShadowColor = GFXColor(0x000000C0);
    const auto add = [&](Type type, const Vector2& position, const Vector2& size, const char* text = "") {
        HUDElement* element = m_tree->CreateElement(type);
        element->position = position;
        element->SetSize(size);
        element->SetText(text);
        element->textHeight = 0.6f;
        element->SetFlag(HUDElement::kTextAntialiasing, true);
        return element;
    };
    add(Type::kTypeLabel, {-0.5f, 0.85f}, {0.9f, 0.2f}, "Label");
    HUDElement* button = add(Type::kTypeButton, {0.5f, 0.85f}, {0.9f, 0.2f}, "Button");
    button->shapeType = HUDElement::kShapeTypeRoundRectangle;
    button->backgroundColor = GFXColor(0x204080FF);
    HUDElement* edit = add(Type::kTypeEdit, {-0.5f, 0.6f}, {0.9f, 0.2f}, "Edit");
    edit->SetFlag(HUDElement::kActive, true);
    m_tree->SetFocusedElement(edit);
    add(Type::kTypeEdit, {0.5f, 0.6f}, {0.9f, 0.2f}, "Secure")->SetState(HUDElement::kSecure, true);
    HUDElement* check = add(Type::kTypeCheck, {-0.5f, 0.35f}, {0.9f, 0.2f}, "Check");
    check->image = CreateArrow();
    check->SetState(HUDElement::kChecked, true);
    HUDElement* slider = add(Type::kTypeSlider, {0.5f, 0.35f}, {0.9f, 0.1f});
    slider->sliderValue = 64;
    HUDElement* progress = add(Type::kTypeProgress, {0.5f, 0.15f}, {0.9f, 0.1f});
    progress->progressValue = 128;
    progress->backgroundColor = GFXColor(0x408020FF);
    progress->shapeType = HUDElement::kShapeTypeRoundRectangle;
    progress->cornerRadius = 1;
    HUDElement* picture = add(Type::kTypePicture, {0.3f, -0.2f}, {0.3f, 0.4f});
    picture->backgroundImage = CreateArrow();
    picture->backgroundColor = GFXColor(0x804020FF);
    picture->rotation = 0.5f;
    HUDElement* ball = add(Type::kTypeContainer, {0.7f, -0.2f}, {0.3f, 0.4f});
    ball->shapeType = HUDElement::kShapeTypeEllipsoid;
    ball->backgroundColor = GFXColor(0x204080FF);

    HUDElement* list = add(Type::kTypeList, {-0.5f, -0.4f}, {0.9f, 1.1f});
    list->listScrollBarArrowTopImage = CreateArrow();
    list->listVScrollBarWidth = list->listVScrollBarArrowsHeight = 0.08f;
    for (const char* name : {"One", "Two", "Three", "Four", "Five", "Six", "Seven", "Eight", "Nine", "Ten"})
        list->ListAddItem(name);
    list->ListSelectItemAt(2, true);
    list->ListSetVScrollPos(0.05f);
    Draw();
}

/// By a quarter and by half a turn, as the same picture turned.
TEST_F(RendererHUDManagerTest, ComponentsTurnWithAllTheirParts) {
    const auto add = [&](Type type) {
        HUDElement* element = AddElement(type, {0, 0}, {1, 0.8f});
        element->backgroundColor = GFXColor(0x204020FF);
        element->foregroundColor = GFXColor(0x800000FF);
        return element;
    };
    HUDElement* check = add(Type::kTypeCheck);
    check->SetState(HUDElement::kChecked, true);
    check->image = CreateArrow();
    check->SetSize({1, 0.3f});
    HUDElement* slider = add(Type::kTypeSlider);
    slider->sliderValue = 32;
    slider->SetSize({1, 0.2f});
    HUDElement* list = add(Type::kTypeList);
    list->listVScrollBarWidth = list->listVScrollBarArrowsHeight = 0.2f;
    list->listItemsHeight = 0.3f;
    for (int i = 0; i < 10; ++i) list->ListAddItem("", i % 2 ? CreateArrow().Get() : nullptr);
    list->ListAddColumn();
    list->ListSelectItemAt(1, true);

    for (HUDElement* element : {check, slider, list}) {
        for (HUDElement* other : {check, slider, list})
            other->SetFlag(HUDElement::kVisible, other == element);
        element->rotation = 0;
        const Picture upright = Draw();
        for (int quarters = 1; quarters <= 2; ++quarters) {
            element->rotation = float(quarters * M_PI / 2);
            const Picture turned = Draw();
            int different = 0, parts = 0;
            for (int y = -100; y < 100; ++y) {
                for (int x = -100; x < 100; ++x) {
                    const auto at = [](const Picture& picture, int x, int y) {
                        return picture.At(x + Screen::kWidth / 2, y + Screen::kHeight / 2);
                    };
                    const uint32_t before = at(upright, x, y);
                    const uint32_t after = quarters == 1 ? at(turned, -y - 1, x) : at(turned, -x - 1, -y - 1);
                    parts += before != 0x000000FF;
                    different += std::abs(int(before >> 24) - int(after >> 24)) > 100;
                }
            }
            EXPECT_GT(parts, 1000);
            EXPECT_LT(different, parts / 50) << int(element->GetType()) << " " << quarters;
        }
    }
}

TEST_F(RendererHUDManagerTest, OpacitiesMultiply) {
    HUDElement* parent = AddElement(Type::kTypeContainer, {0, 0}, {1, 1});
    HUDElement* child = AddElement(Type::kTypeContainer, {0, 0}, {1, 1});
    parent->ContainerAddChild(child);
    const struct {
        const char* name;
        uint8_t opacity;
        uint8_t childOpacity;
        uint32_t childColor;
        uint32_t grey;  ///< of the child
    } rows[] = {
        {"opaque", 255, 255, 0x808080FF, 255},
        {"alphas count twice", 255, 255, 0x80808080, 64},
        {"half of a half", 128, 128, 0x808080FF, 64},
        {"transparent", 255, 0, 0x808080FF, 0},
        {"in a transparent parent", 0, 255, 0x808080FF, 0},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        parent->SetOpacity(row.opacity);
        parent->backgroundColor = GFXColor(0u);
        child->SetOpacity(row.childOpacity);
        child->backgroundColor = GFXColor(row.childColor);
        EXPECT_NEAR(At(Draw(), 0, 0) >> 24, row.grey, 2);
    }
    child->opacityWave = Wave{.offset = 0.5f};
    parent->SetOpacity(255);
    child->SetOpacity(255);
    EXPECT_NEAR(At(Draw(), 0, 0) >> 24, 128, 2);
}

TEST_F(RendererHUDManagerTest, HiddenComponentsHideTheirChildren) {
    HUDElement* parent = AddElement(Type::kTypeContainer, {0, 0}, {1, 1});
    HUDElement* child = AddElement(Type::kTypeContainer, {0, 0}, {0.5f, 0.5f});
    parent->ContainerAddChild(child);
    parent->backgroundColor = GFXColor(0u);
    EXPECT_EQ(At(Draw(), 0, 0), 0xFFFFFFFFu);
    parent->SetFlag(HUDElement::kVisible, false);
    EXPECT_EQ(At(Draw(), 0, 0), 0x000000FFu);
    // Off the screen, with a child that would be back on it.
    parent->SetFlag(HUDElement::kVisible, true);
    parent->position = {-2, 0};
    child->position = {4, 0};
    EXPECT_EQ(At(Draw(), 0, 0), 0x000000FFu);
    parent->position = {-1, 0};
    child->position = {2, 0};
    EXPECT_EQ(At(Draw(), 0, 0), 0xFFFFFFFFu);
    // What is turned is seen as far as it reaches.
    HUDElement* turned = AddElement(Type::kTypeContainer, {1.2f, -0.8f}, {0.2f, 2});
    turned->rotation = Math::kPi / 2;
    EXPECT_EQ(At(Draw(), 0.8f, -0.8f), 0xFFFFFFFFu);
    EXPECT_EQ(m_tree->FindUnderCoordElement({0.8f, -0.8f}), turned);
}

TEST_F(RendererHUDManagerTest, ProgressGrowsInItsDirection) {
    HUDElement* progress = AddElement(Type::kTypeProgress, {0, 0}, {2, 2});
    progress->progressValue = 64;
    constexpr Vector2 kFilled[] = {{-0.9f, 0}, {0.9f, 0}, {0, -0.9f}, {0, 0.9f}};
    for (int orientation = 0; orientation < 4; ++orientation) {
        progress->orientation = HUDElement::Orientation(orientation);
        const Picture picture = Draw();
        for (const Vector2& point : kFilled)
            EXPECT_EQ(At(picture, point.x, point.y) == 0xFFFFFFFF, point == kFilled[orientation]);
    }
}

/// A red panel over a green scene. Only where it hides everything may the scene be left out.
TEST_F(RendererHUDManagerTest, KnowsWhatItCovers) {
    AddShape(CreateBox({20, 20, 1}), CreateMaterial(GFXColor(0x008000FF)), {});
    const struct {
        const char* name;
        std::function<void(HUDElement&)> change;
        bool isCovered;
    } rows[] = {
        {"plain", [](HUDElement&) {}, true},
        {"translucent", [](HUDElement& e) { e.SetOpacity(254); }, false},
        {"translucent colour", [](HUDElement& e) { e.backgroundColor = GFXColor(0x800000FE); }, false},
        {"invisible", [](HUDElement& e) { e.SetFlag(HUDElement::kVisible, false); }, false},
        {"round", [](HUDElement& e) { e.shapeType = HUDElement::kShapeTypeRoundRectangle; }, false},
        {"small",
         [](HUDElement& e) {
             e.SetSize({1.9f, 2});
         },
         false},
        {"moved",
         [](HUDElement& e) {
             e.position = {0.1f, 0};
         },
         false},
        {"moved by its origin", [](HUDElement& e) { e.origin = HUDElement::kOriginTopLeft; }, false},
        {"turned", [](HUDElement& e) { e.rotation = 0.5f; }, false},
        {"added", [](HUDElement& e) { e.blendMode = HUDElement::kBlendModeAdd; }, false},
        {"with holes", [](HUDElement& e) { e.backgroundImage = CreateArrow(); }, false},
        {"waving", [](HUDElement& e) { e.opacityWave = Wave{.offset = 0.5f}; }, false},
        {"large enough",
         [](HUDElement& e) {
             e.position = {0.1f, 0};
             e.SetSize({2.2f, 2});
         },
         true},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        m_tree->Reset();
        HUDElement* panel = AddElement(Type::kTypeContainer, {0, 0}, {2, 2});
        panel->backgroundColor = GFXColor(0x800000FF);
        row.change(*panel);
        RendererHUDManager manager(*GFXDevice::GetInstance());
        EXPECT_FALSE(manager.IsEntireScreenCovered());
        manager.DrawTree(m_tree);
        EXPECT_EQ(manager.IsEntireScreenCovered(), row.isCovered);
        const Picture picture = Draw();
        const bool showsScene = std::any_of(picture.pixels.begin(), picture.pixels.end(),
                                            [](uint32_t pixel) { return pixel & 0x00FF0000; });
        EXPECT_EQ(showsScene, !row.isCovered);
    }
}

/// What one component shows is drawn by another one, elsewhere.
TEST_F(RendererHUDManagerTest, DrawsIntoRenderMaps) {
    const auto renderMap = Ref<GFXRenderMap>::Adopt(static_cast<GFXRenderMap*>(
        Resource::GetFactory()->CreatePersistantResource(Resource::kRenderMap, "Mirror")));
    HUDElement* mirror = AddElement(Type::kTypeRenderMap, {0.5f, 0}, {1, 1});
    mirror->renderMap = renderMap;
    mirror->foregroundColor = GFXColor(0x808080FF);

    HUDElement* left = AddElement(Type::kTypeContainer, {-0.5f, 0}, {1, 2});
    ASSERT_TRUE(m_tree->SetElementOffscreenOutput(left, "Mirror"));
    Picture picture = Draw();
    EXPECT_EQ(At(picture, 0.25f, 0.4f), 0xFFFFFFFFu);
    EXPECT_EQ(At(picture, 0.75f, 0.4f), 0x000000FFu);
    // Nothing is left of the last picture.
    left->position = {0.5f, 0};
    picture = Draw();
    EXPECT_EQ(At(picture, 0.25f, 0.4f), 0x000000FFu);
    EXPECT_EQ(At(picture, 0.75f, 0.4f), 0xFFFFFFFFu);
}

TEST_F(RendererHUDManagerTest, ShowsOfAFilmThePictureAlone) {
    const Ref<Testing::FakeMovie> movie = Testing::FakeMovie::Create();
    constexpr uint16_t kSide = 16;
    std::vector<uint8_t> texels(kSide * kSide / 2 * 3, 0xFF);
    texels.resize(texels.size() * 2);
    movie->GetTexture()->CreateColor24(kSide, kSide, GFXTexture::kStatic, texels.data());
    movie->textureScale = {1, 7.5f / kSide};
    HUDElement* element = AddElement(Type::kTypeMovie, {0, 0}, {1, 1});
    element->movie = movie.Get();
    element->foregroundColor = GFXColor(0x808080FF);
    const Picture picture = Draw();
    for (const float y : {-0.45f, 0.0f, 0.45f}) EXPECT_EQ(At(picture, 0, y), 0xFFFFFFFFu) << y;
}

TEST_F(RendererHUDManagerTest, ShowsThePagesOfABrowser) {
    struct Browser final : WEBBrowser {
        bool CreateInstance(uint16_t& instance, uint16_t width, uint16_t height) override {
            instance = 7;
            return page->CreateColor32(width, height, GFXTexture::kDynamic);
        }
        bool OpenURL(uint16_t instance, const String&) override {
            const std::vector<uint8_t> white(512 * 512 * 4, 255);
            return instance == 7 && page->UpdateData(white.data());
        }
        void DestroyInstance(uint16_t instance) override { destroyed = instance; }
        GFXTexture* GetTexture(uint16_t instance) override { return instance == 7 ? page.Get() : nullptr; }

        const Ref<GFXTexture> page = GFXTexture::CreateTemporary();
        int destroyed = 0;
    } browser;
    HUDElement* view = AddElement(Type::kTypeWebView, {0, 0}, {1, 1});
    view->foregroundColor = GFXColor(0x808080FF);
    EXPECT_EQ(At(Draw(), 0, 0), 0xFFFFFFFFu);
    m_tree->DestroyElement(view);
    EXPECT_EQ(browser.destroyed, 7);
}

/// The camera films for as long as there is a component that shows it.
TEST_F(RendererHUDManagerTest, ShowsWhatTheCameraSees) {
    constexpr uint16_t kSide = 16;
    Testing::FakeCamera camera(V4L2_PIX_FMT_BGR24, kSide, kSide);
    std::string picture;
    for (int i = 0; i < kSide * kSide; ++i)
        picture += i % kSide < kSide / 2 ? std::string("\xFF\0\0", 3) : std::string("\0\0\xFF", 3);
    camera.Show(picture);

    VIDDevice device;
    HUDElement* view = AddElement(Type::kTypeCameraView, {0, 0}, {1, 1});
    view->foregroundColor = GFXColor(0x808080FF);
    HUDElement* other = m_tree->CreateElement(Type::kTypeCameraView);
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(30);
    // As in a mirror.
    while (At(Draw(), -0.25f, 0) != 0xFF0000FF && std::chrono::steady_clock::now() < end) continue;
    EXPECT_EQ(At(Draw(), -0.25f, 0), 0xFF0000FF);
    EXPECT_EQ(At(Draw(), 0.25f, 0), 0x0000FFFFu);

    m_tree->DestroyElement(view);
    EXPECT_TRUE(camera.IsFilming());
    m_tree->DestroyElement(other);
    EXPECT_FALSE(camera.IsFilming());
}

}  // namespace Corvane::EngineCore
