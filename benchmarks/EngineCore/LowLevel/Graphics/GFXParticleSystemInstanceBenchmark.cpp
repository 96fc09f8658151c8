#include "EngineCore/LowLevel/Graphics/GFXParticleSystemInstance.h"

#include <GLES2/gl2.h>
#include <benchmark/benchmark.h>

#include <memory>
#include <optional>
#include <vector>

#include "EngineCore/LowLevel/Graphics/GFXParticleSystemUpdater.h"
#include "benchmarks/EngineCore/LowLevel/Graphics/BenchmarkDevice.h"

namespace Corvane::EngineCore {
namespace {

/// 100,000 particles that live on and on.
class Fountains {
public:
    Fountains() {
        const Ref<GFXParticleSystem> system = GFXParticleSystem::Create();
        system->maxCount = 5000;
        system->initiallyAlive = 255;
        system->generationRate = 255;
        system->lifeTime = 255;
        system->gravity = 10;
        system->rotationSpeed = 50;
        for (float& size : system->sizes) size = 0.01f;
        for (int i = 0; i < 20; ++i) {
            m_emitters.push_back(std::make_unique<GFXParticleSystemInstance>());
            m_emitters.back()->SetTransform(&m_transform);
            m_emitters.back()->SetParticleSystem(system);
        }
        for (int i = 0; i < 60; ++i) Run();
    }
    void Run() {
        const GFXParticleSystemUpdater::Frame frame;
        for (const auto& emitter : m_emitters) emitter->RunOneFrame(1 / 60.f, GFXObstacles());
    }
    void Draw(GFXDevice& device) const {
        device.DrawEffectsBegin();
        for (const auto& emitter : m_emitters) device.DrawParticles(*emitter, 1);
        device.DrawEffectsEnd();
    }
    int64_t CountParticles() const {
        int64_t count = 0;
        for (const auto& emitter : m_emitters) count += emitter->GetParticles().GetCount();
        return count;
    }

private:
    Transform m_transform;
    std::vector<std::unique_ptr<GFXParticleSystemInstance>> m_emitters;
};

void UpdateParticles(benchmark::State& state) {
    std::optional<GFXParticleSystemUpdater> updater;
    if (state.range(0)) updater.emplace();
    Fountains fountains;
    int64_t count = 0;
    for (auto _ : state) {
        fountains.Run();
        count += fountains.CountParticles();
    }
    state.SetLabel(state.range(0) ? "two threads" : "one thread");
    state.SetItemsProcessed(count);
}
BENCHMARK(UpdateParticles)->Unit(benchmark::kMillisecond)->UseRealTime()->Arg(0)->Arg(1);

void UpdateIsosurface(benchmark::State& state) {
    const Ref<GFXParticleSystem> system = GFXParticleSystem::Create();
    system->maxCount = uint16_t(state.range(0));
    system->initiallyAlive = 255;
    system->gravity = 32;
    for (float& size : system->sizes) size = 0.1f;
    const Transform transform;
    GFXParticleSystemInstance emitter;
    emitter.SetTransform(&transform);
    emitter.SetParticleSystem(system);
    for (int i = 0; i < 60; ++i) emitter.RunOneFrame(1 / 60.f, GFXObstacles());
    GFXIsosurface surface;
    for (auto _ : state) surface.Update(emitter.GetParticles());
}
BENCHMARK(UpdateIsosurface)->Unit(benchmark::kMillisecond)->Arg(100)->Arg(1000);

void DrawParticles(benchmark::State& state) {
    GFXDevice* device = GetBenchmarkDevice();
    if (!device) return state.SkipWithError("no GL");
    const Fountains fountains;
    // Behind the viewer, no pixel is drawn: this is about the vertices.
    Matrix44 projection;
    projection.CreatePersp(1, 1, 0.1f, 100);
    device->SetProjMatrix(projection);
    Matrix44 view;
    view.Translate({0, 0, state.range(0) ? -50.f : 50.f});
    device->SetViewMatrix(view);
    for (auto _ : state) {
        fountains.Draw(*device);
        glFinish();
    }
    state.SetLabel(state.range(0) ? "in sight" : "behind the viewer");
    state.SetItemsProcessed(state.iterations() * fountains.CountParticles());
}
BENCHMARK(DrawParticles)->Unit(benchmark::kMillisecond)->Arg(0)->Arg(1);

}  // namespace
}  // namespace Corvane::EngineCore
