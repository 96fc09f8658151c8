#pragma once

#include "EngineCore/LowLevel/Graphics/GFXEffect.h"
#include "EngineCore/LowLevel/Graphics/GFXIsosurface.h"
#include "EngineCore/LowLevel/Graphics/GFXParticleSystem.h"

namespace Corvane::EngineCore {

/// One of the many small squares that make smoke, sparks or drops.
struct GFXParticle {
    Vector3 position;  ///< in the world, or in the object if the system says so
    Vector3 velocity;
    float age = 0;   ///< in eighths of a second, as its life
    float size = 0;  ///< half a side
    GFXColor color;
    uint32_t rotation = 0;  ///< a whole turn is one more than the largest number
    uint8_t life = 0;
    uint8_t sizeShare = 255;
    int8_t gravity = 0;
    int8_t rotationSpeed = 0;
};

/// Emits the particles of a system around an object, and lets them live.
class GFXParticleSystemInstance final : public GFXEffect {
public:
    GFXParticleSystemInstance() : GFXEffect(Resource::kParticleSystem) {}
    ~GFXParticleSystemInstance() override { LeaveQueue(); }

    /// May be null.
    const GFXParticleSystem* GetParticleSystem() const {
        return static_cast<const GFXParticleSystem*>(GetResource());
    }
    void SetParticleSystem(GFXParticleSystem* system) { SetResource(system); }
    /// In no order that would stay.
    const Array<GFXParticle, Memory::kMeshes>& GetParticles() const { return m_particles; }
    /// What is seen in place of the particles; null for most systems.
    GFXIsosurface* GetIsosurface() const { return m_isosurface.get(); }

    // Of this emitter alone, in its object.

    Vector3 translation;
    /// Turns what is emitted by `TransformVector`.
    Quaternion rotation;
    // Factors of what the system says.
    float generationRate = 1;
    float uniformScale = 1;
    float lifeTime = 1;
    float initialSpeed = 1;

    void Copy(const GFXEffect& source) override;
    /// In the frame of a scene, particles move at its end.
    bool RunOneFrame(float seconds, const GFXObstacles& obstacles) override;
    /// For the updater, on any thread: moves the particles without asking what is in their way.
    void UpdateParticles(float seconds);
    void Reinit() override;
    void ExtendBoundingBox(Box& box) const override;

private:
    bool StartsByItself() const override {
        return GetParticleSystem()->HasOption(GFXParticleSystem::kAutoStart);
    }
    void Clear() override;
    void LoadPlace(File& file) override { file >> translation >> rotation; }
    void SavePlace(File& file) const override { file << translation << rotation; }

    /// Whether particles move with the object.
    bool IsInObject() const { return GetParticleSystem()->HasOption(GFXParticleSystem::kUseObjectTransform); }
    void CreateSomeParticles(float seconds);
    void CreateOneParticle();
    void MoveParticles(float seconds, const GFXObstacles* obstacles);
    /// Leaves it to the updater, if that can do it in time.
    void QueueUpdate(float seconds);
    void LeaveQueue();

    /// Has room for as many as the system allows.
    Array<GFXParticle, Memory::kMeshes> m_particles;
    /// Seconds for which particles are still to come, and those to wait before the first one.
    float m_emissionClock = 0;
    float m_emissionDelay = 0;
    /// Seconds from one particle to the next when it last emitted any.
    float m_emissionInterval = 0;
    /// Around the places of all particles.
    Box m_bounds;
    float m_largestSize = 0;
    std::unique_ptr<GFXIsosurface> m_isosurface;
    /// Whether the updater has still to do this frame's update.
    bool m_isQueued = false;
};

}  // namespace Corvane::EngineCore
