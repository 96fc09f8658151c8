#include "EngineCore/LowLevel/Graphics/GFXMeshSubset.h"

#include "EngineCore/LowLevel/Core/Vector2.h"
#include "EngineCore/LowLevel/Core/Vector4.h"
#include "tests/Support/MeshTest.h"

namespace Corvane::EngineCore {
namespace {

using testing::Each;
using testing::ElementsAre;
using Testing::IsNear;

class GFXMeshSubsetTest : public Testing::MeshTest {
protected:
    void Fill(const std::vector<Vector3>& positions, std::initializer_list<uint32_t> indices = {}) {
        subset.SetVB(MakeVB(positions));
        subset.SetIB(indices.size() > 0 ? MakeIB(indices) : nullptr);
    }
    const Vector3& GetNormal(uint32_t vertex) { return subset.GetVB()->Get<Vector3>(VB::kNormal, vertex); }
    void SetNormals(const std::vector<Vector3>& normals) {
        subset.GetVB()->Lock(VB::kWrite);
        for (uint32_t i = 0; i < normals.size(); ++i)
            subset.GetVB()->GetLocked<Vector3>(VB::kNormal, i) = normals[i];
        subset.GetVB()->Unlock();
    }
    /// The corners of triangles by their positions: what is seen, however the vertices are numbered.
    std::vector<Vector3> GetSeenCorners(const IB* ib) {
        std::vector<Vector3> corners;
        for (uint32_t index : GetIndices(ib))
            corners.push_back(subset.GetVB()->Get<Vector3>(VB::kPosition, index));
        return corners;
    }
    /// A square of cells in the x-y plane with shared vertices.
    void FillGrid(uint32_t cells) {
        GFXMeshGenerator::GeneratePlane(&subset, {}, {1, 0, 0}, {0, 1, 0}, float(cells), float(cells), 1);
        subset.GetVB()->Lock(VB::kWrite);
        for (uint32_t i = 0; i < subset.GetVB()->GetCount(); ++i)
            subset.GetVB()->GetLocked<Vector2>(VB::kTexCoord0, i) = {};
        subset.GetVB()->Unlock();
        subset.OptimizeIB();
    }

    GFXMeshSubset subset;
};

constexpr Vector3 kO = {0, 0, 0}, kX = {1, 0, 0}, kY = {0, 1, 0}, kZ = {0, 0, 1}, kXY = {1, 1, 0};

TEST_F(GFXMeshSubsetTest, OptimizingWeldsAndDropsVertices) {
    struct Row {
        const char* what;
        std::vector<Vector3> positions;
        std::initializer_list<uint32_t> indices;
        std::vector<uint32_t> expected;
        uint32_t vertexCount;
    };
    const Row rows[] = {
        {"two triangles with a common edge",
         {kO, kX, kXY, kXY, kY, kO},
         {0, 1, 2, 3, 4, 5},
         {0, 1, 2, 2, 3, 0},
         4},
        {"as many indices as vertices, in another order", {kO, kX, kY}, {0, 2, 1}, {0, 2, 1}, 3},
        {"unused vertices between the others", {kZ, kO, kZ, kX, kY, kZ}, {4, 3, 1}, {2, 1, 0}, 3},
        {"nearly the same place on two sides of a cell",
         {{0.00078f, 0, 0}, kX, kY, {0.00084f, 0, 0}, kX, kZ},
         {0, 1, 2, 3, 4, 5},
         {0, 1, 2, 0, 1, 3},
         4},
        {"not a number", {{NAN, 0, 0}, {NAN, 0, 0}, kO}, {0, 1, 2}, {0, 1, 2}, 3},
    };
    for (const Row& row : rows) {
        SCOPED_TRACE(row.what);
        Fill(row.positions, row.indices);
        subset.OptimizeIB();
        EXPECT_EQ(GetIndices(subset.GetIB()), row.expected);
        EXPECT_EQ(subset.GetVB()->GetCount(), row.vertexCount);
        EXPECT_EQ(subset.GetIB()->GetIndexSize(), 2u);
    }
}

TEST_F(GFXMeshSubsetTest, LevelsOfDetailFollowTheirVertices) {
    Fill({kZ, kO, kX, kXY, kXY, kY, kO}, {1, 2, 3, 4, 5, 6});
    subset.AddLOD(MakeIB({6, 2, 5}), 0.5f);
    const std::vector<Vector3> seen = GetSeenCorners(subset.GetLODs()[0].ib);
    subset.OptimizeIB();
    EXPECT_EQ(subset.GetVB()->GetCount(), 4u);
    EXPECT_EQ(GetSeenCorners(subset.GetLODs()[0].ib), seen);
}

TEST_F(GFXMeshSubsetTest, CanLiveWithoutIndices) {
    Fill({kO, kX, kXY, kY}, {0, 1, 2, 0, 2, 3});
    subset.AddLOD(MakeIB({0, 1, 2}), 0.5f);
    const std::vector<Vector3> seen = GetSeenCorners(subset.GetIB());
    subset.RemoveIB();
    EXPECT_EQ(subset.GetIB(), nullptr);
    EXPECT_TRUE(subset.GetLODs().IsEmpty());
    ASSERT_TRUE(subset.BuildIB());
    EXPECT_THAT(GetIndices(subset.GetIB()), ElementsAre(0, 1, 2, 3, 4, 5));
    EXPECT_EQ(GetSeenCorners(subset.GetIB()), seen);
    ASSERT_TRUE(subset.BuildIB()) << "it has one already";
    subset.SetVB(nullptr);
    subset.SetIB(nullptr);
    EXPECT_FALSE(subset.BuildIB());

    // It must, with more vertices than the indices that devices take can tell apart.
    ASSERT_TRUE(GFXMeshGenerator::GeneratePlane(&subset, {}, {1, 0, 0}, {0, 1, 0}, 120, 120, 1));
    EXPECT_EQ(subset.GetIB(), nullptr);
    EXPECT_GT(subset.GetVB()->GetCount(), 0x10000u);
    EXPECT_FALSE(subset.GenerateLOD(0.5f, 0.9f));
}

TEST_F(GFXMeshSubsetTest, ChoosesLevelsByTheirThresholds) {
    Fill({kO, kX, kY}, {0, 1, 2});
    subset.AddLOD(nullptr, 0.7f);
    subset.AddLOD(MakeIB({0, 1, 2}), 0.5f);
    subset.AddLOD(MakeIB({0, 1, 2}), 0.25f);
    const struct {
        float lod;
        GFXIndexBuffer* ib;
    } rows[] = {{0.6f, subset.GetIB()},
                {0.5f, subset.GetIB()},
                {0.4f, subset.GetLODs()[0].ib},
                {0.25f, subset.GetLODs()[0].ib},
                {0.1f, subset.GetLODs()[1].ib}};
    for (const auto& row : rows) EXPECT_EQ(subset.ChooseIB(row.lod), row.ib) << row.lod;
}

TEST_F(GFXMeshSubsetTest, LowerLevelsKeepTheShape) {
    // A flat square can go down to little more than its border, which has 40 edges.
    FillGrid(10);
    const auto getArea = [&](const IB* ib) {
        float area = 0;
        const std::vector<Vector3> corners = GetSeenCorners(ib);
        for (size_t i = 0; i < corners.size(); i += 3)
            area += (corners[i + 1] - corners[i]).Cross(corners[i + 2] - corners[i]).z / 2;
        return area;
    };
    EXPECT_FLOAT_EQ(getArea(subset.GetIB()), 100);
    EXPECT_GT(subset.GenerateLOD(0.5f, 0.5f), 20u);
    EXPECT_EQ(subset.GenerateLOD(0.2f, 0), 0u) << "no more can go";
    ASSERT_EQ(subset.GetLODs().GetCount(), 2u);
    EXPECT_NEAR(subset.GetLODs()[0].ib->GetCount() / 3, 200, 2);
    EXPECT_LE(subset.GetLODs()[1].ib->GetCount() / 3, 44u);
    for (const auto& lod : subset.GetLODs()) EXPECT_FLOAT_EQ(getArea(lod.ib), 100);

    Fill({kO, kX, kY}, {0, 1, 2});
    EXPECT_EQ(subset.GenerateLOD(0.5f, 0.5f), 0u) << "one triangle is all border";

    // A ball stays round: no triangle turns over, or cuts deep into it.
    subset.RemoveAllLOD();
    GFXMeshGenerator::GenerateSphere(&subset, {}, 1, 32);
    ASSERT_TRUE(subset.GenerateLOD(0.5f, 0.25f));
    const std::vector<Vector3> corners = GetSeenCorners(subset.GetLODs()[0].ib);
    EXPECT_LT(corners.size(), subset.GetIB()->GetCount() * 0.3f);
    for (size_t i = 0; i < corners.size(); i += 3) {
        const Vector3 middle = (corners[i] + corners[i + 1] + corners[i + 2]) / 3;
        const Vector3 normal = (corners[i + 1] - corners[i]).Cross(corners[i + 2] - corners[i]);
        EXPECT_GT(normal.Dot(middle), -1e-6f);
        EXPECT_GT(middle.Length(), 0.9f);
    }
}

TEST_F(GFXMeshSubsetTest, ComputesNormals) {
    EXPECT_TRUE(subset.ComputeNormals() && subset.ComputeAverageNormals() && subset.AverageNormals() &&
                subset.BuildTangentSpace())
        << "there are no vertices without them";

    // A cube with shared corners needs three vertices at each corner to have flat sides.
    GFXMeshGenerator::GenerateBox(&subset, {2, 2, 2}, {});
    const std::vector<Vector3> seen = GetSeenCorners(subset.GetIB());
    std::vector<Vector3> positions;
    Array<uint32_t> indices;
    for (const Vector3& corner : seen) {
        const auto found = std::find(positions.begin(), positions.end(), corner);
        indices.Add(uint32_t(found - positions.begin()));
        if (found == positions.end()) positions.push_back(corner);
    }
    ASSERT_EQ(positions.size(), 8u);
    subset.SetVB(MakeVB(positions));
    subset.SetIB(GFXIndexBuffer::Create(indices));
    ASSERT_TRUE(subset.ComputeNormals());
    EXPECT_EQ(subset.GetVB()->GetCount(), 24u);
    EXPECT_EQ(GetSeenCorners(subset.GetIB()), seen);

    // Round edges come from all triangles that meet there.
    Fill({kO, kX, kY, kO, kZ, kX});
    const Vector3 between = Vector3(0, 1, 1).Normalize();
    Array<Vector3> normals;
    ASSERT_TRUE(subset.ComputeAverageNormals(normals));
    ASSERT_EQ(normals.GetCount(), 6u);
    EXPECT_TRUE(IsNear(normals[5], between));
    EXPECT_EQ(GetNormal(5), kO) << "the vertices stay";
    ASSERT_TRUE(subset.ComputeAverageNormals());
    for (uint32_t i : {0, 1, 3, 5}) EXPECT_TRUE(IsNear(GetNormal(i), between)) << i;
    EXPECT_TRUE(IsNear(GetNormal(2), kZ));
    EXPECT_TRUE(IsNear(GetNormal(4), kY));
    subset.primitiveType = GFXDrawingState::kTriangleStrip;
    EXPECT_FALSE(subset.ComputeNormals());
    EXPECT_FALSE(subset.ComputeAverageNormals());
}

TEST_F(GFXMeshSubsetTest, SmoothsUpToAnAngle) {
    const Vector3 slope = Vector3(1, 0, 1).Normalize();
    const Vector3 up = Vector3(slope + kZ).Normalize(), right = Vector3(slope + kX).Normalize();
    const struct {
        float angle;
        Vector3 expected[4];
    } rows[] = {
        {0, {kZ, slope, kX, kX}},
        {1, {up, slope, right, kX}},
        {2, {slope, slope, slope, kX}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.angle);
        Fill({kO, kO, kO, kX});
        SetNormals({kZ, slope, kX, kX});
        ASSERT_TRUE(subset.SmoothNormals(row.angle));
        for (uint32_t i = 0; i < 4; ++i) EXPECT_TRUE(IsNear(GetNormal(i), row.expected[i])) << i;
    }
    SetNormals({kZ, -kZ, kX, kX});
    ASSERT_TRUE(subset.AverageNormals());
    for (uint32_t i = 0; i < 3; ++i) EXPECT_TRUE(IsNear(GetNormal(i), kX)) << i;
}

TEST_F(GFXMeshSubsetTest, TangentsFollowTheTexture) {
    // Two halves of a face share their texture, as in a mirror, once large and once as a speck of an atlas.
    for (float size : {1.0f, 0.001f}) {
        SCOPED_TRACE(size);
        Fill({kO, kX, kXY, kO, kY, -kX});
        SetNormals({kZ, kZ, kZ, kZ, kZ, kZ});
        subset.GetVB()->Lock(VB::kWrite);
        const Vector2 texCoords[] = {{0, 0}, {size, 0}, {size, size}, {0, 0}, {0, size}, {size, 0}};
        for (uint32_t i = 0; i < 6; ++i) subset.GetVB()->GetLocked<Vector2>(VB::kTexCoord0, i) = texCoords[i];
        subset.GetVB()->Unlock();
        ASSERT_TRUE(subset.BuildTangentSpace());
        for (uint32_t i = 0; i < 6; ++i) {
            const Vector4& tangent = subset.GetTangentVB()->Get<Vector4>(VB::kTangent, i);
            const float side = i < 3 ? 1 : -1;
            EXPECT_TRUE(IsNear(Vector3(tangent.x, tangent.y, tangent.z), kX * side)) << i;
            EXPECT_EQ(tangent.w, side) << i;
        }
        EXPECT_TRUE(IsNear(
            GFXMeshSubset::CalculateTangentSpaceVector({kO, kY, -kX}, {{0, 0}, {0, size}, {size, 0}}), -kX));
    }
    subset.GetVB()->Resize(9);
    EXPECT_EQ(subset.GetTangentVB(), nullptr) << "there are too few";
    ASSERT_TRUE(subset.BuildTangentSpace());
    EXPECT_EQ(subset.GetTangentVB()->GetCount(), 9u);
    subset.SetVB(MakeVB({kO, kX, kY}, VB::kPC));
    EXPECT_EQ(subset.GetTangentVB(), nullptr) << "they were for other vertices";
    EXPECT_FALSE(subset.BuildTangentSpace());
}

TEST_F(GFXMeshSubsetTest, TexturesLieOnTheSidesOfABox) {
    GFXMeshGenerator::GenerateBox(&subset, {2, 4, 6}, {1, 2, 3});
    ASSERT_TRUE(subset.BuildTangentSpace());
    ASSERT_TRUE(subset.ComputeTexCoordsCubic(2));
    EXPECT_EQ(subset.GetTangentVB(), nullptr) << "they were for other coordinates";
    ASSERT_EQ(subset.GetVB()->GetCount(), 24u);
    for (uint32_t i = 0; i < 24; ++i) {
        const Vector3 p = subset.GetVB()->Get<Vector3>(VB::kPosition, i) * 2;
        const Vector3& normal = GetNormal(i);
        const Vector2 expected = normal.x != 0   ? Vector2(p.y, p.z)
                                 : normal.y != 0 ? Vector2(p.x, p.z)
                                                 : Vector2(p.x, p.y);
        EXPECT_EQ(subset.GetVB()->Get<Vector2>(VB::kTexCoord0, i), expected) << i;
    }
    subset.SetVB(MakeVB({kO, kX, kY}, VB::kPC));
    EXPECT_FALSE(subset.ComputeTexCoordsCubic(1));
}

TEST_F(GFXMeshSubsetTest, ForgetsJointsThatPullAtNothing) {
    subset.SetVB(MakeVB({kO, kX}, VB::kPNTW));
    const uint8_t weights[2][4] = {{200, 55, 0, 0}, {255, 0, 0, 0}},
                  joints[2][4] = {{2, 0, 1, 1}, {2, 1, 0, 0}};
    subset.GetVB()->Lock(VB::kWrite);
    for (uint32_t i = 0; i < 2; ++i) {
        std::copy_n(weights[i], 4, &subset.GetVB()->GetLocked<uint8_t>(VB::kWeights, i));
        std::copy_n(joints[i], 4, &subset.GetVB()->GetLocked<uint8_t>(VB::kJoints, i));
    }
    subset.GetVB()->Unlock();
    for (uint32_t id : {'A', 'B', 'C'}) subset.AddInfluencingJoint(id);
    subset.RemoveUnusedInfluencingJoints();
    ASSERT_EQ(subset.GetInfluencingJoints().GetCount(), 2u);
    EXPECT_EQ(subset.GetInfluencingJoints()[1].id, uint32_t('C'));
    EXPECT_EQ(subset.GetVB()->Get<uint8_t>(VB::kJoints, 0), 1);
    EXPECT_EQ((&subset.GetVB()->Get<uint8_t>(VB::kJoints, 0))[1], 0);
    EXPECT_EQ(subset.GetVB()->Get<uint8_t>(VB::kJoints, 1), 1);
}

TEST_F(GFXMeshSubsetTest, FindsTrianglesWithoutArea) {
    Fill({kO, kX, kY, kO, kO, kX});
    EXPECT_TRUE(subset.CheckNullAreaPolygons());
    EXPECT_FALSE(subset.IsFreeOfNullAreaPolygons());
    subset.SetIB(MakeIB({0, 1, 2}));
    EXPECT_FALSE(subset.CheckNullAreaPolygons());
    EXPECT_TRUE(subset.IsFreeOfNullAreaPolygons());
}

/// Scripts can write any index, and leave it there.
TEST_F(GFXMeshSubsetTest, IndicesWithoutVerticesAreLeftAlone) {
    Fill({kO, kX, kY}, {0, 1, 3});
    Array<uint32_t> corners;
    EXPECT_FALSE(subset.GetTriangles(corners));
    EXPECT_FALSE(subset.ComputeNormals());
    EXPECT_FALSE(subset.ComputeAverageNormals());
    EXPECT_FALSE(subset.BuildTangentSpace());
    EXPECT_FALSE(subset.GenerateLOD(0.5f, 0.5f));
    EXPECT_EQ(subset.GetCullingTree(), nullptr);
    subset.RemoveIB();
    subset.OptimizeIB();
    subset.CheckNullAreaPolygons();
    EXPECT_THAT(GetIndices(subset.GetIB()), ElementsAre(0, 1, 3));
}

}  // namespace
}  // namespace Corvane::EngineCore
