#include "EngineCore/HighLevel/Scene/SceneLightmapManager.h"

#include <gmock/gmock.h>

#include "tests/Support/RenderingTest.h"

namespace Corvane::EngineCore {

namespace {

using std::string_literals::operator""s;
using testing::ElementsAre;
using Testing::Picture;
using Testing::Screen;
using testing::StartsWith;

/// A box fills the picture. Its light map is red, green, blue and white, each in a quarter.
class SceneLightmapManagerTest : public Testing::RenderingTest {
protected:
    static constexpr uint8_t kPixels[] = {255, 0, 0, 0, 255, 0, 0, 0, 255, 255, 255, 255};

    void SetUp() override {
        RenderingTest::SetUp();
        if (IsSkipped()) return;
        m_mesh = CreateResource<GFXMesh>(Resource::kMesh, "Box");
        GFXMeshGenerator::GenerateBox(m_mesh->CreateSubset(), {10, 8, 1}, {});
        m_mesh->ComputeBoundingVolumes();
        m_material = CreateResource<GFXMaterial>(Resource::kMaterial, "Lit");
        m_material->SetOption(GFXMaterial::kPreLightingReceiver, true);
        m_material->SetOption(GFXMaterial::kPreLightingInLightMap, true);
        m_boxID = AddBox()->GetID();
    }
    /// Scenes find it as long as it lives.
    template <typename T>
    static Ref<T> CreateResource(Resource::Type type, const char* name) {
        return Ref<T>::Adopt(static_cast<T*>(Resource::GetFactory()->CreatePersistantResource(type, name)));
    }
    Object* AddBox() {
        Object* box = AddShape(m_mesh, m_material, {});
        const GFXVertexBuffer& vertices = *m_mesh->GetSubset(0)->GetVB();
        const Ref<GFXVertexBuffer> places =
            GFXVertexBuffer::Create(GFXVertexBuffer::kT, GFXBuffer::kStatic, vertices.GetCount());
        places->Lock(GFXBuffer::kWrite);
        for (uint32_t i = 0; i < vertices.GetCount(); ++i) {
            const Vector3 corner = vertices.Get<Vector3>(GFXVertexBuffer::kPosition, i);
            places->GetLocked<Vector2>(GFXVertexBuffer::kTexCoord0, i) = {corner.x / 10 + 0.5f,
                                                                          corner.y / 8 + 0.5f};
        }
        places->Unlock();
        box->GetShapeAttributes()->GetMeshInstance()->SetLightMapVB(0, places);
        return box;
    }
    static SceneLightmapManager& GetLightmaps(const Scene& scene) {
        return *static_cast<SceneLightmapManager*>(scene.GetPart(ScenePart::kLightmaps));
    }
    SceneLightmapManager& GetLightmaps() const { return GetLightmaps(*m_scene); }

    std::vector<uint32_t> DrawCorners() {
        const Picture picture = Draw();
        constexpr int kRight = Screen::kWidth - 10, kTop = Screen::kHeight - 10;
        return {picture.At(10, 10), picture.At(kRight, 10), picture.At(10, kTop), picture.At(kRight, kTop)};
    }
    bool Load(const std::string& record) {
        m_folder.Write("record", record);
        File file;
        file.OpenForLoad((m_folder / "record").c_str());
        return GetLightmaps().Load(file, 35);
    }
    std::string Save() {
        File file;
        file.OpenForSave((m_folder / "record").c_str());
        GetLightmaps().Save(file);
        file.Close();
        return m_folder.Read("record");
    }

    Ref<GFXMesh> m_mesh;
    Ref<GFXMaterial> m_material;
    uint32_t m_boxID = 0;
};

const auto kIsLit = ElementsAre(0xFF0000FF, 0x00FF00FF, 0x0000FFFF, 0xFFFFFFFF);

}  // namespace

TEST_F(SceneLightmapManagerTest, LightLasts) {
    ASSERT_TRUE(GetLightmaps().AddLightmap(m_boxID, SceneLightmapManager::kRGB, 2, 2, kPixels));
    for (const bool isInterleaved : {true, false}) {
        GFXDevice::GetInstance()->EditCapabilities().interleavedVertices = isInterleaved;
        EXPECT_THAT(DrawCorners(), kIsLit);
    }
    // The window is another one.
    Kernel::GetInstance()->HandleGraphicContextLoss();
    EXPECT_THAT(DrawCorners(), kIsLit);

    m_scene->SetActiveCamera(m_camera);
    ASSERT_TRUE(m_scene->Save());
    ASSERT_TRUE(m_scene->Reload());
    EXPECT_THAT(DrawCorners(), kIsLit);
    // What the player has loaded, it can save again.
    ASSERT_TRUE(m_scene->Save());
    ASSERT_TRUE(m_scene->Reload());
    EXPECT_THAT(DrawCorners(), kIsLit);

    const auto copy = Ref<Scene>::Adopt(Scene::GetFactory()->CreateTemporaryScene());
    ASSERT_TRUE(copy->Copy(*m_scene));
    m_scene->Clear();
    m_scene = copy;
    EXPECT_THAT(DrawCorners(), kIsLit);
    Kernel::GetInstance()->HandleGraphicContextLoss();
    EXPECT_THAT(DrawCorners(), kIsLit);
}

TEST_F(SceneLightmapManagerTest, TheWindowMayComeLater) {
    GFXDevice& device = *GFXDevice::GetInstance();
    m_renderer.reset();
    GFXDeviceObject::FreeAll();
    device.Shutdown();
    ASSERT_TRUE(GetLightmaps().AddLightmap(m_boxID, SceneLightmapManager::kRGB, 2, 2, kPixels));
    ASSERT_TRUE(device.Init({0, 0, Screen::kWidth, Screen::kHeight, false, Screen::GetWindow()}));
    Kernel::GetInstance()->HandleGraphicContextLoss();
    m_renderer.reset(new Renderer(device));
    EXPECT_THAT(DrawCorners(), kIsLit);
}

TEST_F(SceneLightmapManagerTest, TakesShapesWithAMeshOnly) {
    const auto add = [&](const Object* object) {
        return GetLightmaps().AddLightmap(object->GetID(), SceneLightmapManager::kRGB, 2, 2, kPixels);
    };
    EXPECT_FALSE(add(Add(Object::kTypeLight)));
    EXPECT_FALSE(add(Add(Object::kTypeShape)));
    EXPECT_FALSE(GetLightmaps().AddLightmap(999, SceneLightmapManager::kRGB, 2, 2, kPixels));
    EXPECT_FALSE(GetLightmaps().AddLightmap(m_boxID, SceneLightmapManager::kRGB, 0, 2, kPixels));
    EXPECT_EQ(GetLightmaps().GetLightmapCount(), 0u);

    Object* box = AddBox();
    EXPECT_TRUE(add(box));
    EXPECT_TRUE(add(m_scene->GetObjectWithID(m_boxID)));
    EXPECT_TRUE(add(m_scene->GetObjectWithID(m_boxID)));
    EXPECT_EQ(GetLightmaps().GetLightmapCount(), 2u);
    m_scene->RemoveObject(box, false);
    m_scene->GetObjectWithID(m_boxID)->GetShapeAttributes()->GetMeshInstance()->ClearLightMapVBs();
    EXPECT_EQ(Save(), "\2\0\0\0\0"s);
    GetLightmaps().RemoveUnusedLightmaps();
    EXPECT_EQ(GetLightmaps().GetLightmapCount(), 0u);
}

TEST_F(SceneLightmapManagerTest, LightComesBackWithItsShape) {
    ASSERT_TRUE(GetLightmaps().AddLightmap(m_boxID, SceneLightmapManager::kRGB, 2, 2, kPixels));
    const std::string record = Save();
    const Ref<Object> box = m_scene->GetObjectWithID(m_boxID);
    m_scene->RemoveObject(box, true);
    EXPECT_EQ(Save(), "\2\0\0\0\0"s);
    ASSERT_TRUE(m_scene->AddObject(box, false));
    EXPECT_EQ(Save(), record);
}

TEST_F(SceneLightmapManagerTest, GoesThroughPictureFiles) {
    const String path = (m_folder / "light.tga").c_str();
    EXPECT_FALSE(GetLightmaps().ExportLightmapToFile(m_boxID, path));
    EXPECT_FALSE(GetLightmaps().ImportLightmapFromFile(m_boxID, path));
    // The same colours in 16 bits.
    const uint16_t shortPixels[] = {0xF800, 0x07E0, 0x001F, 0xFFFF};
    ASSERT_TRUE(GetLightmaps().AddLightmap(m_boxID, SceneLightmapManager::kR5G6B5, 2, 2, shortPixels));
    EXPECT_THAT(DrawCorners(), kIsLit);
    ASSERT_TRUE(GetLightmaps().ExportLightmapToFile(m_boxID, path));
    GetLightmaps().Clear();
    ASSERT_TRUE(GetLightmaps().ImportLightmapFromFile(m_boxID, path));
    EXPECT_THAT(DrawCorners(), kIsLit);

    m_folder.Write("light.tga", "no picture");
    EXPECT_FALSE(GetLightmaps().ImportLightmapFromFile(m_boxID, path));
    EXPECT_EQ(GetLightmaps().GetLightmapCount(), 1u);
}

TEST_F(SceneLightmapManagerTest, SkipsDamagedRecords) {
    ASSERT_TRUE(GetLightmaps().AddLightmap(m_boxID, SceneLightmapManager::kRGB, 2, 2, kPixels));
    const std::string record = Save();
    // Behind version, count and identifier.
    constexpr size_t kFormat = 9, kWidth = 10, kSize = 14, kPackedSize = 18, kPacked = 22;

    // The first version doesn't pack them.
    std::string oldRecord =
        record.substr(0, kPackedSize) + std::string(std::begin(kPixels), std::end(kPixels));
    oldRecord[0] = 1;
    GetLightmaps().Clear();
    ASSERT_TRUE(Load(oldRecord));
    EXPECT_THAT(DrawCorners(), kIsLit);
    EXPECT_EQ(Save(), record);
    // One without pixels is none.
    GetLightmaps().Clear();
    std::string emptyRecord = record.substr(0, kPackedSize);
    emptyRecord[kSize] = 0;
    EXPECT_TRUE(Load(emptyRecord));
    EXPECT_EQ(GetLightmaps().GetLightmapCount(), 0u);

    const struct {
        const char* what;
        size_t offset;
        std::string bytes;
    } kDamages[] = {
        {"more light maps than there are", 1, "\2"},
        {"another format", kFormat, "\1"},
        {"sides whose product has no room", kWidth, "\xFF\xFF\xFF\xFF"},
        {"too many pixels for so few bytes", kWidth, {"\0\x20\0\x20\0\0\0\x0C", 8}},
        {"more bytes than there are", kPackedSize, "\xFF\xFF\xFF\xFF"},
        {"bytes that can't be unpacked", kPacked, "nonsense"},
    };
    for (const auto& damage : kDamages) {
        std::string damaged = record;
        damaged.replace(damage.offset, damage.bytes.size(), damage.bytes);
        Testing::LogCapture log;
        EXPECT_FALSE(Load(damaged)) << damage.what;
        const auto lines = log.Take();
        ASSERT_FALSE(lines.empty());
        EXPECT_THAT(lines.back().second, StartsWith("Skipping damaged light maps of '")) << damage.what;
        EXPECT_EQ(lines.size(), 1u) << damage.what << ": " << lines[0].second;
    }
}

}  // namespace Corvane::EngineCore
