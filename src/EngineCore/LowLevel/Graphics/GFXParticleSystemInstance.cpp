#include "EngineCore/LowLevel/Graphics/GFXParticleSystemInstance.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Graphics/GFXParticleSystemUpdater.h"

namespace Corvane::EngineCore {

namespace {

constexpr float kShare = 1 / 255.f;

/// Lowers a value by up to a share of it.
float Lower(float value, uint8_t randomShare) {
    return value * (1 - Math::Rand(0, randomShare * kShare));
}

/// What particles look like as they grow older.
class Looks {
public:
    Looks(const GFXParticleSystem& system, float scale)
        : m_system(system),
          m_scale(system.scale * scale * kShare),
          m_times{0, system.keyTimes[0] * kShare, system.keyTimes[1] * kShare, 1} {
        for (int key = 0; key < 3; ++key) m_speeds[key] = Math::InvIfNotNull(m_times[key + 1] - m_times[key]);
    }

    /// The time is a share of the particle's life.
    void Apply(GFXParticle& particle, float time) const {
        const int key = time < m_times[1] ? 0 : time < m_times[2] ? 1 : 2;
        const float share = (time - m_times[key]) * m_speeds[key];
        particle.color = m_system.colors[key];
        particle.color.FadeToColor(m_system.colors[key + 1], share);
        const float size = m_system.sizes[key] + share * (m_system.sizes[key + 1] - m_system.sizes[key]);
        particle.size = size * m_scale * particle.sizeShare;
    }

private:
    const GFXParticleSystem& m_system;
    const float m_scale;
    const float m_times[GFXParticleSystem::kKeyCount];
    /// From each key to the next one.
    float m_speeds[GFXParticleSystem::kKeyCount - 1];
};

/// What particles meet on their way. They lose the speed with which they come towards it, and slide on.
class Collisions {
public:
    /// Without obstacles there are none.
    Collisions(const GFXParticleSystem& system, const Transform& transform, const GFXObstacles* obstacles)
        : m_system(system), m_transform(transform), m_obstacles(obstacles) {}

    /// These tell whether the particle is still there.

    bool MeetColliders(GFXParticle& particle, float seconds) const {
        if (!m_obstacles || !m_system.HasOption(GFXParticleSystem::kCollidesWithColliders)) return true;
        const Vector3 start = ToWorld(particle.position);
        const Vector3 way = ToWorld(particle.position + particle.velocity * seconds) - start;
        const float length = way.Length();
        Vector3 normal;
        if (!(length > Math::kEpsilon) || !m_obstacles->FindCollider(start, way / length, length, normal))
            return true;
        return Touch(particle, normal);
    }
    bool MeetGround(GFXParticle& particle) const {
        if (!m_obstacles || !m_system.HasOption(GFXParticleSystem::kCollidesWithTerrain)) return true;
        Vector3 place = ToWorld(particle.position), normal;
        float height;
        if (!m_obstacles->FindGround(place, height, normal) || place.y >= height) return true;
        place.y = height;
        particle.position =
            IsInObject() ? m_transform.GetInverseGlobalMatrix().TransformVector34(place) : place;
        return Touch(particle, normal);
    }

private:
    bool IsInObject() const { return m_system.HasOption(GFXParticleSystem::kUseObjectTransform); }
    Vector3 ToWorld(const Vector3& point) const {
        return IsInObject() ? m_transform.GetGlobalMatrix().TransformVector34(point) : point;
    }
    bool Touch(GFXParticle& particle, Vector3 normal) const {
        if (m_system.HasOption(GFXParticleSystem::kIsDestroyedByCollision)) return false;
        if (IsInObject()) {
            const Matrix44& matrix = m_transform.GetGlobalMatrix();
            normal = {matrix.GetColumn(0).Dot(normal), matrix.GetColumn(1).Dot(normal),
                      matrix.GetColumn(2).Dot(normal)};
            normal.Normalize();
        }
        particle.velocity -= normal * particle.velocity.Dot(normal);
        return true;
    }

    const GFXParticleSystem& m_system;
    const Transform& m_transform;
    const GFXObstacles* m_obstacles;
};

}  // namespace

bool GFXParticleSystemInstance::RunOneFrame(float seconds, const GFXObstacles& obstacles) {
    const GFXParticleSystem* system = GetParticleSystem();
    const uint32_t capacity = system ? system->maxCount : 0;
    const bool isLiquid = system && system->HasOption(GFXParticleSystem::kGeneratesIsosurface);
    if (isLiquid != bool(m_isosurface)) m_isosurface.reset(isLiquid ? new GFXIsosurface : nullptr);
    if (m_particles.GetCapacity() != capacity) {
        m_particles.RemoveAll(true);
        if (!m_particles.Reserve(capacity)) return false;
        Reinit();
    } else if (TakeRestart()) {
        Reinit();
    } else if (capacity > 0 && !(IsPaused() && m_particles.IsEmpty())) {
        CreateSomeParticles(seconds);
        const bool mayCollide = system->HasOption(GFXParticleSystem::kCollidesWithTerrain) ||
                                system->HasOption(GFXParticleSystem::kCollidesWithColliders);
        if (mayCollide) MoveParticles(seconds, &obstacles);
        // What has moved may still need its surface.
        if (!mayCollide || m_isosurface) QueueUpdate(mayCollide ? 0 : seconds);
    }
    return !m_particles.IsEmpty();
}

void GFXParticleSystemInstance::QueueUpdate(float seconds) {
    GFXParticleSystemUpdater* updater = GFXParticleSystemUpdater::GetInstance();
    const bool canWait =
        !m_isQueued && !GetParticleSystem()->HasOption(GFXParticleSystem::kUpdatesSynchronously);
    if (canWait && updater && updater->PushParticleSystem(this, seconds))
        m_isQueued = true;
    else
        UpdateParticles(seconds);
}

void GFXParticleSystemInstance::LeaveQueue() {
    if (m_isQueued) GFXParticleSystemUpdater::GetInstance()->RemoveParticleSystem(this);
    m_isQueued = false;
}

void GFXParticleSystemInstance::UpdateParticles(float seconds) {
    m_isQueued = false;
    MoveParticles(seconds, nullptr);
    if (m_isosurface) m_isosurface->Update(m_particles);
}

void GFXParticleSystemInstance::Clear() {
    LeaveQueue();
    m_particles.RemoveAll(false);
    if (m_isosurface) m_isosurface->Clear();
}

void GFXParticleSystemInstance::Reinit() {
    TakeRestart();
    Clear();
    const GFXParticleSystem* system = GetParticleSystem();
    m_emissionClock = m_emissionInterval = 0;
    m_emissionDelay = system && system->initiallyAlive ? 0 : Math::Rand();
    if (!system || IsPaused()) return;
    const uint32_t count = system->initiallyAlive * m_particles.GetCapacity() / 255;
    while (m_particles.GetCount() < count) CreateOneParticle();
    UpdateParticles(0);
}

void GFXParticleSystemInstance::CreateSomeParticles(float seconds) {
    const float rate = IsPaused() ? 0 : generationRate * GetParticleSystem()->generationRate * kShare;
    if (rate < Math::kEpsilon) {
        // What is switched off has nothing to make up for later but its last frame.
        m_emissionClock = std::min(m_emissionClock, m_emissionDelay + m_emissionInterval + seconds);
        return;
    }
    const float interval = 1 / (rate * m_particles.GetCapacity());
    const float owed = m_emissionClock - m_emissionDelay;
    // A higher rate counts from now on, not for the time that has passed.
    if (interval < m_emissionInterval && owed > 0)
        m_emissionClock = m_emissionDelay + owed * interval / m_emissionInterval;
    m_emissionInterval = interval;
    while (m_emissionClock - m_emissionDelay > interval &&
           m_particles.GetCount() < m_particles.GetCapacity()) {
        CreateOneParticle();
        m_emissionClock -= interval;
    }
    // More than it has room for is never owed, or it would stay full long after its rate was lowered.
    const float mostOwed = interval * float(m_particles.GetCapacity() + 1);
    m_emissionClock = std::min(m_emissionClock + seconds, m_emissionDelay + mostOwed);
}

void GFXParticleSystemInstance::CreateOneParticle() {
    using System = GFXParticleSystem;
    const System& system = *GetParticleSystem();
    const float* parameters = system.emitterParameters;
    Vector3 place, direction;
    switch (system.emitterType) {
        case System::kCone: {
            const float angle = parameters[0] * Math::Rand(), around = Math::Rand(-Math::kPi, Math::kPi);
            direction = {std::sin(angle) * std::sin(around), std::sin(angle) * std::cos(around),
                         -std::cos(angle)};
            break;
        }
        case System::kDisc:
        case System::kCircle: {
            const float radius = parameters[1] * (system.emitterType == System::kDisc ? Math::Rand() : 1);
            const float around = Math::Rand(-Math::kPi, Math::kPi);
            const Vector3 outwards = {std::cos(around), std::sin(around), 0};
            place = outwards * radius;
            direction = outwards * std::sin(parameters[0]) - Vector3(0, 0, std::cos(parameters[0]));
            break;
        }
        case System::kSphere: {
            const float around = Math::Rand(-Math::kPi, Math::kPi), up = Math::Rand(-Math::kPi, Math::kPi);
            place = Vector3(std::cos(around) * std::cos(up), std::sin(around) * std::cos(up), std::sin(up)) *
                    parameters[1];
            direction = (translation + place) * parameters[0];
            break;
        }
        default:
            direction.x = Math::Rand(-1, 1);
            direction.y = Math::Rand(-1, 1);
            direction.z = Math::Rand(-1, 1);
    }

    GFXParticle particle;
    particle.life = uint8_t(Lower(system.lifeTime, system.lifeTimeRandom));
    particle.gravity = int8_t(Lower(system.gravity, system.gravityRandom));
    constexpr float kMaxSpeed = 8;
    const float speed = system.initialSpeed * kShare * kMaxSpeed * initialSpeed;
    particle.velocity = direction.Normalize() * Lower(speed, system.initialSpeedRandom);
    particle.sizeShare = uint8_t(Lower(255, system.scaleRandom));
    if (system.rotationSpeed > 0) {
        particle.rotation = uint32_t(Math::Rand(0, 65535)) << 16;
        const float share = Lower(127, system.rotationSpeedRandom);
        particle.rotationSpeed = int8_t(Math::Rand(-1, 1) < 0 ? -share : share);
    }

    particle.position = translation + rotation.TransformVector(place);
    particle.velocity = rotation.TransformVector(particle.velocity);
    if (!IsInObject()) {
        GetTransform().LocalToGlobal(particle.position, true, true, true, true);
        GetTransform().LocalToGlobal(particle.velocity, false, true, false, true);
    }
    m_particles.Add(particle);
}

void GFXParticleSystemInstance::MoveParticles(float seconds, const GFXObstacles* obstacles) {
    const GFXParticleSystem& system = *GetParticleSystem();
    const Looks looks(system, uniformScale);
    const Collisions collisions(system, GetTransform(), obstacles);
    const float ageing = 8 * seconds / lifeTime;
    const float friction = std::clamp(system.friction / 127.f * 16 * seconds, -1.f, 1.f);
    constexpr float kTurn = 0x1p32f;
    const float turning = system.rotationSpeed * kShare / 127 * seconds * kTurn;
    m_bounds = Box::Nothing();
    m_largestSize = 0;

    for (uint32_t i = 0; i < m_particles.GetCount();) {
        GFXParticle& particle = m_particles[i];
        particle.age += ageing;
        const float time = particle.age / std::max<uint8_t>(particle.life, 1);
        bool isAlive = particle.age <= particle.life && collisions.MeetColliders(particle, seconds);
        if (isAlive) {
            particle.position += particle.velocity * seconds;
            particle.velocity.y -= particle.gravity * seconds / 32;
            particle.velocity *= 1 - time * friction;
            isAlive = collisions.MeetGround(particle);
        }
        if (!isAlive) {
            // The last one takes its place, and its turn.
            particle = m_particles.GetLast();
            m_particles.RemoveAt(m_particles.GetCount() - 1);
            continue;
        }
        looks.Apply(particle, time);
        particle.rotation += uint32_t(int64_t(turning * particle.rotationSpeed));
        m_bounds.Extend(particle.position);
        m_largestSize = std::max(m_largestSize, particle.size);
        ++i;
    }
}

void GFXParticleSystemInstance::ExtendBoundingBox(Box& box) const {
    const Matrix44& matrix = GetTransform().GetGlobalMatrix();
    box.Extend(matrix.TransformVector34(translation));
    if (m_particles.IsEmpty()) return;
    if (m_isosurface) {
        if (m_isosurface->IsEmpty()) return;
        const Box& surface = m_isosurface->GetBoundingBox();
        return box.Extend(IsInObject() ? surface.GetTransformed(matrix) : surface);
    }
    const Box places = IsInObject() ? m_bounds.GetTransformed(matrix) : m_bounds;
    // Squares may stand on their corners.
    const float reach = m_largestSize * std::numbers::sqrt2_v<float>;
    box.Extend(places.min - Vector3(reach, reach, reach));
    box.Extend(places.max + Vector3(reach, reach, reach));
}

void GFXParticleSystemInstance::Copy(const GFXEffect& source) {
    GFXEffect::Copy(source);
    const auto& other = static_cast<const GFXParticleSystemInstance&>(source);
    translation = other.translation;
    rotation = other.rotation;
}

}  // namespace Corvane::EngineCore
