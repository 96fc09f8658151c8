#include "ClientCore/Engine/OptionsManager.h"

#include <gtest/gtest.h>

#include <random>

#include "tests/Support/LogCapture.h"
#include "tests/Support/TemporaryFolder.h"

namespace Corvane::ClientCore {

namespace {

class OptionsManagerTest : public testing::Test {
protected:
    OptionsManager Load(const std::string& text) {
        OptionsManager options;
        options.Load(m_folder.Write("VRNClient.cfg", text).c_str());
        return options;
    }

    const Testing::TemporaryFolder m_folder;
    Testing::LogCapture m_log;
};

}  // namespace

TEST_F(OptionsManagerTest, KeepsWhatTheFileTells) {
    OptionsManager options =
        Load("SoundLevel=30\r\nFuture=a = b\n\nBackgroundColor=0x203040  \nRenderLevel=99");
    EXPECT_TRUE(m_log.Take().empty());
    EXPECT_EQ(options.Get(OptionsManager::kSoundLevel), 30u);
    EXPECT_EQ(options.Get(OptionsManager::kBackgroundColor), 0x203040u);
    EXPECT_EQ(options.Get(OptionsManager::kRenderLevel), 2u);
    EXPECT_EQ(options.Get(OptionsManager::kMusicLevel), 100u);

    EXPECT_EQ(options.Set("MusicLevel", "5"), OptionsManager::kMusicLevel);
    EXPECT_EQ(options.Set("MusicLevel", "loud"), OptionsManager::kOptionCount);
    EXPECT_EQ(options.Set("Loudness", "5"), OptionsManager::kOptionCount);
    EXPECT_TRUE(options.Save());
    OptionsManager again;
    again.Load((m_folder / "VRNClient.cfg").c_str());
    EXPECT_EQ(again.Get(OptionsManager::kSoundLevel), 30u);
    EXPECT_EQ(again.Get(OptionsManager::kMusicLevel), 5u);
    EXPECT_EQ(again.Get(OptionsManager::kBackgroundColor), 0x203040u);
    EXPECT_NE(m_folder.Read("VRNClient.cfg").find("Future=a = b\n"), std::string::npos);
}

TEST_F(OptionsManagerTest, NoiseLeavesTheDefaults) {
    std::mt19937 random;
    std::string noise, manyLines;
    while (noise.size() < 20000) noise += char(random());
    for (int i = 0; i < 1000; ++i) manyLines += "Line" + std::to_string(i) + "=1\n";
    for (const std::string& text : {noise, manyLines, std::string(100000, 'x'),
                                    std::string("SoundLevel=x\n=3"), std::string("SoundLevel")}) {
        OptionsManager options = Load(text);
        EXPECT_EQ(m_log.Take().size(), 1u);
        EXPECT_EQ(options.Get(OptionsManager::kSoundLevel), 100u);
        // The user's file stays as it is until there is something to save.
        EXPECT_TRUE(options.Save());
        EXPECT_EQ(m_folder.Read("VRNClient.cfg"), text);
        options.Set(OptionsManager::kSoundLevel, 1);
        EXPECT_TRUE(options.Save());
        const std::string saved = m_folder.Read("VRNClient.cfg");
        EXPECT_LE(std::count(saved.begin(), saved.end(), '\n'), int(OptionsManager::kMaxLines));
    }
}

}  // namespace Corvane::ClientCore
