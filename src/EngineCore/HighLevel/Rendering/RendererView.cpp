#include "EngineCore/HighLevel/Rendering/RendererView.h"

#include "EngineCore/HighLevel/Model/ObjectModel.h"
#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/HighLevel/Scene/SceneOcean.h"
#include "EngineCore/HighLevel/Terrain/TerrainVegetationLayer.h"
#include "EngineCore/LowLevel/Graphics/GFXMaterial.h"

namespace Corvane::EngineCore {

RendererView::RendererView(const Scene& scene, const Object& camera, Kind kind,
                           const Surroundings* surroundings)
    : m_scene(scene),
      m_camera(camera),
      m_kind(kind),
      m_isInWater(surroundings && surroundings->isWater),
      m_viewer(surroundings ? surroundings->viewer : nullptr),
      m_fog(surroundings ? surroundings->fog : scene.GetSettings().fog),
      m_frustum(camera.GetCameraAttributes()->GetFrustum()),
      m_position(camera.GetTransform().ComputeGlobalTranslation()),
      // A mirror shows what is before it, not what can be seen from behind it, where its camera is.
      m_visibleSectors(scene.GetSectorManager() && kind != kReflection
                           ? scene.GetSectorManager()->GetVisibleSectors(m_position)
                           : nullptr) {
    if (!surroundings) return;
    m_frustum.planes[Frustum::kNear] = surroundings->clipPlane;
    m_frustum.planes[Frustum::kNear].Normalize();
}

float RendererView::GetVisibility(const Object& object) const {
    if (object.GetModel() && !object.GetModel()->IsReady()) return 0;
    uint32_t hidden = 0;
    if (m_kind == kReflection) hidden = Object::kStatusNotReflectable;
    if (m_kind == kRefraction) hidden = Object::kStatusNotRefractable;
    // The nearest one that has distance clipping tells how much, but all can hide the object.
    float visibility = 1;
    bool isClipped = false;
    for (const Object* each = &object; each; each = each->GetParent()) {
        if (!each->HasStatus(Object::kStatusVisible) || each->GetStatus() & hidden) return 0;
        if (!each->HasStatus(Object::kStatusDistanceClipping)) continue;
        if (each->GetClippingFactor() < Math::kEpsilon) return 0;
        if (!isClipped) visibility = each->GetClippingFactor();
        isClipped = true;
    }
    return visibility;
}

bool RendererView::IsUpsideDown() const {
    return m_viewer && m_viewer->GetTransform()
                               .GetYAxis(Space::kGlobal)
                               .Dot(m_camera.GetTransform().GetYAxis(Space::kGlobal)) < 0;
}

Box RendererView::GetBounds(const Object& object) {
    const ObjectShapeAttributes* shape = object.GetShapeAttributes();
    GFXMeshInstance* instance = shape ? shape->GetMeshInstance() : nullptr;
    const Box* skin = instance ? instance->GetSkinBounds() : nullptr;
    if (!skin) return object.GetBoundingBox();
    Box bounds = skin->GetTransformed(object.GetTransform().GetGlobalMatrix());
    bounds.Extend(object.GetBoundingBox());
    // Scripts put joints nowhere.
    return std::isfinite(bounds.GetDiagonal()) ? bounds : object.GetBoundingBox();
}

bool RendererView::IsInSight(const Object& object) const {
    const bool isHidden = m_visibleSectors && !m_visibleSectors->IsSectorVisible(object.GetSector()) &&
                          !object.HasStatus(Object::kStatusNeverCulled);
    if (isHidden || IsInFrustum(object)) return !isHidden;
    // No limb is longer than its mesh. Most objects are further away, and cost nothing more.
    const Sphere& sphere = object.GetBoundingSphere();
    return m_frustum.IntersectFast(Sphere{sphere.center, 3 * sphere.radius}) &&
           m_frustum.IntersectFast(GetBounds(object));
}

bool RendererView::IsOceanInSight() const {
    const SceneOcean* ocean = m_scene.GetOcean();
    if (!ocean || !ocean->HasOcean()) return false;
    const SceneOcean::Settings& settings = ocean->settings;
    const float height = m_position.y - settings.wavesMeanHeight;
    // Who is among the waves sees them wherever he looks.
    if (std::abs(height) <=
        std::abs(settings.surface.wavesAmplitude) / 2 + std::abs(settings.reflectorOffset))
        return true;
    for (const Vector2& corner : {Vector2(-1, -1), {1, -1}, {-1, 1}, {1, 1}}) {
        // Far ends may be too far away for a division.
        const Vector4 end =
            GetLens().GetInverseViewProjectionMatrix().TransformVector44({corner.x, corner.y, 1, 1});
        if ((end.y - m_position.y * end.w) * height < 0) return true;
    }
    return false;
}

bool RendererView::IsShown(const TerrainVegetationLayer& layer) const {
    if (layer.flags & TerrainVegetationLayer::kHidden) return false;
    if (m_kind == kReflection) return layer.flags & TerrainVegetationLayer::kIsReflected;
    return m_kind != kRefraction || layer.flags & TerrainVegetationLayer::kIsRefracted;
}

GFXDrawSettings::Fog RendererView::GetFog(bool isInFog, const Box& bounds) const {
    const GFXDrawSettings::Fog kind = isInFog || m_isInWater ? GetFogKind() : GFXDrawSettings::kNoFog;
    const bool isAbove = kind == GFXDrawSettings::kHeightFog && bounds.min.y >= m_fog.height;
    return isAbove ? GFXDrawSettings::kNoFog : kind;
}

GFXDrawSettings::Fog RendererView::GetFogKind() const {
    if (m_fog.density <= 0) return GFXDrawSettings::kNoFog;
    return m_fog.flags & SceneSettings::Fog::kByHeight ? GFXDrawSettings::kHeightFog
                                                       : GFXDrawSettings::kDistanceFog;
}

}  // namespace Corvane::EngineCore
