#include "EngineCore/HighLevel/Scene/Scene.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectControllerKind.h"
#include "EngineCore/HighLevel/Services/EngineServices.h"
#include "EngineCore/LowLevel/Graphics/GFXParticleSystemUpdater.h"

namespace Corvane::EngineCore {

/// What the active camera sees as the frame begins.
struct Scene::View {
    const Object* camera;
    Vector3 position;
    Frustum frustum;
};

void Scene::RunOneFrame(float seconds) {
    if (EngineServices::GetInstance()->WillShutdown()) return;
    if (!m_paused) {
        RunPart(ScenePart::kDynamics, seconds);
        RunObjects(seconds);
        UpdateSensors();
        RunPart(ScenePart::kOcean, seconds);
    }
    RunPart(ScenePart::kSound, seconds);
}

void Scene::RunPart(ScenePart::Kind kind, float seconds) {
    if (m_parts[kind]) m_parts[kind]->RunOneFrame(seconds);
}

void Scene::RunObjects(float seconds) {
    // The particles of all objects move together, when everything else has.
    const GFXParticleSystemUpdater::Frame particleFrame;
    m_activeSensors.RemoveAll(false);
    const Ref<Object> camera = m_activeCamera;
    const ObjectCameraAttributes* lens = camera ? camera->GetCameraAttributes() : nullptr;
    View view;
    if (lens) view = {camera, camera->GetTransform().ComputeGlobalTranslation(), lens->GetFrustum()};
    UpdateTravel(lens ? &view : nullptr);

    // Scripts add and remove objects on the way. Those that come behind the last one wait for the next frame.
    const uint32_t count = m_objects.GetCount(), lastID = count ? m_objects.GetKeyAt(count - 1) : 0;
    for (uint32_t i = 0; i < m_objects.GetCount(); ++i) {
        if (m_idleUntil[i] > m_travel) continue;
        const uint32_t id = m_objects.GetKeyAt(i);
        if (id > lastID) break;
        const Ref<Object> object = m_objects.GetValueAt(i);
        const double idleTravel = RunObject(object, lens ? &view : nullptr, seconds);

        // Others may have come or gone before it by now. When it has gone itself, the next one has its place.
        const bool hasStayed = i < m_objects.GetCount() && m_objects.GetValueAt(i) == object;
        if (!hasStayed && !m_objects.SearchIndex(id, i)) {
            --i;
        } else if (idleTravel > 0 && m_objects.GetValueAt(i) == object) {
            m_idleUntil[i] = m_travel + idleTravel;
            object->SetRuntime(Object::kRuntimeIdle, true);
        }
    }
    if (!lens || camera->HasRuntime(Object::kRuntimeBeingDestroyed)) return;

    camera->RunOneFrame(seconds, nullptr);
    Object* top = camera;
    while (top->GetParent()) top = top->GetParent();
    top->Update(true);
    UpdateSector(camera);
}

// Most objects of a level are far away, or just stand there. The frame passes over these idle ones:
//
// After its frame, an object gets a mark: the whole way that the camera will have gone, at least, when the
// object comes to a distance where it changes (`GetIdleTravel`). Until `m_travel` reaches the mark, nothing
// is to be done for it, wherever the camera goes or jumps, or another one takes its place.
//
// What else could change something wakes the object at once (`Object::WakeUp`): a new status, type,
// controller or distance and, when it goes by the camera, new bounds, whoever has moved it or a parent.
// Without a camera distances say nothing, so that all wake up when one comes or goes.

void Scene::UpdateTravel(const View* view) {
    if (view && m_eye) m_travel += m_eye->DistTo(view->position);
    if (bool(view) != m_eye.has_value() || !std::isfinite(m_travel)) WakeAllObjects();
    m_eye = view ? std::optional(view->position) : std::nullopt;
}

void Scene::WakeAllObjects() {
    m_travel = 0;
    std::fill(m_idleUntil.begin(), m_idleUntil.end(), 0);
}

void Scene::WakeObject(const Object* object) {
    uint32_t index;
    if (m_objects.SearchIndex(object->GetID(), index)) m_idleUntil[index] = 0;
}

double Scene::RunObject(Object* object, const View* view, float seconds) {
    if (object->HasRuntime(Object::kRuntimeBeingDestroyed)) return 0;
    const bool wasActive = object->HasRuntime(Object::kRuntimeActive);
    if (!view) {
        object->SetRuntime(Object::kRuntimeActive, true);
        object->RunOneFrame(seconds, nullptr);
    } else if (object != view->camera) {
        const bool isActive = UpdateActivation(object, *view, seconds);
        object->SetRuntime(Object::kRuntimeActive, isActive);
        if (wasActive && !isActive) object->OnDeactivate();
        if (!wasActive && isActive) object->OnActivate();
        if (isActive) object->RunOneFrame(seconds, view->camera);
    }
    const bool isActive = object->HasRuntime(Object::kRuntimeActive);
    if (isActive && object->HasType(Object::kTypeSensor) && object->GetScene() == this)
        m_activeSensors.Add(object);
    return isActive == wasActive && seconds > 0 ? GetIdleTravel(*object, view) : 0;
}

bool Scene::UpdateActivation(Object* object, const View& view, float seconds) {
    if (!(object->GetStatus() & Object::kStatusFollowsCamera)) return true;
    const float distance = view.position.DistTo(object->GetBoundingSphere().center);
    object->UpdateDistanceClipping(distance, seconds);
    return (!object->HasStatus(Object::kStatusActivatedByDistance) ||
            distance < object->GetDistances().activation) &&
           (!object->HasStatus(Object::kStatusActivatedByFrustum) || object->IsInFrustum(view.frustum));
}

double Scene::GetIdleTravel(const Object& object, const View* view) {
    if (view && &object == view->camera) return 0;
    const bool isActing =
        object.GetStatus() & kActingControllers || object.HasType(Object::kTypeSfx | Object::kTypeSensor);
    if (isActing && object.HasRuntime(Object::kRuntimeActive)) return 0;
    double travel = std::numeric_limits<double>::infinity();
    if (!view || !(object.GetStatus() & Object::kStatusFollowsCamera)) return travel;

    const float distance = view->position.DistTo(object.GetBoundingSphere().center);
    const auto stopAt = [&](float limit) { travel = std::min(travel, double(std::abs(distance - limit))); };
    const Object::Distances& distances = object.GetDistances();
    if (object.HasStatus(Object::kStatusActivatedByDistance)) stopAt(distances.activation);
    const bool isFar =
        object.HasStatus(Object::kStatusActivatedByDistance) && distance >= distances.activation;
    // The frustum turns at any moment.
    if (object.HasStatus(Object::kStatusActivatedByFrustum) && !isFar) return 0;
    if (object.HasStatus(Object::kStatusDistanceClipping)) {
        const float factor = object.GetClippingFactor();
        if (factor != 0 && factor != 1) return 0;
        stopAt(distances.clippingNear);
        stopAt(distances.clippingFar);
    }
    // Distances are rounded.
    return travel - 1e-5f * (distance + view->position.Length());
}

}  // namespace Corvane::EngineCore
