#include "EngineCore/HighLevel/Object/ObjectSfxAttributes.h"
#include "tests/Support/Geometry.h"
#include "tests/Support/ScriptTest.h"

namespace Corvane::EngineCore {

namespace {

using Testing::IsNear;

struct AIScriptAPI_SfxTest : Testing::ScriptTest {
    AIScriptAPI_SfxTest() : ScriptTest(AIScriptAPI_Sfx) {
        m_object->CreateAttributes(Object::kTypeSfx);
        m_object->GetTransform().SetTranslation({10, 0, 0}, Space::kGlobal);
        Name("o", m_object.Get());
        Name("plain", m_plain.Get());
    }

    const Ref<Object> m_object = m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID);
    const Ref<Object> m_plain = m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID);
};
SCRIPT_TESTS(AIScriptAPI_SfxTest);

TEST_P(AIScriptAPI_SfxTest, StartsAndStops) {
    const Ref<GFXParticleSystem> sparks = GFXParticleSystem::Create();
    const Ref<GFXPolygonTrail> ribbon = GFXPolygonTrail::Create();
    ribbon->SetOption(GFXPolygonTrail::kAutoStart, true);
    ribbon->segmentGenerationStep = 0;
    ObjectSfxAttributes& sfx = *m_object->GetSfxAttributes();
    for (int i = 0; i < 2; ++i) {
        sfx.CreateParticleEmitter(Ref<GFXParticleSystem>(sparks));
        sfx.CreatePolygonTrail(Ref<GFXPolygonTrail>(ribbon));
    }

    // Particles and segments of the first one and of the second one, after a frame.
    const struct {
        const char* call;
        std::array<uint32_t, 4> counts;
    } rows[] = {
        {"sfx.getTrailCount ( o )", {64, 64, 0, 0}},
        {"sfx.stopParticleEmitterAt ( o, 1 )", {64, 0, 1, 1}},
        {"sfx.pauseTrailAt ( o, 0 )", {65, 0, 1, 2}},
        {"sfx.startTrailAt ( o, 0 ), sfx.stopTrailAt ( o, 1 )", {66, 0, 2, 0}},
        {"sfx.startParticleEmitterAt ( o, 1 )", {67, 0, 3, 0}},
        {"sfx.pauseAllParticleEmitters ( o )", {67, 0, 4, 0}},
        {"sfx.stopAllParticleEmitters ( o ), sfx.startAllParticleEmitters ( o )", {64, 64, 5, 0}},
        {"sfx.stopAllTrails ( o ), sfx.startAllTrails ( o )", {64, 64, 1, 1}},
        {"sfx.pauseAllTrails ( o ), sfx.stopAllParticleEmitters ( o )", {0, 0, 1, 1}},
        {"sfx.playParticleEmitterAt ( o, 0 ), sfx.startTrailAt ( o, 2 )", {0, 0, 1, 1}},
    };
    for (const auto& row : rows) {
        Call(row.call);
        m_object->RunOneFrame(1 / 64.f, nullptr);
        const std::array counts = {
            sfx.GetParticleEmitter(0)->GetParticles().GetCount(),
            sfx.GetParticleEmitter(1)->GetParticles().GetCount(),
            sfx.GetPolygonTrail(0)->GetSegmentCount(),
            sfx.GetPolygonTrail(1)->GetSegmentCount(),
        };
        EXPECT_EQ(counts, row.counts) << row.call;
    }
}

TEST_P(AIScriptAPI_SfxTest, HoldsFactorsWithinTheirLimits) {
    m_object->GetSfxAttributes()->CreateParticleEmitter(nullptr);
    for (const char* name : {"UniformScale", "GenerationRate", "LifeTimeFactor", "InitialSpeedFactor"}) {
        const std::string get = std::string("sfx.getParticleEmitter") + name + "At ",
                          set = "s" + get.substr(5);
        const std::string most = std::string(name) == "GenerationRate" ? "1" : "2";
        const std::string least = std::string(name) == "LifeTimeFactor" ? "0.0001" : "0";
        Expect({
            {get + "( o, 0 )", "1"},
            {"sfx." + set + "( o, 0, 0.5 )", ""},
            {get + "( o, 0 )", "0.5"},
            {get + "( o, 1 )", "1"},
            {get + "( plain, 0 )", "1"},
            {"sfx." + set + "( o, 0, 2 )", ""},
            {get + "( o, 0 )", most},
            {"sfx." + set + "( o, 0, -3 )", ""},
            {get + "( o, 0 )", least},
            {"sfx." + set + "( o, 0, 0 / 0 )", ""},
            {get + "( o, 0 )", least},
        });
    }
    Expect({
        {"sfx.getParticleEmitterCount ( o ), sfx.getTrailCount ( o )", "1, 0"},
        {"sfx.getParticleEmitterCount ( plain ), sfx.getTrailCount ( nil )", "0, 0"},
        {"sfx.getParticleEmitterAliveParticleCountAt ( o, 7 )", "0"},
    });
}

TEST_P(AIScriptAPI_SfxTest, PlacesEffectsInAnySpace) {
    ObjectSfxAttributes& sfx = *m_object->GetSfxAttributes();
    const GFXParticleSystemInstance& emitter = *sfx.CreateParticleEmitter(nullptr);
    const GFXPolygonTrailInstance& trail = *sfx.CreatePolygonTrail(nullptr);
    Call("sfx.setParticleEmitterTranslationAt ( o, 0, 12, 1, 0, 0 )");
    EXPECT_TRUE(IsNear(emitter.translation, {2, 1, 0}));
    Call("sfx.setTrailAnchor0At ( o, 0, 11, 1, 0, 1 )");
    Call("sfx.setTrailAnchor1At ( o, 0, 5, 6, 7, 2 )");
    EXPECT_TRUE(IsNear(trail.anchors[0], {1, 1, 0}));
    EXPECT_TRUE(IsNear(trail.anchors[1], {5, 6, 7}));
    Call("sfx.setParticleEmitterPositionAt ( o, 0, 3, 4, 5 )");
    EXPECT_TRUE(IsNear(emitter.translation, {3, 4, 5}));

    Quaternion quarter;
    quarter.SetAngles(0, 0, -Math::kPi / 2);
    m_object->GetTransform().SetRotation(quarter, Space::kGlobal);
    const auto isTurned = [&](const Quaternion& by) { return std::abs(emitter.rotation.Dot(by)) > 0.9999f; };
    Call("sfx.setParticleEmitterRotationAt ( o, 0, 0, 0, 90, 2 )");
    EXPECT_TRUE(isTurned(quarter));
    Call("sfx.setParticleEmitterRotationAt ( o, 0, 0, 0, 90, 0 )");
    EXPECT_TRUE(isTurned({}));
    Call("sfx.setParticleEmitterOrientationAt ( o, 0, 0, 0, 90 )");
    EXPECT_TRUE(isTurned(quarter));
}

}  // namespace

}  // namespace Corvane::EngineCore
