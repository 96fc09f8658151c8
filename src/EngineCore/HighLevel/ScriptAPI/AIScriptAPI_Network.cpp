#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"

#include <array>

#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/ScriptAPI/AIModelFunctions.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"
#include "EngineCore/HighLevel/Services/EngineServices.h"
#include "EngineCore/LowLevel/Core/Crc32.h"
#include "EngineCore/LowLevel/Core/Log.h"

// The packages "network", "server" and "session". They read and write the kernel's table; the client's
// network follows it in each of its frames.

namespace Corvane::EngineCore {

using ServerInfos = NetworkInfos::ServerInfos;
using SessionInfos = NetworkInfos::SessionInfos;

static NetworkInfos& GetNetwork() {
    return *EngineServices::GetInstance()->GetNetworkInfos();
}

// Handles tell of the current server and the current session only.

static ServerInfos* FindServer(ServerHandle server) {
    return server.identifier == GetNetwork().currentServer ? GetNetwork().GetCurrentServer() : nullptr;
}
static ServerInfos* ReadArgument(ArgumentType<ServerInfos&>, const ScriptCall& call, uint32_t& position) {
    return FindServer(ReadArgument(ArgumentType<ServerHandle>(), call, position));
}

static SessionInfos* ReadArgument(ArgumentType<SessionInfos&>, const ScriptCall& call, uint32_t& position) {
    const SessionHandle session = ReadArgument(ArgumentType<SessionHandle>(), call, position);
    ServerInfos* server = GetNetwork().GetCurrentServer();
    return server && session.identifier == GetNetwork().currentSession
               ? server->sessions.Get(session.identifier)
               : nullptr;
}

namespace {

/// One of the network's values that belong to the current server, or to the current session.
template <auto kValue>
constexpr auto GetOfServer = [](ServerHandle server) {
    const NetworkInfos& network = GetNetwork();
    return server.identifier && server.identifier == network.currentServer ? network.*kValue : 0;
};

template <typename Infos, uint8_t kCategory>
String GetNameAt(const IntegerHashTable<Infos, kCategory>& table, uint32_t index) {
    return index < table.GetCount() ? table.GetValueAt(index).name : String();
}

/// Makes sure that the table knows the name, and gives its key; 0 for none.
template <typename Infos, uint8_t kCategory>
uint32_t AddName(IntegerHashTable<Infos, kCategory>& table, const String& name) {
    const uint32_t key = Crc32::Compute(name.GetText());
    if (key && table.AddEmpty(key)) table.Get(key)->name = name;
    return key;
}

// The package "network".

void SetCurrentServer(const String& name) {
    GetNetwork().currentServer = AddName(GetNetwork().servers, name);
    GetNetwork().currentServerStatus = NetworkInfos::kPending;
}

void CreateServer(uint16_t port) {
    GetNetwork().currentServerStatus = NetworkInfos::kIdle;
    EngineServices::GetInstance()->NetworkCreateHost(port);
}

constexpr ScriptFunction kNetworkFunctions[] = {
    {"authenticate", "", "sURL, sLogin, sPassword",
     [](const String& url, const String& login, const String& password) {
         EngineServices::GetInstance()->NetworkAuthenticate(url, login, password);
     }},
    {"disconnect", "", "", [] { EngineServices::GetInstance()->NetworkDisconnect(); }},
    {"getStatus", "nStatus", "", [] { return GetNetwork().status; }},
    {"getServerCount", "nCount", "", [] { return GetNetwork().servers.GetCount(); }},
    {"getServerNameAt", "sName", "nIndex",
     [](uint32_t index) { return GetNameAt(GetNetwork().servers, index); }},
    {"setCurrentServer", "", "sName", Call<SetCurrentServer>},
    {"getCurrentServer", "hServer", "", [] { return ServerHandle{GetNetwork().currentServer}; }},
    {"createServer", "", "nPort", Call<CreateServer>},
    {"searchForServers", "", "nPort",
     [](uint16_t port) { EngineServices::GetInstance()->NetworkSearchLANServer(port); },
     "finds addresses that end with 1 to 246, but not 127; network.setCurrentServer reaches all"},
};
constexpr ScriptConstant kNetworkConstants[] = {
    {"kStatusAuthenticated", NetworkInfos::kAvailable},
    {"kStatusPending", NetworkInfos::kPending},
    {"kStatusNone", NetworkInfos::kIdle},
    {"kStatusSearchFinished", NetworkInfos::kSearchFinished},
    {"kDefaultServerPort", 5354},
    {"kBluetoothServerPort", 0},
};
constexpr PublicConstants kPublicNetworkConstants(kNetworkConstants);

// The package "server".

const SessionInfos* GetSessionAt(const ServerInfos& server, uint32_t index) {
    return index < server.sessions.GetCount() ? &server.sessions.GetValueAt(index) : nullptr;
}
using ListedSession = Found<&GetSessionAt>;

void SetCurrentSession(ServerHandle server, const String& name) {
    NetworkInfos& network = GetNetwork();
    if (!server.identifier || server.identifier != network.currentServer) {
        Log::Warning(Log::kScripting,
                     "You must connect to a server in order to create or connect to a session");
        return;
    }
    ServerInfos* infos = network.GetCurrentServer();
    network.currentSession = infos ? AddName(infos->sessions, name) : Crc32::Compute(name.GetText());
    network.currentSessionStatus = NetworkInfos::kPending;
}

void SendEvent(Game& game, ServerHandle server, const char* model, const char* event,
               MoreArguments arguments) {
    if (server.identifier)
        BeginEvent(game, event, arguments, Log::Warning).SendAIMessage(server.identifier, model);
}

constexpr ScriptFunction kServerFunctions[] = {
    {"getStatus", "nStatus", "hServer", GetOfServer<&NetworkInfos::currentServerStatus>},
    {"getName", "sName", "hServer", [](const ServerInfos& server) { return server.name; }},
    {"getCurrentPingDelay", "nDelay", "hServer", GetOfServer<&NetworkInfos::lastPingDelay>},
    {"getAveragePingDelay", "nDelay", "hServer", GetOfServer<&NetworkInfos::averagePingDelay>},
    // Games ask in each frame, also before there is a server: that is worth no hint.
    {"getSessionCount", "nCount", "hServer",
     [](ServerHandle server) {
         const ServerInfos* found = FindServer(server);
         return found ? found->sessions.GetCount() : 0;
     }},
    {"getSessionNameAt", "sName", "hServer, nIndex", [](ListedSession session) { return session->name; }},
    {"getSessionUserCountAt", "nCount", "hServer, nIndex",
     [](ListedSession session) { return session->userCount; }},
    {"setCurrentSession", "", "hServer, sName", Call<SetCurrentSession>,
     "\"\" leaves the session, and a player's host with it"},
    {"getCurrentSession", "hSession", "hServer",
     [](ServerHandle server) { return SessionHandle{GetOfServer<&NetworkInfos::currentSession>(server)}; }},
    {"sendEvent", "", "hServer, sAIModel, sEvent, ...", Call<SendEvent>},
};
constexpr ScriptConstant kStatusConstants[] = {
    {"kStatusConnected", 2},
    {"kStatusPending", NetworkInfos::kPending},
    {"kStatusNone", NetworkInfos::kIdle},
};
constexpr PublicConstants kPublicStatusConstants(kStatusConstants);

// The package "session".

/// Models know a constant by its address: each package has its own.
constexpr std::array kSessionConstants = std::to_array(kStatusConstants);

constexpr ScriptFunction kSessionFunctions[] = {
    {"getStatus", "nStatus", "hSession",
     [](SessionHandle session) {
         const NetworkInfos& network = GetNetwork();
         const bool isCurrent =
             network.currentServer && session.identifier && session.identifier == network.currentSession;
         return isCurrent ? network.currentSessionStatus : 0;
     }},
    {"getName", "sName", "hSession", [](const SessionInfos& session) { return session.name; },
     "a player's host has a single session"},
};

}  // namespace

constinit ScriptPackage AIScriptAPI_Network("network", kNetworkFunctions, kNetworkConstants);
constinit ScriptPackage AIScriptAPI_Server("server", kServerFunctions, kStatusConstants);
constinit ScriptPackage AIScriptAPI_Session("session", kSessionFunctions, kSessionConstants);

}  // namespace Corvane::EngineCore

constinit const VRNX::AIConstants VRNX::network = Corvane::EngineCore::kPublicNetworkConstants;
constinit const VRNX::AIConstants VRNX::server = Corvane::EngineCore::kPublicStatusConstants;
constinit const VRNX::AIConstants VRNX::session = Corvane::EngineCore::kPublicStatusConstants;
