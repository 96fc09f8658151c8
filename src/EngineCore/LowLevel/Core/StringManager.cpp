#include "EngineCore/LowLevel/Core/StringManager.h"

#include <utility>

#include "EngineCore/LowLevel/Core/Memory.h"
#include "EngineCore/LowLevel/Core/StringPools.h"

namespace Corvane::EngineCore {

namespace {

#ifdef __SANITIZE_ADDRESS__
// On the heap the sanitizer sees texts that are used after their release.
constexpr uint32_t kLargestPooled = 0;
#else
constexpr uint32_t kLargestPooled = StringPools::kLargestBlock;
#endif

}  // namespace

char* StringManager::GetBuffer(uint32_t size) {
    if (size <= kLargestPooled) return StringPools::Get(size);
    return static_cast<char*>(Memory::OptimizedMalloc(size, Memory::kStrings, __FILE__, __LINE__));
}

void StringManager::ReleaseBuffer(uint32_t size, char*& buffer) {
    char* released = std::exchange(buffer, nullptr);
    if (!released) return;
    if (size <= kLargestPooled)
        StringPools::Release(size, released);
    else
        Memory::OptimizedFree(released, size);
}

}  // namespace Corvane::EngineCore
