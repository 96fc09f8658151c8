#pragma once

#include "EngineCore/HighLevel/Object/ObjectAttributes.h"
#include "EngineCore/LowLevel/Core/GFXColor.h"

namespace Corvane::EngineCore {

/// Light that comes from a point, or from one direction everywhere.
class ObjectLightAttributes : public ObjectAttributes {
public:
    /// Any other type gives no light.
    enum LightType : uint32_t { kNone = 0, kPoint = 1, kDirectional = 2 };
    enum Flags : uint32_t {
        kDynamic = 0x01,
        kCastsShadows = 0x02,  ///< in real time; for dynamic lights only
        kActive = 0x04,
        kOnParentOnly = 0x08,
        kBelowParentOnly = 0x10,
        kHasStaticValues = 0x20,  ///< for lights that are not dynamic
        kNotOnShapes = 0x40,
        kNotOnTerrain = 0x80,
    };

    LightType type = kNone;
    float range = 1;  ///< before the scale of the object and its parents; not stored
    uint32_t flags = 0;
    GFXColor color = GFXColor(0xFFFFFFFF);
    /// Kept for the authoring tool.
    float staticValues[2] = {1, 0.3f};

    /// How far a point light reaches in the world.
    float GetRange() const;

    bool Copy(const Object* source) override;
    bool ComputeBoundingBox(Box& box) const override;

private:
    bool LoadContent(File& file, uint8_t version) override;
    bool SaveContent(File& file) override;
};

}  // namespace Corvane::EngineCore
