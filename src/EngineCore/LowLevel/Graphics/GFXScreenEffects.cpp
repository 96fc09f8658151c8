#include "EngineCore/LowLevel/Graphics/GFXScreenEffects.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Graphics/GFXRenderTarget.h"

namespace Corvane::EngineCore {

namespace {

using Draw = GFXScreenDraw;

/// The smallest picture of the glow has fewer rows than this: so it is about as wide on every screen.
constexpr uint16_t kGlowRows = 24;
/// The share of its own light that a large bright surface gets from the glow.
float GetGlowStrength(float intensity) {
    return std::min(intensity / 3, 1.f) + std::min(intensity / 2, 1.f);
}

}  // namespace

bool GFXScreenEffects::Canvas::Create(uint32_t width, uint32_t height, bool hasFineSteps) {
    width = std::max(width, 1u);
    height = std::max(height, 1u);
    if (object && color.GetWidth() == width && color.GetHeight() == height) return true;
    Destroy();
    const auto create = [&](GFXSurface& surface, ImageUtils::Format format, GFXSurface::Usage usage) {
        return surface.CreateDeviceData(format, usage, uint16_t(width), uint16_t(height), 1, nullptr, 0);
    };
    return ((hasFineSteps && create(color, ImageUtils::kHalfFloats, GFXSurface::kRenderTarget)) ||
            create(color, ImageUtils::kRGBA, GFXSurface::kRenderTarget)) &&
           (create(depth, ImageUtils::kDepth32, GFXSurface::kRenderTarget) ||
            create(depth, ImageUtils::kDepth24, GFXSurface::kRenderBuffer)) &&
           GFXDevice::GetInstance()->CreateRenderToFramebufferObject(&color, &depth, &object);
}

void GFXScreenEffects::Canvas::Destroy() {
    if (GFXDevice* device = GFXDevice::GetInstance()) device->DestroyRenderToFramebufferObject(&object);
}

void GFXScreenEffects::Begin(const Settings& settings, GFXColor background) {
    m_settings = settings;
    if (!m_device.HasScreenEffects()) {
        // These two need no copy of the picture.
        m_settings = {};
        m_settings.eye = settings.eye;
        m_settings.levels = settings.levels;
        m_settings.saturation = settings.saturation;
    }
    GFXRenderTarget& target = *m_device.GetRenderTarget();
    const Vector2 size = {float(target.GetWidth()), float(target.GetHeight())};
    if (std::exchange(m_previousSize, size) != size) ForgetFrames();
    const bool readsDepth = m_settings.depthBlur.factor > 0 || m_settings.velocityBlur.factor > 0;
    m_isOffScreen = readsDepth && m_frame.Create(target.GetWidth(), target.GetHeight()) &&
                    m_frame.HasReadableDepth() && m_device.EnableRenderToFramebuffer(m_frame.object);
    if (m_isOffScreen) {
        m_device.SetupViewport(1);
        // What lies beside it is the other eye's, and blurs into this picture.
        GFXDeviceContext& context = target.GetContext();
        context.Clear(true, true, true, background, &context.viewport);
    }
    m_picture = m_isOffScreen ? &m_frame.color : nullptr;
    m_isShown = !m_isOffScreen;
}

void GFXScreenEffects::End() {
    if (m_isOffScreen) m_device.DisableRenderToFramebuffer();
    BlurByMotion();
    BlurByDepth();
    BlurByVelocity();
    Distort();
    Bloom();
    ChangeColors();
    ShowPicture();
}

bool GFXScreenEffects::CopyPicture(Ref<GFXTexture>& copy) {
    GFXRenderTarget& target = *m_device.GetRenderTarget();
    const uint16_t width = target.GetWidth(), height = target.GetHeight();
    if (!copy) copy = GFXTexture::CreateTemporary();
    if (!copy) return false;
    const bool isReady = (copy->GetWidth() == width && copy->GetHeight() == height) ||
                         copy->CreateColor24(width, height, GFXSurface::kRenderTarget);
    return isReady && target.CopyToTexture(copy);
}

const GFXSurface* GFXScreenEffects::GetPicture() {
    if (!m_picture && CopyPicture(m_copy)) m_picture = m_copy;
    return m_picture;
}

void GFXScreenEffects::ShowPicture() {
    if (!m_isShown) Draw(m_device).Picture(*m_picture, Draw::kReplace, 1);
    m_isShown = true;
}

GFXScreenDraw GFXScreenEffects::DrawOverPicture() {
    ShowPicture();
    return ReplacePicture();
}

GFXScreenDraw GFXScreenEffects::ReplacePicture() {
    m_picture = nullptr;
    m_isShown = true;
    return Draw(m_device);
}

bool GFXScreenEffects::Blur(const GFXSurface& picture, uint32_t level) {
    const GFXRenderTarget& target = *m_device.GetRenderTarget();
    const uint32_t width = target.GetWidth() >> (level + 2), height = target.GetHeight() >> (level + 2);
    Canvas &front = m_levels[level].front, &back = m_levels[level].back;
    if (!front.Create(width, height, true) || !back.Create(width, height, true)) return false;
    Draw(m_device, back.object).Blur(picture, Draw::kHorizontally);
    Draw(m_device, front.object).Blur(back.color, Draw::kVertically);
    return true;
}

void GFXScreenEffects::BlurByMotion() {
    PreviousView& previous = m_previousViews[m_settings.eye];
    const bool hasPrevious = std::exchange(previous.hasPicture, false);
    if (!(m_settings.motionBlur > 0)) return;
    ShowPicture();
    if (hasPrevious) DrawOverPicture().Picture(*m_previousPicture, Draw::kBlend, m_settings.motionBlur);
    previous.hasPicture = CopyPicture(m_previousPicture);
    if (previous.hasPicture) m_picture = m_previousPicture;
}

void GFXScreenEffects::BlurByDepth() {
    const Settings::DepthBlur& blur = m_settings.depthBlur;
    if (!(blur.factor > 0) || !m_isOffScreen) return;
    const GFXSurface* picture = GetPicture();
    if (!picture || !m_half.Create(picture->GetWidth() / 2u, picture->GetHeight() / 2u)) return;
    Draw(m_device, m_half.object).Picture(*picture, Draw::kReplace, 1);
    if (!Blur(m_half.color, 0)) return;
    DrawOverPicture().DepthBlend(m_levels[0].front.color, m_frame.depth, blur.factor, {blur.near, blur.far},
                                 blur.focusMin, blur.focusMax);
}

void GFXScreenEffects::BlurByVelocity() {
    const Settings::VelocityBlur& blur = m_settings.velocityBlur;
    PreviousView& previous = m_previousViews[m_settings.eye];
    const bool hasPrevious = std::exchange(previous.hasProjection, false);
    if (!(blur.factor > 0) || !m_isOffScreen) return;
    const GFXSurface* picture = GetPicture();
    Matrix44 inverse;
    if (picture && hasPrevious && inverse.SetInverse(blur.viewProjection)) {
        ReplacePicture().VelocityBlur(*picture, m_frame.depth, blur.factor, previous.projection, inverse);
    }
    previous.projection = blur.viewProjection;
    previous.hasProjection = true;
}

void GFXScreenEffects::Distort() {
    const Settings::Distortion& distortion = m_settings.distortion;
    const GFXSurface* picture = distortion.amplitude > 0 ? GetPicture() : nullptr;
    if (!picture) return;
    const double turns = m_device.GetTime() * distortion.frequency;
    ReplacePicture().Distortion(*picture, distortion.amplitude,
                                float(turns - std::floor(turns)) * 2 * Math::kPi, distortion.tiling);
}

void GFXScreenEffects::Bloom() {
    PreviousView& previous = m_previousViews[m_settings.eye];
    const bool hasBrightness = std::exchange(previous.hasBrightness, false);
    const Settings::Bloom& bloom = m_settings.bloom;
    const GFXSurface* picture = bloom.intensity > 0 ? GetPicture() : nullptr;
    if (!picture || !m_brightness.Create(picture->GetWidth() / 2u, picture->GetHeight() / 2u)) return;
    Draw(m_device, m_brightness.object)
        .HighPass(*picture, bloom.threshold, bloom.coloring, hasBrightness ? 1 - bloom.trail : 1);
    previous.hasBrightness = true;

    // Wider and wider.
    uint32_t last = 0;
    if (!Blur(m_brightness.color, last)) return;
    while (m_levels[last].front.color.GetHeight() >= kGlowRows && last + 1 < kMaxLevels) {
        if (!Blur(m_levels[last].front.color, last + 1)) return;
        ++last;
    }
    // All of them together.
    const float share = GetGlowStrength(bloom.intensity) / float(last + 1);
    Draw(m_device, m_levels[last].back.object).Picture(m_levels[last].front.color, Draw::kReplace, share);
    for (uint32_t i = last; i-- > 0;) {
        Draw(m_device, m_levels[i].back.object)
            .Sum(m_levels[i].front.color, share, m_levels[i + 1].back.color);
    }
    DrawOverPicture().Picture(m_levels[0].back.color, Draw::kAdd, 1);
}

void GFXScreenEffects::ChangeColors() {
    if (m_settings.levels != Vector3(1, 1, 1))
        DrawOverPicture().Color(m_settings.levels * 0.5f, Draw::kDoubleMultiply);
    if (m_settings.saturation != Vector3(0, 0, 0)) DrawOverPicture().Color(m_settings.saturation, Draw::kAdd);
    const GFXSurface* picture = m_settings.contrast != 0 ? GetPicture() : nullptr;
    if (picture) ReplacePicture().Contrast(*picture, m_settings.contrast);
    const Settings::Monochrome& monochrome = m_settings.monochrome;
    picture = monochrome.factor > 0 ? GetPicture() : nullptr;
    if (picture) DrawOverPicture().Monochrome(*picture, monochrome.color, monochrome.factor);
}

}  // namespace Corvane::EngineCore
