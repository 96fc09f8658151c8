#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/LowLevel/Graphics/GFXMeshGenerator.h"
#include "tests/Support/Landscape.h"
#include "tests/Support/SceneTest.h"

namespace Corvane::EngineCore {

namespace {

class Terrain_VegetationTest : public Testing::SceneTest {
protected:
    Terrain_VegetationTest() : m_camera(Add(Object::kTypeCamera)) {
        Testing::AddLandscape(*m_scene, {4, 4, 8, 32}, [](float, float) { return 0; });
        GetTerrain().GetVegetationLayers().AddEmpty(3);
        for (TerrainVegetationLayer& layer : GetTerrain().GetVegetationLayers()) layer.viewDistance = 50;
    }
    Terrain& GetTerrain() const { return *m_scene->GetTerrain(); }
    TerrainVegetationLayer& GetLayer(uint32_t layer) const {
        return GetTerrain().GetVegetationLayers()[layer];
    }
    /// Sows a plant where it is in the world.
    void AddPlant(uint32_t layer, const Vector3& place, float scale = 1) {
        uint32_t chunk;
        ASSERT_TRUE(GetTerrain().GetContainingChunk(chunk, place, true));
        GetTerrain().AddChunkVegetationLayerInfluence(chunk, layer);
        const Vector3 origin =
            GetTerrain().GetChunks()[chunk].object->GetTransform().ComputeGlobalTranslation();
        ASSERT_TRUE(GetTerrain().AddChunkVegetationAnchor(chunk, layer, place - origin, {1, 0, 0}, {0, 1, 0},
                                                          {0, 0, 1}, scale, GFXColor(0xAABBCC00)));
    }
    /// Looks along Z, from the middle of the land.
    void Update() {
        m_camera->GetTransform().SetTranslation({0, 0, 0}, Space::kGlobal);
        m_camera->GetTransform().Target({0, 0, 100}, {0, 1, 0}, 1, Space::kGlobal);
        m_camera->Update(true);
        m_camera->GetCameraAttributes()->ComputeMatrices();
        GetTerrain().Update(m_camera);
    }
    /// Where the drawn plants stand on the way of the camera.
    std::vector<float> GetPlaces(uint32_t layer) const {
        std::vector<float> places;
        for (const GFXEntityAnchor& anchor : GetLayer(layer).GetDrawnInstances())
            places.push_back(anchor.placement.GetTranslation().z);
        return places;
    }

    Object* const m_camera;
};

using Places = std::vector<float>;

}  // namespace

TEST_F(Terrain_VegetationTest, ShowsWhatIsSeenTheFarthestFirst) {
    for (const float z : {20.f, 45.f, 5.f, 33.f, 51.f, 60.f}) AddPlant(0, {0, 0, z});
    AddPlant(0, {60, 0, 5});
    Update();
    EXPECT_EQ(GetPlaces(0), (Places{45, 33, 20, 5}));
    GetLayer(0).maxVisibleInstances = 2;
    EXPECT_EQ(GetPlaces(0), (Places{20, 5}));
    GetLayer(0).maxVisibleInstances = 0;
    EXPECT_EQ(GetPlaces(0), Places());
    GetLayer(0).maxVisibleInstances = 10;
    const auto expectNone = [&](auto change) {
        const TerrainVegetationLayer old = GetLayer(0);
        change(GetLayer(0));
        Update();
        EXPECT_EQ(GetPlaces(0), Places());
        GetLayer(0) = old;
    };
    expectNone([](TerrainVegetationLayer& layer) { layer.flags = TerrainVegetationLayer::kHidden; });
    expectNone([](TerrainVegetationLayer& layer) { layer.viewDistance = 0; });
    expectNone([](TerrainVegetationLayer& layer) { layer.viewDistance = std::nanf(""); });
    expectNone([](TerrainVegetationLayer& layer) { layer.type = TerrainVegetationLayer::kMesh; });
    expectNone([](TerrainVegetationLayer& layer) { layer.type = 7; });
    Update();
    EXPECT_EQ(GetPlaces(0), (Places{45, 33, 20, 5}));
}

/// As a damaged file may tell.
TEST_F(Terrain_VegetationTest, EndlessDistancesAreFar) {
    GetLayer(0).viewDistance = 1e30f;
    GetLayer(0).size = {1e30f, 1};
    for (int i = 0; i < 2; ++i) AddPlant(0, {0, 0, 10});
    uint32_t chunk;
    ASSERT_TRUE(GetTerrain().GetContainingChunk(chunk, {0, 0, 10}, true));
    (*GetTerrain().GetChunks()[chunk].vegetation.Get(0))[1].position.z = 1e25f;
    Update();
    EXPECT_EQ(GetPlaces(0), (Places{1e25f, 10}));
}

TEST_F(Terrain_VegetationTest, PlantsFadeWithTheDistance) {
    GetLayer(0).size = {2, 3};
    for (const float z : {30.f, 40.f}) AddPlant(0, {0, 0, z}, 0.5f);
    Update();
    ASSERT_EQ(GetLayer(0).instances.GetCount(), 2u);
    const GFXEntityAnchor &farther = GetLayer(0).instances[0], &nearer = GetLayer(0).instances[1];
    // 1 - (0.64 - 0.5) / 0.5
    EXPECT_EQ(farther.color, GFXColor(0xAABBCC00 | 183));
    EXPECT_EQ(nearer.color, GFXColor(0xAABBCCFF));
    const float scale = 127.f / 255;
    EXPECT_TRUE(nearer.placement.GetColumn(0).IsEqualTo({2 * scale, 0, 0}, 1e-5f));
    EXPECT_TRUE(nearer.placement.GetColumn(1).IsEqualTo({0, 3 * scale, 0}, 1e-5f));
    EXPECT_TRUE(nearer.placement.GetColumn(2).IsEqualTo({0, 0, 2 * scale}, 1e-5f));
}

TEST_F(Terrain_VegetationTest, ShowsCopiesOfAModel) {
    const Ref<GFXMesh> mesh = GFXMesh::Create();
    GFXMeshGenerator::GenerateBox(mesh->CreateSubset(), {1, 1, 1}, {});
    mesh->ComputeBoundingVolumes();
    const Ref<Object> tree = Make(Object::kTypeShape, 0);
    auto instance = std::make_unique<GFXMeshInstance>();
    instance->SetMesh(mesh);
    tree->GetShapeAttributes()->SetMeshInstance(std::move(instance));
    ASSERT_TRUE(tree->CreateModel());
    GetLayer(1).type = TerrainVegetationLayer::kMesh;
    GetLayer(1).meshModel = tree->GetModel();
    AddPlant(1, {0, 0, 10});
    Update();
    EXPECT_EQ(GetPlaces(1), Places{10});
    ObjectModels models;
    EXPECT_TRUE(GetTerrain().SearchReferencedObjectModels(models));
    EXPECT_FALSE(GetTerrain().SearchReferencedObjectModels(models));
    EXPECT_EQ(models.GetCount(), 1u);
}

TEST_F(Terrain_VegetationTest, PlantsStayWithTheirLayers) {
    AddPlant(0, {0, 0, 10});
    AddPlant(1, {0, 0, 11});
    AddPlant(2, {0, 0, 12});
    AddPlant(2, {0, 0, 40});
    GetLayer(2).name = "Last";
    GetTerrain().SwapVegetationLayers(0, 2);
    EXPECT_EQ(GetLayer(0).name, "Last");
    Update();
    EXPECT_EQ(GetPlaces(0), (Places{40, 12}));
    EXPECT_EQ(GetPlaces(2), Places{10});
    GetTerrain().RemoveVegetationLayerAt(1);
    Update();
    EXPECT_EQ(GetPlaces(0), (Places{40, 12}));
    EXPECT_EQ(GetPlaces(1), Places{10});
    uint32_t chunk;
    ASSERT_TRUE(GetTerrain().GetContainingChunk(chunk, {0, 0, 12}, true));
    GetTerrain().ClearChunkVegetationAnchorList(chunk, 0);
    GetTerrain().RemoveChunkVegetationLayerInfluence(chunk, 1);
    EXPECT_FALSE(GetLayer(1).masks.Contains(chunk));
    Update();
    EXPECT_EQ(GetPlaces(0), Places{40});
    EXPECT_EQ(GetPlaces(1), Places());
    // There are no such layers and chunks.
    GetTerrain().RemoveVegetationLayerAt(2);
    GetTerrain().SwapVegetationLayers(0, 2);
    EXPECT_FALSE(GetTerrain().AddChunkVegetationLayerInfluence(99, 0));
    EXPECT_FALSE(GetTerrain().AddChunkVegetationLayerInfluence(0, 2));
    EXPECT_FALSE(GetTerrain().AddChunkVegetationAnchor(0, 1, {}, {}, {}, {}, 1, {}));
}

}  // namespace Corvane::EngineCore
