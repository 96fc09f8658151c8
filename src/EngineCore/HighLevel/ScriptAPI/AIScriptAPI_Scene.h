#pragma once

#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"

// Parts of the package "scene" that have files of their own.

namespace Corvane::EngineCore {

extern const ScriptFunction kSceneOceanFunctions[35];

}  // namespace Corvane::EngineCore
