#pragma once

#include <optional>
#include <set>
#include <string>

#include "EngineCore/HighLevel/Game/GamePlayer.h"

namespace Corvane::ClientCore {

/// What scripts are told of a variable.
enum VariableStatus : uint16_t { kReady, kNone, kLoading, kSaving };
/// Of variables. In each, '*' stands for any characters.
using VariableNames = std::set<std::string>;

/// None without a value is ready. With a former status, only those change that have it.
void SetVariableStatus(EngineCore::GamePlayer& user, const VariableNames& names, VariableStatus status,
                       std::optional<VariableStatus> former = {});

/// A user's environment as this device keeps it, between the game that plays it and a server that may have
/// it, too.
///
/// One rule merges them: what has been replaced doesn't come back. A variable keeps its former values while
/// another side may still have one of them: the server what is `unsent`, the game what it has `missed`.
/// Whoever tells a former value is behind, and gets what is here; any other one is a change.
///
/// Say the server had 5 gold, the phone has sent 6, and has 7 by now. The next time the server tells
/// - 7: it has arrived.
/// - 5 or 6: the server is behind, and gets the 7.
/// - 9: the tablet has changed it, too. If the 7 had gone out, the tablet may have gone on from there, and
///   the phone takes the 9. Otherwise the later one wins: the phone sends its 7.
/// A new device can't know what the server had: what a game begins with there gives way to it. So does what
/// was played without a login.
///
/// Two things can still get lost: what another device sends between this one's question and its post, as
/// servers take whole environments; and a value that is set back to an earlier one while nobody hears that it
/// arrived.
///
/// The file: "CVEN", u32 version, u32 size of the content, and the content as a compressed block, which has a
/// check value of its own. The content: the title, the description, and two lists, `variables` and `unsent`.
/// Each has a u32 count, then names and values; in the second, a name comes with each of its values. Files of
/// earlier players may end behind the first list, or have more behind the second.
struct SavedEnvironment {
    using Variables = EngineCore::GamePlayer::Environment;
    /// Of each variable at least one. The first is what the other side had when it was heard last, and none
    /// where there was none, or nobody knows. The others follow in the order in which they were replaced.
    using FormerValues = EngineCore::StringHashTable<EngineCore::Array<EngineCore::AIVariable>>;

    /// While it lives, other players on this device leave the folder's environments alone. One at a time.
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
    Variables variables;
    /// Of those that no server has confirmed as they are here, or as gone: what the server had before, then
    /// each value that has gone out. A new one also has what it began with, as other devices may have begun
    /// with the same.
    FormerValues unsent;

    /// What is at a path. For a moment the disk may not tell that: when too many files are open, say.
    enum class FileState { kThere, kMissing, kDamaged, kUnknown };
    using enum FileState;

    /// A crash or a full disk leaves the old file as it was. A damaged one makes room and is kept.
    bool Save(const EngineCore::String& path) const;
    /// Changes something only if it is there, and warns when it is damaged.
    FileState Load(const EngineCore::String& path);

    // Where the game hasn't heard yet what a server or another player on this device has changed here, it has
    // `missed` that.

    /// Afterwards, nothing of these names is missed.
    void GiveToUser(EngineCore::GamePlayer& user, const VariableNames& names, FormerValues& missed) const;
    /// What the user has changed since is newer, and stays missed.
    void GiveMissed(Variables& user, FormerValues& missed) const;
    /// What the user has changed of the variables of these names counts.
    void TakeFromUser(const Variables& user, const VariableNames& names, FormerValues& missed);
    /// Another player on this device has changed what was `former`.
    void NoteMissed(const Variables& former, FormerValues& missed) const;
    /// What is newer on the server counts, too. One without a value is gone; what the server doesn't know
    /// stays.
    void TakeFromServer(const Variables& server, const VariableNames& names, FormerValues& missed);
    /// What is unsent goes out now.
    void NoteSent();
    /// Where no server is, none can bring back what is gone, unless one had it before.
    void ForgetRemoved();
    /// For another one, which has heard nothing of it yet.
    void ForgetServer();
    VariableNames GetUnsentNames() const;
};

}  // namespace Corvane::ClientCore
