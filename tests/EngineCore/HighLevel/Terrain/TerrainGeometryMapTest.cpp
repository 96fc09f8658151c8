#include "EngineCore/HighLevel/Terrain/TerrainGeometryMap.h"

#include <gtest/gtest.h>

#include "EngineCore/LowLevel/Core/File.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/TemporaryFolder.h"

namespace Corvane::EngineCore {

namespace {

class TerrainGeometryMapTest : public testing::Test {
protected:
    /// What the record of a map holds.
    std::string Save(TerrainGeometryMap& map) const {
        File file;
        EXPECT_TRUE(file.OpenForSave(m_path));
        map.Save(file);
        EXPECT_TRUE(file.Close());
        return m_folder.Read("map");
    }
    bool Load(TerrainGeometryMap& map, const std::string& record) const {
        m_folder.Write("map", record);
        File file;
        EXPECT_TRUE(file.OpenForLoad(m_path));
        return map.Load(file, 8);
    }

    const Testing::TemporaryFolder m_folder;
    const String m_path = (m_folder / "map").c_str();
    Testing::LogCapture m_log;
};

/// A slope that rises by a share of its run along X, and by another one along Z.
void Tilt(TerrainGeometryMap& map, float alongX, float alongZ, float cellWidth) {
    for (uint32_t i = 0; i < map.GetSize(); ++i) {
        for (uint32_t j = 0; j < map.GetSize(); ++j)
            map.SetHeight(i, j, (float(j) * alongX + float(i) * alongZ) * cellWidth);
    }
}

}  // namespace

TEST_F(TerrainGeometryMapTest, InterpolatesAlongBothAxes) {
    TerrainGeometryMap map;
    EXPECT_EQ(map.GetInterpolatedHeight(0.5f, 0.5f), 0);
    EXPECT_EQ(map.GetInterpolatedNormal(0.5f, 0.5f), Vector3(0, 1, 0));
    ASSERT_TRUE(map.SetSize(5));
    Tilt(map, 10, 1, 1);
    const struct {
        float u, v, height;
    } rows[] = {{0, 0, 0},  {1, 0, 4},    {0, 1, 40},
                {1, 1, 44}, {0.5f, 0, 2}, {0.125f, 0.5f, 20.5f},
                {2, 0, 4},  {-1, 0, 0},   {std::nanf(""), 1, 40}};
    for (const auto& row : rows) EXPECT_FLOAT_EQ(map.GetInterpolatedHeight(row.u, row.v), row.height);
}

TEST_F(TerrainGeometryMapTest, NormalsStandOnTheTrueSlope) {
    for (const float cellWidth : {0.25f, 1.f, 3.5f}) {
        TerrainGeometryMap map;
        ASSERT_TRUE(map.SetSize(6));
        Tilt(map, 0.5f, -0.25f, cellWidth);
        map.ComputeNormals(cellWidth, false);
        const Vector3 expected = Vector3(-0.5f, 1, 0.25f).Normalize();
        for (uint32_t i = 0; i < 6; ++i) {
            for (uint32_t j = 0; j < 6; ++j)
                EXPECT_TRUE(map.GetNormal(i, j).IsEqualTo(expected, 0.02f)) << i << " " << j;
        }
    }
}

TEST_F(TerrainGeometryMapTest, SingleSamplesKeepTheirNormal) {
    TerrainGeometryMap map;
    ASSERT_TRUE(map.SetSize(1));
    map.ComputeNormals(1, false);
    EXPECT_EQ(map.GetNormal(0, 0), Vector3(0, 1, 0));
}

TEST_F(TerrainGeometryMapTest, StoresHeightsAsSmallAsTheyFit) {
    const struct {
        float lowest, highest;
        uint32_t bytesPerHeight;
        bool isBorderOnly;
    } rows[] = {{10, 10.01f, 1, false}, {-5, -4, 1, false}, {-100, 200, 2, false},
                {0, 700, 4, false},     {-5, -4, 1, true},  {-100, 200, 2, true}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.highest);
        TerrainGeometryMap map;
        ASSERT_TRUE(map.SetSize(9));
        for (uint32_t i = 0; i < 81; ++i)
            map.SetHeight(i / 9, i % 9, row.lowest + (row.highest - row.lowest) * float(i) / 80);
        map.ComputeNormals(1, false);
        map.SetStoresBorderNormalsOnly(row.isBorderOnly);
        const std::string record = Save(map);
        const size_t baseSize = row.bytesPerHeight < 4 ? sizeof(float) : 0;
        EXPECT_EQ(record.size(), 7 + baseSize + 81 * row.bytesPerHeight + (row.isBorderOnly ? 32 : 81) * 2);

        TerrainGeometryMap copy;
        ASSERT_TRUE(Load(copy, record));
        ASSERT_EQ(copy.GetSize(), 9u);
        for (uint32_t i = 0; i < 81; ++i) {
            EXPECT_NEAR(copy.GetHeight(i / 9, i % 9), map.GetHeight(i / 9, i % 9), 1e-3f);
            EXPECT_TRUE(copy.GetNormal(i / 9, i % 9).IsEqualTo(map.GetNormal(i / 9, i % 9), 0.15f));
        }
    }
}

TEST_F(TerrainGeometryMapTest, ReadsOldNormalsInThreeBytes) {
    // One sample, 7 above the lowest height.
    const std::string record = std::string("\0\1\1\1\0\0\0\0\0\1\0\7\1\2\3", 15);
    TerrainGeometryMap map;
    ASSERT_TRUE(Load(map, record));
    EXPECT_FLOAT_EQ(map.GetHeight(0, 0), 0.07f);
    EXPECT_TRUE(map.GetNormal(0, 0).IsEqualTo({1 / 127.f, 2 / 127.f, 3 / 127.f}, 1e-6f));
}

TEST_F(TerrainGeometryMapTest, RefusesDamagedRecords) {
    TerrainGeometryMap map;
    ASSERT_TRUE(map.SetSize(4));
    map.SetHeight(1, 1, 1000);
    const std::string record = Save(map);
    // Less is read as an empty map, and the file tells that it is cut off.
    for (size_t size = 2; size < record.size(); ++size)
        EXPECT_FALSE(Load(map, record.substr(0, size))) << size;
    std::string wrongCount = record, noNumber = record;
    wrongCount[5] = 15;
    noNumber[10] = '\x7F', noNumber[9] = '\xC0';
    EXPECT_FALSE(Load(map, wrongCount));
    EXPECT_FALSE(Load(map, noNumber));
    EXPECT_TRUE(Load(map, record));
}

TEST_F(TerrainGeometryMapTest, RelaxedCoordinatesGiveSlopesMoreRoom) {
    TerrainGeometryMap map;
    ASSERT_TRUE(map.SetSize(5));
    map.ComputeRelaxedUVs(3);
    EXPECT_TRUE(map.HasRelaxedUVs());
    EXPECT_NEAR(map.GetInterpolatedRelaxedUV(0.3f, 0.8f).x, 0.3f, 1e-3f);
    EXPECT_NEAR(map.GetInterpolatedRelaxedUV(0.3f, 0.8f).y, 0.8f, 1e-3f);
    // A step between the second and the third row.
    for (uint32_t j = 0; j < 5; ++j) {
        for (uint32_t i = 2; i < 5; ++i) map.SetHeight(i, j, 10);
    }
    map.ComputeRelaxedUVs(0);
    EXPECT_LT(map.GetInterpolatedRelaxedUV(0.25f, 0).x, 0.1f);
    EXPECT_GT(map.GetInterpolatedRelaxedUV(0.5f, 0).x, 0.8f);
}

}  // namespace Corvane::EngineCore
