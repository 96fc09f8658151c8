#include "EngineCore/HighLevel/Rendering/Renderer.h"

#include <cstring>

#include "EngineCore/LowLevel/Graphics/GFXRenderTarget.h"
#include "tests/Support/FakeMovie.h"
#include "tests/Support/RenderingTest.h"

namespace Corvane::EngineCore {

namespace {

using Testing::Picture;
using Testing::Screen;

class RendererShotsTest : public Testing::RenderingTest {
protected:
    void SetUp() override {
        RenderingTest::SetUp();
        if (!IsSkipped()) m_target = GFXDevice::GetInstance()->GetRenderTarget();
    }

    Picture Take(uint16_t width, uint16_t height, GFXPixelBuffer::PixelFormat format = GFXPixelBuffer::kRGB) {
        if (m_user) m_renderer->PreparePlayer(m_user);
        const auto buffer = GFXPixelBuffer::Create(uint32_t(width) * height, format);
        EXPECT_TRUE(m_renderer->DrawToPixelBuffer(m_scene, width, height, buffer));
        EXPECT_TRUE(buffer->Lock(GFXBuffer::kRead));
        Picture picture = {width, height, {}};
        const uint8_t* channel = buffer->GetLocked();
        for (uint32_t i = 0; i < buffer->GetCount(); ++i, channel += buffer->GetBytesPerPixel())
            picture.pixels.push_back(uint32_t(channel[0] << 24 | channel[1] << 16 | channel[2] << 8 | 0xFF));
        buffer->Unlock();
        return picture;
    }

    /// A color for each direction whose coordinates are among -1, -0.5, 0.5 and 1.
    static uint32_t GetColor(const Vector3& direction) {
        const auto getChannel = [](float part) { return uint32_t(128 + part * 120); };
        return getChannel(direction.x) << 24 | getChannel(direction.y) << 16 | getChannel(direction.z) << 8 |
               0xFF;
    }
    /// A ball that has it, seen from the camera.
    void AddBall(const Vector3& direction) {
        // Colours are drawn twice as bright.
        const Ref<GFXMaterial> material =
            CreateMaterial(GFXColor((GetColor(direction) >> 1 & 0x7F7F7F00) | 0xFF));
        AddShape(CreateBall(0.6f), material,
                 m_camera->GetTransform().ComputeGlobalTranslation() + direction * 5);
    }
    static bool IsNear(uint32_t a, uint32_t b) {
        for (int shift = 8; shift < 32; shift += 8)
            if (std::abs(int(a >> shift & 0xFF) - int(b >> shift & 0xFF)) > 2) return false;
        return true;
    }

    GFXRenderTarget* m_target = nullptr;
};

}  // namespace

TEST_F(RendererShotsTest, TilesMakeTheWholePicture) {
    // What lies on the screen goes on from tile to tile, whether it is before or behind the scene or in it.
    const Ref<GFXTexture> picture = GFXTexture::CreateTemporary();
    constexpr uint8_t kTexels[] = {40, 80, 160, 160, 80, 40, 40, 160, 80, 120, 120, 120};
    picture->CreateColor24(2, 2, GFXTexture::kStatic, kTexels);
    SceneSettings& settings = m_scene->GetSettings();
    settings.background.texture = picture;
    settings.levels = {.master = 1, .red = 1.2f, .green = 1, .blue = 0.8f};
    settings.contrast = 0.2f;
    const Ref<GFXMaterial> glass = CreateMaterial(GFXColor(0x808080FF));
    glass->maps[GFXMaterial::kBaseMap] = picture;
    glass->modifiers[GFXMaterial::kBaseMap].emplace().mappingType =
        GFXMaterial::TextureMappingModifier::kScreen;
    AddShape(CreateBall(2), glass, {1, -1, 0});
    const Ref<GFXMaterial> outlined = CreateMaterial(GFXColor(0x204060FF));
    outlined->SetOption(GFXMaterial::kUseOutline, true);
    AddShape(CreateBox({2, 3, 2}), outlined, {-2, 0.5f, 0});
    m_renderer->SetMask(Renderer::kBarsAboveAndBelow);
    m_renderer->SetFade(Renderer::kColorFade, GFXColor(0x00FF00FF), 0.2f);

    m_user = m_game->CreatePlayer(0, true);
    HUDTree& tree = *HUDTree::Get(m_user);
    tree.defaultFont = CreateFont();
    HUDElement* panel = tree.CreateElement(HUDElement::kTypeLabel);
    panel->SetSize({1.2f, 0.3f});
    panel->position = {0.1f, 0.1f};
    panel->rotation = 0.2f;
    panel->shapeType = HUDElement::kShapeTypeRoundRectangle;
    panel->backgroundColor = GFXColor(0x102040C0);
    panel->SetText("Score 1,250");

    const Picture whole = Draw();
    Screen::Save(whole, "Whole");
    const struct {
        int width, height, rotation;
    } rows[] = {{320, 240, 0}, {160, 120, 0}, {100, 90, 0}, {50, 240, 0}, {100, 200, 90}, {320, 70, 180}};
    for (const auto& row : rows) {
        SCOPED_TRACE(std::to_string(row.width) + " x " + std::to_string(row.height));
        m_target->Resize(uint16_t(row.width), uint16_t(row.height));
        GFXDevice::GetInstance()->SetViewportRotation(row.rotation);
        for (const auto format : {GFXPixelBuffer::kRGB, GFXPixelBuffer::kRGBA}) {
            const Picture tiles = Take(Screen::kWidth, Screen::kHeight, format);
            Screen::Save(tiles, std::to_string(row.width));
            EXPECT_TRUE(Screen::IsSame(tiles, whole, 3));
        }
    }
    GFXDevice::GetInstance()->SetViewportRotation(0);
    m_target->Resize(Screen::kWidth, Screen::kHeight);
    EXPECT_TRUE(Screen::IsSame(Draw(), whole, 0));

    // A single tile fills the target.
    m_renderer->PreparePlayer(m_user);
    EXPECT_TRUE(m_renderer->DrawTile(m_scene, {0.25f, 0.5f}, {0.75f, 1}, true));
    const Picture tile = Screen::ReadPixels();
    const Picture large = Take(2 * Screen::kWidth, 2 * Screen::kHeight);
    for (int y = 0; y < Screen::kHeight; ++y) {
        for (int x = 0; x < Screen::kWidth; ++x)
            ASSERT_TRUE(IsNear(tile.At(x, y), large.At(x + Screen::kWidth / 2, y + Screen::kHeight)))
                << x << ", " << y;
    }
}

/// On each edge of the cube lie two balls, and both faces show the half of each at the same place.
TEST_F(RendererShotsTest, CubeFacesJoin) {
    const struct {
        Vector3 ahead, right, up;
    } faces[] = {{{0, 0, -1}, {1, 0, 0}, {0, 1, 0}}, {{1, 0, 0}, {0, 0, 1}, {0, 1, 0}},
                 {{0, 0, 1}, {-1, 0, 0}, {0, 1, 0}}, {{-1, 0, 0}, {0, 0, -1}, {0, 1, 0}},
                 {{0, 1, 0}, {1, 0, 0}, {0, 0, 1}},  {{0, -1, 0}, {1, 0, 0}, {0, 0, -1}}};
    // Where the camera looks doesn't matter.
    m_camera->GetTransform().Target({3, 2, 1}, {0, 1, 0}, 1, Space::kGlobal);
    m_camera->GetCameraAttributes()->aspectRatioScale = 2;
    for (const auto& face : faces) {
        for (float side : {-1.f, 1.f}) {
            for (float along : {-0.5f, 0.5f}) AddBall(face.ahead + face.right * side + face.up * along);
        }
    }
    for (float x : {-1.f, 1.f}) {
        for (float y : {-1.f, 1.f}) {
            for (float along : {-0.5f, 0.5f}) AddBall({along, y, x});
        }
    }
    const Picture before = Draw();
    for (uint8_t i = 0; i < std::size(faces); ++i) {
        EXPECT_TRUE(m_renderer->DrawCubeFace(m_scene, i, true));
        const Picture picture = Screen::ReadPixels();
        Screen::Save(picture, std::to_string(i));
        for (float side : {-1.f, 1.f}) {
            for (float along : {-0.5f, 0.5f}) {
                for (const Vector2& place : {Vector2(side, along), Vector2(along, side)}) {
                    const uint32_t pixel = picture.At(int((place.x + 1) / 2 * (Screen::kWidth - 1)),
                                                      int((place.y + 1) / 2 * (Screen::kHeight - 1)));
                    EXPECT_TRUE(IsNear(
                        pixel, GetColor(faces[i].ahead + faces[i].right * place.x + faces[i].up * place.y)))
                        << int(i) << ": " << place.x << ", " << place.y;
                }
            }
        }
    }
    EXPECT_TRUE(Screen::IsSame(Draw(), before, 0));
}

TEST_F(RendererShotsTest, PanoramasGoAllAround) {
    // The camera looks down to the right, in a ship that heels.
    Object* ship = AddVisible(Object::kTypeGroup, {0, 1, 0});
    ship->GetGroupAttributes()->AddSubObject(m_camera, true);
    Quaternion heel;
    heel.SetAngles(0, 0, 0.3f);
    ship->GetTransform().SetRotation(heel, Space::kGlobal);
    m_camera->GetTransform().Target(
        m_camera->GetTransform().ComputeGlobalTranslation() + Vector3(1, -0.7f, 0), {0, 1, 0}, 1,
        Space::kGlobal);
    m_scene->UpdateAllObjects();
    // They lie where the four views meet and beside their middles.
    for (float side : {-1.f, 1.f}) {
        for (float other : {-1.f, -0.5f, 0.5f, 1.f}) {
            AddBall({side, 0.5f, other});
            AddBall({other, 0.5f, side});
        }
    }
    m_user = m_game->CreatePlayer(0, true);
    HUDElement* panel = HUDTree::Get(m_user)->CreateElement(HUDElement::kTypeContainer);
    panel->SetSize({1, 0.2f});
    panel->position = {0, -0.9f};
    panel->backgroundColor = GFXColor(0x7F0000FF);
    panel->borderColor = GFXColor(0u);
    m_renderer->PreparePlayer(m_user);
    EXPECT_TRUE(m_renderer->DrawPanoramic(m_scene, true));
    const Picture picture = Screen::ReadPixels();

    constexpr int kQuarter = Screen::kWidth / 4;
    const Vector3 ahead[] = {{1, 0, 0}, {0, 0, 1}, {-1, 0, 0}, {0, 0, -1}};
    for (int i = 0; i < 4; ++i) {
        const Vector3 right = ahead[(i + 1) % 4];
        for (float x : {-1.f, -0.5f, 0.5f, 1.f}) {
            // As wide as high in pixels.
            const int column = i * kQuarter + int((x + 1) / 2 * (kQuarter - 1));
            const uint32_t pixel = picture.At(column, Screen::kHeight / 2 + kQuarter / 4);
            EXPECT_TRUE(IsNear(pixel, GetColor(ahead[i] + right * x + Vector3(0, 0.5f, 0))))
                << i << ": " << x;
        }
    }
    // The interface is there once.
    for (int x = 0; x < Screen::kWidth; ++x)
        EXPECT_EQ(picture.At(x, 10) == 0xFE0000FF, x >= kQuarter && x < 3 * kQuarter) << x;
}

TEST_F(RendererShotsTest, LeaveNoTraceInTheGame) {
    AddShape(CreateBox({2, 2, 2}), CreateMaterial(GFXColor(0x800000FF)), {0, 0, 0});
    AddShape(CreateBox({9, 9, 1}), CreateMaterial(GFXColor(0x408040FF)), {0, 0, 20});
    m_scene->GetSettings().bloom = {
        .exposure = 1, .threshold = 0.5f, .kernelSize = 1, .coloring = 1, .motionBlur = 0.9f};
    m_camera->GetCameraAttributes()->effects.motionBlurFactor = 0.9f;
    m_camera->GetCameraAttributes()->effects.velocityBlurFactor = 1;
    for (int i = 0; i < 50; ++i) Draw();
    const Picture picture = Draw();
    const Matrix44 seen = m_camera->GetCameraAttributes()->GetViewProjectionMatrix();
    const std::function<void()> shots[] = {
        [&] {
            m_renderer->DrawTile(m_scene, {0.5f, 0.5f}, {1, 1}, true);
        },
        [&] { EXPECT_TRUE(Screen::IsSame(Take(Screen::kWidth, Screen::kHeight), picture, 3)); },
        [&] { Take(100, 100); },
        [&] { m_renderer->DrawCubeFace(m_scene, 2, true); },
        [&] { m_renderer->DrawPanoramic(m_scene, true); },
    };
    for (const auto& take : shots) {
        take();
        EXPECT_EQ(m_camera->GetCameraAttributes()->GetViewProjectionMatrix(), seen);
        EXPECT_TRUE(Screen::IsSame(Draw(), picture, 3)) << &take - shots;
    }
}

TEST_F(RendererShotsTest, NeedAllTheyAreMadeOf) {
    const auto buffer = GFXPixelBuffer::Create(100, GFXPixelBuffer::kRGB);
    const auto takeAll = [&] {
        return std::string() + (m_renderer->DrawTile(m_scene, {0, 0}, {1, 1}, true) ? 'x' : '-') +
               (m_renderer->DrawToPixelBuffer(m_scene, 10, 10, buffer) ? 'x' : '-') +
               (m_renderer->DrawCubeFace(m_scene, 5, true) ? 'x' : '-') +
               (m_renderer->DrawPanoramic(m_scene, true) ? 'x' : '-');
    };
    EXPECT_EQ(takeAll(), "xxxx");
    EXPECT_FALSE(m_renderer->DrawTile(m_scene, {0.5f, 0}, {0.5f, 1}, true));
    EXPECT_FALSE(m_renderer->DrawCubeFace(m_scene, 6, true));
    EXPECT_FALSE(m_renderer->DrawToPixelBuffer(m_scene, 10, 11, buffer));
    EXPECT_FALSE(m_renderer->DrawToPixelBuffer(m_scene, 0, 10, buffer));
    EXPECT_FALSE(m_renderer->DrawToPixelBuffer(m_scene, 10, 10, nullptr));
    EXPECT_FALSE(m_renderer->DrawCubeFace(nullptr, 0, true));
    m_scene->SetActiveCamera(nullptr);
    EXPECT_EQ(takeAll(), "----");
    m_scene->SetActiveCamera(m_camera);
    GFXDevice::GetInstance()->SetRenderTarget(nullptr);
    EXPECT_EQ(takeAll(), "----");
    GFXDevice::GetInstance()->SetDefaultRenderTarget();
    EXPECT_EQ(takeAll(), "xxxx");
}

/// The screen is 4 to 3.
TEST_F(RendererShotsTest, OverlayMoviesFitTheScreen) {
    const struct {
        uint16_t width, height;
        int left, bottom;
    } rows[] = {{64, 48, 0, 0}, {64, 36, 0, 30}, {40, 40, 40, 0}, {8, 48, 140, 0}};
    for (const auto& row : rows) {
        const Ref<Testing::FakeMovie> movie = Testing::FakeMovie::Create();
        // The upper half of the texture isn't the picture's.
        std::vector<uint8_t> white(size_t(row.width) * row.height * 3, 0xFF);
        white.resize(white.size() * 2);
        movie->GetTexture()->CreateColor24(row.width, row.height * 2, GFXTexture::kStatic, white.data());
        movie->textureScale = {1, 0.5f};
        m_target->viewportScale = {0.5f, 0.5f};
        EXPECT_TRUE(m_renderer->DrawOverlayMovie(movie));
        EXPECT_EQ(m_target->viewportScale, Vector2(0.5f, 0.5f));
        m_target->viewportScale = {1, 1};
        const Picture picture = Screen::ReadPixels();
        const auto find = [&](int stepX, int stepY) {
            int i = 0;
            while (picture.At(stepX ? i : Screen::kWidth / 2, stepY ? i : Screen::kHeight / 2) == 0x000000FF)
                ++i;
            return i;
        };
        EXPECT_EQ(find(1, 0), row.left) << row.width;
        EXPECT_EQ(find(0, 1), row.bottom) << row.width;
    }
}

}  // namespace Corvane::EngineCore
