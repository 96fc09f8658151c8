#include <gmock/gmock.h>

#include <variant>

#include "EngineCore/HighLevel/Object/ObjectLightAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectSensorAttributes.h"
#include "tests/Support/SceneTest.h"

namespace Corvane::EngineCore {

namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Pair;

constexpr uint8_t kNewest = 35;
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
    /// Everything before the objects, which a reader of settings takes as it is.
    static void WriteEmptySettings(File& file) {
        for (int i = 0; i < 15; ++i) file << uint32_t(0);
    }

    /// A scene as one version stores it. What came after the known version has the value of older scenes.
    void WriteScene(uint8_t version, uint8_t known) {
        WriteFile(version, [=](File& file) {
            const auto write = [&](uint8_t since, auto writeContent) {
                if (version >= since)
                    WriteSection(file, [&] {
                        if (known >= since) writeContent();
                    });
            };
            if (version >= 24) WriteSection(file, [&] { file << 0; });
            for (const Section& section : kSettings) WriteSettings(file, section, version, known);
            write(31, [&] { file << "ocean" << 0.0f; });
            WriteSettings(file, kShadows, version, known);
            if (version > 6) file << 7;
            for (uint32_t id = 1; id <= 7; ++id) {
                if (version <= 6) file << 1;
                WriteSection(
                    file, [&] { Make(id == 2 ? Object::kTypeCamera : Object::kTypeDummy, id)->Save(file); });
            }
            if (version >= 6) file << (known >= 6 ? 2 : -1);
            if (version >= 12)
                WriteSection(file, [&] {
                    if (known >= 12)
                        file << 1 << "tag" << 3;
                    else
                        file << 0;
                });
            write(8, [&] { file << "paths"; });
            write(9, [&] { file << "music"; });
            write(16, [&] { file << "light"; });
            write(18, [&] { file << "terrain"; });
            write(22, [&] { file << "sectors"; });
            WriteSection(file, [] {});
        });
    }
    static void WriteSettings(File& file, const Section& section, uint8_t version, uint8_t known) {
        if (version < section.since) return;
        WriteSection(file, [&] {
            for (Field field : section.fields) {
                if (version < field.since) continue;
                if (known >= field.since && (field.isUsed || known == version)) ChangeValue(field);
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
};

}  // namespace

TEST_F(SceneFileTest, LoadsEveryVersion) {
    for (uint8_t version = 1; version <= kNewest; ++version) {
        SCOPED_TRACE(int(version));
        WriteScene(kNewest, version);
        const std::string expected = m_folder.Read("Scenes/Level.scn");
        WriteScene(version, version);
        ASSERT_TRUE(m_scene->Reload());
        // The oldest files are converted at once.
        if (version > 6) m_scene->Save();
        const std::string saved = m_folder.Read("Scenes/Level.scn");
        EXPECT_EQ(saved.size(), expected.size());
        EXPECT_EQ(
            std::mismatch(saved.begin(), saved.end(), expected.begin(), expected.end()).first - saved.begin(),
            ptrdiff_t(saved.size()));
    }
}

}  // namespace Corvane::EngineCore
