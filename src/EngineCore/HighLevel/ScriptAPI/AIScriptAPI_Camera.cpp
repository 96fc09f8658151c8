#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"

#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"

namespace Corvane::EngineCore {

namespace {

using Camera = ObjectCameraAttributes;

template <auto kField, typename T = float>
constexpr auto Set = [](Camera& camera, T value) { camera.*kField = value; };
template <auto kField, typename T = float>
constexpr auto Get = [](const Camera& camera) -> T { return camera.*kField; };

template <float Camera::Effects::*kField>
constexpr auto SetEffect = [](Camera& camera, float value) { camera.effects.*kField = value; };
/// For effects that go from 0 to 1.
template <float Camera::Effects::*kField>
constexpr auto SetShare = [](Camera& camera, float value) { camera.effects.*kField = Math::Saturate(value); };
template <float Camera::Effects::*kField>
constexpr auto SetDistance =
    [](Camera& camera, float value) { camera.effects.*kField = value > 0 ? value : 0; };
template <float Camera::Effects::*kField>
constexpr auto GetEffect = [](const Camera& camera) { return camera.effects.*kField; };

// Points on the screen go from -1 to 1, as the user sees it: the picture is turned when the screen is.

Vector3 ToUser(const Vector3& point, ScreenRotation rotation) {
    const Vector2 turned = rotation.ToUser({point.x, point.y});
    return {turned.x, turned.y, point.z};
}

Vector3 ProjectPoint(Camera& camera, const Vector3& point) {
    camera.ComputeMatrices();
    Vector3 projected;
    camera.ProjectPoint(projected, point);
    return ToUser(projected, GFXDevice::GetInstance()->GetViewportRotation());
}

Vector3 UnprojectPoint(Camera& camera, const Vector3& point) {
    camera.ComputeMatrices();
    Vector3 place;
    camera.UnProjectPoint(place, ToUser(point, -GFXDevice::GetInstance()->GetViewportRotation()));
    return place;
}

bool IsPointInFrustum(Camera& camera, const Vector3& point) {
    camera.ComputeMatrices();
    for (const Plane& plane : camera.GetFrustum().planes)
        if (plane.GetDistanceTo(point) < 0) return false;
    return true;
}

bool IsSphereInFrustum(Camera& camera, const Vector3& center, float radius) {
    camera.ComputeMatrices();
    return camera.GetFrustum().IntersectFast(Sphere{center, radius});
}

constexpr ScriptFunction kFunctions[] = {
    {"setFieldOfView", "", "hObject, nAngle", Set<&Camera::fieldOfView, Degrees>,
     "from the middle of the view to its upper edge"},
    {"getFieldOfView", "nAngle", "hObject", Get<&Camera::fieldOfView, Degrees>},
    {"setMinViewDistance", "", "hObject, nDistance", Set<&Camera::minViewDistance>},
    {"getMinViewDistance", "nDistance", "hObject", Get<&Camera::minViewDistance>},
    {"setMaxViewDistance", "", "hObject, nDistance", Set<&Camera::maxViewDistance>},
    {"getMaxViewDistance", "nDistance", "hObject", Get<&Camera::maxViewDistance>},
    {"projectPoint", "x, y, z", "hObject, x, y, z", Call<ProjectPoint>,
     "z is above 1 behind the camera and beyond its view"},
    {"unprojectPoint", "x, y, z", "hObject, x, y, z", Call<UnprojectPoint>,
     "z goes from -1 nearby to 1 far away; 0.99 is best for a ray"},
    {"isPointInFrustum", "bInFrustum", "hObject, x, y, z", Call<IsPointInFrustum>},
    {"isSphereInFrustum", "bInFrustum", "hObject, x, y, z, nRadius", Call<IsSphereInFrustum>},
    {"setAspectRatioScale", "", "hObject, nValue", Set<&Camera::aspectRatioScale>},
    {"getAspectRatioScale", "nValue", "hObject", Get<&Camera::aspectRatioScale>, Else<1>},
    {"setMotionBlurFactor", "", "hObject, nValue", SetShare<&Camera::Effects::motionBlurFactor>},
    {"getMotionBlurFactor", "nValue", "hObject", GetEffect<&Camera::Effects::motionBlurFactor>},
    {"setVelocityBlurFactor", "", "hObject, nValue", SetShare<&Camera::Effects::velocityBlurFactor>},
    {"getVelocityBlurFactor", "nValue", "hObject", GetEffect<&Camera::Effects::velocityBlurFactor>},
    {"setDepthBlurFactor", "", "hObject, nValue", SetShare<&Camera::Effects::depthBlurFactor>},
    {"getDepthBlurFactor", "nValue", "hObject", GetEffect<&Camera::Effects::depthBlurFactor>},
    {"setDepthBlurFocusRangeMin", "", "hObject, nValue", SetDistance<&Camera::Effects::depthBlurFocusMin>},
    {"getDepthBlurFocusRangeMin", "nValue", "hObject", GetEffect<&Camera::Effects::depthBlurFocusMin>},
    {"setDepthBlurFocusRangeMax", "", "hObject, nValue", SetDistance<&Camera::Effects::depthBlurFocusMax>},
    {"getDepthBlurFocusRangeMax", "nValue", "hObject", GetEffect<&Camera::Effects::depthBlurFocusMax>},
    {"setDistortionFactor", "", "hObject, nValue", SetShare<&Camera::Effects::distortionFactor>},
    {"getDistortionFactor", "nValue", "hObject", GetEffect<&Camera::Effects::distortionFactor>},
    {"setDistortionAmplitude", "", "hObject, nValue", SetShare<&Camera::Effects::distortionAmplitude>},
    {"getDistortionAmplitude", "nValue", "hObject", GetEffect<&Camera::Effects::distortionAmplitude>},
    {"setDistortionFrequency", "", "hObject, nValue", SetEffect<&Camera::Effects::distortionFrequency>},
    {"getDistortionFrequency", "nValue", "hObject", GetEffect<&Camera::Effects::distortionFrequency>},
    {"setDistortionTiling", "", "hObject, nValue", SetEffect<&Camera::Effects::distortionTiling>},
    {"getDistortionTiling", "nValue", "hObject", GetEffect<&Camera::Effects::distortionTiling>},
};

}  // namespace

constinit ScriptPackage AIScriptAPI_Camera("camera", kFunctions);

}  // namespace Corvane::EngineCore
