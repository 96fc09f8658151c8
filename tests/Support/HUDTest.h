#pragma once

#include <string>

#include "EngineCore/HighLevel/HUD/HUDTree.h"
#include "tests/Support/AITest.h"
#include "tests/Support/LogCapture.h"

namespace Corvane::Testing {

/// Fixture of tests with the interface of the game's user.
class HUDTest : public AITest {
protected:
    HUDTest() : m_user(m_game->CreatePlayer(0, true)), m_tree(*EngineCore::HUDTree::Get(m_user)) {}

    /// A component of some size, which takes input if its type does.
    EngineCore::HUDElement* Add(EngineCore::HUDElement::Type type, const char* tag = nullptr) {
        EngineCore::HUDElement* element = m_tree.CreateElement(type, tag);
        element->SetSize({1, 1});
        return element;
    }
    /// An action with commands that are all complete.
    EngineCore::HUDAction* AddAction(const char* tag = nullptr) { return m_tree.CreateAction(tag); }
    template <typename... Arguments>
    static void AddCommand(EngineCore::HUDAction* action, EngineCore::HUDAction::CommandType type,
                           const Arguments&... arguments) {
        action->BeginCommand(type);
        (action->PushCommandArgument(GetValue(arguments)), ...);
        action->EndCommand();
    }
    void RunFrames(int count, float seconds = 0.1f) {
        for (; count > 0; --count) m_tree.RunOneFrame(seconds);
    }

    /// The tags of components in their order.
    static std::string GetTags(const EngineCore::Array<EngineCore::HUDElement*>& elements) {
        std::string tags;
        for (const EngineCore::HUDElement* element : elements)
            tags += element->GetTag() ? element->GetTag()->GetText() : "-";
        return tags;
    }

    LogCapture m_log;
    EngineCore::GamePlayer* m_user;
    EngineCore::HUDTree& m_tree;

private:
    template <typename T>
    static EngineCore::HUDAction::Value GetValue(const T& argument) {
        if constexpr (std::is_same_v<T, EngineCore::HUDElement*>)
            return EngineCore::HUDLink<EngineCore::HUDElement>(argument);
        else if constexpr (std::is_same_v<T, EngineCore::HUDAction*>)
            return EngineCore::HUDLink<EngineCore::HUDAction>(argument);
        else if constexpr (std::is_same_v<T, EngineCore::HUDTimer*>)
            return EngineCore::HUDLink<EngineCore::HUDTimer>(argument);
        else if constexpr (std::is_same_v<T, int> || std::is_same_v<T, EngineCore::HUDAction::Interpolator>)
            return float(argument);
        else
            return argument;
    }
};

}  // namespace Corvane::Testing
