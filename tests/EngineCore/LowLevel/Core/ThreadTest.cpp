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

    int m_runs = 0;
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

TEST(Thread, RunsUntilItEnds) {
    Worker worker;
    worker.Wait();
    worker.SetName("a name that is longer than the system takes");
    EXPECT_FALSE(worker.IsRunning());
    for (int run = 1; run <= 2; ++run) {
        ASSERT_TRUE(worker.Start());
        EXPECT_TRUE(worker.IsRunning());
        worker.End();
        worker.Wait();
        EXPECT_FALSE(worker.IsRunning());
        EXPECT_EQ(worker.m_runs, run);
        EXPECT_NE(worker.m_id, std::this_thread::get_id());
    }
}

/// Ends when it has nothing to do, and is started for each job.
class OnDemandWorker : public Thread {
public:
    ~OnDemandWorker() override { Wait(); }

    std::atomic<int> m_jobs = 0;
    std::atomic<int> m_done = 0;

private:
    void Run() override {
        for (int jobs = m_jobs.exchange(0); jobs > 0; jobs = m_jobs.exchange(0)) m_done += jobs;
    }
};

// The next job comes at the very moment at which the thread has found nothing more to do.
TEST(Thread, LosesNoStart) {
    OnDemandWorker worker;
    for (int jobs = 1; jobs <= 1000; ++jobs) {
        ++worker.m_jobs;
        ASSERT_TRUE(worker.Start());
        while (worker.m_done < jobs) {
            ASSERT_TRUE(worker.IsRunning() || worker.m_done == jobs) << "job " << jobs << " is forgotten";
            std::this_thread::yield();
        }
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
