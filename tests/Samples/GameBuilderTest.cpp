#include <gmock/gmock.h>

#include <cstdlib>

#include "EngineCore/HighLevel/AI/AIModel.h"
#include "EngineCore/HighLevel/Game/GameFactory.h"
#include "EngineCore/Kernel/Kernel.h"
#include "tests/Support/TemporaryFolder.h"

namespace Corvane {

using namespace EngineCore;

namespace {

/// Builds a game of one script, as its author does.
class GameBuilderTest : public testing::Test {
protected:
    bool Build(const std::string& script, const std::string& name = "Main.lua") {
        m_folder.Write("Game/" + name, script);
        const std::string command = "'" CORVANE_GAME_BUILDER "' '" + (m_folder / "Game") + "' '" +
                                    (m_folder / "built") + "' 2>'" + (m_folder / "errors") + "'";
        return std::system(command.c_str()) == 0;
    }

    const Testing::TemporaryFolder m_folder;
};

}  // namespace

TEST_F(GameBuilderTest, TellsTheLineThatItDoesNotUnderstand) {
    const std::string function = "function Main.onInit ( )\n    this.n ( 1 )\nend\n";
    const std::pair<std::string, int> cases[] = {
        {"n = 1\nn = = 2\n", 2},
        {"n = 1\n\nlocal m = 3\n", 3},
        {"n = 1\nn = 2\n", 2},
        {"t = { 1 }\n", 1},
        {function + "n = unknown\n", 4},
        {function + "Main.f = function ( ) end\n", 4},
        {function + "local function f ( )\n    return 1\nend\n", 4},
        {"--[[ n = 1\nn = 2 ]]\nn = = 3\n", 3},
        {"n = 1\n--[[ n = 2\nn = 3", 3},
        {function + "end\n", 4},
        {function + function, 4},
        {"function Main.f ( )\n" + function, 2},
        {"function onInit ( )\n", 1},
        {"function Other.onInit ( ) end\n", 1},
        {"function Main.f ( )\n    x x\nend\n", 2},
        // Scripts call a variable like a function.
        {"f = 1\nfunction Main.f ( ) end\n", 2},
        {"function Main.f ( ) end\nf = 1\n", 2},
    };
    for (const auto& [script, line] : cases) {
        EXPECT_FALSE(Build(script)) << script;
        const std::string place = (m_folder / "Game/Main.lua:") + std::to_string(line) + ": ";
        EXPECT_THAT(m_folder.Read("errors"), testing::StartsWith(place)) << script;
    }
}

TEST_F(GameBuilderTest, WarnsOfPackageMembersThatAreMissing) {
    ASSERT_TRUE(
        Build("function Main.onInit ( sound )\n"
              "    local n = object.kWorldSpace -- object.kComment\n"
              "    n = 'object.kText' .. [[\n object.kLong\n]] .. sound.kParameter\n"
              "    local math = { k = 1 }\n"
              "    n = math.k + this.object.k + object.kLocalSpace\n"
              "    hud.nMine = 5\n"
              "    sfx = { a = hud.nMine }\n"
              "    return function ( ) return sfx.a, ( n or camera ).x, scene\n"
              "        .createRuntimObject ( math.j ) end\n"
              "end\n"));
    const std::string path = m_folder / "Game/Main.lua";
    EXPECT_EQ(m_folder.Read("errors"), path + ":2: warning: the package 'object' has no 'kWorldSpace'\n" +
                                           path +
                                           ":11: warning: the package 'scene' has no 'createRuntimObject'\n");
}

TEST_F(GameBuilderTest, WarnsOfEventsThatNobodySends) {
    ASSERT_TRUE(
        Build("function Main.onInit ( ) this.postEvent ( 1, 'onSent' ) end\n"
              "function Main.onSent ( ) this.onCalled ( ) end\n"
              "function Main.onCalled ( ) end\n"
              "function Main.onMouseButtonDown ( ) end\n"
              "function Main.onMouseDown ( ) end\n"
              "function Main.onActivate ( ) end\n"));
    EXPECT_THAT(m_folder.Read("errors"),
                testing::MatchesRegex("[^\n]*Main.lua:5: warning: [^\n]*'onMouseDown'[^\n]*\n"
                                      "[^\n]*Main.lua:6: warning: [^\n]*'onActivate'[^\n]*\n"));
}

TEST_F(GameBuilderTest, KnowsThatEventsMayBeJoined) {
    const std::string handlers = "function Main.onHit1 ( ) end\nfunction Main.onTypo ( ) end\n";
    const auto build = [&](const std::string& name) {
        EXPECT_TRUE(Build(handlers + "function Main.onInit ( )\n    local s = this.getUser ( ) and 'Hit'\n" +
                          "    this.sendEvent ( " + name + " )\nend\n"));
        return m_folder.Read("errors");
    };
    EXPECT_THAT(build("'onHit' .. 1"),
                testing::MatchesRegex("[^\n]*Main.lua:2: warning: [^\n]*'onTypo'[^\n]*\n"));
    EXPECT_EQ(build("'on' .. ( s or 'Typo' ) .. 1"), "");
    EXPECT_THAT(build("s == 'on' and s .. 'on'"), testing::HasSubstr("'onHit1'"));
}

TEST_F(GameBuilderTest, WarnsOfMembersThatOnlyLookLikeHandlers) {
    ASSERT_TRUE(
        Build("function Main.OnInit ( ) end\n"
              "function Main.Playing_onEnter ( ) this.set_on ( ) end\n"
              "function Main.Playing_onExit ( ) end\n"
              "function Main.set_on ( ) end\n"
              "function Main.unused ( ) end\n"));
    EXPECT_THAT(m_folder.Read("errors"),
                testing::MatchesRegex("[^\n]*Main.lua:1: warning: nobody calls 'OnInit'[^\n]*\n"
                                      "[^\n]*Main.lua:3: warning: nobody calls 'Playing_onExit'[^\n]*\n"));
}

TEST_F(GameBuilderTest, WarnsOfWhatDoesNothing) {
    const std::string script =
        "function Main.onInit ( )\n"
        "    local h, k = hud.newComponent ( this.getUser ( ), hud.kComponentTypeLabel ), "
        "hud.kComponentTypeCheck\n"
        "    hud:setLabelText ( h, 'Hello' )\n"
        "end\n";
    ASSERT_TRUE(Build(script));
    const std::string path = m_folder / "Game/Main.lua";
    const std::string warning = path + ":3: warning: write hud.setLabelText with a dot\n";
    EXPECT_EQ(m_folder.Read("errors"),
              path + ":2: warning: a check box looks the same on and off without hud.setCheckIcons\n" + path +
                  ":2: warning: no text is seen without hud.setDefaultFont\n" + path +
                  ":2: warning: a component is seen once it has a size, by hud.setComponentSize\n" + warning);
    ASSERT_TRUE(Build(script + "function Main.f ( h )\n"
                               "    hud.setDefaultFont ( this.getUser ( ), 'Text' )\n"
                               "    hud.setComponentSize ( h, 100, 20 )\n"
                               "    hud.setCheckIcons ( h, 'On', 'Off' )\n"
                               "end\n"));
    EXPECT_EQ(m_folder.Read("errors"), warning);
}

TEST_F(GameBuilderTest, KnowsHowTheFirstScriptIsCalled) {
    EXPECT_FALSE(Build("function main.onInit ( ) end\n", "main.lua"));
    EXPECT_THAT(m_folder.Read("errors"), testing::HasSubstr("Game/Main.lua is missing"));
    EXPECT_TRUE(Build("function Main.onInit ( ) end\n"));
}

TEST_F(GameBuilderTest, WarnsOfVariablesThatAreNotCalled) {
    ASSERT_TRUE(
        Build("nSum = 1\nfunction Main.onInit ( )\n    this.nOwn = this.nSum ( )\n    this.nSum = 2\n"
              "    nSum = 3\n    if this.nSum then this.nSum ( this.nSum ( ) == 1 and 2 or 3 ) end\n"
              "    this.nOwn = this.nOwn .. this.nSum\n    return this.nSum ( )\nend\n"));
    const std::string path = m_folder / "Game/Main.lua",
                      isSet = "a variable is set by 'this.nSum ( value )'\n",
                      isRead = "a variable is read by 'this.nSum ( )'\n";
    EXPECT_EQ(m_folder.Read("errors"), path + ":4: warning: " + isSet + path + ":5: warning: " + isSet +
                                           path + ":6: warning: " + isRead + path + ":7: warning: " + isRead);
}

TEST_F(GameBuilderTest, TakesOverWhatThePlayerCanRead) {
    for (const char* name : {"Sounds/Beep.wav", "Musics/Song.OGG", "Musics/Song2.mp3", "Musics/Song3.mid",
                             "Movies/Film.ogg", "Textures/Sky.JPG", "Textures/Logo.png",
                             "Textures/Far/Sky.jpg", "Icon.tga", "Texts.xml", "Levels/1.txt"})
        m_folder.Write(std::string("Game/Resources/") + name, name);
    m_folder.Write("Game/Resources/Fonts/x", "");
    std::filesystem::copy_file("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf",
                               m_folder / "Game/Resources/Fonts/Text.ttf");
    ASSERT_TRUE(Build("function Main.onInit ( ) end\n"));
    for (const char* name : {"Sounds/Beep.snd", "Musics/Song.mus", "Musics/Song2.mus", "Movies/Film.ogg",
                             "Textures/Sky.jpg", "Fonts/Text.fnt", "Texts.xml", "Levels/1.txt"})
        EXPECT_NE(m_folder.Read(std::string("built/Resources/") + name), "") << name;
    for (const char* name :
         {"Musics/Song3.mid", "Textures/Logo.png", "Textures/Far/Sky.jpg", "Textures/Sky.JPG", "Icon.tga"}) {
        const std::string warning = m_folder / "Game/Resources/" + name + ": warning: the player can't read";
        EXPECT_THAT(m_folder.Read("errors"), testing::HasSubstr(warning));
    }
    for (const char* name : {"Texts.xml", "Levels"})
        EXPECT_THAT(m_folder.Read("errors"), testing::Not(testing::HasSubstr(name)));
}

TEST_F(GameBuilderTest, HasASceneForMusics) {
    ASSERT_TRUE(Build("function Main.onInit ( ) end\n"));
    EXPECT_NE(m_folder.Read("built/Scenes/Game.scn"), "");
}

TEST_F(GameBuilderTest, KnowsEveryKindOfVariable) {
    ASSERT_TRUE(
        Build("-- A comment\nnSum = 3 + 4 -- and another\nnTight=5\nsText = \"a \\\"b\\\"\"\nbFlag = true\n"
              "    function Main.onInit ( )\n    end\ntList = table\nhtMap = hashtable\nxTree = xml\n"
              "hFoe = object\n"
              "--[[ The old way:\nnOld = 1\nfunction Main.onOld ( )\nend\n--]]\n"))
        << m_folder.Read("errors");
    Kernel* kernel = Kernel::GetInstance();
    kernel->Init(Kernel::Mode::kRuntime);
    kernel->SetWorkPath((m_folder / "built").c_str());
    {
        const auto model = Resource::GetFactory()->Get<AIModel>(Resource::kAIModel, "Main");
        ASSERT_TRUE(model);
        const auto get = [&](const char* name) {
            const AIVariableTemplate* variable = model->GetVariables().Get(name);
            return variable ? variable->initialValue : AIVariable();
        };
        EXPECT_EQ(get("nSum").GetNumberValue(), 7);
        EXPECT_EQ(get("nTight").GetNumberValue(), 5);
        EXPECT_EQ(get("sText").GetStringValue(), "a \"b\"");
        EXPECT_TRUE(get("bFlag").GetBooleanValue());
        EXPECT_EQ(get("tList").GetType(), AIVariable::kTable);
        EXPECT_EQ(get("htMap").GetType(), AIVariable::kHashTable);
        EXPECT_EQ(get("xTree").GetType(), AIVariable::kXMLObject);
        EXPECT_EQ(get("hFoe").GetType(), AIVariable::kObject);
        EXPECT_TRUE(model->GetHandler("onInit"));
        EXPECT_FALSE(model->GetVariables().Contains("nOld"));
        EXPECT_FALSE(model->GetHandler("onOld"));
    }
    kernel->Shutdown();
}

}  // namespace Corvane
