#pragma once

#include <chrono>

#include "ClientCore/Network/NetworkWorker.h"

namespace Corvane::ClientCore {

/// Asks many addresses at once whether there is a host, and takes a second for it.
class LANSearch : private NetworkWorker::Client {
public:
    /// IPv4, as a number: the first part of the text is the highest byte.
    using Address = uint32_t;

    LANSearch(NetworkWorker& worker, uint16_t port, const std::vector<Address>& addresses);
    LANSearch(const LANSearch&) = delete;
    LANSearch& operator=(const LANSearch&) = delete;
    ~LANSearch() override;

    /// What has been found since the last call.
    std::vector<Address> TakeHosts();
    bool IsFinished() const { return m_isFinished; }

    /// Where players in the device's own networks may be.
    static std::vector<Address> GetLocalAddresses();
    /// Of the network in which a device has this address.
    static std::vector<Address> GetNeighbours(Address address);

private:
    struct Probe {
        Address address;
        int socket;
        bool isAsked = false;
    };
    using Clock = std::chrono::steady_clock;
    static constexpr std::chrono::milliseconds kDuration{1000};

    int Prepare(std::vector<pollfd>& sockets) override;
    void Process(std::span<const pollfd> sockets) override;
    /// False when the probe is over.
    bool Process(Probe& probe);

    NetworkWorker& m_worker;
    const Clock::time_point m_end = Clock::now() + kDuration;
    std::vector<uint8_t> m_question;
    std::vector<Probe> m_probes;
    std::atomic<bool> m_isFinished = false;
    EngineCore::Thread::Mutex m_mutex;
    std::vector<Address> m_hosts;
};

}  // namespace Corvane::ClientCore
