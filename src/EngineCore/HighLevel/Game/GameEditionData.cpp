#include "EngineCore/HighLevel/Game/GameEditionData.h"

#include <algorithm>

namespace Corvane::EngineCore {

bool GameEditionData::AddTestScriptCommand(const String& command) {
    return m_commands.Add(command) != m_commands.kNone;
}

bool GameEditionData::InsertTestScriptCommandAt(uint32_t index, const String& command) {
    return m_commands.InsertAt(index, command);
}

void GameEditionData::RemoveTestScriptCommandAt(uint32_t index) {
    m_commands.RemoveAt(index);
}

// The version, the count in one byte, and the commands.

bool GameEditionData::Save(File& file) const {
    constexpr uint8_t kVersion = 1;
    const uint8_t count = uint8_t(std::min(m_commands.GetCount(), 255u));
    file << kVersion << count;
    for (uint32_t i = 0; i < count; ++i) file << m_commands[i];
    return true;
}

bool GameEditionData::Load(File& file) {
    // Games may come without edition data, or with a damaged one: nothing here may count as damage of the
    // game.
    uint8_t version, count;
    if (!file.CanHold(sizeof(version) + sizeof(count), 1)) return false;
    for (file >> version >> count; count > 0; --count) {
        uint32_t length;
        if (!file.CanHold(sizeof(length), 1)) return false;
        file >> length;
        if (!file.CanHold(length, 1)) return false;
        String command;
        file.SetPosition(file.GetPosition() - uint32_t(sizeof(length)));
        file >> command;
        AddTestScriptCommand(command);
    }
    return true;
}

}  // namespace Corvane::EngineCore
