#include "EngineCore/HighLevel/HUD/HUDCursor.h"

#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

Ref<HUDCursor> HUDCursor::Create() {
    return TakeNew(new HUDCursor, "HUDCursor");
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
