#include "EngineCore/HighLevel/Object/ObjectAttributes.h"

#include <functional>

#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectColliderAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectGroupAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectLightAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectOccluderAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectProjectorAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectReflectorAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectSensorAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectSfxAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "tests/Support/AttributesTest.h"
#include "tests/Support/Geometry.h"
#include "tests/Support/LogCapture.h"

namespace Corvane::EngineCore {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

class ObjectAttributesTest : public Testing::AttributesTest {
protected:
    static ObjectAttributes* GetAttributes(const Object* object) {
        ObjectAttributes* all[] = {object->GetCameraAttributes(),    object->GetGroupAttributes(),
                                   object->GetLightAttributes(),     object->GetSfxAttributes(),
                                   object->GetShapeAttributes(),     object->GetSensorAttributes(),
                                   object->GetOccluderAttributes(),  object->GetColliderAttributes(),
                                   object->GetReflectorAttributes(), object->GetProjectorAttributes()};
        return *std::find_if(std::begin(all), std::end(all), std::identity());
    }

    /// Writes sections within the current one.
    static void WriteSection(File& file, const std::function<void()>& write) {
        file.BeginWriteSection();
        write();
        file.EndWriteSection();
    }
    /// What the records of meshes and effects name.
    struct NamedResources {
        Ref<GFXMesh> mesh;
        Ref<GFXMaterial> wood, iron;
        Ref<GFXParticleSystem> fire, smoke;
        Ref<GFXPolygonTrail> sword;
    };
    NamedResources MakeNamedResources(const std::string& pack = "") {
        NamedResources resources = {
            MakeResource<GFXMesh>(Resource::kMesh, (pack + "mesh").c_str()),
            MakeResource<GFXMaterial>(Resource::kMaterial, (pack + "wood").c_str()),
            MakeResource<GFXMaterial>(Resource::kMaterial, (pack + "iron").c_str()),
            MakeResource<GFXParticleSystem>(Resource::kParticleSystem, (pack + "fire").c_str()),
            MakeResource<GFXParticleSystem>(Resource::kParticleSystem, (pack + "smoke").c_str()),
            MakeResource<GFXPolygonTrail>(Resource::kPolygonTrail, (pack + "sword").c_str()),
        };
        for (int i = 0; i < 3; ++i) {
            resources.mesh->CreateSubset()->SetVB(
                GFXVertexBuffer::Create(GFXVertexBuffer::kPNT, GFXBuffer::kStatic, 2));
        }
        resources.wood->SetOption(GFXMaterial::kPreLightingReceiver, true);
        return resources;
    }
    /// The record of a shape's mesh as it is written today.
    static void WriteMesh(File& file, uint32_t options = 0x12) {
        file << options << uint8_t(200);
        WriteSection(file, [&] { file << "mesh"; });
        WriteSection(file,
                     [&] { file << 3u << uint8_t(255) << "wood" << uint8_t(0) << uint8_t(255) << "iron"; });
        WriteSection(file, [&] { WriteColors(file); });
    }
    static void WriteColors(File& file) {
        file << 1u << uint8_t(255) << 0xFFFFFFFFu << uint8_t(1) << 2u << uint8_t(4) << GFXVertexBuffer::kC
             << 0xFFABCDEFu << 0xFF123456u;
    }
    static void WriteLightmaps(File& file) {
        WriteSection(file, [&] { file << 0u; });
    }
};

TEST_F(ObjectAttributesTest, SaveWhatTheyLoadedOrCopied) {
    struct Row {
        Object::Type type;
        std::function<void(File&)> write;
    };
    const Row rows[] = {
        {Object::kTypeCamera,
         [](File& file) {
             file << 0.5f << 1.0f << 99.0f << "map";
             for (float i = 1; i <= 9; ++i) file << i / 10;
         }},
        {Object::kTypeLight,
         [](File& file) {
             file << ObjectLightAttributes::kPoint << GFXColor(0x12345678) << 0xFCu << 5.0f << 6.0f;
         }},
        {Object::kTypeSfx,
         [](File& file) {
             file << uint8_t(2);
             for (const char* name : {"fire", "smoke"}) {
                 WriteSection(
                     file, [&] { file << uint8_t(1) << name << Vector3(1, 2, 3) << Quaternion(0, 1, 0, 0); });
             }
             file << uint8_t(1);
             WriteSection(file,
                          [&] { file << uint8_t(1) << "sword" << Vector3(1, 2, 3) << Vector3(4, 5, 6); });
         }},
        {Object::kTypeShape,
         [](File& file) {
             file << uint8_t(2);
             WriteMesh(file);
             WriteLightmaps(file);
         }},
        {Object::kTypeSensor,
         [](File& file) {
             file << 2u;
             for (uint8_t shape : {1, 2}) {
                 file << uint8_t(0) << uint8_t(7) << uint8_t(2) << shape << Vector3(1, 2, 3)
                      << Vector3(4, 5, 6) << 2.5f;
             }
         }},
        {Object::kTypeOccluder,
         [](File& file) {
             file << 2u;
             for (float i = 0; i < 6; ++i) file << Vector3(i, i * i, 1);
         }},
        {Object::kTypeCollider, [](File& file) { file << 1u; }},
        {Object::kTypeProjector,
         [](File& file) {
             file << 0x1Du << 0.5f << 20.0f << 2.0f << 0.7f << 3.0f << GFXColor(0x12345678) << uint8_t(3)
                  << uint8_t(5) << "picture";
         }},
    };
    const NamedResources resources = MakeNamedResources();
    for (const Row& row : rows) {
        SCOPED_TRACE(row.type);
        const std::string record = GetSection(row.write);
        const Ref<Object> object = Create(row.type), other = Create(row.type);
        ASSERT_TRUE(Load(GetAttributes(object), record));
        EXPECT_EQ(m_file.GetBytesLeft(), 0u);
        EXPECT_EQ(Save(GetAttributes(object)), record);
        EXPECT_TRUE(GetAttributes(other)->Copy(object));
        EXPECT_EQ(Save(GetAttributes(other)), record);
    }
}

TEST_F(ObjectAttributesTest, CopyReflectorsWithoutHeightFog) {
    const auto getRecord = [&](uint32_t flags, float fogA, float fogB) {
        return GetSection([&](File& file) {
            file << 10.0f << 20.0f << 1u << 2u << 3u << 4u << 0.5f << 0.6f << "mirror"
                 << "water" << flags << fogA << fogB;
        });
    };
    const Ref<Object> object = Create(Object::kTypeReflector), copy = Create(Object::kTypeReflector);
    const std::string record = getRecord(2, 7, 8);
    ASSERT_TRUE(Load(object->GetReflectorAttributes(), record));
    EXPECT_TRUE(object->GetReflectorAttributes()->refractionHeightFog.isOn);
    EXPECT_EQ(Save(object->GetReflectorAttributes()), record);
    copy->GetReflectorAttributes()->Copy(object);
    EXPECT_EQ(Save(copy->GetReflectorAttributes()), getRecord(0, 0, 0));
}

TEST_F(ObjectAttributesTest, LoadOldCameras) {
    const ObjectCameraAttributes defaults;
    for (uint8_t version : {18, 19, 26, 27, 35, 36, 38, 39}) {
        SCOPED_TRACE(int(version));
        const std::string record = GetSection([&](File& file) {
            if (version >= 19) file << 0.5f << 1.0f << 99.0f;
            if (version >= 27) file << "map";
            for (float i = 1; i <= 8 && version >= 36; ++i) file << i;
            if (version >= 39) file << 9.0f;
        });
        const Ref<Object> object = Create(Object::kTypeCamera);
        const ObjectCameraAttributes& camera = *object->GetCameraAttributes();
        ASSERT_TRUE(Load(object->GetCameraAttributes(), record, version));
        EXPECT_FALSE(m_file.HasOverrun());
        EXPECT_EQ(camera.maxViewDistance, version >= 19 ? 99 : defaults.maxViewDistance);
        EXPECT_EQ(camera.renderMap != nullptr, version >= 27);
        EXPECT_EQ(camera.effects.distortionTiling, version >= 36 ? 8 : defaults.effects.distortionTiling);
        EXPECT_EQ(camera.effects.velocityBlurFactor, version >= 39 ? 9 : 0);
    }
}

TEST_F(ObjectAttributesTest, LoadOldLights) {
    using Light = ObjectLightAttributes;
    struct Row {
        uint8_t version;
        uint32_t storedFlags;
        uint32_t flags;
        float staticValue;
    };
    const Row rows[] = {
        {17, 0, Light::kActive, 1},
        {17, Light::kHasStaticValues, Light::kActive, 1},
        {18, 0, 0, 1},
        {23, Light::kHasStaticValues, 0, 1},
        {24, Light::kHasStaticValues, Light::kHasStaticValues, 5},
        {24, 0, 0, 1},
    };
    for (const Row& row : rows) {
        const std::string record = GetSection([&](File& file) {
            file << Light::kDirectional << GFXColor() << row.storedFlags;
            if (row.staticValue == 5) file << 5.0f << 6.0f;
        });
        const Ref<Object> object = Create(Object::kTypeLight);
        ASSERT_TRUE(Load(object->GetLightAttributes(), record, row.version));
        EXPECT_FALSE(m_file.HasOverrun());
        EXPECT_EQ(object->GetLightAttributes()->flags, row.flags) << int(row.version);
        EXPECT_EQ(object->GetLightAttributes()->staticValues[0], row.staticValue) << int(row.version);
    }
}

TEST_F(ObjectAttributesTest, LoadOldReflectors) {
    for (uint8_t version : {27, 28, 31, 32, 33, 34}) {
        SCOPED_TRACE(int(version));
        const std::string record = GetSection([&](File& file) {
            file << 10.0f;
            if (version >= 32) file << 20.0f << 1u << 2u << 3u << 4u << 0.5f << 0.6f;
            file << "mirror";
            if (version >= 28) file << "water";
            if (version >= 34) file << 3u << 7.0f << 8.0f;
        });
        const Ref<Object> object = Create(Object::kTypeReflector);
        const ObjectReflectorAttributes& reflector = *object->GetReflectorAttributes();
        ASSERT_TRUE(Load(object->GetReflectorAttributes(), record, version));
        EXPECT_FALSE(m_file.HasOverrun());
        EXPECT_EQ(reflector.reflection.viewDistance, 10);
        EXPECT_EQ(reflector.refraction.viewDistance, version >= 32 ? 20 : 10);
        EXPECT_EQ(reflector.refraction.fogColor, GFXColor(version >= 32 ? 4 : 0xFF));
        EXPECT_EQ(reflector.refraction.fogDensity, version >= 32 ? 0.6f : 0);
        ASSERT_TRUE(reflector.reflection.renderMap);
        EXPECT_EQ(reflector.reflection.renderMap->GetName(), "mirror");
        EXPECT_EQ(reflector.refraction.renderMap != nullptr, version >= 28);
        EXPECT_EQ(reflector.refractionHeightFog.value, version >= 34 ? 8 : 0);
    }
}

TEST_F(ObjectAttributesTest, LoadOldSensors) {
    for (uint8_t version : {11, 12, 13, 15, 16}) {
        const std::string record = GetSection([&](File& file) {
            file << 2u;
            for (uint8_t id : {3, 4}) {
                file << uint8_t(0) << id << uint8_t(2) << uint8_t(1) << Vector3() << Vector3() << 2.0f;
                if (version <= 15) file << "name";
                if (version == 12) file << "more";
            }
        });
        const Ref<Object> object = Create(Object::kTypeSensor);
        ASSERT_TRUE(Load(object->GetSensorAttributes(), record, version));
        EXPECT_FALSE(m_file.HasOverrun());
        const auto& sensors = object->GetSensorAttributes()->GetSensors();
        ASSERT_EQ(sensors.GetCount(), 2u);
        EXPECT_EQ(sensors[1].id, 4) << int(version);
        EXPECT_TRUE(sensors[1].isActive);
    }
}

TEST_F(ObjectAttributesTest, LoadOldKindsWithoutAllTheirParts) {
    const NamedResources resources = MakeNamedResources();
    const auto writeEmitter = [](File& file) {
        file << uint8_t(1);
        WriteSection(file, [&] { file << uint8_t(1) << "fire" << Vector3() << Quaternion(); });
    };
    const Ref<Object> object = Create(Object::kTypeSfx | Object::kTypeCollider | Object::kTypeProjector);
    ASSERT_TRUE(Load(object->GetSfxAttributes(), GetSection(writeEmitter), 24));
    EXPECT_FALSE(m_file.HasOverrun());
    EXPECT_EQ(object->GetSfxAttributes()->GetEffects(ObjectSfxAttributes::kParticleEmitter).GetCount(), 1u);

    ASSERT_TRUE(Load(object->GetColliderAttributes(), GetSection([](File&) {}), 42));
    EXPECT_FALSE(m_file.HasOverrun());

    // What lies there belongs to something else.
    ASSERT_TRUE(Load(object->GetProjectorAttributes(), GetSection(writeEmitter), 37));
    EXPECT_EQ(m_file.GetPosition(), 0u);
    EXPECT_EQ(object->GetProjectorAttributes()->GetLens().clipMax, 50);
}

TEST_F(ObjectAttributesTest, LoadOldMeshes) {
    const NamedResources resources = MakeNamedResources();
    const std::string newest = GetSection([](File& file) {
        file << uint8_t(2);
        WriteMesh(file);
        WriteLightmaps(file);
    });
    for (uint8_t version : {5, 8, 9, 10, 11, 13, 14, 15, 22, 23, 28, 29, 32}) {
        SCOPED_TRACE(int(version));
        const std::string record = GetSection([&](File& file) {
            if (version >= 29) file << uint8_t(2);
            file << 0xFFFFFFFFu;
            if (version == 9 || version == 10) file << 0.786f << 1.0f;
            if (version >= 11) file << uint8_t(200);
            if (version >= 11 && version <= 13) file << uint8_t(1);
            if (version >= 11 && version <= 14) file << uint8_t(1);
            const std::string rest = newest.substr(4 + 1 + 4 + 1);
            file.WriteBuffer(rest.data(), 1, uint32_t(rest.size() - (version < 23 ? 8 : 0)));
        });
        const Ref<Object> object = Create(Object::kTypeShape);
        ASSERT_TRUE(Load(object->GetShapeAttributes(), record, version));
        std::string expected = newest;
        if (version < 9) expected[9] = char(255);  // there was no opacity yet
        EXPECT_EQ(Save(object->GetShapeAttributes()), expected);
    }

    // The oldest ones don't name their mesh, nor their materials, and had no section for the colours.
    for (uint8_t version : {1, 2, 3, 4}) {
        SCOPED_TRACE(int(version));
        const auto writeMaterials = [&](File& file) {
            WriteSection(file, [&] {
                file << uint32_t(version == 4);
                if (version == 4) file << uint8_t(255) << "wood";
            });
        };
        const Ref<Object> object = Create(Object::kTypeShape);
        const std::string record = GetSection([&](File& file) {
            if (version >= 2) file << 0x12u;
            if (version == 4) writeMaterials(file);
            if (version == 4)
                WriteSection(file, [&] { WriteColors(file); });
            else
                WriteColors(file);
        });
        ASSERT_TRUE(Load(object->GetShapeAttributes(), record, version));
        EXPECT_EQ(Save(object->GetShapeAttributes()), GetSection([&](File& file) {
                      file << uint8_t(2) << (version >= 2 ? 0x12u : 0u) << uint8_t(255);
                      WriteSection(file, [&] { file << ""; });
                      writeMaterials(file);
                      // Nothing is known of the vertices that the colours are for.
                      WriteSection(file, [&] { file << 0u; });
                      WriteLightmaps(file);
                  }));
    }

    // An empty section holds no mesh.
    const Ref<Object> object = Create(Object::kTypeShape);
    EXPECT_TRUE(Load(object->GetShapeAttributes(), std::string(4, '\0')));
    EXPECT_EQ(object->GetShapeAttributes()->GetMeshInstance(), nullptr);
    EXPECT_EQ(Save(object->GetShapeAttributes()), std::string("\1\0\0\0\0", 5));
}

/// Texts and counts that are longer than their sections, and records that end anywhere.
TEST_F(ObjectAttributesTest, SurviveDamagedRecords) {
    const Testing::LogCapture log;
    for (uint32_t type = 1; type < 1u << Object::kTypeCount; type *= 2) {
        const Ref<Object> object = Create(type);
        for (uint8_t version : {12, 43}) {
            for (size_t size : {3, 9, 60}) {
                for (char content : {'\1', '\xFF'}) {
                    const std::string record(size, content);
                    Load(GetAttributes(object), record, version);
                    Load(GetAttributes(object), std::string{char(size), 0, 0, 0} + record, version);
                    object->Update(true);
                }
            }
        }
    }
}

TEST_F(ObjectAttributesTest, FindTheirResourcesInThePack) {
    EngineEnvironment::Edit().packNames.Add("pack/");
    const NamedResources resources = MakeNamedResources("pack/");
    const Ref<Object> object = Create(Object::kTypeCamera | Object::kTypeReflector | Object::kTypeProjector |
                                      Object::kTypeSfx | Object::kTypeShape | Object::kTypeGroup);
    const auto load = [&](ObjectAttributes* attributes, const std::function<void(File&)>& write) {
        EXPECT_TRUE(Load(attributes, GetSection(write)));
    };
    load(object->GetCameraAttributes(), [](File& file) { file << 1.0f << 1.0f << 1.0f << "map"; });
    load(object->GetProjectorAttributes(), [](File& file) {
        for (int i = 0; i < 7; ++i) file << 1.0f;
        file << uint8_t(0) << uint8_t(1) << "picture";
    });
    load(object->GetShapeAttributes(), [](File& file) {
        file << uint8_t(2);
        WriteMesh(file);
    });
    load(object->GetSfxAttributes(), [](File& file) {
        file << uint8_t(1);
        WriteSection(file, [&] { file << uint8_t(1) << "fire" << Vector3() << Quaternion(); });
        file << uint8_t(1);
        WriteSection(file, [&] { file << uint8_t(1) << "sword" << Vector3() << Vector3(); });
    });
    object->GetReflectorAttributes()->refraction.renderMap = object->GetCameraAttributes()->renderMap;

    const Ref<Object> group = Create(Object::kTypeGroup);
    group->GetGroupAttributes()->AddSubObject(object, false);
    const auto search = [&](uint32_t type, bool onlyModified) {
        ResourceRefs refs;
        const bool isFound =
            group->GetGroupAttributes()->SearchReferencedResources(type, refs, onlyModified, true);
        EXPECT_EQ(isFound, !refs.IsEmpty());
        std::vector<std::pair<int, std::string>> result;
        for (const ResourceRef& ref : refs) result.emplace_back(ref.type, ref.name.GetText());
        return result;
    };
    using P = std::pair<int, std::string>;
    EXPECT_THAT(
        search(ResourceRef::kEveryType, false),
        UnorderedElementsAre(P(Resource::kRenderMap, "pack/map"), P(Resource::kTexture, "pack/picture"),
                             P(Resource::kMesh, "pack/mesh"), P(Resource::kMaterial, "pack/wood"),
                             P(Resource::kMaterial, "pack/iron"), P(Resource::kParticleSystem, "pack/fire"),
                             P(Resource::kPolygonTrail, "pack/sword")));
    EXPECT_THAT(search(Resource::kTexture, false), ElementsAre(P(Resource::kTexture, "pack/picture")));
    EXPECT_THAT(search(ResourceRef::kEveryType, true), IsEmpty());
    object->GetCameraAttributes()->renderMap->SetFlag(Resource::kModified, true);
    EXPECT_THAT(search(ResourceRef::kEveryType, true), ElementsAre(P(Resource::kRenderMap, "pack/map")));
}

TEST_F(ObjectAttributesTest, GoOnWithoutMissingMaps) {
    const Ref<Object> object = Create(Object::kTypeCamera | Object::kTypeProjector);
    Testing::LogCapture log;
    EXPECT_TRUE(Load(object->GetCameraAttributes(),
                     GetSection([](File& file) { file << 1.0f << 1.0f << 99.0f << "missing"; }), 30));
    EXPECT_EQ(object->GetCameraAttributes()->renderMap, nullptr);
    EXPECT_THAT(log.Take(), testing::Contains(testing::Pair(3, "Could not load render map : 'missing'")));
}

TEST_F(ObjectAttributesTest, LightsReachAsFarAsTheyAreScaled) {
    const Ref<Object> group = Create(Object::kTypeGroup), object = Create(Object::kTypeLight);
    group->GetGroupAttributes()->AddSubObject(object, false);
    group->GetTransform().SetScale({1, 1, 4});
    object->GetTransform().SetScale({2, 2, 2});
    object->GetTransform().SetTranslation({1, 2, 3}, Space::kGlobal);
    ObjectLightAttributes& light = *object->GetLightAttributes();
    light.type = ObjectLightAttributes::kPoint;
    EXPECT_FLOAT_EQ(light.GetRange(), 4);
    group->Update(true);
    EXPECT_TRUE(Testing::IsNear(object->GetBoundingBox().min, {-3, -2, -1}));
    EXPECT_TRUE(Testing::IsNear(object->GetBoundingBox().max, {5, 6, 7}));
    light.type = ObjectLightAttributes::kDirectional;
    object->Update(true);
    EXPECT_TRUE(Testing::IsNear(object->GetBoundingBox().max, {1.5f, 2.5f, 3.5f}));

    light.flags = 0x23;
    Save(&light);
    EXPECT_EQ(light.flags, 0x3u);
    light.flags = 0x22;
    Save(&light);
    EXPECT_EQ(light.flags, 0x20u);
}

TEST_F(ObjectAttributesTest, OccludersAndReflectorsLieAsTheirObjectsDo) {
    const Ref<Object> object = Create(Object::kTypeOccluder);
    object->GetTransform().SetTranslation({10, 0, 0}, Space::kParent);
    object->GetTransform().SetScale({2, 1, 1});
    object->GetOccluderAttributes()->AddTriangle({-1, 0, 0}, {3, 0, 0}, {0, 5, 1});
    object->GetOccluderAttributes()->ComputeLocalBoundingBox();
    object->Update(true);
    EXPECT_TRUE(Testing::IsNear(object->GetBoundingBox().min, {8, 0, 0}));
    EXPECT_TRUE(Testing::IsNear(object->GetBoundingBox().max, {16, 5, 1}));

    const Ref<Object> mirror = Create(Object::kTypeReflector);
    mirror->GetTransform().SetScale({2, 3, 1});
    mirror->Update(true);
    EXPECT_TRUE(Testing::IsNear(mirror->GetBoundingBox().min, {-4, -9, 0}));
    EXPECT_TRUE(Testing::IsNear(mirror->GetBoundingBox().max, {4, 9, 0}));

    Quaternion rotation;
    rotation.SetAxis({0, 0, 1}, {0, 1, 0}, {-1, 0, 0});
    mirror->GetTransform().SetRotation(rotation, Space::kParent);
    mirror->GetTransform().SetTranslation({5, 0, 0}, Space::kParent);
    const Plane plane = mirror->GetReflectorAttributes()->GetPlane();
    EXPECT_TRUE(Testing::IsNear(plane.normal, {1, 0, 0}));
    EXPECT_FLOAT_EQ(plane.GetDistanceTo({7, 8, 9}), 2);
}

}  // namespace

}  // namespace Corvane::EngineCore
