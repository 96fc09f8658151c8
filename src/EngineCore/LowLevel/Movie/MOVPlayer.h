#pragma once

#include <condition_variable>
#include <memory>

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/Thread.h"
#include "EngineCore/LowLevel/Movie/KernelMoviePlayer.h"

namespace Corvane::EngineCore {

class MOVMovie;
class MOVStream;

/// Plays all movies. They are decoded on one thread, which runs while there are any.
class MOVPlayer final : public KernelMoviePlayer, public Allocated<Memory::kGeneral> {
public:
    MOVPlayer() { s_instance = this; }
    ~MOVPlayer() override;

    /// For `Kernel::SetDeviceCreator`.
    static KernelDevice* Create() { return new MOVPlayer; }
    /// Null when there is none.
    static MOVPlayer* GetInstance() { return s_instance; }

    void Shutdown() override;
    void Update() override;
    void Pause(bool paused) override;
    Ref<GFXMovie> OpenMovieFile(const String& path) override;
    Ref<Resource> PlayOverlayMovie(const String& name, bool isFile) override;
    void StopOverlayMovie(Resource* movie) override;
    bool HasOverlayMovieEnded(Resource* movie) override;

    // For movies.

    void Add(MOVMovie* movie, const std::shared_ptr<MOVStream>& stream);
    void Remove(MOVMovie* movie, const std::shared_ptr<MOVStream>& stream);

private:
    class Worker final : public Thread {
    public:
        Worker() { SetName("MOVPlayerThread"); }
        ~Worker() override { Wait(); }

        Mutex mutex;
        std::condition_variable wake;
        Array<std::shared_ptr<MOVStream>> streams;

    private:
        void Run() override;
    };

    static inline MOVPlayer* s_instance = nullptr;

    Worker m_worker;
    Array<MOVMovie*> m_movies;
    bool m_isPaused = false;
};

}  // namespace Corvane::EngineCore
