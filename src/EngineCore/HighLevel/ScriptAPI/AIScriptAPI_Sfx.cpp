#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"

#include "EngineCore/HighLevel/Object/ObjectSfxAttributes.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"

namespace Corvane::EngineCore {

namespace {

using Sfx = ObjectSfxAttributes;
using Emitter = Found<&Sfx::GetParticleEmitter>;
using Trail = Found<&Sfx::GetPolygonTrail>;

template <Sfx::Kind kKind>
uint32_t GetCount(const Sfx& sfx) {
    return sfx.GetEffects(kKind).GetCount();
}
template <Sfx::Kind kKind, void (GFXEffect::*kAct)()>
void ForAll(const Sfx& sfx) {
    for (const auto& effect : sfx.GetEffects(kKind)) (effect.get()->*kAct)();
}
template <typename Effect, void (GFXEffect::*kAct)()>
void ForOne(const Effect& effect) {
    (effect.pointer->*kAct)();
}

void SetTranslation(const Emitter& emitter, const Vector3& translation, Space space) {
    emitter->translation = ToLocal(emitter->GetTransform(), translation, space);
}
void SetRotation(const Emitter& emitter, const EulerAngles& angles, Space space) {
    Quaternion rotation = angles;
    if (space == Space::kGlobal) emitter->GetTransform().GlobalToLocal(rotation);
    if (space == Space::kParent) emitter->GetTransform().ParentToLocal(rotation);
    emitter->rotation = rotation;
}
template <int kAnchor>
void SetAnchor(const Trail& trail, const Vector3& anchor, Space space) {
    trail->anchors[kAnchor] = ToLocal(trail->GetTransform(), anchor, space);
}

/// A factor of an emitter, with the least and the most that it can be.
template <float GFXParticleSystemInstance::*kFactor, float kMin, float kMax = Math::kLargest>
void SetFactor(const Emitter& emitter, float factor) {
    // What is not a number becomes the least.
    emitter.pointer->*kFactor = factor > kMin ? std::min(factor, kMax) : kMin;
}
template <float GFXParticleSystemInstance::*kFactor>
float GetFactor(const Emitter& emitter) {
    return emitter.pointer->*kFactor;
}

constexpr Sfx::Kind kEmitters = Sfx::kParticleEmitter, kTrails = Sfx::kPolygonTrail;
using Instance = GFXParticleSystemInstance;

constexpr ScriptFunction kFunctions[] = {
    {"getParticleEmitterCount", "nCount", "hObject", Call<GetCount<kEmitters>>},
    {"startParticleEmitterAt", "", "hObject, nIndex", Call<ForOne<Emitter, &GFXEffect::Play>>},
    {"startAllParticleEmitters", "", "hObject", Call<ForAll<kEmitters, &GFXEffect::Play>>},
    {"stopParticleEmitterAt", "", "hObject, nIndex", Call<ForOne<Emitter, &GFXEffect::Stop>>},
    {"stopAllParticleEmitters", "", "hObject", Call<ForAll<kEmitters, &GFXEffect::Stop>>},
    {"pauseParticleEmitterAt", "", "hObject, nIndex", Call<ForOne<Emitter, &GFXEffect::Pause>>},
    {"pauseAllParticleEmitters", "", "hObject", Call<ForAll<kEmitters, &GFXEffect::Pause>>},
    {"setParticleEmitterTranslationAt", "", "hObject, nIndex, x, y, z, kSpace", Call<SetTranslation>},
    {"setParticleEmitterRotationAt", "", "hObject, nIndex, x, y, z, kSpace", Call<SetRotation>},
    {"setParticleEmitterUniformScaleAt", "", "hObject, nIndex, nScale",
     Call<SetFactor<&Instance::uniformScale, 0.f>>},
    {"setParticleEmitterGenerationRateAt", "", "hObject, nIndex, nRate",
     Call<SetFactor<&Instance::generationRate, 0.f, 1.f>>},
    {"setParticleEmitterLifeTimeFactorAt", "", "hObject, nIndex, nFactor",
     Call<SetFactor<&Instance::lifeTime, 0.0001f>>},
    {"setParticleEmitterInitialSpeedFactorAt", "", "hObject, nIndex, nFactor",
     Call<SetFactor<&Instance::initialSpeed, 0.f>>},
    {"getParticleEmitterUniformScaleAt", "nScale", "hObject, nIndex",
     Call<GetFactor<&Instance::uniformScale>>, Else<1>},
    {"getParticleEmitterGenerationRateAt", "nRate", "hObject, nIndex",
     Call<GetFactor<&Instance::generationRate>>, Else<1>},
    {"getParticleEmitterLifeTimeFactorAt", "nFactor", "hObject, nIndex", Call<GetFactor<&Instance::lifeTime>>,
     Else<1>},
    {"getParticleEmitterInitialSpeedFactorAt", "nFactor", "hObject, nIndex",
     Call<GetFactor<&Instance::initialSpeed>>, Else<1>},
    {"getParticleEmitterAliveParticleCountAt", "nCount", "hObject, nIndex",
     [](const Emitter& emitter) { return emitter->GetParticles().GetCount(); }},

    {"getTrailCount", "nCount", "hObject", Call<GetCount<kTrails>>},
    {"setTrailAnchor0At", "", "hObject, nIndex, x, y, z, kSpace", Call<SetAnchor<0>>},
    {"setTrailAnchor1At", "", "hObject, nIndex, x, y, z, kSpace", Call<SetAnchor<1>>},
    {"startTrailAt", "", "hObject, nIndex", Call<ForOne<Trail, &GFXEffect::Play>>},
    {"pauseTrailAt", "", "hObject, nIndex", Call<ForOne<Trail, &GFXEffect::Pause>>},
    {"stopTrailAt", "", "hObject, nIndex", Call<ForOne<Trail, &GFXEffect::Stop>>},
    {"startAllTrails", "", "hObject", Call<ForAll<kTrails, &GFXEffect::Play>>},
    {"pauseAllTrails", "", "hObject", Call<ForAll<kTrails, &GFXEffect::Pause>>},
    {"stopAllTrails", "", "hObject", Call<ForAll<kTrails, &GFXEffect::Stop>>},

    {"setParticleEmitterPositionAt", "", "hObject, nIndex, x, y, z",
     [](const Emitter& emitter, const Vector3& translation) { emitter->translation = translation; },
     kInternal},
    {"setParticleEmitterOrientationAt", "", "hObject, nIndex, x, y, z",
     [](const Emitter& emitter, const EulerAngles& angles) { emitter->rotation = angles; }, kInternal},
    {"playParticleEmitterAt", "", "hObject, nIndex", Call<ForOne<Emitter, &GFXEffect::Play>>, kInternal},
};

}  // namespace

constinit ScriptPackage AIScriptAPI_Sfx("sfx", kFunctions);

}  // namespace Corvane::EngineCore
