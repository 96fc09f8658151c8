#pragma once

#include <functional>
#include <map>
#include <span>
#include <string>
#include <vector>

#include "ClientCore/Game/GameEnvironments.h"
#include "ClientCore/Game/GameUser.h"

namespace Corvane::ClientCore {

/// The bridge to the running game: it carries the host's requests, the session's users, and their messages
/// and voices.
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

    /// Serves a game from now on, or none.
    void SetGame(EngineCore::Game* game);
    EngineCore::Game* GetGame() const { return m_game; }
    GameEnvironments& GetEnvironments() { return m_environments; }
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

private:
    /// What the microphone has heard meanwhile.
    void SendOwnVoice() const;
    void PlaceVoices() const;
    /// Whether the message has left for other players, or a hook has consumed it.
    bool FilterMessage(const uint8_t* record, uint32_t size) const;

    EngineCore::Game* m_game = nullptr;
    uint32_t m_gameKey = 0;
    uint32_t m_localUserID = 0;
    EngineCore::IntegerHashTable<EngineCore::Ref<GameUser>> m_users;
    GameEnvironments m_environments;
    std::vector<std::function<void()>> m_requests;
    /// By the names of model and event, one behind the other.
    std::map<std::string, EventHook, std::less<>> m_eventHooks;
    EngineCore::MessageManager::FlushCallback m_messageRouter;
    std::function<void(const Voice&)> m_voiceSender;
};

}  // namespace Corvane::ClientCore
