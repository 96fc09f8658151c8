#include "EngineCore/LowLevel/Graphics/GFXParticleSystemInstance.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <numbers>

#include "EngineCore/LowLevel/Core/Math.h"
#include "tests/Support/Geometry.h"

namespace Corvane::EngineCore {

namespace {

using Testing::IsNear;

/// A wall at x = 3, and a ground that rises with x.
class Landscape : public GFXObstacles {
public:
    bool FindCollider(const Vector3& start, const Vector3& direction, float length,
                      Vector3& normal) const override {
        EXPECT_NEAR(direction.Length(), 1, 1e-4f);
        normal = {-1, 0, 0};
        return start.x < 3 && start.x + direction.x * length >= 3;
    }
    bool FindGround(const Vector3& place, float& height, Vector3& normal) const override {
        height = place.x;
        normal = Vector3(-1, 1, 0).Normalize();
        return true;
    }
};

class GFXParticleSystemInstanceTest : public testing::Test {
protected:
    GFXParticleSystemInstanceTest() {
        Math::SetRandomSeed(1);
        m_system = GFXParticleSystem::Create();
        m_system->maxCount = 100;
        m_system->initiallyAlive = m_system->generationRate = 0;
        m_system->lifeTime = 80;
        m_system->lifeTimeRandom = m_system->initialSpeedRandom = m_system->gravityRandom =
            m_system->scaleRandom = m_system->rotationSpeedRandom = 0;
        m_emitter.SetTransform(&m_transform);
        m_emitter.SetParticleSystem(m_system);
    }
    void Run(float seconds, int framesPerSecond = 64) {
        for (float time = 0; time < seconds; time += 1.f / float(framesPerSecond))
            m_emitter.RunOneFrame(1.f / float(framesPerSecond), Landscape());
    }
    uint32_t GetCount() const { return m_emitter.GetParticles().GetCount(); }
    /// One particle, which begins to move in the next frame.
    const GFXParticle& Launch(const Vector3& velocity) {
        m_system->maxCount = 1;
        m_system->initiallyAlive = 255;
        m_system->emitterType = GFXParticleSystem::kCone;
        m_system->emitterParameters[0] = 0;
        m_system->initialSpeed = 255;
        m_emitter.initialSpeed = velocity.Length() / 8;
        // The emitter looks along -Z.
        const Vector3 axis = Vector3(0, 0, -1).Cross(velocity);
        m_emitter.rotation.SetAxisAngle(axis, std::acos(-velocity.z / velocity.Length()));
        Run(0.001f);
        m_emitter.Reinit();
        EXPECT_EQ(GetCount(), 1u);
        return m_emitter.GetParticles()[0];
    }

    Ref<GFXParticleSystem> m_system;
    Transform m_transform;
    GFXParticleSystemInstance m_emitter;
};

TEST_F(GFXParticleSystemInstanceTest, KeepsToItsRate) {
    const struct {
        uint16_t maxCount;
        uint8_t initiallyAlive, generationRate;
        float factor, seconds;
        uint32_t count;
    } rows[] = {
        {100, 128, 0, 1, 1, 50},        {100, 3, 128, 1, 1, 51}, {100, 3, 128, 0.5f, 1, 26},
        {100, 3, 255, 1, 2, 100},       {100, 3, 255, 0, 2, 1},  {0, 255, 255, 1, 2, 0},
        {60000, 255, 255, 1, 1, 60000},
    };
    for (const auto& row : rows) {
        m_system->maxCount = row.maxCount;
        m_system->initiallyAlive = row.initiallyAlive;
        m_system->generationRate = row.generationRate;
        m_emitter.generationRate = row.factor;
        m_emitter.Reinit();
        Run(row.seconds);
        EXPECT_NEAR(GetCount(), row.count, 2) << row.maxCount << ", " << int(row.generationRate);
    }
    // Without any at the beginning, the first one may take its time.
    m_system->maxCount = 50;
    m_system->initiallyAlive = 0;
    Run(2.1f);
    EXPECT_NEAR(GetCount(), 50, 1);
}

TEST_F(GFXParticleSystemInstanceTest, MakesNothingUpForWhileItWasOff) {
    m_system->initiallyAlive = 1;
    m_system->generationRate = 255;
    m_emitter.generationRate = 0;
    Run(30);
    EXPECT_EQ(GetCount(), 0u);
    m_emitter.generationRate = 1;
    Run(0.1f);
    EXPECT_LE(GetCount(), 10u);
}

TEST_F(GFXParticleSystemInstanceTest, BeginsGentlyAfterItWasFull) {
    m_system->initiallyAlive = 1;
    m_system->generationRate = 255;
    const auto pause = [&] { m_emitter.Pause(); };
    const auto turnOff = [&] { m_emitter.generationRate = 0; };
    const auto turnLow = [&] { m_emitter.generationRate = 0.0005f; };
    for (const std::function<void()>& stop : {std::function<void()>(pause), {turnOff}, {turnLow}}) {
        Run(20);
        EXPECT_NEAR(GetCount(), 100, 2);
        stop();
        Run(15);
        EXPECT_LE(GetCount(), 1u);
        m_emitter.Play();
        m_emitter.generationRate = 1;
        Run(0.1f);
        EXPECT_NEAR(GetCount(), 10, 2);
    }
}

TEST_F(GFXParticleSystemInstanceTest, EmitsInShortBursts) {
    m_system->initiallyAlive = 1;
    m_system->generationRate = 255;
    for (int frame = 0; frame < 64; ++frame) {
        m_emitter.generationRate = float(frame % 2);
        Run(0.01f);
    }
    EXPECT_NEAR(GetCount(), 50, 2);
}

TEST_F(GFXParticleSystemInstanceTest, OwesNothingForWhichItHadNoRoom) {
    m_system->initiallyAlive = 1;
    m_system->generationRate = 255;
    Run(60);
    EXPECT_EQ(GetCount(), 100u);
    m_emitter.generationRate = 0.05f;
    Run(20);
    // As many as come in the ten seconds of a life.
    EXPECT_NEAR(GetCount(), 50, 2);
}

TEST_F(GFXParticleSystemInstanceTest, ParticlesLiveAsLongAsTheyMay) {
    for (float factor : {1.f, 0.5f, 2.f}) {
        m_system->initiallyAlive = 255;
        m_emitter.lifeTime = factor;
        m_emitter.Reinit();
        Run(10 * factor - 0.05f);
        EXPECT_EQ(GetCount(), 100u) << factor;
        Run(0.1f);
        EXPECT_EQ(GetCount(), 0u) << factor;
    }
}

TEST_F(GFXParticleSystemInstanceTest, PausedOnesLiveOnAndStoppedOnesAreGone) {
    m_system->initiallyAlive = 128;
    m_system->generationRate = 255;
    m_system->lifeTime = 8;
    Run(0.5f);
    m_emitter.Pause();
    Run(0.25f);
    EXPECT_GT(GetCount(), 0u);
    Run(1);
    EXPECT_EQ(GetCount(), 0u);
    m_emitter.Play();
    Run(0.5f);
    EXPECT_GT(GetCount(), 0u);
    m_emitter.Stop();
    EXPECT_EQ(GetCount(), 0u);
    // Who plays it at once sees the beginning again.
    m_emitter.Play();
    Run(0.001f);
    EXPECT_EQ(GetCount(), 50u);

    m_system->SetOption(GFXParticleSystem::kAutoStart, false);
    m_emitter.SetParticleSystem(nullptr);
    EXPECT_FALSE(m_emitter.RunOneFrame(1, Landscape()));
    m_emitter.SetParticleSystem(m_system);
    Run(1);
    EXPECT_EQ(GetCount(), 0u);
}

TEST_F(GFXParticleSystemInstanceTest, EveryTypeHasItsShape) {
    using System = GFXParticleSystem;
    m_system->maxCount = 2000;
    m_system->initiallyAlive = 255;
    m_system->initialSpeed = 255;
    m_emitter.translation = {0, 0, 5};
    m_emitter.RunOneFrame(0, Landscape());
    const struct {
        System::EmitterType type;
        float parameters[2];
        float minRadius, maxRadius;
        float minSlope, maxSlope;  ///< of the way against -Z
    } rows[] = {
        {System::kPoint, {9, 9}, 0, 0, 0, Math::kPi},
        {System::kCone, {0.5f, 9}, 0, 0, 0, 0.5f},
        {System::kDisc, {0.25f, 7}, 0, 7, 0.25f, 0.25f},
        {System::kCircle, {0.25f, 7}, 7, 7, 0.25f, 0.25f},
        {System::kSphere, {1, 3}, 3, 3, 0, Math::kPi},
        {System::EmitterType(77), {1, 3}, 0, 0, 0, Math::kPi},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(int(row.type));
        m_system->emitterType = row.type;
        std::copy_n(row.parameters, 2, m_system->emitterParameters);
        m_emitter.Reinit();
        float minRadius = 99, maxRadius = 0, minSlope = 9, maxSlope = 0;
        for (const GFXParticle& particle : m_emitter.GetParticles()) {
            EXPECT_NEAR(particle.velocity.Length(), 8, 0.01f);
            const float radius = particle.position.DistTo(m_emitter.translation);
            const float slope = std::acos(std::clamp(-particle.velocity.z / 8, -1.f, 1.f));
            minRadius = std::min(minRadius, radius), maxRadius = std::max(maxRadius, radius);
            minSlope = std::min(minSlope, slope), maxSlope = std::max(maxSlope, slope);
        }
        EXPECT_NEAR(minRadius, row.minRadius, 0.05f);
        EXPECT_NEAR(maxRadius, row.maxRadius, 0.05f);
        // Out of the sphere they go by their place in the object.
        if (row.type == System::kSphere) continue;
        EXPECT_NEAR(minSlope, row.minSlope, 0.2f);
        EXPECT_NEAR(maxSlope, row.maxSlope, 0.2f);
    }
}

TEST_F(GFXParticleSystemInstanceTest, ParticlesStayBehindOrMoveWithTheObject) {
    m_transform.SetTranslation({10, 0, 0}, Space::kGlobal);
    m_transform.SetScale({2, 2, 2});
    m_emitter.translation = {1, 0, 0};
    m_system->initialSpeed = 0;
    m_system->initiallyAlive = 255;
    std::fill_n(m_system->sizes, 4, 0.5f);
    for (bool isInObject : {false, true}) {
        m_system->SetOption(GFXParticleSystem::kUseObjectTransform, isInObject);
        m_transform.SetTranslation({10, 0, 0}, Space::kGlobal);
        m_emitter.Reinit();
        Run(0.1f);
        m_transform.SetTranslation({10, 50, 0}, Space::kGlobal);
        Box box = Box::Nothing();
        m_emitter.ExtendBoundingBox(box);
        // The squares are not scaled with the object, but may stand on a corner.
        constexpr float kReach = 0.5f * std::numbers::sqrt2_v<float>;
        EXPECT_TRUE(IsNear(box.min, Vector3(12, isInObject ? 50 : 0, 0) - Vector3(kReach, kReach, kReach)))
            << isInObject;
        EXPECT_NEAR(box.max.y, isInObject ? 50 + kReach : 50, 0.01f);
    }
}

TEST_F(GFXParticleSystemInstanceTest, GravityAndFrictionAct) {
    m_system->gravity = 64;
    const GFXParticle& particle = Launch({4, 0, 0});
    Run(1);
    EXPECT_TRUE(IsNear(particle.velocity, {4, -2, 0}));
    m_system->friction = 127;
    Run(5);
    EXPECT_LT(particle.velocity.x, 0.1f);
    EXPECT_LT(particle.velocity.y, 0);
}

TEST_F(GFXParticleSystemInstanceTest, ParticlesSlideAlongWhatTheyHit) {
    using System = GFXParticleSystem;
    for (bool isInObject : {false, true}) {
        SCOPED_TRACE(isInObject);
        Quaternion half;
        half.SetAngles(0, Math::kPi, 0);
        m_transform.SetRotation(isInObject ? half : Quaternion(), Space::kGlobal);
        m_transform.SetScale(isInObject ? Vector3(2, 2, 2) : Vector3(1, 1, 1));
        const float toWorld = isInObject ? -2 : 1;
        m_system->SetOption(System::kUseObjectTransform, isInObject);
        m_system->SetOption(System::kCollidesWithColliders, true);
        m_emitter.translation = Vector3(0, 9, 0) / std::abs(toWorld);
        const GFXParticle& particle = Launch(Vector3(2 / toWorld, 1, 0));
        Run(3);
        EXPECT_NEAR(particle.position.x * toWorld, 3, 0.1f);
        EXPECT_NEAR(particle.velocity.x, 0, 1e-3f);
        EXPECT_NEAR(particle.velocity.y, 1, 1e-3f);

        m_system->SetOption(System::kCollidesWithColliders, false);
        m_system->SetOption(System::kCollidesWithTerrain, true);
        m_emitter.translation = {0, 0.5f, 0};
        Launch(Vector3(2 / toWorld, 0, 0));
        Run(3);
        const GFXParticle& slid = m_emitter.GetParticles()[0];
        EXPECT_NEAR(slid.position.y * std::abs(toWorld), slid.position.x * toWorld, 0.05f);
        EXPECT_GT(slid.velocity.y, 0.3f);

        m_system->SetOption(System::kIsDestroyedByCollision, true);
        Launch(Vector3(2 / toWorld, 0, 0));
        Run(3);
        EXPECT_EQ(GetCount(), 0u);
        m_system->SetOption(System::kIsDestroyedByCollision, false);
        m_system->SetOption(System::kCollidesWithTerrain, false);
    }
}

TEST_F(GFXParticleSystemInstanceTest, LooksGoFromKeyToKey) {
    m_system->keyTimes[0] = 51;
    m_system->keyTimes[1] = 204;
    m_system->colors[0] = GFXColor(0x000000FF);
    m_system->colors[1] = m_system->colors[2] = GFXColor(0xFF0000FF);
    m_system->colors[3] = GFXColor(0xFF000000);
    for (int i = 0; i < 4; ++i) m_system->sizes[i] = float(i);
    m_system->scale = 2;
    m_emitter.uniformScale = 3;
    const GFXParticle& particle = Launch({1, 0, 0});
    const struct {
        float seconds;
        uint32_t color;
        float size;
    } rows[] = {{1, 0x7F0000FF, 0.5f}, {4, 0xFF0000FF, 1.5f}, {4, 0xFF000080, 2.5f}};
    for (const auto& row : rows) {
        Run(row.seconds);
        EXPECT_NEAR(particle.color.GetRed(), row.color >> 24, 3);
        EXPECT_NEAR(particle.color.GetAlpha(), row.color & 0xFF, 3);
        EXPECT_NEAR(particle.size, row.size * 6, 0.1f);
    }
    // Keys in the wrong order, or all at once, give no nonsense.
    for (uint8_t time : {0, 255}) {
        m_system->keyTimes[0] = time;
        m_system->keyTimes[1] = 255 - time;
        Run(0.1f);
        EXPECT_TRUE(particle.size >= 0 && particle.size <= 18) << particle.size;
    }
}

}  // namespace

}  // namespace Corvane::EngineCore
