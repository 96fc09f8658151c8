#include "EngineCore/LowLevel/Core/Log.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstdio>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

namespace Corvane::EngineCore {

namespace {

class LogTest : public testing::Test {
protected:
    LogTest() { EXPECT_TRUE(Log::SetOutputFile(m_path.c_str())); }
    ~LogTest() override {
        Log::SetCallback(nullptr);
        Log::SetOutputFile(nullptr);
        std::remove(m_path.c_str());
    }

    std::vector<std::string> ReadLines() const {
        std::ifstream file(m_path);
        std::vector<std::string> lines;
        for (std::string line; std::getline(file, line);) lines.push_back(line);
        return lines;
    }

    const std::string m_path = testing::TempDir() + "corvane_log_test_" + std::to_string(getpid());
};

const std::string kTime = "\\[[01][0-9]/[0-3][0-9] [0-2][0-9]:[0-5][0-9]:[0-6][0-9]\\] ";

}  // namespace

// The file is read while it is open: every line is there at once.
TEST_F(LogTest, WritesDatedLines) {
    Log::Message(Log::kGame, "100% plain");
    Log::Warning(Log::kGame, "careful");
    Log::ErrorF(Log::kGame, "%s %d", std::string(3000, 'x').c_str(), 5);
    Log::MessageF(Log::kGame, "%d", 1);
    Log::WarningF(Log::kGame, "%d", 2);
    Log::Error(Log::kGame, nullptr);
    const std::vector<std::string> lines = ReadLines();
    ASSERT_EQ(lines.size(), 6u);
    EXPECT_THAT(lines[0], testing::MatchesRegex(kTime + "\\.\\.\\. 100% plain"));
    EXPECT_THAT(lines[1], testing::MatchesRegex(kTime + "!!! careful"));
    EXPECT_THAT(lines[2], testing::MatchesRegex(kTime + "XXX x+ 5"));
    EXPECT_THAT(lines[3], testing::MatchesRegex(kTime + "\\.\\.\\. 1"));
    EXPECT_THAT(lines[4], testing::MatchesRegex(kTime + "!!! 2"));
    EXPECT_THAT(lines[5], testing::MatchesRegex(kTime + "XXX "));

    // A file that can't be made leaves the old one in use.
    EXPECT_FALSE(Log::SetOutputFile("/no/such/folder/log"));
    Log::Message(Log::kGame, "still here");
    EXPECT_EQ(ReadLines().size(), 7u);
    EXPECT_TRUE(Log::SetOutputFile(m_path.c_str()));
    EXPECT_EQ(ReadLines().size(), 0u);
}

TEST_F(LogTest, CallbackComesFirstAndMayLog) {
    std::vector<std::string> heard;
    Log::SetCallback([&](int category, const char* text) {
        heard.push_back(std::to_string(category) + text);
        EXPECT_EQ(ReadLines().size(), 0u);
        Log::Message(Log::kGeneral, "from within");
        EXPECT_TRUE(Log::IsTrouble());
        Log::SetCallback(nullptr);
    });
    Log::Warning(Log::kSound, "first");
    Log::Warning(Log::kSound, "second");
    EXPECT_EQ(heard, std::vector<std::string>{"7first"});
    const std::vector<std::string> lines = ReadLines();
    ASSERT_EQ(lines.size(), 3u);
    EXPECT_THAT(lines[0], testing::EndsWith("... from within"));
    EXPECT_THAT(lines[1], testing::EndsWith("!!! first"));
}

TEST_F(LogTest, KeepsLinesOfThreadsApart) {
    std::atomic<int> heard = 0;
    Log::SetCallback([&](int, const char*) { ++heard; });
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([i] {
            for (int n = 0; n < 200; ++n)
                Log::MessageF(Log::kGeneral, "%s", std::string(50, char('a' + i)).c_str());
        });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(heard, 800);
    const std::vector<std::string> lines = ReadLines();
    EXPECT_EQ(lines.size(), 800u);
    for (const std::string& line : lines) {
        const std::string text = line.substr(line.size() - 50);
        ASSERT_EQ(text, std::string(50, text[0]));
    }
}

TEST_F(LogTest, NobodyIsInsideAnOldCallback) {
    std::atomic<bool> entered = false, left = false;
    Log::SetCallback([&](int, const char*) {
        entered = true;
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        left = true;
    });
    std::thread worker([] { Log::Message(Log::kGeneral, "late"); });
    while (!entered) std::this_thread::yield();
    Log::SetCallback(nullptr);
    EXPECT_TRUE(left);
    worker.join();
}

TEST(Log, NamesCategories) {
    EXPECT_STREQ(Log::GetCategoryName(Log::kLoadSave), "Load/Save");
    EXPECT_STREQ(Log::GetCategoryName(Log::kNetwork), "Network");
    EXPECT_STREQ(Log::GetCategoryName(115), "115");
    EXPECT_STREQ(Log::GetCategoryName(-1), "-1");
}

}  // namespace Corvane::EngineCore
