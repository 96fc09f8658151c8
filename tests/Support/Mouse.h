#pragma once

#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/LowLevel/Core/Ray3.h"

namespace Corvane::Testing {

/// The mouse of an editor, which points into a scene through its active camera. A scene without one gets a
/// camera at (0, 0, 10) that looks at the origin. Places on the screen go from -1 to 1.
class Mouse {
public:
    explicit Mouse(EngineCore::Scene& scene) : m_camera(scene.GetActiveCamera()) {
        if (m_camera) return;
        m_camera = scene.CreateObject(EngineCore::Object::kTypeCamera);
        m_camera->SetStatus(EngineCore::Object::kStatusVisible, true);
        scene.SetActiveCamera(m_camera);
        LookAt({}, {0, 0, 10});
    }

    EngineCore::Object* GetCamera() const { return m_camera; }
    void LookAt(const EngineCore::Vector3& target, const EngineCore::Vector3& eye) {
        EngineCore::Transform& transform = m_camera->GetTransform();
        transform.SetTranslation(eye, EngineCore::Space::kGlobal);
        const bool isUpright = std::abs(eye.x - target.x) + std::abs(eye.z - target.z) < 1e-3f;
        transform.Target(target, isUpright ? EngineCore::Vector3(0, 0, -1) : EngineCore::Vector3(0, 1, 0), 1,
                         EngineCore::Space::kGlobal);
        m_camera->Update(true);
    }
    EngineCore::Vector3 GetEye() const { return m_camera->GetTransform().ComputeGlobalTranslation(); }
    EngineCore::Vector3 GetDirection() const {
        return m_camera->GetTransform().GetDirection(EngineCore::Space::kGlobal);
    }

    /// Where a point is seen.
    EngineCore::Vector2 GetPlace(const EngineCore::Vector3& point) const {
        EngineCore::Vector3 place;
        m_camera->GetCameraAttributes()->ProjectPoint(place, point);
        return {place.x, place.y};
    }
    /// What is seen in a place lies on it.
    EngineCore::Ray3 GetRay(const EngineCore::Vector2& place) const {
        EngineCore::Vector3 point;
        m_camera->GetCameraAttributes()->UnProjectPoint(point, {place.x, place.y, 0.9f});
        return {GetEye(), (point - GetEye()).Normalize(), m_camera->GetCameraAttributes()->maxViewDistance};
    }
    EngineCore::Ray3 GetRayTo(const EngineCore::Vector3& point) const { return GetRay(GetPlace(point)); }

private:
    EngineCore::Object* m_camera;
};

}  // namespace Corvane::Testing
