#pragma once

#include <filesystem>

#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

/// Saves what a game has besides its scripts, and enters in the game what it begins with. Written by the
/// game, in C++ files of its folder "Content"; the headers in "Tools" help with it. `folder` is that of the
/// game's sources. Where characters walk, the scene's `GetNavigationManager` lays its mesh on the floors that
/// it is given with `Add`.
bool BuildContent(Corvane::EngineCore::Game& game, const std::filesystem::path& folder);

/// The resource of that name, which is empty when it is new. Textures stay so: without a window their
/// pictures can't be loaded, and the name is all that others save of them.
template <typename T>
Corvane::EngineCore::Ref<T> MakeResource(Corvane::EngineCore::Resource::Type type, const char* name) {
    using namespace Corvane::EngineCore;
    ResourceFactory* factory = Resource::GetFactory();
    if (Resource* known = factory->SearchResource(type, name)) return static_cast<T*>(known);
    return Ref<T>::Adopt(static_cast<T*>(factory->CreatePersistantResource(type, name)));
}
