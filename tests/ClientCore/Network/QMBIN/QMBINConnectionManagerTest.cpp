#include "ClientCore/Network/QMBIN/QMBINConnectionManager.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <optional>
#include <random>
#include <set>

#include "ClientCore/Network/QMBIN/QMBINHost.h"
#include "EngineCore/LowLevel/Core/Crc32.h"
#include "tests/Support/AITest.h"
#include "tests/Support/Clock.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/SoundTest.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

namespace {

using testing::ElementsAre;
using Bytes = std::vector<uint8_t>;

/// Another player, or whoever pretends to be one, who says just what a test wants.
class Stranger {
public:
    struct Frame : QMBINFrame {
        Bytes content;
    };

    explicit Stranger(int socket) : m_socket(socket) {}
    /// Connects from an address of its own in the device's loopback network.
    explicit Stranger(uint16_t port, uint8_t device = 1) : m_socket(socket(AF_INET, SOCK_STREAM, 0)) {
        sockaddr_in address = {AF_INET, 0, {htonl(0x7F000000 | device)}, {}};
        EXPECT_EQ(bind(m_socket, reinterpret_cast<sockaddr*>(&address), sizeof(address)), 0);
        address = {AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}};
        EXPECT_EQ(connect(m_socket, reinterpret_cast<sockaddr*>(&address), sizeof(address)), 0);
    }
    Stranger(Stranger&& other) noexcept
        : m_socket(std::exchange(other.m_socket, -1)), m_input(std::move(other.m_input)) {}
    ~Stranger() {
        if (m_socket >= 0) close(m_socket);
    }

    void Send(QMBINFrame::Kind kind, uint32_t sender, uint32_t target, const Bytes& payload = {}) const {
        Bytes bytes;
        QMBINFrame{kind, sender, target, payload}.AppendTo(bytes);
        SendBytes(bytes);
    }
    void SendBytes(const Bytes& bytes) const {
        send(m_socket, bytes.data(), bytes.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
    }
    /// The next frame that has come.
    std::optional<Frame> Read() {
        uint8_t bytes[4096];
        ssize_t size;
        while ((size = recv(m_socket, bytes, sizeof(bytes), MSG_DONTWAIT)) > 0)
            m_input.insert(m_input.end(), bytes, bytes + size);
        m_isClosed = size == 0 || (errno != EAGAIN && errno != EWOULDBLOCK);
        Frame frame;
        if (frame.QMBINFrame::Read(m_input) != QMBINFrame::kComplete) return {};
        frame.content.assign(frame.payload.begin(), frame.payload.end());
        frame.payload = {};
        m_input.erase(m_input.begin(), m_input.begin() + ptrdiff_t(17 + frame.content.size()));
        return frame;
    }
    bool IsClosed() {
        while (Read())
            ;
        return m_isClosed;
    }

private:
    int m_socket;
    Bytes m_input;
    bool m_isClosed = false;
};

Bytes ToBytes(const CommandBuffer& buffer) {
    return {buffer.GetData(), buffer.GetData() + buffer.GetSize()};
}

Bytes ToBytes(uint32_t number) {
    CommandBuffer buffer;
    buffer.Write_uint32(number);
    return ToBytes(buffer);
}

/// An event of a user's model "Main", or of a scene's users.
Bytes MakeEvent(const char* handler, uint32_t target, uint8_t kind = MessageManager::kUserEvent) {
    CommandBuffer record;
    record.Write_uint16(0);
    record.Write_uint8(kind);
    record.Write_uint32(target);
    record.Write_string("Main");
    record.Write_uint8(1);
    record.Write_uint8(9);
    record.Write_string(handler);
    const uint16_t size = uint16_t(record.GetSize() - 2);
    record.WriteDataAt(sizeof(size), &size, 0);
    return ToBytes(record);
}

class QMBINConnectionManagerTest : public Testing::AITest {
protected:
    QMBINConnectionManagerTest() {
        m_game->GetContent().playerMainAIModels = {"Main"};
        m_game->GetContent().sessionKey = 77;
        m_manager.SetGame(m_game);
        m_game->Run();
        m_network = std::make_unique<NetworkManager>(m_manager);
    }

    /// On a port that nobody uses.
    uint16_t CreateHost() {
        uint16_t port = uint16_t(20000 + getpid() % 10000);
        do Kernel::GetInstance()->NetworkCreateHost(++port);
        while (GetInfos().currentServerStatus != 2 && port < 32000);
        return port;
    }
    NetworkInfos& GetInfos() { return *Kernel::GetInstance()->GetNetworkInfos(); }

    void RunFrame() {
        if (m_talker) m_talker->Send(QMBINFrame::kSystem, 0, QMBINFrame::kPing);
        m_network->RunOneFrame();
        m_game->RunOneFrame();
        m_trace += TakeTrace() + ' ';
    }
    /// Runs frames until something has happened.
    template <typename Condition>
    bool RunUntil(Condition condition) {
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(60);
        while (!condition()) {
            if (std::chrono::steady_clock::now() > end) return false;
            RunFrame();
            Thread::Sleep(1);
        }
        return true;
    }
    /// Waits for a system message.
    std::optional<Stranger::Frame> Expect(Stranger& peer, uint32_t command, uint32_t userID) {
        std::optional<Stranger::Frame> frame;
        EXPECT_TRUE(RunUntil([&] {
            do frame = peer.Read();
            while (frame && (frame->target != command || frame->sender != userID));
            return frame.has_value();
        })) << command
            << " about " << userID;
        return frame;
    }
    /// Waits for a message, and gives its sender.
    int ExpectEvent(Stranger& peer, uint32_t target) {
        std::optional<Stranger::Frame> frame;
        EXPECT_TRUE(RunUntil([&] {
            do frame = peer.Read();
            while (frame && !frame->IsMessage());
            return frame.has_value();
        }));
        EXPECT_TRUE(frame && frame->target == target);
        return frame ? int(frame->sender) : -1;
    }
    bool HearsEvent(const char* name) {
        const bool hears = RunUntil([&] { return m_trace.find(name) != std::string::npos; });
        m_trace.clear();
        return hears;
    }

    /// As a player who joins.
    Stranger Join(uint16_t port, uint32_t expectedID, uint32_t ownID = 0, uint8_t device = 1) {
        Stranger peer(port, device);
        peer.Send(QMBINFrame::kSystem, ownID, QMBINFrame::kConnect, ToBytes(77u));
        Expect(peer, QMBINFrame::kConnect, expectedID);
        peer.Send(QMBINFrame::kSystem, expectedID, QMBINFrame::kJoin, ToBytes(77u));
        Expect(peer, QMBINFrame::kJoin, expectedID);
        return peer;
    }

    const Ref<AIModel> m_model =
        CreateModel("Main", {}, {"onHit", "onSay", "onUserEnterSession", "onUserLeaveSession"});
    GameManager m_manager;
    std::unique_ptr<NetworkManager> m_network;
    std::string m_trace;
    /// Is heard in every frame, however long they take.
    const Stranger* m_talker = nullptr;
};

/// With ears.
class QMBINVoiceTest : public QMBINConnectionManagerTest, protected Testing::SoundOutput {
protected:
    QMBINVoiceTest() { EXPECT_TRUE(m_device.Init()); }
    ~QMBINVoiceTest() override { Shutdown(); }

    /// A third of a second of a tone, as the payload of a frame.
    static Bytes MakeVoice(double pitch) {
        std::vector<int16_t> samples;
        for (int i = 0; i < 2560; ++i) samples.push_back(int16_t(Testing::Tone(pitch)(i / 8000.0) * 32767));
        Buffer message;
        SNDVoiceCodec().Encode(samples, message);
        CommandBuffer payload;
        payload.Write_uint32(message.GetSize());
        payload.Write_uint32(8000 | 1 << 16);
        payload.AddData(message.GetSize(), message.GetData());
        return ToBytes(payload);
    }

    SNDDevice m_device;
};

}  // namespace

TEST_F(QMBINConnectionManagerTest, HostsASession) {
    const uint16_t port = CreateHost();
    EXPECT_EQ(GetInfos().currentSessionStatus, 2u);
    Stranger first(port);
    first.Send(QMBINFrame::kSystem, 0, QMBINFrame::kConnect, ToBytes(77u));
    const std::optional<Stranger::Frame> reply = Expect(first, QMBINFrame::kConnect, 6);
    CommandBuffer expected;
    expected.Write_uint32(1);
    expected.Write_string("Default");
    expected.Write_uint32(2);
    expected.Write_uint8('U');
    expected.Write_uint32(6);
    EXPECT_EQ(reply->content, ToBytes(expected));
    first.Send(QMBINFrame::kSystem, 6, QMBINFrame::kJoin, ToBytes(77u));
    Expect(first, QMBINFrame::kNoScene, 0);
    EXPECT_TRUE(HearsEvent("onUserEnterSession"));
    ASSERT_TRUE(m_game->GetPlayer(6));

    Stranger second = Join(port, 7);
    Expect(first, QMBINFrame::kJoin, 7);
    second.Send(QMBINFrame::kSystem, 7, QMBINFrame::kScene, ToBytes(123u));
    EXPECT_EQ(Expect(first, QMBINFrame::kScene, 7)->content, ToBytes(123u));
    EXPECT_EQ(m_game->GetPlayer(7)->GetCurrentSceneID(), 123u);

    // Events go to the host, to one user, and to those in a scene. Nobody speaks for others.
    second.Send(QMBINFrame::kUserMessage, 7, 0, MakeEvent("onHit", 0));
    EXPECT_TRUE(HearsEvent("onHit"));
    second.Send(QMBINFrame::kUserMessage, 0, 6, MakeEvent("onHit", 6));
    EXPECT_EQ(ExpectEvent(first, 6), 7);
    first.Send(QMBINFrame::kSceneMessage, 7, 123, MakeEvent("onHit", 123, MessageManager::kSceneUsersEvent));
    EXPECT_EQ(ExpectEvent(second, 7), 6);
    MessageManager& messages = *m_game->GetMessageManager();
    messages.PushMessageArgument("onSay");
    messages.SendAIMessage(m_game->GetPlayer(6), "Main", MessageManager::kUserEvent);
    EXPECT_EQ(ExpectEvent(first, 6), 0);
    // A server's own event is one for the user at this device.
    messages.PushMessageArgument("onSay");
    messages.SendAIMessage(GetInfos().currentServer, "Main");
    EXPECT_TRUE(HearsEvent("onSay"));

    second.Send(QMBINFrame::kSystem, 7, QMBINFrame::kLeave);
    Expect(first, QMBINFrame::kLeave, 7);
    EXPECT_TRUE(HearsEvent("onUserLeaveSession"));
    EXPECT_FALSE(m_game->GetPlayer(7));

    // The game knows whom it hears.
    Stranger eager(port);
    eager.Send(QMBINFrame::kSystem, 0, QMBINFrame::kConnect, ToBytes(77u));
    eager.Send(QMBINFrame::kUserMessage, 0, 0, MakeEvent("onHit", 0));
    EXPECT_TRUE(HearsEvent("onUserEnterSession onHit"));

    // Whoever looks for other hosts remains one, and the last words of one that ends arrive.
    Kernel::GetInstance()->NetworkSearchLANServer(0);
    RunFrame();
    EXPECT_EQ(GetInfos().currentServerStatus, 2u);
    EXPECT_TRUE(GetInfos().GetCurrentServer());
    messages.PushMessageArgument("onSay");
    messages.SendAIMessage(m_game->GetPlayer(6), "Main", MessageManager::kUserEvent);
    Kernel::GetInstance()->NetworkCreateHost(0);
    EXPECT_EQ(ExpectEvent(first, 6), 0);
    Expect(first, QMBINFrame::kDisconnect, 0);
    EXPECT_EQ(GetInfos().currentServer, 0u);
    EXPECT_FALSE(m_game->GetPlayer(6));
}

/// The host's window may be minimised, and its game may load for seconds.
TEST_F(QMBINConnectionManagerTest, PassesMessagesOnWhileItsGameStandsStill) {
    const uint16_t port = CreateHost();
    Stranger talker = Join(port, 6);
    Stranger listener = Join(port, 7);
    const auto countHits = [this] {
        size_t count = 0, position = 0;
        while ((position = m_trace.find("onHit", position)) != std::string::npos) ++position, ++count;
        return count;
    };
    m_game->Pause(true);
    for (int i = 0; i < 3000; ++i) talker.Send(QMBINFrame::kUserMessage, 6, 0, MakeEvent("onHit", 0));
    talker.Send(QMBINFrame::kUserMessage, 6, 7, MakeEvent("onHit", 7));
    EXPECT_EQ(ExpectEvent(listener, 7), 6);
    EXPECT_EQ(countHits(), 0u);
    m_game->Pause(false);
    RunFrame();
    EXPECT_EQ(countHits(), 3000u);

    // Without a single frame.
    const auto read = [&]() -> std::optional<Stranger::Frame> {
        std::optional<Stranger::Frame> frame;
        for (int i = 0; i < 30000 && !(frame = listener.Read()); ++i) Thread::Sleep(1);
        return frame;
    };
    while (listener.Read())
        ;
    talker.Send(QMBINFrame::kSystem, 6, QMBINFrame::kPing);
    talker.Send(QMBINFrame::kSessionMessage, 6, 0, MakeEvent("onHit", 0));
    EXPECT_EQ(read().value_or(Stranger::Frame()).target, 7u);
    // What the game has to know comes first, also for those who hear of it.
    talker.Send(QMBINFrame::kSystem, 6, QMBINFrame::kScene, ToBytes(5u));
    talker.Send(QMBINFrame::kUserMessage, 6, 7, MakeEvent("onHit", 7));
    Thread::Sleep(200);
    EXPECT_FALSE(listener.Read());
    RunFrame();
    EXPECT_EQ(read().value_or(Stranger::Frame()).target, QMBINFrame::kScene);
    EXPECT_EQ(read().value_or(Stranger::Frame()).target, 7u);
    EXPECT_EQ(countHits(), 3001u);
}

TEST_F(QMBINConnectionManagerTest, AdmitsOnlyPlayersOfTheGame) {
    const uint16_t port = CreateHost();
    Stranger member = Join(port, 6);
    Stranger stranger(port);
    stranger.Send(QMBINFrame::kUserMessage, 0, 0, MakeEvent("onHit", 0));
    stranger.Send(QMBINFrame::kUserMessage, 6, 6, MakeEvent("onHit", 6));
    stranger.Send(QMBINFrame::kSystem, 6, QMBINFrame::kLeave);
    stranger.Send(QMBINFrame::kSystem, 0, QMBINFrame::kConnect, ToBytes(78u));
    stranger.Send(QMBINFrame::kSystem, 9, QMBINFrame::kJoin, ToBytes(78u));
    // A search asks like this.
    stranger.Send(QMBINFrame::kSystem, 0, QMBINFrame::kPing);
    Expect(stranger, QMBINFrame::kPong, 0);
    EXPECT_EQ(m_trace.find("onHit"), std::string::npos);
    EXPECT_FALSE(m_game->GetPlayer(9));
    EXPECT_TRUE(m_game->GetPlayer(6));
    member.Send(QMBINFrame::kSystem, 6, QMBINFrame::kPing);
    Expect(member, QMBINFrame::kPong, 6);
}

TEST_F(QMBINConnectionManagerTest, KnowsWhoComesBack) {
    const uint16_t port = CreateHost();
    auto first = std::make_unique<Stranger>(Join(port, 6));
    m_talker = first.get();
    // Another device, and one behind the same router while the user is there.
    Stranger other = Join(port, 7, 6, 2);
    Stranger neighbour = Join(port, 8, 6);
    // A server knows this one, who has nothing to say but is there.
    Stranger known = Join(port, 100, 100);
    Stranger claimant(port);
    claimant.Send(QMBINFrame::kSystem, 100, QMBINFrame::kConnect, ToBytes(77u));
    Expect(known, QMBINFrame::kPing, 100);
    known.Send(QMBINFrame::kSystem, 100, QMBINFrame::kPong);
    Expect(claimant, QMBINFrame::kConnect, 9);
    m_talker = nullptr;
    first.reset();
    RunUntil([&, end = std::chrono::steady_clock::now() + std::chrono::seconds(1)] {
        return std::chrono::steady_clock::now() > end;
    });
    EXPECT_TRUE(m_game->GetPlayer(6));
    // Nothing is lost meanwhile.
    known.Send(QMBINFrame::kUserMessage, 100, 6, MakeEvent("onHit", 6));
    known.Send(QMBINFrame::kSystem, 100, QMBINFrame::kPing);
    Expect(known, QMBINFrame::kPong, 100);
    Stranger again(port);
    again.Send(QMBINFrame::kSystem, 6, QMBINFrame::kConnect, ToBytes(77u));
    EXPECT_EQ(ExpectEvent(again, 6), 100);
    Expect(again, QMBINFrame::kConnect, 6);
    again.Send(QMBINFrame::kUserMessage, 6, 100, MakeEvent("onHit", 100));
    EXPECT_EQ(ExpectEvent(known, 100), 6);

    // From another address, only the user has the key. Nobody waits for a line that nobody uses any more.
    const Bytes key = Expect(again, QMBINFrame::kKey, 6)->content;
    for (const bool isUser : {false, true}) {
        Stranger mover(port, 3);
        mover.Send(QMBINFrame::kSystem, 6, QMBINFrame::kKey, isUser ? key : Bytes(key.size()));
        mover.Send(QMBINFrame::kSystem, 6, QMBINFrame::kConnect, ToBytes(77u));
        Expect(mover, QMBINFrame::kConnect, isUser ? 6 : 10);
        EXPECT_TRUE(RunUntil([&] { return again.IsClosed() == isUser; }));
    }
}

TEST_F(QMBINConnectionManagerTest, SurvivesLiars) {
    const uint16_t port = CreateHost();
    Stranger honest = Join(port, 6);
    Stranger liar = Join(port, 7);
    // A length that would never end, a record that would swallow the next, and a variable.
    Bytes record = MakeEvent("onHit", 0);
    record[0] += 100;
    liar.Send(QMBINFrame::kUserMessage, 7, 0, record);
    liar.Send(QMBINFrame::kUserMessage, 7, 0, MakeEvent("onHit", 0, MessageManager::kUserVariableSet));
    // Some bytes between two frames do no harm.
    honest.SendBytes({'S', 'M', '\n'});
    honest.Send(QMBINFrame::kUserMessage, 6, 0, MakeEvent("onSay", 0));
    EXPECT_TRUE(HearsEvent("onSay"));
    const Bytes endless = {'S', 'M', 'N', '3', 'M', 0xEF, 0xFF, 0xFF, 0xFF, 7, 0, 0, 0, 6, 0, 0, 0};
    liar.SendBytes(endless);
    EXPECT_TRUE(RunUntil([&] { return liar.IsClosed(); }));

    std::mt19937 random(1);
    for (int i = 0; i < 100; ++i) {
        Stranger peer(port);
        if (i % 2) peer.Send(QMBINFrame::kSystem, 0, QMBINFrame::kConnect, ToBytes(77u));
        for (int j = 0; j < 50; ++j) {
            const char kinds[] = "MBCNSSSS";
            Bytes payload = random() % 2 ? MakeEvent("onHit", random() % 12) : Bytes(random() % 30);
            if (random() % 4 == 0 && !payload.empty()) payload[random() % payload.size()] = uint8_t(random());
            peer.Send(QMBINFrame::Kind(kinds[random() % 8]), random() % 12,
                      random() % 2 ? random() % 12 : 1u << random() % 11, payload);
        }
        RunFrame();
    }
    honest.Send(QMBINFrame::kUserMessage, 6, 0, MakeEvent("onSay", 0));
    EXPECT_TRUE(HearsEvent("onSay"));
}

/// Scripts choose, join, host and leave in any order, with others there or not.
TEST_F(QMBINConnectionManagerTest, TakesRequestsInAnyOrder) {
    std::mt19937 random(1);
    NetworkInfos& infos = GetInfos();
    const uint16_t port = CreateHost();
    const String names[] = {"", String().Format("127.0.0.1:%d", port), "127.0.0.1:1", ":", "localhost:1"};
    std::vector<Stranger> others;
    for (int i = 0; i < 400; ++i) {
        const auto choose = [&](uint32_t& current, uint32_t& status, const String& name) {
            current = Crc32::Compute(name.GetText());
            status = 1;
        };
        switch (random() % 7) {
            case 0:
                Kernel::GetInstance()->NetworkCreateHost(random() % 2 ? port : 0);
                break;
            case 1: {
                const String& name = names[random() % std::size(names)];
                if (!name.IsEmpty()) infos.servers.Add(Crc32::Compute(name.GetText()), {name, {}, 0, {}});
                choose(infos.currentServer, infos.currentServerStatus, name);
                break;
            }
            case 2:
                choose(infos.currentSession, infos.currentSessionStatus, random() % 2 ? "Default" : "");
                break;
            case 3:
                if (random() % 4 == 0) Kernel::GetInstance()->NetworkDisconnect();
                break;
            case 4:
                m_manager.SetLocalUserID(random() % 8);
                break;
            case 5:
                if (infos.currentServerStatus == 2 && others.size() < 20) {
                    others.emplace_back(port);
                    others.back().Send(QMBINFrame::kSystem, random() % 8, QMBINFrame::kConnect, ToBytes(77u));
                    others.back().Send(QMBINFrame::kSystem, 0, QMBINFrame::kJoin);
                }
                break;
            case 6:
                others.clear();
                break;
        }
        m_game->GetMessageManager()->PushMessageArgument("onHit");
        m_game->GetMessageManager()->SendAIMessage(random() % 8, "Main");
        RunFrame();
    }
    others.clear();
    Kernel::GetInstance()->NetworkDisconnect();
    RunFrame();
    EXPECT_EQ(infos.currentServerStatus, 0u);
    EXPECT_EQ(m_game->GetPlayers().GetCount(), 1u);
}

TEST_F(QMBINConnectionManagerTest, DropsWhoTakesNothing) {
    const uint16_t port = CreateHost();
    Stranger sleeper = Join(port, 6);
    const std::string text(60'000, 'x');
    MessageManager& messages = *m_game->GetMessageManager();
    Testing::LogCapture log;
    EXPECT_TRUE(RunUntil([&] {
        for (int i = 0; i < 100; ++i) {
            messages.PushMessageArgument("onHit");
            messages.PushMessageArgument(text.c_str());
            messages.SendAIMessage(m_game->GetPlayer(6), "Main", MessageManager::kUserEvent);
        }
        const auto lines = log.Take();
        return std::ranges::any_of(lines, [](const Testing::LogCapture::Line& line) {
            return line.second == "A player takes no messages any more";
        });
    }));
    // Who wakes up sees that the link is gone, and may come back.
    EXPECT_TRUE(RunUntil([&] { return sleeper.IsClosed(); }));
    Join(port, 6, 6);
}

TEST_F(QMBINConnectionManagerTest, LeavesRoomForOtherDevices) {
    const uint16_t port = CreateHost();
    std::vector<Stranger> crowd;
    for (int i = 0; i < QMBINSockets::kMostLinksOfOneAddress; ++i) crowd.emplace_back(port);
    Stranger tooMany(port);
    EXPECT_TRUE(RunUntil([&] { return tooMany.IsClosed(); }));
    EXPECT_FALSE(crowd.back().IsClosed());
    Join(port, 6, 0, 2);
}

/// Of those who take nothing, many fill the memory together.
TEST(QMBINLinkTest, SharesTheMemory) {
    NetworkWorker worker;
    QMBINLink::Shared shared{worker};
    const Bytes payload(5'000'000);
    std::vector<std::unique_ptr<QMBINLink>> links;
    const auto add = [&](uint32_t size) {
        links.push_back(std::make_unique<QMBINLink>(shared, "nobody", 1));
        links.back()->Send({QMBINFrame::kSystem, 0, 0, std::span(payload).first(size)});
        links.back()->Flush();
        pollfd socket;
        links.back()->Prepare(socket);
        return links.back()->GetState() != QMBINLink::kClosed;
    };
    int count = 0;
    while (count < 100 && add(1'000'000)) ++count;
    EXPECT_EQ(count, int(QMBINLink::kMostOutputOfAll / 1'000'000));
    EXPECT_LE(shared.unsentSize, QMBINLink::kMostOutputOfAll);
    EXPECT_TRUE(add(100'000));
    links.clear();
    // However much a frame has to say, it takes a while to see that a peer doesn't want it.
    EXPECT_TRUE(add(5'000'000));
    links.clear();
    EXPECT_EQ(shared.unsentSize, 0u);
}

TEST(QMBINLinkTest, GoesOnWhereALostOneEnded) {
    int former[2], next[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, former) + socketpair(AF_UNIX, SOCK_STREAM, 0, next), 0);
    NetworkWorker worker;
    QMBINLink::Shared shared{worker};
    std::vector<uint32_t> heard, expected;
    const auto listen = [&](QMBINLink& link, Stranger& peer) {
        pollfd socket;
        if (link.Prepare(socket)) link.Process({socket.fd, socket.events, POLLOUT});
        while (const std::optional<Stranger::Frame> frame = peer.Read()) heard.push_back(frame->sender);
    };

    QMBINLink lost(shared, former[0], 0);
    // Not all of it fits into the socket.
    const Bytes payload(50'000);
    for (uint32_t i = 0; i < 50; ++i) {
        lost.Send({QMBINFrame::kUserMessage, i, 0, payload});
        lost.Flush();
        expected.push_back(i);
    }
    {
        Stranger peer(former[1]);
        listen(lost, peer);
        EXPECT_GT(heard.size(), 0u);
        EXPECT_LT(heard.size(), 50u);
    }
    lost.Process({former[0], POLLIN, POLLIN});
    ASSERT_EQ(lost.GetState(), QMBINLink::kClosed);
    lost.Send({QMBINFrame::kVoice, 1000, 0, payload});
    lost.Send({QMBINFrame::kUserMessage, 50, 0, payload});
    expected.push_back(50);

    QMBINLink link(shared, next[0], 0);
    link.TakeOver(lost);
    link.Flush();
    Stranger peer(next[1]);
    for (int i = 0; i < 100; ++i) listen(link, peer);
    EXPECT_EQ(heard, expected);
    EXPECT_EQ(shared.unsentSize, 0u);
}

TEST_F(QMBINVoiceTest, CarriesVoices) {
    const uint16_t port = CreateHost();
    Stranger listener = Join(port, 6);
    Stranger speaker = Join(port, 7);
    CommandBuffer targets;
    for (const uint32_t number : {0u, 2u, 0u, 6u}) targets.Write_uint32(number);
    speaker.Send(QMBINFrame::kSystem, 7, QMBINFrame::kVoiceTargets, ToBytes(targets));
    speaker.Send(QMBINFrame::kSystem, 7, QMBINFrame::kPing);
    Expect(speaker, QMBINFrame::kPong, 7);

    // Voices have a connection of their own. It needs the user's address.
    const Bytes voice = MakeVoice(441);
    Stranger thief(port, 2);
    thief.Send(QMBINFrame::kVoice, 7, 0, MakeVoice(1000));
    Stranger voiceLink(port);
    voiceLink.Send(QMBINFrame::kVoice, 7, 0, voice);
    std::optional<Stranger::Frame> frame;
    EXPECT_TRUE(RunUntil([&] {
        do frame = listener.Read();
        while (frame && frame->kind != QMBINFrame::kVoice);
        return frame.has_value();
    }));
    EXPECT_EQ(frame->content, voice);
    EXPECT_EQ(frame->sender, 7u);
    Testing::Samples heard = Listen(0.6);
    EXPECT_GT(Testing::GetLoudness(heard, 441), 0.1);
    EXPECT_LT(Testing::GetLoudness(heard, 1000), 0.01);

    // It comes from where the game has put it.
    Object* far = m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID);
    far->GetTransform().SetTranslation({10, 0, 0}, Space::kGlobal);
    m_game->GetPlayer(7)->SetSoundSourceObject(far);
    m_manager.RunOneFrame();
    voiceLink.Send(QMBINFrame::kVoice, 7, 0, voice);
    EXPECT_TRUE(RunUntil([&] { return listener.Read().has_value(); }));
    heard = Listen(0.6);
    EXPECT_LT(Testing::GetLoudness(heard, 441), 0.05);
    EXPECT_GT(Testing::GetLoudness(heard, 441), 0.01);

    // What the microphone hears goes where the listener's voices come from.
    m_game->GetCurrentPlayer()->AddUserToSoundDiffusionList(7);
    m_device.voiceRecorder = std::make_unique<SNDVoiceRecorder>(8000);
    m_device.voiceRecorder->Add(std::vector<int16_t>(1000, 500).data(), 1000);
    m_manager.RunOneFrame();
    EXPECT_TRUE(RunUntil([&] { return (frame = voiceLink.Read()).has_value(); }));
    EXPECT_EQ(frame->kind, QMBINFrame::kVoice);
    EXPECT_EQ(frame->sender, 0u);
    EXPECT_THAT(std::span(frame->content).first(9), ElementsAre(4, 1, 0, 0, 0x40, 0x1F, 1, 0, 0x55));
}

/// The other side: this player is the client of a server.
TEST_F(QMBINConnectionManagerTest, JoinsAServersSession) {
    const int listener = socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK, 0);
    sockaddr_in address = {AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
    socklen_t size = sizeof(address);
    ASSERT_EQ(bind(listener, reinterpret_cast<sockaddr*>(&address), size), 0);
    ASSERT_EQ(listen(listener, 1), 0);
    getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
    const auto accept = [&] {
        int peer = -1;
        EXPECT_TRUE(RunUntil([&] { return (peer = ::accept(listener, nullptr, nullptr)) >= 0; }));
        return Stranger(peer);
    };
    const auto listSessions = [](std::initializer_list<std::pair<const char*, uint32_t>> sessions) {
        CommandBuffer payload;
        payload.Write_uint32(uint32_t(sessions.size()));
        for (const auto& [name, userCount] : sessions) {
            payload.Write_string(name);
            payload.Write_uint32(userCount);
        }
        payload.Write_uint8('U');
        payload.Write_uint32(20);
        return ToBytes(payload);
    };

    NetworkInfos& infos = GetInfos();
    const String name = String().Format("127.0.0.1:%d", ntohs(address.sin_port));
    infos.currentServer = Crc32::Compute(name.GetText());
    infos.servers.Add(infos.currentServer, {name, {}, 0, {}});
    infos.currentServerStatus = 1;
    Stranger server = accept();
    EXPECT_EQ(Expect(server, QMBINFrame::kConnect, 0)->content, ToBytes(77u));
    // Whatever a list claims to hold, it ends where it ends.
    server.Send(QMBINFrame::kSystem, 20, QMBINFrame::kConnect, {255, 255, 255, 255, 255, 255, 255, 255});
    server.Send(QMBINFrame::kSystem, 20, QMBINFrame::kConnect,
                listSessions({{"Day", 3}, {"Night", 4}, {"Day", 5}}));
    EXPECT_TRUE(RunUntil([&] { return infos.GetCurrentServer()->sessions.GetCount() == 2; }));
    const uint32_t day = Crc32::Compute("Day");
    EXPECT_EQ(infos.GetCurrentServer()->sessions.Get(day)->userCount, 3u);
    EXPECT_EQ(m_game->GetCurrentPlayerID(), 20u);
    Expect(server, QMBINFrame::kPing, 20);
    server.Send(QMBINFrame::kSystem, 20, QMBINFrame::kPong);
    EXPECT_TRUE(RunUntil([&] { return infos.lastPingDelay > 0; }));
    EXPECT_EQ(infos.averagePingDelay, infos.lastPingDelay / 2);

    EXPECT_EQ(infos.currentServerStatus, 2u);
    infos.currentSession = day;
    infos.currentSessionStatus = 1;
    CommandBuffer join;
    join.Write_uint32(77);
    join.Write_string("Day");
    EXPECT_EQ(Expect(server, QMBINFrame::kJoin, 20)->content, ToBytes(join));
    // Whoever greets the others needn't wait for the answer.
    const auto tellServer = [&] {
        m_game->GetMessageManager()->PushMessageArgument("onHit");
        m_game->GetMessageManager()->SendAIMessage(infos.currentServer, "Main");
    };
    tellServer();
    EXPECT_EQ(ExpectEvent(server, 0), 20);
    server.Send(QMBINFrame::kSystem, 20, QMBINFrame::kJoin);
    server.Send(QMBINFrame::kSystem, 0, QMBINFrame::kScene, ToBytes(5u));
    server.Send(QMBINFrame::kSystem, 3, QMBINFrame::kScene, ToBytes(5u));
    EXPECT_TRUE(RunUntil([&] { return infos.currentSessionStatus == 2 && m_game->GetPlayer(3); }));
    m_game->GetCurrentPlayer()->AddUserToSoundDiffusionList(3);
    m_manager.SendVoice({});
    Expect(server, QMBINFrame::kVoiceTargets, 20);

    // A lost link comes back, and with it the user and the session. Others have left meanwhile.
    Testing::LogCapture log;
    const auto hasLostLink = [&] {
        return std::ranges::any_of(log.Take(), [](const Testing::LogCapture::Line& line) {
            return line.second.find("No connection") != std::string::npos;
        });
    };
    { const Stranger lost = std::move(server); }
    EXPECT_TRUE(RunUntil(hasLostLink));
    EXPECT_EQ(infos.currentServerStatus, 1u);
    tellServer();
    Stranger again = accept();
    Expect(again, QMBINFrame::kConnect, 20);
    std::optional<Stranger::Frame> event;
    ASSERT_TRUE(RunUntil([&] { return (event = again.Read()) && event->IsMessage(); }));
    EXPECT_EQ(event->target, 0u);
    EXPECT_EQ(event->content, MakeEvent("onHit", 0));
    Expect(again, QMBINFrame::kJoin, 20);
    EXPECT_TRUE(m_game->GetPlayer(0) && m_game->GetPlayer(3));
    again.Send(QMBINFrame::kSystem, 20, QMBINFrame::kConnect, listSessions({{"Day", 3}}));
    again.Send(QMBINFrame::kSystem, 20, QMBINFrame::kJoin);
    again.Send(QMBINFrame::kSystem, 0, QMBINFrame::kScene, ToBytes(5u));
    again.Send(QMBINFrame::kSystem, 20, QMBINFrame::kConnect, listSessions({{"Day", 2}}));
    EXPECT_TRUE(RunUntil([&] { return !m_game->GetPlayer(3); }));
    EXPECT_TRUE(m_game->GetPlayer(0));
    EXPECT_EQ(infos.currentServerStatus, 2u);
    m_manager.SendVoice({});
    Expect(again, QMBINFrame::kVoiceTargets, 20);
    m_trace.clear();
    again.Send(QMBINFrame::kUserMessage, 0, 3, MakeEvent("onSay", 3));
    again.Send(QMBINFrame::kUserMessage, 0, 20, MakeEvent("onHit", 7));
    EXPECT_TRUE(RunUntil([&] { return m_trace.find("onHit") != std::string::npos; }));
    EXPECT_EQ(m_trace.find("onSay"), std::string::npos);

    // A quiet player misses an answer before the link is lost, and has as many chances as others.
    const Testing::TimeLeap calm(QMBINSession::kIdleSeconds);
    Expect(again, QMBINFrame::kPing, 20);
    const Testing::TimeLeap silence(QMBINSession::kIdleSeconds);
    EXPECT_TRUE(RunUntil([&] { return infos.currentServerStatus == 1; }));
    { const Stranger lost = std::move(again); }
    EXPECT_TRUE(RunUntil(hasLostLink));
    const Testing::TimeLeap pause(QMBINSession::kRetrySeconds);
    accept();
    EXPECT_TRUE(RunUntil(hasLostLink));
    ASSERT_EQ(infos.currentServerStatus, 1u);
    const Testing::TimeLeap secondPause(QMBINSession::kRetrySeconds);
    Stranger last = accept();
    last.Send(QMBINFrame::kSystem, 20, QMBINFrame::kConnect, listSessions({{"Day", 2}}));
    EXPECT_TRUE(RunUntil([&] { return infos.currentServerStatus == 2; }));

    // Nobody looks for a server that has said goodbye.
    {
        const Stranger quitting = std::move(last);
        quitting.Send(QMBINFrame::kSystem, 20, QMBINFrame::kDisconnect);
    }
    EXPECT_TRUE(RunUntil([&] { return infos.currentServerStatus == 0; }));
    EXPECT_LT(::accept(listener, nullptr, nullptr), 0);
    EXPECT_FALSE(m_game->GetPlayer(0));
    close(listener);

    // Nobody is there any more.
    infos.currentServer = Crc32::Compute(name.GetText());
    infos.currentServerStatus = 1;
    RunFrame();
    EXPECT_TRUE(RunUntil([&] { return infos.currentServerStatus == 0; }));
}

TEST_F(QMBINConnectionManagerTest, DoesNotWaitForAnAddressWithoutAHost) {
    NetworkInfos& infos = GetInfos();
    for (const char* name : {":5", "", ":", "127.0.0.1:0", "127.0.0.1:65535"}) {
        infos.currentServer = Crc32::Compute(name);
        infos.servers.Add(infos.currentServer, {name, {}, 0, {}});
        infos.currentServerStatus = 1;
        RunFrame();
        EXPECT_EQ(infos.currentServerStatus, 0u) << name;
        EXPECT_EQ(infos.currentServer, 0u) << name;
    }
}

TEST_F(QMBINConnectionManagerTest, EndsASearchThatCanFindNobody) {
    Kernel::GetInstance()->NetworkSearchLANServer(0);
    RunFrame();
    EXPECT_EQ(GetInfos().status, NetworkInfos::kSearchFinished);
}

TEST(LANSearchTest, AsksTheNeighbours) {
    const std::vector<LANSearch::Address> neighbours = LANSearch::GetNeighbours(0xC0A80114);
    ASSERT_EQ(neighbours.size(), 245u);
    EXPECT_EQ(neighbours[0], 0xC0A80101);
    EXPECT_EQ(neighbours[125], 0xC0A8017E);
    EXPECT_EQ(neighbours[126], 0xC0A80180);
    EXPECT_EQ(neighbours.back(), 0xC0A801F6);
    for (const LANSearch::Address address : {0x08080808u, 0xAC0F0001u, 0xAC200001u, 0xC0A90001u})
        EXPECT_FALSE(NetworkManager::IsPrivate(address));
    for (const LANSearch::Address address : {0xC0A80114u, 0xAC1F0001u, 0x0A000001u})
        EXPECT_TRUE(NetworkManager::IsPrivate(address));
}

TEST_F(QMBINConnectionManagerTest, IsFoundInTheNetwork) {
    const uint16_t port = CreateHost();
    std::set<LANSearch::Address> hosts;
    // On a busy machine the answers may take longer than a search.
    for (int i = 0; i < 30 && hosts.size() < 3; ++i) {
        LANSearch search(m_network->GetWorker(), port, {0x7F000001, 0x7F000002, 0x7F000003});
        EXPECT_TRUE(RunUntil([&] {
            const bool isFinished = search.IsFinished();
            for (const LANSearch::Address host : search.TakeHosts()) hosts.insert(host);
            return isFinished;
        }));
    }
    EXPECT_EQ(hosts.size(), 3u);
    // Some hosts have more to say than that they are there.
    const int talker = socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK, 0);
    sockaddr_in address = {AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
    socklen_t size = sizeof(address);
    bind(talker, reinterpret_cast<const sockaddr*>(&address), size);
    listen(talker, 1);
    getsockname(talker, reinterpret_cast<sockaddr*>(&address), &size);
    LANSearch search(m_network->GetWorker(), ntohs(address.sin_port), {INADDR_LOOPBACK});
    std::optional<Stranger> visitor;
    EXPECT_TRUE(RunUntil([&] {
        const int accepted = visitor ? -1 : accept(talker, nullptr, nullptr);
        if (accepted >= 0)
            visitor.emplace(accepted).Send(QMBINFrame::kSystem, 0, QMBINFrame::kConnect, Bytes(40));
        return !search.TakeHosts().empty();
    }));
    close(talker);

    LANSearch nobody(m_network->GetWorker(), 1, {0x7F000001});
    EXPECT_TRUE(RunUntil([&] { return nobody.IsFinished(); }));
    EXPECT_TRUE(nobody.TakeHosts().empty());
}

}  // namespace Corvane::ClientCore
