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
    const Vector3 toMin = matrix.TransformVector34(box.min) - point;
    const Vector3 toMax = matrix.TransformVector34(box.max) - point;
    for (int column = 0; column < 3; ++column) {
        const Vector3 axis = matrix.GetColumn(column).Normalize();
        if (axis.Dot(toMin) > distance || axis.Dot(toMax) < -distance) return false;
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

bool RendererLights::Join(Set& lights, const Set& others) const {
    if (lights == others) return true;
    Set all;
    const uint16_t *a = lights.begin(), *b = others.begin();
    while (a != lights.end() || b != others.end()) {
        const bool isInLights = a != lights.end() && (b == others.end() || *a <= *b);
        const bool isInOthers = b != others.end() && (a == lights.end() || *b <= *a);
        const uint32_t light = isInLights ? *a : *b;
        if (isInLights != isInOthers && m_lights[light].attributes->flags & kBound) return false;
        all.Add(light);
        a += isInLights;
        b += isInOthers;
    }
    if (!FitsOnePass(all)) return false;
    lights = all;
    return true;
}

bool RendererLights::FitsOnePass(const Set& lights) const {
    const auto isPoint = [this](uint16_t light) { return m_lights[light].record.type == GFXLight::kPoint; };
    const auto pointCount = uint32_t(std::count_if(lights.begin(), lights.end(), isPoint));
    // What the device's programs have room for.
    constexpr uint32_t kMaxCount = 3;
    return pointCount <= kMaxCount && lights.GetCount() - pointCount <= kMaxCount;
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
