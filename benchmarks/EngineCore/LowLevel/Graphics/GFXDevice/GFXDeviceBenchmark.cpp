#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"

#include <GLES2/gl2.h>
#include <benchmark/benchmark.h>

#include "EngineCore/LowLevel/Graphics/GFXRenderTarget.h"
#include "benchmarks/EngineCore/LowLevel/Graphics/BenchmarkDevice.h"

namespace Corvane::EngineCore {
namespace {

/// The device with a textured rectangle ready to be drawn.
GFXDevice* GetDevice() {
    GFXDevice* device = GetBenchmarkDevice();
    if (!device) return nullptr;

    GFXDeviceContext& context = device->GetRenderTarget()->GetContext();
    context.Reset();
    device->SetupViewport(1);
    device->GetPrograms().SetupSpecialLinkedProgram(SpecialProgram::kWholePicture,
                                                    SpecialProgram::kDoubledTexture);
    context.stages[0].texture = device->GetDummyTexture().GetDeviceTexture();
    GFXVertexBuffer* quad = device->Get2DQuadBuffer();
    context.streams[GFXDeviceContext::kPositionStream] = {nullptr, quad->GetDeviceBuffer(), quad->GetStride(),
                                                          0};
    context.streams[GFXDeviceContext::kTexCoord0Stream] = {nullptr, quad->GetDeviceBuffer(),
                                                           quad->GetStride(), 12};
    device->SetVertexSource(quad);
    device->SetPrimitiveType(GFXDevice::kTriangleFan);
    context.ApplyChanges();
    return device;
}

/// The set-up of a draw like the one before: all values are there already.
void ApplyStatesUnchanged(benchmark::State& state) {
    if (!GetDevice()) return state.SkipWithError("no GL");
    GFXDeviceContext& context = *GFXDeviceContext::GetCurrent();
    for (auto _ : state) {
        context.SetRenderState(GFXDeviceContext::kBlending, 0);
        context.SetRenderState(GFXDeviceContext::kDepthTest, 0);
        context.SetRenderState(GFXDeviceContext::kCulling, 0);
        context.ApplyChanges();
    }
}
BENCHMARK(ApplyStatesUnchanged);

void ApplyStatesChanged(benchmark::State& state) {
    if (!GetDevice()) return state.SkipWithError("no GL");
    GFXDeviceContext& context = *GFXDeviceContext::GetCurrent();
    uint32_t value = 0;
    for (auto _ : state) {
        value ^= 1;
        context.SetRenderState(GFXDeviceContext::kBlending, value);
        context.SetRenderState(GFXDeviceContext::kDepthTest, value);
        context.SetRenderState(GFXDeviceContext::kCulling, value);
        context.ApplyChanges();
    }
}
BENCHMARK(ApplyStatesChanged);

/// The same three states set directly, changed or not: what the cache saves.
void PlainGLStates(benchmark::State& state) {
    if (!GetDevice()) return state.SkipWithError("no GL");
    for (auto _ : state) {
        glDisable(GL_BLEND);
        glDisable(GL_DEPTH_TEST);
        glDisable(GL_CULL_FACE);
    }
}
BENCHMARK(PlainGLStates);

void DrawPrimitives(benchmark::State& state) {
    GFXDevice* device = GetDevice();
    if (!device) return state.SkipWithError("no GL");
    // Nothing gets through: this is about the calls, not the pixels.
    GFXDeviceContext::GetCurrent()->SetRenderState(GFXDeviceContext::kCulling, 1);
    GFXDeviceContext::GetCurrent()->SetRenderState(GFXDeviceContext::kCulledFace,
                                                   GFXDeviceContext::kFrontFace);
    for (auto _ : state) device->DrawPrimitives();
    glFinish();
}
BENCHMARK(DrawPrimitives);

/// Curves are written this way.
void WriteScratchBatch(benchmark::State& state) {
    GFXDevice* device = GetDevice();
    if (!device) return state.SkipWithError("no GL");
    device->EditCapabilities().dynamicHardwareBuffers = state.range(0);
    GFXVertexRing ring;
    ring.Reserve(GFXVertexBuffer::kPCT, 4096);
    constexpr uint32_t kCount = 600;
    for (auto _ : state) {
        uint8_t* vertices = ring.BeginBatch(kCount);
        std::memset(vertices, 0, kCount * ring.GetBuffer()->GetStride());
        ring.EndBatch();
    }
    state.SetLabel(state.range(0) ? "device buffer" : "client memory");
    state.SetItemsProcessed(state.iterations() * kCount);
}
BENCHMARK(WriteScratchBatch)->Arg(0)->Arg(1);

}  // namespace
}  // namespace Corvane::EngineCore
