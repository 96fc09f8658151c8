#pragma once

#include <functional>
#include <map>
#include <span>
#include <string>
#include <vector>

#include "ClientCore/Game/GameUser.h"
#include "ClientCore/Game/SavedEnvironment.h"
#include "EngineCore/HighLevel/XML/XMLObject.h"

namespace Corvane::ClientCore {

class EnvironmentServer;

/// The bridge to the running game: it carries the host's requests, the session's users and saved
/// environments.
class GameManager {
public:
    using Arguments = EngineCore::Array<EngineCore::AIVariable>;
    /// Sees an event in place of the AI model; false passes it on.
    using EventHook = std::function<bool(const Arguments& arguments)>;
    /// What a microphone has recorded, as it travels between players.
    struct Voice {
        std::span<const uint8_t> samples;
        uint16_t frequency;
        uint8_t channelCount;
    };

    ~GameManager() { SetGame(nullptr); }

    /// The folder of saved environments. Ends with '/'. What killed players have left in it unfinished goes.
    void SetSavesRoot(const EngineCore::String& path);

    /// Serves a game from now on, or none.
    void SetGame(EngineCore::Game* game);
    EngineCore::Game* GetGame() const { return m_game; }
    /// The players of a session know by it that theirs is the same game; 0 without a game.
    uint32_t GetGameKey() const { return m_gameKey; }
    /// Before the game's own frame.
    void RunOneFrame();

    // The host. Requests wait until a game runs; the user is the one at this device.

    void ForgetRequests() { m_requests.clear(); }
    void SendEvent(const EngineCore::String& aiModel, const EngineCore::String& event,
                   const Arguments& arguments);
    void CallHUDAction(const EngineCore::String& tag, const Arguments& arguments);
    /// Without a function the hook is removed.
    void SetEventHook(const EngineCore::String& aiModel, const EngineCore::String& event, EventHook hook);

    // The session.

    /// Changes with the session's host.
    uint32_t GetLocalUserID() const { return m_localUserID; }
    /// The user at this device is known to the others by it.
    void SetLocalUserID(uint32_t id);
    /// More are ignored, except for the local one.
    static constexpr uint32_t kMostUsers = 10000;
    /// Also moves a user that is known into the scene.
    void AddNewGameUser(uint32_t id, uint32_t sceneID);
    void RemoveGameUser(uint32_t id);
    /// Those at other devices: the session is over.
    void RemoveRemoteUsers();
    /// Null for an unknown user.
    GameUser* GetGameUser(uint32_t id) const;
    const EngineCore::IntegerHashTable<EngineCore::Ref<GameUser>>& GetGameUsers() const { return m_users; }

    // The links to the other players join here: they take the game's messages to other users, and voices.

    void SetMessageRouter(EngineCore::MessageManager::FlushCallback router) {
        m_messageRouter = std::move(router);
    }
    void SetVoiceSender(std::function<void(const Voice& voice)> sender) { m_voiceSender = std::move(sender); }
    /// To the users in the current player's sound diffusion list.
    void SendVoice(const Voice& voice) const {
        if (m_voiceSender) m_voiceSender(voice);
    }
    /// Of another user, who is heard from where the game has placed the user's voice.
    void PlayVoice(uint32_t userID, const Voice& voice) const;

    // Environments. Each lies in the folder of its game, and there, once a server keeps it too, in that of
    // the account that saved it.

    /// Where an environment lies. While it isn't there, what was saved without a login is read.
    struct EnvironmentPath {
        EngineCore::String own;
        EngineCore::String former;
    };

    /// Who has logged in, whatever the session's host calls the user. 0 for nobody.
    void SetAccountID(uint32_t id);
    /// Whose environments the game gets: without a login, those of whoever had one here last. 0 while the
    /// game has known nobody at an environment server.
    uint32_t GetAccountID() const;
    /// Of the game that runs. Ends with '/'.
    EngineCore::String GetEnvironmentFolder() const;
    EnvironmentPath GetEnvironmentPath(const EngineCore::String& name) const;

    // With a pattern, in which '*' stands for any characters, only the variables that it fits.

    /// With a pattern, the variables are kept as they are now and written by `WriteEnvironments`. False when
    /// the disk doesn't take them; the game still finds them, and a server gets them.
    bool SaveEnvironment(EngineCore::GamePlayer* user, const EngineCore::String& name,
                         const char* pattern = nullptr);
    bool LoadEnvironment(EngineCore::GamePlayer* user, const EngineCore::String& name,
                         const char* pattern = nullptr);
    /// At the end of each frame: a game may save a hundred variables in one, and the disk is slow.
    void WriteEnvironments();

    // The environment server, which keeps them, too.

    /// Null for none.
    void SetEnvironmentServer(EnvironmentServer* server) { m_environmentServer = server; }
    /// Reads the file, and writes it again.
    SavedEnvironment ChangeEnvironment(const EnvironmentPath& path,
                                       const std::function<void(SavedEnvironment&)>& change);
    /// What it has goes into the file, and into the game if that plays it. Gives what the file is now.
    SavedEnvironment TakeFromServer(const EnvironmentPath& path, const SavedEnvironment::Variables& server,
                                    const VariableNames& names);
    /// Tells the game that a load or a save has ended. What the server still lacks has failed.
    void EndTransfer(const EnvironmentPath& path, VariableStatus status);
    /// Takes documents; the next frame applies the player environments in them.
    EngineCore::XMLObject& GetEnvironmentXML() { return m_environmentXML; }

private:
    struct UnwrittenEnvironment {
        /// What was saved of it.
        VariableNames names;
        SavedEnvironment content;
    };

    /// What the microphone has heard meanwhile.
    void SendOwnVoice() const;
    void PlaceVoices() const;
    /// Whether the message has left for other players, or a hook has consumed it.
    bool FilterMessage(const uint8_t* record, uint32_t size) const;
    /// The user whom a "VE" element is for. Null for nobody in the game.
    EngineCore::GamePlayer* GetOwner(const EngineCore::XMLNode& environment) const;
    void TakeEnvironment(const EngineCore::XMLNode& environment);
    void ReadLastAccount();
    void WriteLastAccount();
    bool ReadEnvironment(const EnvironmentPath& path, SavedEnvironment& environment) const;
    bool WriteEnvironment(const EngineCore::String& name, const UnwrittenEnvironment& unwritten);

    EngineCore::Game* m_game = nullptr;
    uint32_t m_gameKey = 0;
    uint32_t m_localUserID = 0;
    uint32_t m_accountID = 0;
    /// Of the game, who had environments at a server here last.
    uint32_t m_lastAccountID = 0;
    EngineCore::IntegerHashTable<EngineCore::Ref<GameUser>> m_users;
    EngineCore::String m_savesRoot;
    /// By name.
    std::map<std::string, UnwrittenEnvironment> m_unwrittenEnvironments;
    /// By file, those that the disk hasn't taken.
    std::map<std::string, SavedEnvironment> m_refusedEnvironments;
    EngineCore::XMLObject m_environmentXML;
    EnvironmentServer* m_environmentServer = nullptr;
    std::vector<std::function<void()>> m_requests;
    /// By the names of model and event, one behind the other.
    std::map<std::string, EventHook, std::less<>> m_eventHooks;
    EngineCore::MessageManager::FlushCallback m_messageRouter;
    std::function<void(const Voice&)> m_voiceSender;
};

}  // namespace Corvane::ClientCore
