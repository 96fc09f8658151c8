#include "EngineCore/HighLevel/Rendering/RendererShapes.h"

#include <bit>

#include "EngineCore/HighLevel/Object/ObjectSfxAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/HighLevel/Terrain/Terrain.h"
#include "EngineCore/LowLevel/Graphics/GFXMaterialOverrides.h"
#include "EngineCore/LowLevel/Graphics/GFXSkin.h"

namespace Corvane::EngineCore {

namespace {

Ref<GFXMaterial> CreateMaterial(GFXColor emissive) {
    Ref<GFXMaterial> material = GFXMaterial::Create();
    if (!material) return nullptr;
    material->ambient = GFXColor(0x000000FF);
    material->emissive = emissive;
    return material;
}

/// From 0 at the smaller size to 1 at the larger one.
float GetShare(float size, float smaller, float larger) {
    return size >= larger ? 1 : Math::Saturate((size - smaller) * Math::InvIfNotNull(larger - smaller));
}

bool IsSeenThrough(const GFXMaterial& material, const GFXMaterialOverrides* overrides, float opacity,
                   double seconds) {
    const float own = material.opacity / 255.f;
    if (opacity * (overrides ? overrides->opacity.Apply(own) : own) < 1) return true;
    if (material.HasOption(GFXMaterial::kUseAdditiveBlending) ||
        material.HasOption(GFXMaterial::kUseFresnelOpacity)) {
        return true;
    }
    if (material.baseMapAlphaMode != GFXMaterial::kAlphaBlends) return false;
    const GFXTexture* texture =
        overrides ? overrides->maps[GFXMaterial::kBaseMap].GetTexture(seconds) : nullptr;
    if (!texture) texture = material.maps[GFXMaterial::kBaseMap].GetTexture(seconds);
    return texture && texture->HasAlpha();
}

bool NeedsTangents(const GFXMaterial& material, const GFXMaterialOverrides* overrides) {
    return material.maps[GFXMaterial::kNormalMap] || material.textureEffectType == FPUConfig::kParallax ||
           (overrides && overrides->maps[GFXMaterial::kNormalMap]);
}

/// Whether maps lie on the surface as it stands in the object, not in the world.
bool IsMappedInObject(const GFXMaterial& material) {
    return std::any_of(
        std::begin(material.modifiers), std::end(material.modifiers), [](const auto& modifier) {
            return modifier && modifier->mappingType >= GFXMaterial::TextureMappingModifier::kObjectXY;
        });
}

/// Whether two surfaces look the same whichever is drawn first: the depth tells which one is seen.
bool HaveNoOrder(const GFXMaterial& a, const GFXMaterial& b) {
    return a.HasOption(GFXMaterial::kUseDepthWrite) && b.HasOption(GFXMaterial::kUseDepthWrite) &&
           a.priority == b.priority;
}

}  // namespace

RendererShapes::RendererShapes(GFXDevice& device)
    : m_device(device),
      m_batch(device),
      m_missingMaterial(CreateMaterial(GFXColor(0xFF00FFFF))),
      m_outlineMaterial(CreateMaterial(GFXColor(0x000000FF))) {}

void RendererShapes::Build(const RendererView& view, RendererOcclusionManager* occlusion, bool onlyPlants) {
    m_opaque.Clear();
    m_transparent.Clear();
    m_curves.RemoveAll(false);
    m_shadowReceiverBounds = Box::Nothing();
    m_now = GFXRenderable::Clock::now();
    for (const Object* object : view.GetScene().GetObjectList(Object::kTypeShape)) {
        const float visibility = view.GetVisibility(*object);
        if (visibility == 0 || !view.IsInSight(*object)) continue;
        if (occlusion && occlusion->IsShapeHidden(view, *object)) continue;
        const ObjectShapeAttributes& attributes = *object->GetShapeAttributes();
        if (!onlyPlants) {
            AddMesh(view, {.object = object,
                           .bounds = object->GetBoundingBox(),
                           .instance = attributes.GetMeshInstance(),
                           .opacity = visibility});
        }
        for (const GFXCurve& curve : attributes.GetCurves()) m_curves.Add({object, &curve, visibility});
    }
    if (!onlyPlants) {
        for (const Object* object : view.GetScene().GetObjectList(Object::kTypeSfx))
            AddLiquids(view, *object);
    }
    if (const Terrain* terrain = view.GetScene().GetTerrain()) {
        if (!onlyPlants) AddGround(view, *terrain);
        AddPlants(view, *terrain);
    }
    m_opaque.Sort();
    const auto comesLast = [](const Shape& shape) {
        return shape.isSky || !shape.material->HasOption(GFXMaterial::kUseDepthWrite);
    };
    m_firstSky = m_opaque.GetCount();
    while (m_firstSky > 0 && comesLast(m_opaque[m_firstSky - 1])) --m_firstSky;
    m_firstOther = 0;
    while (occlusion && occlusion->IsActive() && m_firstOther < m_firstSky &&
           m_opaque[m_firstOther].instance->HasOption(GFXMeshInstance::kIsOccluder))
        ++m_firstOther;
    m_transparent.Sort();
    for (uint32_t i = m_transparent.GetCount(); i-- > 0;) {
        if (m_transparent[i].isSky) MoveBehindClouds(i);
    }
}

void RendererShapes::AddLiquids(const RendererView& view, const Object& object) {
    static const Matrix44 kInWorld;
    const ObjectSfxAttributes& attributes = *object.GetSfxAttributes();
    for (uint32_t i = 0; const auto* emitter = attributes.GetParticleEmitter(i); ++i) {
        GFXIsosurface* surface = emitter->GetIsosurface();
        if (!surface || surface->IsEmpty()) continue;
        const float visibility = view.GetVisibility(object);
        if (visibility == 0 || !view.IsInSight(object)) return;
        const bool isInObject =
            emitter->GetParticleSystem()->HasOption(GFXParticleSystem::kUseObjectTransform);
        const Matrix44& placement = isInObject ? object.GetTransform().GetGlobalMatrix() : kInWorld;
        AddMesh(view, {.object = &object,
                       .placement = &placement,
                       .bounds = surface->GetBoundingBox().GetTransformed(placement),
                       .instance = surface->GetMeshInstance(),
                       .opacity = visibility});
    }
}

void RendererShapes::AddGround(const RendererView& view, const Terrain& terrain) {
    for (const TerrainChunkTree::ActiveNode& node : terrain.GetChunkTree().GetActiveNodes()) {
        if (!view.IsInSight(*node.object)) continue;
        AddMesh(view, {.placement = &node.object->GetTransform().GetGlobalMatrix(),
                       .bounds = node.object->GetBoundingBox(),
                       .instance = node.object->GetShapeAttributes()->GetMeshInstance()});
    }
}

void RendererShapes::AddPlants(const RendererView& view, const Terrain& terrain) {
    for (const TerrainVegetationLayer& layer : terrain.GetVegetationLayers()) {
        GFXMeshInstance* instance = view.IsShown(layer) ? layer.GetMeshInstance() : nullptr;
        if (!instance) continue;
        for (const GFXEntityAnchor& plant : layer.GetDrawnInstances()) {
            const Box bounds = instance->GetMesh()->GetBoundingBox().GetTransformed(plant.placement);
            if (!view.GetFrustum().IntersectFast(bounds)) continue;
            AddMesh(view, {.placement = &plant.placement,
                           .bounds = bounds,
                           .instance = instance,
                           .opacity = plant.color.GetAlpha() / 255.f});
        }
    }
}

void RendererShapes::AddMesh(const RendererView& view, Shape shape) {
    if (!shape.instance || !shape.instance->GetMesh()) return;
    GFXMeshInstance& instance = *shape.instance;
    instance.UpdateRenderingTime(m_now);
    shape.screenSize = view.GetLens().ComputeScreenSize(shape.bounds);
    shape.opacity *= instance.GetOpacity() / 255.f;

    for (shape.index = 0; shape.index < instance.GetMesh()->GetSubsetCount(); ++shape.index) {
        shape.subset = instance.GetMesh()->GetSubset(shape.index);
        const GFXMaterial* material = instance.GetMaterial(shape.index);
        const bool isThere = material && !material->HasFlag(Resource::kMissing);
        shape.material = isThere ? material : m_missingMaterial;
        if (!shape.material || !IsSubsetInView(view, shape)) continue;

        if (shape.material->HasOption(GFXMaterial::kDynLightingShadowReceiver))
            m_shadowReceiverBounds.Extend(shape.bounds);
        const GFXMaterialOverrides* overrides = instance.GetOverrides(shape.index);
        if (NeedsTangents(*shape.material, overrides) && !shape.subset->GetTangentVB())
            shape.subset->BuildTangentSpace();
        shape.isSeenThrough = IsSeenThrough(*shape.material, overrides, shape.opacity, m_device.GetTime());
        shape.isSky = IsSky(view, shape);
        (shape.isSeenThrough ? m_transparent : m_opaque).Add(shape, GetKey(view, shape));
    }
}

/// First comes the rank by priority, in 9 bits.
uint64_t RendererShapes::GetKey(const RendererView& view, const Shape& shape) const {
    const bool isOccluder = !shape.isSeenThrough && shape.instance->HasOption(GFXMeshInstance::kIsOccluder);
    const uint64_t rank = isOccluder ? 0 : 256 - shape.material->priority;
    const Vector3& eye = view.GetPosition();
    // Positive numbers have the order of their bits, whatever they are.
    const auto getBits = [](const Vector3& way) {
        return std::bit_cast<uint32_t>(way.SquaredLength()) & 0x7FFFFFFF;
    };
    if (!shape.isSeenThrough && !shape.material->HasOption(GFXMaterial::kUseDepthWrite)) {
        // It would vanish under whatever comes after it, even the sky: it comes last. First what reaches the
        // farthest: the sky is behind the moon, and a wall behind its signs.
        constexpr uint64_t kLast = (uint64_t(1) << 55) - 1;
        return rank << 55 | (kLast - getBits(Vector3::Max(eye - shape.bounds.min, shape.bounds.max - eye)));
    }
    // The middle of a sky is near, but not its surface.
    const Vector3 center = shape.bounds.GetCenter();
    const uint32_t distance =
        getBits(shape.isSky ? Vector3(shape.bounds.max.x - center.x, 0, 0) : center - eye);
    if (shape.isSeenThrough) return rank << 32 | ~distance;

    // Draws of one material follow each other where that is faster.
    const bool isGrouped = m_device.GetCapabilities().sortByMaterial;
    const uint64_t group = isGrouped ? reinterpret_cast<uintptr_t>(shape.material) / alignof(GFXMaterial) : 0;
    // That near shapes hide the others saves work, but nobody sees the order. Only roughly sorted, neighbours
    // in memory stay together, which saves more.
    constexpr int kDistanceBits = 10;
    return rank << 55 | uint64_t(shape.isSky) << 54 | group << kDistanceBits |
           distance >> (31 - kDistanceBits);
}

/// Whether the shape is all around the viewer, but for the ground, and far away.
bool RendererShapes::IsSky(const RendererView& view, const Shape& shape) {
    if (!shape.object) return false;
    const Vector3 behind = view.GetPosition() - shape.bounds.min,
                  ahead = shape.bounds.max - view.GetPosition();
    return std::min({behind.x, behind.z, ahead.x, ahead.y, ahead.z}) > view.GetLens().maxViewDistance / 4;
}

/// What is above clouds is behind them, however wide they are.
void RendererShapes::MoveBehindClouds(uint32_t index) {
    const Shape& clouds = m_transparent[index];
    const float top = clouds.bounds.max.y;
    const auto isAbove = [&](const Shape& shape) {
        return shape.bounds.min.y > top && shape.material->priority == clouds.material->priority;
    };
    // Past trees and water, but not past what reaches higher: no sun must vanish behind a painted sky.
    uint32_t end = index + 1;
    while (end < m_transparent.GetCount() &&
           (m_transparent[end].bounds.max.y <= top || isAbove(m_transparent[end])))
        ++end;
    m_transparent.MoveForward(index, end, isAbove);
}

bool RendererShapes::IsSubsetInView(const RendererView& view, const Shape& shape) {
    const GFXVertexBuffer* vertices = shape.subset->GetVB();
    if (!vertices || vertices->GetCount() == 0) return false;
    if (!shape.object) return true;
    const Transform& transform = shape.object->GetTransform();
    if (shape.instance->GetRuntimeDynamicIB(shape.index)) {
        Frustum frustum = view.GetFrustum();
        frustum.Transform(transform.GetInverseGlobalMatrix());
        if (!shape.instance->UpdateRuntimeDynamicIB(shape.index, frustum)) return false;
    }
    // The object, which is in view, has no other subset; or a pose takes the vertices anywhere.
    if (shape.instance->GetMesh()->GetSubsetCount() == 1 || shape.instance->GetSkinningData() ||
        shape.instance->IsBillboard()) {
        return true;
    }
    const Box bounds = shape.subset->GetBoundingBox().GetTransformed(transform.GetGlobalMatrix());
    return view.GetFrustum().IntersectFast(bounds);
}

Matrix44 RendererShapes::GetMatrix(const RendererView& view, const Shape& shape) {
    if (shape.placement) return *shape.placement;
    const Transform& transform = shape.object->GetTransform();
    if (!shape.instance->IsBillboard()) return transform.GetGlobalMatrix();
    const Vector3 position = transform.ComputeGlobalTranslation();
    Vector3 scale = transform.GetScale();
    if (transform.GetParent() && transform.HasFlags(Transform::kInheritsScale)) {
        const float mean = transform.GetGlobalUniformScale();
        scale = {mean, mean, mean};
    }
    Matrix44 matrix;
    if (shape.instance->HasOption(GFXMeshInstance::kPointBillboard)) {
        const Vector3 up = view.GetCamera().GetTransform().GetYAxis(Space::kGlobal);
        matrix.CreatePointBillboardTransfo(position, view.GetPosition(), view.IsUpsideDown() ? -up : up,
                                           scale);
    } else {
        const Vector3 axis = transform.GetYAxis(Space::kGlobal);
        matrix.CreateAxisBillboardTransfo(position, view.GetPosition(), axis, scale);
    }
    return matrix;
}

Box RendererShapes::GetBoundsInObject(const Shape& shape) {
    // A pose, or the viewer, takes the vertices anywhere in the object's bounds.
    return shape.placement || shape.instance->GetSkinningData() || shape.instance->IsBillboard()
               ? shape.bounds.GetTransformed(shape.object->GetTransform().GetInverseGlobalMatrix())
               : shape.subset->GetBoundingBox();
}

GFXDrawSettings RendererShapes::GetSettings(const RendererView& view, const Shape& shape) {
    const SceneSettings::ScreenSizes& sizes = view.GetSettings().screenSizes;
    const GFXMaterial& material = *shape.material;
    // Land and plants are in the fog, whatever their materials say.
    const bool isInFog = !shape.object || material.HasOption(GFXMaterial::kUseFog);
    GFXDrawSettings settings = {.material = &material,
                                .overrides = shape.instance->GetOverrides(shape.index),
                                .lightMap = shape.instance->GetLightMapTexture(),
                                .fog = view.GetFog(isInFog, shape.bounds),
                                .opacity = shape.opacity,
                                .depthBias = float(material.depthOffset)};
    // What a surface doesn't have is left alone, so that more of them are drawn as one.
    if (material.HasOption(GFXMaterial::kUsePerPixelDynLighting))
        settings.pixelLighting = shape.screenSize > sizes.perPixelLightingMin;
    if (material.specular.value >> 8 || settings.overrides) {
        settings.specularIntensity =
            GetShare(shape.screenSize, sizes.specularLightingMin, sizes.specularLightingFade);
    }
    if (shape.subset->GetTangentVB()) {
        settings.normalMapIntensity =
            GetShare(shape.screenSize, sizes.normalMappingMin, sizes.normalMappingFade);
    }
    return settings;
}

/// Tells where the vertices lie on the light map, if there is one.
GFXVertexBuffer* RendererShapes::GetLightMapSource(const Shape& shape) {
    // Land has all its maps at the same places.
    if (!shape.object && shape.instance->GetLightMapTexture()) return shape.subset->GetVB();
    return shape.instance->GetLightMapVB(shape.index);
}

/// Whether the shape hides its own back, though it is seen through.
bool RendererShapes::HasShell(const Shape& shape) const {
    constexpr uint32_t kMinVertices = 8;
    return shape.isSeenThrough && shape.material->HasOption(GFXMaterial::kUseDepthWrite) &&
           shape.material->HasOption(GFXMaterial::kUseZShellForTransparency) &&
           shape.subset->GetVB()->GetCount() >= kMinVertices && !m_device.GetCapabilities().IsImagination();
}

/// Whether the shape looks the same as a piece of a batch.
bool RendererShapes::IsBatchable(const Shape& shape, const RendererBatch::Piece& piece) const {
    return shape.subset->primitiveType == GFXDevice::kTriangleList && RendererBatch::CanHold(piece) &&
           !shape.subset->GetTangentVB() && !shape.instance->GetSkinningData() && !GetLightMapSource(shape) &&
           !IsMappedInObject(*shape.material) && !shape.material->HasOption(GFXMaterial::kUseOutline) &&
           !HasShell(shape);
}

void RendererShapes::Draw(const RendererView& view, const RendererLights& lights, const ShapeList& shapes,
                          uint32_t first, uint32_t end) {
    GFXDrawSettings batchSettings;
    RendererLights::Set batchLights, sharedLights;
    const auto drawBatch = [&] {
        if (m_batch.IsEmpty()) return;
        const bool isLit = batchSettings.material->HasOption(GFXMaterial::kDynLightingReceiver);
        lights.SetLights(isLit ? lights.Share(sharedLights, batchLights) : batchLights);
        m_batch.Draw(batchSettings);
    };

    for (uint32_t i = first; i < end; ++i) {
        const Shape& shape = shapes[i];
        const RendererBatch::Piece piece = {shape.subset->GetVB(),
                                            shape.instance->ChooseIB(shape.index, shape.screenSize),
                                            shape.instance->GetColorVB(shape.index), GetMatrix(view, shape)};
        const GFXDrawSettings settings = GetSettings(view, shape);
        RendererLights::Set found;
        if (shape.material->HasOption(GFXMaterial::kDynLightingReceiver))
            found = shape.object ? lights.FindLights(*shape.object, GetBoundsInObject(shape))
                                 : lights.FindLightsOnLand(shape.bounds);

        const bool isInProjector = lights.IsInProjector(shape.object, shape.bounds);
        if (!isInProjector && IsBatchable(shape, piece)) {
            const bool goesOn =
                !m_batch.IsEmpty() && settings == batchSettings && lights.Join(batchLights, found);
            if (goesOn && m_batch.Add(piece)) continue;
            drawBatch();
            batchSettings = settings;
            batchLights = found;
            if (m_batch.Add(piece)) continue;
        }
        if (shape.isSeenThrough || m_batch.IsEmpty() ||
            !HaveNoOrder(*shape.material, *batchSettings.material))
            drawBatch();
        if (shape.material->HasOption(GFXMaterial::kDynLightingReceiver)) {
            // From here on, lights that don't reach a shape cost more than another program.
            constexpr uint32_t kManyVertices = 500;
            if (piece.vertices->GetCount() < kManyVertices)
                found = lights.Share(sharedLights, found);
            else if (lights.Join(sharedLights, found))
                found = sharedLights;
        }
        lights.SetLights(found);
        if (isInProjector) lights.SetProjectors(shape.object, shape.bounds);
        DrawAlone(shape, piece, settings);
        if (isInProjector) m_device.RemoveAllProjectors();
    }
    drawBatch();
    m_device.RemoveAllLights();
}

void RendererShapes::DrawInPass(const RendererView& view, const Shape& shape, GFXIndexBuffer* indices,
                                const GFXDrawSettings& settings) {
    // What turns towards the viewer would have a shadow that turns with him.
    const bool isTurned = !shape.placement && shape.instance->IsBillboard();
    const RendererBatch::Piece piece = {
        shape.subset->GetVB(), indices, nullptr,
        isTurned ? shape.object->GetTransform().GetGlobalMatrix() : GetMatrix(view, shape)};
    if (IsBatchable(shape, piece)) {
        if (!m_batch.IsEmpty() && settings == m_passSettings && m_batch.Add(piece)) return;
        EndPass();
        m_passSettings = settings;
        if (m_batch.Add(piece)) return;
    }
    // Whose shadow is seen must move, too.
    shape.instance->UpdateRenderingTime(m_now);
    const GFXSkin* skin = shape.instance->UpdateSkin(shape.index);
    m_device.SetModelMatrix(piece.matrix);
    m_device.SetPrimitiveType(shape.subset->primitiveType);
    m_device.SetVertexSource(skin ? skin->GetVertices() : piece.vertices);
    m_device.SetIndexSource(indices);
    m_device.SetColorSource(nullptr);
    m_device.SetTangentSource(nullptr);
    m_device.SetLightMapSource(nullptr);
    m_device.Draw(settings);
}

void RendererShapes::EndPass() {
    if (!m_batch.IsEmpty()) m_batch.Draw(m_passSettings);
}

void RendererShapes::DrawAlone(const Shape& shape, const RendererBatch::Piece& piece,
                               GFXDrawSettings settings) {
    m_device.SetModelMatrix(piece.matrix);
    m_device.SetPrimitiveType(shape.subset->primitiveType);
    m_device.SetVertexSource(piece.vertices);
    m_device.SetIndexSource(piece.indices);
    m_device.SetColorSource(piece.colors);
    m_device.SetTangentSource(shape.subset->GetTangentVB());
    m_device.SetLightMapSource(GetLightMapSource(shape));
    if (const GFXSkin* skin = shape.instance->UpdateSkin(shape.index)) {
        m_device.SetVertexSource(skin->GetVertices());
        m_device.SetTangentSource(skin->GetTangents());
    } else if (GFXVertexBuffer* all = m_device.GetCapabilities().interleavedVertices
                                          ? shape.instance->GetRuntimeInterleavedVB(shape.index)
                                          : nullptr) {
        m_device.SetVertexSource(all);
        if (piece.colors) m_device.SetColorSource(all);
        if (all->Has(GFXVertexBuffer::kTexCoord2)) m_device.SetLightMapSource(all);
    }
    // Land without a light map of its own has a part of a larger one.
    const GFXMaterialOverrides::Mapping whole;
    const bool isLand = !shape.object && settings.overrides;
    const auto& part = isLand ? settings.overrides->mappings[GFXMaterial::kEffectMap] : whole;
    m_device.SetLightMapOffsetAndScale(part.offset, part.scale);
    if (HasShell(shape)) {
        settings.depthOnly = true;
        m_device.Draw(settings);
        settings.depthOnly = settings.depthWrites = false;
    }
    m_device.Draw(settings);
    if (shape.material->HasOption(GFXMaterial::kUseOutline)) DrawOutline(shape);
}

void RendererShapes::DrawOutline(const Shape& shape) {
    // The back of the shape, in black, looks out from behind it when it is moved to all sides.
    constexpr float kPixels = 2;
    const GFXDeviceContext::Viewport& viewport = GFXDeviceContext::GetCurrent()->viewport;
    const Matrix44 projection = m_device.GetProjMatrix();
    m_device.RemoveAllLights();
    for (const Vector3& side : {Vector3(-1, 0, 0), Vector3(1, 0, 0), Vector3(0, -1, 0), Vector3(0, 1, 0)}) {
        Matrix44 move;
        move.SetColumn(3, side * Vector3(2 * kPixels / viewport.width, 2 * kPixels / viewport.height, 0));
        m_device.SetProjMatrix(move * projection);
        m_device.Draw({.material = m_outlineMaterial, .invertCulling = true, .opacity = shape.opacity});
    }
    m_device.SetProjMatrix(projection);
}

void RendererShapes::DrawCurves() {
    if (m_curves.IsEmpty() || !m_device.DrawCurveBegin()) return;
    for (const Curve& curve : m_curves) {
        m_device.SetModelMatrix(curve.object->GetTransform().GetGlobalMatrix());
        m_device.DrawCurve(*curve.curve, false, curve.opacity);
    }
    m_device.DrawCurveEnd();
}

}  // namespace Corvane::EngineCore
