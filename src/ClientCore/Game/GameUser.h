#pragma once

#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/LowLevel/Sound/SNDVoice.h"

namespace Corvane::ClientCore {

/// A user of the session, as the client knows it. The game may not have a player for it.
struct GameUser : EngineCore::RefCounter {
    uint32_t id = 0;
    uint32_t sceneID = 0;
    EngineCore::GamePlayer* player = nullptr;
    EngineCore::SNDVoice voice;
};

}  // namespace Corvane::ClientCore
