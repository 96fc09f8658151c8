#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"

#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"
#include "EngineCore/HighLevel/Sound/SoundController.h"

namespace Corvane::EngineCore {

namespace {

String GetSoundName(const SoundController& controller, uint32_t sound) {
    const SoundBank* bank = controller.GetSoundBank();
    const SNDSound* resource = bank ? bank->GetSound(sound) : nullptr;
    return resource ? resource->GetName() : String();
}

/// A method that controllers share with other players of sounds.
template <auto kMethod>
constexpr auto CallPlayer =
    [](SoundController& controller, uint32_t sound) { return (controller.*kMethod)(sound); };
template <auto kMethod>
constexpr auto SetPlayer =
    [](SoundController& controller, uint32_t sound, float value) { (controller.*kMethod)(sound, value); };

constexpr ScriptFunction kFunctions[] = {
    {"play", "", "hObject, nSoundIndex, nVolume, bLoop, nPriority",
     [](SoundController& controller, uint32_t sound, float volume, bool loop, float priority,
        const ScriptCall& call) {
         if (!controller.HasSound(sound)) call.Hint("did nothing: the object has no sound of that number");
         controller.PlaySound(sound, volume, loop, priority);
         if (controller.LacksChannel(sound))
             call.Hint("did nothing: too many sounds play that are no less important");
     },
     "one that still plays goes on: stop it first"},
    {"pause", "", "hObject, nSoundIndex", CallPlayer<&SoundPlayer::PauseSound>},
    {"resume", "", "hObject, nSoundIndex", CallPlayer<&SoundPlayer::ResumeSound>},
    {"stop", "", "hObject, nSoundIndex", CallPlayer<&SoundPlayer::StopSound>},
    {"setVolume", "", "hObject, nSoundIndex, nVolume", SetPlayer<&SoundPlayer::SetSoundVolume>},
    {"setPitch", "", "hObject, nSoundIndex, nPitch", SetPlayer<&SoundPlayer::SetSoundPitch>},
    {"isPlaying", "bPlaying", "hObject, nSoundIndex", CallPlayer<&SoundPlayer::IsSoundPlaying>},
    {"isPaused", "bPaused", "hObject, nSoundIndex", CallPlayer<&SoundPlayer::IsSoundPaused>},
    {"getPlaybackProgress", "nValue", "hObject, nSoundIndex",
     CallPlayer<&SoundPlayer::GetSoundPlaybackProgress>},
    {"setPlaybackProgress", "", "hObject, nSoundIndex, nValue",
     SetPlayer<&SoundPlayer::SetSoundPlaybackProgress>},
    {"getName", "sName", "hObject, nSoundIndex", Call<GetSoundName>},
    {"enableSpatialization", "", "hObject, bEnable", Call<&SoundController::EnableDistanceAttenuation>,
     "sounds fade with the distance; off at first"},
    {"isSpatializationEnabled", "bYes", "hObject", Call<&SoundController::IsDistanceAttenuationEnabled>},
    {"setSpatializationRolloffFactor", "", "hObject, nFactor",
     Call<&SoundController::SetAttenuationRolloffFactor>},
    {"getSpatializationRolloffFactor", "nFactor", "hObject",
     Call<&SoundController::GetAttenuationRolloffFactor>},
    {"setSpatializationReferenceDistance", "", "hObject, nDistance",
     Call<&SoundController::SetAttenuationReferenceDistance>},
    {"getSpatializationReferenceDistance", "nDistance", "hObject",
     Call<&SoundController::GetAttenuationReferenceDistance>},
    {"playSound", "", "hObject, nSoundIndex",
     [](SoundController& controller, uint32_t sound) { controller.PlaySound(sound, 1, false, 1); }, kInternal,
     "Deprecated..."},
};

}  // namespace

constinit ScriptPackage AIScriptAPI_Sound("sound", kFunctions);

}  // namespace Corvane::EngineCore
