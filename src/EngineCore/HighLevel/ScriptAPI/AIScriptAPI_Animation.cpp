#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"

#include "EngineCore/HighLevel/Animation/AnimController.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"

namespace Corvane::EngineCore {

namespace {

using BlendLayer = AnimController::BlendLayer;
using Layer = Found<&AnimController::GetBlendLayer>;

AnimClip* FindClip(const AnimController& controller, uint8_t clip) {
    const AnimBank* bank = controller.GetAnimBank();
    return bank ? bank->GetClip(clip) : nullptr;
}
using Clip = Found<FindClip>;

template <auto kField>
constexpr auto Get = [](const Layer& layer) { return (*layer).*kField; };

/// For scripts, clips have numbers up to 255.
void SetCurrentClip(AnimController& controller, uint8_t layer, uint32_t clip, const ScriptCall& call) {
    controller.ChangeClip(layer, call.IsNative() ? clip : uint8_t(clip));
}

void MatchCursor(AnimController& controller, uint8_t layer, uint8_t otherLayer) {
    if (const BlendLayer* other = controller.GetBlendLayer(otherLayer))
        controller.ChangePlaybackCursor(layer, other->cursor);
}

constexpr ScriptFunction kFunctions[] = {
    {"changeClip", "", "hObject, nBlendLayer, nClipIndex", Call<SetCurrentClip>, kInternal},
    {"setCurrentClip", "", "hObject, nBlendLayer, nClipIndex", Call<SetCurrentClip>,
     "all layers begin with clip 0, but those above layer 0 play only its frames 0 to 1"},
    {"getCurrentClip", "nClipIndex", "hObject, nBlendLayer", Get<&BlendLayer::clip>},
    {"setPlaybackSpeed", "", "hObject, nBlendLayer, nSpeed", Call<&AnimController::ChangePlaybackSpeed>},
    {"getPlaybackSpeed", "nSpeed", "hObject, nBlendLayer", Get<&BlendLayer::speed>},
    {"setPlaybackLevel", "", "hObject, nBlendLayer, nLevel", Call<&AnimController::ChangePlaybackLevel>,
     "counts as a share of all layers' levels: alone, a layer plays in full"},
    {"getPlaybackLevel", "nLevel", "hObject, nBlendLayer", Get<&BlendLayer::level>},
    {"setPlaybackKeyFrameBegin", "", "hObject, nBlendLayer, nKeyFrame",
     Call<&AnimController::ChangePlaybackKeyFrameBegin>},
    {"getPlaybackKeyFrameBegin", "nKeyFrame", "hObject, nBlendLayer", Get<&BlendLayer::keyFrameBegin>},
    {"setPlaybackKeyFrameEnd", "", "hObject, nBlendLayer, nKeyFrame",
     Call<&AnimController::ChangePlaybackKeyFrameEnd>},
    {"getPlaybackKeyFrameEnd", "nKeyFrame", "hObject, nBlendLayer", Get<&BlendLayer::keyFrameEnd>},
    {"setPlaybackMode", "", "hObject, nBlendLayer, kMode", Call<&AnimController::ChangePlaybackMode>},
    {"getPlaybackMode", "kMode", "hObject, nBlendLayer", Get<&BlendLayer::mode>},
    {"setPlaybackCursor", "", "hObject, nBlendLayer, nCursor", Call<&AnimController::ChangePlaybackCursor>},
    {"getPlaybackCursor", "nValue", "hObject, nBlendLayer", Get<&BlendLayer::cursor>},
    {"matchPlaybackCursor", "", "hObject, nBlendLayer, nOtherBlendLayer", Call<MatchCursor>},
    {"setSkeletonScale", "", "hObject, nBlendLayer, nScale", Call<&AnimController::ChangeSkeletonScale>},
    {"getSkeletonScale", "nScale", "hObject, nBlendLayer", Get<&BlendLayer::skeletonScale>, Else<1>},
    {"setObjectChannel", "", "hObject, sChannel", Call<&AnimController::SetObjectChannel>},
    {"getClipKeyFrameRangeMin", "nKeyFrame", "hObject, nClipIndex",
     [](const Clip& clip) { return clip->GetFirstKeyFrame(); }},
    {"getClipKeyFrameRangeMax", "nKeyFrame", "hObject, nClipIndex",
     [](const Clip& clip) { return clip->GetLastKeyFrame(); }},
    {"getClipName", "sName", "hObject, nClipIndex",
     [](const Clip& clip) -> const String& { return clip->GetName(); }},
    {"setPlaybackIgnoreNotAnimatedChannels", "", "hObject, nBlendLayer, bIgnore",
     Call<&AnimController::ChangePlaybackIgnoreNotAnimatedChannels>},
    {"getPlaybackIgnoreNotAnimatedChannels", "bIgnore", "hObject, nBlendLayer",
     Get<&BlendLayer::ignoreNotAnimatedChannels>},
    {"setPlaybackIgnoreIfCursorOutOfRange", "", "hObject, nBlendLayer, bIgnore",
     Call<&AnimController::ChangePlaybackIgnoreIfCursorOutOfRange>},
    {"getPlaybackIgnoreIfCursorOutOfRange", "bIgnore", "hObject, nBlendLayer",
     Get<&BlendLayer::ignoreIfCursorOutOfRange>},
};

constexpr ScriptConstant kConstants[] = {
    {"kPlaybackModeOnce", AnimController::kOnce},
    {"kPlaybackModeOnceReversed", AnimController::kOnceReversed},
    {"kPlaybackModeLoop", AnimController::kLoop, "drops what a step goes beyond the last frame"},
    {"kPlaybackModeLoopReversed", AnimController::kLoopReversed},
    {"kPlaybackModeLoopMirrored", AnimController::kLoopMirrored},
};
constexpr PublicConstants kPublicConstants(kConstants);

}  // namespace

constinit ScriptPackage AIScriptAPI_Animation("animation", kFunctions, kConstants);

}  // namespace Corvane::EngineCore

constinit const VRNX::AIConstants VRNX::animation = Corvane::EngineCore::kPublicConstants;
