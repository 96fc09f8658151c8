#pragma once

#include <span>

#include "EngineCore/HighLevel/Scripting/ScriptAPI.h"

namespace Corvane::EngineCore {

class ScriptPackage;

/// The engine's own packages, "ai" first.
class AIScriptAPI : public ScriptAPI, public Allocated<Memory::kAI> {
public:
    AIScriptAPI();

    static std::span<ScriptPackage* const> GetEnginePackages();
};

extern ScriptPackage AIScriptAPI_AI, AIScriptAPI_Animation, AIScriptAPI_Application, AIScriptAPI_Cache,
    AIScriptAPI_Camera, AIScriptAPI_Debug, AIScriptAPI_Dynamics, AIScriptAPI_Group, AIScriptAPI_HashTable,
    AIScriptAPI_HUD, AIScriptAPI_Input, AIScriptAPI_Light, AIScriptAPI_Log, AIScriptAPI_Math,
    AIScriptAPI_Mesh, AIScriptAPI_Microphone, AIScriptAPI_Music, AIScriptAPI_Navigation, AIScriptAPI_Network,
    AIScriptAPI_Object, AIScriptAPI_PixelMap, AIScriptAPI_Projector, AIScriptAPI_Scene, AIScriptAPI_Sensor,
    AIScriptAPI_Server, AIScriptAPI_Session, AIScriptAPI_Sfx, AIScriptAPI_Shape, AIScriptAPI_Sound,
    AIScriptAPI_String, AIScriptAPI_System, AIScriptAPI_Table, AIScriptAPI_User, AIScriptAPI_Video,
    AIScriptAPI_XML;

}  // namespace Corvane::EngineCore
