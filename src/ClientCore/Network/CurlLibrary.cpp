#include "ClientCore/Network/CurlLibrary.h"

#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Core/SharedLibrary.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

namespace {

const CurlLibrary* LoadOnce() {
    // Never closed: it has started others, which end with the program.
    static SharedLibrary* const s_file = new SharedLibrary;
    static CurlLibrary s_library;
    if (!s_file->Open("libcurl.so.4")) return nullptr;
    bool isComplete = true;
#define CORVANE_CURL_FIND(name) isComplete &= s_file->Find("curl_" #name, s_library.name);
    CORVANE_CURL_FUNCTIONS(CORVANE_CURL_FIND)
#undef CORVANE_CURL_FIND
    if (isComplete && s_library.global_init(CURL_GLOBAL_DEFAULT) == CURLE_OK) return &s_library;
    Log::Warning(Log::kNetwork, "This system's libcurl is too old");
    return nullptr;
}

}  // namespace

const CurlLibrary* CurlLibrary::Load() {
    static const CurlLibrary* const s_library = LoadOnce();
    return s_library;
}

}  // namespace Corvane::ClientCore
