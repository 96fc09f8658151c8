#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"

#include <bit>

#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/Game/GameOptions.h"
#include "EngineCore/HighLevel/Model/ObjectModelFactory.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/HighLevel/ScriptAPI/AIModelFunctions.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"
#include "EngineCore/HighLevel/Services/EngineServices.h"
#include "EngineCore/HighLevel/Terrain/Terrain.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Graphics/GFXRenderTarget.h"

namespace Corvane::EngineCore {

namespace {

/// The user at this device. Without one the body is not called.
struct CurrentUser {
    static constexpr const char* kLetters = "";
    GamePlayer* user;

    GamePlayer* operator->() const { return user; }
};
std::optional<CurrentUser> ReadArgument(ArgumentType<CurrentUser>, const ScriptCall&, uint32_t&) {
    const Game* game = EngineServices::GetInstance()->GetCurrentGame();
    GamePlayer* user = game ? game->GetCurrentPlayer() : nullptr;
    if (!user) return {};
    return CurrentUser{user};
}

String GetPackDirectory(const Game& game) {
    String path = game.GetPackDirectory();
    path.Replace("\\", "/");
    return path.TrimRight("/");
}

GamePlayer* GetUserAt(const Game& game, uint32_t index) {
    return index < game.GetPlayers().GetCount() ? game.GetPlayers().GetValueAt(index).Get() : nullptr;
}

// The current user's scene.

/// Those in folders need not be in the game's own list.
Scene* FindScene(Game& game, const String& name) {
    if (name.Contains("/")) game.AddReferencedScene(name, 3);
    return game.GetReferencedScene(name);
}

bool SetScene(Game& game, const String& name, std::optional<const char*> streamingURL,
              const ScriptCall& call) {
    const Ref<Scene> scene = FindScene(game, name), oldScene = game.GetCurrentPlayerScene();
    if (scene && scene == oldScene) {
        call.Hint(
            "did nothing: to begin the current scene anew, leave it by \"\" and enter it a frame later");
        return true;
    }
    Log::MessageF(Log::kScripting, "Changing current user scene to : '%s'", name.GetText());
    if (!scene && !name.IsEmpty()) {
        Log::WarningF(Log::kScripting, "The game has no scene '%s' : it must be one of its referenced scenes",
                      name.GetText());
    }
    if (oldScene) game.UnloadReferencedScene(oldScene->GetID());
    const bool isThere = scene && scene->Load();
    game.SetCurrentPlayerScene(isThere ? scene.Get() : nullptr);
    Terrain* terrain = isThere ? scene->GetTerrain() : nullptr;
    if (terrain && streamingURL) terrain->SetDatasURL(*streamingURL);
    return isThere;
}

bool StartPreloading(Game& game, const String& name, const ScriptCall& call) {
    Scene* scene = FindScene(game, name);
    if (!scene) call.Hint("did nothing: the game has no scene of that name");
    if (!scene || scene == game.GetCurrentPlayerScene()) return scene != nullptr;
    if (!game.StartCurrentPlayerScenePreloading(scene)) return false;
    Log::MessageF(Log::kScripting, "Preloading current user scene : '%s'", name.GetText());
    return true;
}

String GetSceneName(const Game& game) {
    return game.GetCurrentPlayerScene() ? game.GetCurrentPlayerScene()->GetName() : String();
}

Object* GetTaggedObject(const Game& game, const String& tag) {
    const Scene* scene = game.GetCurrentPlayerScene();
    const Ref<Object>* object = scene ? scene->GetObjectTags().Get(tag) : nullptr;
    return object ? object->Get() : nullptr;
}

void SetActiveCamera(CurrentUser user, Object& camera) {
    if (camera.HasType(Object::kTypeCamera)) user->SetActiveCamera(&camera);
}

// The screen, as the user sees it.

bool IsScreenUpright() {
    return !GFXDevice::GetInstance()->GetViewportRotation().IsOnItsSide();
}

/// In pixels; 0 without a picture.
Vector2 GetViewportSize() {
    const GFXRenderTarget* target = GFXDevice::GetInstance()->GetRenderTarget();
    if (!target) return {};
    const Vector2 size(target->GetWidth() * target->viewportScale.x,
                       target->GetHeight() * target->viewportScale.y);
    return IsScreenUpright() ? size : Vector2(size.y, size.x);
}

float GetViewportAspectRatio() {
    const Vector2 size = GetViewportSize();
    return size.x > 0 && size.y > 0 ? size.x / size.y : 1;
}

template <bool kToTexture>
bool TakeScreenshot(Game& game, const String& name, uint16_t width, uint16_t height) {
    if (!IsScreenUpright()) std::swap(width, height);
    return game.TakeScreenshot(name, kToTexture, width, height);
}

// Options are 32-bit words.

bool IsFloatOption(uint32_t option) {
    return option == kOptionTexturesMipmapBias || option == kOptionStereoscopic3DSeparation ||
           option == kOptionStereoscopic3DConvergence;
}

void SetOption(Game& game, uint32_t option, float value) {
    const uint32_t word = IsFloatOption(option)             ? std::bit_cast<uint32_t>(value)
                          : option == kOptionNetworkStreams ? uint32_t(TruncateTo<int32_t>(value))
                                                            : TruncateTo<uint32_t>(value);
    game.SetOption(option, word, true);
}

float GetOption(const Game& game, uint32_t option) {
    const uint32_t word = game.GetOption(option);
    if (IsFloatOption(option)) return std::bit_cast<float>(word);
    return option == kOptionNetworkStreams ? float(int32_t(word)) : float(word);
}

// The current user's environment: what a game keeps from one time to the next.

void SetVariable(CurrentUser user, const String& name, AnyArgument value) {
    AIVariable* variable = user->AddEnvironmentVariable(name);
    if (!variable) return;
    switch (value.GetType()) {
        case ScriptCall::kNumber:
            return variable->SetNumberValue(value.Get<float>());
        case ScriptCall::kText:
            return variable->SetStringValue(value.Get<String>());
        case ScriptCall::kBoolean:
            return variable->SetBooleanValue(value.Get<bool>());
        default:
            Log::Warning(Log::kScripting,
                         "application.setCurrentUserEnvironmentVariable : invalid variable type.");
            value.call.Hint("did nothing: only numbers, texts and booleans can be saved");
    }
}

const AIVariable* GetVariable(CurrentUser user, const String& name) {
    return user->GetEnvironment().Get(name);
}
String GetVariableNameAt(CurrentUser user, uint32_t index) {
    return index < user->GetEnvironment().GetCount() ? user->GetEnvironment().GetKeyAt(index) : String();
}
uint16_t GetVariableStatus(CurrentUser user, const String& name) {
    constexpr uint16_t kStatusNone = 1;
    const AIVariable* variable = GetVariable(user, name);
    return variable ? variable->GetStatus() : kStatusNone;
}

void UnsetVariables(CurrentUser user, const String& pattern) {
    if (!pattern.Contains("*")) return user->RemoveEnvironmentVariable(pattern);
    for (uint32_t i = user->GetEnvironment().GetCount(); i-- > 0;) {
        if (user->GetEnvironment().GetKeyAt(i).Match(pattern.GetText())) user->RemoveEnvironmentVariableAt(i);
    }
}

void SetEnvironmentURL(Game& game, const String& url) {
    game.SetCurrentPlayerEnvironmentURL(url);
    game.SetCurrentPlayerEnvironmentMethod(1);
}

/// Files can always be written here.
constexpr auto CheckLocalStorage = [] { return true; };

/// A method of the current user.
template <auto kMethod, typename Argument>
constexpr auto SetUser = [](CurrentUser user, Argument value) { (user.user->*kMethod)(value); };
template <auto kMethod>
constexpr auto GetFromUser = [](CurrentUser user) { return (user.user->*kMethod)(); };
/// A method of the game's frame timer.
template <auto kMethod>
constexpr auto GetTime = [](const Game& game) { return (game.GetFrameTimer().*kMethod)(); };
template <auto kMethod, typename T = float>
constexpr auto SetTime = [](Game& game, T value) { (game.GetFrameTimer().*kMethod)(value); };

constexpr ScriptFunction kFunctions[] = {
    {"getName", "sName", "", Call<&Game::GetName>},
    {"getPackDirectory", "sDirectory", "", Call<GetPackDirectory>},
    {"flushAIEvents", "", "", [](Game& game) { game.GetMessageManager()->FlushAIMessages(); }},
    {"getUserCount", "nCount", "", [](const Game& game) { return game.GetPlayers().GetCount(); }},
    {"getUserAt", "hUser", "nIndex", Call<GetUserAt>},
    {"getUser", "hUser", "nID", Call<&Game::GetPlayer>},
    {"getCurrentUser", "hUser", "", Call<&Game::GetCurrentPlayer>},
    {"getCurrentUserScene", "hScene", "", Call<&Game::GetCurrentPlayerScene>},
    {"getCurrentUserSceneName", "sName", "", Call<GetSceneName>},
    {"setCurrentUserScene", "bOK", "sName, sStreamingURL=\"\"", Call<SetScene>,
     "to begin the current one anew, leave it by \"\" and enter it a frame later"},
    {"getCurrentUserSceneTaggedObject", "hObject", "sObjectTag", Call<GetTaggedObject>},
    {"getCurrentUserAIVariable", "vValue", "sAIModel, sVariable",
     [](CurrentUser user, const String& model, const String& variable) {
         return GetAIVariable(*user->GetAIController(), model, variable);
     }},
    {"setCurrentUserAIVariable", "bOK", "sAIModel, sVariable, vValue",
     [](CurrentUser user, const String& model, const String& variable, AnyArgument value) {
         return SetAIVariable(*user->GetAIController(), model, variable, value);
     }},
    {"getCurrentUserAIState", "sState", "sAIModel",
     [](CurrentUser user, const String& model) { return GetAIState(*user->GetAIController(), model); }},
    {"playOverlayExternalMovie", "bOK", "sPath", Call<&Game::PlayOverlayExternalMovie>},
    {"playOverlayMovie", "bOK", "sName",
     [](Game& game, const String& name) { return game.PlayOverlayMovie(name); }},
    {"stopOverlayMovie", "", "", Call<&Game::StopOverlayMovie>},
    {"isOverlayMoviePlaying", "bYes", "",
     [](const Game& game) { return !game.GetOverlayMovieName().IsEmpty(); }},
    {"startCurrentUserScenePreloading", "bOK", "sName", Call<StartPreloading>},
    {"getCurrentUserScenePreloadingStatus", "nStatus", "", Call<&Game::GetCurrentPlayerScenePreloadingStatus>,
     "0 to 1, or -1 when nothing is preloaded"},
    {"forceModelToStayLoaded", "", "sModelName, bForce", Call<&Game::ForceObjectModelToBeLoaded>},
    {"forceResourceToStayLoaded", "", "sResourceName, kResourceType, bForce",
     [](Game& game, const String& name, Resource::Type type, bool force) {
         game.ForceResourceToBeLoaded(type, name, force);
     }},
    {"isModelLoaded", "bLoaded", "sModelName",
     [](const String& name) { return ObjectModel::GetFactory()->SearchObjectModel(name) != nullptr; }},
    {"isResourceLoaded", "bLoaded", "sResourceName, kResourceType",
     [](const String& name, Resource::Type type) {
         return ResourceFactory::GetInstance()->SearchResource(type, name) != nullptr;
     }},
    {"getCurrentUserMainCamera", "hObject", "", GetFromUser<&GamePlayer::GetMainCamera>},
    {"getCurrentUserActiveCamera", "hObject", "", GetFromUser<&GamePlayer::GetActiveCamera>},
    {"setCurrentUserActiveCamera", "", "hCamera", Call<SetActiveCamera>},
    {"resetCurrentUserActiveCamera", "", "", [](CurrentUser user) { user->SetActiveCamera(nullptr); }},
    {"getCurrentUserViewportAspectRatio", "nValue", "", Call<GetViewportAspectRatio>},
    {"getCurrentUserViewportWidth", "nValue", "", [] { return GetViewportSize().x; }},
    {"getCurrentUserViewportHeight", "nValue", "", [] { return GetViewportSize().y; }},
    {"saveCurrentUserViewportToTexture", "bOK", "sTextureName, nWidth, nHeight", Call<TakeScreenshot<true>>,
     "with the interface; after a new start, cache.getFileStatus ( \"Name.tga\" ) brings it back"},

    {"getCurrentUserEnvironmentVariableCount", "nCount", "",
     [](CurrentUser user) { return user->GetEnvironment().GetCount(); }},
    {"getCurrentUserEnvironmentVariableNameAt", "sName", "nIndex", Call<GetVariableNameAt>},
    {"setCurrentUserEnvironmentVariable", "", "sName, vValue", Call<SetVariable>},
    {"getCurrentUserEnvironmentVariable", "vValue", "sName", Call<GetVariable>},
    {"unsetCurrentUserEnvironmentVariable", "", "sName", Call<UnsetVariables>},
    {"clearCurrentUserEnvironment", "", "", [](CurrentUser user) { user->RemoveAllEnvironmentVariables(); }},
    {"saveCurrentUserEnvironment", "bOK", "", Call<&Game::SaveCurrentPlayerEnvironment>,
     "under the name that it has: setCurrentUserEnvironmentName gives it another"},
    {"setCurrentUserEnvironmentName", "", "sName", SetUser<&GamePlayer::SetEnvironmentName, const String&>},
    {"getCurrentUserEnvironmentName", "sName", "", GetFromUser<&GamePlayer::GetEnvironmentName>},
    {"setCurrentUserEnvironmentTitle", "", "sTitle",
     SetUser<&GamePlayer::SetEnvironmentTitle, const String&>},
    {"setCurrentUserEnvironmentDescription", "", "sDescription",
     SetUser<&GamePlayer::SetEnvironmentDescription, const String&>},
    {"loadCurrentUserEnvironment", "bOK", "sName", Call<&Game::LoadCurrentPlayerEnvironment>,
     "variables that it doesn't have stay as they are: clear them first"},
    {"getCurrentUserEnvironmentVariableStatus", "nStatus", "sName", Call<GetVariableStatus>, Else<1>},
    {"saveCurrentUserEnvironmentVariable", "", "sName",
     [](Game& game, const String& name) { game.SaveCurrentPlayerEnvironmentVariable(name); }},
    {"loadCurrentUserEnvironmentVariable", "", "sName",
     [](Game& game, const String& name) { game.LoadCurrentPlayerEnvironmentVariable(name); }},
    {"setCurrentUserEnvironmentURL", "", "sURL", Call<SetEnvironmentURL>,
     "of a server that keeps environments; set it before they are loaded"},
    {"getCurrentUserEnvironmentURL", "sURL", "", Call<&Game::GetCurrentPlayerEnvironmentURL>},
    {"checkCurrentUserEnvironmentLocalStorageDevice", "bOK", "", CheckLocalStorage},
    {"checkCurrentUserEnvironmentLocalStorageSpace", "bOK", "", CheckLocalStorage},
    {"checkCurrentUserEnvironmentLocalStorageWriteAccess", "bOK", "", CheckLocalStorage},
    {"checkCurrentUserEnvironmentLocalStorageExistence", "bOK", "", CheckLocalStorage},
    {"checkCurrentUserEnvironmentLocalStorageValidity", "bOK", "", CheckLocalStorage},

    {"getLastFrameTime", "nTime", "", GetTime<&FrameTimer::GetLastFrameTime>},
    {"getAverageFrameTime", "nTime", "", GetTime<&FrameTimer::GetAverageFrameTime>},
    {"setMinFrameTime", "", "nTime", SetTime<&FrameTimer::SetMinFrameTime>},
    {"setMaxFrameTime", "", "nTime", SetTime<&FrameTimer::SetMaxFrameTime>,
     "1 at most; also limits what setFrameTimeFactor makes of a frame"},
    {"getTotalFrameTime", "nTime", "", GetTime<&FrameTimer::GetTotalFrameTime>},
    {"resetTotalFrameTime", "", "nInitialTime", SetTime<&FrameTimer::SetTotalFrameTime>},
    {"resetAverageFrameTime", "", "nSampleCount",
     SetTime<&FrameTimer::ResetAverageFrameTimeSampleQueue, uint32_t>},
    {"getFrameTimeFactor", "nFactor", "", GetTime<&FrameTimer::GetFrameTimeFactor>, Else<1>},
    {"setFrameTimeFactor", "", "nFactor", SetTime<&FrameTimer::SetFrameTimeFactor>},
    {"setOption", "", "kOption, nValue", Call<SetOption>},
    {"getOption", "nValue", "kOption", Call<GetOption>},
    {"restart", "", "", Call<&Game::RestartNextFrame>},
    {"quit", "", "", Call<&Game::StopNextFrame>},

    {"getCurrentUserMainObject", "hObject", "", GetFromUser<&GamePlayer::GetMainObject>, kInternal},
    {"removeCurrentUserEnvironmentVariable", "", "sName", Call<UnsetVariables>, kInternal},
    {"saveCurrentUserScreen", "", "sFileName, nWidth, nHeight",
     [](Game& game, const String& name, uint16_t width, uint16_t height) {
         TakeScreenshot<false>(game, name, width, height);
     },
     kInternal},
    {"registerNativePlugin", "bOK", "sFilePath", Call<&Game::RegisterNativePlugin>, kInternal},
};

constexpr const char* kOnlyKept = "is kept, but changes nothing";

constexpr ScriptConstant kConstants[] = {
    {"kStatusSaving", 3},
    {"kStatusLoading", 2},
    {"kStatusReady", 0},
    {"kStatusNone", 1},
    {"kOptionFullscreen", kOptionFullscreen},
    {"kOptionTexturesQuality", kOptionTexturesQuality, kOnlyKept},
    {"kOptionDynamicShadowsQuality", kOptionDynamicShadowsQuality, "0 to 5"},
    {"kOptionSwapInterval", kOptionSwapInterval, kOnlyKept},
    {"kOptionTerrainsQuality", kOptionTerrainsQuality, "0 to 4"},
    {"kOptionNetworkStreams", kOptionNetworkStreams, "downloads at a time, 1 to 8; 1 at first"},
    {"kOptionShadersQuality", kOptionShadersQuality, kOnlyKept},
    {"kOptionViewportRotation", kOptionViewportRotation},
    {"kOptionAutomaticVirtualKeyboard", kOptionAutomaticVirtualKeyboard},
    {"kOptionFullscreenWidth", kOptionFullscreenWidth},
    {"kOptionFullscreenHeight", kOptionFullscreenHeight},
    {"kOptionDynamicShadowsBufferCount", kOptionDynamicShadowsBufferCount},
    {"kOptionDynamicShadowsBufferSize", kOptionDynamicShadowsBufferSize},
    {"kOptionDynamicShadowsScreenSpaceBlur", kOptionDynamicShadowsScreenSpaceBlur},
    {"kOptionDynamicShadowsPCFSampleCount", kOptionDynamicShadowsPCFSampleCount},
    {"kOptionDynamicShadowsConstantSampling", kOptionDynamicShadowsConstantSampling},
    {"kOptionHardwareOcclusion", kOptionHardwareOcclusion},
    {"kOptionAudioMasterVolume", kOptionAudioMasterVolume, ByteUnit::kName},
    {"kOptionTexturesAnisotropyLevel", kOptionTexturesAnisotropyLevel},
    {"kOptionTexturesMipmapBias", kOptionTexturesMipmapBias, kOnlyKept},
    {"kOptionRenderingEnabled", kOptionRenderingEnabled},
    {"kOptionNetworkStreamsUseBrowser", kOptionNetworkStreamsUseBrowser, kOnlyKept},
    {"kOptionMaxEventBouncesPerFrame", kOptionMaxEventBouncesPerFrame},
    {"kOptionPrioritizeEventBounces", kOptionPrioritizeEventBounces},
    {"kOptionDumpShaders", kOptionDumpShaders, kInternal},
    {"kOptionStereoscopic3DMode", kOptionStereoscopic3DMode},
    {"kOptionStereoscopic3DSeparation", kOptionStereoscopic3DSeparation},
    {"kOptionStereoscopic3DConvergence", kOptionStereoscopic3DConvergence},
    {"kResourceTypeAnimBank", Resource::kAnimBank},
    {"kResourceTypeFont", Resource::kFont},
    {"kResourceTypeHUD", Resource::kHUDTemplate},
    {"kResourceTypeMaterial", Resource::kMaterial},
    {"kResourceTypeMesh", Resource::kMesh},
    {"kResourceTypeParticle", Resource::kParticleSystem},
    {"kResourceTypePixelMap", Resource::kPixelMap},
    {"kResourceTypeSoundBank", Resource::kSoundBank},
    {"kResourceTypeTexture", Resource::kTexture},
    {"kResourceTypeTextureClip", Resource::kTextureClip},
    {"kResourceTypeTrail", Resource::kPolygonTrail},
};
constexpr PublicConstants kPublicConstants(kConstants);

}  // namespace

constinit ScriptPackage AIScriptAPI_Application("application", kFunctions, kConstants);

}  // namespace Corvane::EngineCore

constinit const VRNX::AIConstants VRNX::application = Corvane::EngineCore::kPublicConstants;
