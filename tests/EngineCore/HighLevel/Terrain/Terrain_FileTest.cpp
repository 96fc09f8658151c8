#include <random>

#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"
#include "EngineCore/HighLevel/Scene/SceneFactory.h"
#include "EngineCore/HighLevel/Terrain/TerrainHeightMap.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"
#include "tests/Support/Landscape.h"
#include "tests/Support/SceneTest.h"

namespace Corvane::EngineCore {

namespace {

float GetHills(float x, float z) {
    return 20 * std::sin(x * 0.05f) * std::cos(z * 0.04f) + 4 * std::sin(z * 0.7f);
}

class Terrain_FileTest : public Testing::SceneTest {
protected:
    Terrain_FileTest() {
        EXPECT_TRUE(m_scene->CreateTerrain());
        SetMode(EngineEnvironment::Mode::kEditor);
    }
    static void SetMode(EngineEnvironment::Mode mode) { EngineEnvironment::Edit().mode = mode; }
    Terrain& GetTerrain() const { return *m_scene->GetTerrain(); }

    template <typename Write>
    std::string WriteFile(Write write) const {
        // The editor doesn't write over a damaged one.
        std::filesystem::remove(m_folder / "terrain");
        File file;
        EXPECT_TRUE(file.OpenForSave(m_path));
        write(file);
        EXPECT_TRUE(file.Close());
        return m_folder.Read("terrain");
    }
    std::string Save() const {
        return WriteFile([&](File& file) { EXPECT_TRUE(GetTerrain().Save(file)); });
    }
    bool Load(const std::string& record) const {
        m_folder.Write("terrain", record);
        File file;
        EXPECT_TRUE(file.OpenForLoad(m_path));
        return GetTerrain().Load(file, 35);
    }

    /// Has something of everything.
    void FillTerrain() {
        Terrain& terrain = Testing::AddLandscape(*m_scene, {2, 2, 8, 32}, GetHills);
        terrain.settings.flags = Terrain::kIsCollider | 0x1000;
        terrain.settings.emissive = GFXColor(0x10203040);
        terrain.settings.chunkSize = 16;
        terrain.settings.chunkTextureSize = 512;
        terrain.GetChunks()[1].mapNames[TerrainChunk::kLightMap] = "Light";

        terrain.GetGeometryModifiers().AddEmpty(2);
        Terrain::GeometryModifier& modifier = terrain.GetGeometryModifiers()[1];
        modifier.amount = 3;
        modifier.parameters[7] = 8;
        modifier.resources[1] = m_heights;
        modifier.masks.AddEmpty(3);
        modifier.masks.Get(3)->SetSize(2);
        modifier.masks.Get(3)->GetValues()[2] = 77;

        terrain.GetMaterialLayers().AddEmpty();
        TerrainMaterialLayer& material = terrain.GetMaterialLayers()[0];
        material.name = "Rock";
        material.albedoMapName = "RockAlbedo";
        material.heightRange.max = 500;
        material.masks.AddEmpty(2);

        terrain.GetRoadLayers().AddEmpty();
        terrain.GetRoadLayers()[0].affectedChunks.Add(1);
        terrain.GetRoadLayers()[0].AddCurve().AddPoint({1, 2, 3});

        terrain.GetVegetationLayers().AddEmpty(2);
        terrain.GetVegetationLayers()[1].name = "Reed";
        terrain.GetVegetationLayers()[1].viewDistance = 60;
        EXPECT_TRUE(terrain.AddChunkVegetationLayerInfluence(2, 1));
        EXPECT_FALSE(terrain.AddChunkVegetationLayerInfluence(2, 1));
        EXPECT_TRUE(terrain.AddChunkVegetationAnchor(2, 1, {1, 2, 3}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}, 0.5f,
                                                     GFXColor(0xFF0000FF)));
    }
    void ExpectFilledTerrain() {
        const Terrain& terrain = GetTerrain();
        EXPECT_EQ(terrain.GetChunks().GetCount(), 4u);
        EXPECT_EQ(terrain.GetChunkTree().GetNodes().GetCount(), 5u);
        EXPECT_EQ(terrain.GetChunkTree().GetTotalDepth(), 2u);
        float height;
        ASSERT_TRUE(terrain.GetHeight(20, 28, height));
        EXPECT_NEAR(height, GetHills(20, 28), 0.02f);
        EXPECT_EQ(terrain.settings.flags, Terrain::kIsCollider | 0x1000u);
        EXPECT_EQ(terrain.settings.emissive, GFXColor(0x10203040));
        EXPECT_EQ(terrain.settings.chunkSize, 16);
        EXPECT_EQ(terrain.settings.chunkTextureSize, 512);
        EXPECT_EQ(terrain.GetChunks()[1].mapNames[TerrainChunk::kLightMap], "Light");

        ASSERT_EQ(terrain.GetGeometryModifiers().GetCount(), 2u);
        const Terrain::GeometryModifier& modifier = terrain.GetGeometryModifiers()[1];
        EXPECT_EQ(modifier.amount, 3);
        EXPECT_EQ(modifier.parameters[7], 8);
        EXPECT_EQ(modifier.resources[0], nullptr);
        EXPECT_EQ(modifier.resources[1], m_heights);
        ASSERT_NE(modifier.masks.Get(3), nullptr);
        EXPECT_EQ(modifier.masks.Get(3)->GetValues()[2], 77);
        ASSERT_EQ(terrain.GetMaterialLayers().GetCount(), 1u);
        EXPECT_EQ(terrain.GetMaterialLayers()[0].name, "Rock");
        EXPECT_EQ(terrain.GetMaterialLayers()[0].albedoMapName, "RockAlbedo");
        EXPECT_EQ(terrain.GetMaterialLayers()[0].heightRange.max, 500);
        EXPECT_TRUE(terrain.GetMaterialLayers()[0].masks.Contains(2));
        ASSERT_EQ(terrain.GetRoadLayers().GetCount(), 1u);
        EXPECT_EQ(terrain.GetRoadLayers()[0].affectedChunks[0], 1u);
        EXPECT_EQ(terrain.GetRoadLayers()[0].curves[0].GetPoints()[0], Vector3(1, 2, 3));
        EXPECT_EQ(terrain.GetRoadLayers()[0].curves[0].GetType(), Curve3::kCatmullRom);
        ASSERT_EQ(terrain.GetVegetationLayers().GetCount(), 2u);
        EXPECT_EQ(terrain.GetVegetationLayers()[1].name, "Reed");
        EXPECT_EQ(terrain.GetVegetationLayers()[1].viewDistance, 60);
        ASSERT_NE(terrain.GetChunks()[2].vegetation.Get(1), nullptr);
        const TerrainChunk::EntityAnchor& anchor = (*terrain.GetChunks()[2].vegetation.Get(1))[0];
        EXPECT_EQ(anchor.position, Vector3(1, 2, 3));
        EXPECT_EQ(anchor.axes[1][1], 127);
        EXPECT_EQ(anchor.color, GFXColor(0xFF00007F));
    }

    const String m_path = (m_folder / "terrain").c_str();
    const Ref<Resource> m_heights = Ref<Resource>::Adopt(
        Resource::GetFactory()->CreatePersistantResource(Resource::kHeightMap, "Heights"));
    Testing::LogCapture m_log;
};

/// A terrain of one flat chunk with a layer of each kind, as one version stores it.
void WriteOldTerrain(File& file, uint8_t version) {
    const auto writeSection = [&](auto write) {
        EXPECT_TRUE(file.BeginWriteSection());
        write();
        file.EndWriteSection();
    };
    const auto writeMasks = [&](uint8_t since) {
        file << uint16_t(1) << uint16_t(0);
        if (version > since) file << uint8_t(1) << uint8_t(200);
    };
    file << version;
    writeSection([&] {
        if (version > 10) file << Vector3() << Vector3();
        file << uint16_t(1);
        if (version > 10) file << uint16_t(7) << uint16_t(7);
        if (version > 30) file << uint8_t(8);
        if (version > 33) file << uint16_t(256);
        file << 0x1E << Vector3(8, 0, 8) << Vector3(0, 0, 0) << Vector3(16, 0, 16);
        // A map of 2 × 2 samples, all of them 5 high.
        file << uint8_t(1) << uint8_t(2) << uint8_t(1) << uint8_t(1) << uint8_t(0) << 5.f << uint16_t(4);
        for (int i = 0; i < 4; ++i) file << uint8_t(0) << uint8_t(0) << uint8_t(0);
        file << "Albedo"
             << "Normal";
        if (version > 17) file << "Light";
        file << 1 << 0 << 1 << Vector3(1, 2, 3);
        for (int i = 0; i < 9; ++i) file << uint8_t(i);
        if (version <= 29) file << uint8_t(99);
        file << GFXColor(0x11223344);
    });
    writeSection([&] {
        file << uint16_t(1) << uint8_t(1) << uint8_t(2);
        if (version > 18) file << uint8_t(3);
        file << 4.f;
        if (version > 13) file << 5.f;
        for (int i = 0; i < 12; ++i) file << float(6 + i);
        if (version > 9) file << uint16_t(0);
        writeMasks(12);
    });
    writeSection([&] {
        if (version > 25) file << GFXColor(1);
        if (version > 3) file << GFXColor(2) << GFXColor(3) << GFXColor(4);
        file << uint16_t(1) << uint8_t(1);
        if (version > 5) file << uint8_t(2);
        file << uint8_t(3) << "A"
             << "B" << Vector2(4, 5) << Vector2(6, 7);
        if (version > 6) file << 8.f << 9.f << 10.f;
        if (version > 7) file << 11.f;
        if (version > 23) file << 12.f << 13.f << 14.f << 15.f << 16.f;
        if (version > 24) file << uint16_t(17);
        if (version <= 3) file << 0 << 0 << 0;
        writeMasks(27);
        if (version > 14) file << "Name";
        if (version > 15) file << GFXColor(18);
    });
    writeSection([&] {
        file << uint16_t(1) << uint8_t(0) << uint8_t(8) << GFXColor(1) << Vector2(2, 3) << 4.f << 5.f << 6.f;
        if (version > 1) file << 7.f << 8.f;
        if (version > 20) file << 9.f << 10.f;
        if (version > 36) file << 11.f;
        if (version > 28) file << 12.f << 13.f << 14.f << 15.f;
        if (version > 2) file << 16.f << 17.f;
        if (version > 19) file << 18.f << 19.f;
        if (version > 32) file << 20.f;
        file << "";
        writeMasks(26);
        if (version > 35) file << "Name";
    });
    if (version > 31) {
        writeSection([&] {
            file << uint16_t(1) << "Road" << uint8_t(0) << uint8_t(0) << ""
                 << "" << 0.f << GFXColor(1);
            if (version > 34) file << 3.f << 4.f;
            file << uint16_t(0) << uint16_t(0);
        });
    }
    if (version > 11) {
        writeSection([&] { file << uint16_t(1) << uint16_t(0) << uint16_t(1) << 0xFFFFFFFF << 0 << 0; });
    }
    if (version > 16) file << 0x21;
}

}  // namespace

TEST_F(Terrain_FileTest, LoadsWhatItHasSaved) {
    FillTerrain();
    const std::string record = Save();
    GetTerrain().settings = {};
    ASSERT_TRUE(Load(record));
    ExpectFilledTerrain();
    EXPECT_EQ(m_log.Take().back(),
              Testing::LogCapture::Line(Log::kLoadSave, "Terrain loaded (4 chunks, 5 nodes, 2 levels)"));
    // Once heights are rounded, they stay.
    EXPECT_EQ(Save(), record);
}

TEST_F(Terrain_FileTest, ThePlayerLeavesOutWhatItWasMadeFrom) {
    FillTerrain();
    const std::string record = Save();
    SetMode(EngineEnvironment::Mode::kRuntime);
    ASSERT_TRUE(Load(record));
    EXPECT_TRUE(GetTerrain().GetGeometryModifiers().IsEmpty());
    EXPECT_TRUE(GetTerrain().GetMaterialLayers().IsEmpty());
    // All the rest is there.
    EXPECT_EQ(GetTerrain().settings.emissive, GFXColor(0x10203040));
    EXPECT_EQ(GetTerrain().GetVegetationLayers().GetCount(), 2u);
    EXPECT_EQ(GetTerrain().GetRoadLayers().GetCount(), 1u);
    EXPECT_EQ(GetTerrain().GetChunkTree().GetNodes().GetCount(), 5u);
}

TEST_F(Terrain_FileTest, GoesWithTheScene) {
    FillTerrain();
    m_scene->SetPersistant("Level");
    ASSERT_TRUE(m_scene->Save());
    ASSERT_TRUE(m_scene->Reload());
    ASSERT_NE(m_scene->GetTerrain(), nullptr);
    ExpectFilledTerrain();

    auto copy = Ref<Scene>::Adopt(Scene::GetFactory()->CreateTemporaryScene());
    ASSERT_TRUE(copy->Copy(*m_scene));
    std::swap(m_scene, copy);
    ExpectFilledTerrain();
}

TEST_F(Terrain_FileTest, ScenesKeepWhatIsDamaged) {
    FillTerrain();
    m_scene->SetPersistant("Level");
    ASSERT_TRUE(m_scene->Save());
    const auto readScene = [&] { return m_folder.Read("Scenes/Level.scn"); };
    std::string record = Save();
    // The number of chunks, behind the version, the section's size and the box. Then that size.
    for (const size_t damage : {1 + 4 + 24, 4}) {
        std::string scene = readScene();
        const size_t place = scene.find(record);
        ASSERT_NE(place, scene.npos);
        record[damage] = scene[place + damage] = 3;
        m_folder.Write("Scenes/Level.scn", scene);
        ASSERT_TRUE(m_scene->Reload());
        EXPECT_EQ(m_scene->GetTerrain(), nullptr);
        ASSERT_TRUE(m_scene->Save());
        EXPECT_NE(readScene().find(record), scene.npos);
    }

    // A new terrain takes its place for good.
    ASSERT_TRUE(m_scene->CreateTerrain());
    m_scene->DestroyTerrain();
    ASSERT_TRUE(m_scene->Save());
    EXPECT_EQ(readScene().find(record), record.npos);
}

TEST_F(Terrain_FileTest, LoadsAllVersions) {
    for (uint8_t version = 1; version <= 38; ++version) {
        SCOPED_TRACE(int(version));
        GetTerrain().settings = {};
        ASSERT_TRUE(Load(WriteFile([=](File& file) { WriteOldTerrain(file, version); })));
        const Terrain& terrain = GetTerrain();
        const Terrain::Settings& settings = terrain.settings;
        ASSERT_EQ(terrain.GetChunks().GetCount(), 1u);
        EXPECT_EQ(terrain.GetColumnCount(), 1u);
        EXPECT_EQ(terrain.GetChunkTree().GetNodes().GetCount(), 1u);
        EXPECT_EQ(settings.flags, (version > 16 ? 0x21u : 0u) | (version < 22 ? 0x10u : 0u));
        EXPECT_EQ(settings.emissive, GFXColor(version > 25 ? 1 : 0xFF));
        EXPECT_EQ(settings.specular, GFXColor(version > 3 ? 4 : 0xFF));
        EXPECT_EQ(settings.chunkSize, version > 30 ? 8 : 32);
        EXPECT_EQ(settings.chunkTextureSize, version > 33 ? 256 : 1024);

        const TerrainChunk& chunk = terrain.GetChunks()[0];
        EXPECT_EQ(chunk.flags, 0u);
        EXPECT_EQ(chunk.geometryMap.GetHeight(1, 1), 5);
        EXPECT_EQ(chunk.boundingBox.max, Vector3(16, 5, 16));
        EXPECT_EQ(chunk.mapNames[TerrainChunk::kLightMap], version > 17 ? "Light" : "");
        EXPECT_EQ((*chunk.vegetation.Get(0))[0].color, GFXColor(version > 29 ? 0x11223344 : 0x11223363));

        const Terrain::GeometryModifier& modifier = terrain.GetGeometryModifiers()[0];
        EXPECT_EQ(modifier.options, version > 18 ? 3 : 0);
        EXPECT_EQ(modifier.softness, version > 13 ? 5 : 0.5f);
        EXPECT_EQ(modifier.parameters[7], 17);
        EXPECT_EQ(modifier.masks.Get(0)->GetSize(), version > 12 ? 1u : 0u);

        const TerrainMaterialLayer& material = terrain.GetMaterialLayers()[0];
        EXPECT_EQ(material.slopeRange.extra[0], version > 6 ? 10 : 0);
        EXPECT_EQ(material.slopeRange.extra[1], version > 7 ? 11 : 0);
        EXPECT_EQ(material.softness, version > 23 ? 16 : 0);
        EXPECT_EQ(material.relaxingIterations, version > 24 ? 17 : 0);
        EXPECT_EQ(material.masks.Get(0)->GetSize(), version > 27 ? 1u : 0u);
        EXPECT_EQ(material.color, GFXColor(version > 15 ? 18 : 0xFFFFFFFF));

        const TerrainVegetationLayer& vegetation = terrain.GetVegetationLayers()[0];
        EXPECT_EQ(vegetation.slopeRange.max, version > 1 ? 8 : 1);
        EXPECT_EQ(vegetation.slopeInfluence, version > 36 ? 11 : 1);
        EXPECT_EQ(vegetation.heightRange.extra[1], version > 28 ? 15 : 0);
        EXPECT_EQ(vegetation.windSpeed, version > 2 ? 17 : 1);
        EXPECT_EQ(vegetation.lightMapMix, version > 19 ? 19 : 0);
        EXPECT_EQ(vegetation.scaleRandomFactor, version > 32 ? 20 : 0.7f);
        EXPECT_EQ(vegetation.name, version > 35 ? "Name" : "");
        ASSERT_EQ(terrain.GetRoadLayers().GetCount(), version > 31 ? 1u : 0u);
        if (version > 31) {
            EXPECT_EQ(terrain.GetRoadLayers()[0].innerWidth, version > 34 ? 3 : 2);
        }
    }
}

TEST_F(Terrain_FileTest, DamagedFilesGiveOneLine) {
    FillTerrain();
    const std::string record = Save();
    std::minstd_rand random;
    uint32_t failureCount = 0;
    const Ref<Object> camera = Make(Object::kTypeCamera, 0);
    camera->GetCameraAttributes()->ComputeMatrices();
    for (int i = 0; i < 600; ++i) {
        std::string damaged = record;
        if (i < 100)
            damaged.resize(random() % record.size());
        else
            for (int k = 0; k < 3; ++k) damaged[random() % record.size()] = char(random());
        m_log.Take();
        const bool isLoaded = Load(damaged);
        // What the terrain refers to may be missing, too.
        size_t lineCount = 0;
        for (const auto& [category, text] : m_log.Take()) lineCount += text.find("damaged") != text.npos;
        EXPECT_EQ(GetTerrain().GetChunks().IsEmpty(), !isLoaded);
        if (!isLoaded) {
            EXPECT_EQ(lineCount, 1u);
        }
        failureCount += !isLoaded;
        // What is loaded can be used.
        float height;
        GetTerrain().GetHeight(3, 4, height);
        GetTerrain().Update(camera);
        if (i % 10 == 0) Save();
    }
    EXPECT_GT(failureCount, 100u);
    EXPECT_TRUE(Load(record));
}

TEST_F(Terrain_FileTest, RefusesChunksWithoutAWidth) {
    for (const float width : {1e-45f, 1.f}) {
        Terrain& terrain = Testing::AddLandscape(*m_scene, {1, 1, 2, 16}, GetHills);
        terrain.GetChunks()[0].boundingBox.min = {0, 0, 0};
        terrain.GetChunks()[0].boundingBox.max = {width, 0, 16};
        terrain.RebuildChunkTree();
        EXPECT_EQ(Load(Save()), width == 1);
        uint32_t chunk;
        Vector3 point, normal;
        float distance;
        EXPECT_EQ(GetTerrain().LaunchRay({{0, 99, 8}, {0, -99, 8}}, chunk, point, normal, distance),
                  width == 1);
    }
}

TEST_F(Terrain_FileTest, KeepsThePicturesOfAllNodes) {
    const auto getNames = [&] {
        std::vector<std::string> names;
        for (const auto& node : GetTerrain().GetChunkTree().GetNodes())
            names.push_back(node.mapNames[TerrainChunk::kAlbedoMap].GetText());
        return names;
    };
    Testing::AddLandscape(*m_scene, {2, 2, 2, 16}, GetHills);
    std::vector<std::string> names;
    for (uint32_t i = 0; i < GetTerrain().GetChunkTree().GetNodes().GetCount(); ++i) {
        names.push_back("Node" + std::to_string(i));
        GetTerrain().GetChunkTree().SetNodeMapNameAt(i, TerrainChunk::kAlbedoMap, names[i].c_str());
    }
    ASSERT_TRUE(Load(Save()));
    EXPECT_EQ(getNames(), names);
}

TEST_F(Terrain_FileTest, TellsWhatItRefersTo) {
    FillTerrain();
    GetTerrain().GetChunkTree().SetNodeMapNameAt(0, TerrainChunk::kAlbedoMap, "Coarse");
    GetTerrain().SetChunkModifiedAt(1, TerrainChunk::kLightMapModified);
    SetMode(EngineEnvironment::Mode::kRuntime);
    using Names = std::vector<std::string>;
    const auto getNames = [&](uint32_t type, bool onlyModified) {
        ResourceRefs refs = {{Resource::kTexture, "Coarse"}};
        GetTerrain().SearchReferencedResources(type, refs, onlyModified);
        EXPECT_FALSE(GetTerrain().SearchReferencedResources(type, refs, onlyModified));
        Names names;
        for (const ResourceRef& ref : refs) names.push_back(ref.name.GetText());
        return names;
    };
    EXPECT_EQ(getNames(Resource::kTexture, false), (Names{"Coarse", "Light"}));
    EXPECT_EQ(getNames(Resource::kTexture, true), Names{"Coarse"});
    EXPECT_EQ(getNames(Resource::kMesh, false), Names{"Coarse"});
    GetTerrain().settings.flags |= Terrain::kKeepsNodeTexturesSecret;
    EXPECT_EQ(getNames(Resource::kTexture, false), Names{"Coarse"});
    // In the editor, what the land was made from counts, too.
    SetMode(EngineEnvironment::Mode::kEditor);
    EXPECT_EQ(getNames(ResourceRef::kEveryType, false), (Names{"Coarse", "Heights", "RockAlbedo"}));
}

TEST_F(Terrain_FileTest, HeightMapsAreResources) {
    TerrainHeightMap& map = static_cast<TerrainHeightMap&>(*m_heights);
    EXPECT_EQ(map.GetInterpolatedValue(0.5f, 0.5f), 1);
    ASSERT_TRUE(map.SetSize(4, 2));
    for (uint32_t i = 0; i < 8; ++i) map.SetValue(i % 4, i / 4, float(i));
    map.SetValue(4, 0, 100);
    float min, max;
    map.FindValueRange(min, max);
    EXPECT_EQ(min, 0);
    EXPECT_EQ(max, 7);
    EXPECT_EQ(map.GetInterpolatedValue(0.375f, 0.5f), 5.5f);
    m_folder.Write("Resources/HeightMaps/x", "");
    ASSERT_TRUE(map.Save());
    map.Clear(0);
    ASSERT_TRUE(map.Reload());
    EXPECT_EQ(map.GetInterpolatedValue(1, 1), 7);

    const std::string file = m_folder.Read("Resources/HeightMaps/Heights.hmp");
    m_folder.Write("Resources/HeightMaps/Heights.hmp", file.substr(0, file.size() - 1));
    m_log.Take();
    EXPECT_FALSE(map.Reload());
    EXPECT_EQ(m_log.Take().size(), 1u);
}

}  // namespace Corvane::EngineCore
