#include "EngineCore/HighLevel/Scene/SceneSectorManager.h"

#include <gmock/gmock.h>

#include "tests/Support/House.h"
#include "tests/Support/Landscape.h"
#include "tests/Support/SceneTest.h"

namespace Corvane::EngineCore {

namespace {

using testing::ElementsAre;
using testing::Pair;
using testing::StartsWith;

constexpr uint32_t kNone = SceneSectorManager::kNone;

class SceneSectorManagerTest : public Testing::SceneTest {
protected:
    SceneSectorManagerTest() : m_boxes(*m_scene), m_sectors(*m_scene->GetSectorManager()) {}

    /// Two rooms of 64 by 32 metres, one behind the other along X. The wall between them can have a gap.
    void AddRooms(float gap = 0) {
        for (float y : {-0.5f, 8.5f}) m_boxes.AddWall({64, y, 16}, {128, 1, 32});
        const float width = 16 - gap / 2;
        for (float z : {width / 2, 32 - width / 2}) m_boxes.AddWall({64, 4, z}, {1, 8, width});
    }
    /// Whether a thing at one place may be seen from another one.
    bool IsSeen(const Vector3& eye, const Vector3& place) {
        Object* object = Add(0, place);
        const int sector = object->GetSector();
        m_scene->RemoveObject(object, false);
        const SceneSectorPVS* visible = m_sectors.GetVisibleSectors(eye);
        return !visible || visible->IsSectorVisible(sector);
    }
    std::string Save() {
        File file;
        file.OpenForSave((m_folder / "record").c_str());
        m_sectors.Save(file);
        file.Close();
        return m_folder.Read("record");
    }
    bool Load(const std::string& record, uint8_t version = 35) {
        m_folder.Write("record", record);
        File file;
        file.OpenForLoad((m_folder / "record").c_str());
        return m_sectors.Load(file, version);
    }

    /// The only line that reading a record logs, if any.
    std::string GetComplaint(const std::string& record) {
        Testing::LogCapture log;
        EXPECT_FALSE(Load(record));
        const auto lines = log.Take();
        return lines.size() == 1 ? lines[0].second : "";
    }

    Testing::Boxes m_boxes;
    SceneSectorManager& m_sectors;
};

}  // namespace

TEST_F(SceneSectorManagerTest, CutsTheSceneInHalves) {
    // Without a scene's shapes, there is one sector without an extent.
    ASSERT_TRUE(m_sectors.Sectorize());
    EXPECT_EQ(m_sectors.GetSectors().GetCount(), 1u);
    EXPECT_TRUE(m_sectors.GetSectors()[0].box.IsNull());

    m_boxes.AddWall({0, 2, 0}, {64, 4, 64});
    // The sky is no wall.
    m_boxes.Add({}, {2000, 2000, 2000}, GFXColor(0x0000FFFF));
    for (int i = 0; i < 3; ++i) m_boxes.Add({20.0f + float(i), 1, 20}, {1, 1, 1}, GFXColor(0x0000FFFF));
    const struct {
        uint16_t maxDepth;
        uint16_t minObjects;
        Vector3 minSize;
        bool isAdaptive;
        uint32_t leafCount;
    } kRows[] = {
        {0, 0, {16, 16, 16}, false, 1},
        {3, 0, {16, 16, 16}, false, 8},
        {10, 0, {16, 16, 16}, false, 16},
        {10, 0, {17, 16, 16}, false, 8},
        // Only the quarter with the small boxes is cut again.
        {10, 2, {16, 16, 16}, false, 5},
        // Along their sides.
        {10, 0, {16, 16, 16}, true, 3},
        // These don't take all memory.
        {65535, 0, {}, false, 1u << 14},
        {10, 0, {NAN, NAN, NAN}, false, 1},
    };
    for (const auto& row : kRows) {
        SCOPED_TRACE(row.leafCount);
        m_sectors.SetMaxDepth(row.maxDepth);
        m_sectors.SetMinLeafObjects(row.minObjects);
        m_sectors.SetMinLeafSize(row.minSize);
        m_sectors.SetUseAdaptiveSplits(row.isAdaptive);
        ASSERT_TRUE(m_sectors.Sectorize());
        EXPECT_EQ(m_sectors.GetLeafCount(), row.leafCount);
        EXPECT_EQ(m_sectors.GetSectors().GetCount(), 2 * row.leafCount - 1);
    }
}

TEST_F(SceneSectorManagerTest, KnowsWhatWallsHide) {
    const Vector3 eye(5, 1, 16), front(60, 1, 16), back(120, 1, 16);
    AddRooms();
    // Nobody has a sector before it matters.
    ASSERT_TRUE(m_sectors.Sectorize());
    EXPECT_EQ(Add(0, back)->GetSector(), -1);
    ASSERT_TRUE(m_sectors.RebuildPVS());
    EXPECT_EQ(m_sectors.GetProgress(), 1);
    EXPECT_EQ(m_sectors.GetProgressAction(), "Complete");
    EXPECT_TRUE(IsSeen(eye, front));
    EXPECT_FALSE(IsSeen(eye, back));
    EXPECT_FALSE(IsSeen(back, eye));
    EXPECT_TRUE(IsSeen(back, {70, 1, 16}));
    EXPECT_GT(m_sectors.ComputePVSAverageGain(), 0.2f);
    // What is across a cut, or outside, belongs to no leaf.
    EXPECT_EQ(Add(0, {64, 1, 5})->GetSector(), 0);
    EXPECT_EQ(Add(0, {64, 50, 5})->GetSector(), -1);
    // Above the roof, one looks over the walls.
    EXPECT_TRUE(IsSeen({5, 20, 16}, back));

    m_scene->RemoveAllObjects();
    AddRooms(0.5f);
    ASSERT_TRUE(m_sectors.RebuildPVS());
    EXPECT_TRUE(IsSeen(eye, back));
    EXPECT_TRUE(IsSeen(back, eye));

    // Without walls, there is nothing to hide behind.
    m_scene->RemoveAllObjects();
    m_boxes.Add({64, 4, 16}, {128, 8, 32}, GFXColor(0xFFFFFFFF));
    ASSERT_TRUE(m_sectors.RebuildPVS());
    EXPECT_EQ(m_sectors.ComputePVSAverageGain(), 0);
    m_sectors.ClearPVS();
    EXPECT_EQ(m_sectors.GetVisibleSectors(eye), nullptr);
}

TEST_F(SceneSectorManagerTest, LooksOnlyFromWhereTheCameraCanBe) {
    AddRooms();
    m_sectors.SetPVSComputationArea({{-9999, -9999, -9999}, {20, 9999, 9999}});
    ASSERT_TRUE(m_sectors.RebuildPVS());
    EXPECT_FALSE(IsSeen({5, 1, 16}, {120, 1, 16}));
    EXPECT_TRUE(IsSeen({120, 1, 16}, {5, 1, 16}));
    // A leaf outside sees itself only.
    const SceneSectorPVS& set = m_sectors.GetSectors()[m_sectors.FindSector({120, 1, 16})].visibilitySet;
    uint32_t count = 0;
    for (uint32_t i = 0; i < m_sectors.GetSectors().GetCount(); ++i)
        count += m_sectors.GetSectors()[i].IsLeaf() && set.IsSectorVisible(i);
    EXPECT_EQ(count, 1u);
}

TEST_F(SceneSectorManagerTest, CanBeStopped) {
    m_boxes.AddWall({}, {40, 4, 4});
    EXPECT_FALSE(m_sectors.RebuildPVS()) << "Three sectors are too few";
    AddRooms();
    static SceneSectorManager* s_sectors;
    s_sectors = &m_sectors;
    m_sectors.SetProgressCallback([] {
        if (s_sectors->GetProgressStep() > 5) s_sectors->StopProgress();
    });
    EXPECT_FALSE(m_sectors.RebuildPVS());
    EXPECT_EQ(m_sectors.GetProgressAction(), "Cancelled");
    EXPECT_GT(m_sectors.GetLeafCount(), 8u);
    EXPECT_EQ(m_sectors.GetVisibleSectors({5, 1, 16}), nullptr);
    m_sectors.SetProgressCallback(nullptr);
    EXPECT_TRUE(m_sectors.RebuildPVS());
}

TEST_F(SceneSectorManagerTest, HillsHideToo) {
    const auto look = [&](float hill) {
        m_scene->DestroyTerrain();
        Testing::AddLandscape(*m_scene, {.columns = 10, .rows = 2, .cells = 8, .chunkWidth = 16},
                              [=](float x, float) { return std::abs(x) < 17 ? hill : 0; });
        // From the ground, not from the air above it.
        m_sectors.SetPVSComputationArea({{-9999, -9999, -9999}, {9999, 2, 9999}});
        EXPECT_TRUE(m_sectors.RebuildPVS());
        return IsSeen({-75, 1, 0}, {75, 1, 5});
    };
    EXPECT_TRUE(look(1));
    EXPECT_FALSE(look(20));
    // Blocks of land are as large as they are, whether or not they have a mesh yet.
    const auto copy = Ref<Scene>::Adopt(Scene::GetFactory()->CreateTemporaryScene());
    copy->Copy(*m_scene);
    for (const Scene* scene : {m_scene.Get(), copy.Get()}) {
        for (const TerrainChunkTree::Node& node : scene->GetTerrain()->GetChunkTree().GetNodes()) {
            ASSERT_GE(node.object->GetSector(), 0);
            const Box& sector = m_sectors.GetSectors()[uint32_t(node.object->GetSector())].box;
            EXPECT_TRUE(sector.Contains(node.boundingBox.min) && sector.Contains(node.boundingBox.max));
        }
    }
    float height = 0;
    EXPECT_TRUE(m_sectors.FindTerrainHeightMaxInBox({{-50, -50, -50}, {50, 50, 50}}, height));
    EXPECT_EQ(height, 20);
    EXPECT_FALSE(m_sectors.FindTerrainHeightMaxInBox({{-5, -50, -50}, {5, 50, 50}}, height));
    // The root is a tenth higher and deeper than the land.
    EXPECT_EQ(m_sectors.GetSectors()[0].box.max.y, 22);
    // What is beside it has no sector, when that is wanted.
    m_boxes.AddWall({500, 30, 0}, {10, 10, 10});
    for (const bool isConstrained : {false, true}) {
        m_sectors.SetConstraintToTerrainHBounds(isConstrained);
        m_sectors.Sectorize();
        EXPECT_EQ(m_sectors.GetSectors()[0].box.max, Vector3(isConstrained ? 80 : 505, 35, 16));
    }
}

TEST_F(SceneSectorManagerTest, ComesBackFromItsRecord) {
    AddRooms();
    m_sectors.SetMaxDepth(7);
    m_sectors.SetMinLeafObjects(1);
    m_sectors.SetUseAdaptiveSplits(false);
    m_sectors.SetPVSComputationResolution(2);
    EXPECT_EQ(m_sectors.GetPVSComputationResolution(), 4);
    m_sectors.SetPVSComputationArea({{-1, -2, -3}, {400, 5, 600}});
    m_sectors.SetMinLeafObjects(0);
    ASSERT_TRUE(m_sectors.RebuildPVS());
    const std::string record = Save();
    const float gain = m_sectors.ComputePVSAverageGain();
    const uint32_t leafCount = m_sectors.GetLeafCount();

    const auto other = Ref<Scene>::Adopt(Scene::GetFactory()->CreateTemporaryScene());
    other->Copy(*m_scene);
    m_sectors.Clear();
    EXPECT_NE(Save(), record);
    ASSERT_TRUE(Load(record));
    EXPECT_EQ(Save(), record);
    EXPECT_EQ(m_sectors.GetLeafCount(), leafCount);
    EXPECT_EQ(m_sectors.ComputePVSAverageGain(), gain);
    EXPECT_EQ(other->GetSectorManager()->ComputePVSAverageGain(), gain);
    EXPECT_FALSE(IsSeen({5, 1, 16}, {120, 1, 16}));

    // Older scenes have neither flags nor what visibility sets are computed from.
    m_sectors.SetPVSComputationResolution(9);
    m_sectors.SetPVSComputationArea({{-9, -9, -9}, {999, 999, 999}});
    std::string oldRecord = record;
    ASSERT_TRUE(Load(oldRecord.erase(20, 28), 34));
    EXPECT_EQ(m_sectors.GetPVSComputationResolution(), 9);
    EXPECT_EQ(m_sectors.GetPVSComputationArea().max.x, 999);
    m_sectors.SetUseAdaptiveSplits(true);
    ASSERT_TRUE(Load(oldRecord.erase(0, 4), 29));
    EXPECT_TRUE(m_sectors.UseAdaptiveSplits());
    EXPECT_EQ(m_sectors.ComputePVSAverageGain(), gain);
    // One without sectors leaves those that are there.
    ASSERT_TRUE(Load(record.substr(0, 48) + std::string(4, '\0')));
    EXPECT_EQ(m_sectors.GetLeafCount(), leafCount);
}

TEST_F(SceneSectorManagerTest, ObjectsNameNoSectorsThatAreGone) {
    AddRooms();
    const Object* object = Add(0, {120, 1, 16});
    const auto other = Ref<Scene>::Adopt(Scene::GetFactory()->CreateTemporaryScene());
    ASSERT_TRUE(m_sectors.RebuildPVS());
    const std::string record = Save();
    const int sector = object->GetSector();
    ASSERT_GT(sector, 0);
    m_sectors.Clear();
    EXPECT_EQ(object->GetSector(), -1);
    ASSERT_TRUE(Load(record));
    EXPECT_EQ(object->GetSector(), sector);
    EXPECT_FALSE(Load(record.substr(0, 60)));
    EXPECT_EQ(object->GetSector(), -1);
    ASSERT_TRUE(Load(record));
    ASSERT_TRUE(m_sectors.Copy(*other->GetSectorManager()));
    EXPECT_EQ(object->GetSector(), -1);
}

TEST_F(SceneSectorManagerTest, SkipsDamagedRecords) {
    AddRooms();
    ASSERT_TRUE(m_sectors.RebuildPVS());
    const std::string record = Save();
    // The count of sectors is followed by the root, and that by its first child.
    constexpr size_t kCount = 48, kRoot = 52, kChild = kRoot + 45;
    const struct {
        const char* what;
        size_t offset;
        uint32_t value;
    } kDamages[] = {
        {"more sectors than there is room for", kCount, 0x7FFFFFFF},
        {"a root that is its own child", kRoot + 4, 0},
        {"a child behind the last one", kRoot + 4, 5000},
        {"a second child elsewhere", kRoot + 8, 1},
        {"a cut along no axis", kRoot + 12, 4},
        {"a visibility set of another size", kRoot + 17, 1},
        {"a parent behind its child", kChild, 1},
    };
    for (const auto& damage : kDamages) {
        std::string damaged = record;
        std::memcpy(&damaged[damage.offset], &damage.value, sizeof(damage.value));
        EXPECT_THAT(GetComplaint(damaged), StartsWith("Skipping the damaged sectors of '")) << damage.what;
        EXPECT_EQ(m_sectors.GetSectors().GetCount(), 0u);
        EXPECT_EQ(m_sectors.FindSector({5, 1, 16}), kNone);
    }
    for (size_t size = kRoot; size < record.size(); size += 5)
        EXPECT_THAT(GetComplaint(record.substr(0, size)), StartsWith("Skipping the damaged sectors of '"));

    // The scene is cut anew.
    Testing::LogCapture log;
    m_sectors.OnSceneLoaded();
    EXPECT_THAT(log.Take(), ElementsAre(Pair(3, "Sectorizing scene 'Level'"),
                                        Pair(0, StartsWith("Scene 'Level' successfully sectorized ("))));
    m_sectors.OnSceneLoaded();
    EXPECT_THAT(log.Take(), ElementsAre());

    std::minstd_rand random;
    for (int i = 0; i < 2000; ++i) {
        std::string damaged = record;
        for (int k = 0; k < 3; ++k) damaged[kRoot + random() % (record.size() - kRoot)] = char(random());
        Load(damaged);
        for (const Object* object : m_scene->GetObjectList(Object::kTypeShape)) {
            m_sectors.UpdateObject(const_cast<Object*>(object));
            m_sectors.AreSectorsOverlapping(object->GetSector(), 0);
            IsSeen({float(random() % 128), 1, 16}, {120, 1, 16});
        }
    }
}

}  // namespace Corvane::EngineCore
