#pragma once

#include <atomic>
#include <chrono>
#include <mutex>

#include "ClientCore/Game/GameManager.h"
#include "ClientCore/Network/NetworkManager.h"
#include "ClientCore/Network/QMBIN/QMBINSockets.h"
#include "EngineCore/LowLevel/Core/Timer.h"

namespace Corvane::ClientCore {

/// The local user's part in a session with others: as its host, or as a client of one. Runs on the main
/// thread, which begins a turn before it calls anything.
class QMBINSession {
public:
    using Voice = GameManager::Voice;
    using Record = std::span<const uint8_t>;

    /// Of silence, until a link has to show that it is alive.
    static constexpr float kIdleSeconds = 20;
    /// A lost link has so many chances to come back, each after so many seconds.
    static constexpr float kRetrySeconds = 5;
    static constexpr uint32_t kMostRetries = 3;

    virtual ~QMBINSession() = default;

    /// The network's thread leaves the session alone while the result lives.
    [[nodiscard]] std::unique_lock<std::mutex> BeginTurn();

    void RunOneFrame();
    /// Lets go what was sent since then.
    void Flush();
    /// There is nobody to talk to any more.
    bool IsOver() const { return m_isOver; }
    bool IsConnected() const;
    /// Messages go from the request to join on: they travel behind it.
    bool IsInSession() const { return m_isInSession; }

    virtual void Join() = 0;
    virtual void Leave() = 0;
    /// An event of the local game for one user, for the server when the user is 0, or for those in a scene.
    virtual void SendToUser(Record record, uint32_t userID) = 0;
    virtual void SendToScene(Record record, uint32_t sceneID) = 0;
    /// To those in the current player's sound diffusion list.
    virtual void SendVoice(const Voice& voice) = 0;
    /// The local user has another identifier now.
    virtual void RenameLocalUser() = 0;

protected:
    /// Somebody at the other end of a link.
    struct Peer {
        QMBINSockets::LinkPointer link;
        /// Known only of those that the host has admitted; 0 may be a user, too.
        uint32_t userID = 0;
        uint32_t sceneID = 0;
        /// By which the host knows the user again.
        uint64_t key = 0;
        bool isAdmitted = false;
        /// A second link, so that events needn't wait behind voices.
        bool isForVoice = false;
        Peer* voicePeer = nullptr;
        bool isPinged = false;
        bool isLost = false;
        float lastHeard = 0;
    };

    QMBINSession(NetworkManager& network, uint32_t userID, int listeningSocket = -1);

    /// False for a frame that has to wait, and with it all that the peer sends behind it.
    virtual bool Process(Peer& peer, QMBINFrame& frame) = 0;
    /// Tells the others of a user: by the host, or as the host.
    virtual void Tell(QMBINFrame::Command command, uint32_t userID,
                      const EngineCore::CommandBuffer& payload = {}) const = 0;
    /// Looks after the links.
    virtual void Update() = 0;

    using Clock = std::chrono::steady_clock;
    /// When the main thread has had no turn for so long, its game is busy with something else.
    static constexpr std::chrono::milliseconds kPatience{50};
    bool IsGameBusy() const { return Clock::now() >= m_lastTurn.load() + kPatience; }
    void ReadFrames();

    Peer& AddPeer(QMBINSockets::LinkPointer link);
    /// Leaves a message to the game, for the local user.
    void Deliver(Record record);
    void PlayVoice(const QMBINFrame& frame) const;
    /// A voice as the payload of a frame.
    static EngineCore::CommandBuffer WriteVoice(const Voice& voice);
    static void Send(const Peer& peer, QMBINFrame::Command command, uint32_t userID,
                     const EngineCore::CommandBuffer& payload = {});
    static void SendKey(const Peer& peer, uint32_t userID);
    /// Where a user is, by `kScene` or `kNoScene`; to all others, or to one.
    void TellScene(uint32_t userID, const Peer* listener = nullptr) const;
    uint32_t GetSceneID(uint32_t userID) const;
    EngineCore::GamePlayer* GetLocalPlayer() const;

    std::atomic<Clock::time_point> m_lastTurn = Clock::now();
    /// Guards all that follows.
    std::mutex m_mutex;
    /// The network's thread reads the frames, and may not touch the game.
    bool m_isWithoutGame = false;

    NetworkManager& m_network;
    GameManager& m_game;
    QMBINSockets m_sockets;
    /// The local user, as the others know it.
    uint32_t m_userID;
    /// Where the local user was in the last frame.
    uint32_t m_sceneID = 0;
    std::vector<std::unique_ptr<Peer>> m_peers;
    float m_now = 0;
    bool m_isInSession = false;
    bool m_isOver = false;

private:
    // What a frame of the game takes from the others, however much they send. The rest makes them wait.
    static constexpr std::chrono::milliseconds kMostTime{2};
    static constexpr uint32_t kMostRecords = 1000;
    static constexpr size_t kMostRecordBytes = 1 << 20;
    /// For a game that is paused. It misses the rest, so that the others can go on.
    static constexpr size_t kMostWaitingBytes = 4 << 20;

    void PassRecordsOn();

    EngineCore::Timer m_clock;
    size_t m_nextPeer = 0;
    /// For the game's message bus.
    std::vector<uint8_t> m_records;
    /// Of this frame.
    uint32_t m_recordCount = 0;
    bool m_hasMissedRecords = false;
};

}  // namespace Corvane::ClientCore
