#pragma once

#include <curl/curl.h>

namespace Corvane::ClientCore {

#define CORVANE_CURL_FUNCTIONS(X) \
    X(easy_cleanup)               \
    X(easy_getinfo)               \
    X(easy_init)                  \
    X(easy_setopt)                \
    X(easy_strerror)              \
    X(global_init)                \
    X(multi_add_handle)           \
    X(multi_cleanup)              \
    X(multi_info_read)            \
    X(multi_init)                 \
    X(multi_perform)              \
    X(multi_poll)                 \
    X(multi_remove_handle)        \
    X(share_cleanup)              \
    X(share_init)                 \
    X(share_setopt)               \
    X(slist_append)               \
    X(slist_free_all)             \
    X(url)                        \
    X(url_cleanup)                \
    X(url_get)                    \
    X(url_set)                    \
    X(free)

/// The functions of libcurl without their "curl_". Linked to the player, the library would cost every start
/// 16 ms and 6 MB, so it is loaded when it is needed.
struct CurlLibrary {
    /// It then stays for good. Null, and a line in the log, when the system has none.
    static const CurlLibrary* Load();

#define CORVANE_CURL_MEMBER(name) decltype(&curl_##name) name = nullptr;
    CORVANE_CURL_FUNCTIONS(CORVANE_CURL_MEMBER)
#undef CORVANE_CURL_MEMBER
};

}  // namespace Corvane::ClientCore
