#include <benchmark/benchmark.h>

#include <vector>

#include "EngineCore/LowLevel/Graphics/GFXMaterial.h"
#include "EngineCore/LowLevel/Graphics/GFXTexture.h"
#include "benchmarks/EngineCore/LowLevel/Graphics/BenchmarkDevice.h"
#include "tests/Support/GLCalls.h"

namespace Corvane::EngineCore {
namespace {

/// Six faces of four corners.
void UseCube(GFXDevice& device) {
    const Ref<GFXVertexBuffer> vertices =
        GFXVertexBuffer::Create(GFXVertexBuffer::kPNT, GFXBuffer::kStatic, 24);
    const Ref<GFXIndexBuffer> indices = GFXIndexBuffer::Create(2, GFXBuffer::kStatic, 36);
    vertices->Lock(GFXBuffer::kWrite);
    indices->Lock(GFXBuffer::kWrite);
    for (uint32_t i = 0; i < 24; ++i) {
        const uint32_t axis = i / 8;
        const float sign = i / 4 % 2 ? -1.f : 1.f, u = i % 4 == 1 || i % 4 == 2 ? sign : -sign,
                    v = i % 4 >= 2 ? 1.f : -1.f;
        float place[3], normal[3] = {};
        normal[axis] = place[axis] = sign;
        place[(axis + 1) % 3] = u;
        place[(axis + 2) % 3] = v;
        vertices->GetLocked<Vector3>(GFXVertexBuffer::kPosition, i) = {place[0], place[1], place[2]};
        vertices->GetLocked<Vector3>(GFXVertexBuffer::kNormal, i) = {normal[0], normal[1], normal[2]};
    }
    constexpr uint16_t kCorners[] = {0, 1, 2, 0, 2, 3};
    for (uint32_t i = 0; i < 36; ++i)
        reinterpret_cast<uint16_t*>(indices->GetLocked())[i] = uint16_t(i / 6 * 4 + kCorners[i % 6]);
    vertices->Unlock();
    indices->Unlock();
    device.SetVertexSource(vertices);
    device.SetIndexSource(indices);
    device.SetPrimitiveType(GFXDevice::kTriangleList);
}

std::vector<Ref<GFXMaterial>> MakeMaterials(int64_t count) {
    std::vector<Ref<GFXMaterial>> materials;
    for (int64_t i = 0; i < count; ++i) {
        const Ref<GFXMaterial> material = GFXMaterial::Create();
        material->diffuse.value += uint32_t(i) << 8;
        const Ref<GFXTexture> texture = GFXTexture::Create();
        texture->CreateColor32(8, 8, GFXTexture::kStatic);
        material->maps[GFXMaterial::kBaseMap] = texture;
        materials.push_back(material);
    }
    return materials;
}

/// 1,000 lit cubes, sorted by material as the renderer has them. Without a driver behind the GL, what is left
/// is the engine's own time.
void DrawMeshes(benchmark::State& state) {
    GFXDevice* const device = GetBenchmarkDevice();
    if (!device) return state.SkipWithError("no GL");
    constexpr int kMeshes = 1000;
    const std::vector<Ref<GFXMaterial>> materials = MakeMaterials(state.range(0));
    const GFXLight sun = {GFXLight::kDirectional, {-1, -3, -2}, 0, GFXColor(0xFFFFFFFF)};

    device->BeginScene(true);
    device->SetDepthBufferAccess(true, true);
    UseCube(*device);
    const auto drawAll = [&] {
        for (int i = 0; i < kMeshes; ++i) {
            Matrix44 model;
            model.CreateTransfo({float(i % 32) / 16 - 1, float(i / 32) / 16 - 1, 0}, Quaternion(), 0.02f);
            device->SetModelMatrix(model);
            device->RemoveAllLights();
            device->AddLight(&sun);
            device->Draw({.material = materials[size_t(i) * materials.size() / kMeshes]});
        }
    };
    drawAll();
    const int before = Testing::GetGLCallCount();
    drawAll();
    const int calls = Testing::GetGLCallCount() - before;
    const bool isSilent = state.range(1);
    Testing::SilenceGL(isSilent);
    for (auto _ : state) drawAll();
    Testing::SilenceGL(false);
    device->EndScene();
    state.SetItemsProcessed(state.iterations() * kMeshes);
    state.counters["GL calls per draw"] = double(calls) / kMeshes;
    state.SetLabel(isSilent ? "without the driver" : "with the driver");
}
BENCHMARK(DrawMeshes)->ArgNames({"materials", "silent"})->ArgsProduct({{1, 100}, {0, 1}});

}  // namespace
}  // namespace Corvane::EngineCore
