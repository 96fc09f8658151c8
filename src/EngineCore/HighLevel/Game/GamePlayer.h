#pragma once

#include <memory>

#include "EngineCore/HighLevel/AI/AIController.h"
#include "EngineCore/HighLevel/Game/PlayerInterface.h"
#include "EngineCore/HighLevel/Object/Object.h"
#include "EngineCore/LowLevel/Resource/RefCounter.h"

namespace Corvane::EngineCore {

class Game;

/// One user of a game, at this device or at another.
class GamePlayer : public RefCounter, public ScriptTarget, public Allocated<Memory::kGeneral> {
public:
    static constexpr uint32_t kNoID = 0xFFFFFFFF;
    using Environment = StringHashTable<AIVariable>;

    explicit GamePlayer(Game* game);

    Game* GetGame() const { return m_game; }
    uint32_t GetID() const { return m_id; }
    void SetID(uint32_t id) { m_id = id; }
    bool IsLocal() const { return m_local; }
    void SetLocal(bool local) { m_local = local; }
    /// The key of the user's scene among the game's referenced scenes; 0 for none.
    uint32_t GetCurrentSceneID() const { return m_currentSceneID; }
    void SetCurrentSceneID(uint32_t id) { m_currentSceneID = id; }

    AIController* GetAIController() { return &m_aiController; }
    /// Null while the engine has no interface to offer.
    PlayerInterface* GetInterface() const { return m_interface.get(); }
    bool CreateHUDTree();
    void DestroyHUDTree() { m_interface.reset(); }

    Object* GetMainObject() const { return m_mainObject; }
    void SetMainObject(Object* object) { m_mainObject = object; }
    Object* GetMainCamera() const { return m_mainCamera; }
    void SetMainCamera(Object* camera) { m_mainCamera = camera; }
    /// The main camera unless another one was made active.
    Object* GetActiveCamera() const { return m_activeCamera ? m_activeCamera : m_mainCamera; }
    /// Takes only cameras; null returns to the main camera.
    void SetActiveCamera(Object* camera);

    const String& GetEnvironmentName() const { return m_environmentName; }
    void SetEnvironmentName(const String& name) { m_environmentName = name; }
    const String& GetEnvironmentTitle() const { return m_environmentTitle; }
    void SetEnvironmentTitle(const String& title) { m_environmentTitle = title; }
    const String& GetEnvironmentDescription() const { return m_environmentDescription; }
    void SetEnvironmentDescription(const String& description) { m_environmentDescription = description; }
    Environment& GetEnvironment() { return m_environment; }
    /// The variable of that name, added empty when missing.
    AIVariable* AddEnvironmentVariable(const String& name);
    void SetEnvironmentVariable(const String& name, const AIVariable& value);
    /// Many at once, which is faster. Of several with one name, the last counts.
    void SetEnvironmentVariables(const Array<std::pair<String, AIVariable>>& variables);
    void RemoveEnvironmentVariable(const String& name) { m_environment.Remove(name); }
    void RemoveEnvironmentVariableAt(uint32_t index);
    void RemoveAllEnvironmentVariables() { m_environment.RemoveAll(true); }

    /// Where this user's voice comes from, and who hears it.
    Object* GetSoundSourceObject() const { return m_soundSource; }
    void SetSoundSourceObject(Object* object) { m_soundSource = object; }
    float GetSoundSourceRolloffFactor() const { return m_soundRolloffFactor; }
    void SetSoundSourceRolloffFactor(float factor) { m_soundRolloffFactor = factor > 0 ? factor : 0; }
    float GetSoundSourceReferenceDistance() const { return m_soundReferenceDistance; }
    void SetSoundSourceReferenceDistance(float distance) {
        m_soundReferenceDistance = distance > 0 ? distance : 0;
    }
    const Array<uint32_t>& GetSoundDiffusionList() const { return m_soundDiffusionList; }
    bool AddUserToSoundDiffusionList(uint32_t id);
    void RemoveUserFromSoundDiffusionList(uint32_t id);
    void EmptySoundDiffusionList();
    /// Whether the list has changed since the last call.
    bool TakeSoundDiffusionListChange();

    /// Clears every reference to an object that is being destroyed.
    void InvalidateObjectReferences(const Object* object);
    /// Lets go of the objects of a scene that the user leaves, or that is unloaded.
    void ReleaseObjects(const Scene* scene);

private:
    ~GamePlayer() override;

    /// Lets go of the objects for which the condition holds.
    template <typename Condition>
    void ReleaseObjectsIf(Condition condition);

    Game* m_game;
    uint32_t m_id = kNoID;
    bool m_local = true;
    bool m_soundDiffusionListChanged = false;
    uint32_t m_currentSceneID = 0;
    AIController m_aiController;
    std::unique_ptr<PlayerInterface> m_interface;
    Ref<Object> m_mainObject;
    Ref<Object> m_mainCamera;
    Ref<Object> m_activeCamera;
    String m_environmentName;
    String m_environmentTitle;
    String m_environmentDescription;
    Environment m_environment;
    Ref<Object> m_soundSource;
    float m_soundReferenceDistance = 1;
    float m_soundRolloffFactor = 1;
    Array<uint32_t> m_soundDiffusionList;
};

}  // namespace Corvane::EngineCore
