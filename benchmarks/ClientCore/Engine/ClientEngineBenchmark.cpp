#include "ClientCore/Engine/ClientEngine.h"

#include <SDL.h>
#include <benchmark/benchmark.h>

#include <chrono>
#include <filesystem>

#include "EngineCore/HighLevel/Game/GameFactory.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"
#include "Platform/Host/Window.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

namespace {

/// Adds the milliseconds of each step of a start to a counter of its own.
class StepTimer {
public:
    explicit StepTimer(benchmark::State& state) : m_state(state) {}

    void End(const char* step) {
        const auto now = Clock::now();
        const double milliseconds = std::chrono::duration<double, std::milli>(now - m_start).count();
        m_state.counters[step].value += milliseconds;
        m_state.counters[step].flags = benchmark::Counter::kAvgIterations;
        m_start = Clock::now();
    }

private:
    using Clock = std::chrono::steady_clock;

    benchmark::State& m_state;
    Clock::time_point m_start = Clock::now();
};

String GetDataFolder() {
    return (std::filesystem::temp_directory_path() / "corvane-client-benchmark").c_str();
}

Host::Window* GetWindow() {
    SDL_SetHint(SDL_HINT_VIDEODRIVER, "offscreen");
    static Host::Window* const s_window = Host::Window::Open("", 640, 360).release();
    return s_window;
}

/// From nothing to the first picture of a small game. The window is there already.
void StartToFirstFrame(benchmark::State& state) {
    if (!GetWindow()) return state.SkipWithError("no window");
    for (auto _ : state) {
        StepTimer timer(state);
        ClientEngine client;
        client.Init(GetDataFolder());
        client.SetGraphicContainer({GetWindow()->GetSDLWindow(), 0, 0, 640, 360});
        timer.End("1 init");
        client.LoadPack(CORVANE_QUIET_PACK, "", "");
        client.RunOneFrame();
        client.RunOneFrame();
        timer.End("2 load");
        client.RunOneFrame();
        timer.End("3 frame");
        if (client.IsStopped()) state.SkipWithError("no game");
        state.PauseTiming();
        client.Shutdown();
        state.ResumeTiming();
    }
}

/// What the loading above consists of.
void LoadInSteps(benchmark::State& state) {
    Kernel* kernel = Kernel::GetInstance();
    if (!GetWindow()) return state.SkipWithError("no window");
    for (auto _ : state) {
        state.PauseTiming();
        kernel->Init(Kernel::Mode::kRuntime);
        state.ResumeTiming();

        StepTimer timer(state);
        auto* pack = new PakFile;
        String gameFile;
        pack->LoadPakFile(CORVANE_QUIET_PACK, gameFile, "gam");
        kernel->GetFileManager()->AddPakFile(pack);
        timer.End("1 pack");
        GFXDevice::GetInstance()->Init({0, 0, 640, 360, false, GetWindow()->GetSDLWindow()});
        timer.End("2 graphics");
        auto game = Ref<Game>::Adopt(kernel->GetGameFactory()->GetGame(GameFactory::GetGameName(gameFile)));
        timer.End("3 game");
        game->Run();
        timer.End("4 run");

        state.PauseTiming();
        game = nullptr;
        kernel->Shutdown();
        state.ResumeTiming();
    }
}

/// A running game that has nothing to do, unseen.
class EmptyFrame : public benchmark::Fixture {
public:
    void SetUp(benchmark::State&) override {
        m_client = std::make_unique<ClientEngine>();
        m_client->Init(GetDataFolder());
        m_client->LoadPack(CORVANE_QUIET_PACK, "", "");
        for (int i = 0; i < 3; ++i) m_client->RunOneFrame();
        // Without this, frames would sleep.
        m_client->GetGame()->GetFrameTimer().SetMaxFrameTime(0);
    }
    void TearDown(benchmark::State&) override { m_client.reset(); }

protected:
    std::unique_ptr<ClientEngine> m_client;
};

BENCHMARK_DEFINE_F(EmptyFrame, Whole)(benchmark::State& state) {
    for (auto _ : state) m_client->RunOneFrame();
}
BENCHMARK_DEFINE_F(EmptyFrame, FileManager)(benchmark::State& state) {
    for (auto _ : state) Kernel::GetInstance()->GetFileManager()->Update();
}
BENCHMARK_DEFINE_F(EmptyFrame, GameManager)(benchmark::State& state) {
    for (auto _ : state) m_client->GetGameManager().RunOneFrame();
}
BENCHMARK_DEFINE_F(EmptyFrame, Game)(benchmark::State& state) {
    for (auto _ : state) m_client->GetGame()->RunOneFrame();
}
BENCHMARK_DEFINE_F(EmptyFrame, Render)(benchmark::State& state) {
    const Kernel::CurrentGame current(m_client->GetGame());
    for (auto _ : state) Kernel::GetInstance()->Render(true);
}

}  // namespace

BENCHMARK(StartToFirstFrame)->Unit(benchmark::kMillisecond)->Iterations(20);
BENCHMARK(LoadInSteps)->Unit(benchmark::kMillisecond)->Iterations(20);
BENCHMARK_REGISTER_F(EmptyFrame, Whole)->Unit(benchmark::kMicrosecond);
BENCHMARK_REGISTER_F(EmptyFrame, FileManager)->Unit(benchmark::kMicrosecond);
BENCHMARK_REGISTER_F(EmptyFrame, GameManager)->Unit(benchmark::kMicrosecond);
BENCHMARK_REGISTER_F(EmptyFrame, Game)->Unit(benchmark::kMicrosecond);
BENCHMARK_REGISTER_F(EmptyFrame, Render)->Unit(benchmark::kMicrosecond);

}  // namespace Corvane::ClientCore
