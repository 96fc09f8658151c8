#include "EngineCore/HighLevel/Sound/SoundBank.h"

#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

bool SoundBank::Create(SoundBank** out) {
    *out = new SoundBank;
    if (!*out) Log::Error(Log::kGeneral, "Not enougth memory to allocate sound bank");
    return *out != nullptr;
}

}  // namespace Corvane::EngineCore
