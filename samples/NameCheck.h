#pragma once

#include <compare>
#include <set>
#include <string>

#include "EngineCore/HighLevel/AI/AIModel.h"

struct lua_State;
struct Proto;

/// Finds members of script packages that don't exist. In the game, a wrong constant counts as 0, and a wrong
/// function shows only when it is called.
class NameCheck {
public:
    using AIModel = Corvane::EngineCore::AIModel;

    /// Takes note of the names in the function on top of Lua's stack, whose lines are those of the file.
    /// Warns where it assigns to a variable of its model, which can't be called any more then.
    void Read(lua_State* lua, const std::string& path, const AIModel& model);
    /// When all functions of the game have been read: they may have made members of their own.
    void Warn() const;

private:
    struct Use {
        std::string path;
        int line;
        std::string package, member;

        auto operator<=>(const Use&) const = default;
    };

    void Read(const Proto* function, const std::string& path, const AIModel& model);

    std::set<Use> m_uses;
    /// Global variables and their fields, such as "object" and "object.nMine".
    std::set<std::string> m_ownNames;
};
