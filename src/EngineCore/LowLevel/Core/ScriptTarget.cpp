#include "EngineCore/LowLevel/Core/ScriptTarget.h"

namespace Corvane::EngineCore {

uint32_t Handle::Create(Kind kind, ScriptTarget* target) {
    const uint32_t older = target && IsTo(target->m_newestHandle, target) ? target->m_newestHandle : 0;
    // Without memory the index is the largest number.
    const uint32_t handle = s_handles.Add({kind, older, {target}}) + 1;
    if (target && handle) target->m_newestHandle = handle;
    return handle;
}

uint32_t Handle::Create(Kind kind, uint32_t identifier) {
    return s_handles.Add({kind, 0, {.identifier = identifier}}) + 1;
}

void ScriptTarget::ForgetHandles() {
    uint32_t handle = std::exchange(m_newestHandle, 0);
    while (Handle::IsTo(handle, this)) {
        Handle& forgotten = Handle::s_handles[handle - 1];
        forgotten.target = nullptr;
        handle = forgotten.older;
    }
}

}  // namespace Corvane::EngineCore
