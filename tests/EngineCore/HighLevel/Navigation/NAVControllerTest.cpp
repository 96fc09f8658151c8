#include "EngineCore/HighLevel/Navigation/NAVController.h"

#include <algorithm>
#include <cmath>

#include "tests/Support/Geometry.h"
#include "tests/Support/Navigation.h"
#include "tests/Support/SceneTest.h"

namespace Corvane::EngineCore {
namespace {

using Testing::IsNear;

constexpr uint32_t kNone = NAVController::kNone;
constexpr float kFrame = 1 / 60.0f;

class NAVControllerTest : public Testing::SceneTest {
protected:
    NAVControllerTest() {
        m_object->CreateNAVController();
        m_controller = m_object->GetNAVController();
    }

    SceneNavigationManager& GetMesh() const { return *m_scene->GetNavigationManager(); }
    uint32_t At(float x, float z) const { return GetMesh().FindNearestNode({x, 0, z}); }
    Vector3 GetPlace() const { return m_object->GetTransform().GetTranslation(Space::kGlobal); }
    /// Loads a map, and stands on its first node.
    void Begin(const std::vector<std::string>& map) {
        Testing::LoadMap(GetMesh(), map);
        m_controller->SetCurrentNode(0);
    }
    void Run(float seconds) { m_controller->RunOneFrame(seconds, nullptr); }
    /// How many nodes the object holds.
    uint32_t CountOccupiedNodes() const {
        uint32_t count = 0;
        for (uint32_t i = 0; i < GetMesh().GetNodeCount(); ++i)
            count += bool(GetMesh().GetNode(i)->flags & SceneNavigationManager::Node::kOccupied);
        return count;
    }

    Object* const m_object = Add();
    NAVController* m_controller;
};

TEST_F(NAVControllerTest, WalksRoundACornerAndStops) {
    const std::vector<std::string> map = {"......", ".####.", ".####.", ".####."};
    Begin(map);
    m_controller->SetCurrentNode(At(0, 3));
    ASSERT_TRUE(m_controller->SetTargetNode(At(5, 3)));
    m_controller->SetAcceleration(4);
    m_controller->SetSpeedLimit(2);

    Vector3 last = GetPlace(), lastVelocity;
    float way = 0, sharpestTurn = 1;
    int frames = 0;
    for (; m_controller->GetTargetNode() != kNone && frames < 1000; ++frames) {
        Run(kFrame);
        const Vector3 place = GetPlace();
        EXPECT_LE(last.DistTo(place), 1.5f * 2 * kFrame) << "it jumps in frame " << frames;
        way += last.DistTo(place);
        last = place;
        // The wall may begin right beside the nodes.
        const bool isInWall = place.x > 0.01f && place.x < 4.99f && place.z > 0.01f;
        EXPECT_FALSE(isInWall) << place.x << " " << place.z;
        Vector3 velocity = m_controller->GetVelocity();
        EXPECT_NEAR(velocity.Length(), m_controller->GetSpeed(), 1e-3f);
        velocity.Normalize();
        const bool hasArrived = m_controller->GetTargetNode() == kNone;
        if (frames > 0 && !hasArrived) sharpestTurn = std::min(sharpestTurn, velocity.Dot(lastVelocity));
        lastVelocity = velocity;
    }
    EXPECT_GT(std::acos(sharpestTurn) * Math::kRadiansToDegrees, 0.5f);
    EXPECT_LT(std::acos(sharpestTurn) * Math::kRadiansToDegrees, 10);
    EXPECT_NEAR(way, 11, 0.5f);
    EXPECT_TRUE(IsNear(GetPlace(), {5, 0, 3}, 2 * kFrame));
    EXPECT_EQ(m_controller->GetCurrentNode(), At(5, 3));
    EXPECT_EQ(m_controller->GetSpeed(), 0);
    EXPECT_EQ(CountOccupiedNodes(), 1u);
    Run(1);
    EXPECT_EQ(GetPlace(), last);
}

TEST_F(NAVControllerTest, SpeedsUpToItsLimit) {
    Begin({"..........."});
    m_controller->SetTargetNode(10);
    Run(kFrame);
    EXPECT_FLOAT_EQ(m_controller->GetSpeed(), 1 / 120.0f);
    EXPECT_NEAR(m_controller->GetTargetNodeDistance(), 10, 0.01f);
    EXPECT_EQ(m_controller->GetPath().GetCount(), 10u);
    m_controller->SetSpeedLimit(-5);
    Run(kFrame);
    const Vector3 place = GetPlace();
    Run(1);
    EXPECT_EQ(m_controller->GetSpeed(), 0);
    EXPECT_EQ(GetPlace(), place);
    m_controller->SetSpeedLimit(3);
    m_controller->SetAcceleration(100);
    Run(0.5f);
    EXPECT_EQ(m_controller->GetSpeed(), 3);
    EXPECT_TRUE(IsNear(GetPlace(), place + Vector3(1.5f, 0, 0), 0.01f));
}

TEST_F(NAVControllerTest, CutsLongPaths) {
    Begin({"..........."});
    m_controller->SetTargetNode(10);
    m_controller->SetPathMaxLength(3.5f);
    Run(kFrame);
    EXPECT_EQ(m_controller->GetTargetNode(), 3u);
    EXPECT_EQ(m_controller->GetPath().GetCount(), 3u);
    m_controller->SetPathMaxLength(0.5f);
    EXPECT_EQ(m_controller->GetTargetNode(), 1u) << "that to which it is on the way";

    m_controller->SetCurrentNode(5);
    m_controller->SetTargetNode(10);
    Run(kFrame);
    EXPECT_TRUE(IsNear(GetPlace(), {5, 0, 0}));
    Run(kFrame);
    EXPECT_EQ(m_controller->GetTargetNode(), kNone);
}

/// While the game loads something, a frame may take a second.
TEST_F(NAVControllerTest, ArrivesInALongFrame) {
    Begin({"....."});
    m_controller->SetTargetNode(4);
    m_controller->SetAcceleration(20);
    Run(1);
    EXPECT_TRUE(IsNear(GetPlace(), {4, 0, 0}));
    EXPECT_EQ(m_controller->GetCurrentNode(), 4u);
    EXPECT_EQ(CountOccupiedNodes(), 1u);
}

TEST_F(NAVControllerTest, ChangesItsMindWithoutAJump) {
    Begin({
        ".....",
        ".###.",
        ".....",
    });
    m_controller->SetAcceleration(1000);
    m_controller->SetSpeedLimit(3);
    Vector3 last = GetPlace();
    const Vector2 targets[] = {{4, 2}, {0, 2}, {4, 0}, {0, 0}, {1, 0}, {2, 2}, {0, 1}};
    for (int i = 0; i < 700; ++i) {
        if (i % 13 == 0) m_controller->SetTargetNode(At(targets[i / 13 % 7].x, targets[i / 13 % 7].y));
        Run(kFrame);
        EXPECT_LT(last.DistTo(GetPlace()), 0.16f) << i;
        last = GetPlace();
        EXPECT_FALSE(last.x > 0.5f && last.x < 3.5f && last.z > 0.5f && last.z < 1.5f)
            << last.x << " " << last.z;
    }
    for (int i = 0; i < 300; ++i) Run(kFrame);
    EXPECT_EQ(m_controller->GetTargetNode(), kNone);
    EXPECT_LE(CountOccupiedNodes(), 2u);
}

TEST_F(NAVControllerTest, FollowsAMovingTarget) {
    Begin({"......", "......", "......", "......", "......"});
    m_controller->SetAcceleration(1000);
    m_controller->SetSpeedLimit(3);
    for (float way : {0.3f, 0.7f}) {
        m_controller->SetCurrentNode(At(5, 4));
        m_controller->SetCurrentNode(At(0, 0));
        m_controller->SetTargetNode(At(5, 0));
        Run(way / 3);
        for (int i = 0; i < 120; ++i) {
            m_controller->SetTargetNode(At(0, i % 2 ? 3 : 4));
            Run(kFrame);
        }
        EXPECT_TRUE(IsNear(GetPlace(), {0, 0, 3.5f}, 0.6f)) << way;
    }
}

TEST_F(NAVControllerTest, TakesTargetsInReachOnly) {
    EXPECT_FALSE(m_controller->SetTargetNode(0));
    Begin({"..#.."});
    EXPECT_TRUE(m_controller->SetTargetNode(1));
    EXPECT_FALSE(m_controller->SetTargetNode(3));
    EXPECT_EQ(m_controller->GetTargetNode(), kNone);
    EXPECT_FALSE(m_controller->SetTargetNode(1000));
    EXPECT_FALSE(m_controller->SetTargetNode(kNone));
    m_controller->SetCurrentNode(1000);
    EXPECT_EQ(m_controller->GetCurrentNode(), 0u);

    // A closed door: it waits until somebody opens.
    GetMesh().EnableNode(1, false);
    EXPECT_TRUE(m_controller->SetTargetNode(1));
    for (int i = 0; i < 3; ++i) Run(kFrame);
    EXPECT_EQ(m_controller->GetTargetNode(), 1u);
    EXPECT_EQ(GetPlace(), Vector3());
    GetMesh().EnableNode(1, true);
    Run(kFrame);
    EXPECT_GT(GetPlace().x, 0);
}

TEST_F(NAVControllerTest, StandsAboveItsNode) {
    m_controller->SetYOffset(2);
    Begin({".."});
    EXPECT_EQ(GetPlace(), Vector3(0, 2, 0));
    m_controller->SetYOffset(2.5f);
    EXPECT_EQ(GetPlace(), Vector3(0, 2.5f, 0));
    m_controller->SetYOffset(std::nanf(""));
    EXPECT_EQ(GetPlace(), Vector3(0, 2.5f, 0));
    EXPECT_EQ(m_controller->GetYOffset(), 2.5f);
}

TEST_F(NAVControllerTest, LetsGoOfItsNodes) {
    Begin({"....."});
    m_controller->SetTargetNode(4);
    Run(1);
    EXPECT_EQ(CountOccupiedNodes(), 2u);
    m_object->DestroyNAVController();
    EXPECT_EQ(CountOccupiedNodes(), 0u);

    // In another scene, or in none, its nodes mean nothing.
    m_object->CreateNAVController();
    m_controller = m_object->GetNAVController();
    m_controller->SetCurrentNode(2);
    const Ref<Object> hold = m_object;
    m_scene->RemoveObject(m_object, true);
    EXPECT_EQ(m_controller->GetCurrentNode(), kNone);
    EXPECT_EQ(CountOccupiedNodes(), 0u);
    Run(kFrame);
    EXPECT_FALSE(m_controller->SetTargetNode(1));
}

}  // namespace
}  // namespace Corvane::EngineCore
