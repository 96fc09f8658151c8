#include "EngineCore/HighLevel/Animation/AnimBank.h"

#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

Ref<AnimBank> AnimBank::Create() {
    return TakeNew(new AnimBank, "anim Bank");
}

}  // namespace Corvane::EngineCore
