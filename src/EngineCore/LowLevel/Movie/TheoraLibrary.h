#pragma once

#include <theora/theoradec.h>

namespace Corvane::EngineCore {

#define CORVANE_THEORA_FUNCTIONS(X) \
    X(comment_clear)                \
    X(comment_init)                 \
    X(decode_alloc)                 \
    X(decode_free)                  \
    X(decode_headerin)              \
    X(decode_packetin)              \
    X(decode_ycbcr_out)             \
    X(granule_frame)                \
    X(info_clear)                   \
    X(info_init)                    \
    X(setup_free)

/// The functions of libtheoradec without their "th_". Linked to the player, the library would bring five
/// others to every start, so it is loaded with the first movie.
struct TheoraLibrary {
    /// It then stays for good. Null, and a line in the log, when the system has none.
    static const TheoraLibrary* Load();

#define CORVANE_THEORA_MEMBER(name) decltype(&th_##name) name = nullptr;
    CORVANE_THEORA_FUNCTIONS(CORVANE_THEORA_MEMBER)
#undef CORVANE_THEORA_MEMBER
};

}  // namespace Corvane::EngineCore
