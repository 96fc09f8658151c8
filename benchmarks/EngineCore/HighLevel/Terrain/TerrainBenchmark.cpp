#include "EngineCore/HighLevel/Terrain/Terrain.h"

#include <benchmark/benchmark.h>

#include <cmath>
#include <filesystem>

#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectFactory.h"
#include "EngineCore/Kernel/Kernel.h"
#include "EngineCore/LowLevel/Core/Ray3.h"

namespace Corvane::EngineCore {

namespace {

/// Hills of one sample a metre, in chunks of 32 metres, and somebody on them.
class TerrainBenchmark {
public:
    static constexpr uint32_t kChunkWidth = 32;

    explicit TerrainBenchmark(uint32_t side) : m_side(side) {
        Kernel::GetInstance()->Init(Kernel::Mode::kRuntime);
        m_terrain = std::make_unique<Terrain>();
        m_camera = Ref<Object>::Adopt(Object::GetFactory()->CreateObject(Object::kTypeCamera, 0));
        for (uint32_t i = 0; i < side * side; ++i) {
            TerrainChunk& chunk = m_terrain->GetChunks()[m_terrain->AddChunk()];
            const Vector3 corner = Vector3(float(i % side), 0, float(i / side)) * float(kChunkWidth);
            chunk.boundingBox = {corner, corner + Vector3(kChunkWidth, 0, kChunkWidth)};
            chunk.object->GetTransform().SetTranslation(chunk.boundingBox.GetCenter(), Space::kGlobal);
            chunk.geometryMap.SetSize(kChunkWidth + 1);
            for (uint32_t z = 0; z <= kChunkWidth; ++z) {
                for (uint32_t x = 0; x <= kChunkWidth; ++x) {
                    const Vector3 place = corner + Vector3(float(x), 0, float(z));
                    chunk.geometryMap.SetHeight(z, x,
                                                6 * std::sin(place.x * 0.05f) * std::cos(place.z * 0.04f));
                }
            }
            chunk.geometryMap.ComputeNormals(1, false);
            chunk.FitBoundingBox();
        }
        m_terrain->RebuildChunkTree();
    }
    ~TerrainBenchmark() {
        m_camera = nullptr;
        m_terrain.reset();
        Kernel::GetInstance()->Shutdown();
    }

    Terrain& GetTerrain() { return *m_terrain; }
    float GetWidth() const { return float(m_side * kChunkWidth); }
    /// Looks along the land's diagonal.
    void Update(float x, float z) {
        m_camera->GetTransform().SetTranslation({x, 8, z}, Space::kGlobal);
        m_camera->GetTransform().Target({x + 100, 0, z + 100}, {0, 1, 0}, 1, Space::kGlobal);
        m_camera->GetCameraAttributes()->ComputeMatrices();
        m_terrain->Update(m_camera);
    }

private:
    const uint32_t m_side;
    std::unique_ptr<Terrain> m_terrain;
    Ref<Object> m_camera;
};

/// Of 1,025² and 4,097² samples. With `withoutNormals`, only those along the borders of chunks are stored.
void LoadTerrain(benchmark::State& state) {
    const auto path = std::filesystem::temp_directory_path() / "corvane-terrain-benchmark";
    TerrainBenchmark test(uint32_t(state.range(0)));
    if (state.range(1)) test.GetTerrain().settings.flags = Terrain::kStoresBorderNormalsOnly;
    File file;
    file.OpenForSave(path.c_str());
    test.GetTerrain().Save(file);
    file.Close();
    test.GetTerrain().Clear();
    for (auto _ : state) {
        state.PauseTiming();
        test.GetTerrain().Clear();
        const size_t before = Memory::GetAllocSize();
        state.ResumeTiming();
        File stored;
        stored.OpenForLoad(path.c_str());
        if (!test.GetTerrain().Load(stored, 35)) state.SkipWithError("The terrain can't be loaded");
        stored.Close();
        state.counters["MB"] = double(Memory::GetAllocSize() - before) / 1e6;
    }
    std::filesystem::remove(path);
}
BENCHMARK(LoadTerrain)
    ->ArgNames({"chunks", "withoutNormals"})
    ->ArgsProduct({{32, 128}, {0, 1}})
    ->Unit(benchmark::kMillisecond);

/// Somebody stands still.
void ChooseNodes(benchmark::State& state) {
    TerrainBenchmark test(uint32_t(state.range(0)));
    for (auto _ : state) test.Update(300, 300);
    state.counters["nodes"] = test.GetTerrain().GetChunkTree().GetActiveNodes().GetCount();
}
BENCHMARK(ChooseNodes)->Arg(32)->Arg(128)->Unit(benchmark::kMicrosecond);

/// Somebody runs across the land, at 10 metres a second.
void RunAcrossLand(benchmark::State& state) {
    TerrainBenchmark test(uint32_t(state.range(0)));
    float way = 0;
    for (auto _ : state) {
        way = std::fmod(way + 10 / 60.f, test.GetWidth());
        test.Update(way, way);
    }
}
BENCHMARK(RunAcrossLand)->Arg(32)->Arg(128)->Unit(benchmark::kMicrosecond);

void BuildNodeMesh(benchmark::State& state) {
    TerrainBenchmark test(32);
    test.Update(300, 300);
    for (auto _ : state) test.GetTerrain().GetChunkTree().EditionNeedsChunkMeshToBeLoaded(500, true);
}
BENCHMARK(BuildNodeMesh)->Unit(benchmark::kMicrosecond);

/// Along a way, or all over the land.
void GetHeight(benchmark::State& state) {
    TerrainBenchmark test(32);
    const uint32_t step = state.range(0) ? 7919 : 1;
    uint32_t x = 0, z = 0;
    float height = 0;
    for (auto _ : state) {
        x = (x + step) & 1023;
        z = (z + step * 5) & 1023;
        test.GetTerrain().GetHeight(float(x), float(z), height);
        benchmark::DoNotOptimize(height);
    }
}
BENCHMARK(GetHeight)->ArgName("scattered")->Arg(0)->Arg(1);

/// A million plants, of which about 12,000 are near enough and in view.
void ChoosePlants(benchmark::State& state) {
    TerrainBenchmark test(32);
    Terrain& terrain = test.GetTerrain();
    terrain.GetVegetationLayers().AddEmpty();
    terrain.GetVegetationLayers()[0].viewDistance = 150;
    for (uint32_t chunk = 0; chunk < terrain.GetChunks().GetCount(); ++chunk) {
        terrain.AddChunkVegetationLayerInfluence(chunk, 0);
        for (uint32_t i = 0; i < 1000; ++i) {
            const Vector3 place(float(i * 7919 % 3200) / 100 - 16, 0, float(i * 104729 % 3200) / 100 - 16);
            terrain.AddChunkVegetationAnchor(chunk, 0, place, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}, 1, {});
        }
    }
    for (auto _ : state) test.Update(300, 300);
    state.counters["plants"] = terrain.GetVegetationLayers()[0].instances.GetCount();
}
BENCHMARK(ChoosePlants)->Unit(benchmark::kMicrosecond);

}  // namespace

}  // namespace Corvane::EngineCore
