#include "GameBuilder.h"

bool BuildContent(Corvane::EngineCore::Game&, const std::filesystem::path&) {
    return true;
}
