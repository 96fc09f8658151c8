#include "EngineCore/LowLevel/Graphics/GFXMesh.h"

#include "tests/Support/MeshTest.h"

namespace Corvane::EngineCore {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::Pair;

class GFXMeshTest : public Testing::MeshTest {
protected:
    template <typename Write>
    Ref<GFXMesh> Load(uint8_t version, Write write) {
        WriteFile(Resource::kMesh, "Old", version, write);
        return factory.Get<GFXMesh>(Resource::kMesh, "Old");
    }
    Ref<GFXMesh> Load(const std::string& content) {
        folder.Write(GetPath(Resource::kMesh, "Old"), content);
        return factory.Get<GFXMesh>(Resource::kMesh, "Old");
    }
    static void WriteTriangle(File& file) {
        file << 3u << uint8_t(32) << VB::kPNT;
        for (const Vector3& position : {Vector3(1, 0, 0), Vector3(0, 2, 0), Vector3(0, 0, 3)})
            file << position << Vector3() << 0.0f << 0.0f;
    }
};

TEST_F(GFXMeshTest, EnclosesItsVertices) {
    const Ref<GFXMesh> mesh = CreateMesh();
    mesh->ComputeBoundingVolumes();
    EXPECT_THAT(log.Take(), ElementsAre(Pair(0, "Mesh 'Mesh' has no subsets")));
    EXPECT_TRUE(mesh->GetBoundingBox().IsNull());

    mesh->CreateSubset()->SetVB(MakeVB({{1, 0, 0}, {-3, 0, 0}}));
    mesh->CreateSubset();
    mesh->CreateSubset()->SetVB(MakeVB({{0, 2, 0}}));
    mesh->ComputeBoundingVolumes();
    EXPECT_EQ(mesh->GetBoundingBox().min, Vector3(-3, 0, 0));
    EXPECT_EQ(mesh->GetBoundingBox().max, Vector3(1, 2, 0));
    EXPECT_EQ(mesh->GetBoundingSphere().center, Vector3(0, 0, 0));
    EXPECT_EQ(mesh->GetBoundingSphere().radius, 3);

    mesh->DestroySubsetAt(3);
    EXPECT_EQ(mesh->GetSubsetCount(), 3u);
    mesh->DestroySubsetAt(0);
    EXPECT_EQ(mesh->GetSubset(1)->GetVB()->GetCount(), 1u);
    EXPECT_EQ(mesh->GetSubset(2), nullptr);
}

TEST_F(GFXMeshTest, RaysHitTheFrontsOfTriangles) {
    const Ref<GFXMesh> mesh = CreateMesh();
    GFXMeshGenerator::GenerateBox(mesh->CreateSubset(), {2, 2, 2}, {0, 0, 0});
    GFXMeshGenerator::GenerateBox(mesh->CreateSubset(), {1, 1, 1}, {0.1f, 0.2f, 0});
    GFXMeshGenerator::GenerateBox(mesh->CreateSubset(), {2, 2, 2}, {0, 0, 0});
    mesh->GetSubset(2)->primitiveType = GFXDrawingState::kTriangleStrip;
    mesh->ComputeBoundingVolumes();
    Array<GFXMesh::Hit> hits;
    ASSERT_TRUE(mesh->SearchIntersectingSubsets({{0.1f, 0.3f, 5}, {0.1f, 0.3f, -5}}, hits));
    ASSERT_EQ(hits.GetCount(), 2u);
    EXPECT_EQ(hits[0].subset, 0u);
    EXPECT_FLOAT_EQ(hits[0].squaredDistance, 16);
    EXPECT_EQ(hits[1].subset, 1u);
    EXPECT_FLOAT_EQ(hits[1].squaredDistance, 4.5f * 4.5f);
    EXPECT_FALSE(mesh->SearchIntersectingSubsets({{0, 0, 0.9f}, {0, 0, 5}}, hits)) << "from inside";
    EXPECT_FALSE(mesh->SearchIntersectingSubsets({{3, 0, 5}, {3, 0, -5}}, hits));
    EXPECT_EQ(hits.GetCount(), 2u);
}

TEST_F(GFXMeshTest, BoxesMeetTriangles) {
    const Ref<GFXMesh> mesh = CreateMesh();
    GFXMeshGenerator::GenerateBox(mesh->CreateSubset(), {2, 2, 2}, {0, 0, 0});
    GFXMeshGenerator::GenerateBox(mesh->CreateSubset(), {2, 2, 2}, {5, 0, 0});
    mesh->ComputeBoundingVolumes();
    Array<Vector3> triangles;
    EXPECT_FALSE(mesh->SearchIntersectingTriangles({{-0.5f, -0.5f, -0.5f}, {0.5f, 0.5f, 0.5f}}, triangles));
    // Across the diagonal of a side.
    EXPECT_TRUE(mesh->SearchIntersectingTriangles({{-0.5f, 0.5f, -0.5f}, {0.5f, 1.5f, 0.5f}}, triangles));
    ASSERT_EQ(triangles.GetCount(), 6u);
    for (const Vector3& corner : triangles) {
        EXPECT_EQ(corner.y, 1);
        EXPECT_EQ(std::abs(corner.x), 1);
    }
}

TEST_F(GFXMeshTest, SurvivesItsFile) {
    {
        const Ref<GFXMesh> mesh = CreateMesh();
        GFXMeshSubset* ball = mesh->CreateSubset();
        GFXMeshGenerator::GenerateSphere(ball, {1, 2, 3}, 2, 8);
        ball->BuildTangentSpace();
        ASSERT_TRUE(ball->GenerateLOD(0.5f, 0.5f));
        ball->AddInfluencingJoint(77);
        mesh->CreateSubset();
        GFXMeshGenerator::GenerateCircle(mesh->CreateSubset(), 5);
        ASSERT_TRUE(mesh->Save());
        EXPECT_FALSE(mesh->HasBeenModified());
    }
    const std::string content = folder.Read("Resources/Meshes/Mesh.msh");
    const Ref<GFXMesh> mesh = factory.Get<GFXMesh>(Resource::kMesh, "Mesh");
    ASSERT_TRUE(mesh);
    ASSERT_EQ(mesh->GetSubsetCount(), 3u);
    const GFXMeshSubset& ball = *mesh->GetSubset(0);
    EXPECT_EQ(ball.GetBoundingBox().max, Vector3(3, 4, 5));
    EXPECT_EQ(ball.GetTangentVB()->GetCount(), ball.GetVB()->GetCount());
    EXPECT_EQ(ball.GetLODs()[0].threshold, 0.5f);
    EXPECT_EQ(ball.GetInfluencingJoints()[0].id, 77u);
    EXPECT_EQ(mesh->GetSubset(1)->GetVB(), nullptr);
    EXPECT_EQ(mesh->GetSubset(2)->primitiveType, GFXDrawingState::kLineStrip);
    EXPECT_EQ(mesh->GetBoundingBox().min, Vector3(-5, -5, 0));
    ASSERT_TRUE(mesh->Reload());
    ASSERT_TRUE(mesh->Save());
    EXPECT_EQ(folder.Read("Resources/Meshes/Mesh.msh"), content);
}

TEST_F(GFXMeshTest, LoadsOldFiles) {
    for (uint8_t version = 1; version <= 9; ++version) {
        SCOPED_TRACE(int(version));
        // With indices, a level of detail, joints and tangents, but only one of them.
        const Ref<GFXMesh> mesh = Load(version, [&](File& file) {
            file << 0u;
            if (version >= 3) file << Vector3() << 9.0f;
            if (version >= 9) file << Vector3(-9, -9, -9) << Vector3(9, 9, 9);
            file << 1u << 0x37u << 0u;
            WriteTriangle(file);
            file << 3u << uint8_t(4) << 0u << 2u << 1u;
            if (version >= 8) file << 1u << uint8_t(16) << VB::kG << 1.0f << 0.0f << 0.0f << 1.0f;
            if (version == 1) file << "unused";
            file << 1u << 0.5f << 3u << uint8_t(4) << 0u << 2u << 1u;
            if (version == 6) file << 1u << "Arm";
            if (version >= 7) file << 1u << GFXSkeleton::GetKey("Arm");
            if (version >= 9) file << Vector3(1, 1, 1) << Vector3(2, 2, 2);
        });
        ASSERT_TRUE(mesh);
        const GFXMeshSubset& subset = *mesh->GetSubset(0);
        EXPECT_THAT(GetIndices(subset.GetIB()), ElementsAre(0, 2, 1));
        EXPECT_EQ(subset.GetLODs().GetCount(), 1u);
        EXPECT_EQ(subset.GetTangentVB(), nullptr);
        EXPECT_TRUE(subset.IsFreeOfNullAreaPolygons());
        ASSERT_EQ(subset.GetInfluencingJoints().GetCount(), version >= 6 ? 1u : 0u);
        if (version >= 6) {
            EXPECT_EQ(subset.GetInfluencingJoints()[0].id, GFXSkeleton::GetKey("Arm"));
        }
        EXPECT_EQ(mesh->GetBoundingSphere().radius, version >= 9 ? 9 : 3);
        EXPECT_EQ(mesh->GetBoundingBox().max, version >= 9 ? Vector3(9, 9, 9) : Vector3(1, 2, 3));
        EXPECT_EQ(subset.GetBoundingBox().max, version >= 9 ? Vector3(2, 2, 2) : Vector3(1, 2, 3));
    }
}

TEST_F(GFXMeshTest, SubsetsWithIndicesBeyondTheirVerticesStayEmpty) {
    const Ref<GFXMesh> mesh = Load(2, [](File& file) {
        file << 0u << 2u;
        for (uint32_t index : {3, 2}) {
            file << 3u << 0u;
            WriteTriangle(file);
            file << 3u << uint8_t(4) << 0u << 1u << index;
            // A level of detail without triangles, and one with an index too many.
            file << 2u << 0.5f << 0u << uint8_t(4) << 0.3f << 3u << uint8_t(4) << 0u << 1u << 3u;
        }
    });
    EXPECT_THAT(log.Take(),
                Contains(Pair(3, "Mesh subset with indices beyond its vertices, discarding it.")));
    ASSERT_TRUE(mesh);
    EXPECT_EQ(mesh->GetSubset(0)->GetVB(), nullptr);
    EXPECT_EQ(mesh->GetSubset(0)->GetIB(), nullptr);
    EXPECT_EQ(mesh->GetSubset(1)->GetVB()->GetCount(), 3u);
    EXPECT_TRUE(mesh->GetSubset(1)->GetLODs().IsEmpty());
}

TEST_F(GFXMeshTest, DamagedFilesAreRefused) {
    std::string content;
    {
        const Ref<GFXMesh> mesh = CreateMesh();
        GFXMeshGenerator::GenerateBox(mesh->CreateSubset(), {1, 1, 1}, {});
        mesh->GetSubset(0)->BuildTangentSpace();
        mesh->GetSubset(0)->AddLOD(MakeIB({0, 1, 2}), 0.5f);
        mesh->GetSubset(0)->AddInfluencingJoint(7);
        mesh->Save();
        content = folder.Read("Resources/Meshes/Mesh.msh");
    }
    for (size_t size = 0; size < content.size(); size += 3)
        EXPECT_FALSE(Load(content.substr(0, size))) << size;
    // What loads of it must not be harmful.
    Testing::RandomGeometry random;
    for (int i = 0; i < 500; ++i) {
        std::string damaged = content;
        for (int k = 0; k < 3; ++k)
            damaged[4 + random.Below(uint32_t(content.size()) - 4)] = char(random.Below(256));
        const Ref<GFXMesh> mesh = Load(damaged);
        if (!mesh) continue;
        Array<GFXMesh::Hit> hits;
        mesh->SearchIntersectingSubsets({{0, 0, 5}, {0, 0, -5}}, hits);
        mesh->Optimize();
        for (const auto& subset : mesh->GetSubsets()) {
            subset->GetCullingTree();
            subset->GenerateLOD(0.1f, 0.5f);
            subset->ComputeAverageNormals();
            subset->BuildTangentSpace();
        }
    }
}

}  // namespace
}  // namespace Corvane::EngineCore
