#include "EngineCore/LowLevel/Graphics/GFXDeviceObject.h"

namespace Corvane::EngineCore {

namespace {

GFXDeviceObject* s_last = nullptr;

}  // namespace

GFXDeviceObject::GFXDeviceObject() : m_previous(s_last) {
    if (m_previous) m_previous->m_next = this;
    s_last = this;
}

GFXDeviceObject::~GFXDeviceObject() {
    if (m_previous) m_previous->m_next = m_next;
    if (m_next)
        m_next->m_previous = m_previous;
    else
        s_last = m_previous;
}

void GFXDeviceObject::FreeAll() {
    for (GFXDeviceObject* object = s_last; object; object = object->m_previous) object->FreeDeviceData();
}

void GFXDeviceObject::RestoreAll() {
    FreeAll();
    // From the last to the first: what is made on the way is new and needs no recovery.
    for (GFXDeviceObject* object = s_last; object; object = object->m_previous) object->AllocDeviceData(true);
}

}  // namespace Corvane::EngineCore
