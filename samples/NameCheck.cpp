#include "NameCheck.h"

#include <strings.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <iterator>
#include <string_view>

#include "EngineCore/External/LUA/Lua50.h"
#include "EngineCore/HighLevel/AI/AIEvent.h"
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

/// The text that an instruction names, if it is the last one in front of a place to fill a register.
const char* GetSource(const Proto* function, int place, int reg, OpCode operation) {
    while (--place >= 0) {
        const Instruction code = function->code[place];
        if (!testAMode(GET_OPCODE(code)) || GETARG_A(code) != reg) continue;
        return GET_OPCODE(code) == operation ? GetText(function, GETARG_Bx(code)) : nullptr;
    }
    return nullptr;
}

/// The global variable whose value is in a register, if it is there for the sake of this instruction alone.
const char* GetGlobal(const Proto* function, int place, int reg) {
    if (luaF_getlocalname(function, reg + 1, place) || IsReachedByJump(function, place)) return nullptr;
    return GetSource(function, place, reg, OP_GETGLOBAL);
}

/// Whether what an instruction has put into a register is called from there.
bool IsCalled(const Proto* function, int place, int reg) {
    while (++place < function->sizecode) {
        const Instruction code = function->code[place];
        const OpCode operation = GET_OPCODE(code);
        if (GETARG_A(code) != reg || !testAMode(operation)) continue;
        return operation == OP_CALL || operation == OP_TAILCALL;
    }
    return false;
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
        const bool isWrite = operation == OP_SETTABLE, hasColon = operation == OP_SELF;
        if (operation == OP_SETGLOBAL) {
            const char* name = GetText(function, GETARG_Bx(code));
            WarnOfVariable({path, function->lineinfo[i], "", name}, model);
            m_ownNames.insert(name);
        }
        if (operation == OP_CONCAT) {
            const char* beginning = GetSource(function, i, GETARG_B(code), OP_LOADK);
            m_joinsEvents |= beginning && beginning == std::string_view("on");
        }
        if (!isWrite && !hasColon && operation != OP_GETTABLE) continue;

        const char* field = GetField(function, isWrite ? GETARG_B(code) : GETARG_C(code));
        const char* global =
            field ? GetGlobal(function, i, isWrite ? GETARG_A(code) : GETARG_B(code)) : nullptr;
        if (!global) continue;
        const Use use = {path, function->lineinfo[i], global, field, hasColon};
        if (isWrite) {
            if (use.package == "this") WarnOfVariable(use, model);
            m_ownNames.insert(use.package + '.' + use.member);
            // So a function comes into the table of its model.
            const bool isMember = model.GetHandler(field) || model.GetFunctions().Contains(field);
            if (model.GetName() == global && isMember) m_members.insert(use);
        } else {
            if (use.package == "this" && !hasColon && !IsCalled(function, i, GETARG_A(code)))
                WarnOfVariable(use, model, true);
            m_uses.insert(use);
        }
    }
    for (int i = 0; i < function->sizep; ++i) {
        const Proto* inner = function->p[i];
        for (int k = 0; k < inner->sizek; ++k)
            if (const char* text = GetText(inner, k)) m_texts.insert(text);
        Read(inner, path, model);
    }
}

void NameCheck::Warn(const Use& use, const std::string& reason) {
    std::fprintf(stderr, "%s:%d: warning: %s\n", use.path.c_str(), use.line, reason.c_str());
}

void NameCheck::WarnOfVariable(const Use& use, const AIModel& model, bool isRead) {
    if (model.GetVariables().Contains(use.member.c_str()))
        Warn(use, "a variable is " + std::string(isRead ? "read" : "set") + " by 'this." + use.member +
                      (isRead ? " ( )'" : " ( value )'"));
}

void NameCheck::WarnOfMembers() const {
    const bool haveLabelsFonts = IsMentioned("setDefaultFont") || IsMentioned("setLabelFont");
    for (const Use& use : m_uses) {
        const ScriptAPIPackage* package = FindPackage(use.package);
        const std::string name = use.package + '.' + use.member;
        if (!package || m_ownNames.contains(use.package) || m_ownNames.contains(name)) continue;
        if (!HasMember(*package, use.member))
            Warn(use, "the package '" + use.package + "' has no '" + use.member + "'");
        else if (use.hasColon)
            Warn(use, "write " + name + " with a dot");
        else if (name == "hud.kComponentTypeLabel" && !haveLabelsFonts)
            Warn(use, "no text is seen without hud.setDefaultFont");
        else if (name == "hud.newComponent" && !IsMentioned("setComponentSize"))
            Warn(use, "a component is seen once it has a size, by hud.setComponentSize");
        else if (name == "hud.kComponentTypeCheck" && !IsMentioned("setCheckIcons"))
            Warn(use, "a check box looks the same on and off without hud.setCheckIcons");
    }
}

bool NameCheck::MayBeJoined(const std::string& event) const {
    for (size_t length = std::strlen("on") + 1; length < event.size(); ++length)
        if (m_texts.contains(event.substr(0, length))) return true;
    return m_joinsEvents;
}

void NameCheck::WarnOfHandlers(const Game::Content& content, const std::filesystem::path& folder) const {
    // Interfaces send events, too.
    std::string interfaces;
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator(folder, error)) {
        std::ifstream file(entry.path(), std::ios::binary);
        interfaces.append(std::istreambuf_iterator<char>(file), {});
    }
    const Array<String>& modelsOfUsers = content.playerMainAIModels;
    for (const Use& member : m_members) {
        const std::string& name = member.member;
        if (m_texts.contains(name) || interfaces.find(name) != interfaces.npos) continue;
        if (!name.starts_with("on")) {
            // Any other function may only be unused so far.
            const size_t ending = name.rfind('_') + 1;
            if (strncasecmp(name.c_str() + ending, "on", 2) == 0)
                Warn(member, "nobody calls '" + name +
                                 "'; events begin with 'on', and what a state does ends with _onEnter, "
                                 "_onLoop or _onLeave");
            continue;
        }
        if (MayBeJoined(name)) continue;
        const bool isUsers = modelsOfUsers.Search(member.package.c_str()) != modelsOfUsers.kNone;
        const auto isSent = [&](const AIEvent& event) {
            const AIEvent::Receiver other = isUsers ? AIEvent::kModelOfObject : AIEvent::kModelOfUser;
            return event.name == name && event.receiver != other;
        };
        if (std::none_of(std::begin(kAIEvents), std::end(kAIEvents), isSent))
            Warn(member, "nobody sends " + std::string(isUsers ? "a user" : "an object") + " the event '" +
                             name + "'; corvane-api prints those of the engine");
    }
}
