#include "EngineCore/HighLevel/Rendering/RendererOcean.h"

#include "EngineCore/LowLevel/Resource/ResourceFactory.h"
#include "tests/Support/GLCalls.h"
#include "tests/Support/RenderingTest.h"

namespace Corvane::EngineCore {

namespace {

using Testing::Picture;
using Testing::Screen;

class RendererOceanTest : public Testing::RenderingTest {
protected:
    void SetUp() override {
        RenderingTest::SetUp();
        if (IsSkipped()) return;
        Math::SetRandomSeed(1);
        m_ocean = m_scene->GetOcean();
        ASSERT_TRUE(m_ocean->CreateOcean(64, 1, 4));
    }

    void PlaceCamera(const Vector3& place, const Vector3& target) {
        m_camera->GetTransform().SetTranslation(place, Space::kGlobal);
        m_camera->GetTransform().Target(target, {0, 1, 0}, 1, Space::kGlobal);
        m_camera->Update(true);
    }

    /// The evening sky, with the sun just above the horizon at -z.
    void PaintSky() {
        using SkyBox = SceneSettings::SkyBox;
        constexpr int kSide = 256;
        const auto getDirection = [](int face, float u, float v) -> Vector3 {
            switch (face) {
                case SkyBox::kNegativeZ:
                    return {u, v, -1};
                case SkyBox::kPositiveX:
                    return {1, v, u};
                case SkyBox::kPositiveZ:
                    return {-u, v, 1};
                case SkyBox::kNegativeX:
                    return {-1, v, -u};
                case SkyBox::kPositiveY:
                    return {u, 1, v};
                default:
                    return {u, -1, -v};
            }
        };
        const Vector3 sun = Vector3(0.15f, 0.1f, -1).Normalize();
        for (int face = 0; face < SkyBox::kFaceCount; ++face) {
            std::vector<uint8_t> texels;
            for (int i = 0; i < kSide * kSide; ++i) {
                const float u = 2 * (float(i % kSide) + 0.5f) / kSide - 1,
                            v = 2 * (float(i / kSide) + 0.5f) / kSide - 1;
                const Vector3 direction = getDirection(face, u, v).Normalize();
                const float height = std::max(direction.y, 0.f), toSun = std::max(direction.Dot(sun), 0.f);
                Vector3 color =
                    Vector3::Interpolate({0.95f, 0.55f, 0.3f}, {0.2f, 0.25f, 0.5f},
                                         std::min(1.f, 2.2f * std::sqrt(height) * (1.2f - 0.5f * toSun)));
                color += Vector3(0.5f, 0.3f, 0.1f) * std::pow(toSun, 20.f);
                color += Vector3(1, 0.9f, 0.6f) * (toSun > 0.9988f ? 1.f : std::pow(toSun, 900.f));
                for (int c = 0; c < 3; ++c) texels.push_back(uint8_t(255 * std::min(color[c], 1.f)));
            }
            const Ref<GFXTexture> texture = GFXTexture::CreateTemporary();
            texture->CreateColor24(kSide, kSide, GFXTexture::kStatic, texels.data());
            m_scene->GetSettings().skyBox.textures[face] = texture;
        }
    }

    Ref<GFXMaterial> CreateLit(uint32_t color) {
        const Ref<GFXMaterial> material = CreateMaterial(GFXColor(0x000000FF));
        material->ambient = material->diffuse = GFXColor(color);
        material->SetOption(GFXMaterial::kDynLightingReceiver, true);
        return material;
    }

    void BuildIsland() {
        PaintSky();
        m_scene->GetSettings().ambientColor = GFXColor(0x504858FF);
        AddLight(ObjectLightAttributes::kDirectional, GFXColor(0xFFB070FF), {})
            ->GetTransform()
            .Target({-2, -1, 3}, {0, 1, 0}, 1, Space::kGlobal);
        Object* island = AddShape(CreateBall(10), CreateLit(0x705838FF), {0, -0.8f, -30});
        island->GetTransform().SetScale({1, 0.18f, 1});
        AddShape(CreateBall(1.2f), CreateLit(0x505050FF), {5, 0.3f, -22});
        for (int i = 0; i < 5; ++i)
            AddShape(CreateBox({2 - 0.2f * i, 2, 2 - 0.2f * i}), CreateLit(i % 2 ? 0xA02820FF : 0xC0C0B8FF),
                     {1, 1.5f + 2 * i, -30});
        AddShape(CreateBall(0.8f), CreateMaterial(GFXColor(0x807040FF)), {1, 11.2f, -30});
    }

    /// The pixel that shows a point of the world.
    uint32_t At(const Picture& picture, const Vector3& point) const {
        Vector3 place;
        m_camera->GetCameraAttributes()->ProjectPoint(place, point);
        return picture.At(int((place.x + 1) / 2 * Screen::kWidth), int((place.y + 1) / 2 * Screen::kHeight));
    }

    /// The same in a picture of twice the size, of which the tile is drawn that has the point.
    uint32_t AtInTile(const Vector3& point) {
        Vector3 place;
        m_camera->GetCameraAttributes()->ProjectPoint(place, point);
        const Vector2 corner(std::floor(place.x + 1) / 2, std::floor(place.y + 1) / 2);
        EXPECT_TRUE(m_renderer->DrawTile(m_scene, corner, corner + Vector2(0.5f, 0.5f), true));
        return Screen::ReadPixels().At(int((place.x + 1 - 2 * corner.x) * Screen::kWidth),
                                       int((place.y + 1 - 2 * corner.y) * Screen::kHeight));
    }

    SceneOcean* m_ocean = nullptr;
};

}  // namespace

TEST_F(RendererOceanTest, MirrorsWhatStandsInIt) {
    GFXOcean& surface = m_ocean->settings.surface;
    surface.wavesAmplitude = surface.reflectionNoiseScale = 0;
    surface.fresnelBias = 1;
    surface.surfaceColor = GFXColor(0x0000FF00);
    AddShape(CreateBox({2, 6, 1}), CreateMaterial(GFXColor(0x800000FF)), {1, 0, 0});
    AddShape(CreateBox({2, 2, 1}), CreateMaterial(GFXColor(0x008000FF)), {-3, 3, 0});
    m_camera->GetCameraAttributes()->maxViewDistance = 30;
    for (const Vector3& place : {Vector3(0, 2, 10), Vector3(6, 3, 9)}) {
        PlaceCamera(place, {0, 0, 0});
        const Picture picture = Draw();
        EXPECT_EQ(At(picture, {1, 2, 0.5f}), 0xFF0000FFu);
        EXPECT_EQ(At(picture, {1, -2, 0.5f}), 0xFF0000FFu);
        EXPECT_EQ(At(picture, {-3, -3, 0.5f}), 0x00FF00FFu);
        // The sky is black, the water to the horizon blue.
        EXPECT_EQ(At(picture, {-4600, 500, -10000}), 0x000000FFu);
        EXPECT_EQ(At(picture, {-1, -1, 0.5f}), 0x0000FFFFu);
        EXPECT_EQ(At(picture, {-3000, 0, -10000}), 0x0000FFFFu);

        EXPECT_EQ(AtInTile({1, -2, 0.5f}), 0xFF0000FFu);
        EXPECT_EQ(AtInTile({-3, -3, 0.5f}), 0x00FF00FFu);
        EXPECT_EQ(AtInTile({-1, -1, 0.5f}), 0x0000FFFFu);
    }

    for (const float distance : {1e3f, 1e6f, 1e9f, Math::kLargest}) {
        m_camera->GetCameraAttributes()->maxViewDistance = distance;
        EXPECT_EQ(At(Draw(), {-1, -1, 0.5f}), 0x0000FFFFu) << distance;
    }
    m_camera->GetCameraAttributes()->maxViewDistance = 30;

    // It also stands in a lost context, and on a screen that is turned.
    Kernel::GetInstance()->HandleGraphicContextLoss();
    GFXDevice& device = *GFXDevice::GetInstance();
    PlaceCamera({0, 2, 10}, {0, 0, 0});
    for (const int16_t rotation : {90, 180, -90, 0}) {
        SCOPED_TRACE(rotation);
        device.SetViewportRotation(rotation);
        const Picture picture = Draw();
        EXPECT_EQ(At(picture, {1, 2, 0.5f}), 0xFF0000FFu);
        EXPECT_EQ(At(picture, {1, -2, 0.5f}), 0xFF0000FFu);
        EXPECT_EQ(At(picture, {-1, -2, 0.5f}), 0x0000FFFFu);
    }
}

/// In front of a wall, rough water shows the wall only.
TEST_F(RendererOceanTest, LeavesNoGapsAtTheShore) {
    GFXOcean& surface = m_ocean->settings.surface;
    surface.fresnelBias = 1;
    surface.surfaceColor = GFXColor(0x0000FF00);
    AddShape(CreateBox({400, 120, 1}), CreateMaterial(GFXColor(0x800000FF)), {0, 0, 0});
    for (const float amplitude : {0.f, 1.f, 3.f}) {
        SCOPED_TRACE(amplitude);
        surface.wavesAmplitude = amplitude;
        for (const Vector3& place : {Vector3(0, 4, 10), Vector3(0, 2, 25), Vector3(2, 5, 6)}) {
            PlaceCamera(place, {0, 1, 0});
            m_ocean->RunOneFrame(2);
            EXPECT_TRUE(Screen::IsColor(Draw(), 0xFF0000FF));
        }
    }
}

/// Beside a distant isle, rough water doesn't mirror the ground below it.
TEST_F(RendererOceanTest, MirrorsNoGroundBesideIsles) {
    GFXOcean& surface = m_ocean->settings.surface;
    surface.fresnelBias = 1;
    surface.surfaceColor = GFXColor(0x0000FF00);
    AddShape(CreateBall(300), CreateMaterial(GFXColor(0x800000FF)), {0, -100, 0})
        ->GetTransform()
        .SetScale({1, 0.4f, 1});
    m_camera->GetCameraAttributes()->maxViewDistance = 5000;
    m_camera->GetCameraAttributes()->fieldOfView = 0.2f;
    PlaceCamera({0, 10, 900}, {0, 0, 0});
    const Picture picture = Draw();
    EXPECT_EQ(At(picture, {0, 10, 100}), 0xFF0000FFu);
    EXPECT_EQ(At(picture, {-450, 0, -1500}), 0x0000FFFFu);
}

/// Plates that lie a little above the water are seen from above, those a little below are not.
TEST_F(RendererOceanTest, StandsWhereScriptsFindIt) {
    m_ocean->settings.surface.fresnelBias = 1;
    m_ocean->settings.wavesMeanHeight = 2;
    const Ref<GFXMesh> plate = CreateBox({0.2f, 0.01f, 0.2f});
    const Ref<GFXMaterial> red = CreateMaterial(GFXColor(0x800000FF));
    Array<Object*> plates;
    for (int i = 0; i < 100; ++i) {
        plates.Add(AddShape(plate, red, {}));
        plates.GetLast()->SetStatus(Object::kStatusNotReflectable, true);
    }
    for (const float x : {0.f, 1.f, 2.9f, -1000.5f}) {
        SCOPED_TRACE(x);
        PlaceCamera({x, 12, 0}, {x, 0, -0.01f});
        m_ocean->RunOneFrame(1);
        const auto getPlace = [&](int i) {
            return Vector3(x + 0.7f * float(i % 10 - 5), 0, 0.6f * float(i / 10 - 5));
        };
        for (int i = 0; i < 100; ++i) {
            Vector3 place = getPlace(i);
            place.y = m_ocean->GetHeightAt(place.x, place.z) + (i % 2 ? 0.12f : -0.12f);
            plates[i]->GetTransform().SetTranslation(place, Space::kGlobal);
        }
        const Picture picture = Draw();
        int wrong = 0;
        for (int i = 0; i < 100; ++i) {
            const Vector3 place = plates[i]->GetTransform().GetTranslation(Space::kGlobal);
            wrong += (At(picture, place) == 0xFF0000FF) != (i % 2 == 1);
        }
        EXPECT_EQ(wrong, 0);
    }
}

TEST_F(RendererOceanTest, CostsNothingWhereNobodySeesIt) {
    const auto countCalls = [this] {
        Draw();
        const int calls = Testing::GetGLCallCount();
        Draw();
        return Testing::GetGLCallCount() - calls;
    };
    m_user = m_game->CreatePlayer(0, true);
    HUDElement* menu = HUDTree::Get(m_user)->CreateElement(HUDElement::kTypeContainer);
    menu->SetSize({2, 2});
    menu->backgroundColor = GFXColor(0x102040FF);
    const struct {
        const char* name;
        Vector3 target;
        bool hasMenu, isSeen;
    } rows[] = {{"he looks down", {0, 5, -10}, false, true},
                {"he looks up", {0, 20, -1}, false, false},
                {"a menu is before it", {0, 5, -10}, true, false}};
    for (const auto& row : rows) {
        PlaceCamera({0, 10, 0}, row.target);
        menu->SetFlag(HUDElement::kVisible, row.hasMenu);
        ASSERT_TRUE(m_ocean->CreateOcean(64, 1, 4));
        const int calls = countCalls();
        m_ocean->DestroyOcean();
        EXPECT_EQ(calls > countCalls(), row.isSeen) << row.name;
    }
}

/// As their cameras see it. The player himself looks up.
TEST_F(RendererOceanTest, MonitorsShowIt) {
    m_scene->GetSettings().background.color = GFXColor(0xFF0000FF);
    m_ocean->settings.surface.fresnelBias = 1;
    m_ocean->settings.surface.surfaceColor = GFXColor(0x0000FF00);
    m_ocean->settings.surface.wavesAmplitude = m_ocean->settings.surface.reflectionNoiseScale = 0;
    const auto map = Ref<GFXRenderMap>::Adopt(
        static_cast<GFXRenderMap*>(Resource::GetFactory()->CreateTemporaryResource(Resource::kRenderMap)));
    Object* other = AddVisible(Object::kTypeCamera, {0, 10, 0});
    other->GetTransform().Target({0, 5, -10}, {0, 1, 0}, 1, Space::kGlobal);
    other->GetCameraAttributes()->renderMap = map;
    m_user = m_game->CreatePlayer(0, true);
    HUDElement* monitor = HUDTree::Get(m_user)->CreateElement(HUDElement::kTypeRenderMap);
    monitor->SetSize({1, 1});
    monitor->renderMap = map;
    monitor->foregroundColor = GFXColor(0x808080FF);
    PlaceCamera({0, 10, 0}, {0, 20, -1});
    ScreenRotation rotation;
    const auto getColor = [&](const Vector3& point) {
        const Picture picture = Draw();
        Vector3 place;
        other->GetCameraAttributes()->ProjectPoint(place, point);
        const Vector2 pixel = rotation.ToDevice(Vector2(place.x, place.y) * 0.5f);
        return picture.At(int((pixel.x + 1) / 2 * Screen::kWidth), int((pixel.y + 1) / 2 * Screen::kHeight));
    };
    EXPECT_EQ(getColor({0, -5, -29.5f}), 0x0000FFFFu);
    AddShape(CreateBox({4, 20, 1}), CreateMaterial(GFXColor(0x008000FF)), {0, 0, -30});
    GFXDevice& device = *GFXDevice::GetInstance();
    for (const int16_t degrees : {0, 90}) {
        rotation = degrees;
        device.SetViewportRotation(rotation);
        EXPECT_EQ(getColor({0, -9, -29.5f}), 0x00FF00FFu) << degrees;
        EXPECT_EQ(getColor({0, -11, -29.5f}), 0x0000FFFFu) << degrees;
    }
    device.SetViewportRotation(0);
}

TEST_F(RendererOceanTest, ShinesInTheEvening) {
    BuildIsland();
    m_camera->GetCameraAttributes()->fieldOfView = 0.45f;
    SceneOcean::Settings& settings = m_ocean->settings;
    settings.surface.surfaceColor = GFXColor(0x30405040);
    settings.surface.fresnelPower = 4;
    const struct {
        const char* name;
        Vector3 eye, target;
        float amplitude;
    } views[] = {
        {"far", {0, 4, 10}, {0, 4, -30}, 1},
        {"near", {-4, 1.5f, -10}, {2, 1.5f, -30}, 1},
        {"top", {0, 14, -8}, {0, 0, -28}, 1},
        {"calm", {0, 3, -5}, {0, 3, -30}, 0},
        {"back", {0, 4, -60}, {0, 3, -30}, 1},
        {"storm", {0, 4, 10}, {0, 4, -30}, 4},
        {"under", {-4, -1.5f, -10}, {2, 1.5f, -30}, 1},
    };
    for (const auto& view : views) {
        PlaceCamera(view.eye, view.target);
        settings.surface.wavesAmplitude = view.amplitude;
        for (int i = 0; i < 20; ++i) m_ocean->RunOneFrame(0.1f);
        const Picture picture = Draw();
        Screen::Save(picture, std::string("-") + view.name);
        if (view.eye != Vector3(0, 4, 10)) continue;
        // The sea is brighter below the sun.
        const auto getRed = [&](float x) {
            return At(picture, view.eye + Vector3(x, -0.02f, -1) * 1000) >> 24;
        };
        EXPECT_GT(getRed(0.13f), getRed(-0.4f) + 20);
    }
}

}  // namespace Corvane::EngineCore
