#include "EngineCore/HighLevel/Sound/SoundBank.h"

#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

Ref<SoundBank> SoundBank::Create() {
    return TakeNew(new SoundBank, "sound bank");
}

}  // namespace Corvane::EngineCore
