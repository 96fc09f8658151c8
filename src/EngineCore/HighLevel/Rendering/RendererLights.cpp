#include "EngineCore/HighLevel/Rendering/RendererLights.h"

#include "EngineCore/HighLevel/Object/ObjectLightAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectProjectorAttributes.h"

namespace Corvane::EngineCore {

namespace {

constexpr uint32_t kBound = ObjectLightAttributes::kOnParentOnly | ObjectLightAttributes::kBelowParentOnly;

/// Some lights and projectors are there only for the object they hang on, or for what else hangs on it.
bool IsMeantFor(const Object& object, const Object* parent, bool onParentOnly, bool belowParentOnly) {
    if (onParentOnly) return parent == &object;
    return !belowParentOnly || (parent && parent->IsAncestorOf(&object));
}

/// Whether a box in the object's space comes near to a point in the world.
bool IsNear(const Object& object, const Box& box, const Vector3& point, float distance) {
    const Matrix44& matrix = object.GetTransform().GetGlobalMatrix();
    const Vector3 toCenter = matrix.TransformVector34(box.GetCenter()) - point;
    const Vector3 half = (box.max - box.min) * 0.5f;
    for (int column = 0; column < 3; ++column) {
        const Vector3 axis = matrix.GetColumn(column).Normalize();
        // In a stretched group, the sides of the box are no longer upright on each other.
        float reach = distance;
        for (int side = 0; side < 3; ++side) reach += std::abs(axis.Dot(matrix.GetColumn(side))) * half[side];
        if (std::abs(axis.Dot(toCenter)) > reach) return false;
    }
    return true;
}

}  // namespace

void RendererLights::Build(const RendererView& view) {
    m_lights.RemoveAll(false);
    m_projectors.RemoveAll(false);
    for (const Object* object : view.GetScene().GetObjectList(Object::kTypeLight)) {
        if (const float visibility = view.GetVisibility(*object)) AddLight(view, *object, visibility);
    }
    if (!m_device.GetCapabilities().projectors) return;
    for (const Object* object : view.GetScene().GetObjectList(Object::kTypeProjector)) {
        if (const float visibility = view.GetVisibility(*object)) AddProjector(view, *object, visibility);
    }
}

void RendererLights::AddLight(const RendererView& view, const Object& object, float visibility) {
    const ObjectLightAttributes& light = *object.GetLightAttributes();
    constexpr uint32_t kShining = ObjectLightAttributes::kDynamic | ObjectLightAttributes::kActive;
    if ((light.flags & kShining) != kShining || m_lights.GetCount() > 0xFFFF) return;

    Light added = {&light};
    added.record.color = light.color * visibility;
    if (light.type == ObjectLightAttributes::kDirectional) {
        added.record.type = GFXLight::kDirectional;
        added.record.vector = object.GetTransform().GetDirection(Space::kGlobal);
    } else if (light.type == ObjectLightAttributes::kPoint && view.IsInFrustum(object)) {
        added.range = light.GetRange();
        added.record.vector = object.GetTransform().ComputeGlobalTranslation();
        added.record.inverseRange = Math::InvIfNotNull(added.range);
    } else {
        return;
    }
    // Some are black, and there for their shadows only.
    if (added.record.color.HasRGB() || light.flags & ObjectLightAttributes::kCastsShadows)
        m_lights.Add(added);
}

void RendererLights::AddProjector(const RendererView& view, const Object& object, float visibility) {
    const ObjectProjectorAttributes& projector = *object.GetProjectorAttributes();
    GFXColor color = projector.color;
    color.ScaleAF(visibility);
    if (color.GetAlpha() == 0 || !projector.map || !view.IsInFrustum(object)) return;
    const ObjectProjectorAttributes::Lens& lens = projector.GetLens();
    m_projectors.Add({&projector,
                      {.viewMatrix = object.GetTransform().GetInverseGlobalMatrix(),
                       .projectionMatrix = projector.GetProjectionMatrix(),
                       .near = lens.clipMin,
                       .far = lens.clipMax,
                       .color = color,
                       .blendType = GFXProjector::BlendType(projector.blendMode),
                       .map = &projector.map}});
}

RendererLights::Set RendererLights::FindLights(const Object& object, const Box& part) const {
    Set found;
    for (uint32_t i = 0; i < m_lights.GetCount(); ++i) {
        if (Reaches(m_lights[i], object, part)) found.Add(i);
    }
    return found;
}

RendererLights::Set RendererLights::FindLightsOnLand(const Box& bounds) const {
    Set found;
    for (uint32_t i = 0; i < m_lights.GetCount(); ++i) {
        const auto& [attributes, record, range] = m_lights[i];
        if (attributes->flags & ObjectLightAttributes::kNotOnTerrain) continue;
        const bool isEverywhere = record.type == GFXLight::kDirectional;
        if (isEverywhere || bounds.GetSquaredDistanceTo(record.vector) <= range * range) found.Add(i);
    }
    return found;
}

bool RendererLights::Reaches(const Light& light, const Object& object, const Box& part) {
    const uint32_t flags = light.attributes->flags;
    if (flags & ObjectLightAttributes::kNotOnShapes) return false;
    if (flags & kBound && !IsMeantFor(object, light.attributes->GetObject()->GetParent(),
                                      flags & ObjectLightAttributes::kOnParentOnly,
                                      flags & ObjectLightAttributes::kBelowParentOnly)) {
        return false;
    }
    if (light.record.type == GFXLight::kDirectional) return true;
    const Sphere& bounds = object.GetBoundingSphere();
    const float distance = light.record.vector.DistTo(bounds.center);
    return distance <= light.range || (distance <= light.range + bounds.radius &&
                                       IsNear(object, part, light.record.vector, light.range));
}

RendererLights::Set RendererLights::Merge(const Set& a, const Set& b) {
    uint16_t merged[2 * Set::kMaxCount];
    const uint16_t* end = std::set_union(a.begin(), a.end(), b.begin(), b.end(), merged);
    Set all;
    for (const uint16_t* light = merged; light != end; ++light) all.Add(*light);
    return all;
}

bool RendererLights::IsChoosy(uint16_t light) const {
    constexpr uint32_t kChoosy =
        kBound | ObjectLightAttributes::kNotOnShapes | ObjectLightAttributes::kNotOnTerrain;
    return m_lights[light].attributes->flags & kChoosy;
}

bool RendererLights::Join(Set& lights, const Set& others) const {
    if (lights == others) return true;
    const Set all = Merge(lights, others);
    const bool canJoin = FitsOnePass(all) && std::none_of(all.begin(), all.end(), [&](uint16_t light) {
                             return IsChoosy(light) && lights.Has(light) != others.Has(light);
                         });
    if (canJoin) lights = all;
    return canJoin;
}

RendererLights::Set RendererLights::Share(Set& shared, const Set& lights) const {
    if (!FitsOnePass(lights)) return lights;
    if (Join(shared, lights)) return shared;
    // There is no room for all of them, but for as many as before.
    const auto countSpare = [&](GFXLight::Type type) {
        const uint32_t count = Count(lights, type);
        return std::max(Count(shared, type), count) - count;
    };
    uint32_t sparePoint = countSpare(GFXLight::kPoint), spareDirectional = countSpare(GFXLight::kDirectional);
    Set next;
    for (uint16_t light : Merge(shared, lights)) {
        const bool isPoint = m_lights[light].record.type == GFXLight::kPoint;
        uint32_t& spare = isPoint ? sparePoint : spareDirectional;
        if (!lights.Has(light) && (spare == 0 || IsChoosy(light))) continue;
        if (!lights.Has(light)) --spare;
        next.Add(light);
    }
    return shared = next;
}

uint32_t RendererLights::Count(const Set& lights, GFXLight::Type type) const {
    return uint32_t(std::count_if(lights.begin(), lights.end(),
                                  [&](uint16_t light) { return m_lights[light].record.type == type; }));
}

bool RendererLights::FitsOnePass(const Set& lights) const {
    // What the device's programs have room for.
    constexpr uint32_t kMaxCount = 3;
    return Count(lights, GFXLight::kPoint) <= kMaxCount && Count(lights, GFXLight::kDirectional) <= kMaxCount;
}

void RendererLights::SetLights(const Set& lights) const {
    m_device.RemoveAllLights();
    for (uint16_t light : lights) m_device.AddLight(&m_lights[light].record);
}

bool RendererLights::Reaches(const Projector& projector, const Object* object, const Box& bounds) {
    const uint32_t flags = projector.attributes->GetLens().flags;
    const Object& source = *projector.attributes->GetObject();
    const bool isMeant =
        object ? !(flags & ObjectProjectorAttributes::kNotOnShapes) &&
                     IsMeantFor(*object, source.GetParent(), flags & ObjectProjectorAttributes::kOnParentOnly,
                                flags & ObjectProjectorAttributes::kBelowParentOnly)
               : !(flags & ObjectProjectorAttributes::kNotOnTerrain);
    return isMeant && source.GetBoundingBox().Intersect(bounds) &&
           projector.attributes->GetFrustum().IntersectFast(bounds);
}

bool RendererLights::IsInProjector(const Object* object, const Box& bounds) const {
    return std::any_of(m_projectors.begin(), m_projectors.end(),
                       [&](const Projector& projector) { return Reaches(projector, object, bounds); });
}

void RendererLights::SetProjectors(const Object* object, const Box& bounds) const {
    m_device.RemoveAllProjectors();
    for (const Projector& projector : m_projectors) {
        if (Reaches(projector, object, bounds)) m_device.AddProjector(&projector.record);
    }
}

}  // namespace Corvane::EngineCore
