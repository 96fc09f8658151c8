#pragma once

#include "EngineCore/HighLevel/XML/XMLObject.h"
#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/File.h"
#include "EngineCore/LowLevel/Core/HashTable.h"
#include "EngineCore/LowLevel/Core/String.h"

namespace Corvane::EngineCore {

class Object;

/// A script's typed value. It owns what it holds, and copies are deep; only an object is a weak reference, looked up
/// each time it is read.
class AIVariable {
public:
    enum Type : uint8_t {
        kNil = 0,
        kNumber = 1,
        kString = 2,
        kBoolean = 3,
        kTable = 4,
        kObject = 5,
        kHashTable = 6,
        kXMLObject = 7,
    };
    using Table = Array<AIVariable>;
    using VariableHashTable = StringHashTable<AIVariable>;
    struct ObjectReference {
        uint32_t sceneID;  ///< 0 for an object outside every scene
        uint32_t objectID;  ///< 0 for no object
    };

    AIVariable() = default;
    AIVariable(const AIVariable& other) { *this = other; }
    AIVariable(AIVariable&& other) noexcept;
    ~AIVariable() { SetType(kNil); }
    AIVariable& operator=(const AIVariable& other);
    AIVariable& operator=(AIVariable&& other) noexcept;

    Type GetType() const { return m_type; }
    /// An empty value of the type; nothing when the type stays the same.
    void SetType(Type type);

    /// The getters answer neutrally when the variable holds another type.
    float GetNumberValue() const { return m_type == kNumber ? m_number : 0; }
    bool GetBooleanValue() const { return m_type == kBoolean && m_boolean; }
    const String& GetStringValue() const;
    Table* GetTableValue() const { return m_type == kTable ? m_table : nullptr; }
    VariableHashTable* GetHashTableValue() const { return m_type == kHashTable ? m_hashTable : nullptr; }
    XMLObject* GetXMLObjectValue() const { return m_type == kXMLObject ? m_xmlObject : nullptr; }
    /// Null when the object is gone.
    Object* GetObjectValue() const;
    ObjectReference GetObjectReference() const { return m_type == kObject ? m_object : ObjectReference{0, 0}; }

    void SetNumberValue(float value);
    void SetBooleanValue(bool value);
    void SetStringValue(const String& value);
    void SetTableValue(const Table& value);
    void SetHashTableValue(const VariableHashTable& value);
    void SetXMLObjectValue(const XMLObject& value);
    void SetObjectValue(const Object* object);

    /// Clears references to an object that is being destroyed, in the elements too.
    void InvalidateObjectReferences(const Object* object);

    /// Of an environment variable: 0 ready, 1 none, 2 loading, 3 saving.
    uint16_t GetStatus() const { return m_status; }
    void SetStatus(uint16_t status) { m_status = status; }

    bool Save(File& file) const;
    bool Load(File& file);

private:
    Type m_type = kNil;
    uint16_t m_status = 0;
    union {
        float m_number;
        bool m_boolean;
        String* m_string;
        Table* m_table;
        ObjectReference m_object;
        VariableHashTable* m_hashTable;
        XMLObject* m_xmlObject;
        uint64_t m_payload = 0;
    };
};

}  // namespace Corvane::EngineCore
