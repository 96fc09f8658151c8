#include "ClientCore/Network/NetworkWorker.h"

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdlib>
#include <future>
#include <mutex>
#include <string>

#include "tests/Support/LogCapture.h"
#include "tests/Support/WebServer.h"

namespace Corvane::ClientCore {

namespace {

/// Answers each byte with the next one, and connects when it is told to.
class Echo : public NetworkWorker::Client {
public:
    explicit Echo(int socket) : m_socket(socket) {}

    int Prepare(std::vector<pollfd>& sockets) override {
        {
            const std::lock_guard lock(m_mutex);
            if (m_action) std::exchange(m_action, nullptr)();
        }
        sockets.push_back({m_socket, POLLIN, 0});
        return NetworkWorker::kForever;
    }
    void Process(std::span<const pollfd> sockets) override {
        ++m_turns;
        char byte;
        if (!sockets[0].revents || recv(m_socket, &byte, 1, 0) != 1) return;
        ++byte;
        send(m_socket, &byte, 1, MSG_NOSIGNAL);
    }

    /// The worker's thread calls it once.
    void SetAction(std::function<void()> action) {
        const std::lock_guard lock(m_mutex);
        m_action = std::move(action);
    }

    std::atomic<int> m_turns = 0;

private:
    const int m_socket;
    std::mutex m_mutex;
    std::function<void()> m_action;
};

}  // namespace

TEST(NetworkWorkerTest, ServesSocketsAndConnects) {
    int pairs[2][2];
    for (int(&pair)[2] : pairs) ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, pair), 0);
    NetworkWorker worker;
    Echo first(pairs[0][1]), second(pairs[1][1]);
    worker.AddClient(&first);

    Testing::WebServer server([](const auto&) { return Testing::WebServer::Answer("200 OK", "hello"); });
    std::promise<int> connected, refused;
    second.SetAction([&] {
        const auto take = [](std::promise<int>& promise) {
            return [&promise](int socket) { promise.set_value(socket); };
        };
        worker.Connect(&second, "localhost", uint16_t(server.GetPort()), 10, take(connected));
        worker.Connect(&second, "127.0.0.1", 1, 10, take(refused));
    });
    worker.AddClient(&second);
    for (const int(&pair)[2] : pairs) {
        char byte = 'a';
        send(pair[0], &byte, 1, 0);
        ASSERT_EQ(recv(pair[0], &byte, 1, 0), 1);
        EXPECT_EQ(byte, 'b');
    }

    EXPECT_EQ(refused.get_future().get(), -1);
    const int socket = connected.get_future().get();
    ASSERT_GE(socket, 0);
    const std::string question = "GET / HTTP/1.1\r\n\r\n";
    EXPECT_EQ(send(socket, question.data(), question.size(), MSG_NOSIGNAL), ssize_t(question.size()));
    pollfd answer = {socket, POLLIN, 0};
    EXPECT_EQ(poll(&answer, 1, 30000), 1);
    char text[100];
    EXPECT_EQ(std::string(text, size_t(recv(socket, text, 8, 0))), "HTTP/1.1");
    close(socket);

    // Nobody is called who has left, also while a connection is under way.
    worker.RemoveClient(&first);
    const int turns = first.m_turns;
    std::promise<void> started;
    std::atomic<bool> hasLeft = false;
    second.SetAction([&] {
        worker.Connect(&second, "127.0.0.1", 1, 10, [&](int) { EXPECT_FALSE(hasLeft); });
        started.set_value();
    });
    worker.Wake();
    started.get_future().get();
    worker.RemoveClient(&second);
    hasLeft = true;
    EXPECT_EQ(first.m_turns, turns);
    for (const int(&pair)[2] : pairs) {
        close(pair[0]);
        close(pair[1]);
    }
}

TEST(NetworkWorkerTest, WakesTheConnection) {
    // Nobody listens there until the connection is woken.
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address = {AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
    socklen_t size = sizeof(address);
    ASSERT_EQ(bind(listener, reinterpret_cast<const sockaddr*>(&address), size), 0);
    getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);

    int pair[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, pair), 0);
    NetworkWorker worker;
    Echo client(pair[1]);
    const auto connect = [&] {
        std::promise<int> connected;
        client.SetAction([&] {
            worker.Connect(&client, "127.0.0.1", ntohs(address.sin_port), 10,
                           [&](int socket) { connected.set_value(socket); });
        });
        worker.Wake();
        return connected.get_future().get();
    };
    worker.AddClient(&client);
    int callCount = 0;
    worker.SetWakeUpCallback([&] { return ++callCount > 100; });
    EXPECT_EQ(connect(), -1);
    EXPECT_EQ(callCount, 1);
    // It takes a moment until a device has dialled.
    worker.SetWakeUpCallback([&] {
        if (++callCount == 3) listen(listener, 1);
        return true;
    });
    const int socket = connect();
    EXPECT_GE(socket, 0);
    EXPECT_EQ(callCount, 3);
    worker.RemoveClient(&client);
    for (const int used : {socket, listener, pair[0], pair[1]}) close(used);
}

TEST(NetworkWorkerTest, TellsThatAProxyRefuses) {
    const Testing::WebServer proxy([](const Testing::WebServer::Request& request) {
        EXPECT_TRUE(request.Begins("CONNECT 127.0.0.1:1 "));
        return Testing::WebServer::Answer("403 Forbidden", "");
    });
    int pair[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, pair), 0);
    setenv("http_proxy", proxy.GetURL("").c_str(), true);
    Testing::LogCapture log;
    {
        NetworkWorker worker;
        Echo client(pair[1]);
        std::promise<int> refused;
        client.SetAction([&] {
            worker.Connect(&client, "127.0.0.1", 1, 10, [&](int socket) { refused.set_value(socket); });
        });
        worker.AddClient(&client);
        EXPECT_EQ(refused.get_future().get(), -1);
        worker.RemoveClient(&client);
    }
    unsetenv("http_proxy");
    const auto lines = log.Take();
    ASSERT_EQ(lines.size(), 1u);
    EXPECT_EQ(lines[0].second, "Proxy NetworkRequest Denied");
    for (const int socket : pair) close(socket);
}

}  // namespace Corvane::ClientCore
