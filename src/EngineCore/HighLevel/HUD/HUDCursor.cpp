#include "EngineCore/HighLevel/HUD/HUDCursor.h"

#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

bool HUDCursor::Create(HUDCursor** out) {
    *out = new HUDCursor;
    if (!*out) Log::Error(Log::kGeneral, "Not enougth memory to allocate HUDCursor");
    return *out != nullptr;
}

HUDCursor::HUDCursor() : Resource(kCursor) {
    SetFlag(kCanBeSaved, true);
}

bool HUDCursor::Save() {
    File file;
    const bool isOpen = OpenForSave(file, true);
    const String path = file.GetPath();
    if (isOpen && file.Close()) return true;
    Log::WarningF(Log::kLoadSave, "Counld not save HUDCursor '%s'", path.GetText());
    return false;
}

}  // namespace Corvane::EngineCore
