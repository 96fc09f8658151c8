#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <thread>
#include <vector>

namespace Corvane::Testing {

/// A web server on the loopback that answers what the test wants, on as many connections as are asked for.
class WebServer {
public:
    struct Request {
        /// Such as "GET /path HTTP/1.1", and the fields.
        std::string head;
        std::string body;
        /// Counts the connections from 1.
        int connection;

        bool Has(const std::string& line) const { return head.find("\r\n" + line + "\r\n") != head.npos; }
        bool Begins(const std::string& text) const { return head.starts_with(text); }
    };
    /// Gives the whole answer, from the first line on. The connection is closed behind an answer with
    /// "Connection: close".
    using Handler = std::function<std::string(const Request& request)>;

    explicit WebServer(Handler handler);
    ~WebServer();

    int GetPort() const { return m_port; }
    std::string GetURL(const std::string& path, const std::string& host = "127.0.0.1") const {
        return "http://" + host + ":" + std::to_string(m_port) + path;
    }
    int GetConnectionCount() const { return m_connectionCount; }

    /// An answer with its length.
    static std::string Answer(const std::string& status, const std::string& body,
                              const std::string& fields = "") {
        return "HTTP/1.1 " + status + "\r\nContent-Length: " + std::to_string(body.size()) + "\r\n" + fields +
               "\r\n" + body;
    }

private:
    void Accept();
    void Serve(int socket, int connection);
    /// Reads more; false when the visitor has gone.
    static bool Receive(int socket, std::string& data);

    const Handler m_handler;
    int m_socket;
    int m_port = 0;
    std::atomic<int> m_connectionCount = 0;
    std::vector<int> m_sockets;
    std::vector<std::thread> m_threads;
    std::thread m_acceptThread;
};

}  // namespace Corvane::Testing
