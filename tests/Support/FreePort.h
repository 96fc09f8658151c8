#pragma once

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

namespace Corvane::Testing {

/// One that nobody uses, outside of those that the system gives to outgoing connections. While this lives,
/// only a host that reuses addresses can listen there, as the player does.
class FreePort {
public:
    FreePort() {
        const auto bindNext = [this] {
            const sockaddr_in address = {AF_INET, htons(uint16_t(++m_number)), {INADDR_ANY}, {}};
            return bind(m_socket, reinterpret_cast<const sockaddr*>(&address), sizeof(address)) == 0;
        };
        while (!bindNext() && m_number < 30000) continue;
        // From now on. Before, it would have taken a port that another test has.
        const int reuse = 1;
        setsockopt(m_socket, SOL_SOCKET, SO_REUSEADDR, &reuse, sizeof(reuse));
    }
    FreePort(const FreePort&) = delete;
    FreePort& operator=(const FreePort&) = delete;
    ~FreePort() { close(m_socket); }

    int GetNumber() const { return m_number; }

private:
    const int m_socket = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    int m_number = 10000 + getpid() % 10000;
};

}  // namespace Corvane::Testing
