#pragma once

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/String.h"

namespace Corvane::EngineCore {

class Game;

/// The registry of games. It holds no references: whoever asks for a game releases it.
class GameFactory : public Allocated<Memory::kGeneral> {
public:
    /// In the order in which they were made.
    const Array<Game*>& GetGames() const { return m_games; }
    Game* GetFirstGame() const { return m_games.IsEmpty() ? nullptr : m_games[0]; }
    /// Adds no reference; null when no such game is loaded.
    Game* SearchGame(const String& name) const;

    // These give a game with one reference for the caller, or null.

    /// Loaded from its file when needed.
    Game* GetGame(const String& name);
    /// A game without content, whose name no other has.
    Game* CreateGame(const String& name);
    void RemoveGame(Game* game) { m_games.Remove(game); }

    /// The path of a game's file below the work path: the folders in its name stand before "Games/".
    static String GetFilePath(const String& name);
    /// The name of the game in such a file.
    static String GetGameName(const String& path);

private:
    Array<Game*> m_games;
};

}  // namespace Corvane::EngineCore
