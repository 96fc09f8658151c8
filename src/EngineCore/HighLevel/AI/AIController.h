#pragma once

#include "EngineCore/HighLevel/AI/AIInstance.h"

namespace Corvane::EngineCore {

/// The AI instances of one object or one user, at most one for each model.
class AIController : public Allocated<Memory::kGeneral> {
public:
    AIController(Object* object, GamePlayer* user) : m_object(object), m_user(user) {}
    AIController(const AIController&) = delete;
    AIController& operator=(const AIController&) = delete;
    ~AIController();

    Object* GetObject() const { return m_object; }
    GamePlayer* GetUser() const { return m_user; }

    const Array<Ref<AIInstance>, Memory::kAI>& GetAIInstances() const { return m_instances; }
    /// The first instance whose model has this Lua name, or null.
    AIInstance* GetAIInstance(const String& modelName) const;
    /// Null when there is no model, or an instance of it already.
    AIInstance* AddAIInstance(AIModel* model);
    /// An instance may be removed by its own code.
    void RemoveAIInstanceAt(uint32_t index);
    void RemoveAIInstance(AIModel* model);

    bool Copy(const AIController* source);
    bool Reinit();
    bool RunOneFrame(float seconds);
    void OnObjectActivate();
    void OnObjectDeactivate();
    void InvalidateObjectReferences(const Object* object);
    bool SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const;

    bool Save(File& file) const;
    bool Load(File& file);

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
    Object* m_object;
    GamePlayer* m_user;
    Walk* m_walk = nullptr;
};

}  // namespace Corvane::EngineCore
