#include "GameBuilder.h"

bool BuildContent(Corvane::EngineCore::Game&) {
    return true;
}
