#include "EngineCore/HighLevel/Rendering/RendererShadowManager.h"

#include "EngineCore/HighLevel/Object/ObjectLightAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"

namespace Corvane::EngineCore {

namespace {

/// Of the view. Nobody misses the shadows of smaller things.
constexpr float kSmallestCaster = 0.01f;

/// A sun shines on everything.
constexpr uint32_t kLimits = ObjectLightAttributes::kOnParentOnly | ObjectLightAttributes::kBelowParentOnly |
                             ObjectLightAttributes::kNotOnShapes;

/// By the numbers of `Box::GetCorner`, or of the same corners of a view.
constexpr uint8_t kFaces[6][4] = {{0, 2, 6, 4}, {1, 3, 7, 5}, {0, 1, 5, 4},
                                  {2, 3, 7, 6}, {0, 1, 3, 2}, {4, 5, 7, 6}};

Frustum GetInside(const Box& box) {
    Frustum frustum;
    frustum.planes[Frustum::kRight] = {{-1, 0, 0}, box.max.x};
    frustum.planes[Frustum::kLeft] = {{1, 0, 0}, -box.min.x};
    frustum.planes[Frustum::kBottom] = {{0, 1, 0}, -box.min.y};
    frustum.planes[Frustum::kTop] = {{0, -1, 0}, box.max.y};
    frustum.planes[Frustum::kFar] = {{0, 0, 1}, -box.min.z};
    frustum.planes[Frustum::kNear] = {{0, 0, -1}, box.max.z};
    return frustum;
}

/// Whether a shadow falls from one box into another one, in the light's space.
bool ReachesInto(const Box& caster, const Box& receiver) {
    return caster.min.x < receiver.max.x && caster.max.x > receiver.min.x && caster.min.y < receiver.max.y &&
           caster.max.y > receiver.min.y && caster.max.z > receiver.min.z;
}

bool CastsShadow(const RendererShapes::Shape& shape) {
    const float opacity = shape.material->opacity / 255.f;
    const GFXMaterialOverrides* overrides = shape.instance->GetOverrides(shape.index);
    return shape.material->HasOption(GFXMaterial::kDynLightingShadowCaster) &&
           (overrides ? overrides->opacity.Apply(opacity) : opacity) >= Math::kEpsilon;
}

Ref<GFXMaterial> CreateMaterial(bool isDoubleSided) {
    GFXMaterial* material;
    if (!GFXMaterial::Create(&material)) return nullptr;
    material->SetOption(GFXMaterial::kDoubleSided, isDoubleSided);
    return Ref<GFXMaterial>::Adopt(material);
}

}  // namespace

RendererShadowManager::RendererShadowManager(GFXDevice& device)
    : m_device(device),
      m_plainMaterial(CreateMaterial(false)),
      m_doubleSidedMaterial(CreateMaterial(true)),
      m_map(device) {}

void RendererShadowManager::Prepare(const RendererView& view, const RendererLights& lights,
                                    RendererShapes& shapes) {
    m_isThere = false;
    const Object* sun = FindSun(lights);
    if (!sun || !shapes.HasShadowReceivers()) return;
    Matrix44 worldToLight;
    worldToLight.CreateRotation(sun->GetTransform().ComputeGlobalRotation().GetConjugate());
    m_isThere = FindCasters(view, worldToLight) &&
                FindParts(view, worldToLight, shapes.GetShadowReceiverBounds()) &&
                DrawMap(view, shapes, worldToLight);
}

/// Null also when shadows are turned off, or the device can't draw them.
const Object* RendererShadowManager::FindSun(const RendererLights& lights) const {
    if (!m_options.shadows || !m_device.GetCapabilities().shadows) return nullptr;
    for (uint32_t i = 0; i < lights.GetCount(); ++i) {
        const ObjectLightAttributes& light = lights.GetAttributes(i);
        if (light.type == ObjectLightAttributes::kDirectional &&
            (light.flags & (ObjectLightAttributes::kCastsShadows | kLimits)) ==
                ObjectLightAttributes::kCastsShadows)
            return light.GetObject();
    }
    return nullptr;
}

bool RendererShadowManager::FindCasters(const RendererView& view, const Matrix44& worldToLight) {
    m_casters.RemoveAll(false);
    for (const Object* object : view.GetScene().GetObjectList(Object::kTypeShape)) {
        GFXMeshInstance* instance = object->GetShapeAttributes()->GetMeshInstance();
        if (!instance || !instance->GetMesh() || !instance->CastsShadows()) continue;
        Shape shape = {.object = object,
                       .instance = instance,
                       .screenSize = view.GetLens().ComputeScreenSize(object),
                       .opacity = view.GetVisibility(*object) * instance->GetOpacity() / 255.f};
        if (shape.opacity < Math::kEpsilon || shape.screenSize < kSmallestCaster) continue;
        const Box bounds = object->GetBoundingBox().GetTransformed(worldToLight);
        for (shape.index = 0; shape.index < instance->GetMesh()->GetSubsetCount(); ++shape.index) {
            shape.subset = instance->GetMesh()->GetSubset(shape.index);
            shape.material = instance->GetMaterial(shape.index);
            if (shape.subset->GetVB() && shape.material && CastsShadow(shape)) m_casters.Add({shape, bounds});
        }
    }
    return !m_casters.IsEmpty();
}

/// Cuts what is seen of the receivers in two. The near part is the smaller one, so that it is drawn finer.
bool RendererShadowManager::FindParts(const RendererView& view, const Matrix44& worldToLight,
                                      const Box& receivers) {
    const ObjectCameraAttributes& lens = view.GetLens();
    const SceneSettings::Shadows& settings = view.GetSettings().shadows;
    const float limit = std::min(settings.maxDistance, lens.maxViewDistance);
    if (!(limit > lens.minViewDistance)) return false;
    FindCorners(lens, receivers, lens.minViewDistance, limit);
    float nearest = limit, farthest = lens.minViewDistance;
    for (const Vector3& corner : m_corners) {
        const float distance = -lens.GetViewMatrix().TransformVector34(corner).z;
        nearest = std::min(nearest, distance);
        farthest = std::max(farthest, distance);
    }
    if (farthest <= nearest) return false;

    // Cut at the geometric mean, both parts are equally fine on the screen. Where there isn't much between
    // near and far, one part will do.
    constexpr float kMinRatio = 3;
    const bool isCut = m_options.cascadedShadows && farthest > kMinRatio * nearest;
    m_shadow.middleDistance = isCut ? std::sqrt(nearest * farthest) : limit;
    m_shadow.fadeDistance = settings.fadeDistance;
    m_shadow.maxDistance = limit;
    const auto findPart = [&](Part& part, float begin, float end) {
        part = {Box::Nothing(), Box::Nothing()};
        FindCorners(lens, receivers, begin, end);
        for (const Vector3& corner : m_corners) part.seen.Extend(worldToLight.TransformVector34(corner));
        for (const Caster& caster : m_casters) {
            if (ReachesInto(caster.bounds, part.seen)) part.casting.Extend(caster.bounds);
        }
        return !part.IsEmpty();
    };
    m_parts[1] = {Box::Nothing(), Box::Nothing()};
    const bool isNear = findPart(m_parts[0], nearest, m_shadow.middleDistance);
    const bool isFar = isCut && findPart(m_parts[1], m_shadow.middleDistance, farthest);
    return isNear || isFar;
}

/// The corners of what the view and a box share, between two distances from the viewer.
void RendererShadowManager::FindCorners(const ObjectCameraAttributes& lens, const Box& box, float nearest,
                                        float farthest) {
    Vector3 viewCorners[8], boxCorners[8];
    const float length = lens.maxViewDistance - lens.minViewDistance;
    for (int i = 0; i < 8; ++i) boxCorners[i] = box.GetCorner(i);
    for (int i = 0; i < 4; ++i) {
        Vector3 begin, end;
        lens.UnProjectPoint(begin, {i & 1 ? 1.f : -1.f, i & 2 ? 1.f : -1.f, -1});
        lens.UnProjectPoint(end, {i & 1 ? 1.f : -1.f, i & 2 ? 1.f : -1.f, 1});
        viewCorners[i] = begin + (end - begin) * ((nearest - lens.minViewDistance) / length);
        viewCorners[i + 4] = begin + (end - begin) * ((farthest - lens.minViewDistance) / length);
    }
    Frustum inView = lens.GetFrustum();
    inView.planes[Frustum::kNear] = {inView.planes[Frustum::kNear].normal, viewCorners[0]};
    inView.planes[Frustum::kFar] = {inView.planes[Frustum::kFar].normal, viewCorners[4]};

    // They all lie on the faces of the one or the other.
    m_corners.RemoveAll(false);
    const auto addFaces = [this](const Vector3* corners, const Frustum& other) {
        for (const auto& face : kFaces) {
            m_face.RemoveAll(false);
            for (const uint8_t corner : face) m_face.Add(corners[corner]);
            m_clipper.ClipPolygon(other, m_face, m_clippedFace);
            for (const Vector3& corner : m_clippedFace) m_corners.Add(corner);
        }
    };
    addFaces(viewCorners, GetInside(box));
    addFaces(boxCorners, inView);
}

bool RendererShadowManager::DrawMap(const RendererView& view, RendererShapes& shapes,
                                    const Matrix44& worldToLight) {
    const uint32_t side =
        std::clamp<uint32_t>(m_options.shadowMapSize, 128, m_device.GetCapabilities().maxTextureSize / 2);
    if (!m_map.Resize(side)) return false;

    // What lies outside this depth doesn't matter: nothing casts a shadow above it, and below nothing is
    // seen.
    float top = -Math::kLargest, bottom = Math::kLargest;
    for (const Part& part : m_parts) {
        if (part.IsEmpty()) continue;
        top = std::max(top, part.casting.max.z);
        bottom = std::min(bottom, std::max(part.casting.min.z, part.seen.min.z));
    }
    const float depth = std::max(top - bottom, 1e-2f) * 1.01f;

    if (!m_map.BeginDrawing(worldToLight)) return false;
    for (int i = 0; i < 2; ++i) {
        if (m_parts[i].IsEmpty()) continue;
        const auto& [seen, casting] = m_parts[i];
        GFXShadow::Tile& tile = m_shadow.tiles[i];
        // Where no shadow is both cast and seen, no texel is wasted.
        m_map.FitTile(i, {std::max(casting.min.x, seen.min.x), std::max(casting.min.y, seen.min.y)},
                      {std::min(casting.max.x, seen.max.x), std::min(casting.max.y, seen.max.y)}, tile);
        m_map.BeginTile(i, tile, top, depth);
        for (const Caster& caster : m_casters) {
            if (!ReachesInto(caster.bounds, seen)) continue;
            const Shape& shape = caster.shape;
            shapes.DrawInPass(view, shape, shape.subset->ChooseIB(shape.screenSize), GetSettings(shape));
        }
        shapes.EndPass();
    }
    m_map.EndDrawing();

    Matrix44 toDepth;
    toDepth[10] = -1 / depth;
    toDepth[14] = top / depth;
    const SceneSettings::Shadows& settings = view.GetSettings().shadows;
    m_shadow.map = m_map.GetTexture();
    m_shadow.matrix = toDepth * worldToLight * view.GetLens().GetInverseViewMatrix();
    m_shadow.depth = depth;
    m_shadow.color = settings.ambientColor;
    m_shadow.samples = m_options.softShadows ? 3 : uint8_t(1 + m_options.shadowSampleCount / 4);
    m_shadow.isAttenuated = settings.normalAttenuation == 1;
    return true;
}

GFXDrawSettings RendererShadowManager::GetSettings(const Shape& shape) const {
    const GFXMaterial& material = *shape.material;
    const GFXMaterialOverrides* overrides = shape.instance->GetOverrides(shape.index);
    const auto hasAlpha = [this](const GFXTextureMap& map) {
        const GFXTexture* texture = map.GetTexture(m_device.GetTime());
        return texture && texture->HasAlpha();
    };
    const bool mayHaveHoles = material.baseMapAlphaMode <= GFXMaterial::kAlphaIsTested &&
                              (hasAlpha(material.maps[GFXMaterial::kBaseMap]) ||
                               (overrides && hasAlpha(overrides->maps[GFXMaterial::kBaseMap])));
    if (mayHaveHoles)
        return {.material = &material, .overrides = overrides, .depthOnly = true, .opacity = shape.opacity};
    const bool isDoubleSided = material.HasOption(GFXMaterial::kDoubleSided);
    return {.material = isDoubleSided ? m_doubleSidedMaterial : m_plainMaterial, .depthOnly = true};
}

}  // namespace Corvane::EngineCore
