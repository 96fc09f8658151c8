#include "EngineCore/LowLevel/Core/Thread.h"

#include <gtest/gtest.h>

#include <thread>

namespace Corvane::EngineCore {
namespace {

/// Runs until it may end.
class Worker : public Thread {
public:
    ~Worker() override {
        m_mayEnd = true;
        Wait();
    }
    void End() { m_mayEnd = true; }

    std::atomic<int> m_runs = 0;
    std::thread::id m_id;

private:
    void Run() override {
        m_id = std::this_thread::get_id();
        ++m_runs;
        while (!m_mayEnd) Sleep(1);
        m_mayEnd = false;
    }

    std::atomic<bool> m_mayEnd = false;
};

TEST(Thread, RunsOnceAtATime) {
    Worker worker;
    worker.SetName("a name that is longer than the system takes");
    EXPECT_FALSE(worker.IsRunning());
    for (int run = 1; run <= 2; ++run) {
        ASSERT_TRUE(worker.Start());
        EXPECT_TRUE(worker.Start()) << "it runs already";
        EXPECT_TRUE(worker.IsRunning());
        worker.End();
        worker.Wait();
        EXPECT_FALSE(worker.IsRunning());
        EXPECT_EQ(worker.m_runs, run);
        EXPECT_NE(worker.m_id, std::this_thread::get_id());
    }
}

TEST(Thread, MutexKeepsOthersOut) {
    Thread::Mutex mutex;
    const auto canLock = [&mutex] {
        bool taken = false;
        std::thread([&] {
            taken = mutex.TryLock();
            if (taken) mutex.Unlock();
        }).join();
        return taken;
    };
    mutex.Lock();
    EXPECT_FALSE(canLock());
    mutex.Unlock();
    EXPECT_TRUE(canLock());
}

}  // namespace
}  // namespace Corvane::EngineCore
