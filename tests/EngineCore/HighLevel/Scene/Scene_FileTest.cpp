#include <gmock/gmock.h>

#include <random>
#include <variant>

#include "EngineCore/HighLevel/Model/ObjectModelFactory.h"
#include "EngineCore/HighLevel/Object/ObjectSensorAttributes.h"
#include "tests/Support/SceneTest.h"

namespace Corvane::EngineCore {

namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Pair;

constexpr uint8_t kNewest = 35;
constexpr uint32_t kNoObject = 0xFFFFFFFF;
constexpr GFXColor kGrey(0x808080FF);

/// A setting in the file: the version that brought it, and the value that scenes without it have.
struct Field {
    uint8_t since;
    std::variant<float, uint8_t, GFXColor, Vector2, String> value;
    bool isUsed = true;
};
struct Section {
    uint8_t since;
    std::vector<Field> fields;
};

/// The sections before that of the ocean, and the one behind it.
const Section kSettings[] = {
    {10,
     {{10, 0.025f},
      {10, 0.05f},
      {14, 0.05f},
      {14, 0.2f},
      {26, 0.03f},
      {26, 0.02f},
      {26, 0.05f},
      {26, 0.03f},
      {27, 0.05f},
      {28, 900.f},
      {28, 1000.f}}},
    {1, {{1, 0.f}, {1, kGrey}, {21, uint8_t(1)}, {21, 0.f}}},
    {17, {{17, 0.f}, {17, 1.f}, {17, 1.f}, {17, 1.f}}},
    {17, {{17, 0.f}, {17, 0.f}, {17, 0.f}, {17, 0.f}}},
    {32, {{32, 0.f}, {32, 1.f, false}, {32, 1.f, false}}},
    {13, {{13, 0.f}, {13, 0.7f}, {13, 1.f}, {15, 0.5f}, {25, 0.25f}}},
    {20, {{20, 0.f}, {20, 1.f}, {20, 1.f}, {20, 1.f}}},
    {29, {{29, 0.f}, {29, 0.f}, {29, 0.f}, {29, 0.f}, {29, 0.3f}}},
    {29, {{29, 0.f}, {29, 0.f}, {29, 0.f}, {29, 0.f}, {29, 0.1f}}},
    {2, {{2, kGrey}}},
    {3, {{3, GFXColor(0x8C808CFF)}, {11, String()}, {23, Vector2{0, 0}}, {23, Vector2{1, 1}}}},
    {19,
     {{19, GFXColor(0x7F7F7FFF)},
      {19, String()},
      {19, String()},
      {19, String()},
      {19, String()},
      {19, String()},
      {19, String()}}},
};
/// Without a sea, whose place in x and z doesn't matter. The grid's size has two bytes.
const Section kOcean = {31,
                        {{31, uint8_t(0), false},
                         {31, 0.0f, false},
                         {31, 0.0f},
                         {31, 0.0f, false},
                         {31, uint8_t(128)},
                         {31, uint8_t(0)},
                         {31, 1.0f},
                         {31, 2.0f},
                         {31, 4.0f},
                         {31, 0.2f},
                         {31, Vector2(std::sqrt(0.5f), std::sqrt(0.5f))},
                         {31, GFXColor(0xFFFFFF7F)},
                         {31, GFXColor(0x405060FF)},
                         {31, 0.05f},
                         {31, 0.1f},
                         {31, 0.1f},
                         {31, 1000.0f},
                         {31, 0.05f},
                         {31, 0.25f},
                         {31, 8.0f},
                         {31, 0.1f},
                         {31, String()},
                         {33, 0.0f}}};
const Section kShadows = {4, {{4, kGrey}, {34, uint8_t(0)}}};

class SceneFileTest : public Testing::SceneTest {
protected:
    template <typename Write>
    void WriteFile(uint8_t version, Write write, const char* name = "Scenes/Level.scn") {
        m_folder.Write(name, "");
        File file;
        file.OpenForSave((m_folder / name).c_str());
        file << "NcX" << version;
        write(file);
        file.Close();
    }
    template <typename Write>
    static void WriteSection(File& file, Write write) {
        file.BeginWriteSection();
        write();
        file.EndWriteSection();
    }
    static void WriteObject(File& file, Object* object) {
        object->Update(true);
        WriteSection(file, [&] { object->Save(file); });
    }
    /// A version 35 file whose only content are objects.
    void WriteObjects(std::initializer_list<Object*> objects, uint32_t cameraID = kNoObject) {
        WriteFile(kNewest, [&](File& file) {
            for (int section = 0; section < 15; ++section) file << 0;
            file << uint32_t(objects.size());
            for (Object* object : objects) WriteObject(file, object);
            file << cameraID;
        });
    }
    std::string ReadFile() const { return m_folder.Read("Scenes/Level.scn"); }

    /// A scene as one version stores it. What came after the known version is as in older scenes.
    void WriteScene(uint8_t version, uint8_t known) {
        WriteFile(version, [=](File& file) {
            const auto writeSection = [&](uint8_t since, auto write) {
                if (version < since) return;
                WriteSection(file, [&] {
                    if (known >= since) write();
                });
            };
            if (version >= 24) WriteSection(file, [&] { file << 0; });
            for (const Section& section : kSettings) WriteSettings(file, section, version, known);
            WriteSettings(file, kOcean, version, known);
            WriteSettings(file, kShadows, version, known);

            // One in each of the seven old lists.
            if (version >= 7) file << 7;
            for (uint32_t id = 1; id <= 7; ++id) {
                if (version <= 6) file << 1;
                WriteObject(file, Make(id == 2 ? Object::kTypeCamera : Object::kTypeDummy, id));
            }
            if (version >= 6) file << (known >= 6 ? 2 : kNoObject);
            if (version >= 12) {
                WriteSection(file, [&] {
                    file << uint32_t(known >= 12);
                    if (known >= 12) file << "tag" << 3;
                });
            }
            // A navigation mesh without nodes, columns and clusters.
            if (version >= 8) WriteSection(file, [&] { file << uint8_t(6) << 1.0f << 0 << 0 << 0; });
            // No musics.
            if (version >= 9) WriteSection(file, [&] { file << uint8_t(1) << 0; });
            // No light maps.
            if (version >= 16) WriteSection(file, [&] { file << uint8_t(2) << 0; });
            // A terrain without chunks and layers.
            writeSection(18, [&] {
                file << uint8_t(37);
                WriteSection(file, [&] {
                    file << Vector3() << Vector3() << uint16_t(0) << uint16_t(0) << uint16_t(0) << uint8_t(8)
                         << uint16_t(512);
                });
                WriteSection(file, [&] { file << uint16_t(0); });
                WriteSection(file, [&] { file << 1 << 2 << 3 << 4 << uint16_t(0); });
                WriteSection(file, [&] { file << uint16_t(0); });
                WriteSection(file, [&] { file << uint16_t(0); });
                WriteSection(file, [&] { file << uint16_t(0) << uint16_t(0); });
                file << 0x21;
            });
            // One sector without an extent, since nothing has one.
            if (version >= 22) {
                WriteSection(file, [&] {
                    if (version >= 30) file << (known >= 30 ? 1 : 0);
                    file << uint16_t(known >= 22 ? 5 : 10) << uint16_t(0) << Vector3(16, 16, 16);
                    constexpr float kFar = 9999;
                    if (version >= 35) {
                        file << uint16_t(known >= 35 ? 4 : 8) << uint16_t(1) << Vector3(-kFar, -kFar, -kFar)
                             << Vector3(kFar, kFar, kFar);
                    }
                    file << 1 << kNoObject << kNoObject << kNoObject << uint8_t(0) << 0.0f << 0 << Vector3()
                         << Vector3();
                });
            }
            WriteSection(file, [] {});
        });
    }
    static void WriteSettings(File& file, const Section& section, uint8_t version, uint8_t known) {
        if (version < section.since) return;
        WriteSection(file, [&] {
            for (Field field : section.fields) {
                if (version < field.since) continue;
                if (known >= field.since && field.isUsed) ChangeValue(field);
                std::visit([&](const auto& value) { file << value; }, field.value);
            }
        });
    }
    static void ChangeValue(Field& field) {
        if (auto* number = std::get_if<float>(&field.value)) *number = *number * 0.5f + 0.4f;
        if (auto* number = std::get_if<uint8_t>(&field.value)) *number += 2;
        if (auto* color = std::get_if<GFXColor>(&field.value)) color->value ^= 0x12345678;
        if (auto* vector = std::get_if<Vector2>(&field.value)) *vector = {0.3f, 0.4f};
    }

    /// Fills the scene with objects of all types, and more.
    void FillScene() {
        m_model = CreateModel("Model", {}, {});
        Object* group = Add(Object::kTypeGroup, {1, 2, 3});
        for (uint32_t type = 1; type < 1u << Object::kTypeCount; type <<= 1) {
            Object* object = Add(type, {float(type), 0, 0});
            object->SetStatus(Object::kStatusVisible | Object::kStatusActivatedByDistance, true);
            if (type & (Object::kTypeLight | Object::kTypeShape))
                group->GetGroupAttributes()->AddSubObject(object, true);
            if (type == Object::kTypeSensor) object->GetSensorAttributes()->CreateSensor();
            if (type == Object::kTypeCamera) m_scene->SetActiveCamera(object);
            AddAI(object, m_model);
            m_scene->AddObjectTag(std::to_string(type).c_str(), object->GetID());
        }
        m_sky = Ref<GFXTexture>::Adopt(static_cast<GFXTexture*>(
            Resource::GetFactory()->CreatePersistantResource(Resource::kTexture, "Sky")));
        m_scene->GetSettings().skyBox.textures[SceneSettings::SkyBox::kNegativeZ] = m_sky;
    }

    // The scene finds them as long as they live.
    Ref<AIModel> m_model;
    Ref<GFXTexture> m_sky;
};

}  // namespace

TEST_F(SceneFileTest, LoadsEveryVersion) {
    for (uint8_t version = 1; version <= kNewest; ++version) {
        SCOPED_TRACE(int(version));
        WriteScene(kNewest, version);
        const std::string expected = ReadFile();
        WriteScene(version, version);
        ASSERT_TRUE(m_scene->Reload());
        m_scene->Save();
        EXPECT_EQ(ReadFile(), expected);
    }
}

TEST_F(SceneFileTest, ComesBackAsItWas) {
    FillScene();
    Add()->SetStatus(Object::kStatusTemporary, true);
    m_scene->AddObject(Make(0, 0x80000008));
    m_scene->UpdateAllObjects();
    m_scene->GetSectorManager()->Sectorize();
    Testing::LogCapture log;
    ASSERT_TRUE(m_scene->Save());
    EXPECT_THAT(log.Take(), Contains(Pair(3, "Saved scene 'Level' ( 11 objects )")));
    const std::string saved = ReadFile();
    ASSERT_TRUE(m_scene->Load());
    EXPECT_THAT(log.Take(), Contains(Pair(3, HasSubstr("Scene 'Level' loaded (11 objects, memory used: "))));

    EXPECT_EQ(m_scene->SearchObjectCount(Object::kTypeAny), 11u);
    EXPECT_EQ(m_scene->GetActiveCamera(), m_scene->GetObjectWithID(2));
    const Object* light = m_scene->GetObjectList(Object::kTypeLight)[0];
    EXPECT_EQ(light->GetParent(), m_scene->GetObjectWithID(1));
    EXPECT_EQ(light->GetTransform().ComputeGlobalTranslation(), Vector3(4, 0, 0));
    EXPECT_EQ(m_scene->GetTagOfObject(light), "4");
    EXPECT_EQ(m_scene->GetControllerObjectList(Object::kStatusAIController).GetCount(), 10u);
    EXPECT_EQ(m_scene->GetSettings().skyBox.textures[SceneSettings::SkyBox::kNegativeZ], m_sky);
    m_scene->Save();
    EXPECT_EQ(ReadFile(), saved);

    m_sky = nullptr;
    log.Take();
    EXPECT_TRUE(m_scene->Reload());
    EXPECT_THAT(log.Take(), Contains(Pair(3, "Could not load skybox texture")));

    // A loaded scene stays as it is.
    m_scene->RemoveAllObjects();
    EXPECT_TRUE(m_scene->Load());
    EXPECT_THAT(log.Take(), Contains(Pair(3, "Scene already loaded...")));
    EXPECT_EQ(m_scene->SearchObjectCount(Object::kTypeAny), 0u);
}

TEST_F(SceneFileTest, NumbersObjectsAnewThatShareANumber) {
    const Ref<Object> first = Make(0, 5), second = Make(0, 5), third = Make(0, 0), last = Make(0, 9);
    const Ref<Object> group = Make(Object::kTypeGroup, 7), member = Make(0, 9), inner = Make(0, 8);
    group->GetGroupAttributes()->AddSubObject(member, false);
    group->GetGroupAttributes()->AddSubObject(inner, false);
    WriteObjects({first, second, third, group, last});
    Testing::LogCapture log;
    ASSERT_TRUE(m_scene->Load());
    std::vector<std::string> changes;
    for (const auto& [category, text] : log.Take()) {
        if (text.starts_with("Changed ID")) changes.push_back(text);
    }
    EXPECT_THAT(changes,
                ElementsAre("Changed ID of object '' to 0x0000000a", "Changed ID of object '' to 0x0000000b",
                            "Changed ID of object '' to 0x0000000c"));
    EXPECT_THAT(GetIDs(m_scene->GetObjectList(Object::kTypeAny)), ElementsAre(5, 7, 8, 9, 10, 11, 12));
    EXPECT_THAT(GetIDs(m_scene->GetObjectWithID(7)->GetGroupAttributes()->GetSubObjects()),
                ElementsAre(9, 8));
    EXPECT_EQ(Add()->GetID(), 13u);
    // The game gives these itself.
    WriteObjects({Make(0, Game::kFirstRuntimeObjectID)});
    ASSERT_TRUE(m_scene->Reload());
    EXPECT_THAT(GetIDs(m_scene->GetObjectList(Object::kTypeAny)), ElementsAre(1));
}

TEST_F(SceneFileTest, LooksThroughCamerasOnly) {
    const Ref<Object> light = Make(Object::kTypeLight, 1), camera = Make(Object::kTypeCamera, 2);
    for (uint32_t id : {1u, 2u, 3u, kNoObject}) {
        WriteObjects({light, camera}, id);
        ASSERT_TRUE(m_scene->Reload());
        EXPECT_EQ(m_scene->GetActiveCamera(), id == 2 ? m_scene->GetObjectWithID(2) : nullptr);
    }
    // Empty sections leave the settings of an empty scene.
    EXPECT_EQ(m_scene->GetSettings().fog.color, kGrey);
    EXPECT_EQ(m_scene->GetSettings().fog.flags, 1);
    EXPECT_EQ(m_scene->GetSettings().shadows.maxDistance, 1000);
}

TEST_F(SceneFileTest, OnlyTheEditorKeepsItsData) {
    const auto write = [this](uint8_t version) {
        WriteFile(version, [](File& file) {
            file << 0;
            for (int list = 0; list < 7; ++list) file << 0;
            WriteSection(file, [&] { file << "layers"; });
        });
    };
    // What the player would lose stays on disk.
    write(1);
    const std::string oldFile = ReadFile();
    ASSERT_TRUE(m_scene->Load());
    EXPECT_EQ(ReadFile(), oldFile);
    m_scene->Save();
    EXPECT_TRUE(ReadFile().ends_with(std::string(4, '\0')));

    EngineEnvironment::Edit().mode = EngineEnvironment::Mode::kEditor;
    write(1);
    ASSERT_TRUE(m_scene->Reload());
    EXPECT_TRUE(ReadFile().ends_with("layers"));
    EXPECT_EQ(ReadFile()[7], kNewest);
}

TEST_F(SceneFileTest, NamesAreRelativeToTheFolder) {
    const Ref<Object> object = Make(0, 1);
    const auto model = Ref<ObjectModel>::Adopt(ObjectModel::GetFactory()->CreateObjectModel(0));
    model->SetName("chair");
    object->SetModel(model);
    WriteObjects({object});
    model->SetName("Inner/chair");
    m_folder.Write("Inner/Scenes/Intro.scn", ReadFile());
    const auto scene = Ref<Scene>::Adopt(Scene::GetFactory()->GetScene("Inner/Intro"));
    ASSERT_TRUE(scene->Load());
    EXPECT_EQ(scene->GetObjectWithID(1)->GetModel(), model);
    EXPECT_TRUE(EngineEnvironment::Get().GetPackName().IsEmpty());

    // What is saved lies elsewhere, names all in full and is found again.
    const auto other = Ref<ObjectModel>::Adopt(ObjectModel::GetFactory()->CreateObjectModel(0));
    other->SetName("chair");
    scene->AddObject(Make(0, 2));
    scene->GetObjectWithID(2)->SetModel(other);
    ASSERT_TRUE(scene->Save());
    ASSERT_TRUE(scene->Reload());
    ASSERT_TRUE(scene->GetObjectWithID(2));
    EXPECT_EQ(scene->GetObjectWithID(1)->GetModel(), model);
    EXPECT_EQ(scene->GetObjectWithID(2)->GetModel(), other);
}

TEST_F(SceneFileTest, RefusesOtherFiles) {
    Testing::LogCapture log;
    const auto getComplaint = [&] {
        const auto lines = log.Take();
        return lines.empty() ? "" : lines.back().second;
    };
    EXPECT_FALSE(m_scene->Load());
    m_folder.Write("Scenes/Level.scn", std::string("\3\0\0\0NcY#", 8));
    EXPECT_FALSE(m_scene->Load());
    EXPECT_THAT(getComplaint(), HasSubstr("'Scenes/Level.scn' with a bad magic number"));
    WriteFile(36, [](File&) {});
    EXPECT_TRUE(m_scene->Load());
    EXPECT_THAT(log.Take(), Contains(Pair(3, HasSubstr("has been saved in a more recent format..."))));

    const auto nameless = Ref<Scene>::Adopt(Scene::GetFactory()->CreateTemporaryScene());
    EXPECT_FALSE(nameless->Load());
    EXPECT_EQ(getComplaint(), "Trying to load a scene file an empty file name");
    EXPECT_FALSE(nameless->Save());
    EXPECT_EQ(getComplaint(), "Trying to save a scene file an empty file name");
    const auto outside = Ref<Scene>::Adopt(Scene::GetFactory()->CreateTemporaryScene("../../Level"));
    EXPECT_FALSE(outside->Save());
}

TEST_F(SceneFileTest, SurvivesDamagedFiles) {
    FillScene();
    m_scene->Save();
    const std::string file = ReadFile();
    const Testing::LogCapture log;
    for (size_t size = 0; size < file.size(); size += 7) {
        m_folder.Write("Scenes/Level.scn", file.substr(0, size));
        m_scene->Reload();
    }
    std::minstd_rand random;
    for (int i = 0; i < 1000; ++i) {
        std::string damaged = file;
        // Large numbers hurt most: counts, sizes and kinds.
        for (int bytes = 0; bytes < 3; ++bytes)
            damaged[8 + random() % (file.size() - 8)] = char(random() % 3 ? random() : 0xFF);
        m_folder.Write("Scenes/Level.scn", damaged);
        EXPECT_TRUE(m_scene->Reload());
        m_scene->RunOneFrame(0.1f);
    }
}

}  // namespace Corvane::EngineCore
