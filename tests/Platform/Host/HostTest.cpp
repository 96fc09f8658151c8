#include "Platform/Host/Host.h"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <thread>

namespace Corvane::Host {
namespace {

using std::filesystem::path;

/// Gives each test a folder of its own and puts the environment back after it.
class HostTest : public ::testing::Test {
protected:
    void SetUp() override {
        m_folder = path(::testing::TempDir()) / ("HostTest." + std::to_string(getpid()));
        std::filesystem::create_directories(m_folder);
    }
    void TearDown() override {
        // The latest first, so that a variable that was set twice gets its first value.
        for (; !m_oldValues.empty(); m_oldValues.pop_back()) {
            const auto& [name, value] = m_oldValues.back();
            Put(name, value.empty() ? nullptr : value.c_str());
        }
        std::filesystem::remove_all(m_folder);
    }

    void Set(const char* name, const char* value) {
        const char* old = std::getenv(name);
        m_oldValues.emplace_back(name, old ? old : "");
        Put(name, value);
    }

    path m_folder;

private:
    static void Put(const char* name, const char* value) {
        if (value)
            setenv(name, value, 1);
        else
            unsetenv(name);
    }

    std::vector<std::pair<const char*, std::string>> m_oldValues;
};

TEST_F(HostTest, DataFolderFollowsTheUsersSettings) {
    const path home = m_folder / "home", data = m_folder / "data", program = program_invocation_short_name;
    Set("HOME", home.c_str());
    for (const char* unusable : {"", "relative"}) {
        Set("XDG_DATA_HOME", unusable);
        EXPECT_EQ(path(GetDataFolder()), home / ".local/share" / program / "");
    }
    Set("XDG_DATA_HOME", data.c_str());
    EXPECT_EQ(path(GetDataFolder()), data / program / "");
    // Who only asks needs none.
    EXPECT_FALSE(std::filesystem::exists(data));
}

TEST_F(HostTest, LanguageFollowsTheLocale) {
    struct {
        const char *all, *messages, *lang, *language;
    } const cases[] = {
        {nullptr, nullptr, "en_GB.UTF-8", "en_gb"}, {nullptr, "fr", "en_GB.UTF-8", "fr"},
        {"sr_RS@latin", "fr", "de_DE", "sr_rs"},    {"", "", "de_DE@euro", "de_de"},
        {"C.UTF-8", nullptr, "de_DE", "en"},        {nullptr, nullptr, nullptr, "en"},
    };
    for (const auto& c : cases) {
        Set("LC_ALL", c.all);
        Set("LC_MESSAGES", c.messages);
        Set("LANG", c.lang);
        EXPECT_EQ(GetLanguage(), c.language);
    }
}

TEST_F(HostTest, OpensWebAddresses) {
    // Stands in for the user's xdg-open and writes down what it was given.
    const path opened = m_folder / "opened";
    std::ofstream(m_folder / "xdg-open")
        << "#!/bin/sh\nprintf '%s\\n' \"$@\" > '" << opened.string() << ".new'\n/bin/mv '" << opened.string()
        << ".new' '" << opened.string() << "'\n";
    std::filesystem::permissions(m_folder / "xdg-open", std::filesystem::perms::owner_all);
    Set("PATH", m_folder.c_str());

    const std::string address = "http://example.org/a?b=$(id)&c='\"";
    ASSERT_TRUE(OpenURL(address));
    while (!std::filesystem::exists(opened)) std::this_thread::yield();
    std::ifstream file(opened);
    EXPECT_EQ(std::string(std::istreambuf_iterator<char>(file), {}), address + "\n");
    EXPECT_EQ(waitpid(-1, nullptr, WNOHANG), -1) << "a child is left";

    Set("PATH", "/nowhere");
    EXPECT_FALSE(OpenURL("http://example.org"));
}

TEST_F(HostTest, SavesOnceWhenTheDisplayIsLost) {
    using Handler = int (*)(void* display);
    void* library = dlopen("libX11.so.6", RTLD_LAZY);
    if (!library) GTEST_SKIP();
    const auto setHandler = reinterpret_cast<Handler (*)(Handler)>(dlsym(library, "XSetIOErrorHandler"));
    static std::string s_notes;
    const Handler end = [](void*) { return s_notes += "end ", 0; };
    const Handler standard = setHandler(end);
    SetDisplayLossHandler([] { s_notes += "save "; });
    const Handler handler = setHandler(end);
    setHandler(handler);
    for (int i = 0; i < 2; ++i) handler(nullptr);
    alarm(0);
    EXPECT_EQ(s_notes, "save end end ");
    SetDisplayLossHandler(nullptr);
    EXPECT_EQ(setHandler(standard), end);
    dlclose(library);
}

TEST_F(HostTest, KnowsItsMachine) {
    EXPECT_TRUE(std::filesystem::is_directory(GetProgramFolder()));
    for (const std::string& text : {GetDeviceName(), GetDeviceModel(), GetSystemName(), GetSystemVersion()}) {
        EXPECT_NE(text, "");
        EXPECT_EQ(text.find_first_of("\n\"="), std::string::npos) << text;
    }
}

}  // namespace
}  // namespace Corvane::Host
