#pragma once

#include "EngineCore/HighLevel/Scene/ScenePart.h"
#include "EngineCore/LowLevel/Sound/SNDDevice.h"
#include "EngineCore/LowLevel/Sound/SNDMusic.h"

namespace Corvane::EngineCore {

/// The musics of a scene. One plays at a time, and gives way to the next in a cross-fade.
class SceneSoundManager final : public ScenePart, public Allocated<Memory::kSounds> {
public:
    /// For `Scene::SetPartCreator`.
    static std::unique_ptr<ScenePart> Create() { return std::unique_ptr<ScenePart>(new SceneSoundManager); }

    /// Those that are loaded with the scene, each once.
    const Array<Ref<SNDMusic>>& GetReferencedMusics() const { return m_referencedMusics; }
    void AddReferencedMusic(SNDMusic* music) { m_referencedMusics.AddIfNotPresent(music); }
    void RemoveReferencedMusic(SNDMusic* music) { m_referencedMusics.Remove(music); }
    void RemoveReferencedMusicAt(uint32_t index) { m_referencedMusics.RemoveAt(index); }

    /// A music of the list; silence when there is none with this number.
    void SetNextMusic(uint32_t index, float fadeTime);
    /// Any music. Null fades to silence.
    void SetNextMusicAdditional(SNDMusic* music, float fadeTime);
    /// Gets there in this time.
    void SetMusicVolume(float volume, float time);
    float GetMusicVolume() const { return m_state.volume; }

    /// The one that comes in a cross-fade, or else the current one.
    SNDMusic* GetNextMusic() const { return GetLast().music; }

    // During a cross-fade, these are about the music that goes.

    /// Null when none plays.
    SNDMusic* GetCurrentMusic() const { return m_state.current.music; }
    /// In seconds.
    float GetCurrentMusicLength() const;
    float GetCurrentMusicPlaybackCursor() const;
    void SetCurrentMusicPlaybackCursor(float seconds);
    /// From 0 to 1.
    float GetCurrentMusicPlaybackProgress() const;

    bool Load(File& file, uint8_t version) override;
    bool Save(File& file) override;
    bool Copy(const ScenePart& source) override;
    void Clear() override;
    void RunOneFrame(float seconds) override;
    /// What plays goes on until the next music begins.
    void Reinit() override;
    bool SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const override;

private:
    struct Player {
        Ref<SNDMusic> music;
        SNDDevice::Channel channel;  ///< null when the music can't play
        float level = 1;             ///< its share of the scene's volume

        /// Silence is what it should be without doing anything.
        bool IsWorking() const { return !music || (channel && channel->IsPlaying()); }
        float GetLoudness() const { return channel && channel->IsPlaying() ? level : 0; }
        void SetVolume(float volume) const;
        void Stop() const;
    };
    struct State {
        Player current;
        Player next;  ///< only during a cross-fade
        bool isFading = false;
        float fadeTimeLeft = 0;
        // The first music fades in.
        float volume = 0;
        float targetVolume = 1;
        float volumeTimeLeft = 0.5f;
    };

    const Player& GetLast() const { return m_state.isFading ? m_state.next : m_state.current; }
    void UpdateVolume(float seconds);

    Array<Ref<SNDMusic>> m_referencedMusics;
    State m_state;
};

}  // namespace Corvane::EngineCore
