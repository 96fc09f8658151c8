#include "EngineCore/LowLevel/Graphics/GFXTextureCube.h"

#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

namespace {

constexpr uint8_t kVersion = 1;

}  // namespace

Ref<GFXTextureCube> GFXTextureCube::Create() {
    return TakeNew(new GFXTextureCube, "texture cube.");
}

bool GFXTextureCube::Load() {
    File file;
    uint8_t version;
    if (!OpenForLoadAndCheckHeader(file, version, kVersion)) return false;
    SetFlag(kModified, false);
    return true;
}

bool GFXTextureCube::Save() {
    File file;
    if (!OpenForSaveAndSaveHeader(file, kVersion) || !file.Close()) return false;
    SetFlag(kModified, false);
    return true;
}

}  // namespace Corvane::EngineCore
