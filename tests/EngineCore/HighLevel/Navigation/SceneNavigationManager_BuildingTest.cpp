#include "EngineCore/HighLevel/Navigation/SceneNavigationManager.h"

#include <gmock/gmock.h>

#include "EngineCore/HighLevel/Navigation/NAVController.h"
#include "tests/Support/House.h"
#include "tests/Support/SceneTest.h"

namespace Corvane::EngineCore {
namespace {

constexpr uint32_t kNone = SceneNavigationManager::kNone;

class NavigationBuildingTest : public Testing::SceneTest {
protected:
    NavigationBuildingTest() : m_boxes(*m_scene), m_mesh(*m_scene->GetNavigationManager()) {
        // 9 × 9 nodes at height 0.
        m_ground = m_boxes.AddWall({0, -0.5f, 0}, {8.2f, 1, 8.2f});
    }
    bool HasWay(const Vector3& from, const Vector3& to) {
        Array<uint32_t> path;
        return m_mesh.FindPath(m_mesh.FindNearestNode(from), m_mesh.FindNearestNode(to), path);
    }

    Testing::Boxes m_boxes;
    SceneNavigationManager& m_mesh;
    Object* m_ground;
};

TEST_F(NavigationBuildingTest, CharactersWalkOnFloorsAndAroundWalls) {
    ASSERT_TRUE(m_mesh.Add(m_ground));
    EXPECT_EQ(m_mesh.GetNodeCount(), 81u);
    EXPECT_TRUE(HasWay({-4, 0, 0}, {4, 0, 0}));

    // A wall that leaves a door, which is closed then. A bridge over the wall is a floor of its own.
    m_mesh.Remove(m_boxes.AddWall({0, 1, 1}, {0.5f, 2, 8}));
    EXPECT_EQ(m_mesh.GetNodeCount(), 81u - 8);
    EXPECT_TRUE(HasWay({-4, 0, 0}, {4, 0, 0}));
    m_mesh.Remove(m_boxes.AddWall({0, 1, -4}, {0.5f, 2, 1}));
    EXPECT_FALSE(HasWay({-4, 0, 0}, {4, 0, 0}));
    ASSERT_TRUE(m_mesh.Add(m_boxes.AddWall({0, 3.9f, 0}, {8.2f, 0.2f, 0.8f})));
    EXPECT_EQ(m_mesh.GetNodeCount(), 81u);
    EXPECT_FALSE(HasWay({-4, 0, 0}, {4, 0, 0}));
    EXPECT_TRUE(HasWay({-4, 4, 0}, {4, 4, 0}));

    // All of it comes back with the scene.
    ASSERT_TRUE(m_scene->Save());
    ASSERT_TRUE(m_scene->Reload());
    EXPECT_EQ(m_mesh.GetNodeCount(), 81u);
    EXPECT_FALSE(HasWay({-4, 0, 0}, {4, 0, 0}));
}

TEST_F(NavigationBuildingTest, RemovesAllThatWasAdded) {
    for (const float turn : {0.0f, 0.3f, 0.5f, 1.2f}) {
        for (const bool isSlope : {false, true}) {
            Quaternion rotation;
            rotation.SetAxisAngle({0, isSlope ? 0.0f : 1.0f, isSlope ? 1.0f : 0.0f}, turn);
            m_ground->GetTransform().SetRotation(rotation, Space::kGlobal);
            m_ground->Update(true);
            m_mesh.Add(m_ground);
            EXPECT_GT(m_mesh.GetNodeCount(), 20u) << turn;
            m_mesh.Remove(m_ground);
            EXPECT_EQ(m_mesh.GetNodeCount(), 0u) << turn << isSlope;
        }
    }
}

TEST_F(NavigationBuildingTest, MirrorsHaveAnUpperSide) {
    m_ground->GetTransform().SetScale({-8.2f, 1, 8.2f});
    m_ground->Update(true);
    m_mesh.Add(m_ground);
    ASSERT_EQ(m_mesh.GetNodeCount(), 81u);
    EXPECT_FLOAT_EQ(m_mesh.GetNode(0)->position.y, 0);
}

TEST_F(NavigationBuildingTest, TakesShapesOnly) {
    EXPECT_FALSE(m_mesh.Add(nullptr));
    EXPECT_FALSE(m_mesh.Add(Add(Object::kTypeLight)));
    EXPECT_FALSE(m_mesh.Remove(Add(Object::kTypeLight)));
    Vector3 nearest;
    EXPECT_FALSE(m_mesh.FindNearestPoint({}, nearest));
}

TEST_F(NavigationBuildingTest, IsAsFineAsAsked) {
    m_mesh.Add(m_ground);
    m_mesh.SetPrecision(0);
    m_mesh.SetPrecision(1);
    EXPECT_EQ(m_mesh.GetNodeCount(), 81u);
    m_mesh.SetPrecision(2);
    EXPECT_EQ(m_mesh.GetNodeCount(), 0u);
    m_mesh.Add(m_ground);
    EXPECT_EQ(m_mesh.GetNodeCount(), 25u);
}

TEST_F(NavigationBuildingTest, RemovesWhatIsSelected) {
    m_mesh.Add(m_ground);
    for (float z = -4; z <= 4; ++z) m_mesh.SelectNode(m_mesh.FindNearestNode({1, 0, z}), true);
    m_mesh.SelectNode(kNone, true);
    m_mesh.RemoveSelection();
    EXPECT_EQ(m_mesh.GetNodeCount(), 72u);
    EXPECT_FALSE(HasWay({-4, 0, 0}, {4, 0, 0}));
}

TEST_F(NavigationBuildingTest, WalkersStopWhenTheirGroundChanges) {
    m_mesh.Add(m_ground);
    Object* object = Add();
    object->CreateNAVController();
    NAVController& walker = *object->GetNAVController();
    const auto walk = [&] {
        walker.SetCurrentNode(m_mesh.FindNearestNode({-4, 0, -4}));
        const bool hasTarget = walker.SetTargetNode(m_mesh.FindNearestNode({4, 0, 4}));
        for (int i = 0; i < 20; ++i) m_scene->RunOneFrame(0.1f);
        return hasTarget && walker.GetSpeed() > 0;
    };
    ASSERT_TRUE(walk());
    // Fewer nodes, then none, then more.
    m_mesh.Remove(m_boxes.AddWall({2, 1, 2}, {4, 2, 4}));
    m_scene->RunOneFrame(0.1f);
    EXPECT_EQ(walker.GetCurrentNode(), kNone);
    EXPECT_EQ(walker.GetSpeed(), 0);
    ASSERT_TRUE(walk());
    m_mesh.Remove(m_ground);
    m_scene->RunOneFrame(0.1f);
    m_mesh.Add(m_ground);
    EXPECT_TRUE(walk());
}

TEST_F(NavigationBuildingTest, KnowsItsSurface) {
    Quaternion slope;
    slope.SetAxisAngle({0, 0, 1}, 0.4f);
    m_ground->GetTransform().SetRotation(slope, Space::kGlobal);
    m_ground->Update(true);
    m_mesh.Add(m_ground);
    // The nodes' heights are those of points nearby.
    const Vector3 normal = m_mesh.GetNodeNormalVector(m_mesh.FindNearestNode({}));
    EXPECT_LT(normal.DistTo(m_ground->GetTransform().GetYAxis(Space::kGlobal)), 0.2f);
    // Between two nodes.
    const Vector3 way = m_ground->GetTransform().GetXAxis(Space::kGlobal);
    Vector3 nearest;
    ASSERT_TRUE(
        m_mesh.FindNearestPoint(m_mesh.GetNode(m_mesh.FindNearestNode({}))->position + way * 0.3f, nearest));
    EXPECT_NEAR(nearest.x, way.x * 0.3f, 0.06f);
    EXPECT_EQ(m_mesh.GetNodeNormalVector(kNone).y, 1);
}

}  // namespace
}  // namespace Corvane::EngineCore
