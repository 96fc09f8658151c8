#include "EngineCore/HighLevel/Object/ObjectSfxAttributes.h"

#include "EngineCore/HighLevel/Dynamics/SceneDynamicsManager.h"
#include "EngineCore/HighLevel/Object/Object.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/HighLevel/Terrain/Terrain.h"

namespace Corvane::EngineCore {

namespace {

std::unique_ptr<GFXEffect> NewEffect(ObjectSfxAttributes::Kind kind) {
    if (kind == ObjectSfxAttributes::kParticleEmitter)
        return std::unique_ptr<GFXEffect>(new GFXParticleSystemInstance);
    return std::unique_ptr<GFXEffect>(new GFXPolygonTrailInstance);
}

/// What effects meet in the scene of their object.
class SceneObstacles : public GFXObstacles {
public:
    explicit SceneObstacles(const Scene* scene) : m_scene(scene) {}

    bool FindCollider(const Vector3& start, const Vector3& direction, float length,
                      Vector3& normal) const override {
        const SceneDynamicsManager* dynamics = m_scene ? m_scene->GetDynamicsManager() : nullptr;
        return dynamics && dynamics->LaunchRayOnObjectStaticGeomFast(start, direction, length, normal);
    }
    bool FindGround(const Vector3& place, float& height, Vector3& normal) const override {
        // They fall on it even where bodies don't.
        const Terrain* terrain = m_scene ? m_scene->GetTerrain() : nullptr;
        return terrain && terrain->GetHeightAndNormal(place.x, place.z, height, normal);
    }

private:
    const Scene* m_scene;
};

}  // namespace

GFXParticleSystemInstance* ObjectSfxAttributes::CreateParticleEmitter(GFXParticleSystem* system) {
    auto* emitter =
        static_cast<GFXParticleSystemInstance*>(AddEffect(kParticleEmitter, NewEffect(kParticleEmitter)));
    if (emitter) emitter->SetParticleSystem(system);
    return emitter;
}

GFXPolygonTrailInstance* ObjectSfxAttributes::CreatePolygonTrail(GFXPolygonTrail* trail) {
    auto* instance =
        static_cast<GFXPolygonTrailInstance*>(AddEffect(kPolygonTrail, NewEffect(kPolygonTrail)));
    if (instance) instance->SetPolygonTrail(trail);
    return instance;
}

GFXEffect* ObjectSfxAttributes::AddEffect(Kind kind, std::unique_ptr<GFXEffect> effect) {
    if (!effect) return nullptr;
    effect->SetTransform(&GetObject()->GetTransform());
    const uint32_t index = m_effects[kind].Add(std::move(effect));
    return GetEffect(kind, index);
}

void ObjectSfxAttributes::OnObjectRunOneFrame(float seconds) {
    const SceneObstacles obstacles(GetObject()->GetScene());
    for (Effects& effects : m_effects) {
        for (auto& effect : effects) {
            if (effect->RunOneFrame(seconds, obstacles))
                GetObject()->SetRuntime(Object::kRuntimeBoundsOutOfDate, true);
        }
    }
}

void ObjectSfxAttributes::OnObjectReinit() {
    for (Effects& effects : m_effects) {
        for (auto& effect : effects) effect->Reinit();
    }
}

bool ObjectSfxAttributes::ComputeBoundingBox(Box& box) const {
    if (m_effects[kParticleEmitter].IsEmpty() && m_effects[kPolygonTrail].IsEmpty()) return false;
    box = Box::Nothing();
    for (const Effects& effects : m_effects) {
        for (const auto& effect : effects) effect->ExtendBoundingBox(box);
    }
    return true;
}

bool ObjectSfxAttributes::LoadContent(File& file, uint8_t version) {
    // Records had no trails up to version 24.
    for (Kind kind : {kParticleEmitter, kPolygonTrail}) {
        if (kind == kPolygonTrail && version <= 24) continue;
        uint8_t count;
        file >> count;
        for (; count > 0; --count) {
            auto effect = NewEffect(kind);
            if (effect && effect->Load(file)) AddEffect(kind, std::move(effect));
        }
    }
    return true;
}

bool ObjectSfxAttributes::SaveContent(File& file) {
    for (const Effects& effects : m_effects) {
        // The record has room for no more.
        const auto count = uint8_t(std::min(effects.GetCount(), 255u));
        file << count;
        for (uint32_t i = 0; i < count; ++i) effects[i]->Save(file);
    }
    return true;
}

bool ObjectSfxAttributes::Copy(const Object* source) {
    const ObjectSfxAttributes* other = source->GetSfxAttributes();
    if (other == this) return true;
    for (Kind kind : {kParticleEmitter, kPolygonTrail}) {
        DestroyAllEffects(kind);
        for (uint32_t i = 0; other && i < other->m_effects[kind].GetCount(); ++i) {
            auto effect = NewEffect(kind);
            if (!effect) continue;
            effect->Copy(*other->m_effects[kind][i]);
            AddEffect(kind, std::move(effect));
        }
    }
    return true;
}

bool ObjectSfxAttributes::SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified,
                                                    bool) const {
    const uint32_t oldCount = refs.GetCount();
    for (const Effects& effects : m_effects) {
        for (const auto& effect : effects) effect->SearchReferencedResources(type, refs, onlyModified);
    }
    return refs.GetCount() > oldCount;
}

}  // namespace Corvane::EngineCore
