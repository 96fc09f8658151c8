#include "ClientCore/Network/EnvironmentServer.h"

#include <algorithm>
#include <sstream>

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

/// Each pattern ends with a zero.
bool SetUnsent(const String& path, const EnvironmentServer::Patterns& patterns) {
    Buffer text;
    for (const std::string& pattern : patterns) text.AddData(uint32_t(pattern.size() + 1), pattern.c_str());
    return patterns.empty() ? FileUtils::DeleteFile(GetMark(path))
                            : FileUtils::SaveFileBuffer(GetMark(path), text);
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

GamePlayer* EnvironmentServer::GetUser(const String& path) const {
    const GameManager& manager = m_network.GetGameManager();
    const Game* game = manager.GetGame();
    return game && path.BeginsBy(manager.GetEnvironmentFolder()) ? game->GetCurrentPlayer() : nullptr;
}

void EnvironmentServer::Send(const RequestPtr& request) {
    const auto cookie = m_cookies.find(m_network.GetInfos().environmentURL.GetText());
    if (cookie != m_cookies.end()) request->SetCookie(cookie->second);
    request->SetMaxSize(NetworkManager::kMaxAnswerSize);
    m_network.GetHTTPClient()->Send(request);
}

EnvironmentServer::Patterns EnvironmentServer::GetUnsent(const String& path) {
    if (!FileUtils::FileExists(GetMark(path)) || !FileUtils::FileExists(path)) return {};
    Buffer text;
    text.LoadFromFile(GetMark(path).GetText());
    // An empty mark, as players once wrote it, stands for everything.
    if (text.IsEmpty()) return {"*"};
    Patterns patterns;
    std::istringstream stream(std::string(reinterpret_cast<const char*>(text.GetData()), text.GetSize()));
    for (std::string pattern; std::getline(stream, pattern, '\0');) patterns.insert(pattern);
    return patterns;
}

bool EnvironmentServer::Write(const SavedEnvironment& environment, const Patterns& patterns,
                              const String& path) {
    // An older one must neither arrive behind it nor count as this one.
    if (const auto save = m_saves.extract(path.GetText())) save.mapped()->Cancel();
    const Patterns former = GetUnsent(path);
    if (m_network.GetInfos().environmentURL.IsEmpty() && former.empty()) return environment.Save(path);
    // The mark comes first: whatever happens in between, the newer file counts.
    const bool isMarked = SetUnsent(path, patterns);
    const bool isSaved = environment.Save(path);
    if (!isSaved) SetUnsent(path, former);
    return isSaved && isMarked;
}

void EnvironmentServer::Save(GamePlayer& user, const String& name, const GamePlayer::Environment& variables,
                             const Patterns& patterns, const String& path) {
    const NetworkInfos& infos = m_network.GetInfos();
    if (infos.environmentURL.IsEmpty() || !infos.environmentMethod) return;
    const uint32_t account = m_network.GetGameManager().GetAccountID();
    GamePlayer::Environment missing;
    for (uint32_t i = 0; i < variables.GetCount(); ++i) {
        const String& variable = variables.GetKeyAt(i);
        const auto fits = [&](const std::string& pattern) { return variable.Match(pattern.c_str()); };
        if (std::ranges::any_of(patterns, fits)) missing.Add(variable, variables.GetValueAt(i));
    }
    String xml;
    MessageBuilder::BuildGamePlayerEnvironmentSave_XML(account, name, missing, nullptr, xml);
    const RequestPtr request = HTTPRequest::CreateDataPostRequest(infos.environmentURL);
    request->AddPostValue("VE", xml);
    SetVariableStatus(user, patterns, kSaving);
    request->SetCallback([=, this](HTTPRequest& ended) {
        m_saves.erase(path.GetText());
        // Another game has other servers, and somebody else may have logged in meanwhile.
        const bool isCurrent = GetUser(path) && account == m_network.GetGameManager().GetAccountID();
        const bool isSaved =
            ended.GetState() == HTTPRequest::kSucceeded && IsConfirmed(ended.GetBody(), isCurrent);
        if (isSaved) SetUnsent(path, {});
        if (GamePlayer* saver = GetUser(path)) SetVariableStatus(*saver, patterns, isSaved ? kReady : kNone);
    });
    m_saves[path.GetText()] = request;
    Send(request);
}

bool EnvironmentServer::IsConfirmed(const Buffer& answer, bool isCurrent) {
    String text(reinterpret_cast<const char*>(answer.GetData()), answer.GetSize());
    if (!text.URLDecode().Contains("<")) return true;
    if (!isCurrent) return NetworkManager::IsConfirmation(answer);
    // Of the variables it can only tell what it was sent, and they may have changed since.
    return m_network.ProcessXML(answer, "");
}

bool EnvironmentServer::Load(GamePlayer& user, const String& name, const char* pattern) {
    const GameManager& manager = m_network.GetGameManager();
    const uint32_t account = manager.GetAccountID();
    const String path = manager.GetEnvironmentPath(name, account);
    const String& address = m_network.GetInfos().environmentURL;
    if (address.IsEmpty() || !GetUnsent(path).empty()) return false;
    const String url = address + (address.Contains("?") ? "&" : "?") + String().Format("i=%u&n=", account) +
                       String(name).URLEncode();
    const RequestPtr request = HTTPRequest::CreateGetRequest(url);
    const std::string fittingNames = pattern ? pattern : "*";
    // Scripts may wait for one that isn't there yet.
    if (pattern && !String(pattern).Contains("*")) user.AddEnvironmentVariable(pattern);
    SetVariableStatus(user, fittingNames.c_str(), kLoading);
    request->SetCallback([=, this, &manager](HTTPRequest& ended) {
        GamePlayer* loader = GetUser(path);
        if (!loader) return;
        EndLoading(*loader, fittingNames.c_str());
        // Somebody else may have logged in meanwhile.
        if (ended.GetState() == HTTPRequest::kSucceeded && account == manager.GetAccountID())
            m_network.ProcessXML(ended.GetBody(), fittingNames.c_str());
    });
    Send(request);
    return true;
}

}  // namespace Corvane::ClientCore
