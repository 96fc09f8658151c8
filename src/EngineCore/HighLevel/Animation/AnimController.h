#pragma once

#include <span>

#include "EngineCore/HighLevel/Animation/AnimBank.h"
#include "EngineCore/HighLevel/Object/ObjectController.h"
#include "EngineCore/LowLevel/Core/Math.h"

namespace Corvane::EngineCore {

class GFXSkinningData;

/// Moves an object and the skeleton of its mesh. Up to eight clips play at once, each in a blend layer.
class AnimController final : public ObjectController, public Allocated<Memory::kAnimations> {
public:
    static constexpr uint8_t kLayerCount = 8;

    enum PlaybackMode : uint8_t {
        kOnce = 0,
        kOnceReversed = 1,
        kLoop = 2,
        kLoopReversed = 3,
        kLoopMirrored = 4,  ///< back and forth
    };

    /// Frames are those of the clip's keys.
    struct BlendLayer {
        PlaybackMode mode = kLoop;
        bool isForward = true;  ///< where `kLoopMirrored` goes
        bool isStopped = false;
        bool ignoreNotAnimatedChannels = true;  ///< else they pull at their joints as the mesh was bound
        bool ignoreIfCursorOutOfRange = true;   ///< stops at the end of `kOnce`
        uint32_t clip = 0;                      ///< its number in the bank
        float cursor = 1;                       ///< the frame that shows
        float speed = 60;                       ///< in frames a second
        float level = 0;                        ///< the layer's weight among the others, 0 to 1
        uint32_t keyFrameBegin = 0;
        uint32_t keyFrameEnd = 1;
        float skeletonScale = 1;  ///< how much larger the skeleton is than that of the clip
    };

    explicit AnimController(Object* object);

    AnimBank* GetAnimBank() const { return m_bank; }
    /// The first layer gets the range of the bank's first clip.
    void SetAnimBank(AnimBank* bank);

    /// Null when there is no such layer; the functions below do nothing then.
    const BlendLayer* GetBlendLayer(uint8_t layer) const {
        return layer < kLayerCount ? &m_layers[layer] : nullptr;
    }
    /// Begins a clip, unless it is the layer's already.
    void ChangeClip(uint8_t layer, uint32_t clip);
    void ChangePlaybackSpeed(uint8_t layer, float speed);
    void ChangePlaybackLevel(uint8_t layer, float level);
    // These two move the cursor into the range.
    void ChangePlaybackKeyFrameBegin(uint8_t layer, uint32_t frame);
    void ChangePlaybackKeyFrameEnd(uint8_t layer, uint32_t frame);
    // These two let a stopped layer go on.
    void ChangePlaybackMode(uint8_t layer, PlaybackMode mode);
    void ChangePlaybackCursor(uint8_t layer, float cursor);
    void ChangePlaybackIgnoreNotAnimatedChannels(uint8_t layer, bool ignore);
    void ChangePlaybackIgnoreIfCursorOutOfRange(uint8_t layer, bool ignore);
    void ChangeSkeletonScale(uint8_t layer, float scale);

    /// The name of the channel that moves the object itself.
    const String& GetObjectChannel() const { return m_objectChannel; }
    void SetObjectChannel(const String& name);

    bool Load(File& file, uint8_t version) override;
    bool Save(File& file) const override;
    /// Everything but the blend layers.
    bool Copy(const ObjectController& source) override;
    bool IsUseful() const override { return m_bank; }
    bool SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const override;

    void RunOneFrame(float seconds, const Object* camera) override;
    /// Shows the clips as they stand, whether or not anybody sees the object.
    void Pose() { Pose(true); }

private:
    enum Option : uint32_t { kAnimateUnseenJoints = 0x01, kKeepScalesOfJoints = 0x02 };
    /// Objects that look small are animated less often. Sizes are shares of the view, intervals are in
    /// seconds.
    struct Intervals {
        float min = 0;
        float max = 0.1f;
        float nearSize = 0;  ///< from here on, the smallest interval counts
        float farSize = 0;   ///< up to here, the largest one
    };
    /// A layer that takes part in the pose.
    struct Player {
        const BlendLayer* layer;
        const AnimClip* clip;
        uint32_t nextChannel;
        /// Null when the clip has none with this key, which must be higher than those before.
        const AnimChannel* FindNextChannel(uint32_t key);
    };

    BlendLayer& EditLayer(uint8_t layer) { return m_layers[std::min(layer, kLayerCount)]; }
    /// Takes over the clip's range and goes to its beginning.
    static void Rewind(BlendLayer& layer, const AnimClip* clip);
    /// Whether a clip that plays once is over.
    static bool HasEnded(const BlendLayer& layer);
    /// In this frame, after it has shown the end of its clip once more.
    static bool WillStop(const BlendLayer& layer);
    static void MoveCursor(BlendLayer& layer, float seconds);

    bool IsPoseDue(float seconds, const Object* camera);
    void Pose(bool force);
    void PoseObject(std::span<const Player> players) const;
    void PoseJoints(std::span<Player> players, GFXSkinningData& pose) const;

    Ref<AnimBank> m_bank;
    uint32_t m_options = 0;
    Intervals m_intervals;
    String m_objectChannel;
    uint32_t m_objectChannelKey = 0;
    float m_timeSincePose = Math::kLargest;
    bool m_hasNewClip = false;  ///< since the last frame
    /// The last one takes what is meant for layers that there are not.
    BlendLayer m_layers[kLayerCount + 1];
};

}  // namespace Corvane::EngineCore
