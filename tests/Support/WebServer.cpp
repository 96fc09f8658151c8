#include "tests/Support/WebServer.h"

#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdlib>
#include <utility>

namespace Corvane::Testing {

WebServer::WebServer(Handler handler)
    : m_handler(std::move(handler)), m_socket(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof(address);
    if (bind(m_socket, reinterpret_cast<sockaddr*>(&address), size) != 0 || listen(m_socket, 64) != 0)
        std::abort();
    getsockname(m_socket, reinterpret_cast<sockaddr*>(&address), &size);
    m_port = ntohs(address.sin_port);
    m_acceptThread = std::thread([this] { Accept(); });
}

WebServer::~WebServer() {
    shutdown(m_socket, SHUT_RDWR);
    m_acceptThread.join();
    for (const int socket : m_sockets) shutdown(socket, SHUT_RDWR);
    for (std::thread& thread : m_threads) thread.join();
    for (const int socket : m_sockets) close(socket);
    close(m_socket);
}

void WebServer::Accept() {
    for (int socket; (socket = accept4(m_socket, nullptr, nullptr, SOCK_CLOEXEC)) >= 0;) {
        const int connection = ++m_connectionCount;
        m_sockets.push_back(socket);
        m_threads.emplace_back([=, this] { Serve(socket, connection); });
    }
}

bool WebServer::Receive(int socket, std::string& data) {
    char bytes[65536];
    const ssize_t size = recv(socket, bytes, sizeof(bytes), 0);
    if (size > 0) data.append(bytes, size_t(size));
    return size > 0;
}

void WebServer::Serve(int socket, int connection) {
    std::string data;
    for (;;) {
        size_t headEnd;
        while ((headEnd = data.find("\r\n\r\n")) == data.npos) {
            if (!Receive(socket, data)) return;
        }
        Request request = {data.substr(0, headEnd + 2), {}, connection};
        data.erase(0, headEnd + 4);
        const size_t length = request.head.find("\r\nContent-Length: ");
        const size_t bodySize =
            length == data.npos ? 0 : std::strtoul(request.head.c_str() + length + 18, nullptr, 10);
        while (data.size() < bodySize) {
            if (!Receive(socket, data)) return;
        }
        request.body = data.substr(0, bodySize);
        data.erase(0, bodySize);

        const std::string answer = m_handler(request);
        for (size_t sent = 0; sent < answer.size();) {
            const ssize_t size = send(socket, answer.data() + sent, answer.size() - sent, MSG_NOSIGNAL);
            if (size <= 0) return;
            sent += size_t(size);
        }
        if (answer.empty() || answer.find("Connection: close\r\n") != answer.npos) break;
    }
    shutdown(socket, SHUT_RDWR);
}

}  // namespace Corvane::Testing
