#include "EngineCore/HighLevel/Scene/SceneSectorManager.h"

#include <GLES2/gl2.h>
#include <SDL.h>
#include <benchmark/benchmark.h>

#include <cmath>
#include <memory>

#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/Game/GameFactory.h"
#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"
#include "EngineCore/HighLevel/Rendering/Renderer.h"
#include "EngineCore/HighLevel/Scene/SceneFactory.h"
#include "EngineCore/Kernel/Kernel.h"
#include "Platform/Host/Window.h"
#include "tests/Support/House.h"

namespace Corvane::EngineCore {
namespace {

constexpr uint16_t kWidth = 320, kHeight = 240;
constexpr float kRoomWidth = 16;

class SectorsBenchmark {
public:
    SectorsBenchmark() {
        Kernel* kernel = Kernel::GetInstance();
        kernel->Init(Kernel::Mode::kRuntime);
        m_game = Ref<Game>::Adopt(kernel->GetGameFactory()->CreateGame("Benchmark"));
        m_current = std::make_unique<Kernel::CurrentGame>(m_game);
        m_scene = Ref<Scene>::Adopt(Scene::GetFactory()->CreateTemporaryScene());
    }
    ~SectorsBenchmark() {
        m_scene = nullptr;
        m_current.reset();
        m_game = nullptr;
        Kernel::GetInstance()->Shutdown();
    }

    Scene& GetScene() { return *m_scene; }
    SceneSectorManager& GetSectors() { return *m_scene->GetSectorManager(); }
    /// Of rooms with a door in each wall. Gives false when there are no sectors.
    bool AddHouse(int rows) {
        Testing::Boxes(*m_scene).AddHouse(rows, kRoomWidth, 2, 12);
        m_scene->UpdateAllObjects();
        GetSectors().SetMinLeafSize({8, 8, 8});
        return GetSectors().RebuildPVS();
    }

private:
    Ref<Game> m_game;
    std::unique_ptr<Kernel::CurrentGame> m_current;
    Ref<Scene> m_scene;
};

void Sectorize(benchmark::State& state) {
    SectorsBenchmark test;
    Testing::Boxes boxes(test.GetScene());
    const auto side = int(std::sqrt(double(state.range(0))));
    for (int i = 0; i < side * side; ++i)
        boxes.AddWall({float(i % side) * 10, 1, float(i / side) * 10}, {1, 2, 1});
    for (auto _ : state) test.GetSectors().Sectorize();
    state.counters["sectors"] = test.GetSectors().GetSectors().GetCount();
}
BENCHMARK(Sectorize)->Arg(10'000)->Unit(benchmark::kMillisecond);

/// What each object that moves costs.
void FindSectorOfObject(benchmark::State& state) {
    SectorsBenchmark test;
    if (!test.AddHouse(8)) return state.SkipWithError("no sectors");
    const Array<Object*>& objects = test.GetScene().GetObjectList(Object::kTypeShape);
    uint32_t i = 0;
    for (auto _ : state) test.GetSectors().UpdateObject(objects[i++ % objects.GetCount()]);
}
BENCHMARK(FindSectorOfObject);

/// Who builds a game waits for it.
void ComputeVisibilitySets(benchmark::State& state) {
    SectorsBenchmark test;
    if (!test.AddHouse(int(state.range(0)))) return state.SkipWithError("no sectors");
    for (auto _ : state) test.GetSectors().RebuildPVS();
    state.counters["leaves"] = test.GetSectors().GetLeafCount();
    state.counters["hidden"] = test.GetSectors().ComputePVSAverageGain();
}
BENCHMARK(ComputeVisibilitySets)->ArgName("rows")->Arg(8)->Arg(16)->Iterations(1)->Unit(benchmark::kSecond);

/// From all rooms of a house, with and without visibility sets.
void DrawRooms(benchmark::State& state) {
    SDL_SetHint(SDL_HINT_VIDEODRIVER, "offscreen");
    const auto window = Host::Window::Open("Corvane benchmarks", kWidth, kHeight);
    SectorsBenchmark test;
    GFXDevice* device = GFXDevice::GetInstance();
    if (!window || !device->Init({0, 0, kWidth, kHeight, false, window->GetSDLWindow()}))
        return state.SkipWithError("no GL");
    constexpr int kRows = 12;
    if (!test.AddHouse(kRows)) return state.SkipWithError("no sectors");
    if (state.range(0) == 0) test.GetSectors().ClearPVS();
    Object* camera = test.GetScene().CreateObject(Object::kTypeCamera);
    test.GetScene().SetActiveCamera(camera);
    Renderer renderer(*device);
    int i = 0;
    for (auto _ : state) {
        const Vector3 eye((float(i % kRows) + 0.4f) * kRoomWidth, 1.7f,
                          (float(i / kRows % kRows) + 0.6f) * kRoomWidth);
        camera->GetTransform().SetTranslation(eye, Space::kGlobal);
        camera->GetTransform().Target(eye + Vector3(std::cos(float(i)), 0, std::sin(float(i))), {0, 1, 0}, 1,
                                      Space::kGlobal);
        test.GetScene().UpdateAllObjects();
        renderer.Draw(&test.GetScene(), true);
        glFinish();
        ++i;
    }
}
BENCHMARK(DrawRooms)->ArgName("sets")->Arg(0)->Arg(1)->MeasureProcessCPUTime()->UseRealTime()->Unit(
    benchmark::kMillisecond);

}  // namespace
}  // namespace Corvane::EngineCore
