#pragma once

#include "EngineCore/HighLevel/AI/AIVariable.h"

namespace Corvane::EngineCore {
class Game;
}

namespace Corvane::ClientCore {

/// Builds and reads what the client exchanges with others.
///
/// A player environment in XML is an element "VE" with the user's identifier "i" (or "userId") and the
/// environment's name "n" (or "name"). Each child is a variable, "V" (or "Var"), with its type "t" (or
/// "type"), its name "n" (or "name") and its value as text: 1 or "NUMBER", 2 or "STRING", 3 or "BOOLEAN", and
/// 4 for a table, whose elements are variables without names.
class MessageBuilder {
public:
    /// Applies a "VE" element to the game's user of that identifier. False when there is no such user.
    static bool GamePlayerEnvironmentLoad(const EngineCore::XMLNode* node, EngineCore::Game* game);
    /// Reads a variable element and gives its name. Another element leaves the variable as it is.
    static EngineCore::String XMLToAiVariableValue(EngineCore::AIVariable* variable,
                                                   const EngineCore::XMLNode* node);
};

}  // namespace Corvane::ClientCore
