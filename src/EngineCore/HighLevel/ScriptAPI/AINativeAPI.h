#pragma once

#include "EngineCore/HighLevel/ScriptAPI/VRNX.h"
#include "EngineCore/LowLevel/Core/Memory.h"

namespace Corvane::EngineCore {

/// The engine's functions for the plug-ins that are linked into the program. The first game's AI stack fills
/// it.
class AINativeAPI : public VRNX::AIEngineFunctions, public Allocated<Memory::kAI> {
public:
    ~AINativeAPI() override {
        if (VRNX::__pVRNXEAPIMI == this) VRNX::__pVRNXEAPIMI = nullptr;
    }
};

}  // namespace Corvane::EngineCore
