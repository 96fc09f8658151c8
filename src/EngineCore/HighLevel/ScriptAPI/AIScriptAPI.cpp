#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"

#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"

namespace Corvane::EngineCore {

// Every Lua state gets the first package at once, of the others what its models use. The order is that in
// which tools list the packages: by name, but "camera" before "cache".
static constexpr ScriptPackage* kPackages[] = {
    &AIScriptAPI_AI,
    &AIScriptAPI_Log,
};

AIScriptAPI::AIScriptAPI() {
    for (ScriptPackage* package : kPackages) RegisterPackage(package);
}

std::span<ScriptPackage* const> AIScriptAPI::GetEnginePackages() {
    return kPackages;
}

}  // namespace Corvane::EngineCore
