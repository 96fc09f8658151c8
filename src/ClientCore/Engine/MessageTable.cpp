#include "ClientCore/Engine/MessageTable.h"

namespace Corvane::ClientCore {

using EngineCore::String;

String MessageTable::Get(Message message, const char* subject) {
    // In the order of `Message`.
    static constexpr const char* kMessages[] = {
        "",
        "There is no pack '%s'.",
        "You may not read the pack '%s'.",
        "The pack '%s' is damaged, or not a pack at all.",
        "The pack '%s' holds no game.",
        "The game in the pack '%s' is damaged.",
        "The pack '%s' could not be downloaded.",
        "The pack '%s' could not be downloaded: there is no such server, or no network.",
        "The pack '%s' could not be downloaded: its server doesn't answer.",
        "The pack '%s' could not be downloaded: its server has no certificate that can be trusted.",
        "The pack '%s' could not be downloaded: the connection broke.",
        "The pack '%s' could not be downloaded: its server has no such file.",
        "The pack '%s' could not be downloaded: its server refuses to send it.",
        "The pack '%s' could not be downloaded: it can't be saved. The disk may be full.",
        "The pack '%s' could not be downloaded: what came is damaged, or something else, such as a page.",
        "No window could be opened: %s.",
        "Drawing went wrong, so the next start takes simpler graphics; RenderLevel in '%s' brings them back.",
        "The game from '%s' wants to use your camera or your microphone.\nMay it see and hear you?",
    };
    return String(kMessages[message]).Replace("%s", subject);
}

}  // namespace Corvane::ClientCore
