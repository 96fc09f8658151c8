#include "EngineCore/HighLevel/Animation/AnimClip.h"

#include <algorithm>

#include "EngineCore/LowLevel/Core/Crc32.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

namespace {

constexpr uint8_t kVersion = 4;

}  // namespace

Ref<AnimClip> AnimClip::Create() {
    return TakeNew(new AnimClip, "anim clip");
}

AnimChannel* AnimClip::EditChannel(const String& name) {
    const uint32_t key = Crc32::Compute(name.GetText());
    if (m_channels.AddEmpty(key)) m_channels.Get(key)->SetName(name);
    SetFlag(kModified, true);
    return m_channels.Get(key);
}

void AnimClip::ExtendRange(uint32_t first, uint32_t last) {
    m_firstKeyFrame = std::min(m_firstKeyFrame, first);
    m_lastKeyFrame = std::max(m_lastKeyFrame, last);
}

void AnimClip::ComputeKeyFrameRange() {
    m_firstKeyFrame = UINT32_MAX;
    m_lastKeyFrame = 0;
    for (const AnimChannel& channel : m_channels.GetValues()) {
        for (const AnimCurve& track : channel.GetTracks().GetValues()) {
            if (track.GetKeyCount() > 0) ExtendRange(track.GetFirstFrame(), track.GetLastFrame());
        }
    }
}

void AnimClip::OnChannelsChanged() {
    ComputeKeyFrameRange();
    SetFlag(kModified, true);
}

bool AnimClip::ChangeChannelName(uint32_t key, const String& name) {
    const uint32_t newKey = Crc32::Compute(name.GetText());
    if (!m_channels.Contains(key) || !m_channels.AddEmpty(newKey)) return false;
    AnimChannel& channel = *m_channels.Get(newKey);
    channel = std::move(*m_channels.Get(key));
    channel.SetName(name);
    RemoveChannel(key);
    return true;
}

void AnimClip::RemoveChannel(uint32_t key) {
    if (m_channels.Remove(key)) OnChannelsChanged();
}

void AnimClip::RemoveAllChannels() {
    m_channels.RemoveAll(true);
    OnChannelsChanged();
}

void AnimClip::Scale(float factor) {
    for (AnimChannel& channel : m_channels.GetValues()) channel.Scale(factor);
    SetFlag(kModified, true);
}

void AnimClip::Optimize() {
    for (AnimChannel& channel : m_channels.GetValues()) channel.Optimize();
    SetFlag(kModified, true);
}

uint32_t AnimClip::ComputeSystemMemoryUsed() const {
    uint32_t size = 0;
    for (const AnimChannel& channel : m_channels.GetValues()) size += channel.ComputeSystemMemoryUsed();
    return size;
}

bool AnimClip::Load() {
    m_channels.RemoveAll(true);
    ComputeKeyFrameRange();
    File file;
    uint8_t version;
    if (!OpenForLoadAndCheckHeader(file, version, kVersion)) return false;
    uint32_t count;
    for (file >> count; count > 0 && !file.HasOverrun(); --count) {
        uint32_t key;
        String name;
        if (version >= 2) file >> key;
        if (version != 2) file >> name;
        if (version < 2) key = Crc32::Compute(name.GetText());
        if (!m_channels.AddEmpty(key)) {
            Log::WarningF(Log::kLoadSave, "Animation '%s' has two channels for '%s'", GetName().GetText(),
                          name.GetText());
            return false;
        }
        AnimChannel& channel = *m_channels.Get(key);
        channel.SetName(name);
        channel.Load(file, version);
    }
    ComputeKeyFrameRange();
    SetFlag(kModified, false);
    LoadEditionData();
    return !file.HasOverrun();
}

bool AnimClip::Save() {
    File file;
    if (!OpenForSaveAndSaveHeader(file, kVersion)) return false;
    file << m_channels.GetCount();
    for (uint32_t i = 0; i < m_channels.GetCount(); ++i) {
        const AnimChannel& channel = m_channels.GetValueAt(i);
        file << m_channels.GetKeyAt(i) << channel.GetName();
        channel.Save(file);
    }
    if (!file.Close()) return false;
    SetFlag(kModified, false);
    SaveEditionData();
    return true;
}

}  // namespace Corvane::EngineCore
