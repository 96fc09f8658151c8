#pragma once

#include <set>
#include <string>

#include "EngineCore/HighLevel/Game/GamePlayer.h"

namespace Corvane::ClientCore {

/// What scripts are told of a variable.
enum VariableStatus : uint16_t { kReady, kNone, kLoading, kSaving };
/// Of the variables that fit the pattern. None without a value is ready.
void SetVariableStatus(EngineCore::GamePlayer& user, const char* pattern, VariableStatus status);
void SetVariableStatus(EngineCore::GamePlayer& user, const std::set<std::string>& patterns,
                       VariableStatus status);

/// A user's environment as a file keeps it.
///
/// The file: "CVEN", u32 version, u32 size of the content, and the content as a compressed block, which has a
/// check value of its own. The content: the title, the description, and the variables with a u32 count before
/// them, each a name and a value.
struct SavedEnvironment {
    EngineCore::String title;
    EngineCore::String description;
    EngineCore::GamePlayer::Environment variables;

    /// A crash or a full disk leaves the old file as it was. One that can't be read makes room and is kept.
    bool Save(const EngineCore::String& path) const;
    /// False, with a warning and without a change, when the file is damaged.
    bool Load(const EngineCore::String& path);
};

}  // namespace Corvane::ClientCore
