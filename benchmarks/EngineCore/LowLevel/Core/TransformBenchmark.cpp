#include "EngineCore/LowLevel/Core/Transform.h"

#include <benchmark/benchmark.h>

#include <vector>

namespace Corvane::EngineCore {

namespace {

constexpr int kNodeCount = 5000;

/// The nodes of a scene, in chains of `depth`.
std::vector<Transform> MakeNodes(int64_t depth) {
    std::vector<Transform> nodes(kNodeCount);
    for (int i = 0; i < kNodeCount; ++i) {
        Quaternion rotation;
        rotation.SetAngles(float(i), 1, 2);
        nodes[i].SetRotation(rotation, Space::kParent);
        nodes[i].SetTranslation({float(i), 1, 2}, Space::kParent);
        if (i % depth) nodes[i].SetParent(&nodes[i - 1], false);
    }
    return nodes;
}

/// A frame in which all nodes move, or none.
void RunFrames(benchmark::State& state, bool moving) {
    std::vector<Transform> nodes = MakeNodes(state.range(0));
    for (auto _ : state) {
        for (Transform& node : nodes) {
            if (moving) node.SetTranslation({1, 2, 3}, Space::kParent);
        }
        for (Transform& node : nodes) {
            if (!node.IsUpToDate()) node.Update();
        }
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * kNodeCount);
}

}  // namespace

void TransformAtRest(benchmark::State& state) {
    RunFrames(state, false);
}
BENCHMARK(TransformAtRest)->Arg(1)->Arg(4);

void TransformMoving(benchmark::State& state) {
    RunFrames(state, true);
}
BENCHMARK(TransformMoving)->Arg(1)->Arg(4);

}  // namespace Corvane::EngineCore
