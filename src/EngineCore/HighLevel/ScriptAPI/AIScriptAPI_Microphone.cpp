#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"

#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"
#include "EngineCore/LowLevel/Sound/SNDDevice.h"

namespace Corvane::EngineCore {

/// No argument: there is one for all.
template <>
inline constexpr const char* kLetters<SNDDevice> = "";
static SNDDevice* ReadArgument(ArgumentType<SNDDevice&>, const ScriptCall&, uint32_t&) {
    return SNDDevice::GetInstance();
}

namespace {

using CurrentUser = Found<&Game::GetCurrentPlayer>;

void SetSpectrumWidth(SNDDevice& device, uint32_t width) {
    const uint64_t rounded = Math::GetNearestPowerOfTwo(width);
    device.SetAudioCaptureSpectrumLevelCount(uint32_t(std::min<uint64_t>(rounded, SNDSpectrum::kMaxLevels)));
}

bool GetSpectrumLevels(const SNDDevice& device, AIVariable::Table& spectrum) {
    if (!device.IsAudioCaptureSpectrumAnalyzerEnabled()) return false;
    for (uint32_t i = 0; i < device.GetAudioCaptureSpectrumLevelCount(); ++i) {
        AIVariable level;
        level.SetNumberValue(device.GetAudioCaptureSpectrumLevelAt(i));
        spectrum.Add(std::move(level));
    }
    return true;
}

std::optional<uint32_t> GetListenerAt(CurrentUser user, uint32_t index) {
    const Array<uint32_t>& listeners = user->GetSoundDiffusionList();
    if (index >= listeners.GetCount()) return {};
    return listeners[index];
}

constexpr ScriptFunction kFunctions[] = {
    {"setRate", "", "nRate", Call<&SNDDevice::SetAudioCaptureFrequency>},
    {"enable", "bOK", "bEnable", Call<&SNDDevice::EnableAudioCapture>},
    {"getActivityLevel", "nLevel", "", Call<&SNDDevice::GetAudioCaptureActivityLevel>},
    {"enableSpectrumAnalyzer", "bOK", "bEnable", Call<&SNDDevice::EnableAudioCaptureSpectrumAnalyzer>},
    {"setSpectrumWidth", "", "nWidth", Call<SetSpectrumWidth>},
    {"getSpectrumWidth", "nWidth", "", Call<&SNDDevice::GetAudioCaptureSpectrumLevelCount>},
    {"getSpectrumLevels", "bOK", "tSpectrum", Call<GetSpectrumLevels>,
     "adds them to the table; a tone at full volume has 128"},
    {"setRecordingQuality", "", "nQuality", Call<&SNDDevice::SetRecordingQuality>},
    {"startRecordingAsMusic", "bOK", "sMusicName", Call<&SNDDevice::StartRecordingAsMusic>},
    {"stopRecording", "", "", Call<&SNDDevice::StopRecording>},
    {"startDiffusion", "bOK", "", Call<&SNDDevice::StartRecordingAsStream>},
    {"stopDiffusion", "", "", Call<&SNDDevice::StopRecording>},
    {"addUserToDiffusionList", "bOK", "nUserID",
     CallAs<&GamePlayer::AddUserToSoundDiffusionList, bool(CurrentUser, uint32_t)>},
    {"removeUserFromDiffusionList", "", "nUserID",
     CallAs<&GamePlayer::RemoveUserFromSoundDiffusionList, void(CurrentUser, uint32_t)>},
    {"isUserInDiffusionList", "bYes", "nUserID",
     [](CurrentUser user, uint32_t id) {
         return user->GetSoundDiffusionList().Search(id) != Array<uint32_t>::kNone;
     }},
    {"emptyDiffusionList", "", "", CallAs<&GamePlayer::EmptySoundDiffusionList, void(CurrentUser)>},
    {"getDiffusionListUserCount", "nCount", "",
     [](CurrentUser user) { return user->GetSoundDiffusionList().GetCount(); }},
    {"getDiffusionListUserIDAt", "nUserID", "nIndex", Call<GetListenerAt>},
};

}  // namespace

constinit ScriptPackage AIScriptAPI_Microphone("microphone", kFunctions);

}  // namespace Corvane::EngineCore
