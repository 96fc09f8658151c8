#include "EngineCore/HighLevel/Navigation/NAVController.h"
#include "tests/Support/Landscape.h"
#include "tests/Support/Navigation.h"
#include "tests/Support/OverlayTest.h"

namespace Corvane::EngineCore {

using Edition = SceneEditionManager;
using Testing::Extent;
using Testing::Picture;

namespace {

class RendererEditionManagerSceneTest : public Testing::OverlayTest {
protected:
    Terrain& AddGround(uint8_t cells) {
        Terrain& terrain = Testing::AddLandscape(*m_scene, {.columns = 2, .cells = cells, .chunkWidth = 2},
                                                 [](float, float) { return 0; });
        terrain.settings.chunkSize = cells;
        terrain.settings.emissive = GFXColor(0x202020FF);
        return terrain;
    }
};

}  // namespace

TEST_F(RendererEditionManagerSceneTest, GridIsSeenBeforeAnyBackgroundAndAboveTheGround) {
    LookAtGround();
    GetEdition().grid = {.cellSize = 1, .cellCount = 2};
    GetEdition().SetDisplayFilter(Edition::kDisplayFilterGrid);
    EXPECT_EQ(DrawExtent(), Extent(-2, -2, 2, 2));
    for (const auto& [background, line] : {std::pair(0x000000FF, 0x737373FF), {0xFFFFFFFF, 0x828282FF}}) {
        m_scene->GetSettings().background.color = GFXColor(background);
        EXPECT_TRUE(HasColor(Draw(), 1.5f, 0, line)) << std::hex << background;
    }
    AddShape(CreateBox({8, 0.1f, 8}), CreateMaterial(GFXColor(0x008000FF)), {0, -0.2f, 0});
    EXPECT_TRUE(HasColor(Draw(), 1.5f, 0, 0x828282FF)) << "the ground hides it";
    GetEdition().AddDisplayFilter(Edition::kDisplayFilterGridAxes);
    EXPECT_TRUE(HasColor(Draw(), 1.5f, 0, 0xFF0000FF));
}

TEST_F(RendererEditionManagerSceneTest, NavigationNodesTellWhatTheyAre) {
    LookAtGround();
    SceneNavigationManager& mesh = *m_scene->GetNavigationManager();
    Testing::LoadNodes(mesh, {{-2, 0, -1},
                              {-1, 0, -1},
                              {0, 0, -1},
                              {1, 0, -1},
                              {-2, 0, 0},
                              {-1, 0, 0},
                              {0, 0, 0},
                              {1, 0, 0},
                              {-2, 0, 1},
                              {-1, 0, 1},
                              {0, 0, 1},
                              {1, 0, 1}});
    const auto find = [&](float x, float z) { return mesh.FindNearestNode({x, 0, z}); };
    mesh.SelectNode(find(-2, -1), true);
    mesh.SetNodeOccupied(find(1, -1), true);
    mesh.EnableNode(find(1, 1), false);
    EXPECT_EQ(DrawExtent(), Extent());
    GetEdition().SetDisplayFilter(Edition::kDisplayFilterNavigation);
    const Picture picture = Draw();
    EXPECT_EQ(Extent(picture), Extent(-2, -1, 1, 1));
    const struct {
        float x, z;
        uint32_t color;
    } nodes[] = {{-2, -1, 0xFF0000FF},
                 {1, -1, 0xFF00FFFF},
                 {1, 1, 0x404040FF},
                 {0, 1, 0x00FF00FF},
                 {0, 0, 0xFFFF00FF}};
    for (const auto& [x, z, color] : nodes) EXPECT_TRUE(HasColor(picture, x, -z, color)) << x << ", " << z;
}

TEST_F(RendererEditionManagerSceneTest, NodesLeaveSelectedFacesBehindWhatHidesThem) {
    constexpr uint32_t kWall = 0x208020FF;
    Object* shape = AddShape(CreateBox({1, 1, 1}), CreateMaterial(GFXColor(0x000000FF)), {0, 0, -2});
    AddShape(CreateBox({3, 3, 1}), CreateMaterial(GFXColor(0x104010FF)), {0, 0, 0});
    GetEdition().SelectObject(shape, true);
    GetEdition().SetSelectionFilter(Edition::kSelectFaces);
    GetEdition().picked.object = shape;
    GetEdition().picked.meshSubset = 0;
    for (uint32_t face = 0; face < 12; ++face) GetEdition().ToggleObjectFaceSelection(0, face);
    Testing::LoadNodes(*m_scene->GetNavigationManager(), {{4, 0, 0}});
    for (const uint32_t filter : {0u, uint32_t(Edition::kDisplayFilterNavigation)}) {
        GetEdition().SetDisplayFilter(filter);
        EXPECT_TRUE(HasColor(Draw(), 0.2f, 0.1f, kWall)) << filter;
    }
}

TEST_F(RendererEditionManagerSceneTest, PathsLeadAlongTheirNodesWhileTheseAreThere) {
    LookAtGround();
    SceneNavigationManager& mesh = *m_scene->GetNavigationManager();
    Testing::LoadMap(mesh, {"...", "##.", "##."});
    Object* object = AddVisible(0, {});
    object->CreateNAVController();
    NAVController& walker = *object->GetNAVController();
    walker.SetCurrentNode(mesh.FindNearestNode({0, 0, 0}));
    walker.SetTargetNode(mesh.FindNearestNode({2, 0, 2}));
    walker.RunOneFrame(0.01f, nullptr);
    ASSERT_GT(walker.GetPath().GetCount(), 2u);
    GetEdition().SetDisplayFilter(Edition::kDisplayFilterNavigation);
    EXPECT_TRUE(HasColor(Draw(), 2, -1.5f, 0xFF00FFFF));
    // The controller doesn't know of it yet.
    Testing::LoadMap(mesh, {"."});
    EXPECT_EQ(DrawExtent(), Extent(0, 0, 0, 0.05f));
}

TEST_F(RendererEditionManagerSceneTest, SectorsAreThoseOfTheSelection) {
    LookAtGround();
    SceneSectorManager& sectors = *m_scene->GetSectorManager();
    sectors.SetPVSComputationArea({});
    sectors.SetMinLeafSize({0.4f, 0.4f, 0.4f});
    sectors.SetMaxDepth(4);
    const Ref<GFXMesh> wall = CreateBox({0.5f, 0.5f, 0.5f});
    Object* objects[3];
    const float places[] = {-2, 2, 2};
    for (int i = 0; i < 3; ++i) {
        objects[i] = AddShape(wall, nullptr, {places[i], 0, 0});
        objects[i]->GetShapeAttributes()->GetMeshInstance()->SetOpacity(0);
        objects[i]->GetShapeAttributes()->GetMeshInstance()->SetOption(GFXMeshInstance::kIsInSectors, true);
    }
    sectors.SetPVSComputationResolution(4);
    ASSERT_TRUE(sectors.RebuildPVS());
    GetEdition().SetDisplayFilter(Edition::kDisplayFilterSectors);
    const Extent whole = DrawExtent();
    EXPECT_LT(whole.left, -2);
    EXPECT_GT(whole.right, 2);
    GetEdition().SelectObject(objects[1], true);
    const Picture one = Draw();
    EXPECT_GT(Extent(one).left, -1);
    EXPECT_EQ(Extent(one).right, whole.right);
    GetEdition().SelectObject(objects[2], true);
    EXPECT_TRUE(Testing::Screen::IsSame(Draw(), one)) << "the sector is drawn twice";
    GetEdition().ClearObjectSelection(true);
    GetEdition().SelectObject(AddVisible(0, {0, 99, 0}), true);
    EXPECT_EQ(DrawExtent(), Extent()) << "the object has no sector";
}

TEST_F(RendererEditionManagerSceneTest, MasksOfAnySizeShowWhereMaterialsAre) {
    LookAtGround();
    Terrain& terrain = AddGround(8);
    terrain.GetMaterialLayers().Add({});
    TerrainMasks& masks = terrain.GetMaterialLayers()[0].masks;
    masks.AddEmpty(0);
    masks.AddEmpty(1);
    Edition& edition = GetEdition();
    edition.paintBrush.mode = Edition::kPaintMaterialMask;
    edition.terrainMaterialLayers.Set(0, true);
    edition.terrainMaterialLayers.Set(7, true);
    for (const uint32_t chunk : {0u, 1u, 9u}) edition.terrainChunks.Set(chunk, true);
    // Over dark ground.
    constexpr uint32_t kWhite = 0xDFDFDFFF, kBlack = 0x202020FF;
    for (const uint8_t cells : {8, 32}) {
        terrain.settings.chunkSize = cells;
        for (const uint8_t size : {4, 33, 200}) {
            // White on the side of high X, and of low Z.
            TerrainMaskMap& mask = *masks.Get(0);
            mask.SetSize(size);
            for (uint32_t i = 0; i < size; ++i) {
                for (uint32_t k = 0; k < size; ++k)
                    mask.GetValues()[i * size + k] = i >= size / 2u && k < size / 2u ? 255 : 0;
            }
            const Picture picture = Draw();
            EXPECT_TRUE(HasColor(picture, -0.25f, 0.75f, kWhite)) << int(cells) << " " << int(size);
            EXPECT_TRUE(HasColor(picture, -1.75f, 0.75f, kBlack)) << int(cells) << " " << int(size);
            EXPECT_TRUE(HasColor(picture, -0.25f, -0.75f, kBlack)) << int(cells) << " " << int(size);
            EXPECT_TRUE(HasColor(picture, 1, 0, kWhite)) << "no values stand for the whole chunk";
        }
    }
}

TEST_F(RendererEditionManagerSceneTest, RoadsAreAsWideAsTheyAre) {
    LookAtGround();
    Terrain& terrain = AddGround(8);
    terrain.settings.emissive = GFXColor(0x202020FF);
    TerrainRoadLayer layer;
    layer.innerWidth = 0.5f;
    layer.AddCurve().AddPoint({0, 0, 0});
    layer.curves[0].AddPoint({3, 0, 0});
    layer.AddCurve().AddPoint({-2, 0, 0});
    layer.AddCurve();
    terrain.GetRoadLayers().Add(layer);
    GetEdition().terrainRoadLayers.Set(3, true);
    const Extent ground = DrawExtent();
    GetEdition().terrainRoadLayers.Set(0, true);
    EXPECT_EQ(ground, Extent(-2, -1, 2, 1));
    EXPECT_EQ(DrawExtent(), Extent(-2, -1, 3, 1));
    EXPECT_TRUE(HasColor(Draw(), 2.6f, 0.5f, 0xFFFF44FF));
}

TEST_F(RendererEditionManagerSceneTest, TagsStandAtTheirObjects) {
    ChooseFont();
    GetEdition().SetDisplayFilter(Edition::kDisplayFilterTags | Edition::kDisplayFilterLights);
    m_scene->AddObjectTag("Hidden", AddVisible(Object::kTypeSensor, {-2, -1, 0})->GetID());
    m_scene->AddObjectTag("Behind", AddVisible(Object::kTypeLight, {0, 0, 20})->GetID());
    EXPECT_EQ(DrawExtent(), Extent());
    m_scene->AddObjectTag("Lamp", AddVisible(Object::kTypeLight, {2, 1, 0})->GetID());
    for (const int rotation : {0, 180}) {
        GFXDevice::GetInstance()->SetViewportRotation(rotation);
        const Extent extent = DrawExtent();
        const float side = rotation ? -1 : 1;
        EXPECT_NEAR((extent.left + extent.right) / 2, 2 * side, 0.1f);
        EXPECT_NEAR((extent.bottom + extent.top) / 2, 1 * side, 0.1f);
    }
    GFXDevice::GetInstance()->SetViewportRotation(0);
}

}  // namespace Corvane::EngineCore
