#include "EngineCore/HighLevel/Object/ObjectFactory.h"

#include "EngineCore/HighLevel/Model/ObjectModel.h"
#include "EngineCore/HighLevel/Object/ObjectGroupAttributes.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

namespace {

ObjectFactory* s_instance = nullptr;

}  // namespace

ObjectFactory::ObjectFactory() {
    s_instance = this;
    m_pool->Create(kPoolSize);
}

ObjectFactory::~ObjectFactory() {
    s_instance = nullptr;
    // Whoever still holds an object may go on doing so.
    if (m_pool->GetUsedCount() > 0) static_cast<void>(m_pool.release());
}

ObjectFactory* ObjectFactory::GetInstance() {
    return s_instance;
}

Object* ObjectFactory::CreateObject(uint32_t types, uint32_t id) {
    Object* object = m_pool->New();
    if (!object) object = new Object;
    if (!object) return nullptr;
    object->CreateAttributes(types);
    object->SetID(id);
    return object;
}

Object* ObjectFactory::CreateObject(const ObjectModel* model, uint32_t id) {
    const Object* source = model ? model->GetDefaultObject() : nullptr;
    return source ? CreateObject(source, id) : CreateObject(Object::kTypeDummy, id);
}

Object* ObjectFactory::CreateObject(const Object* source, uint32_t id) {
    Object* object = source ? CreateObject(source->GetTypes(), 0) : nullptr;
    if (!object) return nullptr;
    object->Copy(*source, true);
    if (id) RecursivelyAssignID(object, id);
    return object;
}

void ObjectFactory::RemoveObject(Object* object) {
    if (!m_pool->Delete(object)) delete object;
}

uint32_t ObjectFactory::RecursivelyAssignID(Object* object, uint32_t id) {
    object->SetID(id++);
    if (!object->HasType(Object::kTypeGroup)) return id;
    for (Object* member : object->GetGroupAttributes()->GetSubObjects()) id = RecursivelyAssignID(member, id);
    return id;
}

void ObjectFactory::DumpContent() const {
    constexpr const char* kLine = "========================";
    for (const char* text : {kLine, "Dumping Object Factory :", kLine}) Log::Message(Log::kDebug, text);
    Log::MessageF(Log::kDebug, "%u Objects :", m_pool->GetUsedCount());
    m_pool->ForEach([](const Object& object) {
        Log::MessageF(Log::kDebug, "    -> '%s' (%u)", object.GetName().GetText(), object.GetRefCount());
    });
    Log::Message(Log::kDebug, kLine);
}

}  // namespace Corvane::EngineCore
