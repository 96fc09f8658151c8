#include "tests/Support/AITest.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/SamplePlugin.h"

namespace Corvane::EngineCore {

namespace {

/// The folder of the game's pack has a plug-in "Sample".
class Game_PluginsTest : public Testing::AITest {
protected:
    Game_PluginsTest() {
        m_game->SetPackPath(("file://" + (m_folder / "VRNMain.qmk")).c_str());
        WriteManifest("Sample", "libSample.so");
        std::filesystem::copy_file(CORVANE_TEST_PLUGIN, m_folder / "Plugins/Sample/libSample.so");
    }

    void WriteManifest(const std::string& plugin, const std::string& file) {
        std::string text = "<plugin>\n<library platform=\"other\" file=\"other.so\"/>\n";
        for (const std::string platform : {"linux-x86_64", "linux-aarch64"}) {
            text += "<library platform=\"" + platform + "\" file=\"" + file + "\"/>\n";
        }
        m_folder.Write("Plugins/" + plugin + "/Manifest.xml", text + "</plugin>\n");
    }
    std::string Run(const char* command) {
        PublishFunctions();
        m_game->GetAIStack()->RunCommand(command);
        return TakeTrace();
    }
};

}  // namespace

TEST_F(Game_PluginsTest, LoadsAPluginFromItsFolder) {
    constexpr const char* kCall = "trace ( sample.count ( 'a', 2, true ) )";
    m_game->GetContent().nativePlugins = {"Sample"};
    m_game->Run();
    EXPECT_EQ(Run(kCall), "3");
    SharedLibrary library;
    ASSERT_TRUE(library.Open((m_folder / "Plugins/Sample/libSample.so").c_str()));
    const auto getPlugin = reinterpret_cast<Testing::SamplePlugin* (*)()>(library.GetSymbol("GetPlugin"));
    EXPECT_EQ(getPlugin()->GetContentsDirectory(), m_folder / "Plugins/Sample/Contents");
    library.Close();

    // The plug-in outlives the Lua state, which a restart throws away.
    m_game->RestartNextFrame();
    m_game->RunOneFrame();
    EXPECT_EQ(Run(kCall), "3");

    // What scripts still hold of it calls nothing.
    m_game->UnregisterAllNativePlugins();
    EXPECT_EQ(Run(kCall), "no value");
    EXPECT_TRUE(m_game->RegisterNativePlugin("Sample"));
    EXPECT_TRUE(m_game->RegisterNativePlugin("Sample"));
    EXPECT_EQ(Run(kCall), "3");
}

TEST_F(Game_PluginsTest, LoadsNothingFromElsewhere) {
    WriteManifest("Leaving", "../Sample/libSample.so");
    WriteManifest("Missing", "libMissing.so");
    WriteManifest("Text", "Manifest.xml");
    m_folder.Write("Plugins/Broken/Manifest.xml", "<plugin");
    for (const char* name :
         {"", "Leaving", "Missing", "Text", "Broken", "None", "../Plugins/Sample", "/", "."}) {
        Testing::LogCapture log;
        EXPECT_FALSE(m_game->RegisterNativePlugin(name));
        EXPECT_EQ(log.Take().back().second, std::string("Could not open native plugin file : ") + name);
    }
}

}  // namespace Corvane::EngineCore
