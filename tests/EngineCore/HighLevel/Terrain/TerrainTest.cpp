#include "EngineCore/HighLevel/Terrain/Terrain.h"

#include "tests/Support/Landscape.h"
#include "tests/Support/SceneTest.h"

namespace Corvane::EngineCore {

namespace {

constexpr Testing::LandscapeSize kLand = {4, 4, 8, 32};

class TerrainTest : public Testing::SceneTest {
protected:
    TerrainTest() { EXPECT_TRUE(m_scene->CreateTerrain()); }
    Terrain& GetTerrain() const { return *m_scene->GetTerrain(); }
};

}  // namespace

TEST_F(TerrainTest, TellsTheHeightAnywhere) {
    const auto getHeight = [](float x, float z) { return x * 0.5f - z * 0.25f + 3; };
    // Chunks are not a whole number of metres wide.
    Testing::AddLandscape(*m_scene, {5, 3, 8, 12.5f}, getHeight);
    float height = -1;
    Vector3 normal;
    for (float x = -31.25f; x <= 31.25f; x += 0.7f) {
        for (float z = -18.75f; z <= 18.75f; z += 0.9f) {
            ASSERT_TRUE(GetTerrain().GetHeightAndNormal(x, z, height, normal));
            ASSERT_NEAR(height, getHeight(x, z), 1e-3f) << x << " " << z;
            ASSERT_TRUE(normal.IsEqualTo(Vector3(-0.5f, 1, 0.25f).Normalize(), 0.02f));
        }
    }
    height = -1;
    for (const auto& [x, z] : {std::pair(-31.3f, 5.f), {31.3f, 5}, {5, -19}, {5, 19}, {std::nanf(""), 5}}) {
        EXPECT_FALSE(GetTerrain().GetHeight(x, z, height));
        EXPECT_EQ(height, -1);
    }
    EXPECT_FALSE(GetTerrain().GetNormal(-40, -1, normal));
    GetTerrain().Clear();
    EXPECT_FALSE(GetTerrain().GetHeight(0, 0, height));
}

TEST_F(TerrainTest, KnowsTheNeighboursOfChunks) {
    Testing::AddLandscape(*m_scene, {3, 2, 8, 32}, [](float, float) { return 0; });
    constexpr uint32_t kNobody = 99;
    const struct {
        uint32_t chunk;
        int alongX, alongZ;
        uint32_t neighbour;
    } rows[] = {{2, 1, 0, kNobody},  {3, -1, 0, kNobody}, {2, 0, 1, 5},        {5, 0, -1, 2},
                {0, 1, 1, 4},        {1, -1, 1, 3},       {4, 1, -1, 2},       {4, -1, -1, 0},
                {0, 0, -1, kNobody}, {5, 0, 1, kNobody},  {0, -1, 1, kNobody}, {6, 0, 0, kNobody}};
    for (const auto& row : rows) {
        uint32_t neighbour = kNobody;
        EXPECT_EQ(GetTerrain().GetAdjacentChunk(row.chunk, row.alongX, row.alongZ, neighbour),
                  row.neighbour != kNobody);
        EXPECT_EQ(neighbour, row.neighbour) << row.chunk << " " << row.alongX << " " << row.alongZ;
    }

    uint32_t chunk = kNobody;
    EXPECT_FALSE(GetTerrain().GetContainingChunk(chunk, {-8, 500, 8}, false));
    EXPECT_TRUE(GetTerrain().GetContainingChunk(chunk, {-8, 500, 8}, true));
    EXPECT_EQ(chunk, 4u);
    EXPECT_TRUE(GetTerrain().GetContainingChunk(chunk, {48, 0, 32}, true));
    EXPECT_EQ(chunk, 5u);
    EXPECT_TRUE(GetTerrain().GetNearestChunk(chunk, {1000, 0, 0}));
    EXPECT_EQ(chunk, 2u);
}

TEST_F(TerrainTest, ChunksThatAreNearlyInLineAreInLine) {
    for (const float shift : {0.f, 0.4f, 32.f}) {
        SCOPED_TRACE(shift);
        GetTerrain().Clear();
        for (int i = 0; i < 2; ++i) {
            Box& box = GetTerrain().GetChunks()[GetTerrain().AddChunk()].boundingBox;
            box.min.x += shift * float(i), box.max.x += shift * float(i);
        }
        GetTerrain().ComputeBoundingBox();
        EXPECT_EQ(GetTerrain().GetColumnCount(), shift > 1 ? 2u : 1u);
        EXPECT_EQ(GetTerrain().GetRowCount(), 1u);
    }
}

TEST_F(TerrainTest, NeighboursMeetWithoutSeams) {
    Terrain& terrain = Testing::AddLandscape(*m_scene, {3, 3, 8, 32}, [](float, float) { return 0; });
    for (uint32_t i = 0; i < 9; ++i) terrain.GetChunks()[i].geometryMap.Clear(float(i), {0, 1, 0});
    const uint32_t revision = terrain.GetGroundRevision();
    terrain.UnifyChunksBorders();
    EXPECT_NE(terrain.GetGroundRevision(), revision);
    const auto getHeight = [&](uint32_t chunk, uint32_t i, uint32_t j) {
        return terrain.GetChunks()[chunk].geometryMap.GetHeight(i, j);
    };
    EXPECT_EQ(getHeight(0, 3, 8), 0.5f);
    EXPECT_EQ(getHeight(1, 3, 0), 0.5f);
    EXPECT_EQ(getHeight(0, 8, 8), 2);
    EXPECT_EQ(getHeight(1, 8, 0), 2);
    EXPECT_EQ(getHeight(3, 0, 8), 2);
    EXPECT_EQ(getHeight(4, 0, 0), 2);
    EXPECT_EQ(getHeight(4, 4, 4), 4);
    EXPECT_EQ(getHeight(0, 0, 3), 0);
}

TEST_F(TerrainTest, ChangedHeightsChangeTheBounds) {
    Terrain& terrain = Testing::AddLandscape(*m_scene, kLand, [](float, float) { return 1; });
    terrain.GetChunks()[5].geometryMap.SetHeight(2, 2, 50);
    terrain.UpdateChunkBoundingBoxAt(5);
    terrain.SetChunkModifiedAt(5, TerrainChunk::kGeometryModified);
    EXPECT_EQ(terrain.GetBoundingBox().max.y, 50);
    EXPECT_EQ(terrain.GetChunkTree().GetNodes()[terrain.GetChunkTree().GetRoots()[0]].boundingBox.max.y, 50);
    terrain.GetChunks()[5].geometryMap.SetHeight(2, 2, 0);
    terrain.UpdateChunkBoundingBoxAt(5);
    EXPECT_EQ(terrain.GetBoundingBox().max.y, 1);
    EXPECT_EQ(terrain.GetBoundingBox().min.y, 0);
    // There are no such chunks.
    terrain.UpdateChunkBoundingBoxAt(16);
    terrain.SetChunkModifiedAt(16, TerrainChunk::kAllModified);
}

TEST_F(TerrainTest, FindsTheClosestRoad) {
    Terrain& terrain = GetTerrain();
    uint32_t layer, curve;
    Vector3 place;
    EXPECT_FALSE(terrain.FindClosestRoad({}, layer, curve, place, 0.1f, false));
    for (const float z : {100.f, 10.f, 50.f}) {
        terrain.GetRoadLayers().AddEmpty();
        // Roads that lead nowhere are no roads.
        for (int i = 0; i < 2; ++i) terrain.GetRoadLayers().GetLast().AddCurve().AddPoint({0, 0, 0});
        terrain.GetRoadLayers().GetLast().curves[1].AddPoint({0, 0, 0});
        Curve3& road = terrain.GetRoadLayers().GetLast().AddCurve();
        for (int i = 0; i < 6; ++i) road.AddPoint({float(i) * 40, 0, z});
    }
    terrain.GetRoadLayers()[1].flags = TerrainRoadLayer::kIsNeverClosest;
    for (const float precision : {0.1f, 0.f, -1.f}) {
        ASSERT_TRUE(terrain.FindClosestRoad({77, 1000, 20}, layer, curve, place, precision, true));
        EXPECT_EQ(layer, 2u);
        EXPECT_EQ(curve, 2u);
        EXPECT_TRUE(place.IsEqualTo({77, 0, 50}, 0.2f)) << place.x;
    }
}

TEST_F(TerrainTest, ShowsABrushOnTheGround) {
    Testing::AddLandscape(*m_scene, kLand, [](float x, float) { return x; });
    Array<Vector3> points;
    EXPECT_FALSE(GetTerrain().SearchActiveNodeProjectedCirclePoints({0, 9, 0}, 70, 2, points));
    ASSERT_TRUE(GetTerrain().SearchActiveNodeProjectedCirclePoints({-4, 9, 0}, 60, 4, points));
    ASSERT_EQ(points.GetCount(), 4u);
    EXPECT_TRUE(points[0].IsEqualTo({56, 56, 0}, 0.01f));
    EXPECT_TRUE(points[1].IsEqualTo({-4, -4, 60}, 0.01f));
    float squaredDistance;
    EXPECT_TRUE(
        GetTerrain().SearchNearestActiveNodeIntersection({{10, 40, 10}, {10, 0, 10}}, &squaredDistance));
    EXPECT_NEAR(squaredDistance, 900, 0.1f);
    EXPECT_FALSE(GetTerrain().SearchNearestActiveNodeIntersection({{10, 40, 10}, {10, 20, 10}}, nullptr));

    Array<Terrain::SplatVertex> vertices;
    Terrain::ComputeSplatVertices({10, 20}, {2, 4}, vertices);
    ASSERT_EQ(vertices.GetCount(), 4u);
    EXPECT_EQ(vertices[0].position, Vector3(18, 0, 9));
    EXPECT_EQ(vertices[1].position, Vector3(22, 0, 9));
    EXPECT_EQ(vertices[2].position, Vector3(22, 0, 11));
    EXPECT_EQ(vertices[3].position, Vector3(18, 0, 11));
    EXPECT_EQ(vertices[3].uv, Vector2(1, -1));
}

}  // namespace Corvane::EngineCore
