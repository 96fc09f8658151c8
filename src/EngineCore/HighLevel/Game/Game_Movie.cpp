#include "EngineCore/HighLevel/Game/Game.h"

#include "EngineCore/LowLevel/Movie/KernelMoviePlayer.h"

namespace Corvane::EngineCore {

bool Game::PlayOverlayMovie(const String& name) {
    return PlayOverlayMovie(name, false);
}

bool Game::PlayOverlayExternalMovie(const String& path) {
    return PlayOverlayMovie(FindFile(path), true);
}

bool Game::PlayOverlayMovie(const String& name, bool isFile) {
    if (name.IsEmpty()) return false;
    if (name == m_overlayMovieName) return true;
    StopOverlayMovie();
    const auto& playByHost = m_hostCallbacks.playExternalOverlayMovie;
    if (isFile && playByHost && playByHost(name)) {
        m_overlayMovieName = name;
    } else if (KernelMoviePlayer* player = KernelMoviePlayer::GetInstance()) {
        m_overlayMovie = player->PlayOverlayMovie(name, isFile);
        if (m_overlayMovie) m_overlayMovieName = name;
    }
    return !m_overlayMovieName.IsEmpty();
}

void Game::StopOverlayMovie() {
    if (m_overlayMovieName.IsEmpty()) return;
    // A host that hears of it may stop it once more, or play the next one.
    m_overlayMovieName.Empty();
    if (const Ref<Resource> movie = std::move(m_overlayMovie))
        KernelMoviePlayer::GetInstance()->StopOverlayMovie(movie);
    else if (m_hostCallbacks.stopOverlayMovie)
        m_hostCallbacks.stopOverlayMovie();
}

void Game::UpdateOverlayMovie() {
    if (m_overlayMovieName.IsEmpty()) return;
    const bool isPlaying =
        m_overlayMovie ? !KernelMoviePlayer::GetInstance()->HasOverlayMovieEnded(m_overlayMovie)
                       : m_hostCallbacks.isOverlayMoviePlaying && m_hostCallbacks.isOverlayMoviePlaying();
    if (!isPlaying) StopOverlayMovie();
}

}  // namespace Corvane::EngineCore
