#include "ClientCore/Network/EnvironmentServer.h"

#include <chrono>
#include <thread>
#include <utility>

#include "ClientCore/Game/GameManager.h"
#include "ClientCore/Messaging/MessageBuilder.h"
#include "ClientCore/Network/NetworkManager.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

EnvironmentServer::EnvironmentServer(NetworkManager& network)
    : m_network(network), m_environments(network.GetGameManager().GetEnvironments()) {}

void EnvironmentServer::SetSession(const String& url, const String& cookie) {
    m_cookies[url.GetText()] = cookie;
}

EnvironmentServer::Subject EnvironmentServer::GetSubject(const String& name) const {
    const String& url = m_network.GetInfos().environmentURL;
    const auto cookie = m_cookies.find(url.GetText());
    const String session = cookie == m_cookies.end() ? String() : cookie->second;
    const auto& visitor = m_network.GetHTTPClient()->GetVisitor();
    return {name, m_environments.GetPath(name), m_environments.GetAccountID(), url, session, visitor};
}

bool EnvironmentServer::IsCurrent(const Subject& subject) const {
    return m_network.GetGameManager().GetGame() &&
           m_environments.GetPath(subject.name).own == subject.path.own;
}

bool EnvironmentServer::IsSomebodyElse(const Subject& subject) {
    const uint32_t account = subject.visitor->account;
    return account && account != subject.account;
}

void EnvironmentServer::RunOneFrame() {
    if (IsLoggingIn()) {
        // Only the first time counts.
        if (m_saves.empty()) m_network.GetHTTPClient()->Send(m_login);
        return;
    }
    for (const auto& [path, subject] : std::exchange(m_later, {})) Begin(subject);
}

bool EnvironmentServer::Save(const String& name) {
    const NetworkInfos& infos = m_network.GetInfos();
    if (infos.environmentURL.IsEmpty() || !infos.environmentMethod) return false;
    const Subject subject = GetSubject(name);
    if (IsLoggingIn())
        m_later.insert_or_assign(subject.path, subject);
    else
        Begin(subject);
    return true;
}

void EnvironmentServer::Begin(const Subject& subject) {
    // Of two at a time the older one could arrive last.
    const auto [save, isFirst] = m_saves.try_emplace(subject.path);
    if (isFirst)
        Synchronize(subject);
    else
        save->second = subject;
}

void EnvironmentServer::Synchronize(const Subject& subject, bool isSent, const Answer& taken) {
    Ask(subject, [=, this](HTTPRequest& ended) {
        // Behind a failure may be what another device has saved. These only say that nothing is there, or
        // that this one isn't to be asked.
        const uint32_t status = ended.GetResponse().status;
        const bool isNothingThere = status == 404 || status == 405 || status == 410;
        Answer answer = taken;
        if (!Read(subject, ended, answer) && !isNothingThere) return End(subject);
        if (!answer && IsSomebodyElse(subject)) return End(subject);

        if (answer && !m_environments.TakeFromServer(subject.path, *answer, {"*"})) return End(subject);
        SavedEnvironment::Variables variables;
        const auto note = [&](SavedEnvironment& saved) {
            saved.NoteSent();
            variables = saved.variables;
        };
        if (isSent || !m_environments.Change(subject.path, note)) return End(subject);
        // What is gone here is empty there.
        for (uint32_t i = 0; answer && i < answer->GetCount(); ++i) variables.AddEmpty(answer->GetKeyAt(i));
        Post(subject, variables);
    });
}

void EnvironmentServer::Post(const Subject& subject, const SavedEnvironment::Variables& variables) {
    String xml;
    MessageBuilder::BuildGamePlayerEnvironmentSave_XML(subject.account, subject.name, variables, nullptr,
                                                       xml);
    const RequestPtr request = HTTPRequest::CreateDataPostRequest(subject.url);
    request->AddPostValue("VE", xml);
    Send(subject, request, [=, this](HTTPRequest& ended) {
        Answer former;
        const bool isTaken = Read(subject, ended, former);
        Synchronize(subject, true, isTaken ? Answer(variables) : Answer());
    });
}

void EnvironmentServer::End(const Subject& subject) {
    const auto save = m_saves.find(subject.path);
    if (const auto next = std::exchange(save->second, std::nullopt)) return Synchronize(*next);
    m_saves.erase(save);
    if (!m_later.contains(subject.path)) m_environments.EndTransfer(subject.path, kSaving);
}

bool EnvironmentServer::Load(const String& name, const VariableNames& names) {
    if (m_network.GetInfos().environmentURL.IsEmpty()) return false;
    const Subject subject = GetSubject(name);
    const bool isOnItsWay =
        m_load && subject.path.own == m_loadedSubject.path.own && subject.url == m_loadedSubject.url;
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
        const bool isBehind = answer && m_environments.TakeFromServer(subject.path, *answer, m_loadedNames);
        m_environments.EndTransfer(subject.path, kLoading);
        // What was played without a network.
        if (isBehind && IsCurrent(subject)) Save(subject.name);
    });
    return true;
}

EnvironmentServer::RequestPtr EnvironmentServer::Ask(const Subject& subject, HTTPRequest::Callback callback) {
    const String url = subject.url + (subject.url.Contains("?") ? "&" : "?") +
                       String().Format("i=%u&n=", subject.account) + String(subject.name).URLEncode();
    const RequestPtr request = HTTPRequest::CreateGetRequest(url);
    Send(subject, request, std::move(callback));
    return request;
}

void EnvironmentServer::Send(const Subject& subject, const RequestPtr& request,
                             HTTPRequest::Callback callback) {
    request->SetCookie(subject.cookie);
    request->SetVisitor(subject.visitor);
    request->SetMaxSize(NetworkManager::kMaxAnswerSize);
    request->SetLane(HTTPRequest::kEnvironments);
    request->SetCallback(std::move(callback));
    m_network.GetHTTPClient()->Send(request);
}

bool EnvironmentServer::Read(const Subject& subject, HTTPRequest& ended, Answer& environment) {
    if (ended.GetState() != HTTPRequest::kSucceeded) return false;
    const Buffer& body = ended.GetBody();
    String text(reinterpret_cast<const char*>(body.GetData()), body.GetSize());
    // An error comes in so many words, or as JSON.
    if (!text.URLDecode().Contains("<")) return text.FindFirstOf(" {[") < 0;
    // When a session has run out, it may be somebody else's.
    const auto read = [&](const XMLNode& node) {
        const String id = MessageBuilder::GetAttribute(node, {"i", "userId"});
        String name = MessageBuilder::GetAttribute(node, {"n", "name"});
        if (id.IsEmpty() ? IsSomebodyElse(subject) : id != String().Format("%u", subject.account))
            return false;
        if (!name.IsEmpty() && name.URLDecode() != String(subject.name).URLDecode()) return false;
        environment = MessageBuilder::ReadVariables(node);
        return true;
    };
    // Another game has other servers, and somebody else may have logged in meanwhile.
    return m_network.ProcessXML(body, read, IsCurrent(subject));
}

void EnvironmentServer::Finish() {
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(2);
    if (m_load) m_load->Cancel();
    RunOneFrame();
    HTTPClient& client = *m_network.GetHTTPClient();
    while ((!m_saves.empty() || client.GetUploadSize() > 0) && std::chrono::steady_clock::now() < end) {
        client.RunOneFrame();
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
}

}  // namespace Corvane::ClientCore
