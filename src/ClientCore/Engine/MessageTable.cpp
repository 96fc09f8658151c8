#include "ClientCore/Engine/MessageTable.h"

namespace Corvane::ClientCore {

using EngineCore::String;

String MessageTable::Get(Message message, const char* subject) {
    // In the order of `Message`.
    static constexpr const char* kMessages[] = {
        "",
        "There is no pack '%s'.",
        "The pack '%s' is damaged, or not a pack at all.",
        "The pack '%s' holds no game.",
        "The game in the pack '%s' is damaged.",
        "The pack '%s' can't be opened, because this player doesn't download packs.",
        "The pack '%s' could not be downloaded.",
        "No window could be opened: %s.",
        "Drawing went wrong, so the next start takes simpler graphics; RenderLevel in '%s' brings them back.",
    };
    return String(kMessages[message]).Replace("%s", subject);
}

}  // namespace Corvane::ClientCore
