#include "EngineCore/HighLevel/Terrain/TerrainChunkTree.h"

#include <limits>
#include <set>

#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "tests/Support/Landscape.h"
#include "tests/Support/SceneTest.h"

namespace Corvane::EngineCore {

namespace {

using Node = TerrainChunkTree::Node;
using VB = GFXVertexBuffer;

class TerrainChunkTreeTest : public Testing::SceneTest {
protected:
    TerrainChunkTreeTest() : m_camera(Add(Object::kTypeCamera)) {}

    Terrain& GetTerrain() const { return *m_scene->GetTerrain(); }
    TerrainChunkTree& GetTree() const { return GetTerrain().GetChunkTree(); }
    void Update(const Vector3& eye) {
        m_camera->GetTransform().SetTranslation(eye, Space::kGlobal);
        m_camera->Update(true);
        m_camera->GetCameraAttributes()->ComputeMatrices();
        GetTerrain().Update(m_camera);
    }
    /// Whether the nodes that are shown cover each chunk once.
    void ExpectWholeLand() const {
        const uint32_t columnCount = GetTerrain().GetColumnCount();
        std::vector<int> counts(GetTerrain().GetChunks().GetCount());
        for (const TerrainChunkTree::ActiveNode& active : GetTree().GetActiveNodes()) {
            const Node& node = GetTree().GetNodes()[active.node];
            ASSERT_NE(GetMesh(node), nullptr);
            for (uint32_t i = 0; i < node.columnCount * node.rowCount; ++i)
                ++counts[(node.row + i / node.columnCount) * columnCount + node.column +
                         i % node.columnCount];
        }
        EXPECT_EQ(counts, std::vector<int>(counts.size(), 1));
    }
    static GFXMesh* GetMesh(const Node& node) {
        const GFXMeshInstance* instance = node.object->GetShapeAttributes()->GetMeshInstance();
        return instance ? instance->GetMesh() : nullptr;
    }
    uint32_t GetMeshCount() const {
        uint32_t count = 0;
        for (const Node& node : GetTree().GetNodes()) count += GetMesh(node) != nullptr;
        return count;
    }
    template <typename Write>
    bool LoadTree(Write write) {
        const String path = (m_folder / "tree").c_str();
        File file;
        EXPECT_TRUE(file.OpenForSave(path, true, 1 << 22));
        write(file);
        EXPECT_TRUE(file.Close());
        File written;
        return written.OpenForLoad(path) && GetTree().Load(written, 37);
    }

    Object* const m_camera;
};

/// Rough ground, between -30 and 30.
float GetHills(float x, float z) {
    return 20 * std::sin(x * 0.05f) * std::cos(z * 0.04f) + 6 * std::sin(x * 0.31f + z * 0.23f) +
           4 * std::sin(z * 0.7f);
}

/// The tree as the authoring tool makes it, which halves all blocks. Where a side is no power of two, some
/// blocks are empty, and lead to chunks that are elsewhere, too; what is left of the longer side is nowhere.
struct AuthoredTree {
    uint32_t columnCount, rowCount;
    std::vector<uint32_t> roots = {};
    std::vector<std::array<uint32_t, 6>> nodes = {};  ///< parent, chunk, children

    AuthoredTree(uint32_t columnCount, uint32_t rowCount) : columnCount(columnCount), rowCount(rowCount) {
        const uint32_t side = std::min(columnCount, rowCount);
        for (uint32_t i = 0; i < std::max(columnCount, rowCount) / side; ++i) {
            roots.push_back(Add(TerrainChunkTree::kNone));
            if (rowCount <= columnCount)
                Split(roots.back(), 0, side, i * side, (i + 1) * side);
            else
                Split(roots.back(), i * side, (i + 1) * side, 0, side);
        }
    }
    uint32_t Add(uint32_t parent) {
        constexpr uint32_t kNone = TerrainChunkTree::kNone;
        nodes.push_back({parent, kNone, kNone, kNone, kNone, kNone});
        return uint32_t(nodes.size() - 1);
    }
    void Split(uint32_t node, uint32_t a, uint32_t b, uint32_t c, uint32_t d) {
        if (a + 1 >= b && c + 1 >= d) {
            nodes[node][1] = a * columnCount + c;
            return;
        }
        const uint32_t h = a + (b - a) / 2, l = c + (d - c) / 2;
        uint32_t children[4];
        for (uint32_t i = 0; i < 4; ++i) nodes[node][2 + i] = children[i] = Add(node);
        Split(children[0], a, h, c, l);
        Split(children[1], h, b, c, l);
        Split(children[2], a, h, l, d);
        Split(children[3], h, b, l, d);
    }
    void Save(File& file) const {
        file << uint16_t(roots.size());
        for (const uint32_t root : roots) file << uint16_t(root);
        file << uint16_t(nodes.size());
        for (const auto& node : nodes) {
            file << node[0] << node[1] << 0;
            if (node[1] != TerrainChunkTree::kNone) continue;
            file << Vector3() << Vector3() << "Coarse"
                 << ""
                 << "";
            for (int i = 2; i < 6; ++i) file << node[i];
        }
    }
};

constexpr std::pair<uint32_t, uint32_t> kGrids[] = {{1, 1}, {4, 4}, {4, 2}, {3, 1}, {1, 6},
                                                    {5, 3}, {6, 6}, {7, 9}, {2, 5}};

/// A side of a node's mesh, or of its skirt: heights by the place along the border.
using Line = std::vector<std::pair<float, float>>;

float GetHeight(const Line& line, float place) {
    auto next = std::upper_bound(line.begin(), line.end(), std::pair(place, Math::kLargest));
    if (next == line.end()) --next;
    if (next == line.begin()) ++next;
    const auto last = next - 1;
    return last->second + (next->second - last->second) * (place - last->first) / (next->first - last->first);
}

}  // namespace

TEST_F(TerrainChunkTreeTest, ShowsEveryChunkOnce) {
    for (const auto& [columnCount, rowCount] : kGrids) {
        SCOPED_TRACE(std::to_string(columnCount) + " x " + std::to_string(rowCount));
        Testing::AddLandscape(*m_scene, {columnCount, rowCount, 8, 32}, GetHills);
        for (int from = 0; from < 3; ++from) {
            // As built, as stored, and as the authoring tool stores it.
            if (from == 1) {
                ASSERT_TRUE(LoadTree([&](File& file) { GetTree().Save(file); }));
            }
            if (from == 2) {
                ASSERT_TRUE(LoadTree([=](File& file) { AuthoredTree(columnCount, rowCount).Save(file); }));
            }
            for (const Vector3& eye : {Vector3(-30, 10, -30), Vector3(60, 10, 40), Vector3(0, 10000, 0)}) {
                Update(eye);
                ExpectWholeLand();
            }
        }
        // Coarse levels keep their textures.
        if (columnCount > 1 && rowCount > 1) {
            EXPECT_EQ(GetTree().GetNodes()[GetTree().GetRoots()[0]].mapNames[0], "Coarse");
        }
    }
}

TEST_F(TerrainChunkTreeTest, DamagedTreesAreBuiltAnew) {
    Testing::AddLandscape(*m_scene, {4, 4, 8, 32}, GetHills);
    constexpr uint32_t kNone = TerrainChunkTree::kNone;
    using Damage = void (*)(AuthoredTree&);
    const Damage damages[] = {
        [](AuthoredTree& tree) { tree.nodes[1][2] = 0; },       // a cycle
        [](AuthoredTree& tree) { tree.nodes[1][3] = 60000; },   // no such node
        [](AuthoredTree& tree) { tree.nodes[1][3] = kNone; },   // no chunk there
        [](AuthoredTree& tree) { tree.nodes.back()[1] = 16; },  // no such chunk
        [](AuthoredTree& tree) { tree.nodes.back()[1] = 0; },   // one is there twice, the other never
        [](AuthoredTree& tree) { tree.roots[0] = 7; },
        [](AuthoredTree& tree) { tree.roots.clear(); },
        [](AuthoredTree& tree) { tree.roots.push_back(0); },
        [](AuthoredTree& tree) {  // as deep as can be
            while (tree.nodes.size() < 60000) {
                const uint32_t next = tree.Add(0);
                tree.nodes[next - 1][1] = kNone;
                tree.nodes[next - 1][2] = next;
            }
        },
    };
    for (const Damage damage : damages) {
        SCOPED_TRACE(&damage - damages);
        AuthoredTree tree(4, 4);
        damage(tree);
        ASSERT_TRUE(LoadTree([&](File& file) { tree.Save(file); }));
        EXPECT_EQ(GetTree().GetNodes().GetCount(), 21u);
        Update({-44, 10, -44});
        ExpectWholeLand();
    }
}

TEST_F(TerrainChunkTreeTest, NoGapsBetweenLevels) {
    for (const auto& [columnCount, rowCount, meshSize] :
         {std::tuple(16u, 16u, 8), {16, 16, 4}, {11, 7, 8}, {8, 8, 5}}) {
        SCOPED_TRACE(meshSize);
        Testing::AddLandscape(*m_scene, {columnCount, rowCount, 8, 32}, GetHills);
        GetTerrain().settings.chunkSize = uint8_t(meshSize);
        int borderCount = 0;
        for (const Vector3& eye : {Vector3(-90, 20, -90), Vector3(70, 0, -20), Vector3(-300, 90, 0)}) {
            Update(eye);
            struct Side {
                uint32_t line, first, end;
                Line top, bottom;
            };
            std::vector<Side> sides[2][2];  // along X or Z; of the nodes before and behind the border
            for (const TerrainChunkTree::ActiveNode& active : GetTree().GetActiveNodes()) {
                const Node& node = GetTree().GetNodes()[active.node];
                const VB& vertices = *GetMesh(node)->GetSubset(0)->GetVB();
                const uint32_t n = meshSize, skirt = (n + 1) * (n + 1);
                const Vector3 origin = node.object->GetTransform().ComputeGlobalTranslation();
                for (uint32_t k = 0; k < 4; ++k) {
                    const bool isAlongX = k < 2, isLast = k % 2;
                    Side side;
                    side.line = isAlongX ? node.row + isLast * node.rowCount
                                         : node.column + isLast * node.columnCount;
                    side.first = isAlongX ? node.column : node.row;
                    side.end = side.first + (isAlongX ? node.columnCount : node.rowCount);
                    for (uint32_t i = 0; i <= n; ++i) {
                        const uint32_t edge = isLast * n;
                        const Vector3 top = vertices.Get<Vector3>(VB::kPosition, isAlongX
                                                                                     ? i * (n + 1) + edge
                                                                                     : edge * (n + 1) + i) +
                                            origin,
                                      bottom = vertices.Get<Vector3>(VB::kPosition, skirt + k * (n + 1) + i) +
                                               origin;
                        ASSERT_EQ(Vector3(top.x, 0, top.z), Vector3(bottom.x, 0, bottom.z));
                        side.top.emplace_back(isAlongX ? top.x : top.z, top.y);
                        side.bottom.emplace_back(isAlongX ? top.x : top.z, bottom.y);
                    }
                    sides[isAlongX][!isLast].push_back(side);
                }
            }
            for (const auto& [behind, before] : sides) {
                for (const Side& a : behind) {
                    for (const Side& b : before) {
                        if (a.line != b.line || a.end <= b.first || b.end <= a.first) continue;
                        ++borderCount;
                        const float from = std::max(a.top.front().first, b.top.front().first),
                                    to = std::min(a.top.back().first, b.top.back().first);
                        for (int i = 0; i <= 64; ++i) {
                            const float place = from + (to - from) * float(i) / 64;
                            const float heightA = GetHeight(a.top, place), heightB = GetHeight(b.top, place);
                            const Side& higher = heightA > heightB ? a : b;
                            ASSERT_LE(GetHeight(higher.bottom, place), std::min(heightA, heightB));
                        }
                    }
                }
            }
            ExpectWholeLand();
        }
        EXPECT_GT(borderCount, 20);
        // The skirts are no deeper than the ground is rough.
        const Node& root = GetTree().GetNodes()[GetTree().GetRoots()[0]];
        EXPECT_GE(root.boundingBox.min.y, -31);
    }
}

TEST_F(TerrainChunkTreeTest, ScriptsCannotAskForTooMuch) {
    Testing::AddLandscape(*m_scene, {64, 64, 2, 32}, GetHills);
    GetTerrain().settings.chunkSize = 2;
    const struct {
        float threshold;
        uint32_t minCount, maxCount;
    } rows[] = {{0.5f, 20, 500}, {0, 900, 1003}, {-1, 900, 1003}, {2, 1, 1}, {std::nanf(""), 1, 1}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.threshold);
        GetTerrain().settings.nodeScreenSizeThreshold = row.threshold;
        Update({-20, 20, -20});
        EXPECT_GE(GetTree().GetActiveNodes().GetCount(), row.minCount);
        EXPECT_LE(GetTree().GetActiveNodes().GetCount(), row.maxCount);
        ExpectWholeLand();
    }
    for (const int chunkSize : {0, 1, 253, 255}) {
        Testing::AddLandscape(*m_scene, {1, 1, 8, 32}, GetHills);
        GetTerrain().settings.chunkSize = uint8_t(chunkSize);
        Update({1, 20, 1});
        ExpectWholeLand();
    }
    // All of narrow land is shown.
    Testing::AddLandscape(*m_scene, {1, 3000, 1, 32}, GetHills);
    GetTerrain().settings.chunkSize = 253;
    Update({1, 20, 1});
    ExpectWholeLand();
    uint32_t vertexCount = 0;
    for (const TerrainChunkTree::ActiveNode& active : GetTree().GetActiveNodes())
        vertexCount += GetMesh(GetTree().GetNodes()[active.node])->GetSubset(0)->GetVB()->GetCount();
    EXPECT_LT(vertexCount, 3'000'000u);

    GetTerrain().Update(nullptr);
    Update({std::nanf(""), 0, 0});
    Update({std::numeric_limits<float>::infinity(), 0, 0});
}

/// All that is seen is as fine as it can be, and the rest no finer than for others.
TEST_F(TerrainChunkTreeTest, TelescopesNeedFewMeshes) {
    Testing::AddLandscape(*m_scene, {64, 64, 2, 32}, GetHills);
    GetTerrain().settings.chunkSize = 2;
    Update({0, 20, 1000});
    const uint32_t usualCount = GetTree().GetActiveNodes().GetCount();
    m_camera->GetCameraAttributes()->fieldOfView = 0.5f * Math::kDegreesToRadians;
    Update({0, 20, 1000});
    EXPECT_LT(GetTree().GetActiveNodes().GetCount(), 3 * usualCount);
    uint32_t visibleCount = 0;
    for (const TerrainChunkTree::ActiveNode& active : GetTree().GetActiveNodes()) {
        if (!active.isVisible) continue;
        ++visibleCount;
        EXPECT_NE(GetTree().GetNodes()[active.node].chunk, TerrainChunkTree::kNone);
    }
    EXPECT_GT(visibleCount, 20u);
    ExpectWholeLand();
}

TEST_F(TerrainChunkTreeTest, KeepsMeshesForThoseWhoComeBack) {
    Testing::AddLandscape(*m_scene, {32, 32, 4, 32}, GetHills);
    GetTerrain().settings.chunkSize = 4;
    const auto getMeshes = [&] {
        std::set<const GFXMesh*> meshes;
        for (const TerrainChunkTree::ActiveNode& active : GetTree().GetActiveNodes())
            meshes.insert(GetMesh(GetTree().GetNodes()[active.node]));
        return meshes;
    };
    const auto sway = [&](int i) { Update({0.05f * std::sin(float(i)), 10, 0}); };
    for (int i = 0; i < 10; ++i) sway(i);
    const auto before = getMeshes();
    for (int i = 10; i < 50; ++i) {
        sway(i);
        ASSERT_EQ(getMeshes(), before);
    }
    Update({-400, 10, -400});
    EXPECT_NE(getMeshes(), before);
    sway(0);
    // At the threshold, a coarser one may do now.
    std::set<const GFXMesh*> after = getMeshes();
    std::erase_if(after, [&](const GFXMesh* mesh) { return before.contains(mesh); });
    EXPECT_LE(after.size(), 2u);

    // In the end they go.
    for (int i = 0; i < 300; ++i) Update({-400, 10, -400});
    EXPECT_EQ(GetMeshCount(), GetTree().GetActiveNodes().GetCount());
    uint32_t most = 0;
    for (uint32_t i = 0; i < 200; ++i) {
        Update({float(i * 7919 % 1000) - 500, 10, float(i * 104729 % 1000) - 500});
        most = std::max(most, GetMeshCount());
    }
    EXPECT_LT(most, 2000u);
}

TEST_F(TerrainChunkTreeTest, CopiesLetTheirMeshesGo) {
    Testing::AddLandscape(*m_scene, {16, 16, 4, 32}, GetHills);
    GetTerrain().settings.chunkSize = 4;
    Update({-200, 10, -200});
    auto copy = Ref<Scene>::Adopt(Scene::GetFactory()->CreateTemporaryScene());
    ASSERT_TRUE(copy->Copy(*m_scene));
    std::swap(m_scene, copy);
    Update({-200, 10, -200});
    for (int i = 0; i < 300; ++i) Update({200, 10, 200});
    EXPECT_EQ(GetMeshCount(), GetTree().GetActiveNodes().GetCount());
}

TEST_F(TerrainChunkTreeTest, ShowsWhatHasChanged) {
    Testing::AddLandscape(*m_scene, {4, 4, 8, 32}, [](float, float) { return 0; });
    Update({0, 1000, 0});
    const Node& root = GetTree().GetNodes()[GetTree().GetRoots()[0]];
    ASSERT_EQ(GetTree().GetActiveNodes().GetCount(), 1u);
    EXPECT_EQ(GetMesh(root)->GetBoundingBox().max.y, 0);
    GetTerrain().GetChunks()[5].geometryMap.Clear(30, {0, 1, 0});
    GetTerrain().UpdateChunkBoundingBoxAt(5);
    GetTerrain().SetChunkModifiedAt(5, TerrainChunk::kGeometryModified);
    Update({0, 1000, 0});
    EXPECT_EQ(GetMesh(root)->GetBoundingBox().max.y, 30);
    EXPECT_EQ(root.object->GetBoundingBox().max.y, 30);
    // While chunks are being removed, nothing is shown.
    GetTerrain().RemoveChunkAt(15);
    Update({0, 1000, 0});
    EXPECT_TRUE(GetTree().GetActiveNodes().IsEmpty());
}

}  // namespace Corvane::EngineCore
