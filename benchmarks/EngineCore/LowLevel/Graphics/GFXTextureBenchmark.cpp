#include "EngineCore/LowLevel/Graphics/GFXTexture.h"

#include <benchmark/benchmark.h>
#include <zlib.h>

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string>
#include <vector>

#include "EngineCore/LowLevel/Core/Compressor.h"
#include "benchmarks/EngineCore/LowLevel/Graphics/BenchmarkDevice.h"
#include "benchmarks/Support/Picture.h"

namespace Corvane::EngineCore {
namespace {

using Format = ImageUtils::Format;

/// Compressed texels with all levels. Any bytes are blocks.
Bytes MakeLevels(Format format) {
    size_t size = 0;
    for (uint32_t side = kSide; side > 0; side /= 2)
        size += ImageUtils::GetCompressedSize(format, side, side);
    Bytes levels = MakePicture(4);
    levels.resize(size);
    return levels;
}

void Set(Buffer& file, uint32_t offset, uint32_t value) {
    file.WriteDataAt(4, &value, offset);
}

Buffer MakeFile(const std::string& extension) {
    Buffer file;
    if (extension == "tga") {
        ImageUtils::CompressTGA(kSide, kSide, 4, MakePicture(4).data(), file, false);
    } else if (extension == "jpg") {
        ImageUtils::CompressJPG(kSide, kSide, 3, MakePicture(3).data(), file, 90);
    } else if (extension == "etc") {
        const Bytes levels = MakeLevels(ImageUtils::kETC1);
        file.AddData(52, nullptr);
        std::memset(file.GetData(), 0, 52);
        Set(file, 4, kSide);
        Set(file, 8, kSide);
        Set(file, 12, 10);
        Set(file, 16, 0x36);
        Set(file, 44, 0x21525650);
        file.AddData(uint32_t(levels.size()), levels.data());
    } else {
        const Bytes levels = MakeLevels(ImageUtils::kDXT5);
        file.AddData(128, nullptr);
        std::memset(file.GetData(), 0, 128);
        Set(file, 0, extension == "ddz" ? 0x205A4444 : 0x20534444);
        Set(file, 12, kSide);
        Set(file, 16, kSide);
        Set(file, 28, 11);
        Set(file, 80, 4);
        Set(file, 84, 0x35545844);
        Buffer packed;
        if (extension == "ddz") Compressor::CompressZLIB(levels.data(), uint32_t(levels.size()), packed);
        if (extension == "ddz")
            file.AddData(packed.GetSize(), packed.GetData());
        else
            file.AddData(uint32_t(levels.size()), levels.data());
    }
    return file;
}

/// From the file on disk to the texture on the device, with all levels.
void LoadTexture(benchmark::State& state, const std::string& extension) {
    if (!GetBenchmarkDevice()) return state.SkipWithError("no GL");
    const std::string path = std::filesystem::temp_directory_path() / ("corvane-benchmark." + extension);
    MakeFile(extension).DumpToFile(path.c_str());
    const Ref<GFXTexture> texture = GFXTexture::Create();
    for (auto _ : state) {
        if (!texture->CreateFromFile(path.c_str())) state.SkipWithError("not loaded");
        while (!texture->FinishLoading()) Thread::Sleep(0);
    }
    std::filesystem::remove(path);
    state.SetItemsProcessed(state.iterations() * kSide * kSide);
}
BENCHMARK_CAPTURE(LoadTexture, dds, "dds")->UseRealTime();
BENCHMARK_CAPTURE(LoadTexture, ddz, "ddz")->UseRealTime();
BENCHMARK_CAPTURE(LoadTexture, etc, "etc")->UseRealTime();
BENCHMARK_CAPTURE(LoadTexture, jpg, "jpg")->UseRealTime();
BENCHMARK_CAPTURE(LoadTexture, tga, "tga")->UseRealTime();

/// The same bytes straight to the device, for comparison: what no reader can beat.
void PlainUpload(benchmark::State& state, Format format) {
    GFXDevice* device = GetBenchmarkDevice();
    if (!device) return state.SkipWithError("no GL");
    const bool isCompressed = format > ImageUtils::kABGR4;
    const Bytes texels = isCompressed ? MakeLevels(format) : MakePicture(format == ImageUtils::kRGB ? 3 : 4);
    for (auto _ : state) {
        uint32_t name;
        device->CreateHardwareTexture2D(name, format, kSide, kSide, isCompressed ? 11 : 1, texels.data(),
                                        texels.size());
        device->DestroyHardwareTexture2D(name);
    }
    state.SetItemsProcessed(state.iterations() * kSide * kSide);
}
BENCHMARK_CAPTURE(PlainUpload, dxt5, ImageUtils::kDXT5);
BENCHMARK_CAPTURE(PlainUpload, etc1, ImageUtils::kETC1);
BENCHMARK_CAPTURE(PlainUpload, rgb, ImageUtils::kRGB);
BENCHMARK_CAPTURE(PlainUpload, rgba, ImageUtils::kRGBA);

/// What a DDZ file's texels cost the library alone.
void PlainInflate(benchmark::State& state) {
    const Buffer file = MakeFile("ddz");
    Bytes levels = MakeLevels(ImageUtils::kDXT5);
    for (auto _ : state) {
        uLong size = levels.size();
        uncompress(levels.data(), &size, file.GetData() + 128, file.GetSize() - 128);
    }
    state.SetItemsProcessed(state.iterations() * kSide * kSide);
}
BENCHMARK(PlainInflate);

}  // namespace
}  // namespace Corvane::EngineCore
