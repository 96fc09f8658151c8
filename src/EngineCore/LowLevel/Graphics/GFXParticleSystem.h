#pragma once

#include "EngineCore/LowLevel/Core/GFXColor.h"
#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Graphics/GFXTextureMap.h"

namespace Corvane::EngineCore {

/// What the particles of an emitter are like: how they come, move and go. Emitters read it all the time, so
/// that a change is seen at once.
///
/// Most values are bytes. Where no unit stands beside it, 255 stands for the whole. What is "random" lowers a
/// value by up to that share, for each particle anew.
class GFXParticleSystem final : public Allocated<Memory::kGeneral>, public Resource {
public:
    enum Option : uint32_t {
        kUseAdditiveBlending = 0x1,
        kUseObjectTransform = 0x2,  ///< particles move with their object
        kAutoStart = 0x4,
        kCollidesWithTerrain = 0x8,
        kFacesUp = 0x10,  ///< flat on the ground, in place of towards the camera
        kCollidesWithColliders = 0x20,
        kIsDestroyedByCollision = 0x40,
        kGeneratesIsosurface = 0x80,    ///< a liquid with a lit surface, in place of squares
        kUpdatesSynchronously = 0x100,  ///< never on another thread
    };
    /// Directions are those of an emitter that isn't turned.
    enum EmitterType : uint8_t {
        kPoint = 0,   ///< in all directions
        kCone = 1,    ///< around -Z; parameter 0 is half the angle, in radians
        kDisc = 2,    ///< from an X-Y disc of the radius in parameter 1; parameter 0 tilts -Z outwards
        kCircle = 3,  ///< the same from the edge of the disc
        kSphere =
            4,  ///< out of a sphere of the radius in parameter 1, or into it when parameter 0 is negative
    };
    static constexpr uint32_t kKeyCount = 4;

    static Ref<GFXParticleSystem> Create();

    bool HasOption(Option option) const { return m_options & option; }
    void SetOption(Option option, bool value) {
        Set(m_options, value ? m_options | option : m_options & ~option);
    }

    EmitterType emitterType = kPoint;
    float emitterParameters[3] = {};  ///< the last one is only kept for files
    uint16_t maxCount = 128;          ///< for each emitter
    uint8_t initiallyAlive = 128;     ///< share of them that is there when an emitter starts
    uint8_t generationRate = 128;     ///< share of them that comes in a second

    uint8_t initialSpeed = 128;  ///< 255 stands for 8 metres in a second
    uint8_t initialSpeedRandom = 128;
    uint8_t lifeTime = 128;  ///< in eighths of a second
    uint8_t lifeTimeRandom = 128;
    int8_t gravity = 0;  ///< 32 of them are 1 m/s² downwards
    uint8_t gravityRandom = 128;
    int8_t friction = 0;        ///< 127 is the most; grows with a particle's age
    uint8_t rotationSpeed = 0;  ///< 255 stands for one turn in a second; half of the particles turn back
    uint8_t rotationSpeedRandom = 128;

    // What a particle looks like at its birth, at two times of its life, and at its end.

    uint8_t keyTimes[2] = {85, 170};
    /// They are drawn twice as bright, so that 0x808080FF shows the texture as it is.
    GFXColor colors[kKeyCount] = {GFXColor(0xFFFF22FF), GFXColor(0xFF2222FF), GFXColor(0x222222FF),
                                  GFXColor(0x00000000)};
    float sizes[kKeyCount] = {0.1f, 1, 0.5f, 0};  ///< half a side of the square
    float scale = 1;                              ///< of all sizes
    uint8_t scaleRandom = 128;
    /// Files know it only as a texture. Without one, particles are plain squares.
    GFXTextureMap texture;
    uint8_t priority = 127;  ///< higher ones are drawn first

    // For editors: these mark the system as modified. What is a byte above is a share of the whole here, from
    // 0 to 1, gravity and friction from -1.

    void SetPriority(uint8_t value) { Set(priority, value); }
    void SetEmitterType(EmitterType type) { Set(emitterType, type); }
    void SetEmitterParam(uint8_t index, float value) { SetAt(emitterParameters, index, value); }
    void SetParticleMaxCount(uint16_t count) { Set(maxCount, count); }
    void SetParticleInitialyAlive(float share) { SetShare(initiallyAlive, share); }
    void SetParticleGenerationRate(float share) { SetShare(generationRate, share); }
    void SetParticleInitialSpeed(float share) { SetShare(initialSpeed, share); }
    void SetParticleInitialSpeedRandom(float share) { SetShare(initialSpeedRandom, share); }
    void SetParticleLifeTime(float share) { SetShare(lifeTime, share); }
    void SetParticleLifeTimeRandom(float share) { SetShare(lifeTimeRandom, share); }
    void SetParticleGravity(float share) { SetShare(gravity, share); }
    void SetParticleGravityRandom(float share) { SetShare(gravityRandom, share); }
    void SetParticleFriction(float share) { SetShare(friction, share); }
    void SetParticleRotationSpeed(float share) { SetShare(rotationSpeed, share); }
    void SetParticleRotationSpeedRandom(float share) { SetShare(rotationSpeedRandom, share); }
    void SetParticleTime1(float share) { SetShare(keyTimes[0], share); }
    void SetParticleTime2(float share) { SetShare(keyTimes[1], share); }
    void SetParticleColor(uint8_t key, GFXColor color) { SetAt(colors, key, color); }
    void SetParticleSize(uint8_t key, float size) { SetAt(sizes, key, size); }
    /// From 1 to 32.
    void SetParticleScale(float value) { Set(scale, value > 1 ? std::min(value, 32.f) : 1); }
    void SetParticleScaleRandom(float share) { SetShare(scaleRandom, share); }
    void SetParticleTexture(Resource* value) { Set(texture, value); }

    bool SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const override {
        return texture.SearchReferencedResources(type, refs, onlyModified);
    }
    /// What an old file doesn't know stays as it is.
    bool Load() override;
    bool Save() override;

private:
    GFXParticleSystem() : Resource(kParticleSystem) { SetFlag(kCanBeSaved, true); }

    template <typename T, size_t Count>
    void SetAt(T (&members)[Count], uint8_t index, T value) {
        if (index < Count) Set(members[index], value);
    }
    void SetShare(uint8_t& member, float share) { Set(member, uint8_t(Math::Saturate(share) * 255)); }
    void SetShare(int8_t& member, float share) {
        Set(member, int8_t(std::copysign(Math::Saturate(std::abs(share)), share) * 127));
    }

    uint32_t m_options = kAutoStart;
};

}  // namespace Corvane::EngineCore
