#include "EngineCore/HighLevel/Animation/AnimBank.h"

#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

bool AnimBank::Create(AnimBank** out) {
    *out = new AnimBank;
    if (!*out) Log::Error(Log::kGeneral, "Not enougth memory to allocate anim Bank");
    return *out != nullptr;
}

}  // namespace Corvane::EngineCore
