#pragma once

#include "EngineCore/LowLevel/Core/File.h"
#include "EngineCore/LowLevel/Core/GFXColor.h"
#include "EngineCore/LowLevel/Core/Vector2.h"
#include "EngineCore/LowLevel/Graphics/GFXTexture.h"

namespace Corvane::EngineCore {

/// A number that stays within two bounds, also when it is copied. What is not a number becomes the lower one.
template <float kLow, float kHigh>
class Clamped {
public:
    Clamped(float value) : m_value(value > kLow ? value < kHigh ? value : kHigh : kLow) {}
    Clamped(const Clamped& other) : Clamped(other.m_value) {}
    Clamped& operator=(const Clamped& other) {
        m_value = Clamped(other).m_value;
        return *this;
    }
    operator float() const { return m_value; }

    /// Files may hold values outside, which stay as they are.
    friend File& operator>>(File& file, Clamped& number) { return file >> number.m_value; }
    friend File& operator<<(File& file, const Clamped& number) { return file << number.m_value; }

private:
    float m_value;
};

/// How a scene is drawn.
struct SceneSettings {
    using Share = Clamped<0.0f, 1.0f>;

    struct Fog {
        enum Flags : uint8_t { kByHeight = 2 };

        float density = 0;
        GFXColor color = GFXColor(0x7F7F7FFF);
        uint8_t flags = 1;  ///< no part of the engine reads this one
        float height = 0;
    };
    struct Bloom {
        Clamped<0.0f, 3.0f> exposure = 0;
        Share threshold = 0.7f;
        Clamped<1.0f, 3.0f> kernelSize = 1;
        Share coloring = 0.5f;
        Share motionBlur = 0.25f;
    };
    struct Levels {
        Share master = 0;
        Clamped<0.0f, 2.0f> red = 1, green = 1, blue = 1;
    };
    struct Saturation {
        Share master = 0, red = 0, green = 0, blue = 0;
    };
    struct Monochrome {
        Share master = 0, red = 1, green = 1, blue = 1;
    };
    /// Of ambient occlusion and of outlines.
    struct DepthEffect {
        Share master = 0, red = 0, green = 0, blue = 0;
        Share distance;
    };
    /// The renderer doesn't use it, and files don't store it.
    struct ColorGrading {
        Share master = 0;
        Clamped<0.0f, 8.0f> crossfadeTime = 1;
        Ref<GFXTexture> table;
    };
    struct Background {
        GFXColor color = GFXColor(0x303030FF);  ///< its alpha is the background's opacity
        Ref<GFXTexture> texture;
        Vector2 uvOffset = {0, 0};
        Vector2 uvScale = {1, 1};
        uint8_t wrapU = 1, wrapV = 1;
        uint8_t filteringMode = 1;
    };
    struct SkyBox {
        enum Face { kPositiveX, kNegativeX, kPositiveY, kNegativeY, kPositiveZ, kNegativeZ, kFaceCount };

        GFXColor color = GFXColor(0x7F7F7FFF);
        Ref<GFXTexture> textures[kFaceCount];
    };
    struct Shadows {
        GFXColor ambientColor = GFXColor(0x7F7F7FFF);
        uint8_t normalAttenuation = 0;  ///< 1 turns it on
        float fadeDistance = 900;
        float maxDistance = 1000;
    };
    /// From which share of the screen on a shape gets its finer lighting, and casts shadows.
    struct ScreenSizes {
        float perPixelLightingMin = 0.03f;
        float specularLightingFade = 0.05f;
        float specularLightingMin = 0.02f;
        float normalMappingFade = 0.05f;
        float normalMappingMin = 0.03f;
        float shadowCasterMin = 0.05f;
        float unused[3] = {0.2f, 0.05f, 0.025f};  ///< stored for the authoring tool
    };

    Fog fog;
    Bloom bloom;
    Levels levels;
    Saturation saturation;
    Clamped<-1.0f, 100.0f> contrast = 0;
    Monochrome monochrome;
    DepthEffect ambientOcclusion = {.distance = 0.3f};
    DepthEffect depthOutline = {.distance = 0.1f};
    ColorGrading colorGrading;
    GFXColor ambientColor = GFXColor(0x808080FF);
    Background background;
    SkyBox skyBox;
    Shadows shadows;
    ScreenSizes screenSizes;

    /// For an emptied scene, whose colours differ a little from those of a new one. It keeps its contrast,
    /// its ambient occlusion, its outlines and how the background's texture lies.
    void Clear();

    // The settings in a scene's file, which are read and written alike: the sections before that of the
    // ocean, and the one behind it.

    void TransferLook(File& file, uint8_t version, bool isSaving);
    void TransferShadows(File& file, uint8_t version, bool isSaving);
};

}  // namespace Corvane::EngineCore
