#include <arpa/inet.h>
#include <benchmark/benchmark.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <ctime>
#include <thread>

#include "ClientCore/Network/QMBIN/QMBINConnectionManager.h"
#include "EngineCore/HighLevel/Game/GameFactory.h"
#include "EngineCore/Kernel/Kernel.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

namespace {

constexpr int kPeerCount = 100;

/// A host with players who talk to all others. They read and write on a thread of their own.
class Session {
public:
    Session() {
        Kernel::GetInstance()->Init(Kernel::Mode::kRuntime);
        m_model = Ref<AIModel>::Adopt(static_cast<AIModel*>(
            Resource::GetFactory()->CreatePersistantResource(Resource::kAIModel, "Main")));
        m_model->AddHandler("onMove", "", false, "", "count = ( count or 0 ) + 1");
        m_game = Ref<Game>::Adopt(Kernel::GetInstance()->GetGameFactory()->CreateGame("Session"));
        m_game->GetContent().playerMainAIModels = {"Main"};
        m_manager.SetGame(m_game);
        m_game->Run();
        NetworkManager::SetPeerCreator(QMBINConnectionManager::Create);
        m_network = std::make_unique<NetworkManager>(m_manager);
        uint16_t port = 20000;
        do Kernel::GetInstance()->NetworkCreateHost(++port);
        while (Kernel::GetInstance()->GetNetworkInfos()->currentServerStatus != 2 && port < 32000);

        CommandBuffer key;
        key.Write_uint32(m_manager.GetGameKey());
        for (int& peer : m_peers) {
            peer = socket(AF_INET, SOCK_STREAM, 0);
            const sockaddr_in address = {AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}};
            connect(peer, reinterpret_cast<const sockaddr*>(&address), sizeof(address));
            Send(peer, {QMBINFrame::kSystem, 0, QMBINFrame::kConnect, {key.GetData(), key.GetSize()}});
        }
        while (m_manager.GetGameUsers().GetCount() <= kPeerCount) RunFrame();

        m_event.Write_uint16(0);
        m_event.Write_uint8(MessageManager::kSceneUsersEvent);
        m_event.Write_uint32(0);
        m_event.Write_string("Main");
        m_event.Write_uint8(1);
        m_event.Write_uint8(9);
        m_event.Write_string("onMove");
        const uint16_t size = uint16_t(m_event.GetSize() - sizeof(size));
        m_event.WriteDataAt(sizeof(size), &size, 0);
        m_listener = std::thread([this] { Listen(); });
    }
    ~Session() {
        m_isOver = true;
        m_listener.join();
        // Ends a send that waits.
        for (const int peer : m_peers) shutdown(peer, SHUT_RDWR);
        if (m_talker.joinable()) m_talker.join();
        for (const int peer : m_peers) close(peer);
        m_network = nullptr;
        m_manager.SetGame(nullptr);
        m_game = nullptr;
        m_model = nullptr;
        Kernel::GetInstance()->Shutdown();
    }

    /// Gives the seconds of work that the frame was. It waits for nobody.
    double RunFrame() {
        const double start = GetThreadSeconds();
        m_network->RunOneFrame();
        m_game->RunOneFrame();
        return GetThreadSeconds() - start;
    }

    /// Each tells the others something.
    void Talk() const {
        for (const int peer : m_peers)
            Send(peer, {QMBINFrame::kSessionMessage, 0, 0, {m_event.GetData(), m_event.GetSize()}});
    }
    /// As fast as the host takes it.
    void TalkWithoutEnd() {
        m_talker = std::thread([this] {
            while (!m_isOver) Talk();
        });
    }

private:
    static double GetThreadSeconds() {
        timespec time;
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
        return double(time.tv_sec) + double(time.tv_nsec) * 1e-9;
    }
    static void Send(int peer, const QMBINFrame& frame) {
        std::vector<uint8_t> bytes;
        frame.AppendTo(bytes);
        send(peer, bytes.data(), bytes.size(), MSG_NOSIGNAL);
    }
    void Listen() const {
        static char s_bytes[1 << 20];
        while (!m_isOver) {
            for (const int peer : m_peers) recv(peer, s_bytes, sizeof(s_bytes), MSG_DONTWAIT);
            std::this_thread::sleep_for(std::chrono::microseconds(100));
        }
    }

    Ref<AIModel> m_model;
    Ref<Game> m_game;
    GameManager m_manager;
    std::unique_ptr<NetworkManager> m_network;
    int m_peers[kPeerCount];
    CommandBuffer m_event;
    std::atomic<bool> m_isOver = false;
    std::thread m_listener, m_talker;
};

/// What a frame costs in which each of 100 players sends an event to all others.
void ForwardEvents(benchmark::State& state) {
    Session session;
    for (auto _ : state) {
        session.Talk();
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
        state.SetIterationTime(session.RunFrame());
    }
    state.SetItemsProcessed(state.iterations() * kPeerCount * (kPeerCount - 1));
}
BENCHMARK(ForwardEvents)->UseManualTime()->Iterations(300)->Unit(benchmark::kMillisecond);

/// The frames of a host whose players send as much as they can, 60 in a second.
void BearFlood(benchmark::State& state) {
    Session session;
    session.TalkWithoutEnd();
    double longest = 0;
    for (auto _ : state) {
        const double seconds = session.RunFrame();
        longest = std::max(longest, seconds);
        state.SetIterationTime(seconds);
        std::this_thread::sleep_for(std::chrono::milliseconds(16));
    }
    state.counters["longest ms"] = longest * 1000;
}
BENCHMARK(BearFlood)->UseManualTime()->Iterations(300)->Unit(benchmark::kMillisecond);

}  // namespace

}  // namespace Corvane::ClientCore
