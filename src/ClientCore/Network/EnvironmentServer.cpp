#include "ClientCore/Network/EnvironmentServer.h"

#include "ClientCore/Game/GameManager.h"
#include "ClientCore/Messaging/MessageBuilder.h"
#include "ClientCore/Network/NetworkManager.h"
#include "EngineCore/LowLevel/Core/FileUtils.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

namespace {

String GetMark(const String& path) {
    return path + ".unsent";
}

/// Those that are being saved by now go on with that.
void EndLoading(GamePlayer& user, const char* pattern) {
    const GamePlayer::Environment& variables = user.GetEnvironment();
    for (uint32_t i = 0; i < variables.GetCount(); ++i) {
        const String& name = variables.GetKeyAt(i);
        if (variables.GetValueAt(i).GetStatus() == kLoading && name.Match(pattern))
            SetVariableStatus(user, name.GetText(), kReady);
    }
}

}  // namespace

void EnvironmentServer::SetSession(const String& url, const String& cookie) {
    m_cookies[url.GetText()] = cookie;
}

GamePlayer* EnvironmentServer::GetUser(uint32_t id) const {
    const Game* game = m_network.GetGameManager().GetGame();
    return game ? game->GetPlayer(id) : nullptr;
}

void EnvironmentServer::Send(const RequestPtr& request) {
    const auto cookie = m_cookies.find(m_network.GetInfos().environmentURL.GetText());
    if (cookie != m_cookies.end()) request->SetCookie(cookie->second);
    m_network.GetHTTPClient()->Send(request);
}

void EnvironmentServer::Save(GamePlayer& user, const String& name, const GamePlayer::Environment& variables,
                             const char* pattern, const String& path) {
    const NetworkInfos& infos = m_network.GetInfos();
    if (infos.environmentURL.IsEmpty()) return;
    const String mark = GetMark(path);
    const bool isBehind = FileUtils::FileExists(mark);
    if (!isBehind) FileUtils::SaveFileBuffer(mark, Buffer());
    if (!infos.environmentMethod) return;
    // The variables of a save that failed, or that this one replaces, go with it and learn how it ends.
    if (isBehind) pattern = nullptr;

    String xml;
    MessageBuilder::BuildGamePlayerEnvironmentSave_XML(user.GetID(), name, variables, pattern, xml);
    const RequestPtr request = HTTPRequest::CreateDataPostRequest(infos.environmentURL);
    request->AddPostValue("VE", xml);
    const std::string fittingNames = pattern ? pattern : "*";
    SetVariableStatus(user, fittingNames.c_str(), kSaving);
    request->SetCallback([=, this, userID = user.GetID()](HTTPRequest& ended) {
        const bool isSaved = ended.GetState() == HTTPRequest::kSucceeded;
        if (isSaved) FileUtils::DeleteFile(mark);
        if (GamePlayer* saver = GetUser(userID))
            SetVariableStatus(*saver, fittingNames.c_str(), isSaved ? kReady : kNone);
        if (isSaved) m_network.ProcessXML(ended.GetBody(), nullptr);
        m_saves.erase(path.GetText());
    });
    // An older one must not arrive behind it.
    RequestPtr& save = m_saves[path.GetText()];
    if (save) save->Cancel();
    save = request;
    Send(request);
}

bool EnvironmentServer::Load(GamePlayer& user, const String& name, const char* pattern, const String& path) {
    const String& address = m_network.GetInfos().environmentURL;
    if (address.IsEmpty() || FileUtils::FileExists(GetMark(path))) return false;
    const String url = address + (address.Contains("?") ? "&" : "?") +
                       String().Format("i=%u&n=", user.GetID()) + String(name).URLEncode();
    const RequestPtr request = HTTPRequest::CreateGetRequest(url);
    const std::string fittingNames = pattern ? pattern : "*";
    // Scripts may wait for one that isn't there yet.
    if (pattern && !String(pattern).Contains("*")) user.AddEnvironmentVariable(pattern);
    SetVariableStatus(user, fittingNames.c_str(), kLoading);
    request->SetCallback([=, this, userID = user.GetID()](HTTPRequest& ended) {
        if (GamePlayer* loader = GetUser(userID)) EndLoading(*loader, fittingNames.c_str());
        if (ended.GetState() == HTTPRequest::kSucceeded)
            m_network.ProcessXML(ended.GetBody(), fittingNames.c_str());
    });
    Send(request);
    return true;
}

}  // namespace Corvane::ClientCore
