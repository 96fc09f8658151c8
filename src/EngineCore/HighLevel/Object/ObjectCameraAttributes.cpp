#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"

#include "EngineCore/HighLevel/Object/Object.h"
#include "EngineCore/LowLevel/Graphics/GFXRenderTarget.h"

namespace Corvane::EngineCore {

namespace {

bool IsNear(const Vector2& a, const Vector2& b) {
    return std::abs(a.x - b.x) < Math::kEpsilon && std::abs(a.y - b.y) < Math::kEpsilon;
}

}  // namespace

void ObjectCameraAttributes::ComputeMatrices(float aspect, ScreenRotation rotation) {
    if (rotation.IsOnItsSide()) aspect = Math::InvIfNotNull(aspect);
    const float angleX = fieldOfView * aspectRatioScale * aspect;
    const bool isWholeView = IsNear(tileMin, {0, 0}) && IsNear(tileMax, {1, 1});
    if (!isWholeView) {
        m_projection.CreatePerspTile(angleX, fieldOfView, minViewDistance, maxViewDistance, tileMin, tileMax);
    } else if (std::abs(stereoEyeOffset) < Math::kEpsilon) {
        m_projection.CreatePersp(angleX, fieldOfView, minViewDistance, maxViewDistance);
    } else {
        m_projection.CreatePerspStereo(angleX, fieldOfView, minViewDistance, maxViewDistance,
                                       stereoEyeOffset * minViewDistance, stereoFocalDistance);
    }
    m_projection = rotation.GetMatrix() * m_projection;
    m_inverseProjection.SetInverse(m_projection);
    OnObjectUpdate();
}

void ObjectCameraAttributes::ComputeMatrices() {
    const GFXDevice* device = GFXDevice::GetInstance();
    const GFXRenderTarget* target = device ? device->GetRenderTarget() : nullptr;
    if (renderMap || !target) return ComputeMatrices(renderMap ? 1 : 0.75f, 0);
    const float width = float(target->GetWidth()) * target->viewportScale.x;
    const float height = float(target->GetHeight()) * target->viewportScale.y;
    // Nothing can be seen in a window without size; what was seen before stays.
    if (width >= 1 && height >= 1) ComputeMatrices(height / width, device->GetViewportRotation());
}

void ObjectCameraAttributes::OnObjectUpdate() {
    const Transform& transform = GetObject()->GetTransform();
    const Quaternion rotation = transform.ComputeGlobalRotation();
    const Vector3 position = transform.ComputeGlobalTranslation();
    m_view.CreateTransfo(-rotation.TransformVector(position), rotation.GetConjugate(), transform.GetScale());
    m_inverseView.SetInverse(m_view);
    m_viewProjection = m_projection * m_view;
    m_inverseViewProjection.SetInverse(m_viewProjection);
    m_frustum.Setup(m_view, m_projection);
    m_viewExtent = 2 * std::tan(fieldOfView);
}

float ObjectCameraAttributes::ComputeScreenSize(const Object* object) const {
    return ComputeScreenSize(object->GetBoundingBox());
}

float ObjectCameraAttributes::ComputeScreenSize(const Box& bounds) const {
    const float distance = GetObject()->DistTo(bounds.GetCenter());
    return Math::Saturate(bounds.GetDiagonal() * Math::InvIfNotNull(distance) *
                          Math::InvIfNotNull(m_viewExtent));
}

bool ObjectCameraAttributes::LoadContent(File& file, uint8_t version) {
    if (version >= 19) file >> fieldOfView >> minViewDistance >> maxViewDistance;
    if (version >= 27) renderMap.Load(file, GFXTextureMap::kRenderMap);
    if (version >= 36) {
        file >> effects.motionBlurFactor >> effects.depthBlurFactor >> effects.depthBlurFocusMin >>
            effects.depthBlurFocusMax >> effects.distortionFactor >> effects.distortionAmplitude >>
            effects.distortionFrequency >> effects.distortionTiling;
    }
    if (version >= 39) file >> effects.velocityBlurFactor;
    return true;
}

bool ObjectCameraAttributes::SaveContent(File& file) {
    file << fieldOfView << minViewDistance << maxViewDistance;
    renderMap.Save(file);
    file << effects.motionBlurFactor << effects.depthBlurFactor << effects.depthBlurFocusMin
         << effects.depthBlurFocusMax << effects.distortionFactor << effects.distortionAmplitude
         << effects.distortionFrequency << effects.distortionTiling << effects.velocityBlurFactor;
    return true;
}

bool ObjectCameraAttributes::Copy(const Object* source) {
    const ObjectCameraAttributes& other = *source->GetCameraAttributes();
    fieldOfView = other.fieldOfView;
    minViewDistance = other.minViewDistance;
    maxViewDistance = other.maxViewDistance;
    effects = other.effects;
    renderMap = other.renderMap;
    return true;
}

bool ObjectCameraAttributes::SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified,
                                                       bool) const {
    return renderMap.SearchReferencedResources(type, refs, onlyModified);
}

bool ObjectCameraAttributes::ComputeBoundingBox(Box& box) const {
    box = {};
    return true;
}

}  // namespace Corvane::EngineCore
