#include "EngineCore/HighLevel/Sound/SceneSoundManager.h"

#include <cmath>

#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

namespace Corvane::EngineCore {

void SceneSoundManager::Player::SetVolume(float volume) const {
    if (channel) channel->volume = level * volume;
}

void SceneSoundManager::Player::Stop() const {
    if (channel) channel->Stop();
}

void SceneSoundManager::SetNextMusic(uint32_t index, float fadeTime) {
    SetNextMusicAdditional(index < m_referencedMusics.GetCount() ? m_referencedMusics[index].Get() : nullptr,
                           fadeTime);
}

void SceneSoundManager::SetNextMusicAdditional(SNDMusic* music, float fadeTime) {
    const Player& last = GetLast();
    // The music of another scene may have taken its place meanwhile.
    if (music == last.music && last.IsWorking()) return;

    if (music == m_state.current.music && m_state.current.IsWorking()) {
        // A cross-fade that is taken back: both go on from where they are.
        std::swap(m_state.current, m_state.next);
        m_state.fadeTimeLeft = (1 - m_state.next.level) * fadeTime;
    } else {
        // The louder of two gives way, from where it is. The other one is not heard again.
        if (m_state.next.GetLoudness() > m_state.current.GetLoudness())
            std::swap(m_state.current, m_state.next);
        m_state.next.Stop();
        m_state.next = {music, nullptr, 0};
        if (SNDDevice* device = SNDDevice::GetInstance())
            m_state.next.channel = device->PlayMusic(music, 0, m_state.current.channel);
        m_state.fadeTimeLeft = fadeTime;
    }
    m_state.isFading = true;
}

void SceneSoundManager::SetMusicVolume(float volume, float time) {
    m_state.targetVolume = Math::Saturate(volume);
    m_state.volumeTimeLeft = time;
}

float SceneSoundManager::GetCurrentMusicLength() const {
    return m_state.current.music ? m_state.current.music->GetLength() : 0;
}

float SceneSoundManager::GetCurrentMusicPlaybackCursor() const {
    return GetCurrentMusicPlaybackProgress() * GetCurrentMusicLength();
}

void SceneSoundManager::SetCurrentMusicPlaybackCursor(float seconds) {
    const float length = GetCurrentMusicLength();
    if (m_state.current.channel && length > 0) m_state.current.channel->SetProgress(seconds / length);
}

float SceneSoundManager::GetCurrentMusicPlaybackProgress() const {
    const SNDDevice::Channel& channel = m_state.current.channel;
    return channel ? channel->GetProgress() : 0;
}

void SceneSoundManager::RunOneFrame(float seconds) {
    UpdateVolume(seconds);
    if (m_state.isFading && !(m_state.fadeTimeLeft > 0)) {
        m_state.current.Stop();
        m_state.current = std::exchange(m_state.next, {});
        m_state.current.level = 1;
        m_state.isFading = false;
    }
    m_state.current.SetVolume(m_state.volume);
    m_state.next.SetVolume(m_state.volume);
    if (!m_state.isFading) return;
    const float step = Math::Saturate(seconds / m_state.fadeTimeLeft);
    m_state.current.level *= 1 - step;
    m_state.next.level += (1 - m_state.next.level) * step;
    m_state.fadeTimeLeft -= seconds;
}

void SceneSoundManager::UpdateVolume(float seconds) {
    float& timeLeft = m_state.volumeTimeLeft;
    if (timeLeft > seconds) {
        m_state.volume += (m_state.targetVolume - m_state.volume) * seconds / timeLeft;
        timeLeft -= seconds;
    } else {
        m_state.volume = m_state.targetVolume;
        timeLeft = 0;
    }
}

void SceneSoundManager::Reinit() {
    m_state = {};
}

void SceneSoundManager::Clear() {
    m_state.current = m_state.next = {};
    m_state.isFading = false;
    m_referencedMusics.RemoveAll(true);
}

bool SceneSoundManager::Copy(const ScenePart& source) {
    Clear();
    m_referencedMusics = static_cast<const SceneSoundManager&>(source).m_referencedMusics;
    return true;
}

bool SceneSoundManager::Load(File& file, uint8_t) {
    uint8_t unused;
    uint32_t count;
    file >> unused >> count;
    for (uint32_t i = 0; i < count && file.GetBytesLeft() > 0; ++i) {
        String name;
        file >> name;
        if (name.IsEmpty()) continue;
        const auto music = Resource::GetFactory()->GetReferenced<SNDMusic>(Resource::kMusic, name);
        if (music) AddReferencedMusic(music);
    }
    return true;
}

bool SceneSoundManager::Save(File& file) {
    file << uint8_t(1) << m_referencedMusics.GetCount();
    for (const SNDMusic* music : m_referencedMusics) file << music->GetNameForSave();
    return true;
}

bool SceneSoundManager::SearchReferencedResources(uint32_t type, ResourceRefs& refs,
                                                  bool onlyModified) const {
    bool hasAdded = false;
    for (const SNDMusic* music : m_referencedMusics)
        hasAdded |= music->AddReference(type, refs, onlyModified);
    return hasAdded;
}

}  // namespace Corvane::EngineCore
