#include "EngineCore/HighLevel/Navigation/SceneNavigationManager.h"

#include <gmock/gmock.h>

#include <cmath>
#include <limits>

#include "tests/Support/LogCapture.h"
#include "tests/Support/Navigation.h"

namespace Corvane::EngineCore {
namespace {

using testing::ElementsAre;
using Node = SceneNavigationManager::Node;

constexpr uint32_t kNone = SceneNavigationManager::kNone;

class SceneNavigationManagerTest : public testing::Test {
protected:
    void LoadMap(const std::vector<std::string>& lines) { Testing::LoadMap(m_mesh, lines); }
    uint32_t At(float x, float z, float y = 0) const { return m_mesh.FindNearestNode({x, y, z}); }
    std::vector<uint32_t> GetLinks(uint32_t node) const {
        const uint32_t* links = m_mesh.GetNode(node)->links;
        return {links, links + SceneNavigationManager::kLinkCount};
    }
    /// Empty when there is no way.
    std::vector<uint32_t> FindPath(uint32_t start, uint32_t goal) {
        Array<uint32_t> path;
        const bool isFound = m_mesh.FindPath(start, goal, path);
        EXPECT_NE(isFound, path.IsEmpty());
        return {path.begin(), path.end()};
    }
    void Enable(uint32_t node, bool enable) {
        m_mesh.EnableNodesInBox(Box::Around(m_mesh.GetNode(node)->position, 0), enable);
    }

    SceneNavigationManager m_mesh;
};

TEST_F(SceneNavigationManagerTest, LinksNeighbours) {
    LoadMap({"...", "...", "..."});
    EXPECT_THAT(GetLinks(4), ElementsAre(3, 5, 7, 1, 6, 8, 0, 2));
    EXPECT_EQ(m_mesh.GetNode(4)->flags, 0);
    EXPECT_THAT(GetLinks(0), ElementsAre(kNone, 1, 3, kNone, kNone, 4, kNone, kNone));
    EXPECT_EQ(m_mesh.GetNode(0)->flags, Node::kBorder);
    EXPECT_THAT(FindPath(4, 8), ElementsAre(8, 4));
}

TEST_F(SceneNavigationManagerTest, KeepsFloorsApart) {
    // A bridge, a step that is too high to climb, and two nodes of one floor.
    ASSERT_TRUE(Testing::LoadNodes(m_mesh, {{0, 0, 0}, {0, 1.6f, 0}, {0, 5, 1}, {0, 3.5f, 1}, {1, 1, 0}}));
    ASSERT_EQ(m_mesh.GetNodeCount(), 4u);
    EXPECT_EQ(m_mesh.GetNode(0)->position.y, 1.6f);
    EXPECT_EQ(m_mesh.GetNode(1)->position.y, 0);
    EXPECT_EQ(m_mesh.GetNode(2)->position.y, 5);
    EXPECT_TRUE(FindPath(0, 1).empty());
    // From wherever one comes, the height decides.
    for (float z : {-0.2f, 0.0f, 0.2f}) {
        EXPECT_EQ(At(0, z, 1.7f), 0u) << z;
        EXPECT_EQ(At(0, z, 0.1f), 1u) << z;
    }
}

TEST_F(SceneNavigationManagerTest, FindsNearestNodes) {
    EXPECT_EQ(At(0, 0), kNone);
    LoadMap({"....#.", "....#."});
    const struct {
        Vector3 position;
        Vector3 node;
    } cases[] = {{{-9, 0, 0.9f}, {0, 0, 1}},
                 {{2.4f, 0, 9}, {2, 0, 1}},
                 {{99, 99, -9}, {5, 0, 0}},
                 {{0.5f, 0, 0.5f}, {1, 0, 0}},
                 {{3.9f, 0, 0}, {3, 0, 0}}};
    for (const auto& c : cases)
        EXPECT_EQ(m_mesh.GetNode(m_mesh.FindNearestNode(c.position))->position, c.node);

    const uint32_t island = m_mesh.GetNode(At(5, 0))->cluster;
    EXPECT_EQ(m_mesh.FindNearestNodeInCluster({0, 0, 0}, island), At(5, 0));
    EXPECT_EQ(m_mesh.FindNearestNodeInCluster({0, 0, 0}, kNone), At(0, 0));
    EXPECT_EQ(m_mesh.FindNearestNodeInCluster({0, 0, 0}, 2), kNone);

    m_mesh.EnableNodesInBox({{0, 0, 0}, {1, 0, 0}}, false);
    EXPECT_EQ(m_mesh.GetNode(At(0, 0))->position, Vector3(0, 0, 1));
    m_mesh.EnableNodesInBox(Box::Around({}, 100), false);
    EXPECT_EQ(At(0, 0), kNone);
    const float nan = std::numeric_limits<float>::quiet_NaN();
    EXPECT_EQ(m_mesh.FindNearestNodeInCluster({nan, 0, 0}, island), kNone);
}

TEST_F(SceneNavigationManagerTest, PicksRandomNodes) {
    EXPECT_EQ(m_mesh.FindRandomNode(), kNone);
    EXPECT_EQ(m_mesh.FindRandomNodeInCluster(0), kNone);
    LoadMap({".#.."});
    for (int i = 0; i < 100; ++i) {
        EXPECT_LT(m_mesh.FindRandomNode(), 3u);
        EXPECT_EQ(m_mesh.FindRandomNodeInCluster(0), 0u);
    }
}

TEST_F(SceneNavigationManagerTest, FindsWaysRoundWalls) {
    LoadMap({
        "......",
        ".####.",
        ".#..#.",
        ".####.",
        "......",
    });
    const std::vector<uint32_t> path = FindPath(At(0, 2), At(5, 2));
    ASSERT_EQ(path.size(), 10u);
    EXPECT_EQ(path.front(), At(5, 2));
    EXPECT_EQ(path.back(), At(0, 2));
    // Corners are not cut.
    for (size_t i = 1; i < path.size(); ++i) {
        const Vector3 &from = m_mesh.GetNode(path[i])->position, &to = m_mesh.GetNode(path[i - 1])->position;
        EXPECT_EQ(from.DistTo(to), 1);
    }

    EXPECT_TRUE(FindPath(At(0, 2), At(2, 2)).empty()) << "nothing leads inside";
    LoadMap({".#", "#."});
    EXPECT_EQ(FindPath(0, 1).size(), 2u) << "the only way";

    Array<uint32_t> untouched = {7};
    EXPECT_TRUE(m_mesh.FindPath(5, 5, untouched));
    EXPECT_FALSE(m_mesh.FindPath(0, 1000, untouched));
    EXPECT_FALSE(m_mesh.FindPath(kNone, 0, untouched));
    EXPECT_EQ(untouched.GetCount(), 1u);
}

/// Searches in vain are remembered, but no longer than they are true.
TEST_F(SceneNavigationManagerTest, NoticesOpenedWays) {
    LoadMap({"......."});
    Enable(3, false);
    for (int i = 0; i < 2; ++i) {
        EXPECT_TRUE(FindPath(0, 6).empty());
        EXPECT_TRUE(FindPath(6, 1).empty());
        EXPECT_EQ(FindPath(0, 2).size(), 3u);
        EXPECT_TRUE(FindPath(0, 3).empty());
        EXPECT_EQ(FindPath(3, 0).size(), 4u) << "out of a closed node";
        EXPECT_EQ(FindPath(3, 6).size(), 4u);
    }
    Enable(1, false);
    EXPECT_TRUE(FindPath(2, 0).empty());
    Enable(3, true);
    EXPECT_EQ(FindPath(2, 6).size(), 5u);
    EXPECT_TRUE(FindPath(0, 6).empty());
    Enable(1, true);
    EXPECT_EQ(FindPath(0, 6).size(), 7u);
}

class NavigationRecordTest : public SceneNavigationManagerTest {
protected:
    struct Record {
        std::vector<Node> nodes;
        std::vector<std::vector<uint32_t>> columns;
        std::vector<std::vector<uint32_t>> clusters;
        uint32_t missing = 0;  ///< nodes that are counted, but not there
    };

    /// Two nodes in one column, and one alone.
    static Record MakeRecord() {
        Record record;
        record.nodes.resize(3);
        record.nodes[0].cluster = record.nodes[1].cluster = 0;
        record.nodes[2].cluster = 1;
        record.nodes[0].links[1] = 1;
        record.nodes[1].links[0] = 0;
        record.nodes[1].position = {0, 0, 1};
        record.nodes[2].position = {5, 0, 0};
        record.columns = {{0, 2}, {2, 1}};
        record.clusters = {{0, 1}, {2}};
        return record;
    }
    bool Load(const Record& record) {
        return Testing::LoadMesh(m_mesh, [&](File& file) {
            file << uint8_t(6) << 1.0f << uint32_t(record.nodes.size()) + record.missing;
            for (const Node& node : record.nodes) {
                file << node.flags << node.position;
                for (uint32_t link : node.links) file << link;
                file << node.cluster;
            }
            file << uint32_t(record.columns.size());
            for (const auto& column : record.columns) file << float(column[0]) << column[0] << column[1];
            file << uint32_t(record.clusters.size());
            for (const auto& cluster : record.clusters) {
                file << uint32_t(cluster.size());
                for (uint32_t node : cluster) file << node;
            }
        });
    }
};

TEST_F(NavigationRecordTest, IsUsedAsItStands) {
    Record record = MakeRecord();
    record.nodes[1].flags = Node::kBorder | Node::kDisabled | Node::kOccupied;
    ASSERT_TRUE(Load(record));
    EXPECT_EQ(m_mesh.GetNode(0)->flags, 0);
    EXPECT_EQ(m_mesh.GetNode(1)->flags, Node::kBorder);

    // Saving and copying keep all of it.
    SceneNavigationManager copy, loaded;
    copy.Copy(m_mesh);
    ASSERT_TRUE(Testing::LoadMesh(loaded, [&](File& file) { copy.Save(file); }));
    for (SceneNavigationManager* mesh : {&copy, &loaded}) {
        Array<uint32_t> path;
        EXPECT_TRUE(mesh->FindPath(0, 1, path));
        EXPECT_EQ(mesh->FindNearestNode({4, 0, 0}), 2u);
        EXPECT_EQ(mesh->FindNearestNodeInCluster({0, 0, 0}, 1), 2u);
    }
}

TEST_F(NavigationRecordTest, MendsWhatIsBroken) {
    const struct {
        const char* what;
        void (*damage)(Record&);
    } cases[] = {
        {"a link", [](Record& r) { r.nodes[0].links[5] = 3; }},
        {"a column beyond the nodes", [](Record& r) { r.columns[1][1] = 0xFFFFFFFF; }},
        {"a column elsewhere", [](Record& r) { r.columns[0][0] = 77; }},
        {"no columns", [](Record& r) { r.columns.clear(); }},
        {"a cluster's node", [](Record& r) { r.clusters[0][1] = 3; }},
        {"a node's cluster", [](Record& r) { r.nodes[2].cluster = 9; }},
        {"no clusters", [](Record& r) { r.clusters.clear(); }},
    };
    for (const auto& c : cases) {
        Record record = MakeRecord();
        c.damage(record);
        EXPECT_TRUE(Load(record)) << c.what;
        EXPECT_EQ(FindPath(0, 1).size(), 2u) << c.what;
        EXPECT_TRUE(FindPath(0, 2).empty()) << c.what;
        EXPECT_EQ(At(4, 0), 2u) << c.what;
        EXPECT_EQ(m_mesh.FindNearestNodeInCluster({0, 0, 0}, m_mesh.GetNode(2)->cluster), 2u) << c.what;
    }
}

TEST_F(NavigationRecordTest, IsSkippedWithoutSoundNodes) {
    Record record = MakeRecord();
    record.nodes[1].position.y = std::numeric_limits<float>::infinity();
    EXPECT_FALSE(Load(record));
    EXPECT_EQ(m_mesh.GetNodeCount(), 0u);
    record = MakeRecord();
    record.missing = 1u << 30;
    Testing::LogCapture log;
    EXPECT_FALSE(Load(record));
    EXPECT_EQ(log.Take().size(), 1u);
    for (float precision : {0.0f, -1.0f, std::nanf("")})
        EXPECT_FALSE(Testing::LoadNodes(m_mesh, {{0, 0, 0}}, precision)) << precision;
}

/// A way that can be gone in one direction only.
TEST_F(NavigationRecordTest, MayHaveOneWayLinks) {
    Record record = MakeRecord();
    record.nodes[2].links[3] = 0;
    ASSERT_TRUE(Load(record));
    for (int i = 0; i < 2; ++i) {
        EXPECT_TRUE(FindPath(0, 2).empty());
        EXPECT_EQ(FindPath(2, 1).size(), 3u);
    }
}

}  // namespace
}  // namespace Corvane::EngineCore
