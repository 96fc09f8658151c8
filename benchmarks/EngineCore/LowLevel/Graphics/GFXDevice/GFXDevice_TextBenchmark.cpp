#include <GLES2/gl2.h>
#include <benchmark/benchmark.h>

#include <string>

#include "EngineCore/LowLevel/Graphics/GFXFont.h"
#include "benchmarks/EngineCore/LowLevel/Graphics/BenchmarkDevice.h"

namespace Corvane::EngineCore {
namespace {

GFXFont* GetFont() {
    static GFXFont* const font = []() -> GFXFont* {
        Ref<GFXFont> font = GFXFont::Create();
        const bool isReady = font->DynamicFontImportData("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf");
        return isReady ? font.Detach() : nullptr;
    }();
    return font;
}

/// 2,000 glyphs, in one text or in a hundred. Without a program, the GL gets nothing to draw: that is our
/// part.
void Draw2DText(benchmark::State& state) {
    GFXDevice* device = GetBenchmarkDevice();
    GFXFont* font = GetFont();
    if (!device || !font) return state.SkipWithError("no GL or no font");
    const auto texts = uint32_t(state.range(0));
    std::string text;
    while (text.size() < 2000 / texts) text += "The traffic light is green. ";
    text.resize(2000 / texts);
    for (auto _ : state) {
        device->Draw2DBegin();
        if (!state.range(1)) GFXDeviceContext::GetCurrent()->linkedProgram = nullptr;
        for (uint32_t i = 0; i < texts; ++i) {
            device->Draw2DText(
                {.text = text.c_str(),
                 .font = font,
                 .style = {.utf8 = true, .height = texts == 1 ? 0.02f : 0.08f, .letterSpacing = 0.05f},
                 .min = {-1, -1},
                 .max = {1, 1},
                 .alignmentH = GFX2DText::kLeft,
                 .alignmentV = GFX2DText::kTop});
        }
        device->Draw2DEnd();
    }
    glFinish();
    state.SetItemsProcessed(state.iterations() * 2000);
}
BENCHMARK(Draw2DText)->ArgNames({"texts", "GL"})->ArgsProduct({{1, 100}, {0, 1}});

/// The first text in a new size: all its glyphs must be drawn from the font file.
void DrawGlyphs(benchmark::State& state) {
    GFXDevice* device = GetBenchmarkDevice();
    GFXFont* font = GetFont();
    if (!device || !font) return state.SkipWithError("no GL or no font");
    const float height = float(state.range(0)) / 64;
    for (auto _ : state) {
        font->FreeDeviceData();
        device->Draw2DBegin();
        // One by one, where each can be seen.
        for (char text[] = "A"; *text <= 'z'; ++*text) {
            device->Draw2DText({.text = text, .font = font, .min = {-1, -1}, .max = {1, height * 2 - 1}});
        }
        device->Draw2DEnd();
    }
    glFinish();
    state.SetItemsProcessed(state.iterations() * ('z' - 'A' + 1));
}
BENCHMARK(DrawGlyphs)->ArgName("pixels")->Arg(12)->Arg(40);

}  // namespace
}  // namespace Corvane::EngineCore
