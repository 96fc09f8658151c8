#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "ClientCore/Game/SavedEnvironment.h"
#include "ClientCore/Network/HTTP/HTTPRequest.h"

namespace Corvane::ClientCore {

class NetworkManager;

/// Keeps users' environments on the server that the kernel's `NetworkInfos` names. It gets a "VE" element by
/// form post, as the field "VE", and is asked for one with the user's account "i" and the environment's name
/// "n". It answers a save with nothing, a word or a document.
///
/// It may put what it gets into what it has, or in the place of that. So it gets all, with what other devices
/// have saved, for which it is asked first.
class EnvironmentServer {
public:
    explicit EnvironmentServer(NetworkManager& network) : m_network(network) {}

    /// What the server at an address is to know its visitor by.
    void SetSession(const EngineCore::String& url, const EngineCore::String& cookie);
    /// Forgets the sessions. What is on its way still arrives.
    void Reset() { m_cookies.clear(); }

    /// Sends what is unsent. The variables' status tells how it goes.
    void Save(const EngineCore::String& name, const SavedEnvironment& environment);
    /// Asks for variables of an environment, of which the device has what is known. False without a server.
    bool Load(const EngineCore::String& name, const VariableNames& names, const SavedEnvironment& known);
    /// Gives the last saves some time to arrive.
    void Finish();

private:
    using RequestPtr = std::shared_ptr<HTTPRequest>;
    using Answer = std::optional<SavedEnvironment::Variables>;

    /// The environment that a request is about, whatever is played when it ends.
    struct Subject {
        EngineCore::String name;
        EngineCore::String path;
        uint32_t account = 0;
        EngineCore::String url;
        EngineCore::String cookie;
    };

    Subject GetSubject(const EngineCore::String& name) const;
    /// Who plays its game. Null when that has ended.
    EngineCore::GamePlayer* GetUser(const Subject& subject) const;
    void SetStatus(const Subject& subject, const VariableNames& names, VariableStatus status) const;
    void Begin(const Subject& subject, const SavedEnvironment& environment);
    /// The names are those that were unsent.
    void End(const Subject& subject, const VariableNames& names, VariableStatus status);
    RequestPtr Ask(const Subject& subject, HTTPRequest::Callback callback);
    void Post(const Subject& subject, const SavedEnvironment& environment, const VariableNames& names);
    void Send(const Subject& subject, const RequestPtr& request, HTTPRequest::Callback callback);
    /// Takes a server's answer. False when it is none.
    bool Read(const Subject& subject, HTTPRequest& ended, Answer& environment);

    NetworkManager& m_network;
    /// By address.
    std::map<std::string, EngineCore::String> m_cookies;
    /// What is being saved, by file, with what is to follow there.
    std::map<std::string, std::optional<std::pair<Subject, SavedEnvironment>>> m_saves;
    /// There is one at a time.
    RequestPtr m_load;
    Subject m_loadedSubject;
    VariableNames m_loadedNames;
};

}  // namespace Corvane::ClientCore
