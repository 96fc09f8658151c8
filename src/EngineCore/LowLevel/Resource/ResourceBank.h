#pragma once

#include "EngineCore/LowLevel/Core/HashTable.h"
#include "EngineCore/LowLevel/Resource/Resource.h"

namespace Corvane::EngineCore {

/// Resources of one kind by numbers. Their author chose the numbers, which may have gaps.
class ResourceBank : public Resource {
public:
    /// In the order of their numbers.
    const IntegerHashTable<Ref<Resource>>& GetItems() const { return m_items; }
    void RemoveAllItems();

    bool SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const override;
    /// Replaces the items. Those that can't be found are left out.
    bool Load() override;
    bool Save() override;

protected:
    ResourceBank(Type type, Type itemType);

    /// Or null.
    Resource* GetItem(uint32_t number) const;
    /// Null removes the item. False without memory.
    bool SetItem(uint32_t number, Resource* item);

private:
    Type m_itemType;
    IntegerHashTable<Ref<Resource>> m_items;
};

}  // namespace Corvane::EngineCore
