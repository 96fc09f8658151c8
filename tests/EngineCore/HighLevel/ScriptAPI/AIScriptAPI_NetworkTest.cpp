#include "EngineCore/LowLevel/Core/Crc32.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/ScriptTest.h"

namespace Corvane::EngineCore {

namespace {

struct NetworkPackagesTest : Testing::ScriptTest {
    NetworkPackagesTest() : ScriptTest(AIScriptAPI_Network) {
        Register(AIScriptAPI_Server);
        Register(AIScriptAPI_Session);
    }
    NetworkInfos& GetInfos() { return *Kernel::GetInstance()->GetNetworkInfos(); }
};
SCRIPT_TESTS(NetworkPackagesTest);

}  // namespace

TEST_P(NetworkPackagesTest, ChooseServerAndSession) {
    Expect({
        {"network.getStatus ( ), network.getServerCount ( ), network.getCurrentServer ( )", "0, 0, nil"},
        {"server.getStatus ( nil ), server.getName ( nil ), session.getStatus ( nil )", "0, '', 0"},
        {"network.setCurrentServer ( 'b' )", ""},
        {"network.setCurrentServer ( 'b' )", ""},
        {"network.setCurrentServer ( 'a' )", ""},
        // In the order of their keys.
        {"network.getServerCount ( ), network.getServerNameAt ( 0 ), network.getServerNameAt ( 1 )",
         "2, 'b', 'a'"},
        {"network.getServerNameAt ( 2 )", "''"},
        {"server.getStatus ( network.getCurrentServer ( ) )", "1"},
        {"server.getName ( network.getCurrentServer ( ) )", "'a'"},
        {"server.getCurrentSession ( network.getCurrentServer ( ) )", "nil"},
        // Whoever leaves a session asks for none.
        {"server.setCurrentSession ( network.getCurrentServer ( ), '' )", ""},
        {"session.getStatus ( nil )", "0"},
        {"server.setCurrentSession ( network.getCurrentServer ( ), 'Night' )", ""},
        {"server.getSessionCount ( network.getCurrentServer ( ) )", "1"},
        {"server.getSessionNameAt ( network.getCurrentServer ( ), 0 )", "'Night'"},
        {"server.getSessionNameAt ( network.getCurrentServer ( ), 1 )", "''"},
        {"session.getStatus ( server.getCurrentSession ( network.getCurrentServer ( ) ) )", "1"},
        {"session.getName ( server.getCurrentSession ( network.getCurrentServer ( ) ) )", "'Night'"},
    });
    EXPECT_EQ(GetInfos().currentServer, Crc32::Compute("a"));
    EXPECT_EQ(GetInfos().currentSession, Crc32::Compute("Night"));

    GetInfos().lastPingDelay = 0.5f;
    GetInfos().averagePingDelay = 0.25f;
    GetInfos().GetCurrentServer()->sessions.GetValueAt(0).userCount = 3;
    Expect({
        {"server.getCurrentPingDelay ( network.getCurrentServer ( ) )", "0.5"},
        {"server.getAveragePingDelay ( network.getCurrentServer ( ) )", "0.25"},
        {"server.getSessionUserCountAt ( network.getCurrentServer ( ), 0 )", "3"},
        {"server.getSessionUserCountAt ( network.getCurrentServer ( ), 1 )", "0"},
    });

    // A handle tells nothing any more when another server is chosen behind its back.
    Testing::LogCapture log;
    Expect({
        {"server.setCurrentSession ( network.getCurrentServer ( ), network.setCurrentServer ( ) )", ""},
        {"network.getCurrentServer ( ), server.getStatus ( nil )", "nil, 0"},
        {"server.setCurrentSession ( network.getCurrentServer ( ), 'Day' )", ""},
    });
    const auto lines = log.Take();
    ASSERT_EQ(lines.size(), 2u);
    for (const auto& [category, text] : lines)
        EXPECT_EQ(text, "You must connect to a server in order to create or connect to a session");
    EXPECT_EQ(GetInfos().currentServerStatus, 1u);
    EXPECT_EQ(GetInfos().currentSession, Crc32::Compute("Night"));
}

}  // namespace Corvane::EngineCore
