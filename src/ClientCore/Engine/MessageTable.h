#pragma once

#include "EngineCore/LowLevel/Core/String.h"

namespace Corvane::ClientCore {

/// The sentences that the player tells its user.
class MessageTable {
public:
    enum Message : uint8_t {
        kNoMessage,
        kNoPack,
        kForbiddenPack,
        kDamagedPack,
        kPackWithoutGame,
        kDamagedGame,
        kDownloadFailed,
        kNoServer,
        kSilentServer,
        kUntrustedServer,
        kBrokenConnection,
        kNotOnServer,
        kRefusedByServer,
        kNotSaved,
        kNoPackOnServer,
        kNoWindow,
        kSimplerGraphics,
        kCaptureQuestion,
    };

    /// With its "%s" replaced by what the sentence is about.
    static EngineCore::String Get(Message message, const char* subject);
};

}  // namespace Corvane::ClientCore
