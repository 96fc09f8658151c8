#include "ClientCore/Messaging/MessageBuilder.h"

#include <charconv>

#include "EngineCore/HighLevel/Game/Game.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

namespace {

/// The value of an attribute by its short or its long name, or an empty text.
String GetAttribute(const XMLNode* node, const char* name, const char* longName) {
    const char* value = node->Attribute(name);
    return value && *value ? value : node->Attribute(longName);
}

template <typename T>
T Parse(const String& text, T number) {
    // Unlike the C library's functions this one reads a point as a point in every language.
    std::from_chars(text.GetText(), text.GetText() + text.GetLength(), number);
    return number;
}

}  // namespace

String MessageBuilder::XMLToAiVariableValue(AIVariable* variable, const XMLNode* node) {
    if (!variable || !node || (!(node->GetName() == "V") && !(node->GetName() == "Var"))) return {};
    const String type = GetAttribute(node, "t", "type");
    const String& text = node->GetValue();
    if (type == "1" || type == "NUMBER") {
        variable->SetNumberValue(float(Parse(text, 0.0)));
    } else if (type == "2" || type == "STRING") {
        variable->SetStringValue(text);
    } else if (type == "3" || type == "BOOLEAN") {
        variable->SetBooleanValue(text == "true" || text == "1");
    } else if (type == "4") {
        AIVariable::Table table;
        for (uint32_t i = 0; i < node->GetChildCount(); ++i) {
            AIVariable element;
            XMLToAiVariableValue(&element, node->GetChild(i));
            table.Add(std::move(element));
        }
        variable->SetTableValue(table);
    }
    return GetAttribute(node, "n", "name");
}

bool MessageBuilder::GamePlayerEnvironmentLoad(const XMLNode* node, Game* game) {
    const String id = node ? GetAttribute(node, "i", "userId") : String();
    GamePlayer* user = game && !id.IsEmpty() ? game->GetPlayer(Parse(id, 0u)) : nullptr;
    if (!user) return false;
    user->SetEnvironmentName(GetAttribute(node, "n", "name"));

    // An environment without variables gets one, by which scripts see that it is there.
    if (node->GetChildCount() == 0) user->SetEnvironmentVariable("__Dummy__", AIVariable());
    for (uint32_t i = 0; i < node->GetChildCount(); ++i) {
        AIVariable value;
        const String name = XMLToAiVariableValue(&value, node->GetChild(i));
        if (value.GetType() != AIVariable::kNil) user->SetEnvironmentVariable(name, value);
    }
    return true;
}

}  // namespace Corvane::ClientCore
