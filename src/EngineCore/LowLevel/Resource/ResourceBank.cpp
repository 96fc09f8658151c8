#include "EngineCore/LowLevel/Resource/ResourceBank.h"

#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

namespace Corvane::EngineCore {

namespace {

constexpr uint8_t kVersion = 2;

}  // namespace

ResourceBank::ResourceBank(Type type, Type itemType) : Resource(type), m_itemType(itemType) {
    SetFlag(kCanBeSaved, true);
}

Resource* ResourceBank::GetItem(uint32_t number) const {
    const Ref<Resource>* item = m_items.Get(number);
    return item ? item->Get() : nullptr;
}

bool ResourceBank::SetItem(uint32_t number, Resource* item) {
    if (item == GetItem(number)) return true;
    SetFlag(kModified, true);
    m_items.Remove(number);
    return !item || m_items.Add(number, item);
}

void ResourceBank::RemoveAllItems() {
    m_items.RemoveAll(true);
    SetFlag(kModified, true);
}

bool ResourceBank::SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const {
    bool hasAdded = false;
    for (const Resource* item : m_items.GetValues()) hasAdded |= item->AddReference(type, refs, onlyModified);
    return hasAdded;
}

bool ResourceBank::Load() {
    RemoveAllItems();
    File file;
    uint8_t version;
    if (!OpenForLoadAndCheckHeader(file, version, kVersion)) return false;
    uint32_t count;
    file >> count;
    for (uint32_t i = 0; i < count && !file.HasOverrun(); ++i) {
        // Up to version 1, an item's number was its position.
        uint32_t number = i;
        String name;
        if (version >= 2) file >> number;
        file >> name;
        if (name.IsEmpty()) continue;
        SetItem(number, GetFactory()->GetReferenced<Resource>(m_itemType, name));
    }
    SetFlag(kModified, false);
    return !file.HasOverrun();
}

bool ResourceBank::Save() {
    File file;
    if (!OpenForSaveAndSaveHeader(file, kVersion)) return false;
    file << m_items.GetCount();
    for (uint32_t i = 0; i < m_items.GetCount(); ++i)
        file << m_items.GetKeyAt(i) << m_items.GetValueAt(i)->GetNameForSave();
    if (!file.Close()) return false;
    SetFlag(kModified, false);
    return true;
}

}  // namespace Corvane::EngineCore
