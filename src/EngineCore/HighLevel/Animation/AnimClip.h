#pragma once

#include <algorithm>

#include "EngineCore/HighLevel/Animation/AnimChannel.h"
#include "EngineCore/LowLevel/Resource/Resource.h"

namespace Corvane::EngineCore {

/// One animation, such as a step or a jump: a channel for each joint and each object that it moves.
class AnimClip final : public Allocated<Memory::kAnimations>, public Resource {
public:
    static Ref<AnimClip> Create();

    /// By the CRC-32 of their names, which is also the key of a skeleton's joint.
    const IntegerHashTable<AnimChannel, Memory::kAnimations>& GetChannels() const { return m_channels; }
    /// Null when there is none.
    const AnimChannel* GetChannel(uint32_t key) const { return m_channels.Get(key); }
    /// Adds a key to a channel, which is made when there is none yet. See `AnimCurve::AddKey`.
    template <typename T>
    bool AddKey(const String& channelName, AnimChannel::TrackType track, uint32_t frame, const T& value) {
        AnimChannel* channel = EditChannel(channelName);
        if (!channel || !channel->AddKey(track, frame, value)) return false;
        ExtendRange(frame, frame);
        return true;
    }

    // For those who build games.

    /// Null when there is none. Who has changed one calls `OnChannelsChanged`.
    AnimChannel* GetChannel(uint32_t key) { return m_channels.Get(key); }
    void OnChannelsChanged();
    /// False when there is no such channel, or already one of the new name.
    bool ChangeChannelName(uint32_t key, const String& name);
    void RemoveChannel(uint32_t key);
    void RemoveAllChannels();
    /// For a model of another size.
    void Scale(float factor);
    /// Removes keys that change nothing.
    void Optimize();

    /// Those of the first and of the last key in any channel; 0 without keys.
    uint32_t GetFirstKeyFrame() const { return std::min(m_firstKeyFrame, m_lastKeyFrame); }
    uint32_t GetLastKeyFrame() const { return m_lastKeyFrame; }

    uint32_t ComputeSystemMemoryUsed() const override;
    bool Load() override;
    bool Save() override;

private:
    AnimClip() : Resource(kAnimClip) { SetFlag(kCanBeSaved, true); }
    /// Made when it is not there yet; null without memory.
    AnimChannel* EditChannel(const String& name);
    void ExtendRange(uint32_t first, uint32_t last);
    void ComputeKeyFrameRange();

    IntegerHashTable<AnimChannel, Memory::kAnimations> m_channels;
    uint32_t m_firstKeyFrame = UINT32_MAX;  ///< beyond the last one while there are no keys
    uint32_t m_lastKeyFrame = 0;
};

}  // namespace Corvane::EngineCore
