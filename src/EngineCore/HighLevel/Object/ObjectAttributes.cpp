#include "EngineCore/HighLevel/Object/ObjectAttributes.h"

namespace Corvane::EngineCore {

bool ObjectAttributes::Load(File& file, uint8_t version) {
    if (!file.BeginReadSection()) return false;
    const bool isLoaded = LoadContent(file, version);
    file.EndReadSection();
    return isLoaded;
}

bool ObjectAttributes::Save(File& file) {
    if (!file.BeginWriteSection()) return false;
    const bool isSaved = SaveContent(file);
    file.EndWriteSection();
    return isSaved;
}

}  // namespace Corvane::EngineCore
