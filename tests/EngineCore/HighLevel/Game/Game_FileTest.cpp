#include "EngineCore/HighLevel/Game/GameFactory.h"
#include "tests/Support/AITest.h"
#include "tests/Support/LogCapture.h"

namespace Corvane::EngineCore {

namespace {

using namespace std::string_literals;

class Game_FileTest : public Testing::AITest {
protected:
    Game_FileTest() { m_folder.Write("Games/x", ""); }

    static Ref<Game> Get(const char* name) {
        return Ref<Game>::Adopt(Kernel::GetInstance()->GetGameFactory()->GetGame(name));
    }
    static void Fill(Game& game) {
        Game::Content& content = game.GetContent();
        content.playerMainAIModels = {"Main", "Menu/Main"};
        content.playerMainModels = {"Camera"};
        content.referencedScenes = {{"Level1", 1}, {"Level2", 3}};
        content.additionalResources = {{Resource::kTexture, "Sky"}};
        content.additionalModels = {"Bullet"};
        content.playerInitialEnvironment.AddEmpty("name");
        content.playerInitialEnvironment.Get("name")->SetStringValue("nobody");
        content.nativePlugins = {"Sample"};
        game.GetEditionData()->AddTestScriptCommand("test ( )");
        content.sessionKey = 77;
        game.GetFrameTimer().SetMinFrameTime(0.01f);
        game.SetOption(kOptionTerrainsQuality, 2, false);
        game.SetOption(kOptionHardwareOcclusion, 0, false);
    }
    static void ExpectFilled(Game& game) {
        Game::Content& content = game.GetContent();
        ASSERT_EQ(content.playerMainAIModels.GetCount(), 2u);
        EXPECT_EQ(content.playerMainAIModels[1], "Menu/Main");
        ASSERT_EQ(content.playerMainModels.GetCount(), 1u);
        EXPECT_EQ(content.playerMainModels[0], "Camera");
        ASSERT_EQ(content.referencedScenes.GetCount(), 2u);
        EXPECT_EQ(content.referencedScenes[1].name, "Level2");
        EXPECT_EQ(content.referencedScenes[1].flags, 3u);
        ASSERT_EQ(content.additionalResources.GetCount(), 1u);
        EXPECT_EQ(content.additionalResources[0], (ResourceRef{Resource::kTexture, "Sky"}));
        ASSERT_EQ(content.additionalModels.GetCount(), 1u);
        EXPECT_EQ(content.playerInitialEnvironment.Get("name")->GetStringValue(), "nobody");
        ASSERT_EQ(content.nativePlugins.GetCount(), 1u);
        EXPECT_EQ(content.nativePlugins[0], "Sample");
        EXPECT_EQ(content.sessionKey, 77u);
        EXPECT_FLOAT_EQ(game.GetFrameTimer().GetMinFrameTime(), 0.01f);
        EXPECT_EQ(game.GetOption(kOptionTerrainsQuality), 2u);
        EXPECT_EQ(game.GetOption(kOptionRenderingEnabled), 1u);
        EXPECT_FALSE(game.GetRenderingOptions().occlusionCulling);
    }
};

}  // namespace

TEST_F(Game_FileTest, LoadsWhatWasSaved) {
    Fill(*m_game);
    ASSERT_TRUE(m_game->Save());
    std::string saved = m_folder.Read("Games/Test.gam");
    m_folder.Write("Games/Copy.gam", saved);
    m_folder.Write("Extra/Games/Copy.gam", saved);
    const Ref<Game> game = Get("Copy");
    ASSERT_TRUE(game);
    ExpectFilled(*game);
    EXPECT_EQ(game->GetEditionData()->GetTestScriptCommands().GetCount(), 1u);
    EXPECT_EQ(Get("Copy"), game);
    EXPECT_TRUE(Get("Extra/Copy"));

    // A newer version may still be readable.
    saved[7] = 99;
    m_folder.Write("Games/Newer.gam", saved);
    Testing::LogCapture log;
    EXPECT_TRUE(Get("Newer"));
    EXPECT_FALSE(log.Take().empty());
}

TEST_F(Game_FileTest, LoadsOlderVersions) {
    Fill(*m_game);
    ASSERT_TRUE(m_game->Save());
    const std::string saved = m_folder.Read("Games/Test.gam");
    const std::string header = saved.substr(0, 7), generalOptions = saved.substr(8, 12);
    const std::string plugins = "\1\0\0\0\6\0\0\0Sample"s;
    const size_t editionEnd = saved.size() - plugins.size();
    const std::string lists = saved.substr(20, editionEnd - 20);
    const std::string editionSection = "\x0e\0\0\0\1\1\x8\0\0\0test ( )"s;
    ASSERT_EQ(lists.substr(lists.size() - editionSection.size()), editionSection);

    m_folder.Write("Games/V15.gam", header + '\x0f' + lists + generalOptions + plugins);
    Ref<Game> game = Get("V15");
    ASSERT_TRUE(game);
    ExpectFilled(*game);
    EXPECT_EQ(game->GetEditionData()->GetTestScriptCommands().GetCount(), 1u);

    m_folder.Write("Games/V5.gam", header + '\x05' + lists.substr(0, lists.size() - editionSection.size()) +
                                       generalOptions + plugins);
    game = Get("V5");
    ASSERT_TRUE(game);
    ExpectFilled(*game);
    EXPECT_EQ(game->GetEditionData()->GetTestScriptCommands().GetCount(), 0u);
}

TEST_F(Game_FileTest, RefusesDamagedFiles) {
    Fill(*m_game);
    ASSERT_TRUE(m_game->Save());
    const std::string saved = m_folder.Read("Games/Test.gam");
    Testing::LogCapture log;
    EXPECT_FALSE(Get("Missing"));
    EXPECT_FALSE(Get("../Outside"));
    GameFactory* games = Kernel::GetInstance()->GetGameFactory();
    EXPECT_FALSE(Ref<Game>::Adopt(games->CreateGame("../Outside"))->Save());
    for (size_t size = 0; size < saved.size(); size += 3) {
        m_folder.Write("Games/Cut.gam", saved.substr(0, size));
        EXPECT_FALSE(Get("Cut")) << size;
    }
    // Counts and lengths that no file can hold.
    for (size_t i = 0; i < saved.size(); ++i) {
        std::string damaged = saved;
        damaged[i] = '\xff';
        m_folder.Write("Games/Damaged.gam", damaged);
        Get("Damaged");
    }
    EXPECT_EQ(games->GetGames().GetCount(), 1u);
}

TEST_F(Game_FileTest, APackTellsTheNameByItsFile) {
    EXPECT_EQ(GameFactory::GetGameName("Games/Sample.gam"), "Sample");
    EXPECT_EQ(GameFactory::GetGameName("Extra/Games/Sample.gam"), "Extra/Sample");
    EXPECT_EQ(GameFactory::GetGameName("Sample"), "Sample");
}

}  // namespace Corvane::EngineCore
