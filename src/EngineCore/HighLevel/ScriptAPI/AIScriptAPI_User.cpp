#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"

#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/HighLevel/ScriptAPI/AIModelFunctions.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

/// In this package the AI models are those of a user.
static AIController* ReadArgument(ArgumentType<AIController&>, const ScriptCall& call, uint32_t& position) {
    GamePlayer* user = ReadArgument(ArgumentType<GamePlayer*>(), call, position);
    return user ? user->GetAIController() : nullptr;
}

namespace {

String GetSceneName(const GamePlayer& user) {
    const Game::ReferencedScene* reference =
        user.GetGame()->GetReferencedScenes().Get(user.GetCurrentSceneID());
    return reference ? reference->scene->GetName() : String();
}

void SendEvent(Game& game, GamePlayer& user, const char* model, const char* event, MoreArguments arguments) {
    BeginEvent(game, event, arguments, Log::Warning).SendAIMessage(&user, model, MessageManager::kUserEvent);
}
void PostEvent(Game& game, GamePlayer& user, float delay, const char* model, const char* event,
               MoreArguments arguments) {
    BeginEvent(game, event, arguments, Log::Warning)
        .PostAIMessage(&user, model, MessageManager::kUserEvent, delay);
}

/// Those of other users are at their devices.
template <Object* (GamePlayer::*kGetObject)() const>
constexpr auto GetLocal =
    [](const GamePlayer& user) { return user.IsLocal() ? (user.*kGetObject)() : nullptr; };

constexpr ScriptFunction kFunctions[] = {
    {"getSceneName", "sName", "hUser", Call<GetSceneName>},
    {"isLocal", "bLocal", "hUser", Call<&GamePlayer::IsLocal>},
    {"getID", "nID", "hUser", Call<&GamePlayer::GetID>},
    {"sendEvent", "", "hUser, sAIModel, sEvent, ...", Call<SendEvent>},
    {"postEvent", "", "hUser, nDelay, sAIModel, sEvent, ...", Call<PostEvent>},
    {"setLocalSoundSourceObject", "", "hUser, hObject", Call<&GamePlayer::SetSoundSourceObject>},
    {"getLocalSoundSourceObject", "hObject", "hUser", Call<&GamePlayer::GetSoundSourceObject>},
    {"setLocalSoundSourceRolloffFactor", "", "hUser, nFactor",
     Call<&GamePlayer::SetSoundSourceRolloffFactor>},
    {"getLocalSoundSourceRolloffFactor", "nFactor", "hUser", Call<&GamePlayer::GetSoundSourceRolloffFactor>},
    {"setLocalSoundSourceReferenceDistance", "", "hUser, nDistance",
     Call<&GamePlayer::SetSoundSourceReferenceDistance>},
    {"getLocalSoundSourceReferenceDistance", "nDistance", "hUser",
     Call<&GamePlayer::GetSoundSourceReferenceDistance>},
    {"getAIModelCount", "nCount", "hUser", Call<GetAIModelCount>},
    {"getAIModelNameAt", "sName", "hUser, nIndex", Call<GetAIModelNameAt>},
    {"hasAIModel", "bYes", "hUser, sAIModel", Call<HasAIModel>},
    {"hasAIEventHandler", "bYes", "hUser, sAIModel, sHandler", Call<HasAIEventHandler>},
    {"getMainCamera", "", "", GetLocal<&GamePlayer::GetMainCamera>, kInternal},
    {"getMainObject", "", "", GetLocal<&GamePlayer::GetMainObject>, kInternal},
};

}  // namespace

constinit ScriptPackage AIScriptAPI_User("user", kFunctions);

}  // namespace Corvane::EngineCore
