#include <gmock/gmock.h>

#include "tests/Support/EditionTest.h"

namespace Corvane::EngineCore {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;
using std::string_literals::operator""s;

class SceneEditionLayersTest : public Testing::EditionTest {
protected:
    std::vector<uint32_t> GetObjects(uint32_t layer) const {
        return GetIDs(m_edition.GetLayer(layer)->objects);
    }
    uint16_t AddLayer() {
        uint16_t layer = 0;
        EXPECT_TRUE(m_edition.AddLayer(layer));
        return layer;
    }
    void LoadContent(const std::string& content) {
        File file;
        ASSERT_TRUE(file.OpenForLoad(m_folder.Write("section", content).c_str()));
        EXPECT_TRUE(m_edition.Load(file, 35));
    }
    std::string SaveContent() {
        File file;
        const String path = (m_folder / "section").c_str();
        EXPECT_TRUE(file.OpenForSave(path) && m_edition.Save(file) && file.Close());
        return m_folder.Read("section");
    }

    SceneEditionManager& m_edition = GetEdition();
};

}  // namespace

TEST_F(SceneEditionLayersTest, HaveReadableColors) {
    constexpr uint32_t kNewColors[] = {0x575757FF, 0x57CC57FF, 0x5757CCFF, 0x575700FF, 0x577A8AFF};
    for (const uint32_t color : kNewColors) {
        EXPECT_EQ(m_edition.GetLayerColor(uint16_t(m_edition.GetLayerCount() - 1)), GFXColor(color));
        AddLayer();
    }
    EXPECT_EQ(m_edition.GetLayerColor(7), GFXColor(0x808080FF));
    EXPECT_FALSE(m_edition.SetLayerColor(7, GFXColor(0)));
    constexpr uint32_t kColors[][2] = {{0x000000FF, 0x101010FF},
                                       {0xFFFFFF80, 0xEFEFEFFF},
                                       {0x808080FF, 0x808080FF},
                                       {0x10101000, 0x101010FF},
                                       {0xFF000000, 0xFF0000FF}};
    for (const auto& [color, stored] : kColors) {
        EXPECT_TRUE(m_edition.SetLayerColor(0, GFXColor(color)));
        EXPECT_EQ(m_edition.GetLayerColor(0), GFXColor(stored));
    }
}

TEST_F(SceneEditionLayersTest, HoldEachObjectOnce) {
    Object *a = Add(), *b = Add();
    const uint16_t second = AddLayer(), third = AddLayer();
    m_edition.SetDefaultLayer(third);
    m_edition.SetDefaultLayer(99);
    Object* c = Add();
    EXPECT_EQ(m_edition.GetObjectLayer(c), third);
    EXPECT_TRUE(m_edition.SetObjectLayer(a, second));
    EXPECT_TRUE(m_edition.SetObjectLayer(b, second));
    EXPECT_TRUE(m_edition.SetObjectLayer(a, second));
    EXPECT_FALSE(m_edition.SetObjectLayer(nullptr, second));
    EXPECT_FALSE(m_edition.SetObjectLayer(Make(0, 9), second));
    EXPECT_THAT(GetObjects(second), ElementsAre(1, 2));

    m_edition.SetLayerName(second, "Second");
    m_edition.SetLayerFreeze(second, true);
    EXPECT_TRUE(m_edition.IsObjectFrozen(a) && !m_edition.IsObjectFrozen(c));
    m_edition.SwapLayers(0, second);
    m_edition.SwapLayers(0, 99);
    EXPECT_EQ(m_edition.GetLayer(0)->name, "Second");
    EXPECT_EQ(m_edition.GetObjectLayer(a), 0);
    EXPECT_TRUE(m_edition.IsObjectFrozen(a));

    // The default layer takes over what others held, and can't go.
    m_edition.RemoveLayer(0);
    EXPECT_EQ(m_edition.GetDefaultLayer(), 1);
    EXPECT_EQ(m_edition.GetObjectLayer(c), 1);
    EXPECT_THAT(GetObjects(1), ElementsAre(3, 1, 2));
    m_edition.RemoveLayer(1);
    EXPECT_EQ(m_edition.GetLayerCount(), 2);
    m_edition.RemoveAllLayers();
    EXPECT_EQ(m_edition.GetLayerCount(), 1);
    EXPECT_THAT(GetObjects(0), ElementsAre(3, 1, 2));
    EXPECT_EQ(m_edition.GetObjectLayer(b), 0);
}

TEST_F(SceneEditionLayersTest, SectionHasAFixedForm) {
    Add();
    m_edition.SetLayerName(0, "L");
    m_edition.grid = {.cellSize = 2, .cellCount = 5};
    m_edition.prelighting.terrainAmbientOcclusionDistance = 0.5f;
    m_edition.SetSelectionFilter(SceneEditionManager::kSelectFaces);
    const std::string content = SaveContent();
    EXPECT_EQ(content.substr(0, 17), "\x08\0\0\0\0\xFF\x27\x26\0\5\0\0\0\0\0\0\x40"s);
    EXPECT_EQ(content.substr(17, 4), "\0\0\x20\x41"s);
    EXPECT_EQ(content.substr(55), "\0\0\0\x3F\0\0\1\0\1\0\0\0L\xFF\x57\x57\x57\0\0\0\0\1\0\0\0\1\0\0\0\1"s);
}

TEST_F(SceneEditionLayersTest, OldSectionsHoldLess) {
    Add();
    const Object* second = Add();
    m_edition.grid.cellCount = 7;
    LoadContent("\0\3\0\0\0\0\0\0\0"s);
    EXPECT_EQ(m_edition.GetSelectionFilter(), SceneEditionManager::kSelectCameras + 2);
    EXPECT_EQ(m_edition.GetDisplayFilter(), 0x200000u);
    EXPECT_EQ(m_edition.grid.cellCount, 7u);

    // One more layer with the second object and one that is not there.
    const std::string layers =
        "\1\0\2\0"
        "\0\0\0\0\xFF\x57\x57\x57\0\0\0\0\0\0\0\0"
        "\1\0\0\0N\xFF\x57\x57\x57\2\0\0\0\2\0\0\0\7\0\0\0\2\0\0\0"s;
    const std::string begin(50, '\0');
    for (const auto& [version, rest] : {std::pair('\5', ""s), std::pair('\7', "\0\0\0\x40\0\0\0\x3F"s)}) {
        m_edition.RemoveAllLayers();
        LoadContent(version + begin + rest + layers);
        ASSERT_EQ(m_edition.GetLayerCount(), 2);
        EXPECT_EQ(m_edition.GetDefaultLayer(), 1);
        EXPECT_EQ(m_edition.GetLayer(1)->name, "N");
        EXPECT_THAT(GetObjects(0), ElementsAre(1));
        EXPECT_THAT(GetObjects(1), ElementsAre(2));
        EXPECT_TRUE(m_edition.IsObjectFrozen(second));
        EXPECT_TRUE(m_edition.prelighting.useBackfaceRayCasting);
    }
    EXPECT_EQ(m_edition.prelighting.terrainAmbientOcclusionAmount, 2);
}

TEST_F(SceneEditionLayersTest, DamagedSectionsDoNoHarm) {
    Add();
    m_edition.SetLayerName(0, "L");
    AddLayer();
    const std::string content = SaveContent();
    Testing::LogCapture log;
    for (size_t size = 0; size < content.size() - 1; ++size) {
        m_edition.RemoveAllLayers();
        LoadContent(content.substr(0, size));
    }
    // A count of objects that nobody can have, and a default layer that is not there.
    std::string damaged = content;
    damaged.replace(76, 4, "\xFF\xFF\xFF\xFF");
    damaged[59] = 9;
    log.Take();
    m_edition.RemoveAllLayers();
    LoadContent(damaged);
    EXPECT_THAT(log.Take(), ElementsAre(Pair(3, testing::HasSubstr("are damaged"))));
    EXPECT_THAT(GetObjects(0), ElementsAre(1));
    EXPECT_EQ(m_edition.GetDefaultLayer(), 0);
}

TEST_F(SceneEditionLayersTest, SurviveFilesAndCopies) {
    Object *group = Add(Object::kTypeGroup), *member = Add(), *other = Add();
    group->GetGroupAttributes()->AddSubObject(member, false);
    const uint16_t layer = AddLayer();
    m_edition.SetLayerName(layer, "Second");
    m_edition.SetLayerHide(layer, true);
    m_edition.SetDefaultLayer(layer);
    m_edition.SetObjectLayer(other, layer);
    m_edition.SetObjectLayer(member, layer);
    m_edition.SelectObject(group, true);
    m_edition.grid.cellCount = 7;
    m_edition.prelighting.useBackfaceRayCasting = false;
    ASSERT_TRUE(m_scene->Save());

    const auto copy = Ref<Scene>::Adopt(Scene::GetFactory()->CreateTemporaryScene("Copy"));
    copy->CreateObject(Object::kTypeDummy);
    ASSERT_TRUE(copy->Copy(*m_scene));
    const std::string content = SaveContent();
    ASSERT_TRUE(m_scene->Reload());
    EXPECT_EQ(SaveContent(), content);
    EXPECT_EQ(m_edition.GetSelectedObjectCount(), 2u);
    EXPECT_TRUE(m_edition.IsObjectSelected(m_scene->GetObjectWithID(2)));

    const SceneEditionManager& copied = *SceneEditionManager::Get(copy);
    EXPECT_EQ(copied.GetDefaultLayer(), layer);
    EXPECT_EQ(copied.GetSelectedObjectCount(), 0u);
    EXPECT_EQ(copied.grid.cellCount, 7u);
    for (uint32_t i = 0; i < 2; ++i) {
        EXPECT_EQ(GetIDs(copied.GetLayer(i)->objects), GetObjects(i));
        EXPECT_EQ(copied.GetLayer(i)->name, m_edition.GetLayer(i)->name);
        EXPECT_EQ(copied.GetLayer(i)->flags, m_edition.GetLayer(i)->flags);
        for (const Object* object : copied.GetLayer(i)->objects) EXPECT_EQ(copied.GetObjectLayer(object), i);
    }
}

}  // namespace Corvane::EngineCore
