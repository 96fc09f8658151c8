#include "Platform/VRNClient.h"

#include <GLES2/gl2.h>
#include <SDL.h>

#include <filesystem>

#include "ClientCore/Engine/ClientEngine.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Graphics/GFXPixelMap.h"
#include "EngineCore/LowLevel/Input/INPDevice.h"
#include "EngineCore/LowLevel/Movie/MOVPlayer.h"
#include "EngineCore/LowLevel/Sound/SNDDevice.h"
#include "EngineCore/LowLevel/Video/DVProcessor.h"
#include "EngineCore/LowLevel/Video/VIDDevice.h"
#include "EngineCore/LowLevel/Video/WEBBrowser.h"
#include "Platform/EngineScope.h"
#include "Platform/Host/Host.h"
#include "Platform/PlayerWindow.h"

using namespace Corvane;
using namespace Corvane::ClientCore;
using namespace Corvane::EngineCore;

namespace {

// Not destroyed by themselves: a program may exit in the middle of a frame.
ClientEngine* s_client = nullptr;
PlayerWindow* s_window = nullptr;

AIVariable ToVariable(const VRNClient_Value& value) {
    AIVariable variable;
    if (value.type == VRNCLIENT_NUMBER) variable.SetNumberValue(value.number);
    if (value.type == VRNCLIENT_STRING) variable.SetStringValue(value.string);
    if (value.type == VRNCLIENT_BOOLEAN) variable.SetBooleanValue(value.number != 0);
    return variable;
}

/// Refers to the variable's text.
VRNClient_Value ToValue(const AIVariable& variable) {
    switch (variable.GetType()) {
        case AIVariable::kNumber:
            return {VRNCLIENT_NUMBER, variable.GetNumberValue(), nullptr};
        case AIVariable::kString:
            return {VRNCLIENT_STRING, 0, variable.GetStringValue().GetText()};
        case AIVariable::kBoolean:
            return {VRNCLIENT_BOOLEAN, float(variable.GetBooleanValue()), nullptr};
        default:
            return {VRNCLIENT_NIL, 0, nullptr};
    }
}

GameManager::Arguments ToArguments(const VRNClient_Value* values, unsigned count) {
    GameManager::Arguments arguments;
    for (unsigned i = 0; values && i < count; ++i) arguments.Add(ToVariable(values[i]));
    return arguments;
}

GamePlayer* GetCurrentPlayer() {
    const Game* game = s_client ? s_client->GetGame() : nullptr;
    return game ? game->GetCurrentPlayer() : nullptr;
}

GFXPixelMap* GetPixelMap(const char* name) {
    if (!s_client || !s_client->GetGame()) return nullptr;
    return static_cast<GFXPixelMap*>(Resource::GetFactory()->SearchResource(Resource::kPixelMap, name));
}

void SaveWithoutDisplay() {
    // The window's context has gone with it.
    EngineScope::ForgetContext();
    const EngineScope scope;
    s_client->EndGame();
}

}  // namespace

bool VRNClient_Init(const char* dataPath) {
    if (s_client) return false;
    // SDL would keep a program from ending that doesn't read its events. The player's window has its own way.
    SDL_SetHintWithPriority(SDL_HINT_NO_SIGNAL_HANDLERS, "1", SDL_HINT_DEFAULT);
    const EngineScope scope;
    // The program may go to another folder later.
    std::error_code error;
    const std::filesystem::path folder =
        std::filesystem::absolute(dataPath && *dataPath ? dataPath : "./", error);
    Kernel::SetDeviceCreator(Kernel::kInputDevice, INPDevice::Create);
    Kernel::SetDeviceCreator(Kernel::kSoundDevice, SNDDevice::Create);
    Kernel::SetDeviceCreator(Kernel::kMoviePlayer, MOVPlayer::Create);
    Kernel::SetDeviceCreator(Kernel::kVideoDevice, VIDDevice::Create);
    Kernel::SetDeviceCreator(Kernel::kCameraZoneTracker, DVProcessor::Create);
    Kernel::SetDeviceCreator(Kernel::kWebView, WEBBrowser::Create);
    auto client = std::make_unique<ClientEngine>();
    if (client->Init(error ? dataPath : folder.c_str())) s_client = client.release();
    return s_client != nullptr;
}

void VRNClient_Shutdown() {
    if (s_window) s_window->Hide();
    // The window's context must outlive what the engine has made in it.
    if (s_client) {
        const EngineScope scope;
        s_client->Shutdown();
    }
    EngineScope::ForgetContext();
    Host::SetDisplayLossHandler(nullptr);
    delete std::exchange(s_window, nullptr);
    delete std::exchange(s_client, nullptr);
    Log::SetCallback(nullptr);
}

bool VRNClient_OpenWindow(const char* title, int width, int height) {
    if (!s_client || s_window) return false;
    const Surroundings host = Surroundings::Get();
    std::unique_ptr<Host::Window> window = Host::Window::Open(title, width, height);
    if (!window) {
        s_client->Fail(MessageTable::kNoWindow, SDL_GetError());
        return false;
    }
    EngineScope::TakeContext();
    s_window = new PlayerWindow(*s_client, std::move(window));
    Host::SetDisplayLossHandler(SaveWithoutDisplay);
    if (host.context) host.Apply();
    return true;
}

void VRNClient_SetGraphicContainer(void* container, int left, int top, int right, int bottom) {
    if (!s_client) return;
    if (EngineScope::IsNew(container)) {
        // What the engine has made in the old context can't follow.
        const EngineScope scope;
        s_client->SetGraphicContainer({});
    }
    if (!container) return EngineScope::ForgetContext();
    if (EngineScope::IsNew(container)) EngineScope::TakeContext();
    const EngineScope scope;
    s_client->SetGraphicContainer({container, left, top, right, bottom});
}

void VRNClient_SetInputContainer(void* container, int left, int top, int right, int bottom) {
    if (s_client) s_client->SetInputContainer({container, left, top, right, bottom});
}

void VRNClient_SetFullscreen(bool fullscreen) {
    if (s_client) s_client->SetFullscreen(fullscreen);
}

void VRNClient_SetClientType(int type) {
    if (s_client) s_client->SetClientType(type);
}

bool VRNClient_SetOption(const char* name, const char* value) {
    const EngineScope scope;
    return s_client && s_client->SetOption(name, value);
}

void VRNClient_SetGameOption(unsigned option, unsigned value) {
    const EngineScope scope;
    if (s_client) s_client->SetGameOption(option, value);
}

void VRNClient_SetOpenURLCallback(VRNClient_OpenURLCallback callback, void* userData) {
    if (!s_client) return;
    auto& openURL = s_client->GetHostCallbacks().openURL;
    openURL = nullptr;
    if (!callback) return;
    openURL = [=](const String& url, const String& target) {
        const HostScope scope;
        callback(url.GetText(), target.GetText(), userData);
    };
}

void VRNClient_SetOverlayMovieCallbacks(VRNClient_PlayOverlayMovieCallback play,
                                        VRNClient_StopOverlayMovieCallback stop, void* userData) {
    if (!s_client) return;
    ClientEngine::HostCallbacks& callbacks = s_client->GetHostCallbacks();
    callbacks.playOverlayMovie = nullptr;
    callbacks.stopOverlayMovie = nullptr;
    if (play) {
        callbacks.playOverlayMovie = [=](const String& path) {
            const HostScope scope;
            return play(path.GetText(), userData);
        };
    }
    if (stop) {
        callbacks.stopOverlayMovie = [=] {
            const HostScope scope;
            stop(userData);
        };
    }
}

void VRNClient_SetLogCallback(VRNClient_LogCallback callback, void* userData) {
    if (callback)
        Log::SetCallback([=](int category, const char* text) {
            const HostScope scope;
            callback(category, text, userData);
        });
    else
        Log::SetCallback(nullptr);
}

bool VRNClient_IsLogTrouble() {
    return Log::IsTrouble();
}

void VRNClient_LoadPack(const char* packURI, const char* startUpPackURI, const char* startUpConfigURI) {
    if (s_client) s_client->LoadPack(packURI, startUpPackURI, startUpConfigURI);
}

bool VRNClient_RunOneFrame() {
    if (!s_client) return false;
    // The program may have its window from elsewhere, and not know SDL's events.
    if (!s_window) SDL_PumpEvents();
    const EngineScope scope;
    if (s_window) s_window->Update();
    // What has gone wrong in the program's own drawing says nothing about the player's.
    if (SDL_GL_GetCurrentContext()) glGetError();
    return s_client->RunOneFrame();
}

float VRNClient_GetLoadingProgress() {
    return s_client ? s_client->GetLoadingProgress() : 1;
}

bool VRNClient_Stopped() {
    return !s_client || s_client->IsStopped();
}

const char* VRNClient_GetError() {
    return s_client && !s_client->GetError().IsEmpty() ? s_client->GetError().GetText() : nullptr;
}

void VRNClient_Stop() {
    if (s_client) s_client->Stop();
}

void VRNClient_Pause(bool paused) {
    const EngineScope scope;
    if (s_client) s_client->Pause(paused);
}

void VRNClient_SendEvent(const char* aiModel, const char* event, const VRNClient_Value* arguments,
                         unsigned argumentCount) {
    if (s_client) s_client->GetGameManager().SendEvent(aiModel, event, ToArguments(arguments, argumentCount));
}

void VRNClient_SetEventCallback(const char* aiModel, const char* event, VRNClient_EventCallback callback,
                                void* userData) {
    if (!s_client) return;
    GameManager::EventHook hook;
    if (callback) {
        hook = [=](const GameManager::Arguments& arguments) {
            std::vector<VRNClient_Value> values;
            for (const AIVariable& argument : arguments) values.push_back(ToValue(argument));
            const HostScope scope;
            return callback(values.data(), unsigned(values.size()), userData);
        };
    }
    s_client->GetGameManager().SetEventHook(aiModel, event, std::move(hook));
}

void VRNClient_CallHUDAction(const char* tag, const VRNClient_Value* arguments, unsigned argumentCount) {
    if (s_client) s_client->GetGameManager().CallHUDAction(tag, ToArguments(arguments, argumentCount));
}

bool VRNClient_IsVirtualKeyboardNeeded() {
    return s_client && s_client->IsVirtualKeyboardNeeded();
}

unsigned char* VRNClient_LockPixelMap(const char* name, unsigned* width, unsigned* height) {
    const EngineScope scope;
    GFXPixelMap* map = GetPixelMap(name);
    if (!map || !map->Lock()) return nullptr;
    if (width) *width = map->GetWidth();
    if (height) *height = map->GetHeight();
    return reinterpret_cast<unsigned char*>(map->SharePixels());
}

void VRNClient_UnlockPixelMap(const char* name) {
    const EngineScope scope;
    if (GFXPixelMap* map = GetPixelMap(name)) map->Unlock();
}

bool VRNClient_SetEnvironmentVariable(const char* name, VRNClient_Value value) {
    GamePlayer* user = GetCurrentPlayer();
    if (user) user->SetEnvironmentVariable(name, ToVariable(value));
    return user != nullptr;
}

VRNClient_Value VRNClient_GetEnvironmentVariable(const char* name) {
    static std::string s_text;
    GamePlayer* user = GetCurrentPlayer();
    const AIVariable* variable = user ? user->GetEnvironment().Get(name) : nullptr;
    VRNClient_Value value = ToValue(variable ? *variable : AIVariable());
    if (value.string) value.string = (s_text = variable->GetStringValue().GetText()).c_str();
    return value;
}

bool VRNClient_SaveEnvironment(const char* name) {
    GamePlayer* user = GetCurrentPlayer();
    return user && s_client->GetGameManager().GetEnvironments().Save(user, name);
}

bool VRNClient_LoadEnvironment(const char* name) {
    return GetCurrentPlayer() && s_client->GetGame()->LoadCurrentPlayerEnvironment(name);
}
