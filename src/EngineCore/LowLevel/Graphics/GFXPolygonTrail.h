#pragma once

#include "EngineCore/LowLevel/Core/GFXColor.h"
#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Graphics/GFXTextureMap.h"

namespace Corvane::EngineCore {

/// What a ribbon looks like that moving objects leave behind them. It consists of segments, which fade from
/// the colour of the newest to that of the oldest one.
class GFXPolygonTrail final : public Allocated<Memory::kGeneral>, public Resource {
public:
    enum Option : uint32_t {
        kUseAdditiveBlending = 0x1,
        /// The texture lies still and repeats every `segmentMaxCount` segments, in place of being stretched
        /// over what is there of the trail.
        kUseTextureWrapping = 0x2,
        kAutoStart = 0x4,
    };

    static Ref<GFXPolygonTrail> Create();

    bool HasOption(Option option) const { return m_options & option; }
    void SetOption(Option option, bool value) {
        Set(m_options, value ? m_options | option : m_options & ~option);
    }

    // In seconds.

    float segmentGenerationStep = 0.1f;
    float segmentLifeTime = 1;
    uint8_t segmentMiddleTime = 127;  ///< 255 stands for the whole life

    uint16_t segmentMaxCount = 32;  ///< for each trail
    /// How wide a segment is in the end, from 0 to 1.
    float segmentEndSpacing = 0;
    // They are drawn twice as bright, so that 0x808080FF shows the texture as it is.
    GFXColor segmentStartColor{0x80808080};
    GFXColor segmentMiddleColor{0x80808040};
    GFXColor segmentEndColor{0x80808000};
    /// Files know it only as a texture.
    GFXTextureMap texture;

    // For editors: these mark the trail as modified.

    void SetSegmentGenerationStep(float seconds) { Set(segmentGenerationStep, seconds); }
    void SetSegmentLifeTime(float seconds) { Set(segmentLifeTime, seconds); }
    /// As a share of the whole life, from 0 to 1.
    void SetSegmentMiddleTime(float share) { Set(segmentMiddleTime, uint8_t(Math::Saturate(share) * 255)); }
    void SetSegmentMaxCount(uint16_t count) { Set(segmentMaxCount, count); }
    void SetSegmentEndSpacing(float width) { Set(segmentEndSpacing, width); }
    void SetSegmentStartColor(GFXColor color) { Set(segmentStartColor, color); }
    void SetSegmentMiddleColor(GFXColor color) { Set(segmentMiddleColor, color); }
    void SetSegmentEndColor(GFXColor color) { Set(segmentEndColor, color); }
    void SetTexture(Resource* value) { Set(texture, value); }

    bool SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const override {
        return texture.SearchReferencedResources(type, refs, onlyModified);
    }
    bool Load() override;
    bool Save() override;

private:
    GFXPolygonTrail() : Resource(kPolygonTrail) { SetFlag(kCanBeSaved, true); }

    uint32_t m_options = 0;
};

}  // namespace Corvane::EngineCore
