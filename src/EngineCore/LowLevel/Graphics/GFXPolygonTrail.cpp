#include "EngineCore/LowLevel/Graphics/GFXPolygonTrail.h"

#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

static constexpr uint8_t kVersion = 1;

Ref<GFXPolygonTrail> GFXPolygonTrail::Create() {
    return TakeNew(new GFXPolygonTrail, "polygon trail");
}

bool GFXPolygonTrail::Load() {
    File file;
    uint8_t version;
    if (!OpenForLoadAndCheckHeader(file, version, kVersion)) return false;
    file >> m_options >> segmentMaxCount >> segmentLifeTime >> segmentMiddleTime >> segmentGenerationStep >>
        segmentStartColor >> segmentMiddleColor >> segmentEndColor >> segmentEndSpacing;
    texture.Load(file, GFXTextureMap::kTexture);
    SetFlag(kModified, false);
    return !file.HasOverrun();
}

bool GFXPolygonTrail::Save() {
    File file;
    if (!OpenForSaveAndSaveHeader(file, kVersion)) return false;
    file << m_options << segmentMaxCount << segmentLifeTime << segmentMiddleTime << segmentGenerationStep
         << segmentStartColor << segmentMiddleColor << segmentEndColor << segmentEndSpacing;
    texture.Save(file);
    if (!file.Close()) return false;
    SetFlag(kModified, false);
    return true;
}

}  // namespace Corvane::EngineCore
