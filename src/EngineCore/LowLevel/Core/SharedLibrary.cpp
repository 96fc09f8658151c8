#include "EngineCore/LowLevel/Core/SharedLibrary.h"

#include <dlfcn.h>

#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

namespace {

/// Plug-ins call functions of the player. They find them only in what everybody sees, which a library that a
/// program has opened by `dlopen` is not.
void OfferOwnFunctions() {
    Dl_info info;
    if (!dladdr(reinterpret_cast<void*>(OfferOwnFunctions), &info)) return;
    if (void* self = dlopen(info.dli_fname, RTLD_LAZY | RTLD_NOLOAD | RTLD_GLOBAL)) dlclose(self);
}

}  // namespace

bool SharedLibrary::Open(const char* path) {
    Close();
    // The system would take no path for the program itself.
    if (!path || !*path) return false;
    OfferOwnFunctions();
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
