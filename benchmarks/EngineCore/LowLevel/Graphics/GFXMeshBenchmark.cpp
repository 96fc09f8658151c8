#include "EngineCore/LowLevel/Graphics/GFXMesh.h"

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <cstring>
#include <filesystem>

#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "EngineCore/LowLevel/Core/Frustum.h"
#include "EngineCore/LowLevel/Core/Matrix44.h"
#include "EngineCore/LowLevel/Core/Vector2.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"
#include "benchmarks/EngineCore/LowLevel/Graphics/BenchmarkDevice.h"

namespace Corvane::EngineCore {
namespace {

using VB = GFXVertexBuffer;

/// As much as 16-bit indices can reach.
constexpr uint32_t kSide = 250;
constexpr uint32_t kTrianglesPerSubset = 2 * kSide * kSide;

/// Hills of 125,000 triangles, with a vertex for each crossing of their grid.
void FillSubset(GFXMeshSubset& subset) {
    constexpr uint32_t kRow = kSide + 1;
    const Ref<VB> vb = VB::Create(VB::kPNT, VB::kStatic, kRow * kRow);
    vb->Lock(VB::kWrite);
    for (uint32_t i = 0; i < vb->GetCount(); ++i) {
        const float x = float(i % kRow), y = float(i / kRow);
        vb->GetLocked<Vector3>(VB::kPosition, i) = {x, y, 5 * std::sin(x / 9) * std::cos(y / 7)};
        vb->GetLocked<Vector2>(VB::kTexCoord0, i) = {x / kSide, y / kSide};
    }
    vb->Unlock();
    Array<uint32_t> indices;
    indices.Reserve(3 * kTrianglesPerSubset);
    for (uint32_t y = 0; y < kSide; ++y) {
        for (uint32_t x = 0; x < kSide; ++x) {
            const uint32_t corner = y * kRow + x;
            for (uint32_t index :
                 {corner, corner + 1, corner + kRow + 1, corner + kRow + 1, corner + kRow, corner})
                indices.Add(index);
        }
    }
    subset.SetVB(vb);
    subset.SetIB(GFXIndexBuffer::Create(indices));
    subset.ComputeAverageNormals();
}

/// A mesh of a million triangles in its file, and the device that it is loaded for.
class MeshFile {
public:
    MeshFile() {
        GetBenchmarkDevice();
        EngineEnvironment::Edit().workPath = (m_folder + "/").c_str();
        std::filesystem::create_directories(m_folder + "/Resources/Meshes");
        m_factory.SetCreator<GFXMesh>(Resource::kMesh);
        const auto mesh = Ref<GFXMesh>::Adopt(
            static_cast<GFXMesh*>(m_factory.CreatePersistantResource(Resource::kMesh, "Hills")));
        for (int i = 0; i < 8; ++i) FillSubset(*mesh->CreateSubset());
        mesh->Save();
    }
    ~MeshFile() {
        EngineEnvironment::Edit() = {};
        std::filesystem::remove_all(m_folder);
    }

    Ref<GFXMesh> Load() { return m_factory.Get<GFXMesh>(Resource::kMesh, "Hills"); }
    String GetPath() const { return (m_folder + "/Resources/Meshes/Hills.msh").c_str(); }

private:
    std::string m_pattern = std::filesystem::temp_directory_path() / "corvane-benchmark-XXXXXX";
    const std::string m_folder = mkdtemp(m_pattern.data());
    ResourceFactory m_factory;
};

/// A million triangles, from the file to the GPU.
void LoadMesh(benchmark::State& state) {
    MeshFile file;
    for (auto _ : state) benchmark::DoNotOptimize(file.Load());
}
BENCHMARK(LoadMesh)->Unit(benchmark::kMillisecond);

/// The same bytes, only read and copied once.
void ReadMeshFile(benchmark::State& state) {
    MeshFile meshFile;
    Buffer copy;
    for (auto _ : state) {
        File file;
        file.OpenForLoad(meshFile.GetPath());
        copy.Empty(false);
        copy.AddData(file.GetSize(), file.GetStream().GetData());
        benchmark::DoNotOptimize(copy.GetData());
    }
}
BENCHMARK(ReadMeshFile)->Unit(benchmark::kMillisecond);

// What follows works on 125,000 triangles.

template <typename Function>
void Run(benchmark::State& state, Function function) {
    GFXMeshSubset subset;
    FillSubset(subset);
    for (auto _ : state) function(subset);
    state.SetItemsProcessed(int64_t(state.iterations()) * kTrianglesPerSubset);
}

void ComputeAverageNormals(benchmark::State& state) {
    Run(state, [](GFXMeshSubset& subset) { subset.ComputeAverageNormals(); });
}
BENCHMARK(ComputeAverageNormals)->Unit(benchmark::kMillisecond);

void SmoothNormals(benchmark::State& state) {
    Run(state, [](GFXMeshSubset& subset) { subset.SmoothNormals(1); });
}
BENCHMARK(SmoothNormals)->Unit(benchmark::kMillisecond);

void BuildTangentSpace(benchmark::State& state) {
    Run(state, [](GFXMeshSubset& subset) { subset.BuildTangentSpace(); });
}
BENCHMARK(BuildTangentSpace)->Unit(benchmark::kMillisecond);

/// From a vertex for each corner of each triangle.
void OptimizeIB(benchmark::State& state) {
    Run(state, [&](GFXMeshSubset& subset) {
        state.PauseTiming();
        subset.RemoveIB();
        subset.BuildIB();
        state.ResumeTiming();
        subset.OptimizeIB();
    });
}
BENCHMARK(OptimizeIB)->Unit(benchmark::kMillisecond);

/// Down to a tenth.
void GenerateLOD(benchmark::State& state) {
    Run(state, [](GFXMeshSubset& subset) {
        subset.RemoveAllLOD();
        subset.GenerateLOD(0.5f, 0.1f);
    });
}
BENCHMARK(GenerateLOD)->Unit(benchmark::kMillisecond);

void BuildCullingTree(benchmark::State& state) {
    Run(state, [](GFXMeshSubset& subset) {
        subset.SetIB(Ref<GFXIndexBuffer>(GFXIndexBuffer::Create(subset.GetIB()->GetIndices())));
        subset.GetCullingTree();
    });
}
BENCHMARK(BuildCullingTree)->Unit(benchmark::kMillisecond);

/// A view of a quarter of the triangles, as each frame asks for it.
void UpdateCulledIB(benchmark::State& state) {
    Matrix44 projection;
    projection.CreateOrtho({0, 0}, {kSide / 2, kSide / 2}, -9, 9);
    Frustum frustum;
    frustum.Setup(Matrix44(), projection);
    const auto ib = GFXIndexBuffer::Create(2, GFXBuffer::kDynamic, 3 * kTrianglesPerSubset);
    Run(state, [&](GFXMeshSubset& subset) { subset.GetCullingTree()->UpdateIB(*ib, frustum); });
}
BENCHMARK(UpdateCulledIB)->Unit(benchmark::kMicrosecond);

void SearchWithARay(benchmark::State& state) {
    const Ref<GFXMesh> mesh = GFXMesh::Create();
    FillSubset(*mesh->CreateSubset());
    mesh->ComputeBoundingVolumes();
    Array<GFXMesh::Hit> hits;
    for (auto _ : state) {
        hits.RemoveAll(false);
        mesh->SearchIntersectingSubsets({{100.1f, 50.2f, 100}, {110, 60, -100}}, hits);
    }
}
BENCHMARK(SearchWithARay)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace Corvane::EngineCore
