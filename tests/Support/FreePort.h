#pragma once

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

namespace Corvane::Testing {

/// One that nobody uses, outside of those that the system gives to outgoing connections; or 0.
inline int FindFreePort() {
    for (int port = 10000 + getpid() % 10000; port < 30000; ++port) {
        const int socket = ::socket(AF_INET, SOCK_STREAM, 0);
        const sockaddr_in address = {AF_INET, htons(uint16_t(port)), {INADDR_ANY}, {}};
        const bool isFree = bind(socket, reinterpret_cast<const sockaddr*>(&address), sizeof(address)) == 0;
        close(socket);
        if (isFree) return port;
    }
    return 0;
}

}  // namespace Corvane::Testing
