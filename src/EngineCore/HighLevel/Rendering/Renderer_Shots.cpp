#include "EngineCore/HighLevel/Rendering/Renderer.h"

#include <cstring>

#include "EngineCore/HighLevel/Object/ObjectFactory.h"
#include "EngineCore/LowLevel/Graphics/GFXRenderTarget.h"

namespace Corvane::EngineCore {

/// Lets pictures be taken that are not the game's next frame, and puts everything back.
///
/// They are seen through a camera of their own, which begins as the active one is. So the game finds that one
/// as it was, and what is attached to it stays where it is.
class Renderer::Shot {
public:
    Shot(Renderer& renderer, Scene* scene);
    Shot(const Shot&) = delete;
    Shot& operator=(const Shot&) = delete;
    ~Shot();

    /// False without a target, or a camera from which to take pictures.
    bool IsReady() const { return m_renderer.m_shotCamera; }
    GFXRenderTarget& GetTarget() const { return *m_target; }
    Transform& GetPlace() const { return m_renderer.m_shotCamera->GetTransform(); }
    ObjectCameraAttributes& GetLens() const { return *m_renderer.m_shotCamera->GetCameraAttributes(); }

private:
    void ForgetFrames() {
        m_renderer.m_screenEffects.ForgetFrames();
        m_renderer.m_occlusion.Reset();
    }

    Renderer& m_renderer;
    const Ref<GFXRenderTarget> m_target;
    Vector2 m_viewportOffset;
    Vector2 m_viewportScale;
    const ScreenRotation m_rotation;
};

Renderer::Shot::Shot(Renderer& renderer, Scene* scene)
    : m_renderer(renderer),
      m_target(renderer.m_device.GetRenderTarget()),
      m_rotation(renderer.m_device.GetViewportRotation()) {
    const Object* viewer = scene ? scene->GetActiveCamera() : nullptr;
    const bool canSee = m_target && m_target->GetWidth() > 0 && m_target->GetHeight() > 0 && viewer &&
                        viewer->GetCameraAttributes();
    if (canSee)
        renderer.m_shotCamera =
            Ref<Object>::Adopt(Object::GetFactory()->CreateObject(Object::kTypeCamera, 0));
    if (!IsReady()) return;
    const Transform& place = viewer->GetTransform();
    GetPlace().SetTranslation(place.ComputeGlobalTranslation(), Space::kGlobal);
    GetPlace().SetRotation(place.ComputeGlobalRotation(), Space::kGlobal);
    GetPlace().SetScale(place.GetScale());
    GetLens().Copy(viewer);
    GetLens().renderMap = nullptr;
    GetLens().aspectRatioScale = viewer->GetCameraAttributes()->aspectRatioScale;

    m_viewportOffset = std::exchange(m_target->viewportOffset, {0, 0});
    m_viewportScale = std::exchange(m_target->viewportScale, {1, 1});
    renderer.m_device.SetViewportRotation(0);
    ForgetFrames();
}

Renderer::Shot::~Shot() {
    m_renderer.EmptyQueries();
    if (!IsReady()) return;
    m_target->viewportOffset = m_viewportOffset;
    m_target->viewportScale = m_viewportScale;
    m_renderer.m_device.SetViewportRotation(m_rotation);
    m_renderer.m_shotCamera = nullptr;
    m_renderer.m_isPiece = false;
    ForgetFrames();
}

bool Renderer::DrawTile(Scene* scene, const Vector2& min, const Vector2& max, bool clear) {
    const Vector2 size = max - min;
    const Shot shot(*this, scene);
    if (!shot.IsReady() || !(size.x > 0 && size.y > 0)) return false;
    shot.GetLens().aspectRatioScale *= size.x / size.y;
    DrawTextures(scene);
    return DrawTile(shot, scene, min, size, clear);
}

bool Renderer::DrawTile(const Shot& shot, const Scene* scene, const Vector2& min, const Vector2& size,
                        bool clear) {
    ObjectCameraAttributes& lens = shot.GetLens();
    lens.tileMin = min;
    lens.tileMax = min + size;
    m_isPiece = size != Vector2(1, 1);
    m_device.SetTileOffsetAndScale(min, size);
    const bool succeeded = DrawPicture(scene, clear);
    m_device.SetTileOffsetAndScale({0, 0}, {1, 1});
    return succeeded;
}

bool Renderer::DrawToPixelBuffer(Scene* scene, uint16_t width, uint16_t height, GFXPixelBuffer* buffer) {
    const uint32_t pixelCount = uint32_t(width) * height;
    if (!buffer || pixelCount == 0 || buffer->GetCount() < pixelCount) return false;
    const Shot shot(*this, scene);
    if (!shot.IsReady()) return false;
    GFXRenderTarget& target = shot.GetTarget();
    const uint16_t columns = std::min(width, target.GetWidth()), rows = std::min(height, target.GetHeight());
    const auto tile = GFXPixelBuffer::Create(uint32_t(columns) * rows, buffer->GetFormat());
    if (!tile) return false;

    const Vector2 size = {float(columns) / width, float(rows) / height};
    target.viewportScale = {float(columns) / target.GetWidth(), float(rows) / target.GetHeight()};
    shot.GetLens().aspectRatioScale *= size.x / size.y;
    DrawTextures(scene);
    const size_t pixelSize = buffer->GetBytesPerPixel();
    for (uint32_t y = 0; y < height; y += rows) {
        for (uint32_t x = 0; x < width; x += columns) {
            const Vector2 min = {float(x) / width, float(y) / height};
            if (!DrawTile(shot, scene, min, size, true) ||
                !target.CopyToPixelBuffer(tile, 0, 0, columns, rows) || !tile->Lock(GFXBuffer::kRead) ||
                !buffer->Lock(GFXBuffer::kWrite))
                return false;
            // The last ones reach beyond the picture.
            const uint32_t columnsLeft = std::min<uint32_t>(columns, width - x);
            const uint32_t rowsLeft = std::min<uint32_t>(rows, height - y);
            for (uint32_t row = 0; row < rowsLeft; ++row) {
                std::memcpy(buffer->GetLocked() + (size_t(y + row) * width + x) * pixelSize,
                            tile->GetLocked() + size_t(row) * columns * pixelSize, columnsLeft * pixelSize);
            }
            buffer->Unlock();
            tile->Unlock();
        }
    }
    return true;
}

bool Renderer::DrawCubeFace(Scene* scene, uint8_t face, bool clear) {
    constexpr float kQuarter = Math::kPi / 2;
    /// Around the X axis, then around the Y axis.
    constexpr Vector2 kTurns[] = {{0, 0},         {0, kQuarter},  {0, 2 * kQuarter},
                                  {0, -kQuarter}, {-kQuarter, 0}, {kQuarter, 0}};
    const Shot shot(*this, scene);
    if (!shot.IsReady() || face >= std::size(kTurns)) return false;
    Quaternion rotation;
    rotation.SetAngles(kTurns[face].x, kTurns[face].y, 0);
    scene->GetActiveCamera()->GetTransform().ParentToGlobal(rotation);
    shot.GetPlace().SetRotation(rotation, Space::kGlobal);
    // As wide as high, whatever the target is.
    shot.GetLens().fieldOfView = kQuarter / 2;
    shot.GetLens().aspectRatioScale = float(shot.GetTarget().GetWidth()) / shot.GetTarget().GetHeight();
    m_isPiece = true;
    return DrawFrame(scene, clear);
}

bool Renderer::DrawPanoramic(Scene* scene, bool) {
    constexpr int kViewCount = 4;
    const Shot shot(*this, scene);
    if (!shot.IsReady()) return false;
    GFXRenderTarget& target = shot.GetTarget();
    // Only the heading counts, so that the horizon is level.
    Quaternion heading = shot.GetPlace().ComputeGlobalRotation();
    heading.x = heading.z = 0;
    shot.GetLens().fieldOfView = std::atan(float(kViewCount) * target.GetHeight() / target.GetWidth());
    shot.GetLens().aspectRatioScale = 1;
    target.viewportScale = {1.f / kViewCount, 1};
    m_isPiece = true;
    bool succeeded = false;
    for (int i = 0; i < kViewCount; ++i) {
        Quaternion turn;
        turn.SetAngles(0, float(i) * 2 * Math::kPi / kViewCount, 0);
        shot.GetPlace().SetRotation(turn * heading, Space::kGlobal);
        target.viewportOffset = {float(i) / kViewCount, 0};
        DrawTextures(scene);
        if (!BeginScene(scene, i == 0)) continue;
        DrawScene(scene);
        succeeded |= m_device.EndScene();
    }
    // What lies over the scene is seen once.
    target.viewportOffset = {0, 0};
    target.viewportScale = {1, 1};
    DrawOverScene();
    return succeeded;
}

}  // namespace Corvane::EngineCore
