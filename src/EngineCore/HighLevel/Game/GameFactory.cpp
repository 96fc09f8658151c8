#include "EngineCore/HighLevel/Game/GameFactory.h"

#include <cstring>

#include "EngineCore/HighLevel/Game/Game.h"

namespace Corvane::EngineCore {

namespace {

constexpr const char* kFolder = "Games/";
constexpr const char* kEnding = ".gam";

}  // namespace

Game* GameFactory::SearchGame(const String& name) const {
    for (Game* game : m_games) {
        if (game->GetName() == name) return game;
    }
    return nullptr;
}

Game* GameFactory::GetGame(const String& name) {
    if (Game* game = SearchGame(name)) {
        game->AddRef();
        return game;
    }
    Game* game = CreateGame(name);
    if (!game || game->Load()) return game;
    game->Release();
    return nullptr;
}

Game* GameFactory::CreateGame(const String& name) {
    if (name.IsEmpty() || SearchGame(name)) return nullptr;
    Game* game = new Game(name);
    if (game) m_games.Add(game);
    return game;
}

String GameFactory::GetFilePath(const String& name) {
    String folder, file;
    if (!name.SplitAfterLastSlash(folder, file)) file = name;
    return folder + kFolder + file + kEnding;
}

String GameFactory::GetGameName(const String& path) {
    String folder, file;
    if (!path.SplitAfterLastSlash(folder, file)) file = path;
    if (folder.EndsBy(kFolder)) folder = folder.Left(folder.GetLength() - uint32_t(std::strlen(kFolder)));
    if (file.EndsBy(kEnding)) file = file.Left(file.GetLength() - uint32_t(std::strlen(kEnding)));
    return folder + file;
}

}  // namespace Corvane::EngineCore
