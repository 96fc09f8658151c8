#include "EngineCore/HighLevel/Scene/SceneOcean.h"

#include <cmath>
#include <limits>

#include "tests/Support/SceneTest.h"

namespace Corvane::EngineCore {

namespace {

class SceneOceanTest : public Testing::SceneTest {
protected:
    SceneOceanTest() : m_camera(Add(Object::kTypeCamera, {0, 1, 0})) { m_scene->SetActiveCamera(m_camera); }

    Object* const m_camera;
    SceneOcean& m_ocean = *m_scene->GetOcean();
};

}  // namespace

TEST_F(SceneOceanTest, TakesPowersOfTwo) {
    constexpr float kInfinity = std::numeric_limits<float>::infinity();
    const struct {
        uint32_t gridSize;
        float unitSize, tiling;
        bool isMade;
    } rows[] = {
        {1, 1, 4, true},
        {64, 0.5f, 4, true},
        {0, 1, 4, false},
        {100, 1, 4, false},
        {64, 0, 4, false},
        {64, 1, kInfinity, false},
        {64, 1, 1e-30f, false},  // its waves would be too fast for any number
        {64, std::nanf(""), 4, false},
        {32768, 1, 4, true},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.gridSize);
        ASSERT_TRUE(m_ocean.CreateOcean(8, 1, 4));
        EXPECT_EQ(m_ocean.CreateOcean(row.gridSize, row.unitSize, row.tiling), row.isMade);
        EXPECT_EQ(m_ocean.HasOcean(), row.isMade);
    }
}

TEST_F(SceneOceanTest, WavesRunAroundTheCamera) {
    ASSERT_TRUE(m_ocean.CreateOcean(32, 2, 4));
    m_ocean.settings.wavesMeanHeight = 1;
    float lowest = 2, highest = 0;
    for (int i = 0; i < 50; ++i) {
        m_ocean.RunOneFrame(0.3f);
        for (float x = -10; x < 10; ++x) {
            const float height = m_ocean.GetHeightAt(x, 3);
            lowest = std::min(lowest, height);
            highest = std::max(highest, height);
        }
    }
    EXPECT_GT(lowest, 0);
    EXPECT_LT(lowest, 0.7f);
    EXPECT_LT(highest, 2);
    EXPECT_GT(highest, 1.3f);

    // The normal is that of the surface. Lookups go on from one square of waves to the next.
    const float slope = (m_ocean.GetHeightAt(0.5f, 0) - m_ocean.GetHeightAt(-0.5f, 0));
    const Vector3 normal = m_ocean.GetNormalAt(0, 0);
    EXPECT_NEAR(-normal.x / normal.y, slope, 0.1f);
    for (float x = -3; x < 3; x += 0.01f)
        EXPECT_NEAR(m_ocean.GetHeightAt(x, 0), m_ocean.GetHeightAt(x + 0.01f, 0), 0.02f);

    // They end at 48 meters.
    for (const Vector2& place : {Vector2(48.1f, 0), Vector2(0, -48.1f), Vector2(1e30f, std::nanf(""))}) {
        EXPECT_EQ(m_ocean.GetHeightAt(place.x, place.y), 1);
        EXPECT_EQ(m_ocean.GetNormalAt(place.x, place.y), Vector3(0, 1, 0));
    }
}

TEST_F(SceneOceanTest, ComesBackAsItWas) {
    m_ocean.settings.wavesMeanHeight = 5;
    m_ocean.settings.reflectorOffset = 0.5f;
    ASSERT_TRUE(m_ocean.CreateOcean(16, 3, 2));
    ASSERT_TRUE(m_scene->Save());
    m_ocean.CreateOcean(8, 1, 1);
    m_ocean.settings = {};
    ASSERT_TRUE(m_scene->Reload());
    EXPECT_EQ(m_ocean.GetWaves().GetSide(), 16u);
    EXPECT_EQ(m_ocean.settings.unitSize, 3);
    EXPECT_EQ(m_ocean.settings.wavesMeanHeight, 5);
    EXPECT_EQ(m_ocean.settings.reflectorOffset, 0.5f);
    m_scene->Clear();
    EXPECT_FALSE(m_ocean.HasOcean());
}

}  // namespace Corvane::EngineCore
