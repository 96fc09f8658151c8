#include "EngineCore/HighLevel/Rendering/RendererOcclusionManager.h"

#include "benchmarks/Support/SceneStage.h"

namespace Corvane::EngineCore {
namespace {

/// A house of 64 rooms, with four detailed things in each, from inside.
void DrawRooms(benchmark::State& state) {
    SceneStage stage;
    if (!stage.IsReady()) return state.SkipWithError("no GL");
    Scene& scene = stage.GetScene();
    Object* camera = stage.Add(Object::kTypeCamera, {4, 1.7f, 4}, {9, 1.7f, 8});
    scene.SetActiveCamera(camera);
    const Ref<GFXMaterial> material = stage.CreateMaterial();
    const auto createBox = [&](const Vector3& size) {
        return stage.CreateMesh(
            [&](GFXMeshSubset* subset) { GFXMeshGenerator::GenerateBox(subset, size, {}); });
    };
    constexpr float kRoom = 8, kDoor = 2;
    const float length = kRoom - kDoor;
    const Ref<GFXMesh> walls[] = {createBox({0.3f, 4, length}), createBox({length, 4, 0.3f})};
    const Ref<GFXMesh> ball = stage.CreateMesh(
        [](GFXMeshSubset* subset) { GFXMeshGenerator::GenerateSphere(subset, {}, 0.5f, 96); });
    for (int i = 0; i < 64; ++i) {
        const Vector3 corner = {float(i % 8) * kRoom, 0, float(i / 8) * kRoom};
        // The doors are at alternate ends, so that nobody sees through the whole house.
        const float shift = length / 2 + (i % 8 + i / 8) % 2 * kDoor;
        for (const auto& [mesh, place] :
             {std::pair(walls[0], Vector3(0, 2, shift)), {walls[1], {shift, 2, 0}}})
            stage.AddShape(corner + place, mesh, material)
                ->GetShapeAttributes()
                ->GetMeshInstance()
                ->SetOption(GFXMeshInstance::kIsOccluder, true);
        for (int k = 0; k < 4; ++k)
            stage.AddShape(corner + Vector3(2.f + float(k % 2) * 4, 0.5f, 2.f + float(k / 2) * 4), ball,
                           material);
    }
    scene.UpdateAllObjects();
    stage.GetRenderer().SetOptions({.shadows = false, .occlusionCulling = state.range(0) != 0});
    for (int i = 0; i < 20; ++i) stage.Draw();
    for (auto _ : state) stage.Draw();
}
BENCHMARK(DrawRooms)
    ->ArgName("occlusion")
    ->DenseRange(0, 1)
    ->MeasureProcessCPUTime()
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace Corvane::EngineCore
