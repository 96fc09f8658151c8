#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/HighLevel/Scene/SceneFactory.h"
#include "GameBuilder.h"

using namespace Corvane::EngineCore;

/// An empty scene with the game's name, as musics play in a scene.
bool BuildContent(Game& game, const std::filesystem::path& folder) {
    const String name = folder.filename().c_str();
    const auto scene = Ref<Scene>::Adopt(Scene::GetFactory()->CreatePersistantScene(name));
    scene->SetActiveCamera(scene->CreateObject(Object::kTypeCamera));
    game.GetContent().referencedScenes.Add({name, 0});
    return scene->Save();
}
