#include "EngineCore/HighLevel/Animation/AnimController.h"

#include <algorithm>
#include <utility>

#include "EngineCore/HighLevel/Object/Object.h"
#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/LowLevel/Core/Crc32.h"
#include "EngineCore/LowLevel/Graphics/GFXSkinningData.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

namespace Corvane::EngineCore {

namespace {

/// The mean of values by their weights.
template <typename T>
class Blend {
public:
    void Add(float weight, const T& value) {
        m_weight += weight;
        m_value = m_weight == weight ? value : T::Interpolate(m_value, value, weight / m_weight);
    }
    bool IsEmpty() const { return m_weight == 0; }
    const T& GetValue() const { return m_value; }

private:
    float m_weight = 0;
    T m_value;
};

}  // namespace

const AnimChannel* AnimController::Player::FindNextChannel(uint32_t key) {
    const auto& channels = clip->GetChannels();
    while (nextChannel < channels.GetCount() && channels.GetKeyAt(nextChannel) < key) ++nextChannel;
    const bool isFound = nextChannel < channels.GetCount() && channels.GetKeyAt(nextChannel) == key;
    return isFound ? &channels.GetValueAt(nextChannel) : nullptr;
}

AnimController::AnimController(Object* object) : ObjectController(object) {
    m_layers[0].level = 1;
}

void AnimController::SetAnimBank(AnimBank* bank) {
    if (bank == m_bank) return;
    m_bank = bank;
    if (bank && !bank->GetItems().IsEmpty()) Rewind(m_layers[0], bank->GetClip(bank->GetItems().GetKeyAt(0)));
}

void AnimController::Rewind(BlendLayer& layer, const AnimClip* clip) {
    if (!clip) return;
    layer.keyFrameBegin = clip->GetFirstKeyFrame();
    layer.keyFrameEnd = clip->GetLastKeyFrame();
    layer.cursor = float(layer.keyFrameBegin);
}

void AnimController::ChangeClip(uint8_t index, uint32_t clip) {
    BlendLayer& layer = EditLayer(index);
    if (clip == layer.clip) return;
    m_hasNewClip = true;
    layer.clip = clip;
    layer.isForward = true;
    layer.isStopped = false;
    if (m_bank) Rewind(layer, m_bank->GetClip(clip));
}

void AnimController::ChangePlaybackSpeed(uint8_t layer, float speed) {
    EditLayer(layer).speed = speed;
}

void AnimController::ChangePlaybackLevel(uint8_t layer, float level) {
    EditLayer(layer).level = Math::Saturate(level);
}

void AnimController::ChangePlaybackKeyFrameBegin(uint8_t index, uint32_t frame) {
    BlendLayer& layer = EditLayer(index);
    layer.keyFrameBegin = frame;
    layer.cursor = std::max(layer.cursor, float(frame));
}

void AnimController::ChangePlaybackKeyFrameEnd(uint8_t index, uint32_t frame) {
    BlendLayer& layer = EditLayer(index);
    layer.keyFrameEnd = frame;
    layer.cursor = std::min(layer.cursor, float(frame));
}

void AnimController::ChangePlaybackMode(uint8_t index, PlaybackMode mode) {
    BlendLayer& layer = EditLayer(index);
    layer.mode = mode;
    layer.isStopped = false;
}

void AnimController::ChangePlaybackCursor(uint8_t index, float cursor) {
    BlendLayer& layer = EditLayer(index);
    layer.cursor = cursor;
    layer.isStopped = false;
}

void AnimController::ChangePlaybackIgnoreNotAnimatedChannels(uint8_t layer, bool ignore) {
    EditLayer(layer).ignoreNotAnimatedChannels = ignore;
}

void AnimController::ChangePlaybackIgnoreIfCursorOutOfRange(uint8_t layer, bool ignore) {
    EditLayer(layer).ignoreIfCursorOutOfRange = ignore;
}

void AnimController::ChangeSkeletonScale(uint8_t layer, float scale) {
    EditLayer(layer).skeletonScale = scale;
}

void AnimController::SetObjectChannel(const String& name) {
    m_objectChannel = name;
    m_objectChannelKey = Crc32::Compute(name.GetText());
}

void AnimController::RunOneFrame(float seconds, const Object* camera) {
    if (!m_bank) return;
    // Even if nobody sees the object now: the end of a clip stays, and a new clip may be seen at once.
    const bool isNeeded =
        std::exchange(m_hasNewClip, false) || std::any_of(std::begin(m_layers), std::end(m_layers), WillStop);
    if (IsPoseDue(seconds, camera) || isNeeded) Pose(isNeeded);
    for (BlendLayer& layer : m_layers) MoveCursor(layer, seconds);
}

bool AnimController::IsPoseDue(float seconds, const Object* camera) {
    const ObjectCameraAttributes* lens = camera ? camera->GetCameraAttributes() : nullptr;
    const float range = m_intervals.max - m_intervals.min;
    if (!lens || range <= Math::kEpsilon) return true;
    m_timeSincePose += seconds;
    const float size = lens->ComputeScreenSize(GetObject());
    float interval = m_intervals.max;
    if (size >= m_intervals.nearSize)
        interval = m_intervals.min;
    else if (size > m_intervals.farSize)
        interval -= range * (size - m_intervals.farSize) / (m_intervals.nearSize - m_intervals.farSize);
    return m_timeSincePose >= interval;
}

bool AnimController::HasEnded(const BlendLayer& layer) {
    return (layer.mode == kOnce && layer.cursor == float(layer.keyFrameEnd)) ||
           (layer.mode == kOnceReversed && layer.cursor == float(layer.keyFrameBegin));
}

bool AnimController::WillStop(const BlendLayer& layer) {
    return HasEnded(layer) && layer.ignoreIfCursorOutOfRange && !layer.isStopped;
}

void AnimController::MoveCursor(BlendLayer& layer, float seconds) {
    const float begin = float(layer.keyFrameBegin), end = float(layer.keyFrameEnd);
    const float step = seconds * layer.speed;
    float& cursor = layer.cursor;
    if (HasEnded(layer)) {
        layer.isStopped = layer.ignoreIfCursorOutOfRange;
        return;
    }
    switch (layer.mode) {
        case kOnce:
            cursor = std::min(cursor + step, end);
            break;
        case kOnceReversed:
            cursor = std::max(cursor - step, begin);
            break;
        case kLoop:
            cursor += step;
            if (cursor >= end) cursor = begin;
            break;
        case kLoopReversed:
            cursor -= step;
            if (cursor <= begin) cursor = end;
            break;
        case kLoopMirrored:
            cursor += layer.isForward ? step : -step;
            if (layer.isForward ? cursor < end : cursor > begin) break;
            // Steps may be longer than the range.
            cursor = std::max(begin, std::min(end, 2 * (layer.isForward ? end : begin) - cursor));
            layer.isForward = !layer.isForward;
            break;
    }
}

void AnimController::Pose(bool force) {
    m_timeSincePose = 0;
    Player players[kLayerCount];
    uint32_t count = 0;
    for (uint8_t i = 0; i < kLayerCount && m_bank; ++i) {
        const BlendLayer& layer = m_layers[i];
        if (layer.isStopped || layer.level < Math::kEpsilon) continue;
        const AnimClip* clip = m_bank->GetClip(layer.clip);
        if (clip && !clip->GetChannels().IsEmpty()) players[count++] = {&layer, clip, 0};
    }
    if (count == 0) return;
    PoseObject({players, count});

    const ObjectShapeAttributes* shape = GetObject()->GetShapeAttributes();
    const GFXMeshInstance* mesh = shape ? shape->GetMeshInstance() : nullptr;
    GFXSkinningData* pose = mesh ? mesh->GetSkinningData() : nullptr;
    if (!pose || !pose->GetSkeleton()) return;
    constexpr float kUnseen = 1;
    if (force || m_options & kAnimateUnseenJoints || mesh->GetLastRenderingTimeDelta() <= kUnseen)
        PoseJoints({players, count}, *pose);
}

void AnimController::PoseObject(std::span<const Player> players) const {
    Blend<Vector3> translation, scale;
    Blend<Quaternion> rotation;
    const auto add = [](auto& blend, const BlendLayer& layer, const AnimCurve* track, auto value) {
        if (track && track->Evaluate(layer.cursor, value)) blend.Add(layer.level, value);
    };
    for (const Player& player : players) {
        const AnimChannel* channel = player.clip->GetChannel(m_objectChannelKey);
        if (!channel) continue;
        add(translation, *player.layer, channel->GetTrack(AnimChannel::kTranslation), Vector3());
        add(rotation, *player.layer, channel->GetTrack(AnimChannel::kRotation), Quaternion());
        add(scale, *player.layer, channel->GetTrack(AnimChannel::kScale), Vector3());
    }
    Transform& transform = GetObject()->GetTransform();
    if (!translation.IsEmpty()) transform.SetTranslation(translation.GetValue(), Space::kParent);
    if (!rotation.IsEmpty()) transform.SetRotation(rotation.GetValue(), Space::kParent);
    if (!scale.IsEmpty()) transform.SetScale(scale.GetValue());
}

void AnimController::PoseJoints(std::span<Player> players, GFXSkinningData& pose) const {
    if (!pose.Lock(GFXSkinningData::kWrite)) return;
    const GFXSkeleton::Joints& joints = pose.GetSkeleton()->GetJoints();
    for (uint32_t i = 0; i < joints.GetCount(); ++i) {
        const GFXSkeleton::Joint& bound = joints.GetValueAt(i);
        Blend<Vector3> translation, scale;
        Blend<Quaternion> rotation;
        for (Player& player : players) {
            const BlendLayer& layer = *player.layer;
            const AnimChannel* channel = player.FindNextChannel(joints.GetKeyAt(i));
            if (!channel && layer.ignoreNotAnimatedChannels) continue;
            // What is not animated stays as it was bound.
            Vector3 ownTranslation = bound.translation, ownScale = {1, 1, 1};
            Quaternion ownRotation = bound.rotation;
            if (channel) {
                const auto evaluate = [&](AnimChannel::TrackType type, auto& value) {
                    const AnimCurve* track = channel->GetTrack(type);
                    return track && track->Evaluate(layer.cursor, value);
                };
                if (evaluate(AnimChannel::kTranslation, ownTranslation))
                    ownTranslation *= layer.skeletonScale;
                evaluate(AnimChannel::kRotation, ownRotation);
                evaluate(AnimChannel::kScale, ownScale);
            }
            translation.Add(layer.level, ownTranslation);
            rotation.Add(layer.level, ownRotation);
            scale.Add(layer.level, ownScale);
        }
        if (translation.IsEmpty()) continue;
        GFXSkinningData::Joint& joint = pose.GetJoints()[i];
        joint.localTranslation = translation.GetValue();
        joint.localRotation = rotation.GetValue();
        joint.localScale = m_options & kKeepScalesOfJoints ? Vector3(1, 1, 1) : scale.GetValue();
    }
    pose.Unlock();
    GetObject()->SetRuntime(Object::kRuntimeBoundsOutOfDate, true);
}

bool AnimController::Load(File& file, uint8_t version) {
    SetAnimBank(nullptr);
    if (!file.BeginReadSection()) return false;
    String bankName, objectChannel;
    file >> bankName;
    if (version >= 30) file >> objectChannel;
    if (version >= 37)
        file >> m_options >> m_intervals.min >> m_intervals.max >> m_intervals.nearSize >>
            m_intervals.farSize;
    // The scales of joints were not animated yet.
    if (version <= 40) m_options |= kKeepScalesOfJoints;
    file.EndReadSection();

    SetObjectChannel(objectChannel);
    if (!bankName.IsEmpty())
        SetAnimBank(Resource::GetFactory()->GetReferenced<AnimBank>(Resource::kAnimBank, bankName));
    return true;
}

bool AnimController::Save(File& file) const {
    if (!file.BeginWriteSection()) return false;
    file << (m_bank ? m_bank->GetNameForSave() : String()) << m_objectChannel << m_options;
    file << m_intervals.min << m_intervals.max << m_intervals.nearSize << m_intervals.farSize;
    file.EndWriteSection();
    return true;
}

bool AnimController::Copy(const ObjectController& source) {
    const auto& other = static_cast<const AnimController&>(source);
    SetAnimBank(other.m_bank);
    m_objectChannel = other.m_objectChannel;
    m_objectChannelKey = other.m_objectChannelKey;
    m_options = other.m_options;
    m_intervals = other.m_intervals;
    return true;
}

bool AnimController::SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const {
    if (!m_bank) return false;
    const bool hasAdded = m_bank->AddReference(type, refs, onlyModified);
    return m_bank->SearchReferencedResources(type, refs, onlyModified) || hasAdded;
}

}  // namespace Corvane::EngineCore
