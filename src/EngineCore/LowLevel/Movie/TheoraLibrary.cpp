#include "EngineCore/LowLevel/Movie/TheoraLibrary.h"

#include "EngineCore/LowLevel/Core/SharedLibrary.h"

namespace Corvane::EngineCore {

namespace {

const TheoraLibrary* LoadOnce() {
    static SharedLibrary* const s_file = new SharedLibrary;
    static TheoraLibrary s_library;
    bool isComplete = s_file->Open(CORVANE_THEORA_FILE);
#define CORVANE_THEORA_FIND(name) isComplete = isComplete && s_file->Find("th_" #name, s_library.name);
    CORVANE_THEORA_FUNCTIONS(CORVANE_THEORA_FIND)
#undef CORVANE_THEORA_FIND
    return isComplete ? &s_library : nullptr;
}

}  // namespace

const TheoraLibrary* TheoraLibrary::Load() {
    static const TheoraLibrary* const s_library = LoadOnce();
    return s_library;
}

}  // namespace Corvane::EngineCore
