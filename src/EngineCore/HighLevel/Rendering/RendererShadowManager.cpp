#include "EngineCore/HighLevel/Rendering/RendererShadowManager.h"

#include "EngineCore/HighLevel/Object/ObjectLightAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/HighLevel/Terrain/Terrain.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

namespace {

/// Of each kind. The others do without shadows.
constexpr uint32_t kMaxSourceCount = 16;

/// Games say that distances have no end by the largest number, with which the GPU can't reckon.
constexpr float kEndless = 1e6f;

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

/// The way from the world into the view of a lamp along one of its axes. They are numbered as the tiles.
Matrix44 GetLampView(int tile, const Vector3& position) {
    constexpr Vector3 kAxes[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    // The axes that lead to the right and upwards in the tile.
    constexpr uint8_t kRight[] = {2, 0, 1}, kUp[] = {1, 2, 0};
    const int axis = tile % 3;
    const float sign = tile < 3 ? 1 : -1;
    const Vector3 rows[] = {kAxes[kRight[axis]] * sign, kAxes[kUp[axis]], kAxes[axis] * -sign};
    Matrix44 view;
    for (int row = 0; row < 3; ++row) {
        view[row] = rows[row].x;
        view[row + 4] = rows[row].y;
        view[row + 8] = rows[row].z;
        view[row + 12] = -rows[row].Dot(position);
    }
    return view;
}

/// How far a box is away from a lamp along each axis of the lamp's space.
Vector3 GetDistances(const Box& box) {
    return {std::max({box.min.x, -box.max.x, 0.f}), std::max({box.min.y, -box.max.y, 0.f}),
            std::max({box.min.z, -box.max.z, 0.f})};
}

/// Whether a tile of a lamp may show something of a box in the lamp's space.
bool IsInLampView(int tile, const Box& box) {
    const float reaches[] = {box.max.x, box.max.y, box.max.z, -box.min.x, -box.min.y, -box.min.z};
    const Vector3 distances = GetDistances(box);
    // The tiles reach a little beyond what they are for.
    return reaches[tile] > 0 && reaches[tile] * 1.1f >= std::max({distances.x, distances.y, distances.z});
}

/// Of the view between two distances, in the order of `Box::GetCorner`.
void FindViewCorners(const ObjectCameraAttributes& lens, float nearest, float farthest,
                     Vector3 (&corners)[8]) {
    // Not from the far end of the view, which may be too far away for floats.
    const Vector3 eye = lens.GetInverseViewMatrix().GetTranslation();
    for (int i = 0; i < 4; ++i) {
        Vector3 corner;
        lens.UnProjectPoint(corner, {i & 1 ? 1.f : -1.f, i & 2 ? 1.f : -1.f, -1});
        corners[i] = eye + (corner - eye) * (nearest / lens.minViewDistance);
        corners[i + 4] = eye + (corner - eye) * (farthest / lens.minViewDistance);
    }
}

bool CastsShadow(const RendererShapes::Shape& shape) {
    const float opacity = shape.material->opacity / 255.f;
    const GFXMaterialOverrides* overrides = shape.instance->GetOverrides(shape.index);
    return shape.material->HasOption(GFXMaterial::kDynLightingShadowCaster) &&
           (overrides ? overrides->opacity.Apply(opacity) : opacity) >= Math::kEpsilon;
}

Ref<GFXMaterial> CreateMaterial(bool isDoubleSided) {
    Ref<GFXMaterial> material = GFXMaterial::Create();
    if (!material) return nullptr;
    material->SetOption(GFXMaterial::kDoubleSided, isDoubleSided);
    return material;
}

}  // namespace

RendererShadowManager::RendererShadowManager(GFXDevice& device)
    : m_device(device), m_plainMaterial(CreateMaterial(false)), m_doubleSidedMaterial(CreateMaterial(true)) {}

void RendererShadowManager::Prepare(const RendererView& view, const RendererLights& lights,
                                    RendererShapes& shapes) {
    m_firstShadow = nullptr;
    ++m_view;
    if (m_options.shadows && m_device.GetCapabilities().shadows && shapes.HasShadowReceivers())
        DrawSources(view, lights, shapes);
    // They take megabytes each. Lights that flicker, or are passed by, find theirs again for some seconds.
    constexpr uint32_t kKeptViews = 240;
    for (Array<std::unique_ptr<Source>>* sources : {&m_suns, &m_lamps}) {
        while (!sources->IsEmpty() && m_view - sources->GetLast()->lastView > kKeptViews)
            sources->RemoveAt(sources->GetCount() - 1);
    }
}

void RendererShadowManager::DrawSources(const RendererView& view, const RendererLights& lights,
                                        RendererShapes& shapes) {
    TellMethod();
    const GFXShadow** next = &m_firstShadow;
    // The first shadow costs the least. It is best for all to have that of a sun.
    for (const auto type : {GFXLight::kDirectional, GFXLight::kPoint}) {
        Array<std::unique_ptr<Source>>& sources = type == GFXLight::kPoint ? m_lamps : m_suns;
        uint32_t count = 0;
        for (uint32_t i = 0; i < lights.GetCount() && count < kMaxSourceCount; ++i) {
            const GFXLight& light = lights.GetRecord(i);
            const ObjectLightAttributes& attributes = lights.GetAttributes(i);
            if (light.type != type || !(attributes.flags & ObjectLightAttributes::kCastsShadows)) continue;
            if (count == sources.GetCount()) sources.Add(std::make_unique<Source>(m_device));
            Source& source = *sources[count];
            source.lastView = m_view;
            const bool isThere = type == GFXLight::kPoint
                                     ? DrawLamp(view, light, shapes, source)
                                     : DrawSun(view, *attributes.GetObject(), shapes, source);
            if (!isThere) continue;
            SetLook(view, source);
            source.shadow.next = nullptr;
            *next = &source.shadow;
            next = &source.shadow.next;
            ++count;
        }
    }
}

void RendererShadowManager::TellMethod() {
    const auto tell = [](bool& last, bool current, const char* name) {
        if (std::exchange(last, current) != current)
            Log::MessageF(Log::kRendering, "Switching to %s shadows", name);
    };
    tell(m_wasCascaded, m_options.cascadedShadows, m_options.cascadedShadows ? "CSM" : "TSM");
    tell(m_wasSoft, m_options.softShadows, m_options.softShadows ? "soft" : "hard");
}

bool RendererShadowManager::DrawSun(const RendererView& view, const Object& sun, RendererShapes& shapes,
                                    Source& source) {
    Matrix44 worldToLight;
    worldToLight.CreateRotation(sun.GetTransform().ComputeGlobalRotation().GetConjugate());
    // A plain without any height is still to be found between a near and a far end.
    constexpr Vector3 kMargin = {0.01f, 0.01f, 0.01f};
    const Box& receivers = shapes.GetShadowReceiverBounds();
    return FindCasters(view, worldToLight, Box::Around({}, Math::kLargest)) &&
           FindParts(view, worldToLight, {receivers.min - kMargin, receivers.max + kMargin}, source.shadow) &&
           DrawMap(view, shapes, worldToLight, source);
}

bool RendererShadowManager::DrawLamp(const RendererView& view, const GFXLight& lamp, RendererShapes& shapes,
                                     Source& source) {
    if (lamp.inverseRange <= 0 || !lamp.color.HasRGB()) return false;
    Matrix44 worldToLight;
    worldToLight.SetColumn(3, lamp.vector * -1);
    const float range = std::min(1 / lamp.inverseRange, kEndless);
    const Box receivers = shapes.GetShadowReceiverBounds().GetTransformed(worldToLight);
    if (GetDistances(receivers).Length() >= range ||
        !FindCasters(view, worldToLight, Box::Around(lamp.vector, range)))
        return false;

    // It has six tiles, of which each one shows less than those of a sun.
    const uint32_t side = std::clamp<uint32_t>(
        m_options.shadowMapSize / 2, 64, std::min(1024u, m_device.GetCapabilities().maxTextureSize / 4));
    if (!source.map.Resize(side, 3, 2) || !source.map.BeginDrawing()) return false;
    constexpr float kMargin = 4;
    GFXShadow& shadow = source.shadow;
    shadow.lamp = &lamp;
    shadow.matrix = worldToLight * view.GetLens().GetInverseViewMatrix();
    shadow.depth = 1;
    // What is nearer belongs to the lamp itself.
    shadow.near = std::min(range / 100, 0.25f);
    shadow.range = range;
    shadow.scale = float(side) / 2 - kMargin;
    Matrix44 projection;
    const float angle = std::atan(float(side) / 2 / shadow.scale);
    projection.CreatePersp(angle, angle, shadow.near, range);
    for (int i = 0; i < 6; ++i) {
        if (!IsInLampView(i, receivers)) continue;
        source.map.BeginTile(i, GetLampView(i, lamp.vector), projection);
        for (const Caster& caster : m_casters) {
            if (IsInLampView(i, caster.bounds)) DrawCaster(view, shapes, caster);
        }
        shapes.EndPass();
    }
    source.map.EndDrawing();
    return true;
}

void RendererShadowManager::SetLook(const RendererView& view, Source& source) const {
    const SceneSettings::Shadows& settings = view.GetSettings().shadows;
    GFXShadow& shadow = source.shadow;
    shadow.map = source.map.GetTexture();
    shadow.tileSide = source.map.GetTileSide();
    shadow.fadeDistance = settings.fadeDistance;
    shadow.maxDistance = std::min(settings.maxDistance, kEndless);
    shadow.color = settings.ambientColor;
    shadow.samples = uint8_t((m_options.softShadows ? 3 : 1) + m_options.shadowSampleCount / 4);
    shadow.isAttenuated = settings.normalAttenuation == 1;
}

bool RendererShadowManager::FindCasters(const RendererView& view, const Matrix44& worldToLight,
                                        const Box& reach) {
    m_casters.RemoveAll(false);
    for (const Object* object : view.GetScene().GetObjectList(Object::kTypeShape)) {
        if (!object->GetBoundingBox().Intersect(reach)) continue;
        AddCaster(view, worldToLight,
                  {.object = object,
                   .bounds = object->GetBoundingBox(),
                   .instance = object->GetShapeAttributes()->GetMeshInstance()});
    }
    if (const Terrain* terrain = view.GetScene().GetTerrain()) {
        for (const TerrainChunkTree::ActiveNode& node : terrain->GetChunkTree().GetActiveNodes()) {
            if (!node.object->GetBoundingBox().Intersect(reach)) continue;
            AddCaster(view, worldToLight,
                      {.placement = &node.object->GetTransform().GetGlobalMatrix(),
                       .bounds = node.object->GetBoundingBox(),
                       .instance = node.object->GetShapeAttributes()->GetMeshInstance()});
        }
    }
    return !m_casters.IsEmpty();
}

void RendererShadowManager::AddCaster(const RendererView& view, const Matrix44& worldToLight, Shape shape) {
    const GFXMesh* mesh = shape.instance ? shape.instance->GetMesh() : nullptr;
    if (!mesh || !shape.instance->CastsShadows()) return;
    shape.screenSize = view.GetLens().ComputeScreenSize(shape.bounds);
    shape.opacity =
        (shape.object ? view.GetVisibility(*shape.object) : 1) * shape.instance->GetOpacity() / 255.f;
    if (shape.opacity < Math::kEpsilon) return;
    if (shape.screenSize <= view.GetSettings().screenSizes.shadowCasterMin) return;
    const Box reach = shape.object ? RendererView::GetBounds(*shape.object) : shape.bounds,
              bounds = reach.GetTransformed(worldToLight);
    for (shape.index = 0; shape.index < mesh->GetSubsetCount(); ++shape.index) {
        shape.subset = mesh->GetSubset(shape.index);
        shape.material = shape.instance->GetMaterial(shape.index);
        if (shape.subset->GetVB() && shape.material && CastsShadow(shape)) m_casters.Add({shape, bounds});
    }
}

/// Cuts what is seen of the receivers in parts. The nearer ones are smaller, so that they are drawn finer.
bool RendererShadowManager::FindParts(const RendererView& view, const Matrix44& worldToLight,
                                      const Box& receivers, GFXShadow& shadow) {
    const ObjectCameraAttributes& lens = view.GetLens();
    const float limit = std::min(view.GetSettings().shadows.maxDistance, lens.maxViewDistance);
    if (!(limit > lens.minViewDistance)) return false;
    float nearest = limit, farthest = lens.minViewDistance;
    if (m_options.fixedShadowResolution) {
        std::swap(nearest, farthest);
    } else {
        FindCorners(lens, receivers, lens.minViewDistance, limit);
        for (const Vector3& corner : m_corners) {
            const float distance = -lens.GetViewMatrix().TransformVector34(corner).z;
            nearest = std::min(nearest, distance);
            farthest = std::max(farthest, distance);
        }
    }
    if (farthest <= nearest) return false;

    // Each part begins as many times as far away as the one before: they are equally fine on the screen.
    // Receivers all around the viewer, such as hills, begin at his eyes, but he sees little there.
    constexpr float kMaxRatio = 500;
    const float first = std::max(nearest, farthest / kMaxRatio);
    // Where there isn't much between near and far, fewer parts will do.
    constexpr float kMinRatio = 3;
    uint32_t count = m_options.cascadedShadows ? m_options.shadowCascadeCount : 1;
    while (count > 1 && farthest <= first * std::pow(kMinRatio, float(count - 1))) --count;
    bool isAnySeen = false;
    float begin = nearest;
    for (uint32_t i = 0; i < GFXShadow::kMaxTileCount; ++i) {
        Part& part = m_parts[i];
        part = {};
        shadow.tiles[i] = {};
        if (i >= count) continue;
        const float end =
            i + 1 < count ? first * std::pow(farthest / first, float(i + 1) / float(count)) : farthest;
        FindPart(view, worldToLight, receivers, begin, end, part);
        isAnySeen |= !part.IsEmpty();
        if (i + 1 < count) shadow.tiles[i].end = end;
        begin = end;
    }
    return isAnySeen;
}

void RendererShadowManager::FindPart(const RendererView& view, const Matrix44& worldToLight,
                                     const Box& receivers, float begin, float end, Part& part) {
    FindCorners(view.GetLens(), receivers, begin, end);
    for (const Vector3& corner : m_corners) part.seen.Extend(worldToLight.TransformVector34(corner));
    for (const Caster& caster : m_casters) {
        if (ReachesInto(caster.bounds, part.seen)) part.casting.Extend(caster.bounds);
    }
    if (m_options.fixedShadowResolution) {
        // As large as the view can get in any direction.
        Vector3 corners[8];
        FindViewCorners(view.GetLens(), begin, end, corners);
        const Vector3 middle = worldToLight.TransformVector34((corners[0] + corners[7]) * 0.5f);
        const float reach = std::max(corners[0].DistTo(corners[7]), corners[4].DistTo(corners[7])) / 2;
        part.min = {middle.x - reach, middle.y - reach};
        part.max = {middle.x + reach, middle.y + reach};
    } else {
        // Where no shadow is both cast and seen, no texel is wasted.
        part.min = {std::max(part.casting.min.x, part.seen.min.x),
                    std::max(part.casting.min.y, part.seen.min.y)};
        part.max = {std::min(part.casting.max.x, part.seen.max.x),
                    std::min(part.casting.max.y, part.seen.max.y)};
    }
}

/// The corners of what the view and a box share, between two distances from the viewer.
void RendererShadowManager::FindCorners(const ObjectCameraAttributes& lens, const Box& box, float nearest,
                                        float farthest) {
    Vector3 viewCorners[8], boxCorners[8];
    FindViewCorners(lens, nearest, farthest, viewCorners);
    for (int i = 0; i < 8; ++i) boxCorners[i] = box.GetCorner(i);
    Frustum inView = lens.GetFrustum();
    inView.planes[Frustum::kNear] = {inView.planes[Frustum::kNear].normal, viewCorners[0]};
    inView.planes[Frustum::kFar] = {-inView.planes[Frustum::kNear].normal, viewCorners[4]};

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
                                    const Matrix44& worldToLight, Source& source) {
    const bool hasTwoRows = m_options.cascadedShadows && m_options.shadowCascadeCount > 2;
    // Four larger ones would take more than 32 MB.
    const uint32_t maxSide =
        std::min(hasTwoRows ? 2048u : 4096u, m_device.GetCapabilities().maxTextureSize / 2);
    const uint32_t side = std::clamp<uint32_t>(m_options.shadowMapSize, 128, maxSide);
    if (!source.map.Resize(side, 2, hasTwoRows ? 2 : 1)) return false;

    // What lies outside this depth doesn't matter: nothing casts a shadow above it, and below nothing is
    // seen.
    float top = -Math::kLargest, bottom = Math::kLargest;
    for (const Part& part : m_parts) {
        if (part.IsEmpty()) continue;
        top = std::max(top, part.casting.max.z);
        bottom = std::min(bottom, std::max(part.casting.min.z, part.seen.min.z));
    }
    const float depth = std::max(top - bottom, 1e-2f) * 1.01f;

    if (!source.map.BeginDrawing()) return false;
    for (uint32_t i = 0; i < GFXShadow::kMaxTileCount; ++i) {
        const Part& part = m_parts[i];
        if (part.IsEmpty()) continue;
        GFXShadow::Tile& tile = source.shadow.tiles[i];
        source.map.FitTile(i, part.min, part.max, tile);
        // The light looks against its z axis.
        Matrix44 projection;
        projection.CreateOrtho(tile.min, tile.min + tile.texelSize * float(side), -top, depth - top);
        source.map.BeginTile(i, worldToLight, projection);
        for (const Caster& caster : m_casters) {
            if (ReachesInto(caster.bounds, part.seen)) DrawCaster(view, shapes, caster);
        }
        shapes.EndPass();
    }
    source.map.EndDrawing();

    Matrix44 toDepth;
    toDepth[10] = -1 / depth;
    toDepth[14] = top / depth;
    source.shadow.matrix = toDepth * worldToLight * view.GetLens().GetInverseViewMatrix();
    source.shadow.depth = depth;
    return true;
}

void RendererShadowManager::DrawCaster(const RendererView& view, RendererShapes& shapes,
                                       const Caster& caster) const {
    Shape shape = caster.shape;
    Matrix44 matrix;
    // What has just become large enough has a small shadow, which grows out of its feet.
    const float smallest = view.GetSettings().screenSizes.shadowCasterMin, grown = smallest * 1.25f;
    if (shape.object && shape.screenSize < grown) {
        const float scale = (shape.screenSize - smallest) / (grown - smallest);
        const Vector3 center = shape.bounds.GetCenter(), feet = {center.x, shape.bounds.min.y, center.z};
        matrix.CreateTransfo(feet * (1 - scale), Quaternion(), scale);
        matrix = matrix * shape.object->GetTransform().GetGlobalMatrix();
        shape.placement = &matrix;
    }
    shapes.DrawInPass(view, shape, shape.subset->ChooseIB(shape.screenSize), GetSettings(shape));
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
