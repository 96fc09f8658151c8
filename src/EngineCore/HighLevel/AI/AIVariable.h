#pragma once

#include <memory>
#include <variant>

#include "EngineCore/HighLevel/XML/XMLObject.h"
#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/File.h"
#include "EngineCore/LowLevel/Core/HashTable.h"
#include "EngineCore/LowLevel/Core/String.h"

namespace Corvane::EngineCore {

class Object;

/// A script's typed value. It owns what it holds, and copies are deep; only an object is a weak reference,
/// looked up each time it is read.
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
    struct Table : Array<AIVariable>, ScriptTarget, Allocated<Memory::kGeneral> {
        using Array::Array;
    };
    struct VariableHashTable : StringHashTable<AIVariable>, ScriptTarget, Allocated<Memory::kGeneral> {};
    struct ObjectReference {
        uint32_t sceneID = 0;   ///< 0 for an object outside every scene
        uint32_t objectID = 0;  ///< 0 for no object

        /// The object may be null.
        static ObjectReference To(const Object* object);
        bool IsTo(const Object& object) const;
    };

    AIVariable() = default;
    AIVariable(const AIVariable& other) { *this = other; }
    AIVariable(AIVariable&& other) noexcept : m_value(std::move(other.m_value)), m_status(other.m_status) {
        other.m_value.emplace<std::monostate>();
    }
    /// The other variable may be an element of this one.
    AIVariable& operator=(const AIVariable& other);
    AIVariable& operator=(AIVariable&& other) noexcept;

    Type GetType() const { return Type(m_value.index()); }
    /// An empty value of the type; nothing when the type stays the same. Without memory the variable is nil.
    void SetType(Type type);

    /// The getters answer neutrally when the variable holds another type.
    float GetNumberValue() const { return Get(0.0f); }
    bool GetBooleanValue() const { return Get(false); }
    const String& GetStringValue() const;
    Table* GetTableValue() const { return GetHeld<Table>(); }
    VariableHashTable* GetHashTableValue() const { return GetHeld<VariableHashTable>(); }
    XMLObject* GetXMLObjectValue() const { return GetHeld<XMLObject>(); }
    /// Null when the object is gone.
    Object* GetObjectValue() const;
    ObjectReference GetObjectReference() const { return Get(ObjectReference()); }

    /// What is given may lie inside what the variable holds.
    void SetNumberValue(float value) { m_value.emplace<kNumber>(value); }
    void SetBooleanValue(bool value) { m_value.emplace<kBoolean>(value); }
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

    /// The type and the value. Neither objects nor what hash tables hold are stored.
    bool Save(File& file) const;
    bool Load(File& file) { return Load(file, 0); }
    /// The value alone; `LoadValue` reads one of the variable's type.
    void SaveValue(File& file) const;
    void LoadValue(File& file) { LoadValue(file, 0); }

private:
    /// Tables in tables of a file may lie this deep; deeper ones are empty. It bounds the stack.
    static constexpr uint32_t kMaxDepth = 64;

    /// Scripts hold handles of these values, which therefore stay in place while the variable moves.
    /// In the order of the types.
    using Value = std::variant<std::monostate, float, String, bool, std::unique_ptr<Table>, ObjectReference,
                               std::unique_ptr<VariableHashTable>, std::unique_ptr<XMLObject>>;

    template <typename T>
    T Get(T neutral) const {
        const T* value = std::get_if<T>(&m_value);
        return value ? *value : neutral;
    }
    template <typename T>
    T* GetHeld() const {
        const std::unique_ptr<T>* held = std::get_if<std::unique_ptr<T>>(&m_value);
        return held ? held->get() : nullptr;
    }
    template <typename T>
    void SetHeld(Type type, const T& value);
    template <typename T>
    void CreateHeld();

    bool Load(File& file, uint32_t depth);
    void LoadValue(File& file, uint32_t depth);
    void LoadTable(File& file, uint32_t depth);

    Value m_value;
    uint16_t m_status = 0;
};

}  // namespace Corvane::EngineCore
