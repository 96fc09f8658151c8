#include "Content.h"
#include "EngineCore/HighLevel/Model/ObjectModelFactory.h"
#include "EngineCore/HighLevel/Object/ObjectSfxAttributes.h"
#include "EngineCore/LowLevel/Graphics/GFXTexture.h"
#include "Tools/Sculpture.h"

namespace HarbourLight {

using namespace GameTools;

namespace {

using Particles = GFXParticleSystem;

Ref<Particles> Create(const char* name) {
    Ref<Particles> particles = MakeResource<Particles>(Resource::kParticleSystem, name);
    particles->texture = MakeResource<GFXTexture>(Resource::kTexture, "Puff").Get();
    return particles;
}

/// All particles come at once, and are gone after a second or two.
Ref<Particles> CreateBurst(const char* name, uint16_t count) {
    Ref<Particles> particles = Create(name);
    particles->maxCount = count;
    particles->initiallyAlive = 255;
    particles->generationRate = 0;
    return particles;
}

/// What they look like at their birth, at a third and two thirds of their life, and at their end.
struct Key {
    uint32_t color;
    float size;
};
void SetKeys(Particles& particles, const Key (&keys)[Particles::kKeyCount]) {
    for (uint32_t i = 0; i < Particles::kKeyCount; ++i) {
        particles.colors[i] = GFXColor(keys[i].color);
        particles.sizes[i] = keys[i].size;
    }
}

/// Saves them with a model that emits them upwards.
bool Save(Particles* particles, const char* aiModel = nullptr) {
    const auto model =
        Ref<ObjectModel>::Adopt(ObjectModel::GetFactory()->CreateObjectModel(Object::kTypeSfx));
    model->SetName(particles->GetName());
    Object& object = *model->GetDefaultObject();
    object.SetStatus(Object::kStatusVisible, true);
    GFXParticleSystemInstance* emitter = object.GetSfxAttributes()->CreateParticleEmitter(particles);
    emitter->rotation = GetRotation({90, 0, 0}).GetConjugate();
    if (aiModel) AddLogic(object, aiModel);
    return particles->Save() && model->SaveToDisk();
}

bool BuildSplash() {
    const Ref<Particles> drops = CreateBurst("Splash", 50);
    drops->emitterType = Particles::kCone;
    drops->emitterParameters[0] = 0.5f;
    drops->initialSpeed = 150;
    drops->lifeTime = 10;
    drops->gravity = 127;
    SetKeys(*drops, {{0x808080E0, 0.06f}, {0x787C80C0, 0.1f}, {0x707880A0, 0.12f}, {0x70788000, 0.06f}});
    return Save(drops, "Burst");
}

/// Where a floor lands.
bool BuildDust() {
    const Ref<Particles> dust = CreateBurst("Dust", 40);
    dust->emitterType = Particles::kCircle;
    dust->emitterParameters[0] = 1.4f;
    dust->emitterParameters[1] = 1;
    dust->initialSpeed = 50;
    dust->lifeTime = 8;
    dust->gravity = -10;
    SetKeys(*dust, {{0x80746000, 0.1f}, {0x80746070, 0.3f}, {0x80746040, 0.45f}, {0x80746000, 0.6f}});
    return Save(dust, "Burst");
}

/// Where it lands perfectly.
bool BuildSparks() {
    const Ref<Particles> sparks = CreateBurst("Sparks", 60);
    sparks->texture = MakeResource<GFXTexture>(Resource::kTexture, "Glow").Get();
    sparks->SetOption(Particles::kUseAdditiveBlending, true);
    sparks->emitterType = Particles::kCircle;
    sparks->emitterParameters[0] = 0.5f;
    sparks->emitterParameters[1] = 1;
    sparks->initialSpeed = 110;
    sparks->lifeTime = 12;
    sparks->gravity = 70;
    SetKeys(*sparks, {{0x906428FF, 0.4f}, {0x805020FF, 0.45f}, {0x602810FF, 0.35f}, {0x00000000, 0.1f}});
    return Save(sparks, "Burst");
}

/// From the chimney.
bool BuildSmoke() {
    const Ref<Particles> smoke = Create("Smoke");
    smoke->maxCount = 24;
    smoke->initiallyAlive = 0;
    smoke->generationRate = 60;
    smoke->emitterType = Particles::kCone;
    smoke->emitterParameters[0] = 0.2f;
    smoke->initialSpeed = 22;
    smoke->lifeTime = 36;
    smoke->gravity = -3;
    SetKeys(*smoke, {{0x60586000, 0.12f}, {0x68606858, 0.25f}, {0x70687030, 0.45f}, {0x70687000, 0.7f}});
    return Save(smoke);
}

}  // namespace

bool BuildParticles() {
    return BuildSplash() && BuildDust() && BuildSparks() && BuildSmoke();
}

}  // namespace HarbourLight
