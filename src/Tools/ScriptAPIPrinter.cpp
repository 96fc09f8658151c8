// corvane-api: prints what scripts can call and which events they can handle, a line for each.

#include <cstdio>
#include <string_view>

#include "EngineCore/HighLevel/AI/AIEvent.h"
#include "EngineCore/HighLevel/AI/AIStack.h"
#include "EngineCore/HighLevel/HUD/HUDAction.h"
#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"

using namespace Corvane::EngineCore;

namespace {

void PrintFunction(const char* package, const char* name, const char* arguments, const char* results,
                   const char* unit = "", const char* description = "") {
    std::printf("%s.%s ( %s%s)%s%s%s%s%s%s\n", package, name, arguments, *arguments ? " " : "",
                *results ? " : " : "", results, *unit || *description ? "  -- " : "", unit,
                *unit && *description ? "; " : "", description);
}

void PrintPackage(const ScriptPackage& package) {
    for (uint32_t i = 0; i < package.GetFunctionsCount(); ++i) {
        const ScriptFunction& function = *package.GetFunctionAt(i);
        if (function.flag == 0)
            PrintFunction(package.GetName(), function.name, function.arguments, function.results,
                          function.GetUnit(), function.description);
    }
    if (&package == &AIScriptAPI_HUD) {
        std::puts(
            "-- Behind a type of command stand the arguments that hud.pushActionCommandArgument gives it.\n"
            "-- Times are in milliseconds there, angles in degrees; levels and colours go from 0 to 255.");
    }
    for (uint32_t i = 0; i < package.GetConstantsCount(); ++i) {
        const ScriptConstant& constant = *package.GetConstantAt(i);
        if (constant.flag != 0) continue;
        const bool isCommand = std::string_view(constant.name).starts_with("kCommandType");
        const char* note =
            isCommand ? HUDAction::GetCommandArguments(uint32_t(constant.number)) : constant.description;
        std::printf("%s.%s = %g%s%s\n", package.GetName(), constant.name, constant.number,
                    *note ? "  -- " : "", note);
    }
}

}  // namespace

int main() {
    std::puts(
        "-- The first letter of a name tells what it is: h a handle, t that of a table, s a text, n a\n"
        "-- number, b true or false, k a constant of the package, v any of them. Results follow the colon.\n"
        "-- Each call gives a new handle, so == doesn't recognise an object: object.isEqualTo does.\n"
        "-- Components are told apart by their tags, users by their IDs.\n"
        "-- Whole numbers are exact up to 16777216: a clock that adds up frames goes wrong after some days.\n"
        "-- Times are in seconds, colours and levels go from 0 to 1, and bodies turn in radians a second.\n"
        "-- Other units stand behind the line. Percent are those of the screen, or of the component around,\n"
        "-- from the lower left corner. Colours of components are drawn twice as bright: 127 is full, and\n"
        "-- leaves pictures, maps and films as they are. Alpha isn't doubled.\n"
        "-- application.registerNativePlugin ( sName ) loads a native plug-in, if the game is installed.\n"
        "\n"
        "-- Events: an AI model handles those for which it has a function. Some come only to those of "
        "objects, or of\n"
        "-- the user, as Main is. Places on the screen go from -1 to 1 here, with y upwards.\n"
        "-- Every button of the mouse is number 0, and those of any gamepad are input.kJoypadButtonPS3...\n"
        "-- At a host, onUserEnterSession also tells of those who only look at its sessions: greet in\n"
        "-- onUserEnterScene. In events of sensors, hOtherObject is nil when it has gone.");
    for (const AIEvent& event : kAIEvents) {
        constexpr const char* kReceivers[] = {"function Model", "function ModelOfObject", "function Main"};
        PrintFunction(kReceivers[event.receiver], event.name, event.arguments, "");
    }
    std::puts(
        "\n-- Every model has these, and its variables: this.nCount ( ) gives one, this.nCount ( 5 ) sets "
        "it.\n"
        "-- Events carry the handles of objects only: for a component, send its tag.");
    for (const AIStack::ModelFunction& function : AIStack::GetModelFunctions())
        PrintFunction("this", function.name, function.arguments, function.results);
    for (const ScriptPackage* package : AIScriptAPI::GetEnginePackages()) {
        if (package == &AIScriptAPI_AI) continue;
        std::putchar('\n');
        PrintPackage(*package);
    }
}
