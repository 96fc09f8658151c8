#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"

#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"

namespace Corvane::EngineCore {

// Every Lua state gets the first package at once, of the others what its models use. The order is that in
// which tools list the packages: by name, but "camera" before "cache".
static constexpr ScriptPackage* kPackages[] = {
    &AIScriptAPI_AI,           //
    &AIScriptAPI_Animation,    //
    &AIScriptAPI_Application,  //
    &AIScriptAPI_Camera,       //
    &AIScriptAPI_Cache,        //
    &AIScriptAPI_Debug,        //
    &AIScriptAPI_Dynamics,     //
    &AIScriptAPI_Group,        //
    &AIScriptAPI_HashTable,    //
    &AIScriptAPI_HUD,          //
    &AIScriptAPI_Input,        //
    &AIScriptAPI_Light,        //
    &AIScriptAPI_Log,          //
    &AIScriptAPI_Math,         //
    &AIScriptAPI_Mesh,         //
    &AIScriptAPI_Microphone,   //
    &AIScriptAPI_Music,        //
    &AIScriptAPI_Navigation,   //
    &AIScriptAPI_Network,      //
    &AIScriptAPI_Object,       //
    &AIScriptAPI_PixelMap,     //
    &AIScriptAPI_Projector,    //
    &AIScriptAPI_Scene,        //
    &AIScriptAPI_Sensor,       //
    &AIScriptAPI_Server,       //
    &AIScriptAPI_Session,      //
    &AIScriptAPI_Sfx,          //
    &AIScriptAPI_Shape,        //
    &AIScriptAPI_Sound,        //
    &AIScriptAPI_String,       //
    &AIScriptAPI_System,       //
    &AIScriptAPI_Table,        //
    &AIScriptAPI_User,         //
    &AIScriptAPI_Video,        //
    &AIScriptAPI_XML,          //
};

AIScriptAPI::AIScriptAPI() {
    for (ScriptPackage* package : kPackages) RegisterPackage(package);
}

std::span<ScriptPackage* const> AIScriptAPI::GetEnginePackages() {
    return kPackages;
}

}  // namespace Corvane::EngineCore
