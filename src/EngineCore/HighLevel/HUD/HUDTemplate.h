#pragma once

#include <memory>

#include "EngineCore/HighLevel/HUD/HUDProperties.h"
#include "EngineCore/LowLevel/Core/HashTable.h"
#include "EngineCore/LowLevel/Resource/Resource.h"

namespace Corvane::EngineCore {

/// A piece of interface from which `HUDTree::InstanciateTemplate` makes copies. Its members name each other.
class HUDTemplate final : public Allocated<Memory::kGeneral>, public Resource {
public:
    struct ElementDesc : HUDProperties {
        /// A container's name, or empty.
        String parent;
        // Names of actions, or empty.
        String onGainFocus;
        String onLoseFocus;
        String onMouseEnter;
        String onMouseLeave;
        /// As `typeAction1` and `typeAction2` of components.
        String typeAction1;
        String typeAction2;
        uint8_t checkFlags = 0;  ///< kept as stored
    };
    /// How commands store their arguments. Members go by their names in the template.
    enum ArgumentType : uint8_t {
        kNumber = 1,
        kString = 2,
        kBoolean = 3,
        kElement = 4,
        kTimer = 5,
        kAction = 6,
        kOtherNumber = 7,
        kRuntimeValue = 8,
    };
    struct ActionDesc {
        /// One command each: "<%d>" with its code, then for each argument "<%d,%d>" with its type and length,
        /// and its text.
        Array<String> commands;
        String note;
    };
    struct TimerDesc {
        uint32_t period = 0;  ///< milliseconds
        String action;
    };

    static Ref<HUDTemplate> Create();

    /// Called when an instance is complete; empty for none.
    String initialAction;
    StringHashTable<std::shared_ptr<const ElementDesc>> elementDescs;
    StringHashTable<ActionDesc> actionDescs;
    StringHashTable<TimerDesc> timerDescs;

    // For editors: these mark the template as modified.

    /// Null when the name is empty or taken.
    ElementDesc* CreateElement(const String& name, HUDProperties::Type type);
    ActionDesc* CreateAction(const String& name);
    TimerDesc* CreateTimer(const String& name);
    /// With all that is in it. False when there is none.
    bool RemoveElement(String name);
    bool RemoveAction(const String& name);
    bool RemoveTimer(const String& name);

    bool SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const override;
    bool Load() override;
    bool Save() override;

private:
    HUDTemplate();
    template <typename T>
    T* CreateMember(StringHashTable<T>& members, const String& name);
    template <typename T>
    bool RemoveMember(StringHashTable<T>& members, const String& name);
};

}  // namespace Corvane::EngineCore
