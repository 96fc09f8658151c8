#include "ClientCore/Network/EnvironmentServer.h"

#include <chrono>
#include <thread>

#include "ClientCore/Game/GameManager.h"
#include "ClientCore/Messaging/MessageBuilder.h"
#include "ClientCore/Network/NetworkManager.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

namespace {

/// Those that are being saved by now go on with that.
void EndLoading(GamePlayer& user) {
    GamePlayer::Environment& variables = user.GetEnvironment();
    for (AIVariable& variable : variables.GetValues()) {
        const bool isEmpty = variable.GetType() == AIVariable::kNil;
        if (variable.GetStatus() == kLoading) variable.SetStatus(isEmpty ? kNone : kReady);
    }
}

}  // namespace

void EnvironmentServer::SetSession(const String& url, const String& cookie) {
    m_cookies[url.GetText()] = cookie;
}

EnvironmentServer::Subject EnvironmentServer::GetSubject(const String& name) const {
    const GameManager& manager = m_network.GetGameManager();
    const String& url = m_network.GetInfos().environmentURL;
    const uint32_t account = manager.GetAccountID();
    const auto cookie = m_cookies.find(url.GetText());
    return {name, manager.GetEnvironmentPath(name, account), account, url,
            cookie == m_cookies.end() ? String() : cookie->second};
}

GamePlayer* EnvironmentServer::GetUser(const Subject& subject) const {
    const GameManager& manager = m_network.GetGameManager();
    const Game* game = manager.GetGame();
    return game && subject.path.BeginsBy(manager.GetEnvironmentFolder()) ? game->GetCurrentPlayer() : nullptr;
}

void EnvironmentServer::SetStatus(const Subject& subject, const VariableNames& names,
                                  VariableStatus status) const {
    if (GamePlayer* user = GetUser(subject)) SetVariableStatus(*user, names, status);
}

void EnvironmentServer::Send(const Subject& subject, const RequestPtr& request,
                             HTTPRequest::Callback callback) {
    request->SetCookie(subject.cookie);
    request->SetMaxSize(NetworkManager::kMaxAnswerSize);
    request->SetLane(HTTPRequest::kEnvironments);
    request->SetCallback(std::move(callback));
    m_network.GetHTTPClient()->Send(request);
}

bool EnvironmentServer::Read(const Subject& subject, HTTPRequest& ended, Answer& environment) {
    if (ended.GetState() != HTTPRequest::kSucceeded) return false;
    const Buffer& body = ended.GetBody();
    String text(reinterpret_cast<const char*>(body.GetData()), body.GetSize());
    if (!text.URLDecode().Contains("<")) return true;
    // Another game has other servers, and somebody else may have logged in meanwhile.
    const bool isCurrent = GetUser(subject) && subject.account == m_network.GetGameManager().GetAccountID();
    return m_network.ProcessXML(body, &environment, isCurrent);
}

void EnvironmentServer::Save(const String& name, const SavedEnvironment& environment) {
    const NetworkInfos& infos = m_network.GetInfos();
    const bool isKnown = environment.isAnswered && environment.unsent.empty();
    if (infos.environmentURL.IsEmpty() || !infos.environmentMethod || isKnown) return;
    const Subject subject = GetSubject(name);
    SetStatus(subject, environment.unsent, kSaving);
    // Of two at a time the older one could arrive last. What it was to bring is still unsent.
    const auto [save, isFirst] = m_saves.try_emplace(subject.path.GetText());
    if (isFirst)
        Begin(subject, environment);
    else
        save->second = {subject, environment};
}

void EnvironmentServer::Begin(const Subject& subject, const SavedEnvironment& environment) {
    SetStatus(subject, environment.unsent, kSaving);
    Ask(subject, [=, this](HTTPRequest& ended) {
        // One that knows no such environment yet says so by a failure, or isn't to be asked. Behind any other
        // failure may be what another device has saved.
        const uint32_t status = ended.GetResponse().status;
        const bool isNothingThere = status == 404 || status == 405 || status == 410;
        Answer answer;
        if (!Read(subject, ended, answer) && !isNothingThere) return End(subject, environment.unsent, kNone);
        const SavedEnvironment::Variables server = answer.value_or(SavedEnvironment::Variables());
        SavedEnvironment newest = environment;
        newest.TakeFromServer(server, {"*"});
        // What is to follow was saved before this answer, too.
        if (auto& next = m_saves[subject.path.GetText()]) next->second.TakeFromServer(server, {"*"});
        m_network.GetGameManager().TakeFromServer(subject.path, environment, server, {"*"});
        Post(subject, newest, environment.unsent);
    });
}

void EnvironmentServer::End(const Subject& subject, const VariableNames& names, VariableStatus status) {
    SetStatus(subject, names, status);
    const auto save = m_saves.find(subject.path.GetText());
    if (const auto next = std::exchange(save->second, std::nullopt))
        Begin(next->first, next->second);
    else
        m_saves.erase(save);
}

void EnvironmentServer::Post(const Subject& subject, const SavedEnvironment& environment,
                             const VariableNames& names) {
    GamePlayer::Environment variables = environment.variables;
    // Those that are gone are empty.
    for (const std::string& name : environment.unsent) variables.AddEmpty(name.c_str());
    String xml;
    MessageBuilder::BuildGamePlayerEnvironmentSave_XML(subject.account, subject.name, variables, nullptr,
                                                       xml);
    const RequestPtr request = HTTPRequest::CreateDataPostRequest(subject.url);
    request->AddPostValue("VE", xml);
    Send(subject, request, [=, this](HTTPRequest& ended) {
        // Of the environment it can only tell what it was sent.
        Answer ignored;
        const bool isSaved = Read(subject, ended, ignored);
        if (isSaved) {
            const SavedEnvironment::Lock lock(subject.path);
            SavedEnvironment saved;
            if (saved.Load(subject.path)) {
                saved.Confirm(environment);
                saved.Save(subject.path);
            }
        }
        End(subject, names, isSaved ? kReady : kNone);
    });
}

EnvironmentServer::RequestPtr EnvironmentServer::Ask(const Subject& subject, HTTPRequest::Callback callback) {
    const String url = subject.url + (subject.url.Contains("?") ? "&" : "?") +
                       String().Format("i=%u&n=", subject.account) + String(subject.name).URLEncode();
    const RequestPtr request = HTTPRequest::CreateGetRequest(url);
    Send(subject, request, std::move(callback));
    return request;
}

bool EnvironmentServer::Load(const String& name, const VariableNames& names, const SavedEnvironment& known) {
    if (m_network.GetInfos().environmentURL.IsEmpty()) return false;
    const Subject subject = GetSubject(name);
    if (GamePlayer* user = GetUser(subject)) {
        // Scripts may wait for one that isn't there yet.
        for (const std::string& variable : names)
            if (variable.find('*') == variable.npos) user->AddEnvironmentVariable(variable.c_str());
        SetVariableStatus(*user, names, kLoading);
    }
    const bool isOnItsWay =
        m_load && subject.path == m_loadedSubject.path && subject.url == m_loadedSubject.url;
    if (!isOnItsWay) m_loadedNames.clear();
    m_loadedNames.insert(names.begin(), names.end());
    if (isOnItsWay) return true;

    // Nobody waits for another one any more.
    if (m_load) m_load->Cancel();
    m_loadedSubject = subject;
    m_load = Ask(subject, [=, this](HTTPRequest& ended) {
        m_load = nullptr;
        Answer answer;
        Read(subject, ended, answer);
        if (answer) m_network.GetGameManager().TakeFromServer(subject.path, known, *answer, m_loadedNames);
        GamePlayer* user = GetUser(subject);
        if (!user) return;
        // An environment without variables gets one, by which scripts see that it is there.
        if (answer && answer->IsEmpty()) user->AddEnvironmentVariable("__Dummy__");
        EndLoading(*user);
    });
    return true;
}

void EnvironmentServer::Finish() {
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(2);
    if (m_load) m_load->Cancel();
    while (!m_saves.empty() && std::chrono::steady_clock::now() < end) {
        m_network.GetHTTPClient()->RunOneFrame();
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
}

}  // namespace Corvane::ClientCore
