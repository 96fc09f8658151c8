#pragma once

#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"

// The package "shape" has two files: one for materials, one for everything else.

namespace Corvane::EngineCore {

extern const ScriptFunction kShapeMaterialFunctions[61], kShapeOldMaterialFunctions[6];

/// Functions may ask for the mesh instance of an object in its place.
inline GFXMeshInstance* ReadArgument(ArgumentType<GFXMeshInstance&>, const ScriptCall& call,
                                     uint32_t& position) {
    return ReadPart(&ObjectShapeAttributes::GetMeshInstance, call, position);
}

}  // namespace Corvane::EngineCore
