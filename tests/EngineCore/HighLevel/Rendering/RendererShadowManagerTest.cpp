#include "EngineCore/HighLevel/Rendering/RendererShadowManager.h"

#include <gmock/gmock.h>

#include "EngineCore/LowLevel/Graphics/GFXSkinningData.h"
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

    /// It ends far away.
    void LookAlongFence() {
        AddFloor()->GetTransform().SetScale({1, 1, 10});
        const Ref<GFXMesh> post = CreateBox({0.15f, 2, 0.15f});
        const Ref<GFXMaterial> material = CreateShadowMaterial();
        for (int i = 0; i < 100; ++i) AddShape(post, material, {-1, 1, -2.f * float(i)});
        m_camera->GetTransform().SetTranslation({0, 1.7f, 4}, Space::kGlobal);
        m_camera->GetTransform().Target({0, 0, -10}, {0, 1, 0}, 1, Space::kGlobal);
        m_sun->GetTransform().Target({1, -1, -0.2f}, {0, 1, 0}, 1, Space::kGlobal);
    }
    using RenderingTest::Draw;
    Picture Draw(const RenderingOptions& options) {
        m_renderer->SetOptions(options);
        return Draw();
    }
    /// How many pixels are clearly brighter or darker.
    static std::ptrdiff_t CountChanges(const Picture& a, const Picture& b) {
        std::ptrdiff_t count = 0;
        for (size_t i = 0; i < a.pixels.size(); ++i)
            count += std::abs(int(a.pixels[i] >> 24) - int(b.pixels[i] >> 24)) > 32;
        return count;
    }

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
        {"in four parts", 'x', [&] { m_renderer->SetOptions({.shadowCascadeCount = 4}); }},
        {"always as fine", 'x',
         [&] {
             m_renderer->SetOptions({.fixedShadowResolution = true});
             settings.fadeDistance = 40, settings.maxDistance = 50;
         }},
        {"turned off", '-', [&] { m_renderer->SetOptions({.shadows = false}); }},
        {"material casts none", '-',
         [&] { material->SetOption(GFXMaterial::kDynLightingShadowCaster, false); }},
        {"caster is hidden", '-', [&] { card->SetStatus(Object::kStatusVisible, false); }},
        {"caster is transparent", '-', [&] { material->opacity = 0; }},
        {"caster is too small to be seen", '-',
         [&] {
             card->GetTransform().SetScale({0.01f, 0.01f, 0.01f});
         }},
        {"the scene wants larger ones", '-',
         [&] { m_scene->GetSettings().screenSizes.shadowCasterMin = 0.5f; }},
        {"light casts none", '-', [&] { sun.flags &= ~Light::kCastsShadows; }},
        {"light is for one object only", 'x', [&] { sun.flags |= Light::kOnParentOnly; }},
        {"light is a black lamp", '-', [&] { sun.type = Light::kPoint; }},
        {"fades", '+', [&] { settings.fadeDistance = 5, settings.maxDistance = 15; }},
        {"too far away", '-', [&] { settings.maxDistance = 8; }},
        {"at any distance", 'x', [&] { settings.maxDistance = Math::kLargest; }},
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
        m_scene->GetSettings().screenSizes = {};
    }
    Kernel::GetInstance()->HandleGraphicContextLoss();
    EXPECT_EQ(At(Draw(), 2.5f, 0), 'x');
}

/// Else they would appear all at once before somebody who comes nearer.
TEST_F(RendererShadowManagerTest, SmallCastersHaveSmallerShadows) {
    AddFloor();
    const Object* card = AddCard();
    m_scene->GetSettings().screenSizes.shadowCasterMin = 1;
    const Picture lit = Draw();
    const float size = m_camera->GetCameraAttributes()->ComputeScreenSize(card);
    std::ptrdiff_t last = 0;
    for (const float ratio : {1.05f, 1.1f, 1.2f, 1.5f}) {
        m_scene->GetSettings().screenSizes.shadowCasterMin = size / ratio;
        const std::ptrdiff_t count = CountChanges(Draw(), lit);
        EXPECT_GT(count, last) << ratio;
        last = count;
    }
}

TEST_F(RendererShadowManagerTest, EveryLightCastsItsOwn) {
    AddFloor()->GetShapeAttributes()->GetMeshInstance()->GetMaterial(0)->SetOption(
        GFXMaterial::kDynLightingReceiver, true);
    AddCard();
    Object* second = AddLight(Light::kDirectional, GFXColor(0x000000FF), {});
    second->GetTransform().Target({-1, -1, 0}, {0, 1, 0}, 1, Space::kGlobal);
    second->GetLightAttributes()->flags = kCasting;
    // Right above the card, which is half as high. It hardly shines, but enough to be there.
    Object* lamp = AddLight(Light::kPoint, GFXColor(0x010101FF), {0, 5, 0});
    lamp->GetLightAttributes()->flags = kCasting;
    m_camera->GetCameraAttributes()->minViewDistance = 4;
    for (const bool isSoft : {true, false}) {
        lamp->GetLightAttributes()->range = isSoft ? 100 : Math::kLargest;
        m_renderer->SetOptions({.softShadows = isSoft});
        const Picture picture = Draw();
        EXPECT_EQ(At(picture, 2.5f, 0), 'x');
        EXPECT_EQ(At(picture, -2.5f, 0), 'x');
        // Twice as large as the card.
        for (const auto& [x, z] : {std::pair(0.8f, 0.8f), {-0.8f, 0.8f}, {0.8f, -0.8f}, {-0.8f, -0.8f}}) {
            EXPECT_EQ(At(picture, x, z), 'x') << x << ", " << z;
            EXPECT_EQ(At(picture, 1.5f * x, z), '-') << x << ", " << z;
            EXPECT_EQ(At(picture, x, 1.5f * z), '-') << x << ", " << z;
        }
    }
    lamp->GetLightAttributes()->range = 4;
    EXPECT_EQ(At(Draw(), 0.8f, 0.8f), '-') << "the lamp doesn't reach the floor";
}

/// In a room around the lamp, each wall has the shadow of what stands before it.
TEST_F(RendererShadowManagerTest, LampsShineAllAround) {
    m_sun->SetStatus(Object::kStatusVisible, false);
    const Ref<GFXMaterial> material = CreateShadowMaterial();
    material->SetOption(GFXMaterial::kDynLightingReceiver, true);
    Object* lamp = AddLight(Light::kPoint, GFXColor(0x010101FF), {});
    lamp->GetLightAttributes()->flags = kCasting;
    lamp->GetLightAttributes()->range = 100;
    lamp->Update(true);
    const Ref<GFXMesh> ball = CreateBall(0.5f), wall = CreateBox({8, 8, 0.1f});
    constexpr Vector3 kWays[] = {{1, 0, 0}, {-1, 0, 0}, {0, 1, 0}, {0, -1, 0}, {0, 0, 1}, {0, 0, -1}};
    for (const Vector3& way : kWays) {
        AddShape(wall, material, way * 4)
            ->GetTransform()
            .Target({}, {way.y, way.z, way.x}, 1, Space::kGlobal);
        // Not in the middle, so that none is taken for another.
        AddShape(ball, material, way * 2 + Vector3(way.y, way.z, way.x) * 0.9f);
    }
    for (const Vector3& way : kWays) {
        const Vector3 up = {way.y, way.z, way.x};
        // Past the ball, to the place behind it.
        m_camera->GetTransform().SetTranslation(way * 2.8f - up, Space::kGlobal);
        m_camera->GetTransform().Target(way * 4 + up * 1.8f, up, 1, Space::kGlobal);
        const Picture picture = Draw();
        EXPECT_LT(picture.At(Screen::kWidth / 2, Screen::kHeight / 2) >> 24, 0x98u)
            << way.x << way.y << way.z;
        EXPECT_GT(picture.At(Screen::kWidth / 2, 2) >> 24, 0xF0u) << way.x << way.y << way.z;
    }
}

TEST_F(RendererShadowManagerTest, MorePartsAreFinerAndMoreSamplesSofter) {
    LookAlongFence();
    const Picture fine = Draw({.softShadows = false, .shadowCascadeCount = 4, .shadowMapSize = 2048});
    std::ptrdiff_t last = Screen::kWidth * Screen::kHeight;
    for (const uint8_t count : {1, 2, 4}) {
        const std::ptrdiff_t wrong = CountChanges(fine, Draw({.cascadedShadows = count > 1,
                                                              .softShadows = false,
                                                              .shadowCascadeCount = count,
                                                              .shadowMapSize = 256}));
        EXPECT_LT(wrong, last * 3 / 4) << int(count);
        last = wrong;
    }
    // Each quality that a game can choose.
    last = -1;
    for (const auto& [isSoft, samples] : {std::pair(false, 0), {false, 4}, {true, 0}, {true, 4}, {true, 8}}) {
        const Picture picture =
            Draw({.softShadows = isSoft, .shadowCascadeCount = 4, .shadowSampleCount = uint8_t(samples)});
        const auto between = std::count_if(picture.pixels.begin(), picture.pixels.end(), [](uint32_t pixel) {
            return pixel >> 24 > 0x88 && pixel >> 24 < 0xF8;
        });
        EXPECT_GT(between, last) << isSoft << ", " << samples;
        last = between;
    }
}

/// Who stands in a valley has land all around his eyes, but sees little of what is so near.
TEST_F(RendererShadowManagerTest, NearReceiversLeaveShadowsFine) {
    LookAlongFence();
    const Picture fine = Draw({.softShadows = false, .shadowCascadeCount = 4, .shadowMapSize = 2048});
    const std::ptrdiff_t wrong = CountChanges(fine, Draw({.softShadows = false}));
    m_camera->GetCameraAttributes()->minViewDistance = 0.01f;
    EXPECT_LE(CountChanges(fine, Draw({.softShadows = false})), wrong * 5 / 4);
}

/// The far end of such a view lies nearly in the infinite.
TEST_F(RendererShadowManagerTest, CamerasMaySeeVeryFar) {
    AddFloor();
    AddCard();
    ObjectCameraAttributes& lens = *m_camera->GetCameraAttributes();
    lens.minViewDistance = 0.1f;
    for (const float distance : {1e3f, 1e7f, 1e12f, Math::kLargest}) {
        lens.maxViewDistance = distance;
        const Picture picture = Draw();
        EXPECT_EQ(At(picture, 2.5f, 0), 'x') << distance;
        EXPECT_EQ(At(picture, 3.5f, 0), '-') << distance;
    }
}

/// The steps of a map's depths grow with the way to the farthest caster, but no surface shades itself.
TEST_F(RendererShadowManagerTest, DistantCastersLeaveNoStripes) {
    AddFloor()->GetShapeAttributes()->GetMeshInstance()->GetMaterial(0)->SetOption(
        GFXMaterial::kDynLightingReceiver, true);
    // It shades the right half of the picture.
    constexpr float kSize = 100, kWay = 10000;
    AddShape(CreateBox({kSize, kSize, kSize}), CreateShadowMaterial(), {kSize - kWay, kWay, 0});
    m_scene->GetSettings().screenSizes.shadowCasterMin = 0;
    Object* lamp = AddLight(Light::kPoint, GFXColor(0x010101FF), {0, 400, 0});
    lamp->GetLightAttributes()->range = 1000;
    for (const bool isLamp : {false, true}) {
        m_sun->SetStatus(Object::kStatusVisible, !isLamp);
        lamp->GetLightAttributes()->flags = isLamp ? kCasting : 0;
        for (const bool isSoft : {true, false}) {
            const Picture picture = Draw({.softShadows = isSoft});
            int darkCount = 0;
            for (int i = 0; i < Screen::kWidth * Screen::kHeight; ++i)
                darkCount += i % Screen::kWidth < Screen::kWidth / 2 - 8 && picture.pixels[i] >> 24 < 0xFC;
            EXPECT_EQ(darkCount, 0) << isLamp << ", " << isSoft;
            EXPECT_EQ(At(picture, 4, 0), isLamp ? '-' : 'x');
        }
    }
}

TEST_F(RendererShadowManagerTest, GivesMapsBackThatNoLightNeeds) {
    AddFloor()->GetShapeAttributes()->GetMeshInstance()->GetMaterial(0)->SetOption(
        GFXMaterial::kDynLightingReceiver, true);
    AddCard();
    const Array<Resource*>& textures = Resource::GetFactory()->GetTemporaryResources(Resource::kTexture);
    Draw();
    const uint32_t countBefore = textures.GetCount();
    std::vector<Object*> lamps;
    for (int i = 0; i < 4; ++i) {
        lamps.push_back(AddLight(Light::kPoint, GFXColor(0x010101FF), {float(i), 5, 0}));
        lamps.back()->GetLightAttributes()->flags = kCasting;
        lamps.back()->GetLightAttributes()->range = 100;
    }
    Draw();
    EXPECT_EQ(textures.GetCount(), countBefore + 4);
    for (int i = 1; i < 4; ++i) lamps[i]->SetStatus(Object::kStatusVisible, false);
    for (int i = 0; i < 300; ++i) Draw();
    EXPECT_EQ(textures.GetCount(), countBefore + 1);
    m_renderer->SetOptions({.shadows = false});
    for (int i = 0; i < 300; ++i) Draw();
    EXPECT_EQ(textures.GetCount(), countBefore - 1) << "nor that of the sun";
}

/// As scripts make them.
TEST_F(RendererShadowManagerTest, FallsOnSurfacesWithoutNormals) {
    const Ref<GFXMesh> floor = CreateMesh([](GFXMeshSubset* subset) {
        GFXMeshGenerator::GeneratePlane(subset, {}, {0, 0, 1}, {1, 0, 0}, 8, 8, 8);
        GFXVertexBuffer& vertices = *subset->GetVB();
        ASSERT_TRUE(vertices.Lock(GFXBuffer::kWrite));
        for (uint32_t i = 0; i < vertices.GetCount(); ++i)
            vertices.GetLocked<Vector3>(GFXVertexBuffer::kNormal, i) = {};
        vertices.Unlock();
    });
    AddShape(floor, CreateShadowMaterial(), {});
    AddCard();
    const Picture picture = Draw();
    EXPECT_EQ(At(picture, 2.5f, 0), 'x');
    EXPECT_EQ(At(picture, 2.5f, 0.7f), '-');
}

/// They have the same shadow wherever the viewer is.
TEST_F(RendererShadowManagerTest, ShadowsOfBillboardsStay) {
    AddFloor();
    AddCard()->GetShapeAttributes()->GetMeshInstance()->SetOption(GFXMeshInstance::kPointBillboard, true);
    EXPECT_EQ(At(Draw(), 2.5f, 0.4f), 'x');
}

TEST_F(RendererShadowManagerTest, FadesBetweenTheDistancesOfTheScene) {
    AddFloor();
    AddCard();
    SceneSettings::Shadows& settings = m_scene->GetSettings().shadows;
    settings.fadeDistance = 5, settings.maxDistance = 15;
    m_camera->GetCameraAttributes()->maxViewDistance = 11;
    // Half of a shadow that takes half of the light, however far the camera sees.
    EXPECT_NEAR(Draw().At(Screen::kWidth / 2 + 80, Screen::kHeight / 2) >> 24, 0xC0, 3);
}

TEST_F(RendererShadowManagerTest, ThrownPicturesLieInTheShadow) {
    GFXMaterial* floor = AddFloor()->GetShapeAttributes()->GetMeshInstance()->GetMaterial(0);
    AddCard();
    AddProjector({2.5f, 2, 0}, 3)->GetTransform().Target({2.5f, 0, 0}, {0, 0, -1}, 1, Space::kGlobal);
    const Ref<GFXTexture> boards = GFXTexture::CreateTemporary();
    boards->CreateColor32(8, 8, GFXTexture::kStatic);
    for (const bool mayHaveHoles : {false, true}) {
        SCOPED_TRACE(mayHaveHoles);
        if (mayHaveHoles) floor->maps[GFXMaterial::kBaseMap] = boards;
        const Picture picture = Draw();
        const int x = Screen::kWidth / 2 + 80, y = Screen::kHeight / 2;
        EXPECT_NEAR(picture.At(x, y) >> 24, 0x80, 3);
        EXPECT_EQ(picture.At(x, y) & 0xFFFF00, 0u) << "the picture is red";
        EXPECT_EQ(picture.At(x + 26, y), 0xFF0000FFu);
    }
}

TEST_F(RendererShadowManagerTest, TellsOnceHowTheyAreDrawn) {
    AddFloor();
    AddCard();
    Draw();
    Testing::LogCapture log;
    m_renderer->SetOptions({.cascadedShadows = false, .softShadows = false});
    Draw();
    using testing::Pair;
    EXPECT_THAT(log.Take(), testing::IsSupersetOf(
                                {Pair(2, "Switching to TSM shadows"), Pair(2, "Switching to hard shadows")}));
    Draw();
    EXPECT_THAT(log.Take(), testing::IsEmpty());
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
    device.GetPrograms().ReloadShaders();
    EXPECT_EQ(At(Draw(), 2.5f, 0), 'x');
}

/// Turned around its shoulder, the only joint, an arm reaches out of the object's bounds.
TEST_F(RendererShadowManagerTest, ArmsThatReachFarAreSeenWithTheirShadows) {
    AddFloor()->GetShapeAttributes()->GetMeshInstance()->GetMaterial(0)->SetOption(
        GFXMaterial::kDynLightingShadowCaster, false);
    const Ref<GFXSkeleton> skeleton = GFXSkeleton::Create();
    GFXSkeleton::Joint shoulder;
    shoulder.name = "Shoulder";
    skeleton->AddJoint(shoulder);
    const Ref<GFXMesh> arm = CreateMesh([](GFXMeshSubset* subset) {
        GFXMeshGenerator::GenerateBox(subset, {1, 0.01f, 2}, {0, 0, -1});
        const uint32_t count = subset->GetVB()->GetCount();
        const auto vertices = GFXVertexBuffer::Create(GFXVertexBuffer::kPNTW, GFXBuffer::kStatic, count);
        vertices->CopyRange(subset->GetVB(), 0, 0, count);
        vertices->Lock(GFXBuffer::kReadWrite);
        for (uint32_t i = 0; i < count; ++i) {
            vertices->GetLocked<uint32_t>(GFXVertexBuffer::kWeights, i) = 255;
            vertices->GetLocked<uint32_t>(GFXVertexBuffer::kJoints, i) = 0;
        }
        vertices->Unlock();
        subset->SetVB(vertices);
        subset->AddInfluencingJoint(GFXSkeleton::GetKey("Shoulder"));
    });
    arm->SetSkeleton(skeleton);
    const Ref<GFXMaterial> green = CreateShadowMaterial();
    green->emissive = GFXColor(0x008000FF);
    // At rest, it would lie above the picture.
    Object* figure = AddShape(arm, green, {0, 2.5f, -4.5f});
    GFXSkinningData& pose = *figure->GetShapeAttributes()->GetMeshInstance()->GetSkinningData();
    ASSERT_TRUE(pose.Lock(GFXSkinningData::kWrite));
    pose.GetJoints()[0].localRotation = Quaternion(0, 1, 0, 0);
    pose.Unlock();
    const Picture picture = Draw();
    EXPECT_EQ(picture.At(Screen::kWidth / 2, Screen::kHeight - 4), 0x00FF00FFu);
    for (const auto& [z, expected] : {std::pair(-3.5f, 'x'), {-2.7f, 'x'}, {-2.3f, '-'}, {1.f, '-'}})
        EXPECT_EQ(At(picture, 2.5f, z), expected) << z;
}

/// Scripts make meshes larger than their bounds.
TEST_F(RendererShadowManagerTest, NoStreaksBeginWhereTheMapEnds) {
    AddFloor()->GetShapeAttributes()->GetMeshInstance()->GetMaterial(0)->SetOption(
        GFXMaterial::kDynLightingShadowCaster, false);
    const Object* card = AddCard();
    GFXVertexBuffer* vertices =
        card->GetShapeAttributes()->GetMeshInstance()->GetMesh()->GetSubset(0)->GetVB();
    vertices->Lock(GFXBuffer::kReadWrite);
    for (uint32_t i = 0; i < vertices->GetCount(); ++i)
        vertices->GetLocked<Vector3>(GFXVertexBuffer::kPosition, i).z *= 3;
    vertices->Unlock();
    const Picture picture = Draw();
    EXPECT_EQ(At(picture, 2.5f, 0), 'x');
    EXPECT_EQ(At(picture, 2.5f, 3), '-');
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
