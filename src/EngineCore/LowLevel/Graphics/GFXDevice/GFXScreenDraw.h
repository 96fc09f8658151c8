#pragma once

#include <initializer_list>

#include "EngineCore/LowLevel/Core/Vector4.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"

namespace Corvane::EngineCore {

/// Draws over the whole viewport for as long as it lives: on the render target, or into a texture. Pictures
/// lie over the surface as a whole; the viewport shows its part of them.
///
/// Nothing is drawn with a texture that isn't there.
class GFXScreenDraw {
public:
    enum BlendMode : uint8_t {
        kReplace,         ///< by the picture times its opacity
        kBlend,           ///< according to its opacity
        kDoubleMultiply,  ///< grey changes nothing
        kAdd,
    };
    /// By the vertex programs that do it.
    enum Direction : uint32_t {
        kHorizontally = SpecialProgram::kBlurAcross,
        kVertically = SpecialProgram::kBlurUpwards,
    };

    /// The name is that of a frame buffer object, 0 stands for the render target.
    explicit GFXScreenDraw(GFXDevice& device, uint32_t framebufferObject = 0);
    GFXScreenDraw(const GFXScreenDraw&) = delete;
    GFXScreenDraw& operator=(const GFXScreenDraw&) = delete;
    ~GFXScreenDraw();

    void Color(const Vector3& color, BlendMode mode);
    void Picture(const GFXSurface& picture, BlendMode mode, float opacity);
    /// In shades of grey.
    void Luminance(const GFXSurface& picture, BlendMode mode, float opacity);
    /// In shades of one colour.
    void Monochrome(const GFXSurface& picture, const Vector3& color, float opacity);
    /// From -1, all grey, on.
    void Contrast(const GFXSurface& picture, float amount);
    /// The light above the threshold, between white (0) and its own colour (1).
    void HighPass(const GFXSurface& picture, float threshold, float coloring, float opacity);
    void Blur(const GFXSurface& picture, Direction direction);
    void Sum(const GFXSurface& first, float factor, const GFXSurface& second);
    /// Waves that run through the picture. The phase is an angle.
    void Distortion(const GFXSurface& picture, float amplitude, float phase, float waves);
    /// What is nearer than `focusMin` or further than `focusMax`. They are shares of the way between the clip
    /// distances.
    void DepthBlend(const GFXSurface& picture, const GFXSurface& depth, float opacity, const Vector2& clip,
                    float focusMin, float focusMax);
    /// Smears each point along its way on the screen, which the matrices tell: one led from the world to the
    /// previous picture, the other leads back from this one.
    void VelocityBlur(const GFXSurface& picture, const GFXSurface& depth, float intensity,
                      const Matrix44& previous, const Matrix44& inverse);

private:
    struct Pass {
        uint32_t fragmentProgram;
        std::initializer_list<const GFXSurface*> pictures;
        std::initializer_list<Vector4> constants;
        BlendMode mode = kReplace;
        float opacity = 1;
    };
    void Draw(const Pass& pass);
    void Draw(const Pass& pass, uint32_t vertexProgram, const Vector4& offsets);

    GFXDevice& m_device;
    GFXDeviceContext* m_context;
    bool m_isOffScreen;
    /// The size of a texel of what is drawn into.
    Vector2 m_texel;
};

}  // namespace Corvane::EngineCore
