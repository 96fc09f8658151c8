#include "EngineCore/LowLevel/Graphics/GFXParticleSystem.h"

#include "EngineCore/LowLevel/Graphics/GFXPolygonTrail.h"
#include "tests/Support/ResourcesTest.h"

namespace Corvane::EngineCore {

namespace {

/// The resources behind effects, and their files.
class GFXParticleSystemTest : public Testing::ResourcesTest {
protected:
    GFXParticleSystemTest() {
        EngineEnvironment::Edit().workPath = m_folder.GetPath().c_str();
        m_folder.Write("Resources/Particles/x", "");
        m_folder.Write("Resources/Trails/x", "");
    }

    Ref<GFXParticleSystem> Load(const char* name) {
        return m_resources.Get<GFXParticleSystem>(Resource::kParticleSystem, name);
    }
    /// Saves a new system in the way of an old version, which ended its record somewhere before the end.
    std::string WriteOldFile(uint8_t version, GFXParticleSystem::EmitterType type) {
        const auto system = MakeResource<GFXParticleSystem>(Resource::kParticleSystem, "Old");
        system->emitterType = type;
        system->SetOption(GFXParticleSystem::kAutoStart, false);
        system->scale = 5;
        system->rotationSpeed = 5;
        system->priority = 5;
        system->scaleRandom = 5;
        EXPECT_TRUE(system->Save());
        const std::string path = "Resources/Particles/Old.par";
        std::string file = m_folder.Read(path);
        constexpr size_t kBody = 75;
        const size_t header = file.size() - kBody;
        file[header - 1] = char(version);
        const size_t fromEnd[] = {0, 9, 9, 9, 5, 2, 1, 0};
        file.resize(file.size() - fromEnd[version]);
        constexpr size_t kParameters = 5;
        if (version < 3) file.erase(header + kParameters, 3 * sizeof(float));
        m_folder.Write(path, file);
        return path;
    }
};

TEST_F(GFXParticleSystemTest, FilesKeepEverything) {
    const auto check = [this](const char* folder, auto system, auto load) {
        // No two bytes of the record are the same, so that none may change its place.
        ASSERT_TRUE(system->Save());
        const std::string path = std::string("Resources/") + folder;
        const std::string file = m_folder.Read(path);
        system->SetName("Other");
        const auto copy = load();
        ASSERT_TRUE(copy);
        ASSERT_NE(copy, system);
        EXPECT_FALSE(copy->HasBeenModified());
        ASSERT_TRUE(copy->Save());
        EXPECT_EQ(m_folder.Read(path), file);
    };

    const auto system = MakeResource<GFXParticleSystem>(Resource::kParticleSystem, "Sparks");
    const auto texture = GetResource(Resource::kTexture, "Dot");
    system->texture = texture;
    system->SetOption(GFXParticleSystem::kIsDestroyedByCollision, true);
    system->emitterType = GFXParticleSystem::kSphere;
    for (int i = 0; i < 3; ++i) system->emitterParameters[i] = float(i + 1);
    system->maxCount = 0x1234;
    uint8_t value = 10;
    for (uint8_t* byte :
         {&system->initiallyAlive, &system->generationRate, &system->initialSpeed,
          &system->initialSpeedRandom, &system->lifeTime, &system->lifeTimeRandom, &system->gravityRandom,
          &system->rotationSpeed, &system->rotationSpeedRandom, &system->keyTimes[0], &system->keyTimes[1],
          &system->scaleRandom, &system->priority})
        *byte = value++;
    system->gravity = -7;
    system->friction = -8;
    system->scale = 3;
    check("Particles/Sparks.par", system, [this] { return Load("Sparks"); });
    EXPECT_EQ(Load("Sparks")->texture, texture.Get());
    EXPECT_EQ(Load("Sparks")->gravity, -7);

    const auto trail = MakeResource<GFXPolygonTrail>(Resource::kPolygonTrail, "Ribbon");
    trail->texture = texture;
    trail->SetOption(GFXPolygonTrail::kUseTextureWrapping, true);
    trail->segmentGenerationStep = 2;
    trail->segmentLifeTime = 3;
    trail->segmentMiddleTime = 4;
    trail->segmentMaxCount = 0x506;
    trail->segmentEndSpacing = 0.5f;
    const auto loadTrail = [this] {
        return m_resources.Get<GFXPolygonTrail>(Resource::kPolygonTrail, "Ribbon");
    };
    check("Trails/Ribbon.tra", trail, loadTrail);
    EXPECT_EQ(loadTrail()->segmentMaxCount, 0x506);
}

TEST_F(GFXParticleSystemTest, EditorsSetSharesOfTheWhole) {
    const auto system = MakeResource<GFXParticleSystem>(Resource::kParticleSystem, "Sparks");
    const auto trail = MakeResource<GFXPolygonTrail>(Resource::kPolygonTrail, "Ribbon");
    const float nothing = std::numeric_limits<float>::quiet_NaN();
    const struct {
        float share;
        int value, signedValue;
    } rows[] = {{0.5f, 127, 63}, {1.5f, 255, 127}, {-0.5f, 0, -63}, {-2, 0, -127}, {nothing, 0, 0}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.share);
        for (Resource* resource : {static_cast<Resource*>(system), static_cast<Resource*>(trail)})
            resource->SetFlag(Resource::kModified, false);
        system->SetParticleLifeTime(row.share);
        system->SetParticleGravity(row.share);
        trail->SetSegmentMiddleTime(row.share);
        EXPECT_EQ(system->lifeTime, row.value);
        EXPECT_EQ(system->gravity, row.signedValue);
        EXPECT_EQ(trail->segmentMiddleTime, row.value);
        EXPECT_TRUE(system->HasBeenModified() && trail->HasBeenModified());
    }
    for (const auto& [scale, expected] : {std::pair(0.5f, 1.f), {2, 2}, {99, 32}, {nothing, 1}}) {
        system->SetParticleScale(scale);
        EXPECT_EQ(system->scale, expected);
    }
    system->SetEmitterParam(3, 5);
    system->SetParticleSize(4, 5);
    EXPECT_EQ(system->sizes[3], 0) << "there is no such key";
    system->SetFlag(Resource::kModified, false);
    system->SetOption(GFXParticleSystem::kFacesUp, true);
    EXPECT_TRUE(system->HasBeenModified());
}

TEST_F(GFXParticleSystemTest, LoadsOldVersions) {
    using System = GFXParticleSystem;
    const struct {
        uint8_t version;
        System::EmitterType type;
        float parameters[2];
        float scale;
        uint8_t rotationSpeed, priority, scaleRandom;
    } rows[] = {
        {1, System::kPoint, {0, 0}, 1, 0, 127, 128},
        {2, System::kCone, {Math::kPi / 8, 0}, 1, 0, 127, 128},
        {2, System::kDisc, {-Math::kPi / 2, 50}, 1, 0, 127, 128},
        {2, System::kCircle, {-Math::kPi / 2, 7}, 1, 0, 127, 128},
        {2, System::kSphere, {-1, 10}, 1, 0, 127, 128},
        {3, System::kDisc, {0, 0}, 1, 0, 127, 128},
        {4, System::kDisc, {0, 0}, 5, 0, 127, 128},
        {5, System::kDisc, {0, 0}, 5, 5, 127, 128},
        {6, System::kDisc, {0, 0}, 5, 5, 5, 128},
        {7, System::kDisc, {0, 0}, 5, 5, 5, 5},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(int(row.version));
        WriteOldFile(row.version, row.type);
        const Ref<System> system = Load("Old");
        ASSERT_TRUE(system);
        EXPECT_EQ(system->HasOption(System::kAutoStart), row.version == 1);
        EXPECT_EQ(system->emitterType, row.type);
        EXPECT_EQ(system->emitterParameters[0], row.parameters[0]);
        EXPECT_EQ(system->emitterParameters[1], row.parameters[1]);
        EXPECT_EQ(system->maxCount, 128);
        EXPECT_EQ(system->scale, row.scale);
        EXPECT_EQ(system->rotationSpeed, row.rotationSpeed);
        EXPECT_EQ(system->priority, row.priority);
        EXPECT_EQ(system->scaleRandom, row.scaleRandom);
    }
}

TEST_F(GFXParticleSystemTest, RefusesFilesThatEndTooEarly) {
    const std::string path = WriteOldFile(7, GFXParticleSystem::kPoint);
    std::string file = m_folder.Read(path);
    file.pop_back();
    m_folder.Write(path, file);
    EXPECT_FALSE(Load("Old"));
}

}  // namespace

}  // namespace Corvane::EngineCore
