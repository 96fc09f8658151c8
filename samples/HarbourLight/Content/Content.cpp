#include "Content.h"

#include "GameBuilder.h"
#include "Sounds.h"

bool BuildContent(Corvane::EngineCore::Game& game, const std::filesystem::path& folder) {
    using namespace HarbourLight;
    game.GetContent().referencedScenes.Add({"Harbour", 0});
    return BuildTextures() && BuildModels() && BuildGull() && BuildBoats() && BuildParticles() &&
           BuildScene() && BuildInterface() && BuildSounds(folder);
}
