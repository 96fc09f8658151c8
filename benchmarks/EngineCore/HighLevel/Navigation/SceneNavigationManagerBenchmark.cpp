#include "EngineCore/HighLevel/Navigation/SceneNavigationManager.h"

#include <benchmark/benchmark.h>

#include <random>

#include "tests/Support/Navigation.h"

namespace Corvane::EngineCore {
namespace {

/// A square floor with pillars, of some nodes along each side.
void LoadFloor(SceneNavigationManager& mesh, int size) {
    std::vector<std::string> map(size, std::string(size, '.'));
    std::mt19937 random;
    for (int i = 0; i < size * size / 6; ++i) map[random() % size][random() % size] = '#';
    Testing::LoadMap(mesh, map);
}

/// 1,000 paths from anywhere to anywhere.
void FindPaths(benchmark::State& state) {
    SceneNavigationManager mesh;
    LoadFloor(mesh, int(state.range(0)));
    Array<uint32_t> path;
    uint64_t nodes = 0;
    for (auto _ : state) {
        std::mt19937 random;
        for (int i = 0; i < 1000; ++i) {
            path.RemoveAll(false);
            const uint32_t start = uint32_t(random()) % mesh.GetNodeCount();
            mesh.FindPath(start, uint32_t(random()) % mesh.GetNodeCount(), path);
            nodes += path.GetCount();
        }
    }
    state.counters["nodes/path"] = double(nodes) / 1000 / double(state.iterations());
    state.SetItemsProcessed(state.iterations() * 1000);
}
BENCHMARK(FindPaths)->ArgName("side")->Arg(100)->Arg(200)->Unit(benchmark::kMillisecond);

/// The first search for a way through a closed door, and what characters do in the frames after it.
void FindNoPath(benchmark::State& state) {
    SceneNavigationManager mesh;
    LoadFloor(mesh, 200);
    const uint32_t start = mesh.FindNearestNode({0, 0, 0}), goal = mesh.FindNearestNode({199, 0, 199});
    mesh.EnableNodesInBox({{150, 0, 0}, {150, 0, 199}}, false);
    Array<uint32_t> path;
    for (auto _ : state) {
        if (state.range(0)) {
            mesh.EnableNode(goal, false);
            mesh.EnableNode(goal, true);
        }
        benchmark::DoNotOptimize(mesh.FindPath(start, goal, path));
    }
}
BENCHMARK(FindNoPath)->ArgName("first")->Arg(1)->Arg(0)->Unit(benchmark::kMicrosecond);

void FindNearestNodes(benchmark::State& state) {
    SceneNavigationManager mesh;
    LoadFloor(mesh, 100);
    std::mt19937 random;
    std::uniform_real_distribution<float> place(0, 99);
    for (auto _ : state) benchmark::DoNotOptimize(mesh.FindNearestNode({place(random), 0, place(random)}));
}
BENCHMARK(FindNearestNodes);

}  // namespace
}  // namespace Corvane::EngineCore
