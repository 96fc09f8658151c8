#include "EngineCore/HighLevel/Game/GameEditionData.h"

#include <gtest/gtest.h>

#include "tests/Support/LogCapture.h"
#include "tests/Support/TemporaryFolder.h"

namespace Corvane::EngineCore {

namespace {

using namespace std::string_literals;

class GameEditionDataTest : public testing::Test {
protected:
    std::string Save() {
        File file;
        file.OpenForSave((m_folder / "data").c_str());
        EXPECT_TRUE(m_data.Save(file));
        EXPECT_TRUE(file.Close());
        return m_folder.Read("data");
    }
    bool Load(const std::string& content) {
        // The section's end matters, not that of the file.
        const std::string size = {char(content.size()), char(content.size() >> 8), 0, 0};
        File file;
        EXPECT_TRUE(file.OpenForLoad(m_folder.Write("data", size + content + "next").c_str()));
        EXPECT_TRUE(file.BeginReadSection());
        const bool succeeded = m_data.Load(file);
        file.EndReadSection();
        EXPECT_FALSE(file.HasOverrun());
        EXPECT_EQ(file.GetBytesLeft(), 4u);
        return succeeded;
    }

    const Testing::TemporaryFolder m_folder;
    GameEditionData m_data;
};

}  // namespace

TEST_F(GameEditionDataTest, KeepsTheOrderOfCommands) {
    EXPECT_FALSE(m_data.InsertTestScriptCommandAt(1, "x"));
    EXPECT_TRUE(m_data.AddTestScriptCommand("y"));
    EXPECT_TRUE(m_data.InsertTestScriptCommandAt(0, "x"));
    EXPECT_TRUE(m_data.InsertTestScriptCommandAt(2, "z"));
    m_data.RemoveTestScriptCommandAt(5);
    EXPECT_EQ(Save(), "\1\3\1\0\0\0x\1\0\0\0y\1\0\0\0z"s);
    m_data.RemoveTestScriptCommandAt(1);
    EXPECT_EQ(Save(), "\1\2\1\0\0\0x\1\0\0\0z"s);
    m_data.RemoveAllTestScriptCommands();
    EXPECT_EQ(Save(), "\1\0"s);
}

TEST_F(GameEditionDataTest, LoadsBehindWhatItHas) {
    m_data.AddTestScriptCommand("first");
    EXPECT_TRUE(Load("\1\2\1\0\0\0a\2\0\0\0bc"s));
    EXPECT_EQ(Save(), "\1\3\5\0\0\0first\1\0\0\0a\2\0\0\0bc"s);
}

TEST_F(GameEditionDataTest, TakesWhatIsLeftOfDamagedData) {
    for (const std::string& content :
         {""s, "\1"s, "\1\3"s, "\1\3\1\0\0"s, "\1\2\xff\0\0\0a"s, "\1\1\xff\xff\xff\xff"s}) {
        EXPECT_FALSE(Load(content));
    }
    EXPECT_TRUE(m_data.GetTestScriptCommands().IsEmpty());
    // One byte counts the commands.
    for (int i = 0; i < 300; ++i) m_data.AddTestScriptCommand("x");
    const std::string saved = Save();
    m_data.RemoveAllTestScriptCommands();
    EXPECT_TRUE(Load(saved));
    EXPECT_EQ(m_data.GetTestScriptCommands().GetCount(), 255u);
}

}  // namespace Corvane::EngineCore
