#pragma once

#include "EngineCore/LowLevel/Core/String.h"

namespace Corvane::ClientCore {

class NetworkManager;

/// The links to other players, as the network manager drives them.
class PeerService {
public:
    using Creator = PeerService* (*)(NetworkManager& network);

    virtual ~PeerService() = default;

    virtual void RunOneFrame() = 0;
    /// Ends all links, hosting and searching.
    virtual void Reset() = 0;
    /// Links to a host and leaves the one before. An address without a host only leaves.
    virtual void SetHost(const EngineCore::String& host, uint16_t port) = 0;
    /// Tells the host that the user enters the current session, or leaves it.
    virtual void JoinSession() = 0;
    virtual void LeaveSession() = 0;
    /// False when the port can't be used.
    virtual bool CreateHost(uint16_t port) = 0;
    virtual void SearchLANServerOnPort(uint16_t port) = 0;
    /// A server has told who the local user is.
    virtual void SetLocalUserID(uint32_t id) = 0;
    /// Whether others play here.
    virtual bool IsHost() const { return false; }
};

}  // namespace Corvane::ClientCore
