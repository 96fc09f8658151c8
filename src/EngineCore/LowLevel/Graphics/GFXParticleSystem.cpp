#include "EngineCore/LowLevel/Graphics/GFXParticleSystem.h"

#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Core/Math.h"

namespace Corvane::EngineCore {

namespace {

constexpr uint8_t kVersion = 7;
constexpr uint8_t kUnused = 0;

}  // namespace

Ref<GFXParticleSystem> GFXParticleSystem::Create() {
    return TakeNew(new GFXParticleSystem, "particle system");
}

bool GFXParticleSystem::Load() {
    File file;
    uint8_t version;
    if (!OpenForLoadAndCheckHeader(file, version, kVersion)) return false;
    file >> m_options >> emitterType;
    if (version >= 3) {
        file.ReadBuffer(emitterParameters, sizeof(float), 3);
    } else {
        // Emitters had one shape for each type then.
        constexpr float kShapes[][2] = {
            {Math::kPi / 8, 0}, {-Math::kPi / 2, 50}, {-Math::kPi / 2, 7}, {-1, 10}};
        if (emitterType >= kCone && emitterType <= kSphere)
            std::copy_n(kShapes[emitterType - kCone], emitterType == kCone ? 1 : 2, emitterParameters);
    }
    file >> maxCount >> initiallyAlive >> generationRate >> initialSpeed >> initialSpeedRandom >> lifeTime >>
        lifeTimeRandom >> gravity >> gravityRandom >> friction >> keyTimes[0] >> keyTimes[1];
    for (GFXColor& color : colors) file >> color;
    for (float& size : sizes) file >> size;
    texture.Load(file, GFXTextureMap::kTexture, true);
    if (version >= 4) file >> scale;
    uint8_t unused;
    if (version >= 5) file >> unused >> rotationSpeed >> rotationSpeedRandom;
    if (version >= 6) file >> priority;
    if (version >= 7) file >> scaleRandom;
    if (version <= 1) SetOption(kAutoStart, true);
    SetFlag(kModified, false);
    return !file.HasOverrun();
}

bool GFXParticleSystem::Save() {
    File file;
    if (!OpenForSaveAndSaveHeader(file, kVersion)) return false;
    file << m_options << emitterType;
    file.WriteBuffer(emitterParameters, sizeof(float), 3);
    file << maxCount << initiallyAlive << generationRate << initialSpeed << initialSpeedRandom << lifeTime
         << lifeTimeRandom << gravity << gravityRandom << friction << keyTimes[0] << keyTimes[1];
    for (GFXColor color : colors) file << color;
    for (float size : sizes) file << size;
    texture.Save(file);
    file << scale << kUnused << rotationSpeed << rotationSpeedRandom << priority << scaleRandom;
    if (!file.Close()) return false;
    SetFlag(kModified, false);
    return true;
}

}  // namespace Corvane::EngineCore
