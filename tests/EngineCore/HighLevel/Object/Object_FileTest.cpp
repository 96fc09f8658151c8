#include <gmock/gmock.h>

#include <vector>

#include "EngineCore/EditionLevel/ObjectEditionData.h"
#include "EngineCore/HighLevel/AI/AIController.h"
#include "EngineCore/HighLevel/Model/ObjectModelFactory.h"
#include "EngineCore/HighLevel/Object/ObjectFactory.h"
#include "EngineCore/HighLevel/Object/ObjectGroupAttributes.h"
#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/TemporaryFolder.h"

namespace Corvane::EngineCore {

namespace {

using testing::Contains;
using testing::HasSubstr;
using testing::Pair;

class ObjectFileTest : public testing::Test {
protected:
    ObjectFileTest() { EngineEnvironment::Edit().workPath = m_folder.GetPath().c_str(); }
    ~ObjectFileTest() override { EngineEnvironment::Edit() = {}; }

    /// Writes a file and opens it for reading.
    template <typename Write>
    File& Rewrite(Write write) {
        const std::string path = m_folder / "record";
        m_file.OpenForSave(path.c_str());
        write(m_file);
        m_file.Close();
        m_file.OpenForLoad(path.c_str());
        return m_file;
    }
    Ref<Object> Create(uint32_t types = Object::kTypeDummy) {
        return Ref<Object>::Adopt(m_objects.CreateObject(types, 0));
    }

    /// An object as the versions up to the newest stored it.
    static void WriteRecord(File& file, uint32_t type, uint8_t version, uint32_t status = 0,
                            const char* model = "", float clippingFar = 20) {
        file << type << version << uint8_t(0) << uint16_t(0) << uint32_t(12) << status;
        if (version <= 16) file << "unused";
        if (version >= 21) file << 7.0f;
        if (version >= 22) file << 30.0f;
        if (version >= 26) file << clippingFar << 2.0f;
        if (version >= 10) file << kFlags;
        file << Vector3(1, 2, 3) << Quaternion() << Vector3(4, 5, 6);
        if (version >= 35) file << Vector3(7, 8, 9);
        file << model << uint32_t(3) << uint8_t('a') << uint16_t(0);  // with edition data to skip
    }
    static constexpr uint32_t kFlags = Transform::kHasParent | Transform::kInheritsTranslation |
                                       Transform::kInheritsScale |
                                       Transform::kTranslationAffectedByParentRotation;

    Testing::TemporaryFolder m_folder;
    ObjectFactory m_objects;
    ObjectModelFactory m_models;
    File m_file;
};

TEST_F(ObjectFileTest, LoadsEveryVersion) {
    using T = Transform;
    constexpr uint32_t kOldOptions =
        T::kInheritsTranslation | T::kInheritsScale | T::kTranslationAffectedByParentScale;
    constexpr uint32_t kOptions = kFlags & T::kInheritanceOptions;
    struct Row {
        uint8_t version;
        Object::Distances distances;
        uint32_t options;
        float shear;
    };
    const Row rows[] = {
        {8, {100, 100, 125, 0.5f}, T::kInheritanceOptions, 0},
        {9, {100, 100, 125, 0.5f}, T::kInheritanceOptions, 0},
        {10, {100, 100, 125, 0.5f}, kOldOptions, 0},
        {16, {100, 100, 125, 0.5f}, kOldOptions, 0},
        {17, {100, 100, 125, 0.5f}, kOldOptions, 0},
        {19, {100, 100, 125, 0.5f}, kOldOptions, 0},
        {20, {100, 100, 125, 0.5f}, kOptions, 0},
        {21, {7, 100, 125, 0.5f}, kOptions, 0},
        {22, {7, 30, 35, 0.5f}, kOptions, 0},
        {25, {7, 30, 35, 0.5f}, kOptions, 0},
        {26, {7, 30, 35, 2}, kOptions, 0},
        {34, {7, 30, 35, 2}, kOptions, 0},
        {35, {7, 30, 35, 2}, kOptions, 7},
        {43, {7, 30, 35, 2}, kOptions, 7},
    };
    for (const Row& row : rows) {
        SCOPED_TRACE(int(row.version));
        File& file = Rewrite([&](File& f) {
            WriteRecord(f, Object::kTypeDummy, row.version,
                        Object::kStatusVisible | Object::kStatusHasParent);
            f << uint32_t(0x1234);
        });
        const Ref<Object> object = Create();
        ASSERT_TRUE(object->Load(file));
        uint32_t next;
        file >> next;
        EXPECT_EQ(next, 0x1234u);

        EXPECT_EQ(object->GetID(), 12u);
        EXPECT_EQ(object->GetStatus(), Object::kStatusVisible);  // it has no parent yet
        EXPECT_TRUE(object->IsVisible());
        EXPECT_EQ(object->GetDistances().activation, row.distances.activation);
        EXPECT_EQ(object->GetDistances().clippingNear, row.distances.clippingNear);
        EXPECT_EQ(object->GetDistances().clippingFar, row.distances.clippingFar);
        EXPECT_EQ(object->GetDistances().fadeTime, row.distances.fadeTime);
        const Transform& transform = object->GetTransform();
        EXPECT_EQ(transform.GetFlags() & T::kInheritanceOptions, row.options);
        EXPECT_FALSE(transform.HasFlags(T::kHasParent));
        EXPECT_EQ(transform.GetTranslation(Space::kParent), Vector3(1, 2, 3));
        EXPECT_EQ(transform.GetScale(), Vector3(4, 5, 6));
        EXPECT_EQ(transform.GetShear().x, row.shear);
    }
}

TEST_F(ObjectFileTest, ConvertsTheTypesOfOldVersions) {
    const std::vector<std::pair<uint32_t, uint32_t>> rows = {
        {1, Object::kTypeCamera}, {2, Object::kTypeShape},      {3, Object::kTypeGroup},
        {4, Object::kTypeDummy},  {5, Object::kTypeLight},      {6, Object::kTypeSfx},
        {7, Object::kTypeSensor}, {0x40, Object::kTypeOccluder}};
    for (const auto& [old, type] : rows) {
        Object::FileHeader header;
        Object::LoadHeader(
            Rewrite([&](File& file) { file << old << uint8_t(7) << uint8_t(0) << uint16_t(0); }), header);
        EXPECT_EQ(header.types, type) << old;
        Object::LoadHeader(
            Rewrite([&](File& file) { file << old << uint8_t(8) << uint8_t(0) << uint16_t(0); }), header);
        EXPECT_EQ(header.types, old);
    }
}

TEST_F(ObjectFileTest, SavesWhatItLoaded) {
    const auto write = [](File& file) {
        WriteRecord(file, Object::kTypeDummy, 43,
                    Object::kStatusVisible | Object::kStatusDistanceClipping | Object::kStatusNAVController,
                    "", 40);
        file << uint32_t(0);  // navigation stores nothing
    };
    const Ref<Object> object = Create();
    ASSERT_TRUE(object->Load(Rewrite(write)));
    EXPECT_TRUE(object->HasStatus(Object::kStatusNAVController));
    const Ref<Object> copy = Ref<Object>::Adopt(m_objects.CreateObject(object.Get(), 12));

    const std::string original = m_folder.Read("record");
    for (const Object* saved : {object.Get(), copy.Get()}) {
        Rewrite([&](File& file) { saved->Save(file); });
        // All but the editor's data, which the player doesn't keep.
        const std::string expected =
            std::string(original).replace(original.find("\3\0\0\0a", 0, 5), 7, 4, '\0');
        std::string content = m_folder.Read("record");
        constexpr size_t kFlagsPosition = 32;
        EXPECT_EQ(content[kFlagsPosition] & Transform::kHasParent, 0);
        content[kFlagsPosition] = expected[kFlagsPosition];
        EXPECT_EQ(content, expected);
    }
}

TEST_F(ObjectFileTest, SavesOldControllersInTheNewForm) {
    for (uint8_t version : {29, 30, 31}) {
        SCOPED_TRACE(int(version));
        const auto write = [version](File& file, uint8_t form) {
            // A sphere, or none.
            file.BeginWriteSection();
            if (form > 30) {
                constexpr float kFar = 9999;
                const Vector3 damping(0.01f, 0.01f, 0.01f);
                file << uint8_t(version > 30) << Vector3(1, 1, 1) << Vector3() << Vector3() << uint16_t(0x28)
                     << 75.0f << 1.0f << 1e-5f << 0.0f << 0.0f << damping << damping << kFar << 0.01f << 0.01f
                     << 0.1f << Vector3(-kFar, -kFar, -kFar) << Vector3(kFar, kFar, kFar);
            } else {
                file << "nothing that counts";
            }
            file.EndWriteSection();
        };
        const Ref<Object> object = Create();
        ASSERT_TRUE(object->Load(Rewrite([&](File& file) {
            WriteRecord(file, Object::kTypeDummy, version, Object::kStatusDYNController);
            write(file, version);
        })));
        EXPECT_TRUE(object->HasStatus(Object::kStatusDYNController));
        Rewrite([&](File& file) { object->Save(file); });
        const std::string saved = m_folder.Read("record");
        Rewrite([&](File& file) { write(file, 43); });
        EXPECT_TRUE(saved.ends_with(m_folder.Read("record")));
    }
}

TEST_F(ObjectFileTest, GivesUpControllersWithoutContent) {
    constexpr uint32_t kControllers =
        Object::kStatusAIController | Object::kStatusAnimController | Object::kStatusSoundController;
    File& file = Rewrite([&](File& f) {
        WriteRecord(f, Object::kTypeDummy, 43, Object::kStatusVisible | kControllers);
        f << uint32_t(2) << uint8_t(3) << uint8_t(0);  // no AI instance
        f << uint32_t(4) << "";                        // no animation bank
        f << uint32_t(16) << "" << 0 << 1.0f << 1.0f;  // no sound bank
        f << uint32_t(0x1234);
    });
    const Ref<Object> object = Create();
    ASSERT_TRUE(object->Load(file));
    EXPECT_EQ(object->GetStatus(), Object::kStatusVisible);
    EXPECT_EQ(object->GetAIController(), nullptr);
    uint32_t next;
    file >> next;
    EXPECT_EQ(next, 0x1234u);
}

TEST_F(ObjectFileTest, KeepsTheLinkToAMissingModelInThePlayer) {
    EngineEnvironment::Edit().packNames.Add("pack/");
    const auto write = [](File& file) { WriteRecord(file, Object::kTypeDummy, 43, 0, "chair"); };
    const Ref<Object> first = Create(), second = Create();
    Testing::LogCapture log;
    ASSERT_TRUE(first->Load(Rewrite(write)) && second->Load(Rewrite(write)));
    EXPECT_EQ(log.Take().size(), 1u);
    ASSERT_TRUE(first->GetModel());
    EXPECT_EQ(first->GetModel(), second->GetModel());
    EXPECT_EQ(first->GetModel()->GetName(), "pack/chair");
    EXPECT_EQ(first->GetModel()->GetRefCount(), 2u);

    EngineEnvironment::Edit().mode = EngineEnvironment::Mode::kEditor;
    const Ref<Object> edited = Create();
    first->DetachModel();
    second->DetachModel();
    ASSERT_TRUE(edited->Load(Rewrite(write)));
    EXPECT_EQ(edited->GetModel(), nullptr);
}

TEST_F(ObjectFileTest, KeepsEditionDataInTheEditor) {
    EngineEnvironment::Edit().mode = EngineEnvironment::Mode::kEditor;
    const Ref<Object> object = Create();
    EXPECT_EQ(object->GetName(), "Unknown");
    ObjectEditionData& data = *object->GetEditionData();
    object->SetName("Chair");
    data.flags = ObjectEditionData::kImported | 0x10;
    data.shape.SetLODCount(3);
    EXPECT_EQ(data.shape.levelsOfDetail[2].screenSize, 127);
    data.shape.levelsOfDetail[0] = {90, 50};
    data.shape.SetLODCount(1);
    data.shape.customLightmapWidth = 64;

    File& file = Rewrite([&](File& f) { object->Save(f); });
    const Ref<Object> loaded = Create();
    ASSERT_TRUE(loaded->Load(file));
    EXPECT_EQ(file.GetBytesLeft(), 0u);
    EXPECT_EQ(loaded->GetName(), "Chair");
    EXPECT_EQ(loaded->GetEditionData()->flags, data.flags);

    const Ref<Object> copy = Ref<Object>::Adopt(m_objects.CreateObject(loaded.Get(), 0));
    EXPECT_EQ(copy->GetEditionData()->flags, 0x10u);
    const ObjectEditionData::Shape& shape = copy->GetEditionData()->shape;
    ASSERT_EQ(shape.levelsOfDetail.GetCount(), 1u);
    EXPECT_EQ(shape.levelsOfDetail[0].factor, 50);
    EXPECT_EQ(shape.customLightmapWidth, 64);
}

TEST_F(ObjectFileTest, ReadsOlderEditionData) {
    // Versions of the data and of its part for shapes, and the bytes that they have with two levels of
    // detail.
    constexpr struct {
        uint8_t version, shapeVersion;
        uint32_t size;
    } kCases[] = {{0, 3, 5}, {1, 3, 5}, {2, 3, 14}, {3, 1, 15}, {3, 2, 20}, {3, 3, 28}};
    for (const auto& [version, shapeVersion, size] : kCases) {
        File& file = Rewrite([&](File& f) {
            f << version << uint32_t(ObjectEditionData::kImported) << String("Chair") << shapeVersion;
            f << uint8_t(2) << uint32_t(0x28142814) << uint32_t(1) << uint16_t(64) << uint16_t(32);
        });
        ObjectEditionData data;
        data.Load(file);
        EXPECT_EQ(file.GetPosition(), size);
        EXPECT_EQ(data.flags, ObjectEditionData::kImported);
        EXPECT_EQ(data.GetName(), size > 5 ? "Chair" : "Unknown");
        EXPECT_EQ(data.shape.levelsOfDetail.GetCount(), size > 15 ? 2u : 0u);
        EXPECT_EQ(data.shape.customLightmapHeight, size > 20 ? 32 : 0);
    }
}

TEST_F(ObjectFileTest, RefusesARecordThatEndsTooEarly) {
    Rewrite([](File& file) { WriteRecord(file, Object::kTypeShape, 43); });
    const std::string record = m_folder.Read("record");
    Testing::LogCapture log;
    for (size_t size = 0; size < record.size(); size += 5) {
        m_folder.Write("record", record.substr(0, size));
        m_file.OpenForLoad((m_folder / "record").c_str());
        const bool hasPlacement = size > 8 + 4 + 4 + 16 + 4 + 12 + 16 + 12 + 12;
        EXPECT_EQ(Create()->Load(m_file), hasPlacement) << size;
    }
}

TEST_F(ObjectFileTest, LoadsWhatItKnowsOfAnObject) {
    File& file = Rewrite([](File& f) { WriteRecord(f, 0x401, 43); });
    const Ref<Object> object = Create();
    Testing::LogCapture log;
    EXPECT_TRUE(object->Load(file));
    EXPECT_EQ(object->GetTypes(), uint32_t(Object::kTypeCamera));
    EXPECT_THAT(log.Take(), Contains(Pair(int(Log::kLoadSave), HasSubstr("unknown types 0x400"))));
}

/// A group, in it a group, in it…
TEST_F(ObjectFileTest, EndsHierarchiesThatAreTooDeep) {
    constexpr uint32_t kDepth = 20000;
    File& file = Rewrite([](File& f) {
        for (uint32_t i = 0; i < kDepth; ++i) {
            WriteRecord(f, Object::kTypeGroup, 43);
            f.BeginWriteSection();
            f << uint32_t(1);
            f.BeginWriteSection();
        }
        WriteRecord(f, Object::kTypeDummy, 43);
        for (uint32_t i = 0; i < 2 * kDepth; ++i) f.EndWriteSection();
    });
    const Ref<Object> object = Create();
    Testing::LogCapture log;
    EXPECT_TRUE(object->Load(file));
    EXPECT_THAT(log.Take(), Contains(Pair(int(Log::kLoadSave), HasSubstr("lies in more than"))));
    uint32_t depth = 0;
    const Object* last = object;
    for (; last->HasType(Object::kTypeGroup) && !last->GetGroupAttributes()->GetSubObjects().IsEmpty();
         ++depth)
        last = last->GetGroupAttributes()->GetSubObjects()[0];
    EXPECT_EQ(depth, Object::kMaxNesting - 1);
    EXPECT_TRUE(object->Update(false));
}

}  // namespace

}  // namespace Corvane::EngineCore
