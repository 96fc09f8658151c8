#include "NameCheck.h"

#include <algorithm>
#include <cstdio>
#include <string_view>

#include "EngineCore/External/LUA/Lua50.h"
#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"

extern "C" {
#include <lfunc.h>
#include <lobject.h>
#include <lopcodes.h>
#include <lstate.h>
}

using namespace Corvane::EngineCore;

namespace {

const char* GetText(const Proto* function, int constant) {
    const TValue* value = &function->k[constant];
    return ttisstring(value) ? svalue(value) : nullptr;
}

/// The name, when an operand is a text that stands in the script.
const char* GetField(const Proto* function, int operand) {
    return ISK(operand) ? GetText(function, INDEXK(operand)) : nullptr;
}

bool IsReachedByJump(const Proto* function, int place) {
    for (int i = 0; i < function->sizecode; ++i) {
        const Instruction code = function->code[i];
        if (GET_OPCODE(code) == OP_JMP && i + 1 + GETARG_sBx(code) == place) return true;
    }
    return false;
}

/// The global variable whose value is in a register, if it is there for the sake of this instruction alone.
const char* GetGlobal(const Proto* function, int place, int reg) {
    if (luaF_getlocalname(function, reg + 1, place) || IsReachedByJump(function, place)) return nullptr;
    while (--place >= 0) {
        const Instruction code = function->code[place];
        if (!testAMode(GET_OPCODE(code)) || GETARG_A(code) != reg) continue;
        return GET_OPCODE(code) == OP_GETGLOBAL ? GetText(function, GETARG_Bx(code)) : nullptr;
    }
    return nullptr;
}

const ScriptAPIPackage* FindPackage(std::string_view name) {
    for (const ScriptAPIPackage* package : AIScriptAPI::GetEnginePackages())
        if (package->GetName() == name) return package;
    return nullptr;
}

bool HasMember(const ScriptAPIPackage& package, std::string_view name) {
    for (uint32_t i = 0; i < package.GetFunctionsCount(); ++i)
        if (package.GetFunctionAt(i)->name == name) return true;
    for (uint32_t i = 0; i < package.GetConstantsCount(); ++i)
        if (package.GetConstantAt(i)->name == name) return true;
    return false;
}

}  // namespace

void NameCheck::Read(lua_State* lua, const std::string& path, const AIModel& model) {
    Read(static_cast<const Closure*>(lua_topointer(lua, -1))->l.p, path, model);
}

// What Lua has compiled knows by itself what is a comment, a text or a local variable.
void NameCheck::Read(const Proto* function, const std::string& path, const AIModel& model) {
    for (int i = 0; i < function->sizecode; ++i) {
        const Instruction code = function->code[i];
        const OpCode operation = GET_OPCODE(code);
        if (operation == OP_SETGLOBAL) m_ownNames.insert(GetText(function, GETARG_Bx(code)));
        const bool isWrite = operation == OP_SETTABLE;
        if (!isWrite && operation != OP_GETTABLE && operation != OP_SELF) continue;

        const char* field = GetField(function, isWrite ? GETARG_B(code) : GETARG_C(code));
        const char* global =
            field ? GetGlobal(function, i, isWrite ? GETARG_A(code) : GETARG_B(code)) : nullptr;
        if (!global) continue;
        if (isWrite && std::string_view(global) == "this" && model.GetVariables().Contains(field)) {
            std::fprintf(stderr, "%s:%d: warning: a variable is set by 'this.%s ( value )'\n", path.c_str(),
                         function->lineinfo[i], field);
        }
        if (isWrite)
            m_ownNames.insert(std::string(global) + '.' + field);
        else
            m_uses.insert({path, function->lineinfo[i], global, field});
    }
    for (int i = 0; i < function->sizep; ++i) Read(function->p[i], path, model);
}

void NameCheck::Warn() const {
    for (const Use& use : m_uses) {
        const ScriptAPIPackage* package = FindPackage(use.package);
        const bool isOwn =
            m_ownNames.contains(use.package) || m_ownNames.contains(use.package + '.' + use.member);
        if (!package || isOwn || HasMember(*package, use.member)) continue;
        std::fprintf(stderr, "%s:%d: warning: the package '%s' has no '%s'\n", use.path.c_str(), use.line,
                     use.package.c_str(), use.member.c_str());
    }
}
