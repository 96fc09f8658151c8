#include "EngineCore/HighLevel/Rendering/RendererTerrain.h"

#include "EngineCore/HighLevel/Model/ObjectModelFactory.h"
#include "EngineCore/HighLevel/Object/ObjectProjectorAttributes.h"
#include "tests/Support/GroundTexture.h"
#include "tests/Support/Landscape.h"
#include "tests/Support/RenderingTest.h"

namespace Corvane::EngineCore {

namespace {

using Testing::Picture;
using Testing::Screen;

/// The camera looks down on a plain of 4 x 4 chunks, which it sees at 32 pixels a meter.
class RendererTerrainTest : public Testing::RenderingTest {
protected:
    using Light = ObjectLightAttributes;

    void SetUp() override {
        RenderingTest::SetUp();
        if (IsSkipped()) return;
        m_camera->GetTransform().SetTranslation({0, 10, 0}, Space::kGlobal);
        m_camera->GetTransform().Target({0, 0, 0}, {0, 0, -1}, 1, Space::kGlobal);
        m_scene->GetSettings().background.color = GFXColor(0xFF00FFFF);
        m_terrain = &Testing::AddLandscape(*m_scene, {.columns = 4, .rows = 4, .cells = 4, .chunkWidth = 4},
                                           [](float, float) { return 0; });
        m_terrain->settings.ambient = GFXColor(0x000000FF);
        m_terrain->settings.diffuse = GFXColor(0x808080FF);
        m_terrain->settings.flags = Terrain::kIsDynamicallyLit;
    }

    static uint32_t At(const Picture& picture, float x, float z) {
        return picture.At(Screen::kWidth / 2 + int(x * 32), Screen::kHeight / 2 - int(z * 32));
    }
    static Ref<GFXTexture> CreateTexture(uint32_t color) {
        const std::vector<uint32_t> texels(64, __builtin_bswap32(color));
        const Ref<GFXTexture> texture = GFXTexture::CreateTemporary();
        texture->CreateColor32(8, 8, GFXTexture::kStatic, reinterpret_cast<const uint8_t*>(texels.data()));
        return texture;
    }
    /// One plant on each chunk, in the middle.
    TerrainVegetationLayer& AddPlants(TerrainVegetationLayer::Type type) {
        const uint32_t index = m_terrain->GetVegetationLayers().AddEmpty();
        for (uint32_t chunk = 0; chunk < m_terrain->GetChunks().GetCount(); ++chunk) {
            m_terrain->AddChunkVegetationLayerInfluence(chunk, index);
            m_terrain->AddChunkVegetationAnchor(chunk, index, {0, 0.5f, 0}, {1, 0, 0}, {0, 0, 1}, {0, -1, 0},
                                                1, GFXColor(0xFFFFFFFF));
        }
        TerrainVegetationLayer& layer = m_terrain->GetVegetationLayers()[index];
        layer.type = type;
        layer.viewDistance = 100;
        layer.windAmplitude = 0;
        return layer;
    }

    Terrain* m_terrain = nullptr;
};

TEST_F(RendererTerrainTest, LightsAndPicturesFallOnTheGround) {
    Object* sun = AddLight(Light::kDirectional, GFXColor(0xFF0000FF), {});
    sun->GetTransform().Target({0, -1, 0}, {1, 0, 0}, 1, Space::kGlobal);
    Object* lamp = AddLight(Light::kPoint, GFXColor(0x00FF00FF), {-2, 1, 0});
    lamp->GetLightAttributes()->range = 2;
    Object* projector = AddVisible(Object::kTypeProjector, {3, 5, 0});
    projector->GetTransform().Target({3, 0, 0}, {1, 0, 0}, 1, Space::kGlobal);
    ObjectProjectorAttributes& picture = *projector->GetProjectorAttributes();
    picture.SetOrthographic(true);
    picture.SetOrthoSize(1);
    picture.color = GFXColor(0x000080FF);
    picture.map = CreateTexture(0xFFFFFFFF);
    uint32_t& flags = m_terrain->settings.flags;

    const struct {
        const char* name;
        uint32_t plain, inLamp, inPicture;
        std::function<void()> change;
    } rows[] = {
        {"all", 0xFF0000FF, 0xFFC000FF, 0x0000FFFF, [] {}},
        {"in fog", 0x800080FF, 0x806080FF, 0x0000FFFF,
         [&] { m_scene->GetSettings().fog = {.density = 0.0693f, .color = GFXColor(0x0000FFFF)}; }},
        {"fog far below", 0xFF0000FF, 0xFFC000FF, 0x0000FFFF,
         [&] { m_scene->GetSettings().fog.flags = SceneSettings::Fog::kByHeight; }},
        {"without the sun", 0x000000FF, 0x00C000FF, 0x0000FFFF,
         [&] { sun->GetLightAttributes()->flags |= Light::kNotOnTerrain; }},
        {"without the lamp", 0x000000FF, 0x000000FF, 0x0000FFFF,
         [&] { lamp->GetLightAttributes()->flags |= Light::kNotOnTerrain; }},
        {"without the picture", 0x000000FF, 0x000000FF, 0x000000FF,
         [&] { picture.SetFlags(ObjectProjectorAttributes::kNotOnTerrain, true); }},
        {"not for objects", 0xFF0000FF, 0xFFC000FF, 0x0000FFFF,
         [&] {
             sun->GetLightAttributes()->flags ^= Light::kNotOnTerrain | Light::kNotOnShapes;
             lamp->GetLightAttributes()->flags ^= Light::kNotOnTerrain | Light::kNotOnShapes;
             picture.SetFlags(ObjectProjectorAttributes::kNotOnTerrain, false);
             picture.SetFlags(ObjectProjectorAttributes::kNotOnShapes, true);
         }},
        {"unlit", 0x000000FF, 0x000000FF, 0x0000FFFF, [&] { flags &= ~Terrain::kIsDynamicallyLit; }},
    };
    for (const auto& row : rows) {
        row.change();
        const Picture seen = Draw();
        const auto isNear = [](uint32_t color, uint32_t expected) {
            for (int shift = 8; shift < 32; shift += 8) {
                if (std::abs(int(color >> shift & 0xFF) - int(expected >> shift & 0xFF)) > 24) return false;
            }
            return true;
        };
        EXPECT_PRED2(isNear, At(seen, -4, 2), row.plain) << row.name;
        EXPECT_PRED2(isNear, At(seen, -2, 0), row.inLamp) << row.name;
        EXPECT_PRED2(isNear, At(seen, 3, 0), row.inPicture) << row.name;
    }

    // What is not for objects lights none that is drawn after the ground.
    flags |= Terrain::kIsDynamicallyLit;
    const Ref<GFXMaterial> stone = CreateMaterial(GFXColor(0x000000FF));
    stone->SetOption(GFXMaterial::kDynLightingReceiver, true);
    AddShape(CreateBall(0.5f), stone, {});
    EXPECT_EQ(At(Draw(), 0, 0), 0x000000FFu);
}

/// Those that are drawn later add their light once, also where meshes meet.
TEST_F(RendererTerrainTest, ManyLampsShineAsOne) {
    m_terrain = &Testing::AddLandscape(
        *m_scene, {.columns = 16, .rows = 16, .cells = 8, .chunkWidth = 4},
        [](float x, float z) { return 1.5f * std::sin(x * 0.9f) * std::cos(z * 0.7f) + std::sin(x * 0.3f); });
    m_terrain->settings.diffuse = GFXColor(0x808080FF);
    m_terrain->settings.ambient = GFXColor(0x000000FF);
    m_terrain->settings.flags = Terrain::kIsDynamicallyLit;
    m_terrain->settings.chunkSize = 8;
    m_camera->GetTransform().SetTranslation({-20, 9, -20}, Space::kGlobal);
    m_camera->GetTransform().Target({0, 0, 0}, {0, 1, 0}, 1, Space::kGlobal);
    const auto draw = [&](int count, uint8_t brightness) {
        std::vector<Object*> lamps;
        for (int i = 0; i < count; ++i) {
            lamps.push_back(AddLight(
                Light::kPoint, GFXColor::FromBytes(brightness, brightness, brightness, 255), {0, 30, 0}));
            lamps.back()->GetLightAttributes()->range = 200;
            lamps.back()->Update(true);
        }
        const Picture picture = Draw();
        for (Object* lamp : lamps) lamp->SetStatus(Object::kStatusVisible, false);
        return picture;
    };
    const Picture one = draw(1, 200);
    EXPECT_TRUE(Screen::IsSame(draw(5, 40), one, 8));
}

TEST_F(RendererTerrainTest, LightMapsLieOnTheGround) {
    // Dark where Z is low, and a colour that tells the whole one from its parts.
    m_folder.Write("Resources/Textures/Light.dds", Testing::MakeGroundTexture(64, [](float u, float v) {
                       return u < 0.5f ? Vector3(0, 0, 0) : Vector3(0.4f, v < 0.5f ? 0.4f : 0, 0);
                   }));
    TerrainChunkTree& tree = m_terrain->GetChunkTree();
    tree.SetNodeMapNameAt(tree.GetRoots()[0], TerrainChunk::kLightMap, "Light");
    m_terrain->settings.nodeScreenSizeThreshold = 2;
    m_terrain->settings.flags = 0;
    Draw();
    const Picture picture = Draw();
    for (const float x : {-3.f, 3.f}) {
        EXPECT_LT(At(picture, x, -2) >> 24, 10u);
        EXPECT_GT(At(picture, x, 2) >> 24, 60u);
        EXPECT_EQ((At(picture, x, 2) >> 16 & 0xFF) > 60, x < 0);
    }
}

TEST_F(RendererTerrainTest, ShadowsFallOnTheGround) {
    Object* sun = AddLight(Light::kDirectional, GFXColor(0xFFFFFFFF), {});
    sun->GetLightAttributes()->flags |= Light::kCastsShadows;
    sun->GetTransform().Target({1, -1, 0}, {0, 1, 0}, 1, Space::kGlobal);
    const Ref<GFXMaterial> material = CreateMaterial(GFXColor(0xFFFFFFFF));
    material->SetOption(GFXMaterial::kDynLightingShadowCaster, true);
    AddShape(CreateBox({1, 0.01f, 1}), material, {0, 2.5f, 0});
    m_scene->GetSettings().shadows.ambientColor = GFXColor(0x000000FF);
    // What the ground casts lies below itself.
    for (const uint32_t flags : {0u, uint32_t(Terrain::kReceivesShadows),
                                 uint32_t(Terrain::kReceivesShadows | Terrain::kCastsShadows)}) {
        m_terrain->settings.flags = Terrain::kIsDynamicallyLit | flags;
        const Picture picture = Draw();
        const uint32_t bright = At(picture, -3, 0) >> 24;
        EXPECT_GT(bright, 100u);
        EXPECT_EQ(At(picture, 2.5f, 0) >> 24 < bright / 2, flags != 0);
        EXPECT_NEAR(At(picture, 4, 2) >> 24, bright, 2);
    }
}

TEST_F(RendererTerrainTest, GrassAndTreesGrowOnIt) {
    TerrainVegetationLayer& grass = AddPlants(TerrainVegetationLayer::kGrass);
    grass.grassTexture = CreateTexture(0x00FF00FF);
    EXPECT_EQ(At(Draw(), 2, 2.5f), 0x00FF00FFu);
    EXPECT_EQ(At(Draw(), -2, -1.5f), 0x00FF00FFu);
    EXPECT_EQ(At(Draw(), 0, 0), 0x000000FFu);
    grass.flags = TerrainVegetationLayer::kHidden;
    EXPECT_EQ(At(Draw(), 2, 2.5f), 0x000000FFu);

    TerrainVegetationLayer& trees = AddPlants(TerrainVegetationLayer::kMesh);
    ObjectModelFactory* models = ObjectModel::GetFactory();
    trees.meshModel = Ref<ObjectModel>::Adopt(models->CreateObjectModel(Object::kTypeShape));
    EXPECT_EQ(At(Draw(), 2, 2), 0x000000FFu);
    auto instance = std::make_unique<GFXMeshInstance>();
    instance->SetMesh(CreateBox({1, 1, 1}));
    const Ref<GFXMaterial> material = CreateMaterial(GFXColor(0x804000FF));
    instance->SetMaterial(0, material);
    trees.meshModel->GetDefaultObject()->GetShapeAttributes()->SetMeshInstance(std::move(instance));
    for (const float place : {-2.f, 2.f}) EXPECT_EQ(At(Draw(), place, place) | 0x01010100, 0xFF8101FFu);
    m_scene->GetSettings().fog = {.density = 10, .color = GFXColor(0x0000FFFF)};
    EXPECT_EQ(At(Draw(), 2, 2), 0x0000FFFFu) << "whatever the material says";
    m_scene->GetSettings().fog = {};
    trees.maxVisibleInstances = 0;
    EXPECT_EQ(At(Draw(), 2, 2), 0x000000FFu);
}

TEST_F(RendererTerrainTest, WaterShowsOnlySomePlants) {
    using Layer = TerrainVegetationLayer;
    Layer& grass = AddPlants(Layer::kGrass);
    grass.grassTexture = CreateTexture(0x00FF00FF);
    const auto isSeen = [&](RendererView::Kind kind) {
        GFXDevice* device = GFXDevice::GetInstance();
        EXPECT_TRUE(device->BeginScene(true));
        EXPECT_TRUE(m_renderer->DrawView(*m_scene, *m_camera, kind));
        EXPECT_TRUE(device->EndScene());
        return At(Screen::ReadPixels(), 2, 2.5f) == 0x00FF00FF;
    };
    for (const int flags : {0, 4, 8, 12, 14}) {
        grass.flags = uint8_t(flags);
        Draw();
        EXPECT_EQ(isSeen(RendererView::kScreen), flags != 14) << flags;
        EXPECT_EQ(isSeen(RendererView::kReflection), flags == 4 || flags == 12) << flags;
        EXPECT_EQ(isSeen(RendererView::kRefraction), flags == 8 || flags == 12) << flags;
    }
}

}  // namespace

}  // namespace Corvane::EngineCore
