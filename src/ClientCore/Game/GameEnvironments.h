#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>

#include "ClientCore/Game/SavedEnvironment.h"
#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/XML/XMLObject.h"

namespace Corvane::ClientCore {

class EnvironmentServer;

/// What the running game saves for its users. Each environment lies in the folder of its game, and there,
/// once a server keeps it too, in that of the account that saved it. How game, file and server come together
/// is told at `SavedEnvironment`.
class GameEnvironments {
public:
    /// Where an environment lies. While it isn't there, what was saved without a login is read.
    struct Path {
        EngineCore::String own;
        EngineCore::String former;

        bool operator<(const Path& other) const { return own.CompareFast(other.own) < 0; }
    };

    /// The folder of them all. Ends with '/'. What killed players have left in it unfinished goes.
    void SetRoot(const EngineCore::String& path);
    /// Serves a game from now on, or none.
    void SetGame(EngineCore::Game* game);
    /// Before the game's own frame.
    void RunOneFrame();

    /// Who has logged in, whatever the session's host calls the user. 0 for nobody. The game keeps nothing of
    /// another account's.
    void SetAccountID(uint32_t id);
    /// Whose environments the game gets: without a login, those of whoever had one here last. 0 while the
    /// game has known nobody at an environment server.
    uint32_t GetAccountID() const;
    Path GetPath(const EngineCore::String& name) const;

    /// The variables whose names fit, where '*' stands for any characters. Without a pattern, all.
    using Pattern = std::optional<EngineCore::String>;

    /// With a pattern, the variables are kept as they are now and written by `WriteAll`. False when the disk
    /// doesn't take them; the game still finds them, and a server gets them.
    bool Save(EngineCore::GamePlayer* user, const EngineCore::String& name, const Pattern& pattern = {});
    bool Load(EngineCore::GamePlayer* user, const EngineCore::String& name, const Pattern& pattern = {});
    /// At the end of each frame: a game may save a hundred variables in one, and the disk is slow.
    void WriteAll();

    // The server, which keeps them, too.

    /// Null for none.
    void SetServer(EnvironmentServer* server) { m_server = server; }
    /// Reads the file, and writes it again. What the disk refuses counts in place of the file, until the next
    /// change or the end of the game gets it there. False, without a change, while nobody knows what the disk
    /// has.
    bool Change(const Path& path, const std::function<void(SavedEnvironment&)>& change);
    /// The same for what the server has. It also goes into the game, if that plays the environment. True when
    /// there is something to send.
    bool TakeFromServer(const Path& path, const SavedEnvironment::Variables& server,
                        const VariableNames& names);
    /// Tells the game that a load or a save has ended. What the server still lacks has failed.
    void EndTransfer(const Path& path, VariableStatus status);
    /// Takes documents; the next frame applies the player environments in them.
    EngineCore::XMLObject& GetXML() { return m_xml; }

private:
    /// What the game has saved since the last `WriteAll`.
    struct Unwritten {
        EngineCore::String name;
        VariableNames names;
        SavedEnvironment content;
    };
    /// An environment that the game has used.
    struct Known {
        /// As it was read or written last: a disk may not tell or take it for a while. None while nobody
        /// knows it, or it isn't there.
        std::optional<SavedEnvironment> saved;
        /// Whether the disk hasn't taken that.
        bool isRefused = false;
        /// Whether the disk has told what is there, or that nothing is.
        bool isRead = false;
        std::optional<Unwritten> unwritten;
        /// What a server or another player on this device has changed, and the game hasn't heard yet.
        SavedEnvironment::FormerValues missed;
        /// Of these variables, the game waits to hear how their save ends at the server.
        VariableNames sent;
    };

    /// Of the game that runs. Ends with '/'.
    EngineCore::String GetFolder() const;
    bool HasServer() const;
    /// Null when another game is played, or none.
    EngineCore::GamePlayer* GetPlayer(const Path& path) const;
    /// Notices when another account plays.
    void UpdateAccount();
    void SetOwner(EngineCore::GamePlayer& user, uint32_t id);
    void WriteLastAccount();
    SavedEnvironment::FileState Read(const Path& path);
    /// Without the server.
    bool LoadFile(EngineCore::GamePlayer& user, const EngineCore::String& name, const Pattern& pattern);
    /// False while it has to wait for the disk.
    bool TakeXML(const EngineCore::XMLNode& environment);

    EngineCore::Game* m_game = nullptr;
    EngineCore::String m_root;
    uint32_t m_accountID = 0;
    /// Of the game, who had environments at a server here last.
    uint32_t m_lastAccountID = 0;
    bool m_isAccountWritten = true;
    /// Whose the variables are that the game has in hand. 0 for nobody's.
    uint32_t m_ownerID = 0;
    /// What it had in hand before it used any environment, and what has come unsaved before somebody logged
    /// in: its scripts' first values, say. Everybody begins with that.
    SavedEnvironment::Variables m_beginning;
    std::map<Path, Known> m_known;
    EngineCore::XMLObject m_xml;
    EnvironmentServer* m_server = nullptr;
};

}  // namespace Corvane::ClientCore
