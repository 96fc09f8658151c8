#pragma once

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/File.h"
#include "EngineCore/LowLevel/Core/String.h"

namespace Corvane::EngineCore {

/// Lines of script that the authoring tool runs when it tests a game. The player keeps them and gives them
/// back.
class GameEditionData {
public:
    const Array<String>& GetTestScriptCommands() const { return m_commands; }
    bool AddTestScriptCommand(const String& command);
    /// False when the index is greater than the count.
    bool InsertTestScriptCommandAt(uint32_t index, const String& command);
    void RemoveTestScriptCommandAt(uint32_t index);
    void RemoveAllTestScriptCommands() { m_commands.RemoveAll(true); }

    bool Save(File& file) const;
    bool Load(File& file);

private:
    Array<String> m_commands;
};

}  // namespace Corvane::EngineCore
