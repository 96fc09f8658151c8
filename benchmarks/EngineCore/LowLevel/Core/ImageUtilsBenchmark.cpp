#include "EngineCore/LowLevel/Core/ImageUtils.h"

#include <benchmark/benchmark.h>
#include <jpeglib.h>

#include <vector>

#include "benchmarks/Support/Picture.h"

namespace Corvane::EngineCore {
namespace {

Buffer MakeJPEG() {
    Buffer file;
    ImageUtils::CompressJPG(kSide, kSide, 3, MakePicture(3).data(), file, 90);
    return file;
}

void DecompressJPG(benchmark::State& state) {
    const Buffer file = MakeJPEG();
    Bytes pixels(kSide * kSide * 3);
    for (auto _ : state) {
        ImageUtils::Header header;
        ImageUtils::ReadHeaderInfosJPG(file.GetData(), file.GetSize(), header);
        ImageUtils::DecompressJPG(file.GetData(), file.GetSize(), header, pixels.data());
    }
    state.SetItemsProcessed(state.iterations() * kSide * kSide);
}
BENCHMARK(DecompressJPG);

/// The library alone, for comparison.
void PlainJPEGLibrary(benchmark::State& state) {
    const Buffer file = MakeJPEG();
    Bytes pixels(kSide * kSide * 3);
    for (auto _ : state) {
        jpeg_decompress_struct decoder;
        jpeg_error_mgr errors;
        decoder.err = jpeg_std_error(&errors);
        jpeg_create_decompress(&decoder);
        jpeg_mem_src(&decoder, file.GetData(), file.GetSize());
        jpeg_read_header(&decoder, TRUE);
        jpeg_start_decompress(&decoder);
        while (decoder.output_scanline < kSide) {
            JSAMPROW row = pixels.data() + decoder.output_scanline * kSide * 3;
            jpeg_read_scanlines(&decoder, &row, 1);
        }
        jpeg_finish_decompress(&decoder);
        jpeg_destroy_decompress(&decoder);
    }
    state.SetItemsProcessed(state.iterations() * kSide * kSide);
}
BENCHMARK(PlainJPEGLibrary);

void DecompressLevel(benchmark::State& state) {
    const auto format = ImageUtils::Format(state.range(0));
    const Bytes source = MakePicture(1);  // any bytes are blocks
    Bytes pixels(kSide * kSide * 4);
    for (auto _ : state) {
        ImageUtils::DecompressLevel(format, kSide, kSide, source.data(), uint32_t(source.size()),
                                    pixels.data());
    }
    state.SetItemsProcessed(state.iterations() * kSide * kSide);
}
BENCHMARK(DecompressLevel)
    ->ArgName("format")
    ->Arg(ImageUtils::kDXT1)
    ->Arg(ImageUtils::kDXT5)
    ->Arg(ImageUtils::kPVRTCA4)
    ->Arg(ImageUtils::kETC1);

/// The step of a mip chain, and the enlargement of a picture whose sides are no powers of two.
void Resample(benchmark::State& state) {
    const auto sourceSide = uint32_t(state.range(0)), side = uint32_t(state.range(1));
    const Bytes source = MakePicture(4);
    Bytes pixels(side * side * 4);
    for (auto _ : state)
        ImageUtils::Resample(sourceSide, sourceSide, 4, source.data(), side, side, pixels.data());
    state.SetItemsProcessed(state.iterations() * side * side);
}
BENCHMARK(Resample)->Args({1024, 512})->Args({600, 1024});

}  // namespace
}  // namespace Corvane::EngineCore
