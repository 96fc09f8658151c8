#pragma once

#include "EngineCore/HighLevel/Rendering/RendererView.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"

namespace Corvane::EngineCore {

class ObjectLightAttributes;
class ObjectProjectorAttributes;

/// The lights and the projectors that shine in a view, and what they reach.
class RendererLights {
public:
    /// Lights by their numbers in the view, which rise.
    class Set {
    public:
        /// A surface does without any more.
        static constexpr uint32_t kMaxCount = 32;

        uint32_t GetCount() const { return m_count; }
        const uint16_t* begin() const { return m_lights; }
        const uint16_t* end() const { return m_lights + m_count; }
        bool operator==(const Set& other) const {
            return std::equal(begin(), end(), other.begin(), other.end());
        }
        bool Has(uint16_t light) const { return std::binary_search(begin(), end(), light); }
        void Add(uint32_t light) {
            if (m_count < kMaxCount) m_lights[m_count++] = uint16_t(light);
        }

    private:
        uint32_t m_count = 0;
        uint16_t m_lights[kMaxCount];
    };

    explicit RendererLights(GFXDevice& device) : m_device(device) {}

    void Build(const RendererView& view);

    /// The lights that reach a part of an object, which is given by its bounds in the object's space.
    Set FindLights(const Object& object, const Box& part) const;
    /// Those that reach the land, or what grows there, in a part of the world.
    Set FindLightsOnLand(const Box& bounds) const;
    /// Adds lights that reach something else. False when that would show on what has been lit without them,
    /// or cost more than a draw of its own. Lights that are too far away do neither.
    bool Join(Set& lights, const Set& others) const;
    /// The lights for a draw, with some of those that the draws before it had. Programs know lights by their
    /// number, and so one program serves many draws.
    Set Share(Set& shared, const Set& lights) const;
    uint32_t GetCount() const { return m_lights.GetCount(); }
    const ObjectLightAttributes& GetAttributes(uint32_t light) const { return *m_lights[light].attributes; }
    const GFXLight& GetRecord(uint32_t light) const { return m_lights[light].record; }
    /// For the next draws.
    void SetLights(const Set& lights) const;

    // The bounds are in the world. The object is null for the land.

    bool IsInProjector(const Object* object, const Box& bounds) const;
    void SetProjectors(const Object* object, const Box& bounds) const;

private:
    struct Light {
        const ObjectLightAttributes* attributes;
        GFXLight record = {};
        float range = 0;
    };
    struct Projector {
        const ObjectProjectorAttributes* attributes;
        GFXProjector record;
    };

    void AddLight(const RendererView& view, const Object& object, float visibility);
    void AddProjector(const RendererView& view, const Object& object, float visibility);
    static bool Reaches(const Light& light, const Object& object, const Box& part);
    static bool Reaches(const Projector& projector, const Object* object, const Box& bounds);
    static Set Merge(const Set& a, const Set& b);
    /// Whether the light would show on what it isn't meant for, though it is near.
    bool IsChoosy(uint16_t light) const;
    uint32_t Count(const Set& lights, GFXLight::Type type) const;
    bool FitsOnePass(const Set& lights) const;

    GFXDevice& m_device;
    Array<Light> m_lights;
    Array<Projector> m_projectors;
};

}  // namespace Corvane::EngineCore
