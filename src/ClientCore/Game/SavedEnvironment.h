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

/// A user's environment as this device knows it, and what of it a server lacks.
///
/// Of each variable that has changed here it remembers what the server had before. Say that was 5 gold, and
/// the phone saves 6. The next time the server tells
/// - 6: the save has arrived.
/// - 5: it hasn't, and goes out once more.
/// - 9: the tablet has changed it, too. If the 6 had gone out, the tablet has gone on from there, and the
///   phone takes the 9. Otherwise the later one wins: the phone sends its 6.
///
/// The file: "CVEN", u32 version, u32 size of the content, and the content as a compressed block, which has a
/// check value of its own. The content: the title, the description, and two lists, `variables` and `unsent`.
/// Each has a u32 count, then names and values. In the end comes the u16 status of each one that is unsent.
/// Earlier players know the first list.
struct SavedEnvironment {
    using Variables = EngineCore::GamePlayer::Environment;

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
    Variables variables;
    /// Those that no server has confirmed as they are here, or as gone. Each has the value that the server
    /// had before, or none. Its status is `kSaving` once what is here has gone out. Where the server had
    /// none, it then is the first value that has gone out, and `kNone`.
    Variables unsent;

    /// A crash or a full disk leaves the old file as it was. One that can't be read makes room and is kept.
    bool Save(const EngineCore::String& path) const;
    /// False, with a warning and without a change, when the file is damaged.
    bool Load(const EngineCore::String& path);

    void GiveToUser(EngineCore::GamePlayer& user, const VariableNames& names) const;
    /// The variables of these names become those of the user. What changes is unsent.
    void TakeFromUser(const Variables& user, const VariableNames& names);
    /// What is unsent goes out now.
    void NoteSent();
    /// The variables of these names become the server's, in which one without a value is gone. What is unsent
    /// stays, unless another device has gone on from it or had that variable first: a game on a new device
    /// saves what it begins with.
    void TakeFromServer(const Variables& server, const VariableNames& names);
    /// For another one, which has heard nothing of it yet.
    void ForgetServer();
    VariableNames GetUnsentNames() const;

private:
    /// The content of one that is open.
    bool Load(EngineCore::File& file);
};

/// Whether a server can't tell them apart. None is like an empty one.
bool AreSame(const EngineCore::AIVariable* a, const EngineCore::AIVariable* b);

}  // namespace Corvane::ClientCore
