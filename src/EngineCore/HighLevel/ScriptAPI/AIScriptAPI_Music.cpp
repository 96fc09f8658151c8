#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"

#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"
#include "EngineCore/HighLevel/Sound/SceneSoundManager.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

/// Functions ask for the musics of a scene in its place.
static SceneSoundManager* ReadArgument(ArgumentType<SceneSoundManager&>, const ScriptCall& call,
                                       uint32_t& position) {
    const Scene* scene = ReadArgument(ArgumentType<Scene*>(), call, position);
    return scene ? static_cast<SceneSoundManager*>(scene->GetPart(ScenePart::kSound)) : nullptr;
}

namespace {

/// Any music of the game; its name is complete.
bool PlayAdditional(SceneSoundManager& manager, const String& name, float fadeTime) {
    const Ref<SNDMusic> music = ResourceFactory::GetInstance()->Get<SNDMusic>(Resource::kMusic, name);
    if (!music && !name.IsEmpty()) return false;
    manager.SetNextMusicAdditional(music, fadeTime);
    return true;
}

constexpr ScriptFunction kFunctions[] = {
    {"play", "", "hScene, nMusicIndex, nFadeTime", Call<&SceneSoundManager::SetNextMusic>},
    {"pause", "", "hScene, nFadeTime",
     [](SceneSoundManager&, float) { Log::Warning(Log::kScripting, "music.pause : not yet implemented"); },
     kInternal},
    {"stop", "", "hScene, nFadeTime",
     [](SceneSoundManager& manager, float fadeTime) { manager.SetNextMusicAdditional(nullptr, fadeTime); }},
    {"setVolume", "", "hScene, nVolume, nFadeTime", Call<&SceneSoundManager::SetMusicVolume>},
    {"getPlaybackProgress", "nValue", "hScene", Call<&SceneSoundManager::GetCurrentMusicPlaybackProgress>},
    {"playAdditional", "bOK", "hScene, sMusicName, nFadeTime", Call<PlayAdditional>},
    {"enableSpectrumAnalyzer", "", "hScene, bEnable", [](SceneSoundManager&, bool) {}, kInternal},
    {"getSpectrumLevel", "nValue", "hScene, nFrequency", [](SceneSoundManager&, float) { return 0.0f; },
     kInternal},
};

}  // namespace

constinit ScriptPackage AIScriptAPI_Music("music", kFunctions);

}  // namespace Corvane::EngineCore
