#include "EngineCore/LowLevel/Core/FileUtils.h"

#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <csignal>
#include <string>
#include <vector>

#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/TemporaryFolder.h"

namespace Corvane::EngineCore {

namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::Pair;

Buffer MakeBuffer(const std::string& text) {
    Buffer buffer;
    buffer.AddData(uint32_t(text.size()), text.data());
    return buffer;
}

std::vector<std::string> GetTexts(const Array<String>& names) {
    std::vector<std::string> texts;
    for (const String& name : names) texts.push_back(name.GetText());
    return texts;
}

}  // namespace

class FileUtilsTest : public ::testing::Test {
protected:
    String At(const std::string& name) const { return (m_folder / name).c_str(); }

    Testing::TemporaryFolder m_folder;
    Testing::LogCapture m_log;
};

TEST_F(FileUtilsTest, SavingReplacesTheWholeFile) {
    m_folder.Write("file", "a long old content");
    ASSERT_EQ(chmod(At("file").GetText(), 0600), 0);
    EXPECT_TRUE(FileUtils::SaveFileBuffer(At("file"), MakeBuffer("new")));
    EXPECT_EQ(m_folder.Read("file"), "new");
    EXPECT_EQ(m_folder.Count(), 1u);

    struct stat status;
    ASSERT_EQ(stat(At("file").GetText(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0600u);
}

TEST_F(FileUtilsTest, SavingLeavesLinksAndDevices) {
    std::filesystem::create_directory(m_folder / "elsewhere");
    std::filesystem::create_symlink("elsewhere/file", m_folder / "link");
    std::filesystem::create_symlink("/dev/null", m_folder / "device");
    for (const char* content : {"first", "second"}) {
        EXPECT_TRUE(FileUtils::SaveFileBuffer(At("link"), MakeBuffer(content)));
        EXPECT_EQ(m_folder.Read("elsewhere/file"), content);
    }
    EXPECT_TRUE(FileUtils::SaveFileBuffer(At("device"), MakeBuffer("x")));
    for (const char* name : {"link", "device"})
        EXPECT_TRUE(std::filesystem::is_symlink(m_folder / name)) << name;
    EXPECT_EQ(m_folder.Count(), 3u);
}

TEST_F(FileUtilsTest, AFailedSaveLeavesWhatWasThere) {
    // A folder that isn't empty can't be replaced by a file.
    m_folder.Write("taken/file", "old");
    EXPECT_FALSE(FileUtils::SaveFileBuffer(At("taken"), MakeBuffer("new")));
    EXPECT_EQ(m_folder.Read("taken/file"), "old");
    EXPECT_EQ(m_folder.Count(), 1u);
    EXPECT_FALSE(FileUtils::SaveFileBuffer(At("taken/file/x"), MakeBuffer("new")));
    EXPECT_THAT(
        m_log.Take(),
        ElementsAre(Pair(Log::kLoadSave, "Could not write file '" + (m_folder / "taken") + "'"),
                    Pair(Log::kLoadSave, "Could not write file '" + (m_folder / "taken/file/x") + "'")));
}

TEST_F(FileUtilsTest, ASaveThatFailsInEveryFrameIsToldOnce) {
    for (int i = 0; i < 2; ++i) {
        m_folder.Write("taken/file", "old");
        for (int frame = 0; frame < 3; ++frame)
            EXPECT_FALSE(FileUtils::SaveFileBuffer(At("taken"), MakeBuffer("new")));
        EXPECT_EQ(m_log.Take().size(), 1u);
        // It works again.
        std::filesystem::remove_all(m_folder / "taken");
        EXPECT_TRUE(FileUtils::SaveFileBuffer(At("taken"), MakeBuffer("new")));
        std::filesystem::remove(m_folder / "taken");
    }
}

/// Stands for a full disk.
TEST_F(FileUtilsTest, AWriteThatStopsHalfwayLeavesTheOldFile) {
    m_folder.Write("file", "old");
    rlimit old;
    ASSERT_EQ(getrlimit(RLIMIT_FSIZE, &old), 0);
    const rlimit small = {1000, old.rlim_max};
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &small), 0);
    const bool saved = FileUtils::SaveFileBuffer(At("file"), MakeBuffer(std::string(5000, 'x')));
    const bool appended = FileUtils::AppendFileBuffer(At("file"), MakeBuffer(std::string(5000, 'x')));
    setrlimit(RLIMIT_FSIZE, &old);
    std::signal(SIGXFSZ, handler);

    EXPECT_FALSE(saved);
    EXPECT_FALSE(appended);
    EXPECT_EQ(m_folder.Read("file"), "old");
    EXPECT_EQ(m_folder.Count(), 1u);
    EXPECT_EQ(m_log.Take().size(), 1u);
}

TEST_F(FileUtilsTest, FindsFilesAndFolders) {
    for (const char* name : {"b.txt", "a.txt", "c.tga", "noending", ".hidden", ".h.cfg", "folder.txt/x"}) {
        m_folder.Write(name, "");
    }
    const struct {
        const char* pattern;
        std::vector<std::string> names;
    } cases[] = {
        {"*", {"noending", "folder.txt", "c.tga", "b.txt", "a.txt", ".h.cfg"}},
        {"*.txt", {"folder.txt", "b.txt", "a.txt"}},
        {"*.cfg", {".h.cfg"}},
        {"*.jpg", {}},
        {"missing/*", {}},
    };
    for (const auto& test : cases) {
        Array<String> names;
        EXPECT_EQ(FileUtils::FindFiles(At(test.pattern), names), !test.names.empty()) << test.pattern;
        EXPECT_EQ(GetTexts(names), test.names) << test.pattern;
    }

    Array<String> folders = {"kept"};
    EXPECT_TRUE(FileUtils::FindDirectories(At(""), folders));
    EXPECT_THAT(GetTexts(folders), ElementsAre("kept", "folder.txt"));
    EXPECT_FALSE(FileUtils::FindDirectories(At("missing"), folders));
}

TEST_F(FileUtilsTest, MakesAndRemoves) {
    EXPECT_TRUE(FileUtils::CreateDirectory(At("a/b/c/")));
    EXPECT_TRUE(FileUtils::CreateDirectory(At("a/b")));
    m_folder.Write("a/file", "text");
    EXPECT_FALSE(FileUtils::CreateDirectory(At("a/file")));
    EXPECT_FALSE(FileUtils::DeleteFile(At("a/b/c")));
    EXPECT_TRUE(FileUtils::DirectoryExists(At("a/b/c")));

    EXPECT_TRUE(FileUtils::CopyFile(At("a/file"), At("copy")));
    EXPECT_TRUE(FileUtils::DeleteFile(At("a/file")));
    EXPECT_FALSE(FileUtils::FileExists(At("a/file")));
    EXPECT_FALSE(FileUtils::CopyFile(At("a/file"), At("copy")));
    EXPECT_EQ(m_folder.Read("copy"), "text");
}

TEST(FileUtilsNameTest, ConvertsNames) {
    const struct {
        const char* name;
        const char* file;
        const char* directory;
    } cases[] = {
        {"file:///data/a.txt", "/data/a.txt", "/data/a.txt/"},
        {"file:///data/", "/data", "/data/"},
        {"/", "/", "/"},
        {"", "", ""},
        {"http://host/a/", "http://host/a", "http://host/a/"},
    };
    for (const auto& test : cases) {
        String file = test.name, directory = test.name;
        FileUtils::ConvertToValidFileName(file);
        FileUtils::ConvertToValidDirectoryName(directory);
        EXPECT_STREQ(file.GetText(), test.file);
        EXPECT_STREQ(directory.GetText(), test.directory);
    }
}

TEST(FileUtilsNameTest, KnowsWhatStaysInside) {
    for (const char* name : {"a", "a/b", "a/../b", "./a", "..a", "a//b", ""}) {
        EXPECT_TRUE(FileUtils::StaysInside(name)) << name;
    }
    for (const char* name : {"..", "/a", "../a", "a/../../b", "./..", "a/b/../../../c"}) {
        EXPECT_FALSE(FileUtils::StaysInside(name)) << name;
    }
    // A system call would take this for "secret.cfg", whatever folder and ending are put around it.
    EXPECT_FALSE(FileUtils::StaysInside(String("secret.cfg\0/x", 13)));
}

TEST(FileUtilsNameTest, PlainNamesBeginBelowTheWorkPath) {
    EngineEnvironment::Edit().workPath = "/data/game/";
    for (const char* path :
         {"Games/A.gam", "./Games/A.gam", "file:///data/game/Games/A.gam", "/data/game/./Games/A.gam"}) {
        EXPECT_STREQ(FileUtils::GetPlainName(path), "Games/A.gam") << path;
    }
    EXPECT_STREQ(FileUtils::GetPlainName("/data/A.gam"), "/data/A.gam");
    EngineEnvironment::Edit().workPath.Empty();
    EXPECT_STREQ(FileUtils::GetPlainName("/data/game/A.gam"), "/data/game/A.gam");
}

}  // namespace Corvane::EngineCore
