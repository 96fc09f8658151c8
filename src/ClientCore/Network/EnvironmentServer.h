#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>

#include "ClientCore/Game/GameEnvironments.h"
#include "ClientCore/Network/HTTP/HTTPRequest.h"

namespace Corvane::ClientCore {

class NetworkManager;

/// Keeps users' environments on the server that the kernel's `NetworkInfos` names. It gets a "VE" element by
/// form post, as the field "VE", and is asked for one with the user's account "i" and the environment's name
/// "n".
///
/// A save takes three requests:
/// - What has it? Another device may have changed something.
/// - It gets all of that, with what is unsent: some servers put it into what they have, others in its place.
/// - What has it now? Only that is confirmed, as servers say "OK" or an error in the same way.
class EnvironmentServer {
public:
    explicit EnvironmentServer(NetworkManager& network);

    /// What the server at an address is to know its visitor by.
    void SetSession(const EngineCore::String& url, const EngineCore::String& cookie);
    /// Forgets the sessions. What is on its way still arrives.
    void Reset() { m_cookies.clear(); }

    // False without a server. The game hears how it goes.

    /// Sends what is unsent of an environment.
    bool Save(const EngineCore::String& name);
    /// Asks for variables of an environment.
    bool Load(const EngineCore::String& name, const VariableNames& names);
    /// It goes out when the saves before it have ended, and those that follow wait for its answer: a server
    /// may know its visitor by cookies alone, and would take a save that has begun for somebody else's.
    void SendLogin(const std::shared_ptr<HTTPRequest>& login) { m_login = login; }
    /// Sends what has waited.
    void RunOneFrame();
    /// Gives the last saves, and what games have sent, some time to arrive.
    void Finish();

private:
    using RequestPtr = std::shared_ptr<HTTPRequest>;
    using Answer = std::optional<SavedEnvironment::Variables>;

    /// The environment that a request is about, whatever is played when it ends.
    struct Subject {
        EngineCore::String name;
        GameEnvironments::Path path;
        uint32_t account = 0;
        EngineCore::String url;
        EngineCore::String cookie;
        std::shared_ptr<HTTPVisitor> visitor;
    };

    Subject GetSubject(const EngineCore::String& name) const;
    /// Whether its game is played, by the same account.
    bool IsCurrent(const Subject& subject) const;
    /// Whether another account has logged in meanwhile. An answer that names nobody may be about that one.
    static bool IsSomebodyElse(const Subject& subject);
    bool IsLoggingIn() const { return m_login && !m_login->HasEnded(); }
    void Begin(const Subject& subject);
    /// Asks for an environment, and sends it if the server lacks something. When it is sent already, the
    /// server has what it tells or, if it never tells anything, what it has taken.
    void Synchronize(const Subject& subject, bool isSent = false, const Answer& taken = {});
    void Post(const Subject& subject, const SavedEnvironment::Variables& variables);
    void End(const Subject& subject);
    RequestPtr Ask(const Subject& subject, HTTPRequest::Callback callback);
    void Send(const Subject& subject, const RequestPtr& request, HTTPRequest::Callback callback);
    /// Takes an answer, and the environment if there is one in it. False when it is none, or about another.
    bool Read(const Subject& subject, HTTPRequest& ended, Answer& environment);

    NetworkManager& m_network;
    GameEnvironments& m_environments;
    /// By address.
    std::map<std::string, EngineCore::String> m_cookies;
    /// What is being saved, by file, with what is to follow there.
    std::map<GameEnvironments::Path, std::optional<Subject>> m_saves;
    /// The last login. Null for none.
    RequestPtr m_login;
    /// What is to be saved behind it.
    std::map<GameEnvironments::Path, Subject> m_later;
    /// There is one load at a time.
    RequestPtr m_load;
    Subject m_loadedSubject;
    VariableNames m_loadedNames;
};

}  // namespace Corvane::ClientCore
