#include "EngineCore/HighLevel/Rendering/Renderer.h"

#include <algorithm>

namespace Corvane::EngineCore {

namespace {

using Settings = GFXScreenEffects::Settings;

/// Below it, an effect is off.
constexpr float kLeast = 1e-6f;
/// Nothing new would ever be seen of a picture that keeps all of the one before.
constexpr float kMostOfPrevious = 0.9f;

float GetFactor(float factor) {
    return factor > kLeast ? Math::Saturate(factor) : 0;
}

/// Files may hold what scripts can't set.
float Clamp(float value, float low, float high) {
    return value > low ? std::min(value, high) : low;
}

Settings::DepthBlur GetDepthBlur(const ObjectCameraAttributes& lens) {
    const ObjectCameraAttributes::Effects& effects = lens.effects;
    const float near = lens.minViewDistance, far = lens.maxViewDistance;
    const bool isAllSharp =
        !(effects.depthBlurFocusMin > near + kLeast) && !(effects.depthBlurFocusMax < far - kLeast);
    if (isAllSharp || !(near > 0) || !(far > near)) return {};
    const auto getShare = [&](float distance) {
        return (std::max(distance, near + 0.01f) - near) / (far - near);
    };
    return {GetFactor(effects.depthBlurFactor), getShare(effects.depthBlurFocusMin),
            getShare(effects.depthBlurFocusMax), near, far};
}

void AddLensEffects(const ObjectCameraAttributes& lens, Settings& settings) {
    const ObjectCameraAttributes::Effects& effects = lens.effects;
    settings.motionBlur = std::min(GetFactor(effects.motionBlurFactor), kMostOfPrevious);
    settings.depthBlur = GetDepthBlur(lens);
    settings.velocityBlur = {GetFactor(effects.velocityBlurFactor), lens.GetViewProjectionMatrix()};
    settings.distortion = {GetFactor(effects.distortionFactor) * Math::Saturate(effects.distortionAmplitude),
                           Clamp(effects.distortionFrequency, 0, 10),
                           Clamp(effects.distortionTiling, 0.1f, 1000)};
}

void AddSceneEffects(const SceneSettings& scene, Settings& settings) {
    // Files may hold numbers beyond the limits, copies can't.
    const SceneSettings::Bloom bloom = scene.bloom;
    if (bloom.exposure > kLeast && bloom.threshold < 1 - kLeast) {
        settings.bloom = {bloom.exposure, bloom.threshold, bloom.coloring,
                          std::min<float>(bloom.motionBlur, kMostOfPrevious)};
    }
    const SceneSettings::Levels levels = scene.levels;
    const Vector3 change = Vector3(levels.red, levels.green, levels.blue) - Vector3(1, 1, 1);
    settings.levels = Vector3(1, 1, 1) + change * GetFactor(levels.master);
    const SceneSettings::Saturation saturation = scene.saturation;
    settings.saturation =
        Vector3(saturation.red, saturation.green, saturation.blue) * GetFactor(saturation.master);
    const auto contrast = scene.contrast;
    settings.contrast = std::abs(contrast) > kLeast ? float(contrast) : 0;
    const SceneSettings::Monochrome monochrome = scene.monochrome;
    settings.monochrome = {GetFactor(monochrome.master), {monochrome.red, monochrome.green, monochrome.blue}};
}

}  // namespace

void Renderer::BeginScreenEffects(const RendererView& view) {
    Settings settings;
    settings.eye = m_eye;
    AddSceneEffects(view.GetSettings(), settings);
    // What spreads would stop at the edge of a piece, and mix the lines of two eyes.
    if (m_isPiece || m_isInterlaced)
        settings.bloom = {};
    else
        AddLensEffects(view.GetLens(), settings);
    // Its waves go over the whole target, and would carry a part of one eye's picture into the other's.
    if (m_stereoAspect != 1) settings.distortion = {};
    // They would leave the target without the depths that hide parts of the overlay.
    if (HasOverlay()) {
        settings.depthBlur = {};
        settings.velocityBlur = {};
    }
    m_screenEffects.Begin(settings, view.GetSettings().background.color);
}

}  // namespace Corvane::EngineCore
