#include "EngineCore/HighLevel/AI/AIVariable.h"

#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/HighLevel/Services/EngineServices.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

AIVariable& AIVariable::operator=(const AIVariable& other) {
    m_status = other.m_status;
    switch (other.GetType()) {
        case kNil:
            SetType(kNil);
            break;
        case kNumber:
            SetNumberValue(other.GetNumberValue());
            break;
        case kString:
            SetStringValue(other.GetStringValue());
            break;
        case kBoolean:
            SetBooleanValue(other.GetBooleanValue());
            break;
        case kTable:
            SetTableValue(*other.GetTableValue());
            break;
        // A reference to an object that is gone is not passed on.
        case kObject:
            SetObjectValue(other.GetObjectValue());
            break;
        case kHashTable:
            SetHashTableValue(*other.GetHashTableValue());
            break;
        case kXMLObject:
            SetXMLObjectValue(*other.GetXMLObjectValue());
            break;
    }
    return *this;
}

AIVariable& AIVariable::operator=(AIVariable&& other) noexcept {
    m_status = other.m_status;
    // In two steps, as the other variable may go with the old value.
    Value value = std::exchange(other.m_value, Value());
    m_value = std::move(value);
    return *this;
}

template <typename T>
void AIVariable::CreateHeld() {
    if (std::unique_ptr<T> held{new T}) m_value = std::move(held);
}

void AIVariable::SetType(Type type) {
    if (type == GetType()) return;
    m_value = Value();
    switch (type) {
        case kNil:
            break;
        case kNumber:
            m_value.emplace<kNumber>(0.0f);
            break;
        case kString:
            m_value.emplace<kString>();
            break;
        case kBoolean:
            m_value.emplace<kBoolean>(false);
            break;
        case kTable:
            CreateHeld<Table>();
            break;
        case kObject:
            m_value.emplace<kObject>();
            break;
        case kHashTable:
            CreateHeld<VariableHashTable>();
            break;
        case kXMLObject:
            CreateHeld<XMLObject>();
            if (XMLObject* object = GetXMLObjectValue()) object->GetDocument().AppendChild("xml");
            break;
    }
}

const String& AIVariable::GetStringValue() const {
    static const String empty{};
    const String* value = std::get_if<String>(&m_value);
    return value ? *value : empty;
}

AIVariable::ObjectReference AIVariable::ObjectReference::To(const Object* object) {
    if (!object) return {};
    return {object->GetScene() ? object->GetScene()->GetID() : 0, object->GetID()};
}

bool AIVariable::ObjectReference::IsTo(const Object& object) const {
    if (objectID != object.GetID()) return false;
    // Objects made at run time have identifiers of their own, wherever they are.
    return objectID & Object::kRuntimeIDBit || (object.GetScene() && object.GetScene()->GetID() == sceneID);
}

Object* AIVariable::GetObjectValue() const {
    const ObjectReference reference = GetObjectReference();
    Game* game = reference.objectID ? EngineServices::GetInstance()->GetCurrentGame() : nullptr;
    return game ? game->GetObject(reference.objectID, reference.sceneID) : nullptr;
}

void AIVariable::SetStringValue(const String& value) {
    if (String* text = std::get_if<String>(&m_value))
        *text = value;
    else
        m_value = String(value);
}

template <typename T>
void AIVariable::SetHeld(Type type, const T& value) {
    T copy(value);
    SetType(type);
    if (T* held = GetHeld<T>()) *held = std::move(copy);
}

void AIVariable::SetTableValue(const Table& value) {
    SetHeld(kTable, value);
}

void AIVariable::SetHashTableValue(const VariableHashTable& value) {
    SetHeld(kHashTable, value);
}

void AIVariable::SetXMLObjectValue(const XMLObject& value) {
    // A document is part of no other, and too long to be copied twice.
    if (XMLObject* object = GetXMLObjectValue())
        *object = value;
    else if (std::unique_ptr<XMLObject> copy{new XMLObject(value)})
        m_value = std::move(copy);
}

void AIVariable::SetObjectValue(const Object* object) {
    m_value = ObjectReference::To(object);
}

void AIVariable::InvalidateObjectReferences(const Object* object) {
    if (!object) return;
    if (ObjectReference* reference = std::get_if<ObjectReference>(&m_value)) {
        if (reference->IsTo(*object)) *reference = {};
    } else if (Table* table = GetTableValue()) {
        for (AIVariable& element : *table) element.InvalidateObjectReferences(object);
    } else if (VariableHashTable* hashTable = GetHashTableValue()) {
        for (AIVariable& value : hashTable->GetValues()) value.InvalidateObjectReferences(object);
    }
}

bool AIVariable::Save(File& file) const {
    file << GetType();
    SaveValue(file);
    return !file.HasOverrun();
}

bool AIVariable::Load(File& file, uint32_t depth) {
    uint8_t type;
    file >> type;
    SetType(type <= kXMLObject ? Type(type) : kNil);
    LoadValue(file, depth);
    return !file.HasOverrun();
}

void AIVariable::SaveValue(File& file) const {
    switch (GetType()) {
        case kNumber:
            file << std::get<float>(m_value);
            break;
        case kString:
            file << std::get<String>(m_value);
            break;
        case kBoolean:
            file << std::get<bool>(m_value);
            break;
        case kTable:
            file << GetTableValue()->GetCount();
            for (const AIVariable& element : *GetTableValue()) {
                file.BeginWriteSection();
                element.Save(file);
                file.EndWriteSection();
            }
            break;
        case kXMLObject: {
            String text;
            GetXMLObjectValue()->DumpToString(text);
            file << text;
            break;
        }
        case kNil:
        case kObject:
        case kHashTable:
            break;
    }
}

void AIVariable::LoadValue(File& file, uint32_t depth) {
    switch (GetType()) {
        case kNumber:
            file >> std::get<float>(m_value);
            break;
        case kString:
            file >> std::get<String>(m_value);
            break;
        case kBoolean:
            file >> std::get<bool>(m_value);
            break;
        case kTable:
            LoadTable(file, depth);
            break;
        case kXMLObject: {
            String text;
            file >> text;
            GetXMLObjectValue()->CreateFromString(text.GetText());
            break;
        }
        case kNil:
        case kObject:
        case kHashTable:
            break;
    }
}

void AIVariable::LoadTable(File& file, uint32_t depth) {
    uint32_t count;
    file >> count;
    if (depth == kMaxDepth) {
        Log::WarningF(Log::kLoadSave, "Too many tables in each other in file '%s'", file.GetPath().GetText());
        return;
    }
    Table& table = *GetTableValue();
    // Each element has at least the size of its section and its type.
    if (!table.Reserve(std::min(count, file.GetBytesLeft() / 5))) return;
    for (; count > 0 && file.BeginReadSection(); --count) {
        if (table.AddEmpty() != Table::kNone) table.GetLast().Load(file, depth + 1);
        file.EndReadSection();
    }
}

}  // namespace Corvane::EngineCore
