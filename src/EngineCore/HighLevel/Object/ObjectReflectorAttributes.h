#pragma once

#include "EngineCore/HighLevel/Object/ObjectAttributes.h"
#include "EngineCore/LowLevel/Core/GFXColor.h"
#include "EngineCore/LowLevel/Core/Plane.h"
#include "EngineCore/LowLevel/Graphics/GFXTextureMap.h"

namespace Corvane::EngineCore {

/// A plane in which the scene is reflected, and through which it is seen refracted. Each of the two pictures
/// is drawn into a render map that the materials of mirrors and water use.
class ObjectReflectorAttributes : public ObjectAttributes {
public:
    /// How one of the pictures is drawn. The fog takes the place of the scene's.
    struct Pass {
        GFXTextureMap renderMap;
        float viewDistance = 1000;
        GFXColor clearColor = GFXColor(0x000000FF);
        GFXColor fogColor = GFXColor(0x000000FF);
        float fogDensity = 0;
    };
    struct HeightFog {
        bool isOn = false;
        float value = 0;
    };

    Pass reflection;
    Pass refraction;
    HeightFog reflectionHeightFog;
    HeightFog refractionHeightFog;

    /// Its normal points against the object's Z axis.
    Plane GetPlane() const;

    /// Leaves the height fog as it is.
    bool Copy(const Object* source) override;
    bool SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified,
                                   bool skipModels) const override;
    bool ComputeBoundingBox(Box& box) const override;

private:
    bool LoadContent(File& file, uint8_t version) override;
    bool SaveContent(File& file) override;
};

}  // namespace Corvane::EngineCore
