#include "ClientCore/Network/NetworkManager.h"

#include <algorithm>
#include <cstdlib>
#include <initializer_list>

#include "ClientCore/Game/GameManager.h"
#include "ClientCore/Messaging/MessageBuilder.h"
#include "EngineCore/LowLevel/Core/Crc32.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

namespace {

bool IsNamed(const XMLNode& node, std::initializer_list<const char*> names) {
    return std::ranges::any_of(names, [&](const char* name) { return node.GetName() == name; });
}

const XMLNode* GetChild(const XMLNode& node, const char* name, const char* longName) {
    const XMLNode* child = node.FirstChildElement(name);
    return child ? child : node.FirstChildElement(longName);
}

/// An address or an identifier; logs what is missing.
String GetNeeded(const XMLNode& node, const char* name, const char* longName, const char* subject) {
    const String value = MessageBuilder::GetAttribute(node, {name, longName});
    if (value.IsEmpty())
        Log::WarningF(Log::kNetworkSetup, "Malformed network configuration (%s missing).", subject);
    return value;
}

bool IsEqual(const String& text, const char* word) {
    return text.Compare(word, false) == 0;
}

bool IsValidUser(const String& id) {
    return !IsEqual(id, "INVALID") && uint32_t(std::strtoul(id.GetText(), nullptr, 10)) != UINT32_MAX;
}

/// The root of an answer; null when it is none.
const XMLNode* Parse(const Buffer& answer, XMLObject& object) {
    if (answer.IsEmpty()) return nullptr;
    // Whole, it may hold sessions' keys, which don't belong into a log.
    Log::Message(Log::kTransfer, "Network Environement");
    String text(reinterpret_cast<const char*>(answer.GetData()), answer.GetSize());
    const bool isWhole = object.CreateFromString(text.URLDecode().GetText());
    const XMLNode* root = object.GetDocument().RootElement();
    if (!isWhole || !root) {
        const String& error = object.GetDocument().GetErrorText();
        Log::WarningF(Log::kTransfer, "incomplete XML : %s", error.GetText());
        return nullptr;
    }
    // The page of a hotel, say, that wants to be paid before it lets anybody through to the server.
    const bool isPage = IsEqual(root->GetName(), "html") || IsEqual(root->GetName(), "script");
    return isPage ? nullptr : root;
}

bool KnowsLocalUser(const XMLNode& root) {
    const XMLNode* users = GetChild(root, "U", "Users");
    const XMLNode* user = users ? GetChild(*users, "L", "Local") : nullptr;
    return !user || IsValidUser(MessageBuilder::GetAttribute(*user, {"idu", "userId"}));
}

}  // namespace

bool NetworkManager::ProcessXML(const Buffer& answer, const std::function<bool(const XMLNode&)>& reader,
                                bool isCurrent) {
    XMLObject object;
    const XMLNode* root = Parse(answer, object);
    if (!root) return false;
    const XMLNode* network = GetChild(*root, "N", "Network");
    const XMLNode* users = GetChild(*root, "U", "Users");
    const XMLNode* environment = IsNamed(*root, {"VE"}) ? root : root->FirstChildElement("VE");
    if (environment && reader && !reader(*environment)) return false;
    if (network && isCurrent) AddServers(*network);
    if (users && isCurrent) AddUsers(*users);
    if (environment && !reader)
        m_gameManager.GetEnvironments().GetXML().GetDocument().AppendChild("Answer")->AppendChild(
            *environment);
    return KnowsLocalUser(*root);
}

void NetworkManager::AddServers(const XMLNode& network) {
    constexpr uint32_t kMostServers = 10000;
    for (uint32_t i = 0; i < std::min(network.GetChildCount(), kMostServers); ++i) {
        const XMLNode* node = network.GetChild(i);
        const String session = MessageBuilder::GetAttribute(*node, {"s", "session", "ids"});
        if (IsNamed(*node, {"SS", "VRNServer", "S"})) {
            AddGameServer(*node, session);
        } else if (IsNamed(*node, {"ES", "EnvServer", "I"})) {
            const String url = GetNeeded(*node, "u", "url", "Environnement Server address");
            if (url.IsEmpty()) continue;
            // Local ones stay on this device.
            m_infos.environmentURL = IsEqual(url, "LOCAL") ? String() : url;
            m_infos.environmentMethod = IsEqual(MessageBuilder::GetAttribute(*node, {"m", "method"}), "POST");
            m_environmentServer.SetSession(url, session);
            if (m_dataServer.url.IsEmpty()) m_dataServer = {m_infos.environmentURL, session};
        } else if (IsNamed(*node, {"AS", "AuthServer"})) {
            const String url = GetNeeded(*node, "u", "url", "Authenticate Server address");
            if (url.IsEmpty()) continue;
            m_authentication = {url, session};
        } else if (IsNamed(*node, {"DS", "DataServer"})) {
            const String url = GetNeeded(*node, "u", "url", "Data Server address");
            if (!url.IsEmpty())
                m_dataServer = IsEqual(url, "LOCAL") ? WebService() : WebService{url, session};
        }
    }
}

void NetworkManager::AddGameServer(const XMLNode& node, const String& session) {
    const String address = MessageBuilder::GetAttribute(node, {"u", "url"});
    if (address.IsEmpty()) return;
    const String name = MessageBuilder::GetAttribute(node, {"n", "name"});
    const uint32_t id = Crc32::Compute((name.IsEmpty() ? address : name).GetText());
    m_infos.servers.AddEmpty(id);
    NetworkInfos::ServerInfos* server = m_infos.servers.Get(id);
    if (!server) return;
    server->name = name.IsEmpty() ? address : name;
    BuildHostName(address, server->host, server->port);
    if (!session.IsEmpty()) server->sessions.Add(Crc32::Compute(session.GetText()), {session, 0});
}

void NetworkManager::AddUsers(const XMLNode& users) {
    for (const XMLNode* node = users.FirstChildElement(); node; node = node->NextSiblingElement()) {
        const bool isLocal = IsNamed(*node, {"L", "Local"});
        if (!isLocal && !IsNamed(*node, {"A", "Add"})) continue;
        const String text = GetNeeded(*node, "idu", "userId", isLocal ? "User id" : "additionnal User id");
        if (text.IsEmpty() || !IsValidUser(text)) continue;
        const auto id = uint32_t(std::strtoul(text.GetText(), nullptr, 10));
        if (!isLocal) {
            m_gameManager.AddNewGameUser(id, 0);
            continue;
        }
        Log::MessageF(Log::kTransfer, "Local User : %i", int(id));
        m_gameManager.GetEnvironments().SetAccountID(id);
        m_httpClient.GetVisitor()->account = id;
        m_gameManager.SetLocalUserID(id);
        m_peers->SetLocalUserID(id);
        const bool hasServer = !m_infos.servers.IsEmpty() || !m_infos.environmentURL.IsEmpty() ||
                               !m_authentication.url.IsEmpty();
        if (m_status == NetworkInfos::kIdle && hasServer) m_status = NetworkInfos::kAvailable;
    }
}

}  // namespace Corvane::ClientCore
