#pragma once

#include "EngineCore/LowLevel/Core/Memory.h"

namespace Corvane::EngineCore {

class AIVariable;
class GamePlayer;

/// A user's on-screen interface, as the game frame drives it.
class PlayerInterface {
public:
    virtual ~PlayerInterface() = default;

    /// Reacts to this frame's input, then hands it to the user's AI models.
    virtual void UpdateFromInput() = 0;
    virtual void SetCursorShape(uint8_t shape) = 0;
    virtual void RunOneFrame(float seconds) = 0;
    virtual void Reset() = 0;

    // For the host.

    /// Starts the action of that tag, with numbers, texts or booleans as its arguments.
    virtual bool CallAction(const char* /*tag*/, const AIVariable* /*arguments*/, uint32_t /*count*/) {
        return false;
    }
    virtual bool IsVirtualKeyboardNeeded() const { return false; }

    using Creator = PlayerInterface* (*)(GamePlayer* user);
};

}  // namespace Corvane::EngineCore
