#include "EngineCore/LowLevel/Core/SharedLibrary.h"

#include <dlfcn.h>

#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

bool SharedLibrary::Open(const char* path) {
    Close();
    // The system would take no path for the program itself.
    if (!path || !*path) return false;
    m_handle = dlopen(path, RTLD_NOW | RTLD_LOCAL);
    if (!m_handle) Log::WarningF(Log::kGeneral, "Cannot open shared library: %s", dlerror());
    return m_handle != nullptr;
}

void SharedLibrary::Close() {
    if (m_handle) dlclose(m_handle);
    m_handle = nullptr;
}

void* SharedLibrary::GetSymbol(const char* name) const {
    // Without a library, the system would search the program itself.
    return m_handle ? dlsym(m_handle, name) : nullptr;
}

}  // namespace Corvane::EngineCore
