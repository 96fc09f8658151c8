#include "EngineCore/LowLevel/Graphics/GFXParticleSystemUpdater.h"

#include <gtest/gtest.h>

#include <optional>
#include <vector>

#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Graphics/GFXParticleSystemInstance.h"

namespace Corvane::EngineCore {

namespace {

/// Emitters of all kinds, which have frames like those of a scene.
class GFXParticleSystemUpdaterTest : public testing::Test {
protected:
    using Emitters = std::vector<std::unique_ptr<GFXParticleSystemInstance>>;

    static Ref<GFXParticleSystem> CreateSystem(uint16_t count) {
        Ref<GFXParticleSystem> system = GFXParticleSystem::Create();
        system->maxCount = count;
        system->initiallyAlive = 200;
        system->generationRate = 255;
        system->lifeTime = 8;
        system->lifeTimeRandom = 50;
        system->gravity = 20;
        return system;
    }
    void Add(int count, GFXParticleSystem* system) {
        for (int i = 0; i < count; ++i) {
            m_emitters.emplace_back(new GFXParticleSystemInstance);
            m_emitters.back()->SetTransform(&m_transform);
            m_emitters.back()->SetParticleSystem(system);
        }
    }
    template <typename Script>
    void RunOneFrame(Script script) {
        const GFXParticleSystemUpdater::Frame frame;
        for (const auto& emitter : m_emitters) emitter->RunOneFrame(1 / 32.f, GFXObstacles());
        script();
    }
    std::vector<Vector3> GetPlaces() const {
        std::vector<Vector3> places;
        for (const auto& emitter : m_emitters) {
            for (const GFXParticle& particle : emitter->GetParticles()) places.push_back(particle.position);
            if (GFXIsosurface* surface = emitter->GetIsosurface(); surface && !surface->IsEmpty())
                places.push_back(surface->GetBoundingBox().max);
        }
        return places;
    }

    Transform m_transform;
    Emitters m_emitters;
};

}  // namespace

TEST_F(GFXParticleSystemUpdaterTest, NobodySeesADifference) {
    const Ref<GFXParticleSystem> smoke = CreateSystem(3000), water = CreateSystem(100),
                                 spark = CreateSystem(3);
    const Ref<GFXParticleSystem> lava = CreateSystem(50);
    for (GFXParticleSystem* liquid : {water.Get(), lava.Get()})
        liquid->SetOption(GFXParticleSystem::kGeneratesIsosurface, true);
    lava->SetOption(GFXParticleSystem::kCollidesWithTerrain, true);
    const auto run = [&](bool hasUpdater) {
        std::optional<GFXParticleSystemUpdater> updater;
        if (hasUpdater) updater.emplace();
        Math::SetRandomSeed(1);
        m_emitters.clear();
        Add(8, smoke);
        Add(4, water);
        Add(2, lava);
        // More than can queue.
        Add(300, spark);
        for (int i = 0; i < 15; ++i) RunOneFrame([] {});
        return GetPlaces();
    };
    const std::vector<Vector3> expected = run(false);
    EXPECT_GT(expected.size(), 10'000u);
    EXPECT_TRUE(run(true) == expected);
}

TEST_F(GFXParticleSystemUpdaterTest, ScriptsChangeWhatHasQueued) {
    GFXParticleSystemUpdater updater;
    const Ref<GFXParticleSystem> smoke = CreateSystem(5000), fog = CreateSystem(100);
    Add(8, smoke);
    for (int i = 0; i < 3; ++i) RunOneFrame([] {});
    RunOneFrame([&] {
        m_emitters.pop_back();
        m_emitters[0]->Stop();
        m_emitters[1]->Reinit();
        m_emitters[2]->SetParticleSystem(nullptr);
        m_emitters[3]->SetParticleSystem(fog);
        // Nobody's particles are moved by two threads at once.
        m_emitters[4]->RunOneFrame(1 / 32.f, GFXObstacles());
    });
    EXPECT_TRUE(m_emitters[0]->GetParticles().IsEmpty());
    // It is at its beginning, not a frame later.
    for (const GFXParticle& particle : m_emitters[1]->GetParticles()) ASSERT_EQ(particle.age, 0);
    EXPECT_TRUE(m_emitters[2]->GetParticles().IsEmpty());
    RunOneFrame([] {});
    EXPECT_EQ(m_emitters[3]->GetParticles().GetCapacity(), 100u);
    EXPECT_FALSE(m_emitters[4]->GetParticles().IsEmpty());
}

}  // namespace Corvane::EngineCore
