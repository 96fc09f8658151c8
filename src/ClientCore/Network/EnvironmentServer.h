#pragma once

#include <map>
#include <memory>
#include <set>
#include <string>

#include "EngineCore/HighLevel/Game/GamePlayer.h"

namespace Corvane::ClientCore {

class HTTPRequest;
class NetworkManager;
struct SavedEnvironment;

/// Keeps users' environments on the server that the kernel's `NetworkInfos` names. It gets a "VE" element by
/// form post, as the field "VE", and is asked for one with the user's account "i" and the environment's name
/// "n". It answers a save with nothing, a word or a document.
///
/// Beside the file of an environment that the server doesn't have yet stands another one, its mark, with the
/// patterns of what is missing there. As long as it is there, the file counts, and the next save sends that,
/// too. The rest of the file may be older than what another device has saved.
class EnvironmentServer {
public:
    using Patterns = std::set<std::string>;

    explicit EnvironmentServer(NetworkManager& network) : m_network(network) {}

    /// What the server at an address is to know its visitor by.
    void SetSession(const EngineCore::String& url, const EngineCore::String& cookie);

    /// What the server lacks of the file; nothing when it has all.
    static Patterns GetUnsent(const EngineCore::String& path);
    /// Writes a file of which the server is to have these variables, too.
    bool Write(const SavedEnvironment& environment, const Patterns& patterns, const EngineCore::String& path);
    /// Sends them. Their status tells how it goes.
    void Save(EngineCore::GamePlayer& user, const EngineCore::String& name,
              const EngineCore::GamePlayer::Environment& variables, const Patterns& patterns,
              const EngineCore::String& path);
    /// Asks for the variables that fit the pattern, or all. False when the file counts, or there is no
    /// server.
    bool Load(EngineCore::GamePlayer& user, const EngineCore::String& name, const char* pattern);
    /// Forgets the sessions. What is on its way still arrives.
    void Reset() { m_cookies.clear(); }

private:
    using RequestPtr = std::shared_ptr<HTTPRequest>;

    /// Who plays the game that the file belongs to. Null when it has ended.
    EngineCore::GamePlayer* GetUser(const EngineCore::String& path) const;
    /// Whether an answer means that the server has what it was sent. What else it says counts as long as the
    /// game and its user are the same.
    bool IsConfirmed(const EngineCore::Buffer& answer, bool isCurrent);
    void Send(const RequestPtr& request);

    NetworkManager& m_network;
    /// By address.
    std::map<std::string, EngineCore::String> m_cookies;
    /// Those that save, by file.
    std::map<std::string, RequestPtr> m_saves;
};

}  // namespace Corvane::ClientCore
