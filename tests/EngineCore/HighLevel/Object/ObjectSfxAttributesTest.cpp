#include "EngineCore/HighLevel/Object/ObjectSfxAttributes.h"

#include "tests/Support/AttributesTest.h"
#include "tests/Support/DynamicsTest.h"
#include "tests/Support/Geometry.h"
#include "tests/Support/Landscape.h"

namespace Corvane::EngineCore {

namespace {

using Testing::IsNear;

class ObjectSfxAttributesTest : public Testing::AttributesTest {
protected:
    /// Its one particle lies still where it came out.
    Ref<GFXParticleSystem> MakeSpark(uint8_t lifeTime) {
        const auto spark = MakeResource<GFXParticleSystem>(Resource::kParticleSystem, "Spark");
        spark->maxCount = 1;
        spark->initiallyAlive = 255;
        spark->generationRate = spark->initialSpeed = spark->lifeTimeRandom = 0;
        spark->lifeTime = lifeTime;
        std::fill_n(spark->sizes, GFXParticleSystem::kKeyCount, 0.f);
        return spark;
    }

    const Ref<Object> m_object = Create(Object::kTypeSfx);
    ObjectSfxAttributes& m_sfx = *m_object->GetSfxAttributes();
};

TEST_F(ObjectSfxAttributesTest, KeepsBoundsUpToDateWhileSomethingIsSeen) {
    m_object->GetTransform().SetTranslation({1, 2, 3}, Space::kParent);
    GFXParticleSystemInstance* emitter = m_sfx.CreateParticleEmitter(MakeSpark(2));
    m_object->Update(true);
    EXPECT_TRUE(IsNear(m_object->GetBoundingBox().max, {1, 2, 3}));
    for (bool isSeen : {true, true, true, false}) {
        m_object->Update(false);
        m_object->RunOneFrame(0.125f, nullptr);
        EXPECT_EQ(m_object->HasRuntime(Object::kRuntimeBoundsOutOfDate), isSeen);
    }
    m_object->Reinit();
    // The particle stays behind.
    emitter->translation = {7, 7, 7};
    m_object->RunOneFrame(0.125f, nullptr);
    m_object->Update(false);
    EXPECT_TRUE(IsNear(m_object->GetBoundingBox().min, {1, 2, 3}));
    EXPECT_TRUE(IsNear(m_object->GetBoundingBox().max, {8, 9, 10}));

    m_sfx.DestroyAllEffects(ObjectSfxAttributes::kParticleEmitter);
    m_object->Update(true);
    EXPECT_TRUE(IsNear(m_object->GetBoundingBox().min, {0.5f, 1.5f, 2.5f}));
}

TEST_F(ObjectSfxAttributesTest, CopiesTheEffectsAtTheirBeginning) {
    GFXParticleSystemInstance* emitter = m_sfx.CreateParticleEmitter(MakeSpark(80));
    emitter->translation = {1, 2, 3};
    emitter->rotation = {1, 0, 0, 0};
    const auto ribbon = MakeResource<GFXPolygonTrail>(Resource::kPolygonTrail, "Ribbon");
    m_sfx.CreatePolygonTrail(ribbon)->anchors[1] = {4, 5, 6};
    m_object->RunOneFrame(0.1f, nullptr);
    ASSERT_EQ(emitter->GetParticles().GetCount(), 1u);

    const Ref<Object> copy = Create(Object::kTypeSfx);
    ObjectSfxAttributes& sfx = *copy->GetSfxAttributes();
    sfx.CreateParticleEmitter(nullptr);
    for (int i = 0; i < 2; ++i) {
        ASSERT_TRUE(sfx.Copy(m_object));
        ASSERT_EQ(sfx.GetEffects(ObjectSfxAttributes::kParticleEmitter).GetCount(), 1u);
        const GFXParticleSystemInstance& copied = *sfx.GetParticleEmitter(0);
        EXPECT_EQ(copied.GetParticleSystem(), emitter->GetParticleSystem());
        EXPECT_EQ(copied.translation, emitter->translation);
        EXPECT_EQ(copied.rotation, emitter->rotation);
        EXPECT_TRUE(copied.GetParticles().IsEmpty());
        EXPECT_EQ(&copied.GetTransform(), &copy->GetTransform());
        EXPECT_EQ(sfx.GetPolygonTrail(0)->GetPolygonTrail(), ribbon);
        EXPECT_EQ(sfx.GetPolygonTrail(0)->anchors[1], Vector3(4, 5, 6));
        EXPECT_EQ(sfx.GetPolygonTrail(1), nullptr);
    }
    ResourceRefs refs;
    EXPECT_TRUE(sfx.SearchReferencedResources(ResourceRef::kEveryType, refs, false, false));
    EXPECT_EQ(refs.GetCount(), 2u);
}

TEST_F(ObjectSfxAttributesTest, LosesOneEffectAtATime) {
    for (const float x : {1.f, 2.f, 3.f}) m_sfx.CreateParticleEmitter(nullptr)->translation.x = x;
    m_sfx.DestroyEffectAt(ObjectSfxAttributes::kParticleEmitter, 1);
    m_sfx.DestroyEffectAt(ObjectSfxAttributes::kParticleEmitter, 2);
    m_sfx.DestroyEffectAt(ObjectSfxAttributes::kPolygonTrail, 0);
    ASSERT_EQ(m_sfx.GetEffects(ObjectSfxAttributes::kParticleEmitter).GetCount(), 2u);
    EXPECT_EQ(m_sfx.GetParticleEmitter(1)->translation.x, 3);
}

TEST_F(ObjectSfxAttributesTest, LoadsTheEffectsWhoseResourceIsThere) {
    const auto fire = MakeResource<GFXParticleSystem>(Resource::kParticleSystem, "fire");
    const auto sword = MakeResource<GFXPolygonTrail>(Resource::kPolygonTrail, "sword");
    const auto writeEmitter = [](File& file, const char* name) {
        file.BeginWriteSection();
        file << uint8_t(1) << name << Vector3(1, 0, 0) << Quaternion();
        file.EndWriteSection();
    };
    const std::string record = GetSection([&](File& file) {
        file << uint8_t(3);
        writeEmitter(file, "");
        writeEmitter(file, "missing");
        writeEmitter(file, "fire");
        file << uint8_t(1);
        file.BeginWriteSection();
        file << uint8_t(1) << "sword" << Vector3(2, 0, 0) << Vector3(3, 3, 0);
        file.EndWriteSection();
    });
    ASSERT_TRUE(Load(&m_sfx, record));
    EXPECT_EQ(m_sfx.GetEffects(ObjectSfxAttributes::kParticleEmitter).GetCount(), 1u);
    EXPECT_EQ(m_sfx.GetEffects(ObjectSfxAttributes::kPolygonTrail).GetCount(), 1u);

    // Emitters begin in one point, trails along a line.
    m_object->GetTransform().SetScale({2, 1, 1});
    m_object->Update(true);
    EXPECT_TRUE(IsNear(m_object->GetBoundingBox().min, {2, 0, 0}));
    EXPECT_TRUE(IsNear(m_object->GetBoundingBox().max, {6, 3, 0}));
}

TEST_F(ObjectSfxAttributesTest, StoresAsManyEffectsAsTheRecordHolds) {
    for (int i = 0; i < 300; ++i) m_sfx.CreatePolygonTrail(nullptr);
    const std::string record = Save(&m_sfx);
    EXPECT_EQ(record.substr(4, 2), std::string("\0\xFF", 2));
    constexpr size_t kTrailSize = 4 + 1 + 4 + 6 * sizeof(float);
    EXPECT_EQ(record.size(), 6 + 255 * kTrailSize);
}

class ParticleCollisionsTest : public Testing::DynamicsTest {};

TEST_F(ParticleCollisionsTest, ParticlesLandOnWhatIsInTheScene) {
    AddCollider({4, 1, 4}, {0, 1.5f, 0});
    // They fall on land that bodies fall through.
    Testing::AddLandscape(*m_scene, {}, [](float, float) { return 0; });
    const Ref<GFXParticleSystem> rain = GFXParticleSystem::Create();
    rain->initiallyAlive = 255;
    rain->generationRate = rain->initialSpeed = rain->gravityRandom = 0;
    rain->gravity = 127;
    rain->lifeTime = 255;
    rain->lifeTimeRandom = 0;
    rain->SetOption(GFXParticleSystem::kCollidesWithColliders, true);
    rain->SetOption(GFXParticleSystem::kCollidesWithTerrain, true);
    const struct { float x, height; } rows[] = {{0, 2}, {5, 0}, {50, -44.1f}};
    for (const auto& row : rows) {
        Object* object = Add(Object::kTypeSfx, {row.x, 5, 0});
        GFXParticleSystemInstance* cloud = object->GetSfxAttributes()->CreateParticleEmitter(rain);
        for (int i = 0; i < 300; ++i) object->RunOneFrame(1 / 60.f, nullptr);
        ASSERT_EQ(cloud->GetParticles().GetCount(), 128u);
        for (const GFXParticle& drop : cloud->GetParticles()) EXPECT_NEAR(drop.position.y, row.height, 0.1f);
    }
}

}  // namespace

}  // namespace Corvane::EngineCore
