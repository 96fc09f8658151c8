#include "EngineCore/LowLevel/Graphics/GFXSkin.h"

#include <benchmark/benchmark.h>

#include <cstring>
#include <vector>

namespace Corvane::EngineCore {
namespace {

constexpr uint32_t kVertices = 100'000;

/// Vertices that follow that many joints each.
Ref<GFXVertexBuffer> MakeVertices(int64_t weights) {
    Ref<GFXVertexBuffer> buffer =
        GFXVertexBuffer::Create(GFXVertexBuffer::kPNTW, GFXBuffer::kDynamic, kVertices);
    buffer->Lock(GFXBuffer::kWrite);
    for (uint32_t i = 0; i < kVertices; ++i) {
        buffer->GetLocked<Vector3>(GFXVertexBuffer::kPosition, i) = {float(i % 100), float(i / 100), 1};
        buffer->GetLocked<Vector3>(GFXVertexBuffer::kNormal, i) = {0, 0, 1};
        for (uint32_t k = 0; k < uint32_t(weights); ++k) {
            (&buffer->GetLocked<uint8_t>(GFXVertexBuffer::kWeights, i))[k] = uint8_t(255 / weights);
            (&buffer->GetLocked<uint8_t>(GFXVertexBuffer::kJoints, i))[k] = uint8_t((i / 500 + k) % 50);
        }
    }
    buffer->Unlock();
    return buffer;
}

void Skin(benchmark::State& state) {
    const Ref<GFXVertexBuffer> vertices = MakeVertices(state.range(0));
    std::vector<Matrix44> matrices(50);
    std::vector<const Matrix44*> joints;
    for (Matrix44& matrix : matrices) {
        matrix.CreateTransfo({1, 2, float(joints.size())}, Quaternion(0, 0.6f, 0, 0.8f), 1);
        joints.push_back(&matrix);
    }
    GFXSkin skin;
    uint32_t pose = 0;
    for (auto _ : state) skin.Update(vertices, nullptr, joints, ++pose);
    state.SetItemsProcessed(state.iterations() * kVertices);
}
BENCHMARK(Skin)->ArgName("joints")->Arg(1)->Arg(2)->Arg(4);

/// The same vertices as they are.
void CopyVertices(benchmark::State& state) {
    const Ref<GFXVertexBuffer> vertices = MakeVertices(4);
    std::vector<uint8_t> copy(vertices->GetSize());
    for (auto _ : state) {
        std::memcpy(copy.data(), vertices->GetData(), copy.size());
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * kVertices);
}
BENCHMARK(CopyVertices);

}  // namespace
}  // namespace Corvane::EngineCore
