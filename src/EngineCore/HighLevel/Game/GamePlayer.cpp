#include "EngineCore/HighLevel/Game/GamePlayer.h"

#include "EngineCore/HighLevel/Services/EngineServices.h"

namespace Corvane::EngineCore {

GamePlayer::GamePlayer(Game* game) : m_game(game), m_aiController(nullptr, this) {
    CreateHUDTree();
}

GamePlayer::~GamePlayer() = default;

bool GamePlayer::CreateHUDTree() {
    const PlayerInterface::Creator creator = EngineServices::GetPlayerInterfaceCreator();
    if (!m_interface && creator) m_interface.reset(creator(this));
    return m_interface != nullptr;
}

void GamePlayer::SetActiveCamera(Object* camera) {
    if (!camera || camera->HasType(Object::kTypeCamera)) m_activeCamera = camera;
}

AIVariable* GamePlayer::AddEnvironmentVariable(const String& name) {
    m_environment.AddEmpty(name);
    return m_environment.Get(name);
}

void GamePlayer::SetEnvironmentVariable(const String& name, const AIVariable& value) {
    if (AIVariable* variable = AddEnvironmentVariable(name)) *variable = value;
}

void GamePlayer::SetEnvironmentVariables(const Array<std::pair<String, AIVariable>>& variables) {
    m_environment.AddAll(variables);
    for (const auto& [name, value] : variables) SetEnvironmentVariable(name, value);
}

void GamePlayer::RemoveEnvironmentVariableAt(uint32_t index) {
    if (index < m_environment.GetCount()) m_environment.RemoveAt(index);
}

bool GamePlayer::AddUserToSoundDiffusionList(uint32_t id) {
    if (m_soundDiffusionList.AddIfNotPresent(id)) m_soundDiffusionListChanged = true;
    return m_soundDiffusionList.Search(id) != m_soundDiffusionList.kNone;
}

void GamePlayer::RemoveUserFromSoundDiffusionList(uint32_t id) {
    if (m_soundDiffusionList.Remove(id)) m_soundDiffusionListChanged = true;
}

void GamePlayer::EmptySoundDiffusionList() {
    if (m_soundDiffusionList.IsEmpty()) return;
    m_soundDiffusionList.RemoveAll(true);
    m_soundDiffusionListChanged = true;
}

bool GamePlayer::TakeSoundDiffusionListChange() {
    return std::exchange(m_soundDiffusionListChanged, false);
}

template <typename Condition>
void GamePlayer::ReleaseObjectsIf(Condition condition) {
    for (Ref<Object>* object : {&m_mainObject, &m_mainCamera, &m_activeCamera, &m_soundSource}) {
        if (*object && condition(object->Get())) *object = nullptr;
    }
}

void GamePlayer::InvalidateObjectReferences(const Object* object) {
    m_aiController.InvalidateObjectReferences(object);
    if (m_mainObject && m_mainObject->GetAIController()) {
        m_mainObject->GetAIController()->InvalidateObjectReferences(object);
    }
    ReleaseObjectsIf([object](const Object* held) { return held == object; });
}

void GamePlayer::ReleaseObjects(const Scene* scene) {
    ReleaseObjectsIf([scene](const Object* held) { return held->GetScene() == scene; });
}

}  // namespace Corvane::EngineCore
