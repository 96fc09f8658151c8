#include "ClientCore/Messaging/MessageBuilder.h"

#include <charconv>
#include <cstring>
#include <iterator>

#include "EngineCore/HighLevel/Game/Game.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

namespace {

String Encode(const String& text) {
    String result;
    for (uint32_t i = 0; i < text.GetLength(); ++i) {
        const auto byte = uint8_t(text[i]);
        if (byte < ' ' || std::strchr("&<>\"'+%", byte))
            result += String().Format("&#%u;", byte);
        else
            result += char(byte);
    }
    return result;
}

template <typename T>
T Parse(const String& text, T number) {
    // Unlike the C library's functions this one reads a point as a point in every language, but no blanks.
    const char* start = text.GetText() + std::strspn(text.GetText(), " \t\r\n+");
    std::from_chars(start, text.GetText() + text.GetLength(), number);
    return number;
}

}  // namespace

String MessageBuilder::GetAttribute(const XMLNode& node, std::initializer_list<const char*> names) {
    for (const char* name : names) {
        const char* value = node.Attribute(name);
        if (value && *value) return String(value).HTMLDecode();
    }
    return {};
}

void MessageBuilder::BuildGamePlayerEnvironmentSave_XML(uint32_t userID, const String& name,
                                                        const GamePlayer::Environment& variables,
                                                        const char* pattern, String& xml) {
    xml += String().Format("<VE i=\"%u\" n=\"%s\">", userID, Encode(name).GetText());
    for (uint32_t i = 0; i < variables.GetCount(); ++i) {
        const String& variable = variables.GetKeyAt(i);
        if (!pattern || variable.Match(pattern)) AiVariableValueToXML(variables.GetValueAt(i), variable, xml);
    }
    xml += "</VE>";
}

void MessageBuilder::AiVariableValueToXML(const AIVariable& variable, const String& name, String& xml) {
    xml += String().Format("<V t=\"%u\" ", variable.GetType());
    if (!name.IsEmpty()) xml += "n=\"" + Encode(name) + "\" ";
    xml += '>';
    switch (variable.GetType()) {
        case AIVariable::kNumber: {
            // With a point in every language, too. No number is longer.
            char text[64];
            const auto end =
                std::to_chars(text, std::end(text), variable.GetNumberValue(), std::chars_format::fixed, 6);
            xml.AddData(uint32_t(end.ptr - text), text);
            break;
        }
        case AIVariable::kString:
            xml += Encode(variable.GetStringValue());
            break;
        case AIVariable::kBoolean:
            xml += variable.GetBooleanValue() ? "true" : "false";
            break;
        case AIVariable::kTable:
            for (const AIVariable& element : *variable.GetTableValue())
                AiVariableValueToXML(element, {}, xml);
            break;
        default:
            break;
    }
    xml += "</V>";
}

String MessageBuilder::XMLToAiVariableValue(AIVariable* variable, const XMLNode* node) {
    if (!variable || !node || (!(node->GetName() == "V") && !(node->GetName() == "Var"))) return {};
    const String type = GetAttribute(*node, {"t", "type"});
    const String text = String(node->GetValue()).HTMLDecode();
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
    return GetAttribute(*node, {"n", "name"});
}

GamePlayer::Environment MessageBuilder::ReadVariables(const XMLNode& node) {
    Array<std::pair<String, AIVariable>> read;
    // Of several with one name, the last counts.
    for (uint32_t i = node.GetChildCount(); i-- > 0;) {
        const XMLNode& child = *node.GetChild(i);
        AIVariable value;
        String name = XMLToAiVariableValue(&value, &child);
        // Those of unknown types have no value that we could read.
        const bool isKnown = value.GetType() != AIVariable::kNil || GetAttribute(child, {"t", "type"}) == "0";
        if (isKnown) read.Add({std::move(name), std::move(value)});
    }
    GamePlayer::Environment variables;
    variables.AddAll(read);
    return variables;
}

void MessageBuilder::GamePlayerEnvironmentLoad(const XMLNode& node, GamePlayer& user) {
    const String environment = GetAttribute(node, {"n", "name"});
    if (!environment.IsEmpty()) user.SetEnvironmentName(environment);

    // An environment without variables gets one, by which scripts see that it is there.
    if (node.GetChildCount() == 0) user.SetEnvironmentVariable("__Dummy__", AIVariable());
    const GamePlayer::Environment variables = ReadVariables(node);
    for (uint32_t i = 0; i < variables.GetCount(); ++i) {
        const AIVariable& value = variables.GetValueAt(i);
        if (value.GetType() != AIVariable::kNil) user.SetEnvironmentVariable(variables.GetKeyAt(i), value);
    }
}

}  // namespace Corvane::ClientCore
