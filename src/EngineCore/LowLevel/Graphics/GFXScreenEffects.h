#pragma once

#include "EngineCore/LowLevel/Core/Matrix44.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXScreenDraw.h"
#include "EngineCore/LowLevel/Graphics/GFXTexture.h"

namespace Corvane::EngineCore {

/// What is done to the finished picture of a scene: its lights bloom, its colours change, it blurs.
///
/// Without effects, nothing happens. Those that read the picture get a copy of it. Only for those that read
/// depths, which can't be copied, the scene is drawn into a texture first. What the effects need is made when
/// they are first used, and again when the target's size has changed.
class GFXScreenEffects final : GFXDeviceObject {
public:
    /// As they are, none of them changes anything.
    struct Settings {
        struct Bloom {
            float intensity = 0;
            float threshold = 1;  ///< how bright is what blooms
            float coloring = 0;   ///< from white light to that of the surface's own colour
            float trail = 0;      ///< the share that each frame keeps of the light of the one before
        };
        struct DepthBlur {
            float factor = 0;
            /// What lies between these distances stays sharp. They are shares of the way from the near to the
            /// far clip distance.
            float focusMin = 0;
            float focusMax = 1;
            float near = 0;
            float far = 0;
        };
        struct VelocityBlur {
            float factor = 0;
            Matrix44 viewProjection;
        };
        struct Distortion {
            float amplitude = 0;
            float frequency = 0;
            float tiling = 0;
        };
        struct Monochrome {
            float factor = 0;
            Vector3 color = {1, 1, 1};
        };

        uint32_t eye = 0;      ///< 0 or 1, when a frame is drawn for two
        float motionBlur = 0;  ///< the share of the frame before
        DepthBlur depthBlur;
        VelocityBlur velocityBlur;
        Distortion distortion;
        Bloom bloom;
        Vector3 levels = {1, 1, 1};      ///< multiplied with the colours, at most 2
        Vector3 saturation = {0, 0, 0};  ///< added to them
        float contrast = 0;
        Monochrome monochrome;
    };

    explicit GFXScreenEffects(GFXDevice& device) : m_device(device) {}

    /// Before the scene is drawn. Its picture begins with the background's colour.
    void Begin(const Settings& settings, GFXColor background);
    /// Behind it.
    void End();
    /// The next picture has nothing to do with the ones before.
    void ForgetFrames() {
        for (PreviousView& view : m_previousViews) view = {};
    }

private:
    /// A texture that is drawn into.
    struct Canvas {
        Canvas() = default;
        Canvas(const Canvas&) = delete;
        Canvas& operator=(const Canvas&) = delete;
        ~Canvas() { Destroy(); }
        /// Keeps what is there when it has this size. Soft light needs finer steps than 256.
        bool Create(uint32_t width, uint32_t height, bool hasFineSteps = false);
        void Destroy();
        /// Some devices can't read depths.
        bool HasReadableDepth() const { return depth.GetUsage() == GFXSurface::kRenderTarget; }

        GFXSurface color;
        GFXSurface depth;
        uint32_t object = 0;
    };
    /// Blurred pictures of one size. One is drawn while the other is read.
    struct Level {
        Canvas front;
        Canvas back;
    };
    static constexpr uint32_t kMaxLevels = 8;

    void FreeDeviceData() override { ForgetFrames(); }
    bool AllocDeviceData(bool) override { return true; }

    bool CopyPicture(Ref<GFXTexture>& copy);
    const GFXSurface* GetPicture();
    void ShowPicture();
    GFXScreenDraw DrawOverPicture();
    GFXScreenDraw ReplacePicture();
    bool Blur(const GFXSurface& picture, uint32_t level);

    void BlurByMotion();
    void BlurByDepth();
    void BlurByVelocity();
    void Distort();
    void Bloom();
    void ChangeColors();

    GFXDevice& m_device;
    Settings m_settings;

    /// What the scene is drawn into when its depth is needed.
    Canvas m_frame;
    bool m_isOffScreen = false;
    /// The picture as it is now, where it can be read; null when only the target has it.
    const GFXSurface* m_picture = nullptr;
    /// Whether the target has it.
    bool m_isShown = false;
    Ref<GFXTexture> m_copy;
    Canvas m_half;
    /// From a quarter of the target's size on, each has half the size of the one before.
    Level m_levels[kMaxLevels];

    // Of the frame before. Two eyes have their pictures side by side in the same textures.

    Vector2 m_previousSize;
    Ref<GFXTexture> m_previousPicture;
    Canvas m_brightness;
    struct PreviousView {
        bool hasPicture = false;
        bool hasBrightness = false;
        bool hasProjection = false;
        Matrix44 projection;
    };
    PreviousView m_previousViews[2];  ///< by eye
};

}  // namespace Corvane::EngineCore
