#include "EngineCore/HighLevel/Rendering/RendererShadowManager.h"

#include "tests/Support/GLCalls.h"
#include "tests/Support/Geometry.h"
#include "tests/Support/RenderingTest.h"

namespace Corvane::EngineCore {

namespace {

using Testing::Picture;
using Testing::Screen;

/// The camera looks down on a white floor at y = 0, which it sees at 32 pixels a meter. The sun shines to the
/// right: what is a meter above the floor has its shadow a meter aside. It gives no light, so that nothing
/// but shadows is seen.
class RendererShadowManagerTest : public Testing::RenderingTest {
protected:
    using Light = ObjectLightAttributes;
    static constexpr uint32_t kCasting = Light::kDynamic | Light::kActive | Light::kCastsShadows;

    void SetUp() override {
        RenderingTest::SetUp();
        if (IsSkipped()) return;
        m_camera->GetTransform().SetTranslation({0, 10, 0}, Space::kGlobal);
        m_camera->GetTransform().Target({0, 0, 0}, {0, 0, -1}, 1, Space::kGlobal);
        m_scene->GetSettings().shadows.ambientColor = GFXColor(0x808080FF);
        m_sun = AddLight(Light::kDirectional, GFXColor(0x000000FF), {});
        m_sun->GetTransform().Target({1, -1, 0}, {0, 1, 0}, 1, Space::kGlobal);
        m_sun->GetLightAttributes()->flags = kCasting;
    }

    static Ref<GFXMaterial> CreateShadowMaterial() {
        const Ref<GFXMaterial> material = CreateMaterial(GFXColor(0x808080FF));
        material->SetOption(GFXMaterial::kDynLightingShadowCaster, true);
        material->SetOption(GFXMaterial::kDynLightingShadowReceiver, true);
        return material;
    }
    Object* AddFloor() { return AddShape(CreateBox({60, 1, 60}), CreateShadowMaterial(), {0, -0.5f, 0}); }
    /// Its shadow is a square meter around (2.5, 0).
    Object* AddCard() { return AddShape(CreateBox({1, 0.01f, 1}), CreateShadowMaterial(), {0, 2.5f, 0}); }

    /// How bright the floor is: 'x' in the shadow, '-' in the light, '+' between.
    static char At(const Picture& picture, float x, float z) {
        const uint32_t red =
            picture.At(Screen::kWidth / 2 + int(x * 32), Screen::kHeight / 2 - int(z * 32)) >> 24;
        return red < 0x84 ? 'x' : red > 0xFC ? '-' : '+';
    }

    Object* m_sun = nullptr;
};

}  // namespace

TEST_F(RendererShadowManagerTest, DarkensWhatTheSunDoesNotReach) {
    AddFloor();
    Object* card = AddCard();
    GFXMaterial* material = card->GetShapeAttributes()->GetMeshInstance()->GetMaterial(0);
    Light& sun = *m_sun->GetLightAttributes();
    SceneSettings::Shadows& settings = m_scene->GetSettings().shadows;
    const RenderingOptions usual;

    const struct {
        const char* name;
        char expected;
        std::function<void()> change;
    } rows[] = {
        {"as it is", 'x', [] {}},
        {"hard", 'x', [&] { m_renderer->SetOptions({.softShadows = false}); }},
        {"a little soft", 'x',
         [&] { m_renderer->SetOptions({.softShadows = false, .shadowSampleCount = 4}); }},
        {"in one part", 'x', [&] { m_renderer->SetOptions({.cascadedShadows = false}); }},
        {"coarse", 'x', [&] { m_renderer->SetOptions({.softShadows = false, .shadowMapSize = 1}); }},
        {"turned off", '-', [&] { m_renderer->SetOptions({.shadows = false}); }},
        {"material casts none", '-',
         [&] { material->SetOption(GFXMaterial::kDynLightingShadowCaster, false); }},
        {"caster is hidden", '-', [&] { card->SetStatus(Object::kStatusVisible, false); }},
        {"caster is transparent", '-', [&] { material->opacity = 0; }},
        {"caster is too small to be seen", '-',
         [&] {
             card->GetTransform().SetScale({0.01f, 0.01f, 0.01f});
         }},
        {"light casts none", '-', [&] { sun.flags &= ~Light::kCastsShadows; }},
        {"light is for one object only", '-', [&] { sun.flags |= Light::kOnParentOnly; }},
        {"light is a lamp", '-', [&] { sun.type = Light::kPoint; }},
        {"fades", '+', [&] { settings.fadeDistance = 5, settings.maxDistance = 15; }},
        {"too far away", '-', [&] { settings.maxDistance = 8; }},
        {"no distance at all", '-', [&] { settings.maxDistance = -1; }},
    };
    for (const auto& row : rows) {
        row.change();
        const Picture picture = Draw();
        EXPECT_EQ(At(picture, 2.5f, 0), row.expected) << row.name;
        for (const auto& [x, z] : {std::pair(1.8f, 0.f), {3.2f, 0.f}, {2.5f, 0.7f}, {2.5f, -0.7f}})
            EXPECT_EQ(At(picture, x, z), '-') << row.name << " at " << x << ", " << z;

        m_renderer->SetOptions(usual);
        material->SetOption(GFXMaterial::kDynLightingShadowCaster, true);
        material->opacity = 255;
        card->SetStatus(Object::kStatusVisible, true);
        card->GetTransform().SetScale({1, 1, 1});
        sun.flags = kCasting;
        sun.type = Light::kDirectional;
        settings.fadeDistance = 900, settings.maxDistance = 1000;
    }
    Kernel::GetInstance()->HandleGraphicContextLoss();
    EXPECT_EQ(At(Draw(), 2.5f, 0), 'x');
}

TEST_F(RendererShadowManagerTest, CostsNothingWithoutShadows) {
    const auto countCalls = [this] {
        Draw();
        const int calls = Testing::GetGLCallCount();
        Draw();
        return Testing::GetGLCallCount() - calls;
    };
    Object* floor = AddFloor();
    Object* card = AddCard();
    m_renderer->SetOptions({.shadows = false});
    const int calls = countCalls();
    m_renderer->SetOptions({});
    EXPECT_GT(countCalls(), calls);
    const auto setOption = [](Object* object, GFXMaterial::Option option, bool value) {
        object->GetShapeAttributes()->GetMeshInstance()->GetMaterial(0)->SetOption(option, value);
    };
    for (Object* object : {floor, card}) setOption(object, GFXMaterial::kDynLightingShadowCaster, false);
    EXPECT_EQ(countCalls(), calls);
    for (Object* object : {floor, card}) {
        setOption(object, GFXMaterial::kDynLightingShadowCaster, true);
        setOption(object, GFXMaterial::kDynLightingShadowReceiver, false);
    }
    EXPECT_EQ(countCalls(), calls);
}

TEST_F(RendererShadowManagerTest, SmallGPUsDoWithoutShadows) {
    AddFloor();
    AddCard();
    GFXDevice& device = *GFXDevice::GetInstance();
    // Enough for the floor in the sun.
    Testing::SetMaxUniforms(8);
    EXPECT_EQ(At(Draw(), 2.5f, 0), '-');
    EXPECT_FALSE(device.GetCapabilities().shadows);
    Testing::SetMaxUniforms(0);
    device.EditCapabilities().shadows = true;
    device.ReloadShaders();
    EXPECT_EQ(At(Draw(), 2.5f, 0), 'x');
}

/// What bulges everywhere can't shade itself, however it lies in the light.
TEST_F(RendererShadowManagerTest, SurfacesDoNotShadeThemselves) {
    Testing::RandomGeometry random;
    const Ref<GFXMesh> ball = CreateBall(0.7f), box = CreateBox({1, 0.2f, 1.2f});
    const Ref<GFXMaterial> material = CreateShadowMaterial();
    std::vector<Object*> objects;
    // Far enough from each other for this sun.
    for (int i = 0; i < 12; ++i)
        objects.push_back(
            AddShape(i % 2 ? ball : box, material, {float(i % 4) * 2.5f - 3.75f, 0, float(i / 4) * 2 - 2}));
    m_sun->GetTransform().Target({0.3f, -1, 0.2f}, {0, 1, 0}, 1, Space::kGlobal);
    for (const uint8_t samples : {0, 4, 8}) {
        m_renderer->SetOptions({.softShadows = false, .shadowSampleCount = samples});
        for (int i = 0; i < 10; ++i) {
            for (Object* object : objects)
                object->GetTransform().SetRotation(random.Rotation(), Space::kGlobal);
            const Picture picture = Draw();
            const auto dark = std::count_if(picture.pixels.begin(), picture.pixels.end(), [](uint32_t pixel) {
                return pixel != 0x000000FF && pixel >> 24 < 0xF0;
            });
            EXPECT_EQ(dark, 0);
        }
    }
}

/// The edges of shadows stay where they are in the world while the camera moves.
TEST_F(RendererShadowManagerTest, ShadowsDoNotShimmer) {
    AddFloor();
    AddShape(CreateBall(0.7f), CreateShadowMaterial(), {-1, 1.5f, 0.3f});
    m_sun->GetTransform().Target({0.7f, -1, 0.4f}, {0, 1, 0}, 1, Space::kGlobal);
    const Picture first = Draw();
    for (int step = 1; step <= 8; ++step) {
        // By three pixels of the floor. The ball, which is higher, moves further.
        m_camera->GetTransform().Translate({3 / 32.f, 0, 0}, Space::kGlobal);
        const Picture moved = Draw();
        int changed = 0;
        for (int y = 0; y < Screen::kHeight; ++y) {
            for (int x = Screen::kWidth / 2; x < Screen::kWidth - 3 * step; ++x)
                changed += std::abs(int(first.At(x + 3 * step, y) >> 24) - int(moved.At(x, y) >> 24)) > 8;
        }
        EXPECT_EQ(changed, 0) << step;
    }
}

/// A fence, of which every other board is only painted on.
TEST_F(RendererShadowManagerTest, LightFallsThroughHoles) {
    AddFloor();
    const Ref<GFXTexture> boards = GFXTexture::CreateTemporary();
    constexpr uint8_t kTexels[] = {255, 255, 255, 255, 255, 255, 255, 0};
    boards->CreateColor32(2, 1, GFXTexture::kStatic, kTexels);
    const Ref<GFXMaterial> material = CreateShadowMaterial();
    material->maps[GFXMaterial::kBaseMap] = boards;
    material->baseMapAlphaMode = GFXMaterial::kAlphaIsTested;
    material->textureFilteringMode = GFXMaterial::kNearest;
    material->SetOption(GFXMaterial::kDoubleSided, true);
    const Ref<GFXMesh> plane = CreateMesh([](GFXMeshSubset* subset) {
        GFXMeshGenerator::GeneratePlane(subset, {}, {1, 0, 0}, {0, 0, 1}, 2, 2, 2);
    });
    AddShape(plane, material, {0, 2.5f, 0});
    const Picture picture = Draw();
    EXPECT_NE(At(picture, 2, 0.5f), At(picture, 3, 0.5f));
}

/// What has only one side lets the light through from behind, whatever else is drawn with its back.
TEST_F(RendererShadowManagerTest, BacksCastNoShadows) {
    AddFloor();
    const Ref<GFXMesh> plane = CreateMesh([](GFXMeshSubset* subset) {
        GFXMeshGenerator::GeneratePlane(subset, {}, {1, 0, 0}, {0, 0, 1}, 1, 2, 2);
    });
    Object* sheet = AddShape(plane, CreateShadowMaterial(), {0, 2.5f, 0});
    EXPECT_EQ(At(Draw(), 2.5f, 0), '-');
    m_scene->GetOcean()->settings.wavesMeanHeight = -5;
    ASSERT_TRUE(m_scene->GetOcean()->CreateOcean(8, 1, 4));
    EXPECT_EQ(At(Draw(), 2.5f, 0), '-');
    sheet->GetTransform().Rotate(Quaternion(1, 0, 0, 0), Space::kLocal);
    EXPECT_EQ(At(Draw(), 2.5f, 0), 'x');
}

}  // namespace Corvane::EngineCore
