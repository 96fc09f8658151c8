#include "EngineCore/HighLevel/Object/Object.h"

#include <cmath>

#include "EngineCore/HighLevel/Object/ObjectControllerKind.h"
#include "EngineCore/HighLevel/Object/ObjectGroupAttributes.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/LowLevel/Core/Math.h"

namespace Corvane::EngineCore {

template <typename Call>
void Object::ForEachController(Call call) const {
    for (uint32_t i = kControllerCount; i-- > 0;) {
        if (m_controllers[i]) call(*m_controllers[i]);
    }
}

void Object::RunOneFrame(float seconds, const Object* camera) {
    // Most objects only stand there.
    if (m_status & kActingControllers)
        ForEachController([&](ObjectController& controller) { controller.RunOneFrame(seconds, camera); });
    if (HasType(kTypeSfx)) GetAttributes(kTypeSfx)->OnObjectRunOneFrame(seconds);
}

void Object::OnActivate() {
    ForEachController([](ObjectController& controller) { controller.OnObjectActivate(); });
    if (HasType(kTypeCollider)) GetAttributes(kTypeCollider)->OnObjectActivate();
}

void Object::OnDeactivate() {
    ForEachController([](ObjectController& controller) { controller.OnObjectDeactivate(); });
    if (HasType(kTypeCollider)) GetAttributes(kTypeCollider)->OnObjectDeactivate();
}

void Object::Reinit() {
    ForEachController([](ObjectController& controller) { controller.Reinit(); });
    ForEachAttributes([](ObjectAttributes& attributes) { attributes.OnObjectReinit(); });
}

bool Object::Update(bool force) {
    const bool hasMoved = force || !m_transform.IsUpToDate();
    if (hasMoved) m_transform.Update();
    bool hasChanged = hasMoved;
    if (HasType(kTypeGroup)) {
        for (Object* member : GetGroupAttributes()->GetSubObjects()) hasChanged |= member->Update(hasMoved);
    }

    if (hasChanged) {
        ForEachAttributes([](ObjectAttributes& attributes) { attributes.OnObjectUpdate(); });
        ForEachController([](ObjectController& controller) { controller.OnObjectUpdate(); });
    }
    if (hasChanged || HasRuntime(kRuntimeBoundsOutOfDate)) UpdateBoundingBox();
    return hasChanged;
}

bool Object::IsUpToDate(bool recursive) const {
    if (!m_transform.IsUpToDate() || HasRuntime(kRuntimeBoundsOutOfDate)) return false;
    if (!recursive || !HasType(kTypeGroup)) return true;
    const Array<Object*>& members = GetGroupAttributes()->GetSubObjects();
    return std::all_of(members.begin(), members.end(),
                       [](Object* member) { return member->IsUpToDate(true); });
}

void Object::UpdateBoundingBox() {
    // Cameras and colliders have no extent of their own.
    constexpr Type kOrder[] = {kTypeShape, kTypeOccluder,  kTypeGroup,     kTypeSensor,
                               kTypeLight, kTypeReflector, kTypeProjector, kTypeSfx};
    Box bounds;
    bool hasBounds = false;
    for (Type type : kOrder) {
        if (!HasType(type)) continue;
        const ObjectAttributes* attributes = GetAttributes(type);
        Box box;
        if (!hasBounds) {
            hasBounds = attributes->ComputeBoundingBox(bounds);
        } else if (attributes->ComputeBoundingBox(box); !box.IsNull()) {
            bounds.Extend(box);
        }
    }
    if (!hasBounds || bounds.IsNull()) {
        const Vector3 center = m_transform.ComputeGlobalTranslation(), half = {0.5f, 0.5f, 0.5f};
        bounds = {center - half, center + half};
    }
    Sphere sphere = {bounds.GetCenter(), bounds.GetDiagonal() / 2};
    // Scripts and damaged files put objects nowhere. The scene sorts by these numbers.
    if (!std::isfinite(sphere.center.SquaredLength() + sphere.radius * sphere.radius))
        bounds = {}, sphere = {};

    m_boundingBox = bounds;
    m_boundingSphere = sphere;
    SetRuntime(kRuntimeBoundsOutOfDate, false);
    // The group's bounds enclose those of its members.
    if (m_parent) m_parent->SetRuntime(kRuntimeBoundsOutOfDate, true);
    SceneSectorManager* sectors = m_scene ? m_scene->GetSectorManager() : nullptr;
    if (sectors) sectors->UpdateObject(this);
    if (m_status & kStatusFollowsCamera) WakeUp();
}

void Object::EndIdleness() {
    SetRuntime(kRuntimeIdle, false);
    if (m_scene) m_scene->WakeObject(this);
}

void Object::UpdateDistanceClipping(float distance, float seconds) {
    if (!HasStatus(kStatusDistanceClipping)) return;
    const float fadeTime = m_distances.fadeTime;
    const bool isNear = distance <= m_distances.clippingNear, isFar = distance >= m_distances.clippingFar;
    if (fadeTime <= Math::kEpsilon) {
        if (isNear || isFar) m_clippingFactor = isNear;
        return;
    }
    // Between the two distances, a fade that has begun goes on.
    const bool fadesIn = isNear || (!isFar && m_fadeTimer > 0);
    const bool fadesOut = !isNear && (isFar || m_fadeTimer < 0);
    if (fadesIn && m_fadeTimer < fadeTime)
        m_fadeTimer = std::min(fadeTime, std::max(m_fadeTimer, 0.0f) + seconds);
    else if (fadesOut && m_fadeTimer > -fadeTime)
        m_fadeTimer = std::max(-fadeTime, std::min(m_fadeTimer, 0.0f) - seconds);
    else
        return;
    m_clippingFactor = m_fadeTimer / fadeTime + (m_fadeTimer < 0);
}

bool Object::IsInFrustum(const Frustum& frustum) const {
    return frustum.IntersectFast(m_boundingSphere) && frustum.IntersectFast(m_boundingBox);
}

float Object::DistTo(const Vector3& point) const {
    return m_transform.ComputeGlobalTranslation().DistTo(point);
}

bool Object::IsVisible() const {
    return HasStatus(kStatusVisible) && (!m_parent || m_parent->IsVisible());
}

bool Object::IsReflectable() const {
    return !HasStatus(kStatusNotReflectable) && (!m_parent || m_parent->IsReflectable());
}

bool Object::IsRefractable() const {
    return !HasStatus(kStatusNotRefractable) && (!m_parent || m_parent->IsRefractable());
}

}  // namespace Corvane::EngineCore
