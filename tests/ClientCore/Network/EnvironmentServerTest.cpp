#include "ClientCore/Network/EnvironmentServer.h"

#include <chrono>
#include <map>
#include <mutex>
#include <optional>
#include <random>
#include <thread>

#include "ClientCore/Game/GameManager.h"
#include "ClientCore/Network/NetworkManager.h"
#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "tests/Support/AITest.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/WebServer.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

namespace {

using Testing::WebServer;

/// Whether something happens that does so once in `count` times.
bool Happens(std::mt19937& random, uint32_t count) {
    return random() % count == 0;
}

/// Keeps one environment: what came last, or everything that has ever come. Anything can go wrong with it.
class MoodyServer {
public:
    explicit MoodyServer(bool merges) : m_merges(merges) {}

    std::string GetURL(const char* path) const { return m_server.GetURL(path); }
    void SetMoody(bool isMoody) {
        const std::lock_guard lock(m_mutex);
        m_isMoody = isMoody;
    }

private:
    std::string Answer(const WebServer::Request& request) {
        const std::lock_guard lock(m_mutex);
        if (m_isMoody && Happens(m_random, 3))
            std::this_thread::sleep_for(std::chrono::milliseconds(m_random() % 30));
        const bool isAngry = m_isMoody && Happens(m_random, 3);
        const bool isSave = request.Begins("POST /e");
        // It may have got a save all the same.
        if (isSave && !(isAngry && Happens(m_random, 2)))
            Keep(String(request.body.c_str()).URLDecode().GetText());
        constexpr const char* kPages[] = {"Sorry, the database is busy.", "{\"error\":\"busy\"}",
                                          "<html><body>Please pay</body></html>", ""};
        const char* page = kPages[m_random() % 4];
        if (isAngry) return WebServer::Answer(*page ? "200 OK" : "500 No", page);
        if (request.Begins("POST /login")) {
            return WebServer::Answer(
                "200 OK", "<a><N><ES u=\"" + GetURL("/e") + "\" m=\"POST\"/></N><U><L idu=\"12\"/></U></a>");
        }
        if (isSave) return WebServer::Answer("200 OK", Happens(m_random, 2) ? "OK" : "");
        if (m_variables.empty()) return WebServer::Answer("404 No", "");
        std::string text;
        for (const auto& [name, variable] : m_variables) text += variable;
        return WebServer::Answer("200 OK", "<VE i=\"12\" n=\"One\">" + text + "</VE>");
    }
    void Keep(const std::string& text) {
        if (!m_merges) m_variables.clear();
        for (size_t start = 0, end; (start = text.find("<V ", start)) != text.npos; start = end) {
            end = text.find("</V>", start) + 4;
            const size_t name = text.find("n=\"", start) + 3;
            m_variables[text.substr(name, text.find('"', name) - name)] = text.substr(start, end - start);
        }
    }

    const bool m_merges;
    std::mutex m_mutex;
    std::mt19937 m_random;
    bool m_isMoody = false;
    /// By name, as they came.
    std::map<std::string, std::string> m_variables;
    const WebServer m_server{[this](const WebServer::Request& request) { return Answer(request); }};
};

/// One player at several devices. Each value is a number of its own, which knows what it was before.
class EnvironmentServerTest : public Testing::AITest, public testing::WithParamInterface<bool> {
protected:
    static constexpr const char* kNames[] = {"gold", "wood", "level"};

    ~EnvironmentServerTest() override { Quit(); }

    void Start(int device) {
        m_gameManager.emplace();
        m_gameManager->GetEnvironments().SetRoot((m_folder / std::to_string(device) + "/").c_str());
        m_gameManager->SetGame(m_game);
        m_network.emplace(*m_gameManager);
        if (!m_game->IsRunning()) m_game->Run();
        GetUser().RemoveAllEnvironmentVariables();
    }
    void Quit() {
        if (!m_network) return;
        m_gameManager->SetGame(nullptr);
        m_network.reset();
        m_gameManager.reset();
        *Kernel::GetInstance()->GetNetworkInfos() = NetworkInfos();
    }

    GamePlayer& GetUser() { return *m_game->GetCurrentPlayer(); }
    void RunFrame() {
        m_network->RunOneFrame();
        m_gameManager->RunOneFrame();
        m_gameManager->GetEnvironments().WriteAll();
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    void RunUntil(const std::function<bool()>& isDone) {
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(30);
        while (!isDone() && std::chrono::steady_clock::now() < end) RunFrame();
        EXPECT_TRUE(isDone());
    }
    bool IsBusy() {
        for (const AIVariable& variable : GetUser().GetEnvironment().GetValues())
            if (variable.GetStatus() == kLoading || variable.GetStatus() == kSaving) return true;
        return false;
    }
    void Login() {
        Kernel::GetInstance()->NetworkAuthenticate(m_server.GetURL("/login").c_str(), "me", "");
        RunUntil([] { return Kernel::GetInstance()->GetNetworkInfos()->status != NetworkInfos::kPending; });
    }
    void Load(bool waits) {
        m_game->LoadCurrentPlayerEnvironment("One");
        if (!waits) return;
        // Of one that isn't there yet, too, the status tells when it is.
        for (const char* name : kNames) m_game->LoadCurrentPlayerEnvironmentVariable(name);
        RunUntil([&] { return !IsBusy(); });
    }
    int GetValue(const char* name) {
        const AIVariable* variable = GetUser().GetEnvironment().Get(name);
        return variable ? int(variable->GetNumberValue()) : 0;
    }
    int Play(const char* name) {
        const auto value = int(m_former.size());
        m_former.push_back(GetValue(name));
        m_first.try_emplace(name, value);
        GetUser().AddEnvironmentVariable(name)->SetNumberValue(float(value));
        return value;
    }
    /// Whether the player has got from one value to another.
    bool HasLedTo(int value, int later) const {
        while (later > value) later = m_former[size_t(later)];
        return later == value;
    }

    MoodyServer m_server{GetParam()};
    std::optional<GameManager> m_gameManager;
    std::optional<NetworkManager> m_network;
    /// Of each value, what it was before.
    std::vector<int> m_former = {0};
    std::map<std::string, int> m_first;
};

}  // namespace

INSTANTIATE_TEST_SUITE_P(Servers, EnvironmentServerTest, testing::Bool());

TEST_P(EnvironmentServerTest, NothingIsLostInHardTimes) {
    const Testing::LogCapture log;
    std::mt19937 random;
    // What each device has saved last. Whatever it has later must not be from before that.
    std::map<std::pair<int, std::string>, int> saved;
    const auto check = [&](int device, const char* name, int value) {
        const int last = std::exchange(saved[{device, name}], value);
        EXPECT_TRUE(value == last || !HasLedTo(value, last))
            << "device " << device << " " << name << " " << value << " " << last;
    };

    Start(0);
    Login();
    Load(true);
    for (const char* name : kNames) Play(name);
    m_game->SaveCurrentPlayerEnvironment();
    RunUntil([&] { return !IsBusy(); });
    Quit();

    m_server.SetMoody(true);
    for (int round = 0; round < 30 && !HasFailure(); ++round) {
        const int device = int(random() % 2);
        Start(device);
        if (!Happens(random, 3)) Login();
        Load(false);
        for (const char* name : kNames) check(device, name, GetValue(name));
        if (Happens(random, 2)) Load(true);
        // A game begins with something.
        for (const char* name : kNames)
            GetUser().AddEnvironmentVariable(name)->SetNumberValue(float(GetValue(name)));
        for (uint32_t step = random() % 4; step-- > 0;) {
            const char* name = kNames[random() % std::size(kNames)];
            saved[{device, name}] = Play(name);
            if (Happens(random, 2))
                m_game->SaveCurrentPlayerEnvironment();
            else
                m_game->SaveCurrentPlayerEnvironmentVariable(name);
            for (uint32_t frame = random() % 20; frame-- > 0;) RunFrame();
            if (Happens(random, 9)) Kernel::GetInstance()->NetworkDisconnect();
            if (Happens(random, 9)) Login();
        }
        m_gameManager->GetEnvironments().WriteAll();
        const auto [own, former] = m_gameManager->GetEnvironments().GetPath("One");
        const String path = FileUtils::FileExists(own) ? own : former;
        Quit();
        SavedEnvironment file;
        if (file.Load(path) != SavedEnvironment::kThere) continue;
        for (const char* name : kNames) {
            const AIVariable* variable = file.variables.Get(name);
            check(device, name, variable ? int(variable->GetNumberValue()) : 0);
        }
        if (!file.unsent.IsEmpty() || !Happens(random, 9)) continue;
        // Only the server has them now.
        std::filesystem::resize_file(path.GetText(), 30);
        for (const char* name : kNames) saved[{device, name}] = 0;
    }

    m_server.SetMoody(false);
    // The last one is new.
    for (const int device : {0, 1, 2}) {
        Start(device);
        Login();
        Load(true);
        m_game->SaveCurrentPlayerEnvironment();
        RunUntil([&] { return !IsBusy(); });
        for (const char* name : kNames) {
            EXPECT_TRUE(HasLedTo(m_first[name], GetValue(name))) << name << " " << GetValue(name);
            for (int earlier = 0; earlier <= device; ++earlier) check(earlier, name, GetValue(name));
        }
        Quit();
    }
}

}  // namespace Corvane::ClientCore
