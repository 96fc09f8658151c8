#include "EngineCore/LowLevel/Core/File.h"

#include <gmock/gmock.h>

#include <memory>
#include <string>

#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "EngineCore/LowLevel/Core/FileManager.h"
#include "EngineCore/LowLevel/Core/GFXColor.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Core/PakFileWriter.h"
#include "EngineCore/LowLevel/Core/Vector3.h"
#include "EngineCore/LowLevel/Core/Wave.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/TemporaryFolder.h"

namespace Corvane::EngineCore {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::Pair;

class FileTest : public ::testing::Test {
protected:
    ~FileTest() override {
        EngineEnvironment::Edit() = {};
        File::SetOpenCacheFileCallback(nullptr, nullptr);
        File::SetCloseCacheFileCallback(nullptr, nullptr);
    }

    String At(const std::string& name) const { return (m_folder / name).c_str(); }

    /// The whole file as it is found, or "none".
    static std::string Load(const String& path) {
        File file;
        if (!file.OpenForLoad(path)) return "none";
        return {reinterpret_cast<const char*>(file.GetStream().GetData()), file.GetSize()};
    }

    Testing::TemporaryFolder m_folder;
    Testing::LogCapture m_log;
};

TEST_F(FileTest, StoresValuesInLittleEndianOrder) {
    File file;
    ASSERT_TRUE(file.OpenForSave(At("file")));
    file << uint8_t(1) << int16_t(-2) << 0x04030201u << 1.0f << true << "ab" << Vector3(0, 0, 2)
         << GFXColor::FromBytes(0x11, 0x22, 0x33, 0x44);
    Wave wave;
    wave.type = Wave::kSquare;
    wave.frequency = 1;
    file << wave;
    ASSERT_TRUE(file.Close());
    EXPECT_EQ(m_folder.Read("file"), std::string("\1\xFE\xFF\1\2\3\4\0\0\x80\x3F\1\2\0\0\0ab"
                                                 "\0\0\0\0\0\0\0\0\0\0\0\x40\x44\x33\x22\x11"
                                                 "\3\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\x80\x3F",
                                                 54));

    uint8_t byte;
    int16_t word;
    uint32_t number;
    float real;
    bool flag;
    String text;
    Vector3 vector;
    GFXColor color;
    Wave loaded;
    ASSERT_TRUE(file.OpenForLoad(At("file")));
    file >> byte >> word >> number >> real >> flag >> text >> vector >> color >> loaded;
    EXPECT_EQ(byte, 1);
    EXPECT_EQ(word, -2);
    EXPECT_EQ(number, 0x04030201u);
    EXPECT_EQ(real, 1);
    EXPECT_TRUE(flag);
    EXPECT_STREQ(text.GetText(), "ab");
    EXPECT_EQ(vector, Vector3(0, 0, 2));
    EXPECT_EQ(color.GetRed(), 0x11);
    EXPECT_EQ(loaded.frequency, 1);
    EXPECT_EQ(file.GetBytesLeft(), 0u);
    EXPECT_FALSE(file.HasOverrun());
}

TEST_F(FileTest, SectionsCanBeSkipped) {
    File file;
    file.OpenForSave(At("file"));
    file.BeginWriteSection();
    file << 1u;
    file.BeginWriteSection();
    file << 2u << 3u;
    EXPECT_EQ(file.GetCurrentSectionSize(), 8u);
    file.EndWriteSection();
    file << 4u;
    file.EndWriteSection();
    file << 5u;
    ASSERT_TRUE(file.Close());

    uint32_t value;
    ASSERT_TRUE(file.OpenForLoad(At("file")));
    ASSERT_TRUE(file.BeginReadSection());
    EXPECT_EQ(file.GetCurrentSectionSize(), 20u);
    file >> value;
    ASSERT_TRUE(file.BeginReadSection());
    EXPECT_TRUE(file.CanHold(2, 4));
    EXPECT_FALSE(file.CanHold(0x40000001, 4));
    file >> value;
    EXPECT_EQ(value, 2u);
    file.EndReadSection();
    file >> value;
    EXPECT_EQ(value, 4u);
    file.EndReadSection();
    file >> value;
    EXPECT_EQ(value, 5u);
    EXPECT_FALSE(file.HasOverrun());
}

TEST_F(FileTest, ReadsZerosPastTheEndOfASection) {
    // Four bytes, a section of two, and more behind it.
    m_folder.Write("file", std::string("\2\0\0\0abcdef", 10));
    File file;
    ASSERT_TRUE(file.OpenForLoad(At("file")));
    ASSERT_TRUE(file.BeginReadSection());
    uint32_t value = 0xFFFFFFFF;
    file >> value;
    EXPECT_EQ(value, 0x6261u);
    EXPECT_TRUE(file.HasOverrun());
    String text = "old";
    file >> text;
    EXPECT_TRUE(text.IsEmpty());
    file.EndReadSection();
    EXPECT_EQ(file.GetBytesLeft(), 4u);
    EXPECT_THAT(m_log.Take(), ElementsAre(Pair(Log::kLoadSave,
                                               "File '" + (m_folder / "file") + "' is cut off or damaged")));
}

TEST_F(FileTest, SurvivesSizesThatAreTooLarge) {
    m_folder.Write("file",
                   "\xFF\xFF\xFF\xFF"
                   "abcd");
    char data[16];
    const struct {
        const char* what;
        bool (*read)(File& file, void* data);
    } cases[] = {
        {"text",
         [](File& file, void*) {
             String text;
             file >> text;
             return !text.IsEmpty();
         }},
        {"compressed", [](File& file, void* data) { return file.ReadCompressedBuffer(data, 16); }},
        {"buffer", [](File& file, void* data) { return file.ReadBuffer(data, 8, 2); }},
        {"section",
         [](File& file, void*) { return file.BeginReadSection() && file.GetCurrentSectionSize() > 4; }},
    };
    for (const auto& test : cases) {
        File file;
        ASSERT_TRUE(file.OpenForLoad(At("file")));
        EXPECT_FALSE(test.read(file, data)) << test.what;
        EXPECT_TRUE(file.HasOverrun()) << test.what;
        EXPECT_EQ(m_log.Take().size(), 1u) << test.what;
    }
}

TEST_F(FileTest, StoresCompressedBlocks) {
    const std::string content(100000, 'x');
    File file;
    file.OpenForSave(At("file"));
    EXPECT_TRUE(file.WriteCompressedBuffer(content.data(), uint32_t(content.size())));
    file << 7u;
    ASSERT_TRUE(file.Close());
    EXPECT_LT(m_folder.Read("file").size(), 1000u);

    std::string loaded(content.size(), ' ');
    uint32_t next = 0;
    ASSERT_TRUE(file.OpenForLoad(At("file")));
    EXPECT_TRUE(file.ReadCompressedBuffer(loaded.data(), uint32_t(loaded.size())));
    file >> next;
    EXPECT_EQ(loaded, content);
    EXPECT_EQ(next, 7u);
}

TEST_F(FileTest, SplitsTexts) {
    File file;
    file.OpenForSave(At("file"), false);
    file << "one;two"
         << "\n"
         << ";three";
    ASSERT_TRUE(file.Close());

    ASSERT_TRUE(file.OpenForLoad(At("file"), false, ";\n"));
    for (const char* expected : {"one", "two", "", "three", ""}) {
        String text = "old";
        EXPECT_FALSE(file.HasOverrun());
        file >> text;
        EXPECT_STREQ(text.GetText(), expected);
    }
    EXPECT_TRUE(file.HasOverrun());

    String text;
    ASSERT_TRUE(file.OpenForLoad(At("file"), false, ""));
    file >> text;
    EXPECT_STREQ(text.GetText(), "one;two\n;three");
    EXPECT_THAT(m_log.Take(), IsEmpty());
}

TEST_F(FileTest, AFailedSaveIsTold) {
    File file;
    m_folder.Write("file", "old");
    file.OpenForSave(At("file/x"));
    file << 1u;
    EXPECT_FALSE(file.Close());
    const auto line = Pair(Log::kLoadSave, "Could not write file '" + (m_folder / "file/x") + "'");
    EXPECT_THAT(m_log.Take(), ElementsAre(line));

    // What could not be taken whole does not replace the old file.
    file.OpenForSave(At("file"));
    file << 1u;
    EXPECT_FALSE(file.WriteBuffer("", 0xFFFFFFFF, 2));
    EXPECT_FALSE(file.Close());
    EXPECT_EQ(m_folder.Read("file"), "old");
    EXPECT_EQ(m_log.Take().size(), 1u);
    // Nor does what its writer gave up.
    {
        File unfinished;
        unfinished.OpenForSave(At("file"));
        unfinished << 1u;
    }
    EXPECT_EQ(m_folder.Read("file"), "old");
}

TEST_F(FileTest, TheEditorKeepsWhatItCouldNotRead) {
    EngineEnvironment::Edit().mode = EngineEnvironment::Mode::kEditor;
    const auto read = [this](const char* content) {
        m_folder.Write("file", content);
        File file;
        uint32_t value;
        EXPECT_TRUE(file.OpenForLoad(At("file")));
        file >> value;
    };
    const auto save = [this] {
        File file;
        file.OpenForSave(At("file"));
        file << 1u;
        return file.Close();
    };
    read("cut");
    EXPECT_FALSE(save());
    EXPECT_EQ(m_folder.Read("file"), "cut");
    EXPECT_EQ(m_log.Take().size(), 2u);
    // A look at the beginning tells nothing of the rest.
    read("begin");
    EXPECT_FALSE(save());
    read("full");
    EXPECT_TRUE(save());
    read("cut");
    std::filesystem::remove(m_folder / "file");
    EXPECT_TRUE(save());
}

TEST_F(FileTest, LooksInOnePlaceAfterTheOther) {
    EngineEnvironment::Edit().workPath = m_folder.GetPath().c_str();
    m_folder.Write("a", "disk");
    EXPECT_EQ(Load(At("a")), "disk");
    EXPECT_EQ(Load("a"), "disk");
    EXPECT_EQ(Load(("file://" + (m_folder / "a")).c_str()), "disk");

    // The hook knows a copy in the cache, which begins with a header of four bytes.
    m_folder.Write("cache/1", "SEC2cache");
    File::SetOpenCacheFileCallback(
        [](String& path, Buffer*, float* progress, uint32_t& offset, uint32_t&, void* folder) {
            EXPECT_EQ(*progress, 1);
            if (!path.EndsBy("a")) return false;
            path = (*static_cast<Testing::TemporaryFolder*>(folder) / "cache/1").c_str();
            offset = 4;
            return true;
        },
        &m_folder);
    int closed = 0;
    File::SetCloseCacheFileCallback(
        [](const String& path, void* closed) {
            EXPECT_TRUE(path.EndsBy("a"));
            ++*static_cast<int*>(closed);
            return true;
        },
        &closed);
    EXPECT_EQ(Load("a"), "cache");
    EXPECT_EQ(closed, 1);
    EXPECT_EQ(Load("b"), "none");
    EXPECT_EQ(closed, 1);
    EXPECT_TRUE(File::Exists("other/a"));
    EXPECT_FALSE(File::Exists("b"));
    EXPECT_EQ(closed, 2);

    FileManager manager;
    PakFileWriter writer;
    Buffer content;
    content.AddData(4, "pack");
    writer.AddEntry("a", content);
    ASSERT_TRUE(writer.Write(At("pack"), "Pack"));
    auto pack = std::make_unique<PakFile>();
    String name;
    ASSERT_TRUE(pack->LoadPakFile(At("pack"), name, "gam"));
    manager.AddPakFile(pack.release());
    EXPECT_EQ(Load(At("a")), "pack");
    EXPECT_NE(File::GetCRC("a"), 0u);
    EXPECT_EQ(File::GetCRC("b"), 0u);

    manager.PushEntry("a", 5, "ahead");
    EXPECT_EQ(Load(At("a")), "ahead");
    manager.InvalidateEntry(At("a"));
    EXPECT_EQ(Load("a"), "pack");
    manager.RemoveAllPakFiles();
    EXPECT_EQ(Load("a"), "cache");
}

TEST_F(FileTest, TheHookMayGiveTheContentItself) {
    File::SetOpenCacheFileCallback(
        [](String&, Buffer* data, float* progress, uint32_t&, uint32_t& size, void*) {
            size = 4;
            return *progress == 1 && data->AddData(4, "temp");
        },
        nullptr);
    EXPECT_EQ(Load("temp/a"), "temp");
    FileManager manager;
    File stream;
    EXPECT_TRUE(stream.OpenForLoad("temp/a", true, " ", true));
    EXPECT_EQ(stream.GetTotalSize(), 4u);
}

}  // namespace Corvane::EngineCore
