#include "EngineCore/HighLevel/Services/EngineServices.h"

#include "EngineCore/HighLevel/Game/GameFactory.h"
#include "EngineCore/HighLevel/HUD/HUDTree.h"
#include "EngineCore/HighLevel/Model/ObjectModelFactory.h"
#include "EngineCore/HighLevel/Object/ObjectFactory.h"
#include "EngineCore/HighLevel/Scene/SceneFactory.h"
#include "EngineCore/HighLevel/ScriptAPI/AINativeAPI.h"
#include "EngineCore/HighLevel/Scripting/Script.h"
#include "EngineCore/HighLevel/Scripting/ScriptAPI.h"
#include "EngineCore/LowLevel/Core/SystemUtils.h"

namespace Corvane::EngineCore {

EngineServices* EngineServices::s_instance = nullptr;
PlayerInterface::Creator EngineServices::s_playerInterfaceCreator = HUDTree::Create;

EngineServices::EngineServices() = default;
EngineServices::~EngineServices() = default;

EngineServices* EngineServices::GetInstance() {
    static EngineServices none;
    return s_instance ? s_instance : &none;
}

void EngineServices::ResetDevices() {
    ForEachDevice([](KernelDevice& device) { device.Reset(); });
    if (m_locationManager) m_locationManager->Reset();
    SystemUtils::SetWakeLock(false);
}

Script* EngineServices::GetLastAIErrorScript() const {
    return m_lastAIErrorScript;
}

void EngineServices::SetLastAIErrorScript(Script* script) {
    m_lastAIErrorScript = script;
}

void EngineServices::SetWorkPath(const String& path) {
    String& workPath = EngineEnvironment::Edit().workPath;
    workPath = path;
    if (!path.EndsBy("/") && !path.EndsBy("\\")) workPath += '/';
}

void EngineServices::PushPackName(const String& name) {
    EngineEnvironment::Edit().packNames.Add(name);
}

void EngineServices::PopPackName() {
    Array<String>& names = EngineEnvironment::Edit().packNames;
    if (!names.IsEmpty()) names.RemoveAt(names.GetCount() - 1);
}

}  // namespace Corvane::EngineCore
