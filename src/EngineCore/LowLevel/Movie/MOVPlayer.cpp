#include "EngineCore/LowLevel/Movie/MOVPlayer.h"

#include "EngineCore/LowLevel/Movie/MOVMovie.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

namespace Corvane::EngineCore {

MOVPlayer::~MOVPlayer() {
    Shutdown();
    s_instance = nullptr;
}

void MOVPlayer::Worker::Run() {
    std::unique_lock<std::mutex> lock(mutex);
    while (!streams.IsEmpty()) {
        bool isBusy = false;
        for (uint32_t i = 0; i < streams.GetCount(); ++i) {
            // Its movie may go while it is decoded.
            std::shared_ptr<MOVStream> stream = streams[i];
            lock.unlock();
            isBusy |= stream->DecodeNext();
            stream = nullptr;
            lock.lock();
        }
        // Pictures are taken once a frame, which wakes the thread. Nobody tells when sound is, or when more
        // of a file arrives.
        if (!isBusy) wake.wait_for(lock, std::chrono::milliseconds(50));
    }
}

void MOVPlayer::Shutdown() {
    {
        const std::lock_guard lock(m_worker.mutex);
        m_worker.streams.RemoveAll(true);
        m_worker.wake.notify_one();
    }
    m_worker.Wait();
}

void MOVPlayer::Update() {
    if (m_isPaused || m_movies.IsEmpty()) return;
    // One that turns out to be none leaves the list.
    for (uint32_t i = m_movies.GetCount(); i-- > 0;) m_movies[i]->Update();
    m_worker.wake.notify_one();
}

void MOVPlayer::Pause(bool paused) {
    m_isPaused = paused;
    for (MOVMovie* movie : m_movies) {
        if (paused) movie->Hold();
    }
}

void MOVPlayer::Add(MOVMovie* movie, const std::shared_ptr<MOVStream>& stream) {
    m_movies.AddIfNotPresent(movie);
    {
        const std::lock_guard lock(m_worker.mutex);
        m_worker.streams.Add(stream);
        m_worker.wake.notify_one();
    }
    m_worker.Start();
}

void MOVPlayer::Remove(MOVMovie* movie, const std::shared_ptr<MOVStream>& stream) {
    m_movies.Remove(movie);
    const std::lock_guard lock(m_worker.mutex);
    m_worker.streams.Remove(stream);
}

Ref<GFXMovie> MOVPlayer::OpenMovieFile(const String& path) {
    Resource* movie = Resource::GetFactory()->CreateTemporaryResource(Resource::kMovie);
    const auto opened = Ref<MOVMovie>::Adopt(static_cast<MOVMovie*>(movie));
    return opened && opened->LoadExternal(path) ? Ref<GFXMovie>(opened.Get()) : nullptr;
}

Ref<Resource> MOVPlayer::PlayOverlayMovie(const String& name, bool isFile) {
    const Ref<GFXMovie> movie =
        isFile ? OpenMovieFile(name) : Resource::GetFactory()->GetNamed<GFXMovie>(Resource::kMovie, name);
    if (!movie) return nullptr;
    // It may be playing already, somewhere in the game.
    if (movie->GetPlaybackCursor() > 0) movie->Stop();
    movie->Play();
    return Ref<Resource>(movie.Get());
}

void MOVPlayer::StopOverlayMovie(Resource* movie) {
    static_cast<MOVMovie*>(movie)->Stop();
}

bool MOVPlayer::HasOverlayMovieEnded(Resource* movie) {
    return static_cast<MOVMovie*>(movie)->HasEnded();
}

}  // namespace Corvane::EngineCore
