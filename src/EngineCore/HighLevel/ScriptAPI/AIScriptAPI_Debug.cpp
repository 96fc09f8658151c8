#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"

#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"

namespace Corvane::EngineCore {

namespace {

constexpr ScriptFunction kFunctions[] = {
    // Lines are for the authoring tool.
    {"drawLine", "", "x1, y1, z1, x2, y2, z2, r, g, b, a",
     [](const Vector3&, const Vector3&, const AlphaColor&) {},
     "shows nothing in a game: shape.addCurve does"},
    {"getTotalMemoryUsed", "nBytes", "", [] { return float(Memory::GetAllocSize()); }},
};

}  // namespace

constinit ScriptPackage AIScriptAPI_Debug("debug", kFunctions);

}  // namespace Corvane::EngineCore
