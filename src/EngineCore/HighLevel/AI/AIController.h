#pragma once

#include "EngineCore/HighLevel/AI/AIInstance.h"
#include "EngineCore/HighLevel/Object/ObjectController.h"

namespace Corvane::EngineCore {

/// The AI instances of one object or one user, at most one for each model.
class AIController final : public ObjectController, public Allocated<Memory::kGeneral> {
public:
    explicit AIController(Object* object, GamePlayer* user = nullptr)
        : ObjectController(object), m_user(user) {}
    ~AIController() override;

    GamePlayer* GetUser() const { return m_user; }

    const Array<Ref<AIInstance>, Memory::kAI>& GetAIInstances() const { return m_instances; }
    /// The first instance whose model has this Lua name, or null.
    AIInstance* GetAIInstance(const String& modelName) const;
    /// Null when there is no model, or an instance of it already.
    AIInstance* AddAIInstance(AIModel* model);
    /// An instance may be removed by its own code.
    void RemoveAIInstanceAt(uint32_t index);
    void RemoveAIInstance(AIModel* model);

    void InvalidateObjectReferences(const Object* object);

    bool Load(File& file, uint8_t version) override;
    bool Save(File& file) const override;
    bool Copy(const ObjectController& source) override;
    bool IsUseful() const override { return !m_instances.IsEmpty(); }
    bool SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const override;

    void RunOneFrame(float seconds, const Object* camera) override;
    void OnObjectActivate() override;
    void OnObjectDeactivate() override;
    void Reinit() override;

private:
    /// A run through the instances whose code may remove instances, or destroy the controller.
    struct Walk {
        Walk* outer;
        uint32_t next = 0;
        bool isControllerGone = false;
    };

    template <typename Call>
    void ForEachInstance(Call call);
    void RemoveAllAIInstances();

    Array<Ref<AIInstance>, Memory::kAI> m_instances;
    GamePlayer* m_user;
    Walk* m_walk = nullptr;
};

}  // namespace Corvane::EngineCore
