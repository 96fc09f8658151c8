#include "EngineCore/LowLevel/Graphics/GFXPolygonTrailInstance.h"

#include <gtest/gtest.h>

#include "tests/Support/Geometry.h"

namespace Corvane::EngineCore {

namespace {

using Testing::IsNear;

class GFXPolygonTrailInstanceTest : public testing::Test {
protected:
    GFXPolygonTrailInstanceTest() {
        m_looks = GFXPolygonTrail::Create();
        m_looks->SetOption(GFXPolygonTrail::kAutoStart, true);
        m_looks->segmentGenerationStep = 0.2f;
        m_looks->segmentLifeTime = 1;
        m_trail.SetTransform(&m_transform);
        m_trail.SetPolygonTrail(m_looks);
        Move(0);
    }
    /// The object goes on by one meter in each frame of a quarter of a second.
    void Move(int frames) {
        do {
            m_transform.Translate({1, 0, 0}, Space::kGlobal);
            m_trail.RunOneFrame(0.25f, GFXObstacles());
        } while (--frames > 0);
    }
    std::vector<float> GetPlaces() const {
        std::vector<float> places;
        for (uint32_t i = 0; i < m_trail.GetSegmentCount(); ++i)
            places.push_back(m_trail.GetSegment(i).edges[0].x);
        return places;
    }

    using Places = std::vector<float>;
    Ref<GFXPolygonTrail> m_looks;
    Transform m_transform;
    GFXPolygonTrailInstance m_trail;
};

TEST_F(GFXPolygonTrailInstanceTest, FollowsTheObjectAndFades) {
    EXPECT_EQ(GetPlaces(), Places());
    Move(3);
    EXPECT_EQ(GetPlaces(), Places({2, 3, 4}));
    EXPECT_TRUE(IsNear(m_trail.GetSegment(2).edges[1], {4, 0, -1}));
    Move(7);
    // The oldest one is exactly as old as it may get.
    EXPECT_EQ(GetPlaces(), Places({8, 9, 10, 11}));
    Box box = Box::Nothing();
    m_trail.ExtendBoundingBox(box);
    EXPECT_TRUE(IsNear(box.min, {8, 0, -1}));

    // Between two segments, the newest goes with the object.
    m_looks->segmentGenerationStep = 0.4f;
    Move(1);
    EXPECT_EQ(GetPlaces(), Places({9, 10, 12}));
}

TEST_F(GFXPolygonTrailInstanceTest, HasNoMoreSegmentsThanItMay) {
    m_looks->segmentLifeTime = 1000;
    for (uint16_t count : {3, 0, 1, 5}) {
        m_looks->segmentMaxCount = count;
        Move(10);
        EXPECT_EQ(m_trail.GetSegmentCount(), count);
    }
    EXPECT_EQ(GetPlaces(), Places({37, 38, 39, 40, 41}));
}

TEST_F(GFXPolygonTrailInstanceTest, LeavesAGapWhereItWasPaused) {
    m_looks->segmentLifeTime = 1000;
    Move(2);
    m_trail.Pause();
    Move(5);
    m_trail.Play();
    Move(2);
    EXPECT_EQ(GetPlaces(), Places({2, 3, 9, 10}));
    for (uint32_t i = 0; i < 4; ++i) EXPECT_EQ(m_trail.GetSegment(i).isEnd, i == 1);

    m_trail.Stop();
    EXPECT_EQ(m_trail.GetSegmentCount(), 0u);
    Move(2);
    m_trail.Play();
    Move(1);
    EXPECT_EQ(GetPlaces(), Places({13}));
}

}  // namespace

}  // namespace Corvane::EngineCore
