#include <benchmark/benchmark.h>

#include "EngineCore/HighLevel/Scene/SceneFactory.h"
#include "EngineCore/Kernel/Kernel.h"
#include "EngineCore/LowLevel/Core/Ray3.h"
#include "tests/Support/Landscape.h"

namespace Corvane::EngineCore {

namespace {

/// A square kilometre of hills, with a sample in each metre.
class Hills {
public:
    Hills() {
        Kernel::GetInstance()->Init(Kernel::Mode::kRuntime);
        m_scene = Ref<Scene>::Adopt(Scene::GetFactory()->CreateTemporaryScene());
        Testing::AddLandscape(
            *m_scene, {.columns = 32, .rows = 32, .cells = 32, .chunkWidth = 32}, [](float x, float z) {
                return 6 * std::sin(x * 0.05f) * std::cos(z * 0.04f) + 0.3f * std::sin(x * 0.9f + z * 0.7f);
            });
    }
    ~Hills() {
        m_scene = nullptr;
        Kernel::GetInstance()->Shutdown();
    }
    const Terrain& GetTerrain() const { return *m_scene->GetTerrain(); }

private:
    Ref<Scene> m_scene;
};

/// Across the hills, at a slope in per mille.
void LaunchRayOnLand(benchmark::State& state) {
    const Hills hills;
    const Vector3 direction = Vector3(1, -float(state.range(0)) / 1000, 1).Normalize();
    float i = 0, sum = 0;
    for (auto _ : state) {
        i = i < 100 ? i + 1 : 0;
        const Ray3 ray = {{i - 500, 14, -500}, direction, 1400};
        uint32_t chunk;
        Vector3 point, normal;
        float distance = 0;
        hills.GetTerrain().LaunchRay(ray, chunk, point, normal, distance);
        sum += distance;
    }
    state.SetLabel("hits after " + std::to_string(int(sum / float(state.iterations()))) + " m");
}
BENCHMARK(LaunchRayOnLand)->Arg(1000)->Arg(50)->Arg(20);

}  // namespace

}  // namespace Corvane::EngineCore
