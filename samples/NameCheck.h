#pragma once

#include <compare>
#include <filesystem>
#include <set>
#include <string>

#include "EngineCore/HighLevel/AI/AIModel.h"
#include "EngineCore/HighLevel/Game/Game.h"

struct lua_State;
struct Proto;

/// Finds names in a game's scripts that nothing answers to. In the game, a wrong constant counts as 0, a
/// wrong function shows only when it is called, and a wrong event never.
class NameCheck {
public:
    using AIModel = Corvane::EngineCore::AIModel;
    using Game = Corvane::EngineCore::Game;

    /// Takes note of the names in the function on top of Lua's stack, whose lines are those of the file.
    /// Warns where it uses a variable of its model without a call.
    void Read(lua_State* lua, const std::string& path, const AIModel& model);

    // When all functions of the game have been read.

    /// Of members that script packages don't have, or that do nothing as they are written.
    void WarnOfMembers() const;
    /// Of events that neither the engine nor the game sends, and of functions that look as if something
    /// called them by itself. The game's interfaces are in the folder.
    void WarnOfHandlers(const Game::Content& content, const std::filesystem::path& folder) const;
    /// Whether scripts mention something, such as a function's name.
    bool IsMentioned(const std::string& text) const { return m_texts.contains(text); }

private:
    struct Use {
        std::string path;
        int line;
        std::string package, member;
        bool hasColon = false;

        auto operator<=>(const Use&) const = default;
    };

    void Read(const Proto* function, const std::string& path, const AIModel& model);
    /// Whether scripts may put an event's name together while they run.
    bool MayBeJoined(const std::string& event) const;
    static void Warn(const Use& use, const std::string& reason);
    /// `isRead` tells that it has been read, not replaced.
    static void WarnOfVariable(const Use& use, const AIModel& model, bool isRead = false);

    std::set<Use> m_uses;
    /// Handlers and functions of the models.
    std::set<Use> m_members;
    /// Global variables and their fields, such as "object" and "object.nMine".
    std::set<std::string> m_ownNames;
    /// All that stands in functions: names as well as texts.
    std::set<std::string> m_texts;
    /// A script joins something to "on".
    bool m_joinsEvents = false;
};
