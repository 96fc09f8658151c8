#include "EngineCore/LowLevel/Graphics/GFXMeshGenerator.h"

#include <functional>

#include "EngineCore/LowLevel/Core/ProgressData.h"
#include "EngineCore/LowLevel/Core/Vector2.h"
#include "tests/Support/MeshTest.h"

namespace Corvane::EngineCore {
namespace {

using Generator = GFXMeshGenerator;
using GFXMeshGeneratorTest = Testing::MeshTest;

/// Six times the volume inside the triangles; negative when they are seen from inside.
float GetVolume(const GFXMeshSubset& subset) {
    Array<uint32_t> corners;
    EXPECT_TRUE(subset.GetTriangles(corners));
    const auto getPosition = [&](uint32_t i) -> const Vector3& {
        return subset.GetVB()->Get<Vector3>(GFXVertexBuffer::kPosition, corners[i]);
    };
    float volume = 0;
    for (uint32_t i = 0; i < corners.GetCount(); i += 3)
        volume += getPosition(i).Dot(getPosition(i + 1).Cross(getPosition(i + 2)));
    return volume / 6;
}

TEST_F(GFXMeshGeneratorTest, ClosedShapesAreSeenFromOutside) {
    constexpr float kPi = Math::kPi;
    const Vector3 place = {5, -3, 2}, slanted = {1, 2, 3};
    const struct {
        const char* name;
        std::function<bool(GFXMeshSubset*)> generate;
        uint32_t triangleCount;
        Box box;
        float volume;
    } rows[] = {
        {"box",
         [&](GFXMeshSubset* s) {
             return Generator::GenerateBox(s, {2, 4, 6}, place);
         },
         12,
         {{4, -5, -1}, {6, -1, 5}},
         48},
        {"sphere",
         [&](GFXMeshSubset* s) { return Generator::GenerateSphere(s, place, 2, 40); },
         3200,
         {{3, -5, 0}, {7, -1, 4}},
         4 * kPi / 3 * 8},
        {"cylinder",
         [&](GFXMeshSubset* s) {
             return Generator::GenerateCylinder(s, 2, 5, {0, 0, 1}, place, 100, 3, true, true);
         },
         800,
         {{3, -5, 2}, {7, -1, 7}},
         4 * kPi * 5},
        {"cone",
         [&](GFXMeshSubset* s) {
             return Generator::GenerateCone(s, 2, 3, {0, -1, 0}, place, 100, 3, true);
         },
         600,
         {{3, -6, 0}, {7, -3, 4}},
         4 * kPi},
        {"slanted cone",
         [&](GFXMeshSubset* s) { return Generator::GenerateCone(s, 2, 3, slanted, {}, 100, 1, true); },
         200,
         {},
         4 * kPi},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        GFXMeshSubset subset;
        ASSERT_TRUE(row.generate(&subset));
        EXPECT_EQ(subset.GetIB()->GetCount() / 3, row.triangleCount);
        EXPECT_NEAR(GetVolume(subset), row.volume, row.volume * 0.02f);
        if (row.box.IsNull()) continue;
        EXPECT_TRUE(Testing::IsNear(subset.GetBoundingBox().min, row.box.min, 0.01f));
        EXPECT_TRUE(Testing::IsNear(subset.GetBoundingBox().max, row.box.max, 0.01f));
        // Normals lead away from the middle.
        for (uint32_t i = 0; i < subset.GetVB()->GetCount(); ++i) {
            const Vector3 outwards = subset.GetVB()->Get<Vector3>(VB::kPosition, i) - row.box.GetCenter();
            EXPECT_GT(subset.GetVB()->Get<Vector3>(VB::kNormal, i).Dot(outwards), 0) << i;
        }
    }
}

TEST_F(GFXMeshGeneratorTest, PlanesEndWithANarrowerCell) {
    GFXMeshSubset subset;
    ASSERT_TRUE(Generator::GeneratePlane(&subset, {1, 0, 0}, {2, 0, 0}, {0, 0, -1}, 2.5f, 1, 1));
    EXPECT_EQ(subset.GetIB()->GetCount(), 36u);
    EXPECT_EQ(subset.GetBoundingBox().min, Vector3(-0.25f, 0, -0.5f));
    EXPECT_EQ(subset.GetBoundingBox().max, Vector3(2.25f, 0, 0.5f));
    for (uint32_t i = 0; i < subset.GetVB()->GetCount(); ++i)
        EXPECT_EQ(subset.GetVB()->Get<Vector3>(VB::kNormal, i), Vector3(0, 1, 0));
    EXPECT_FALSE(Generator::GeneratePlane(&subset, {}, {1, 0, 0}, {0, 1, 0}, 1, 1, 0));
}

TEST_F(GFXMeshGeneratorTest, TheSkyIsSeenFromInside) {
    const Ref<GFXMesh> mesh = CreateMesh();
    ASSERT_TRUE(Generator::GenerateVRCube(mesh, {10, 10, 10}));
    ASSERT_EQ(mesh->GetSubsetCount(), 6u);
    const Vector3 sides[] = {{0, 0, -5}, {5, 0, 0}, {0, 0, 5}, {-5, 0, 0}, {0, 5, 0}, {0, -5, 0}};
    // Where the picture's right and upper edges are.
    const Vector3 right[] = {{1, 0, 0}, {0, 0, 1}, {-1, 0, 0}, {0, 0, -1}, {1, 0, 0}, {1, 0, 0}};
    const Vector3 up[] = {{0, 1, 0}, {0, 1, 0}, {0, 1, 0}, {0, 1, 0}, {0, 0, 1}, {0, 0, -1}};
    for (uint32_t i = 0; i < 6; ++i) {
        SCOPED_TRACE(i);
        const GFXMeshSubset& subset = *mesh->GetSubset(i);
        EXPECT_EQ(subset.GetBoundingBox().GetCenter(), sides[i]);
        EXPECT_LT(GetVolume(subset), 0);
        for (uint32_t k = 0; k < subset.GetVB()->GetCount(); ++k) {
            const Vector3& corner = subset.GetVB()->Get<Vector3>(VB::kPosition, k);
            const Vector2& texCoord = subset.GetVB()->Get<Vector2>(VB::kTexCoord0, k);
            EXPECT_EQ(texCoord, Vector2(corner.Dot(right[i]) > 0, corner.Dot(up[i]) > 0));
        }
    }
}

TEST_F(GFXMeshGeneratorTest, HeightsBecomeALandscapeInTiles) {
    // Three along x, four along z.
    const uint8_t heights[] = {0, 0, 0, 0, 40, 0, 0, 0, 0, 0, 0, 80};
    // Each is the mean of what lies around it.
    const float corners[5][4] = {{0, 0, 0, 0}, {0, 1, 1, 0}, {0, 1, 1, 0}, {0, 0, 2, 4}, {0, 0, 4, 8}};
    const Ref<GFXMesh> mesh = CreateMesh();
    ASSERT_TRUE(Generator::GenerateHeightMap(mesh, {2, 0.1f, 1}, 3, 4, heights, 2));
    ASSERT_EQ(mesh->GetSubsetCount(), 4u);
    const uint32_t cellCounts[] = {4, 4, 2, 2};
    for (uint32_t i = 0; i < 4; ++i) {
        const GFXMeshSubset& subset = *mesh->GetSubset(i);
        EXPECT_EQ(subset.GetIB()->GetCount(), cellCounts[i] * 6) << i;
        for (uint32_t k = 0; k < subset.GetVB()->GetCount(); ++k) {
            EXPECT_GT(subset.GetVB()->Get<Vector3>(VB::kNormal, k).y, 0);
            const Vector3& p = subset.GetVB()->Get<Vector3>(VB::kPosition, k);
            EXPECT_FLOAT_EQ(p.y, corners[int(p.z + 2)][int((p.x + 3) / 2)]) << p.x << ", " << p.z;
        }
    }
    EXPECT_EQ(mesh->GetBoundingBox().min, Vector3(-3, 0, -2));
    EXPECT_EQ(mesh->GetBoundingBox().max, Vector3(3, 8, 2));
    EXPECT_FALSE(Generator::GenerateHeightMap(mesh, {1, 1, 1}, 3, 4, heights, 0));

    static ProgressData progress;
    static std::vector<float> steps;
    steps.clear();
    progress.SetProgressCallback([] {
        steps.push_back(progress.GetProgress());
        if (steps.size() == 20) progress.StopProgress();
    });
    EXPECT_TRUE(Generator::GenerateHeightMap(mesh, {1, 1, 1}, 3, 4, heights, 2, &progress));
    EXPECT_EQ(steps.size(), 13u);
    EXPECT_EQ(steps.back(), 1);
    EXPECT_FALSE(Generator::GenerateHeightMap(mesh, {1, 1, 1}, 3, 4, heights, 2, &progress));
    EXPECT_LT(steps.back(), 1);
}

TEST_F(GFXMeshGeneratorTest, SquaresAreSeenFromTheFront) {
    const Ref<GFXMesh> mesh = CreateMesh();
    ASSERT_TRUE(Generator::GenerateQuad(mesh));
    ASSERT_TRUE(Generator::GeneratePerspectiveCorrectionPlane(mesh));
    const float reaches[] = {0.5f, 8};
    for (uint32_t i = 0; i < 2; ++i) {
        const GFXMeshSubset& subset = *mesh->GetSubset(i);
        EXPECT_TRUE(Testing::IsNear(subset.GetBoundingBox().max, {reaches[i], reaches[i], 0}, 0.01f));
        EXPECT_TRUE(Testing::IsNear(subset.GetBoundingBox().min, {-reaches[i], -reaches[i], 0}, 0.01f));
        for (uint32_t k = 0; k < subset.GetVB()->GetCount(); ++k)
            EXPECT_TRUE(Testing::IsNear(subset.GetVB()->Get<Vector3>(VB::kNormal, k), {0, 0, 1}, 0.01f));
    }
}

TEST_F(GFXMeshGeneratorTest, FailsWithoutRoom) {
    GFXMeshSubset subset;
    EXPECT_FALSE(Generator::GenerateSphere(&subset, {}, 1, 0));
    EXPECT_FALSE(Generator::GenerateCylinder(&subset, 1, 1, {0, 0, 1}, {}, 0, 1, true, true));
}

}  // namespace
}  // namespace Corvane::EngineCore
