#pragma once

#include "EngineCore/HighLevel/Game/Game.h"

namespace Corvane::ClientCore {

/// Files on the disk that a game names itself, with or without "file://". It reaches no others.
class GameFiles {
public:
    /// Where to read one: below the folder of the game's pack or the player's, or among what the game has
    /// exported. Empty for any other.
    static EngineCore::String Find(const EngineCore::Game& game, const EngineCore::String& uri);
    /// Writes one for the game's user, below the documents or the pictures. Only its last name counts. False
    /// when there is one of that name that no game has written, or that was changed since.
    static bool Export(const EngineCore::Game& game, const EngineCore::String& uri,
                       const EngineCore::Buffer& data);
    /// What a game's own folders are called. A game may call itself like any other, so one that its user
    /// hasn't put here has its site behind the name, without any '/'.
    static EngineCore::String GetFolderName(const EngineCore::Game& game);
    /// Whether a pack lies where its user has put it, such as beside the program, and not where games write:
    /// only then may there be native code beside it.
    static bool IsFromUser(const EngineCore::String& packPath);

private:
    static EngineCore::String GetExportPath(const EngineCore::Game& game, const EngineCore::String& uri);
};

}  // namespace Corvane::ClientCore
