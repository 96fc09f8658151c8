#include "EngineCore/HighLevel/AI/AIController.h"

#include <algorithm>

#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

namespace Corvane::EngineCore {

AIController::~AIController() {
    for (Walk* walk = m_walk; walk; walk = walk->outer) walk->isControllerGone = true;
    RemoveAllAIInstances();
    AIInstance::ForgetOwners(GetObject(), m_user);
}

AIInstance* AIController::GetAIInstance(const String& modelName) const {
    for (AIInstance* instance : m_instances) {
        if (instance->GetModel()->GetLuaName() == modelName) return instance;
    }
    return nullptr;
}

AIInstance* AIController::AddAIInstance(AIModel* model) {
    const auto runsModel = [model](const AIInstance* instance) { return instance->GetModel() == model; };
    if (!model || std::any_of(m_instances.begin(), m_instances.end(), runsModel)) return nullptr;
    const auto instance = Ref<AIInstance>::Adopt(new AIInstance(GetObject(), m_user));
    if (!instance || m_instances.Add(instance) == m_instances.kNone) return nullptr;
    instance->SetModel(model);
    return instance;
}

void AIController::RemoveAIInstanceAt(uint32_t index) {
    m_instances[index]->SetRemoved();
    m_instances.RemoveAt(index);
    for (Walk* walk = m_walk; walk; walk = walk->outer) walk->next -= index < walk->next;
}

void AIController::RemoveAIInstance(AIModel* model) {
    for (uint32_t i = 0; i < m_instances.GetCount(); ++i) {
        if (m_instances[i]->GetModel() == model) return RemoveAIInstanceAt(i);
    }
}

void AIController::RemoveAllAIInstances() {
    while (!m_instances.IsEmpty()) RemoveAIInstanceAt(m_instances.GetCount() - 1);
}

bool AIController::Copy(const ObjectController& source) {
    RemoveAllAIInstances();
    for (const AIInstance* original : static_cast<const AIController&>(source).m_instances) {
        if (AIInstance* copy = AddAIInstance(original->GetModel())) copy->Copy(original);
    }
    return true;
}

void AIController::Reinit() {
    for (AIInstance* instance : m_instances) instance->Reinit();
}

template <typename Call>
void AIController::ForEachInstance(Call call) {
    Walk walk{m_walk};
    // The link to this function's variable only stays behind in a controller that is gone.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wdangling-pointer"
    m_walk = &walk;
#pragma GCC diagnostic pop
    while (!walk.isControllerGone && walk.next < m_instances.GetCount()) {
        const Ref<AIInstance> instance = m_instances[walk.next++];
        call(instance.Get());
    }
    if (!walk.isControllerGone) m_walk = walk.outer;
}

void AIController::RunOneFrame(float, const Object*) {
    ForEachInstance([](AIInstance* instance) {
        if (instance->IsEnabled()) instance->RunOneFrame();
    });
}

void AIController::OnObjectActivate() {
    ForEachInstance([](AIInstance* instance) { instance->OnObjectActivate(); });
}

void AIController::OnObjectDeactivate() {
    ForEachInstance([](AIInstance* instance) { instance->OnObjectDeactivate(); });
}

void AIController::InvalidateObjectReferences(const Object* object) {
    for (AIInstance* instance : m_instances) instance->InvalidateObjectReferences(object);
}

bool AIController::SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const {
    const bool wantsModels = type == Resource::kAIModel || type == ResourceRef::kEveryType;
    const uint32_t oldCount = refs.GetCount();
    for (const AIInstance* instance : m_instances) {
        const AIModel* model = instance->GetModel();
        if (wantsModels && (!onlyModified || model->HasBeenModified()))
            refs.AddIfNotPresent({Resource::kAIModel, model->GetName()});
        model->SearchReferencedResources(type, refs, onlyModified);
    }
    return refs.GetCount() > oldCount;
}

bool AIController::Save(File& file) const {
    constexpr uint8_t kVersion = 3;
    if (!file.BeginWriteSection()) return false;
    const uint8_t count = uint8_t(std::min(m_instances.GetCount(), 255u));
    file << kVersion << count;
    for (uint32_t i = 0; i < count; ++i) {
        file << m_instances[i]->GetModel()->GetNameForSave();
        file.BeginWriteSection();
        m_instances[i]->Save(file);
        file.EndWriteSection();
    }
    file.EndWriteSection();
    return true;
}

bool AIController::Load(File& file, uint8_t) {
    if (!file.BeginReadSection()) return false;
    RemoveAllAIInstances();
    uint8_t version, count;
    for (file >> version >> count; count > 0; --count) {
        String name;
        file >> name;
        if (name.IsEmpty()) continue;
        const auto model = Resource::GetFactory()->GetReferenced<AIModel>(Resource::kAIModel, name);
        AIInstance* instance = AddAIInstance(model);
        // Version 1 names the models only.
        if (version == 1 || !file.BeginReadSection()) continue;
        if (instance) instance->Load(file, version);
        file.EndReadSection();
    }
    file.EndReadSection();
    return true;
}

}  // namespace Corvane::EngineCore
