#include <map>
#include <set>

#include "EngineCore/HighLevel/Game/GameOptions.h"
#include "EngineCore/LowLevel/Core/FileManager.h"
#include "EngineCore/LowLevel/Core/PakFileWriter.h"
#include "tests/Support/Landscape.h"
#include "tests/Support/RenderingTest.h"

namespace Corvane::EngineCore {

namespace {

/// A picture of one colour, as its file holds it.
std::string MakePicture(uint8_t red, uint8_t green, uint8_t blue) {
    std::string file(18, 0);
    file[2] = 2, file[12] = 4, file[14] = 4, file[16] = 24;
    for (int i = 0; i < 16; ++i) file += {char(blue), char(green), char(red)};
    return file;
}

class TerrainChunkTree_TexturesTest : public Testing::RenderingTest {
protected:
    void SetUp() override {
        RenderingTest::SetUp();
        if (!m_camera) return;
        Testing::AddLandscape(*m_scene, {4, 4, 8, 32}, [](float, float) { return 0; });
        m_game->SetOption(kOptionTerrainsQuality, 4, true);
    }
    Terrain& GetTerrain() const { return *m_scene->GetTerrain(); }
    /// Names the textures of all levels by the node's number, and writes their files.
    void NameTextures(bool withNormalMaps) {
        const std::string path = m_folder / "tree";
        File file;
        ASSERT_TRUE(file.OpenForSave(path.c_str()));
        const auto& nodes = GetTerrain().GetChunkTree().GetNodes();
        file << uint16_t(1) << uint16_t(0) << uint16_t(nodes.GetCount());
        for (uint32_t i = 0; i < nodes.GetCount(); ++i) {
            const TerrainChunkTree::Node& node = nodes[i];
            const std::string name = "Tile" + std::to_string(i);
            m_folder.Write("Resources/Textures/" + name + ".tga", MakePicture(100, 100, 0));
            const String normalMap = withNormalMaps ? "Missing" : "";
            file << node.parent << node.chunk << 0;
            if (node.chunk == TerrainChunkTree::kNone) {
                file << Vector3() << Vector3() << name.c_str() << normalMap << "";
                for (const uint32_t child : node.children) file << child;
            } else {
                String* names = GetTerrain().GetChunks()[node.chunk].mapNames;
                names[TerrainChunk::kAlbedoMap] = name.c_str();
                names[TerrainChunk::kNormalMap] = normalMap;
            }
        }
        ASSERT_TRUE(file.Close());
        File written;
        ASSERT_TRUE(written.OpenForLoad(path.c_str()));
        ASSERT_TRUE(GetTerrain().GetChunkTree().Load(written, 37));
    }
    /// Lets time pass until everything is loaded.
    void Load(const Vector3& eye) {
        for (int i = 0; i < 10000; ++i) {
            Update(eye);
            if (GetTerrain().GetLoadingProgress() == 1) return;
            Thread::Sleep(1);
        }
        ADD_FAILURE() << "Textures don't arrive";
    }
    void Update(const Vector3& eye) {
        m_camera->GetTransform().SetTranslation(eye, Space::kGlobal);
        m_scene->UpdateAllObjects();
        m_camera->GetCameraAttributes()->ComputeMatrices();
        GetTerrain().Update(m_camera);
        Kernel::GetInstance()->GetFileManager()->Update();
    }
    /// Which node's textures a node shows.
    uint32_t GetShownMaps(uint32_t node) const {
        const auto& nodes = GetTerrain().GetChunkTree().GetNodes();
        const GFXMaterialOverrides* overrides =
            nodes[node].object->GetShapeAttributes()->GetMeshInstance()->GetOverrides(0);
        for (uint32_t i = 0; i < nodes.GetCount(); ++i) {
            const GFXTexture* texture = nodes[i].textures[TerrainChunk::kAlbedoMap];
            if (texture && overrides->maps[GFXMaterial::kBaseMap] == texture) return i;
        }
        return TerrainChunkTree::kNone;
    }
};

}  // namespace

TEST_F(TerrainChunkTree_TexturesTest, TexturesArriveFromTheCoarsestOn) {
    for (const bool withNormalMaps : {false, true}) {
        SCOPED_TRACE(withNormalMaps);
        NameTextures(withNormalMaps);
        const TerrainChunkTree& tree = GetTerrain().GetChunkTree();
        const Vector3 eye = {-59, 2, -59};
        Update(eye);
        // The whole land has something to show at once.
        ASSERT_GT(tree.GetActiveNodes().GetCount(), 4u);
        for (const TerrainChunkTree::ActiveNode& active : tree.GetActiveNodes())
            EXPECT_EQ(GetShownMaps(active.node), 0u);
        const uint32_t nearest = tree.GetActiveNodes()[0].node;
        const GFXMaterialOverrides& overrides =
            *tree.GetActiveNodes()[0].object->GetShapeAttributes()->GetMeshInstance()->GetOverrides(0);
        EXPECT_EQ(overrides.mappings[0].scale, Vector2(0.25f, 0.25f));
        EXPECT_EQ(GetTerrain().GetLoadingProgress(), 0);
        // A missing map doesn't keep the others away.
        Load(eye);
        EXPECT_EQ(GetShownMaps(nearest), nearest);
        EXPECT_EQ(overrides.mappings[0].scale, Vector2(1, 1));
        for (const TerrainChunkTree::ActiveNode& active : tree.GetActiveNodes())
            EXPECT_EQ(GetShownMaps(active.node), active.node);
    }
}

TEST_F(TerrainChunkTree_TexturesTest, AllRootsHaveTheirTexturesAtOnce) {
    m_scene->DestroyTerrain();
    Testing::AddLandscape(*m_scene, {6, 1, 8, 32}, [](float, float) { return 0; });
    m_folder.Write("Resources/Textures/Root.tga", MakePicture(100, 100, 0));
    TerrainChunkTree& tree = GetTerrain().GetChunkTree();
    ASSERT_EQ(tree.GetRoots().GetCount(), 6u);
    for (const uint32_t root : tree.GetRoots()) tree.SetNodeMapNameAt(root, TerrainChunk::kAlbedoMap, "Root");
    // Only a map that has changed is taken from the chunk again.
    GetTerrain().SetChunkModifiedAt(0, TerrainChunk::kGeometryModified);
    Update({0, 2, 0});
    for (const uint32_t root : tree.GetRoots())
        EXPECT_NE(tree.GetNodes()[root].textures[TerrainChunk::kAlbedoMap], nullptr) << root;
}

TEST_F(TerrainChunkTree_TexturesTest, RepaintedGroundIsLoadedAgain) {
    NameTextures(false);
    Load({0, 10, 0});
    const auto& nodes = GetTerrain().GetChunkTree().GetNodes();
    // Somebody still shows them.
    std::vector<Ref<GFXTexture>> old;
    for (const TerrainChunkTree::Node& node : nodes) old.push_back(node.textures[TerrainChunk::kAlbedoMap]);
    for (uint32_t i = 0; i < GetTerrain().GetChunks().GetCount(); ++i)
        GetTerrain().SetChunkModifiedAt(i, TerrainChunk::kAlbedoMapModified);
    Load({0, 10, 0});
    for (uint32_t i = 0; i < nodes.GetCount(); ++i) {
        const GFXTexture* texture = nodes[i].textures[TerrainChunk::kAlbedoMap];
        EXPECT_TRUE(!texture || texture != old[i]) << i;
    }
}

TEST_F(TerrainChunkTree_TexturesTest, SameFilesAreLoadedOnce) {
    NameTextures(false);
    PakFileWriter writer;
    ASSERT_TRUE(writer.AddDirectory(m_folder.GetPath().c_str()));
    ASSERT_TRUE(writer.Write((m_folder / "pack").c_str(), "Pack"));
    auto pack = std::make_unique<PakFile>();
    String name;
    ASSERT_TRUE(pack->LoadPakFile((m_folder / "pack").c_str(), name, "gam"));
    Kernel::GetInstance()->GetFileManager()->AddPakFile(pack.release());
    const Vector3 eye = {-59, 2, -59};
    Load(eye);
    const TerrainChunkTree& tree = GetTerrain().GetChunkTree();
    const auto getTexture = [&](uint32_t active) {
        return tree.GetNodes()[tree.GetActiveNodes()[active].node].textures[TerrainChunk::kAlbedoMap].Get();
    };
    ASSERT_NE(getTexture(0), nullptr);
    for (uint32_t i = 1; i < tree.GetActiveNodes().GetCount(); ++i) EXPECT_EQ(getTexture(i), getTexture(0));
    // The others keep it when one lets it go.
    GetTerrain().GetChunkTree().SetNodeMapNameAt(tree.GetActiveNodes()[0].node, TerrainChunk::kAlbedoMap, "");
    EXPECT_EQ(getTexture(0), nullptr);
    ASSERT_NE(getTexture(1), nullptr);
    EXPECT_EQ(getTexture(1)->GetWidth(), 4u);
}

TEST_F(TerrainChunkTree_TexturesTest, FetchesTexturesFromAnAddress) {
    NameTextures(false);
    GetTerrain().SetDatasURL("http://land");
    Kernel::HostServices& host = Kernel::GetInstance()->GetHostServices();
    std::vector<std::string> addresses;
    std::map<std::string, float> files;
    host.getCacheFileStatus = [&](const String& path) {
        const auto file = files.find(path.GetText());
        if (file == files.end()) return -1.f;
        // Every other one fails.
        if (file->second == 0.5f) file->second = addresses.size() % 2 ? 1 : -1;
        return file->second == 0 ? (file->second = 0.5f, 0.f) : file->second;
    };
    host.addCacheFile = [&](const String& path, const String& url, const String&, bool) {
        for (const auto& [name, status] : files) EXPECT_TRUE(status == 1 || status == -1);
        addresses.push_back(url.GetText());
        files[path.GetText()] = 0;
    };
    const Vector3 eye = {-59, 2, -59};
    Load(eye);
    // Each of them once.
    EXPECT_EQ(addresses.size(), std::set(addresses.begin(), addresses.end()).size());
    ASSERT_GT(addresses.size(), 4u);
    EXPECT_TRUE(addresses[0].starts_with("http://land/Resources/Textures/Tile")) << addresses[0];
    EXPECT_TRUE(addresses[0].ends_with(".dds"));
    const TerrainChunkTree& tree = GetTerrain().GetChunkTree();
    uint32_t loadedCount = 0;
    for (uint32_t i = 1; i < tree.GetNodes().GetCount(); ++i)
        loadedCount += tree.GetNodes()[i].textures[TerrainChunk::kAlbedoMap] != nullptr;
    EXPECT_EQ(loadedCount, (addresses.size() + 1) / 2);
}

/// The folder in a scene's name is that of this game.
TEST_F(TerrainChunkTree_TexturesTest, AsksServersForPlainNames) {
    m_scene->SetName("Levels/One", 0);
    GetTerrain().SetDatasURL("http://land");
    GetTerrain().GetChunkTree().SetNodeMapNameAt(1, TerrainChunk::kAlbedoMap, "Tile");
    Kernel::HostServices& host = Kernel::GetInstance()->GetHostServices();
    std::string address;
    host.getCacheFileStatus = [](const String&) { return -1.f; };
    host.addCacheFile = [&](const String&, const String& url, const String&, bool) {
        address = url.GetText();
    };
    Update({-59, 2, -59});
    EXPECT_EQ(address, "http://land/Resources/Textures/Tile.dds");
}

}  // namespace Corvane::EngineCore
