#include <chrono>
#include <thread>

#include "EngineCore/HighLevel/Dynamics/DYNController.h"
#include "EngineCore/HighLevel/Scene/SceneOcean.h"
#include "tests/Support/GroundTexture.h"
#include "tests/Support/Landscape.h"
#include "tests/Support/RenderingTest.h"

namespace Corvane::EngineCore {

namespace {

using Testing::Picture;
using Testing::Screen;

/// An island with mountains around a lake, in the light of the afternoon.
class TerrainPicturesTest : public Testing::RenderingTest {
protected:
    static constexpr uint32_t kChunks = 16;
    static constexpr float kChunkWidth = 32, kLakeLevel = 0;
    /// Seen where there is a hole.
    static constexpr uint32_t kSky = 0xFF00FFFF;

    static float GetNoise(float x, float z) {
        const auto getValue = [](int column, int row) {
            uint32_t hash = uint32_t(column) * 374761393u + uint32_t(row) * 668265263u;
            hash = (hash ^ (hash >> 13)) * 1274126177u;
            return float((hash ^ (hash >> 16)) & 0xFFFF) / 32768 - 1;
        };
        const auto column = int(std::floor(x)), row = int(std::floor(z));
        const auto smooth = [](float t) { return t * t * (3 - 2 * t); };
        const float u = smooth(x - float(column)), v = smooth(z - float(row));
        const float top = getValue(column, row) * (1 - u) + getValue(column + 1, row) * u;
        const float bottom = getValue(column, row + 1) * (1 - u) + getValue(column + 1, row + 1) * u;
        return top * (1 - v) + bottom * v;
    }
    static float GetHeight(float x, float z) {
        const float distance = std::sqrt(x * x + z * z);
        // A bowl with the lake in it, a ring of mountains, and a coast.
        const float ring = std::exp(-std::pow((distance - 170) / 60, 2.f));
        float height = -6 + distance * 0.09f + 55 * ring - std::max(0.f, distance - 190) * 0.9f, size = 14;
        for (float scale = 1 / 60.f; scale < 1; scale *= 2.1f, size *= 0.45f) {
            // Each grid of noise is turned against the last, or its lines would show in the slopes.
            const float lastX = x;
            x = 0.8f * x - 0.6f * z;
            z = 0.6f * lastX + 0.8f * z;
            height += size * (0.15f + ring) * GetNoise(x * scale, z * scale + 7);
        }
        return height;
    }
    static Vector3 GetColor(float x, float z) {
        const float height = GetHeight(x, z);
        const float slope = std::abs(GetHeight(x + 1, z) - height) + std::abs(GetHeight(x, z + 1) - height);
        const float grain = 0.9f + 0.1f * GetNoise(x * 0.7f, z * 0.7f) + 0.06f * GetNoise(x * 3, z * 3);
        Vector3 color = {0.30f, 0.42f, 0.16f};
        if (height < kLakeLevel + 1.5f) color = {0.62f, 0.55f, 0.38f};
        if (slope > 1.1f) color = {0.42f, 0.38f, 0.34f};
        if (height > 48 + 6 * GetNoise(x * 0.05f, z * 0.05f) && slope < 1.6f) color = {0.92f, 0.93f, 0.96f};
        return color * grain;
    }

    void SetUp() override {
        RenderingTest::SetUp();
        if (IsSkipped()) return;
        m_scene->GetSettings().background.color = GFXColor(kSky);
        m_scene->GetSettings().ambientColor = GFXColor(0xFFFFFFFF);
        m_scene->GetSettings().shadows.ambientColor = GFXColor(0x707888FF);
        m_scene->GetSettings().shadows.maxDistance = 300;
        m_scene->GetSettings().shadows.fadeDistance = 250;
        m_camera->GetCameraAttributes()->fieldOfView = 25 * Math::kDegreesToRadians;
        m_camera->GetCameraAttributes()->minViewDistance = 0.2f;
        m_camera->GetCameraAttributes()->maxViewDistance = 3000;
        Object* sun = AddLight(ObjectLightAttributes::kDirectional, GFXColor(0xFFF0D8FF), {});
        sun->GetLightAttributes()->flags |= ObjectLightAttributes::kCastsShadows;
        sun->GetTransform().Target({0.8f, -0.7f, 0.3f}, {0, 1, 0}, 1, Space::kGlobal);

        m_terrain = &Testing::AddLandscape(
            *m_scene, {.columns = kChunks, .rows = kChunks, .cells = 32, .chunkWidth = kChunkWidth},
            GetHeight);
        m_terrain->settings.ambient = GFXColor(0x404858FF);
        m_terrain->settings.diffuse = GFXColor(0x808080FF);
        m_terrain->settings.flags =
            Terrain::kIsDynamicallyLit | Terrain::kReceivesShadows | Terrain::kIsCollider;
    }

    /// Each level has pictures of its own, as the authoring tool bakes them: what is seen doesn't change with
    /// the level, but gets blurred.
    void PaintGround() {
        m_game->SetOption(kOptionTerrainsQuality, 4, true);
        // One colour for each square metre, as the finest pictures have it.
        constexpr int kNodeSide = int(kChunkWidth), kSide = int(kChunks) * kNodeSide;
        const auto colors = std::make_unique<Vector3[]>(kSide * kSide);
        for (int i = 0; i < kSide * kSide; ++i)
            colors[i] = GetColor(float(i % kSide - kSide / 2) + 0.5f, float(i / kSide - kSide / 2) + 0.5f);
        for (uint32_t i = 0; i < m_terrain->GetChunkTree().GetNodes().GetCount(); ++i) {
            const Box& box = m_terrain->GetChunkTree().GetNodes()[i].boundingBox;
            const float width = box.max.x - box.min.x;
            const int step = int(width) / kNodeSide;
            // U goes along Z.
            const std::string file = Testing::MakeGroundTexture(kNodeSide, [&](float u, float v) {
                // The texel's corner, from that of the land.
                const float corner = float(kSide - step) / 2;
                const int column = int(corner + box.min.x + width * v);
                const int row = int(corner + box.min.z + width * u);
                Vector3 sum;
                for (int k = 0; k < step * step; ++k)
                    sum += colors[(row + k / step) * kSide + column + k % step];
                return sum * (1 / float(step * step));
            });
            const std::string name = "Ground" + std::to_string(i);
            m_folder.Write("Resources/Textures/" + name + ".dds", file);
            m_terrain->GetChunkTree().SetNodeMapNameAt(i, TerrainChunk::kAlbedoMap, name.c_str());
        }
    }

    void PlantGrass() {
        TerrainVegetationLayer& layer =
            m_terrain->GetVegetationLayers()[m_terrain->GetVegetationLayers().AddEmpty()];
        // Blades of all heights, which lean to both sides.
        constexpr int kSide = 128, kBladeCount = 14;
        std::vector<uint8_t> texels(kSide * kSide * 4);
        for (int i = 0; i < kSide * kSide; ++i) {
            const float x = float(i % kSide), y = float(i / kSide);
            bool isBlade = false;
            for (int blade = 0; blade < kBladeCount; ++blade) {
                const float height = kSide * (0.55f + 0.4f * std::abs(GetNoise(float(blade), 0)));
                const float middle = 10 + 8 * float(blade) + GetNoise(0, float(blade)) * y * y / kSide * 0.3f;
                isBlade |= std::abs(x - middle) < (1 - y / height) * 3.5f;
            }
            const float shade = 0.5f + 0.5f * y / kSide;
            uint8_t* texel = &texels[size_t(i) * 4];
            texel[0] = uint8_t(105 * shade), texel[1] = uint8_t(140 * shade), texel[2] = uint8_t(55 * shade);
            texel[3] = isBlade ? 255 : 0;
        }
        layer.grassTexture = GFXTexture::CreateTemporary();
        layer.grassTexture->CreateFromMemory(ImageUtils::kRGBA, GFXTexture::kStatic, kSide, kSide,
                                             texels.data(), uint32_t(texels.size()), true);
        layer.viewDistance = 60;
        layer.size = {1, 0.7f};
        layer.alphaReference = 0.3f;
        layer.windAmplitude = 0.08f;
        uint32_t random = 1;
        const auto getRandom = [&] {
            return float((random = random * 1664525 + 1013904223) >> 8) / 0x1000000;
        };
        for (uint32_t chunk = 0; chunk < m_terrain->GetChunks().GetCount(); ++chunk) {
            const TerrainChunk& ground = m_terrain->GetChunks()[chunk];
            m_terrain->AddChunkVegetationLayerInfluence(chunk, 0);
            for (int i = 0; i < 700; ++i) {
                const float x = ground.boundingBox.min.x + getRandom() * kChunkWidth;
                const float z = ground.boundingBox.min.z + getRandom() * kChunkWidth;
                float height = 0;
                Vector3 normal;
                m_terrain->GetHeightAndNormal(x, z, height, normal);
                if (height < kLakeLevel + 1.2f || height > 35 || normal.y < 0.8f) continue;
                const float angle = getRandom() * Math::kPi;
                const Vector3 side = {std::cos(angle), 0, std::sin(angle)};
                const float scale = 0.6f + 0.4f * getRandom();
                m_terrain->AddChunkVegetationAnchor(
                    chunk, 0,
                    Vector3(x, height - 0.05f, z) - ground.object->GetTransform().ComputeGlobalTranslation(),
                    side, {0, 1, 0}, {-side.z, 0, side.x}, scale, GFXColor(0xE0FFD0FF));
            }
        }
    }

    void AddLake() {
        SceneOcean* ocean = m_scene->GetOcean();
        ASSERT_TRUE(ocean->CreateOcean(64, 1, 4));
        ocean->settings.wavesMeanHeight = kLakeLevel;
        ocean->settings.surface.wavesAmplitude = 0.15f;
        ocean->settings.surface.surfaceColor = GFXColor(0x203840A0);
        // The lake is shallow, and the sand in it bright.
        ocean->settings.underwaterFogColor = GFXColor(0x184860FF);
        ocean->settings.underwaterFogDensity = 0.5f;
    }

    void AddBalls(int count) {
        const Ref<GFXMesh> mesh =
            CreateMesh([](GFXMeshSubset* subset) { GFXMeshGenerator::GenerateSphere(subset, {}, 0.5f, 10); });
        Ref<GFXMaterial> materials[4];
        const uint32_t colors[] = {0xA02020FF, 0xB08010FF, 0x2040A0FF, 0x909090FF};
        for (int i = 0; i < 4; ++i) {
            materials[i] = CreateMaterial(GFXColor(0x000000FF));
            materials[i]->diffuse = GFXColor(colors[i]);
            materials[i]->ambient = GFXColor(colors[i]) * 0.3f;
            for (const auto option :
                 {GFXMaterial::kDynLightingReceiver, GFXMaterial::kDynLightingShadowCaster,
                  GFXMaterial::kDynLightingShadowReceiver})
                materials[i]->SetOption(option, true);
        }
        for (int i = 0; i < count; ++i) {
            const float x = -115 + 1.7f * float(i % 25), z = -35 + 1.7f * float(i / 25);
            Object* object = AddShape(mesh, materials[i % 4], {x, GetHeight(x, z) + 1.5f, z});
            object->CreateDYNController();
            DYNController& body = *object->GetDYNController();
            body.CreateSphereBody(0.5f);
            body.Enable(DYNController::kDynamics, true);
            body.Enable(DYNController::kCollisions, true);
            m_balls.push_back(object);
        }
    }

    void Look(const Vector3& from, const Vector3& to) {
        m_camera->GetTransform().SetTranslation(from, Space::kGlobal);
        m_camera->GetTransform().Target(to, {0, 1, 0}, 1, Space::kGlobal);
        m_camera->Update(true);
    }
    /// With all textures, of which each frame loads one.
    Picture DrawLoaded() {
        Draw();
        constexpr int kPatience = 20000;
        for (int i = 0; i < kPatience && m_terrain->GetLoadingProgress() < 1; ++i) {
            m_terrain->Update(m_camera);
            // Another thread reads the files.
            std::this_thread::sleep_for(std::chrono::microseconds(100));
        }
        EXPECT_EQ(m_terrain->GetLoadingProgress(), 1);
        return Draw();
    }
    /// Places below the horizon through which the sky is seen.
    static int CountHoles(const Picture& picture) {
        int count = 0;
        for (int x = 0; x < picture.width; ++x) {
            bool isBelow = false;
            for (int y = picture.height - 1; y >= 0; --y) {
                const bool isSky = picture.At(x, y) == kSky;
                count += isBelow && isSky;
                isBelow |= !isSky;
            }
        }
        return count;
    }

    /// How much brighter or darker a pixel gets, on average.
    static float GetChange(const Picture& a, const Picture& b) {
        float sum = 0;
        for (size_t i = 0; i < a.pixels.size(); ++i)
            sum += float(std::abs(int(a.pixels[i] >> 16 & 0xFF) - int(b.pixels[i] >> 16 & 0xFF)));
        return sum / float(a.pixels.size());
    }

    Terrain* m_terrain = nullptr;
    std::vector<Object*> m_balls;
};

TEST_F(TerrainPicturesTest, AnIslandWithALake) {
    m_scene->GetSettings().background.color = GFXColor(0x90B0D8FF);
    m_scene->GetSettings().fog = {.density = 0.0004f, .color = GFXColor(0x90B0D8FF)};
    PaintGround();
    PlantGrass();
    AddLake();
    AddBalls(1000);
    for (int i = 0; i < 60; ++i) m_scene->RunOneFrame(1 / 60.f);
    const struct {
        const char* name;
        Vector3 from, to;
    } views[] = {{"Above", {-10, 330, 210}, {0, 0, 20}},
                 {"Ground", {-62, GetHeight(-62, 20) + 1.7f, 20}, {-100, 6, -10}},
                 {"Far", {700, 120, 900}, {0, 0, 0}}};
    for (const auto& view : views) {
        Look(view.from, view.to);
        Screen::Save(DrawLoaded(), view.name);
    }
    for (const Object* ball : m_balls) {
        const Vector3 place = ball->GetTransform().ComputeGlobalTranslation();
        EXPECT_NEAR(place.y, GetHeight(place.x, place.z) + 0.5f, 1.5f);
    }
}

TEST_F(TerrainPicturesTest, AWalkShowsNeitherHolesNorJumps) {
    Picture last;
    std::vector<float> changes;
    for (int i = 0; i < 120; ++i) {
        // Around the lake, half a metre at a time.
        const float angle = 0.0035f * float(i), x = 140 * std::cos(angle), z = 140 * std::sin(angle);
        Look({x, GetHeight(x, z) + 1.7f, z},
             {x - 40 * std::sin(angle), GetHeight(x, z), z + 40 * std::cos(angle)});
        const Picture picture = Draw();
        ASSERT_EQ(CountHoles(picture), 0) << i;
        if (i > 0) changes.push_back(GetChange(last, picture));
        last = picture;
    }
    for (size_t i = 1; i + 1 < changes.size(); ++i)
        EXPECT_LT(changes[i], 2 * std::max(changes[i - 1], changes[i + 1]) + 0.2f) << i;
}

}  // namespace

}  // namespace Corvane::EngineCore
