#pragma once

#include "EngineCore/LowLevel/Core/HashTable.h"
#include "EngineCore/LowLevel/Core/Memory.h"
#include "EngineCore/LowLevel/Core/ScriptTarget.h"
#include "EngineCore/LowLevel/Core/String.h"

namespace Corvane::EngineCore {

class HUDTree;

/// Base of the components, actions and timers that a tree holds. Only their tree makes and destroys them.
class HUDMember : public ScriptTarget, public Allocated<Memory::kGeneral> {
public:
    HUDMember(const HUDMember&) = delete;
    HUDMember& operator=(const HUDMember&) = delete;

    HUDTree& GetTree() const { return m_tree; }
    /// Never 0, and never that of another member, not even of one that is gone.
    uint32_t GetNumber() const { return m_number; }
    /// Null when the member has none; a tag may be empty.
    const String* GetTag() const { return m_hasTag ? &m_tag : nullptr; }

protected:
    explicit HUDMember(HUDTree& tree) : m_tree(tree), m_number(++s_lastNumber) {}
    ~HUDMember() = default;

private:
    template <typename T>
    friend class HUDMembers;

    static inline uint32_t s_lastNumber = 0;

    HUDTree& m_tree;
    const uint32_t m_number;
    bool m_hasTag = false;
    String m_tag;
};

/// Names a member without holding it. `HUDTree::Find` gives the member, or null once it is gone.
template <typename T>
class HUDLink {
public:
    HUDLink() = default;
    HUDLink(const T* member) : m_number(member ? member->GetNumber() : 0) {}

    /// Whether a member was named, which may be gone by now.
    bool IsSet() const { return m_number != 0; }
    uint32_t GetNumber() const { return m_number; }
    bool operator==(const HUDLink&) const = default;

private:
    uint32_t m_number = 0;
};

/// All members of one kind that a tree has, in the order in which they were made.
template <typename T>
class HUDMembers {
public:
    uint32_t GetCount() const { return m_members.GetCount(); }
    /// Null past the last one.
    T* GetAt(uint32_t index) const { return index < GetCount() ? m_members.GetValueAt(index) : nullptr; }
    T* Find(HUDLink<T> link) const {
        T* const* member = m_members.Get(link.GetNumber());
        return member ? *member : nullptr;
    }
    /// The member with exactly that tag, or null.
    T* FindByTag(const char* tag) const {
        T* const* member = m_tagged.Get(ConstString(tag));
        return member ? *member : nullptr;
    }
    const StringHashTable<T*>& GetTagged() const { return m_tagged; }

private:
    friend class HUDTree;

    template <typename... Arguments>
    T* Create(const char* tag, Arguments&&... arguments);
    void Destroy(T* member);
    void DestroyAll();

    IntegerHashTable<T*> m_members;
    StringHashTable<T*> m_tagged;
};

}  // namespace Corvane::EngineCore
