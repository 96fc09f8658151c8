#pragma once

#include <initializer_list>

#include "EngineCore/HighLevel/Game/GamePlayer.h"

namespace Corvane::ClientCore {

/// Builds and reads what the client exchanges with others.
///
/// A player environment in XML is an element "VE" with the user's identifier "i" (or "userId") and the
/// environment's name "n" (or "name"). Each child is a variable, "V" (or "Var"), with its type "t" (or
/// "type"), its name "n" (or "name") and its value as text: 1 or "NUMBER", 2 or "STRING", 3 or "BOOLEAN", and
/// 4 for a table, whose elements are variables without names.
///
/// Before others read it, it is decoded like a web form. Texts therefore have "+", "%" and what XML means
/// otherwise as references like "&#43;", which come through that.
class MessageBuilder {
public:
    /// Appends the variables that fit a pattern, or all without one, as the "VE" element of a user.
    static void BuildGamePlayerEnvironmentSave_XML(uint32_t userID, const EngineCore::String& name,
                                                   const EngineCore::GamePlayer::Environment& variables,
                                                   const char* pattern, EngineCore::String& xml);
    static void AiVariableValueToXML(const EngineCore::AIVariable& variable, const EngineCore::String& name,
                                     EngineCore::String& xml);
    /// The variables of a "VE" element. One without a value is gone.
    static EngineCore::GamePlayer::Environment ReadVariables(const EngineCore::XMLNode& node);
    /// Applies a "VE" element to the user whom it is for. Without a name it is about the user's current one.
    static void GamePlayerEnvironmentLoad(const EngineCore::XMLNode& node, EngineCore::GamePlayer& user);
    /// Reads a variable element and gives its name. Another element leaves the variable as it is.
    static EngineCore::String XMLToAiVariableValue(EngineCore::AIVariable* variable,
                                                   const EngineCore::XMLNode* node);
    /// The value of the first of the attributes that has one, or an empty text.
    static EngineCore::String GetAttribute(const EngineCore::XMLNode& node,
                                           std::initializer_list<const char*> names);
};

}  // namespace Corvane::ClientCore
