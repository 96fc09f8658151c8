#pragma once

#include <set>
#include <string>
#include <utility>

#include "EngineCore/HighLevel/Game/GamePlayer.h"

namespace Corvane::ClientCore {

/// What scripts are told of a variable.
enum VariableStatus : uint16_t { kReady, kNone, kLoading, kSaving };
/// Of variables. In each, '*' stands for any characters.
using VariableNames = std::set<std::string>;

/// Whether a server can't tell them apart. None is like an empty one.
bool AreSame(const EngineCore::AIVariable* a, const EngineCore::AIVariable* b);
bool Fits(const EngineCore::String& name, const VariableNames& names);
/// None without a value is ready.
void SetVariableStatus(EngineCore::GamePlayer& user, const VariableNames& names, VariableStatus status);

/// A user's environment as this device knows it: what was saved here, and what a server has told.
///
/// The file: "CVEN", u32 version, u32 size of the content, and the content as a compressed block, which has a
/// check value of its own. The content: the title, the description, since version 2 a byte that is 1 when it
/// is answered, and the variables with a u32 count before them, each a name, a value and, since version 2, a
/// byte that is 1 when it is unsent. One that is gone has no value.
struct SavedEnvironment {
    using Variables = EngineCore::Array<std::pair<EngineCore::String, EngineCore::AIVariable>>;

    /// While it lives, other players on this device leave the folder's environments as they are. One at a
    /// time.
    class Lock {
    public:
        explicit Lock(const EngineCore::String& path);
        Lock(const Lock&) = delete;
        Lock& operator=(const Lock&) = delete;
        ~Lock();

    private:
        const int m_folder;
    };

    EngineCore::String title;
    EngineCore::String description;
    EngineCore::GamePlayer::Environment variables;
    /// Those that no server has confirmed as they are here, also when they are gone.
    VariableNames unsent;
    /// Whether a server has ever told what it has of it. Until then all that it has is newer: on a new
    /// device, a game saves what it begins with.
    bool isAnswered = false;

    /// A crash or a full disk leaves the old file as it was. One that can't be read makes room and is kept.
    bool Save(const EngineCore::String& path) const;
    /// False, with a warning and without a change, when the file is damaged.
    bool Load(const EngineCore::String& path);

    void GiveToUser(EngineCore::GamePlayer& user, const VariableNames& names) const;
    /// The variables of these names become those of the user. What changes is unsent.
    void TakeFromUser(const EngineCore::GamePlayer::Environment& user, const VariableNames& names);
    /// Of these names, those that aren't unsent become the server's; with its first answer, all that are, too.
    /// Gives what changes.
    Variables TakeFromServer(const Variables& server, const VariableNames& names);
    /// The server has got all that was unsent. What has changed since still is.
    void Confirm(const SavedEnvironment& sent);
};

}  // namespace Corvane::ClientCore
