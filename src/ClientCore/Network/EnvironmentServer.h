#pragma once

#include <map>
#include <memory>
#include <string>

#include "EngineCore/HighLevel/Game/GamePlayer.h"

namespace Corvane::ClientCore {

class HTTPRequest;
class NetworkManager;

/// Keeps users' environments on the server that the kernel's `NetworkInfos` names. It gets a "VE" element by
/// form post, as the field "VE", and is asked for one with the user's identifier "i" and the environment's
/// name "n".
///
/// Beside the file of an environment that the server doesn't have yet stands an empty one, its mark. As long
/// as it is there, the file counts, and the next save sends all of it.
class EnvironmentServer {
public:
    explicit EnvironmentServer(NetworkManager& network) : m_network(network) {}

    /// What the server at an address is to know its visitor by.
    void SetSession(const EngineCore::String& url, const EngineCore::String& cookie);

    /// Sends what has been saved in a file: the variables that fit the pattern, or all. Their status tells
    /// how it goes.
    void Save(EngineCore::GamePlayer& user, const EngineCore::String& name,
              const EngineCore::GamePlayer::Environment& variables, const char* pattern,
              const EngineCore::String& path);
    /// False when the file counts, or there is no server.
    bool Load(EngineCore::GamePlayer& user, const EngineCore::String& name, const char* pattern,
              const EngineCore::String& path);
    /// Forgets the sessions. What is on its way still arrives.
    void Reset() { m_cookies.clear(); }

private:
    using RequestPtr = std::shared_ptr<HTTPRequest>;

    /// Null when it has left.
    EngineCore::GamePlayer* GetUser(uint32_t id) const;
    void Send(const RequestPtr& request);

    NetworkManager& m_network;
    /// By address.
    std::map<std::string, EngineCore::String> m_cookies;
    /// Those that save, by file.
    std::map<std::string, RequestPtr> m_saves;
};

}  // namespace Corvane::ClientCore
