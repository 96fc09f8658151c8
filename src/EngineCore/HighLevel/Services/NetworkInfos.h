#pragma once

#include "EngineCore/LowLevel/Core/HashTable.h"
#include "EngineCore/LowLevel/Core/String.h"

namespace Corvane::EngineCore {

/// What scripts see of the network, and ask of it. Servers and sessions are keyed by identifier.
struct NetworkInfos {
    enum Status : uint32_t { kIdle, kPending, kAvailable, kSearchFinished };
    struct SessionInfos {
        String name;
        uint32_t userCount = 0;
    };
    struct ServerInfos {
        String name;
        /// Where it is; empty when the name tells it.
        String host;
        uint16_t port = 0;
        IntegerHashTable<SessionInfos, Memory::kNetwork> sessions;
    };

    IntegerHashTable<ServerInfos, Memory::kNetwork> servers;
    uint32_t status = kIdle;
    uint32_t currentServer = 0;
    uint32_t currentServerStatus = 0;  ///< 0 none, 1 asked for, 2 connected
    float lastPingDelay = 0;
    float averagePingDelay = 0;
    uint32_t currentSession = 0;
    uint32_t currentSessionStatus = 0;  ///< 0 none, 1 asked for, 2 joined
    String environmentURL;
    uint8_t environmentMethod = 0;

    /// Null without one.
    ServerInfos* GetCurrentServer() { return servers.Get(currentServer); }
};

}  // namespace Corvane::EngineCore
