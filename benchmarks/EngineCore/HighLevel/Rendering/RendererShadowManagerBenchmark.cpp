#include "EngineCore/HighLevel/Rendering/RendererShadowManager.h"

#include "benchmarks/Support/SceneStage.h"

namespace Corvane::EngineCore {
namespace {

/// A hundred pillars on a round place, from above.
void DrawPillars(benchmark::State& state, const RenderingOptions& options, bool hasLamp = false) {
    SceneStage stage;
    if (!stage.IsReady()) return state.SkipWithError("no GL");
    Scene& scene = stage.GetScene();
    scene.SetActiveCamera(stage.Add(Object::kTypeCamera, {0, 24, 28}, {}));
    stage.AddLight(ObjectLightAttributes::kDirectional, {}, {-2, -3, -1});
    if (hasLamp) stage.AddLight(ObjectLightAttributes::kPoint, {0, 5, 0}, {}).range = 20;
    const Ref<GFXMaterial> material = stage.CreateMaterial();
    const auto createPillar = [&](float radius, float height) {
        return stage.CreateMesh([&](GFXMeshSubset* subset) {
            GFXMeshGenerator::GenerateCylinder(subset, radius, height, {0, 1, 0}, {}, 12, 1, true, true);
        });
    };
    stage.AddShape({0, -1, 0}, createPillar(25, 1), material);
    for (int i = 0; i < 100; ++i)
        stage.AddShape({float(i % 10) * 3 - 13.5f, 0, float(i / 10) * 3 - 13.5f}, createPillar(0.5f, 3),
                       material);
    scene.UpdateAllObjects();
    stage.GetRenderer().SetOptions(options);
    for (auto _ : state) stage.Draw();
}

#define MEASURE(name, ...)                            \
    BENCHMARK_CAPTURE(DrawPillars, name, __VA_ARGS__) \
        ->MeasureProcessCPUTime()                     \
        ->UseRealTime()                               \
        ->Unit(benchmark::kMillisecond)
MEASURE(none, {.shadows = false});
MEASURE(usual, {});
MEASURE(usual_and_lamp, {}, true);
// The qualities that games can choose.
MEASURE(quality1, {.softShadows = false, .shadowCascadeCount = 3});
MEASURE(quality2, {.shadowCascadeCount = 3});
MEASURE(quality3, {.shadowCascadeCount = 4});
MEASURE(quality4, {.shadowCascadeCount = 4, .shadowSampleCount = 4});
MEASURE(quality5, {.shadowCascadeCount = 4, .shadowSampleCount = 8});

}  // namespace
}  // namespace Corvane::EngineCore
