#include "EngineCore/HighLevel/Rendering/RendererEffects.h"

#include "EngineCore/HighLevel/Object/ObjectSfxAttributes.h"
#include "tests/Support/RenderingTest.h"

namespace Corvane::EngineCore {

namespace {

using Testing::Picture;
using Testing::Screen;

class RendererEffectsTest : public Testing::RenderingTest {
protected:
    /// A white dot that gets transparent towards its edge.
    static Ref<GFXTexture> CreateDot(float sharpness) {
        constexpr int kSide = 32;
        std::vector<uint8_t> texels;
        for (int i = 0; i < kSide * kSide; ++i) {
            const Vector2 place = {(i % kSide + 0.5f) / kSide * 2 - 1, (i / kSide + 0.5f) / kSide * 2 - 1};
            const float distance = place.Length();
            const auto alpha = uint8_t(255 * Math::Saturate((1 - distance) * sharpness));
            texels.insert(texels.end(), {255, 255, 255, alpha});
        }
        const Ref<GFXTexture> texture = GFXTexture::CreateTemporary();
        texture->CreateColor32(kSide, kSide, GFXTexture::kStatic, texels.data());
        return texture;
    }
    /// The pixel that shows a point of the plane z = 0.
    static uint32_t At(const Picture& picture, float x, float y) {
        return picture.At(int((x / 10 + 0.5f) * Screen::kWidth), int((y / 7.5f + 0.5f) * Screen::kHeight));
    }
    ObjectSfxAttributes& AddEffects(const Vector3& place) {
        return *AddVisible(Object::kTypeSfx, place)->GetSfxAttributes();
    }
    void Run(float seconds) {
        for (float time = 0; time < seconds; time += 1 / 60.f) {
            m_scene->RunOneFrame(1 / 60.f);
            m_scene->UpdateAllObjects();
        }
    }
};

/// What a small game needs.
constexpr struct {
    Vector3 place;
    float sharpness;  ///< of the dots
    GFXParticleSystem::EmitterType type;
    float parameters[2];
    uint8_t maxCount, initiallyAlive, generationRate;
    uint8_t speed, speedRandom, lifeTime, lifeTimeRandom;
    int8_t gravity, friction;
    bool isAdditive;
    uint32_t colors[4];
    float sizes[4];
} kEffects[] = {
    // Smoke of a chimney.
    {{-3.5f, -1, 0},
     1,
     GFXParticleSystem::kCone,
     {0.2f, 0},
     60,
     1,
     60,
     28,
     60,
     32,
     128,
     0,
     0,
     false,
     {0x58505000, 0x605858A0, 0x70686860, 0x78707000},
     {0.1f, 0.3f, 0.55f, 0.9f}},
    // Sparkles around something precious.
    {{-1, 0, 0},
     2,
     GFXParticleSystem::kSphere,
     {1, 0.9f},
     40,
     100,
     120,
     8,
     128,
     8,
     128,
     0,
     0,
     true,
     {0x80704000, 0x807858FF, 0x807040C0, 0x80602000},
     {0.02f, 0.12f, 0.08f, 0.02f}},
    // A splash, of drops and spray. What begins all at once begins again with a stop and a start.
    {{1.5f, -2.4f, 0},
     4,
     GFXParticleSystem::kDisc,
     {0.3f, 0.3f},
     120,
     255,
     0,
     130,
     200,
     14,
     100,
     127,
     0,
     false,
     {0x80808000, 0x808080D0, 0x788080A0, 0x70788000},
     {0.02f, 0.035f, 0.03f, 0.01f}},
    {{1.5f, -2.4f, 0},
     1,
     GFXParticleSystem::kDisc,
     {0.35f, 0.25f},
     24,
     255,
     0,
     60,
     200,
     8,
     80,
     60,
     0,
     false,
     {0x80808000, 0x80808090, 0x78808050, 0x78808000},
     {0.1f, 0.28f, 0.4f, 0.55f}},
    // Dust where something heavy comes down.
    {{3.5f, -2.4f, 0},
     1,
     GFXParticleSystem::kCircle,
     {1.35f, 0.5f},
     40,
     255,
     0,
     60,
     80,
     12,
     80,
     0,
     60,
     false,
     {0x78685800, 0x786858A0, 0x80706040, 0x80706000},
     {0.12f, 0.35f, 0.5f, 0.65f}},
};

TEST_F(RendererEffectsTest, AddsSmokeSparklesAndSplashesToAScene) {
    Math::SetRandomSeed(1);
    m_scene->GetSettings().background.color = GFXColor(0x304860FF);
    AddShape(CreateBox({20, 0.2f, 20}), CreateMaterial(GFXColor(0x182820FF)), {0, -2.6f, 0});
    Array<GFXParticleSystemInstance*> emitters;
    for (const auto& effect : kEffects) {
        const Ref<GFXParticleSystem> system = GFXParticleSystem::Create();
        system->texture = CreateDot(effect.sharpness);
        system->emitterType = effect.type;
        std::copy_n(effect.parameters, 2, system->emitterParameters);
        system->maxCount = effect.maxCount;
        system->initiallyAlive = effect.initiallyAlive;
        system->generationRate = effect.generationRate;
        system->initialSpeed = effect.speed;
        system->initialSpeedRandom = effect.speedRandom;
        system->lifeTime = effect.lifeTime;
        system->lifeTimeRandom = effect.lifeTimeRandom;
        system->gravity = effect.gravity;
        system->friction = effect.friction;
        system->rotationSpeed = 15;
        system->SetOption(GFXParticleSystem::kUseAdditiveBlending, effect.isAdditive);
        std::transform(effect.colors, effect.colors + 4, system->colors,
                       [](uint32_t color) { return GFXColor(color); });
        std::copy_n(effect.sizes, 4, system->sizes);
        emitters.Add(AddEffects(effect.place).CreateParticleEmitter(system));
        // From -Z, where emitters look, upwards.
        emitters.GetLast()->rotation.SetAngles(Math::kPi / 2, 0, 0);
    }
    Run(3);
    for (uint32_t i = 2; i < emitters.GetCount(); ++i) {
        emitters[i]->Stop();
        emitters[i]->Play();
    }
    Run(0.45f);

    const Picture picture = Draw();
    const auto countChanges = [&](int left, int right) {
        int count = 0;
        for (int y = 40; y < 200; ++y) {
            for (int x = left + 1; x < right; ++x) count += picture.At(x, y) != picture.At(x - 1, y);
        }
        return count;
    };
    EXPECT_GT(countChanges(20, 75), 1000) << "smoke";
    EXPECT_GT(countChanges(90, 160), 100) << "sparkles";
    EXPECT_GT(countChanges(180, 240), 500) << "splash";
    EXPECT_GT(countChanges(245, 310), 500) << "dust";
    EXPECT_TRUE(Screen::IsColor(Screen::ReadPixels(0, 0, Screen::kWidth, 10), 0x305040FF)) << "the rest";
}

TEST_F(RendererEffectsTest, DrawsARibbonBehindWhatMoves) {
    m_scene->GetSettings().background.color = GFXColor(0x102040FF);
    const Ref<GFXPolygonTrail> trail = GFXPolygonTrail::Create();
    trail->SetOption(GFXPolygonTrail::kAutoStart, true);
    trail->SetOption(GFXPolygonTrail::kUseAdditiveBlending, true);
    trail->segmentGenerationStep = 0.02f;
    trail->segmentMaxCount = 100;
    trail->segmentLifeTime = 1.5f;
    trail->segmentStartColor = GFXColor(0x80805080);
    trail->segmentMiddleColor = GFXColor(0x80402060);
    trail->segmentEndColor = GFXColor(0x40102000);
    Object* kite = AddVisible(Object::kTypeSfx, {});
    GFXPolygonTrailInstance& ribbon = *kite->GetSfxAttributes()->CreatePolygonTrail(trail);
    ribbon.anchors[0] = {0, 0, 0};
    ribbon.anchors[1] = {0, 0.5f, 0};
    const auto getPlace = [](int frame) {
        return Vector3(float(frame) * 0.09f - 4, 1.5f * std::sin(float(frame) * 0.1f), 0);
    };
    for (int i = 0; i < 90; ++i) {
        kite->GetTransform().SetTranslation(getPlace(i), Space::kGlobal);
        if (i == 30) ribbon.Pause();
        if (i == 40) ribbon.Play();
        Run(0.001f);
    }
    const Picture picture = Draw();
    for (int frame : {20, 35, 60, 87}) {
        const Vector3 middle = getPlace(frame) + Vector3(0, 0.25f, 0);
        EXPECT_EQ(At(picture, middle.x, middle.y) != 0x102040FF, frame != 35) << frame;
    }
}

TEST_F(RendererEffectsTest, RibbonsRepeatTexturesOfAnySize) {
    const Ref<GFXPolygonTrail> trail = GFXPolygonTrail::Create();
    trail->SetOption(GFXPolygonTrail::kAutoStart, true);
    trail->SetOption(GFXPolygonTrail::kUseTextureWrapping, true);
    trail->segmentGenerationStep = 0;
    trail->segmentMaxCount = 6;
    trail->segmentLifeTime = 1000;
    trail->segmentStartColor = trail->segmentMiddleColor = GFXColor(0x808080FF);
    const Ref<GFXTexture> texture = GFXTexture::CreateTemporary();
    const uint8_t texels[] = {255, 0, 0, 255, 0, 255, 0, 255, 0, 0, 255, 255};
    texture->CreateColor32(1, 3, GFXTexture::kStatic, texels);
    // As on a simple GPU.
    GFXDevice::GetInstance()->FindTextureState(texture->GetDeviceTexture())->canWrap = false;
    trail->texture = texture;
    Object* kite = AddVisible(Object::kTypeSfx, {});
    kite->GetSfxAttributes()->CreatePolygonTrail(trail)->anchors[1] = {0, 1, 0};
    for (int x = -5; x < 4; ++x) {
        kite->GetTransform().SetTranslation({float(x), 0, 0}, Space::kGlobal);
        Run(0.001f);
    }
    const Picture picture = Draw();
    const struct {
        float x;
        uint32_t color;
    } rows[] = {{-1, 0x00FF00FF}, {1, 0x0000FFFF}, {2.5f, 0xFF0000FF}};
    for (const auto& row : rows)
        EXPECT_TRUE(Screen::IsColor({1, 1, {At(picture, row.x, 0.5f)}}, row.color)) << row.x;
}

class ParticleSquaresTest : public RendererEffectsTest {
protected:
    /// Adds an emitter whose particles are squares with sides of one meter, which lie still.
    GFXParticleSystem* AddSquare(const Vector3& place, GFXColor color, uint16_t count = 1) {
        const Ref<GFXParticleSystem> system = GFXParticleSystem::Create();
        system->maxCount = count;
        system->initiallyAlive = 255;
        system->initialSpeed = system->scaleRandom = system->lifeTimeRandom = 0;
        system->lifeTime = 255;
        std::fill_n(system->colors, 4, color);
        std::fill_n(system->sizes, 4, 0.5f);
        AddEffects(place).CreateParticleEmitter(system);
        return system;
    }
};

TEST_F(ParticleSquaresTest, HideNothingAndAreHidden) {
    AddShape(CreateBox({2, 2, 0.1f}), CreateMaterial(GFXColor(0x008000FF)), {});
    AddSquare({-0.5f, 0, -1}, GFXColor(0x800000FF));
    AddSquare({0.5f, 0, 1}, GFXColor(0x80000080));
    AddSquare({0.5f, 0, 2}, GFXColor(0x00008080))->SetOption(GFXParticleSystem::kUseAdditiveBlending, true);
    Run(0.05f);
    const Picture picture = Draw();
    EXPECT_EQ(At(picture, -0.5f, 0), 0x00FF00FFu);
    const uint32_t mixed = At(picture, 0.5f, 0);
    EXPECT_NEAR(mixed >> 24, 0x80, 2);
    EXPECT_NEAR(mixed >> 16 & 0xFF, 0x7F, 2);
    EXPECT_NEAR(mixed >> 8 & 0xFF, 0x80, 2);
}

TEST_F(ParticleSquaresTest, FadeWithTheirObject) {
    AddSquare({}, GFXColor(0x800000FF));
    Run(0.05f);
    Object* object = m_scene->GetObjectList(Object::kTypeSfx)[0];
    object->SetStatus(Object::kStatusDistanceClipping, true);
    object->GetDistances().fadeTime = 1;
    object->GetDistances().clippingNear = object->GetDistances().clippingFar = 5;
    object->UpdateDistanceClipping(1, 1);
    for (uint32_t red : {255, 127, 0}) {
        EXPECT_NEAR(At(Draw(), 0, 0) >> 24, red, 3);
        object->UpdateDistanceClipping(9, 0.5f);
    }
}

/// Two drops, of which only one goes with its object. The lamp shines on the left side of the other one.
TEST_F(ParticleSquaresTest, BecomeLiquidsInTheLight) {
    m_scene->GetSettings().ambientColor = GFXColor(0x000000FF);
    m_scene->GetSettings().background.color = GFXColor(0x306030FF);
    const GFXColor blue(0x0000FFFF);
    AddSquare({-2, 0, 0}, blue)->SetOption(GFXParticleSystem::kGeneratesIsosurface, true);
    GFXParticleSystem* carried = AddSquare({1, 0, 0}, blue);
    carried->SetOption(GFXParticleSystem::kGeneratesIsosurface, true);
    carried->SetOption(GFXParticleSystem::kUseObjectTransform, true);
    Run(0.05f);
    const Array<Object*>& objects = m_scene->GetObjectList(Object::kTypeSfx);
    objects[0]->GetTransform().SetTranslation({-2, 3, 0}, Space::kGlobal);
    objects[1]->GetTransform().SetTranslation({2, -1, 0}, Space::kGlobal);
    AddLight(ObjectLightAttributes::kPoint, GFXColor(0xFFFFFFFF), {-4, -1, 1})->GetLightAttributes()->range =
        2.6f;

    const Picture picture = Draw();
    const uint32_t lit = At(picture, -2.62f, 0.15f);
    EXPECT_GT(lit >> 8 & 0xFF, 40u);
    EXPECT_LT(lit >> 16 & 0xFF, 40u);
    for (const Vector2& dark : {Vector2(-1.4f, 0.2f), {2, -1}, {2, -0.4f}, {2.6f, -1}})
        EXPECT_EQ(At(picture, dark.x, dark.y), 0x000000FFu) << dark.x;
    for (const Vector2& empty : {Vector2(-2, 0.9f), {-2, 3}, {1, 0}, {2.6f, -0.4f}})
        EXPECT_EQ(At(picture, empty.x, empty.y), 0x306030FFu) << empty.x;
}

TEST_F(ParticleSquaresTest, AreAllDrawnHoweverMany) {
    // The last one is where no other is.
    AddSquare({}, GFXColor(0x800000FF), 10000);
    Run(0.02f);
    auto& emitter = *m_scene->GetObjectList(Object::kTypeSfx)[0]->GetSfxAttributes()->GetParticleEmitter(0);
    const_cast<GFXParticle&>(emitter.GetParticles().GetLast()).position = {2, 0, 0};
    const Picture picture = Draw();
    EXPECT_EQ(At(picture, 0, 0), 0xFF0000FFu);
    EXPECT_EQ(At(picture, 2, 0), 0xFF0000FFu);
    EXPECT_EQ(At(picture, 1, 0), 0x000000FFu);
}

}  // namespace

}  // namespace Corvane::EngineCore
