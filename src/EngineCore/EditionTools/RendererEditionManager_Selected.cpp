#include "EngineCore/EditionTools/RendererEditionManager.h"

#include "EngineCore/HighLevel/Dynamics/DYNController.h"
#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/HighLevel/Sound/SoundController.h"
#include "EngineCore/LowLevel/Graphics/GFXSkinningData.h"

namespace Corvane::EngineCore {

void RendererEditionManager::DrawObjectBoundingSphere(const Object& object) {
    const Sphere& sphere = object.GetBoundingSphere();
    if (sphere.radius >= Math::kEpsilon)
        DrawThreeCircles(sphere.center, Vector3(1, 1, 1) * sphere.radius, Flat(kBlue), 255);
}

void RendererEditionManager::DrawObjectBoundingBoxes(const Object& object) {
    Vector3 corners[8];
    for (int i = 0; i < 8; ++i) corners[i] = object.GetBoundingBox().GetCorner(i);
    QueryBoxEdges(corners, GFXColor(0x008080FF));
}

/// Around where the sounds have their full volume, a half of it, a third, and so on.
void RendererEditionManager::DrawObject3DSoundAttenuation(const Object& object) {
    const SoundController* sounds = object.GetSoundController();
    if (!sounds || !sounds->IsDistanceAttenuationEnabled()) return;
    constexpr int kStepCount = 8;
    const float reference = sounds->GetAttenuationReferenceDistance();
    const float rolloff = sounds->GetAttenuationRolloffFactor();
    const Vector3 position = object.GetTransform().ComputeGlobalTranslation();
    for (int i = 0; i < kStepCount; ++i) {
        const float way = float(i) * reference * Math::InvIfNotNull(rolloff);
        const float volume = Math::Saturate(reference / (reference + rolloff * way));
        DrawThreeCircles(position, Vector3(1, 1, 1) * (reference + way), Flat(kCyan), uint8_t(volume * 255));
    }
}

void RendererEditionManager::DrawObjectSkeleton(const Object& object) {
    if (!object.HasType(Object::kTypeShape) || !m_edition->TestObjectVisibility(&object)) return;
    const GFXMeshInstance* instance = object.GetShapeAttributes()->GetMeshInstance();
    const GFXSkinningData* pose = instance ? instance->GetSkinningData() : nullptr;
    if (!pose || !pose->GetSkeleton()) return;

    const Matrix44& placement = object.GetTransform().GetGlobalMatrix();
    for (uint8_t i = 0; i < pose->GetJointCount(); ++i) {
        const GFXSkeleton::Joint& bound = pose->GetSkeleton()->GetJoint(i);
        const GFXSkinningData::Joint& joint = pose->GetJoints()[i];
        const Vector3 position = placement.TransformVector34(joint.translation);
        if (m_edition->TestDisplayFilter(SceneEditionManager::kDisplayFilterSkeletons) &&
            bound.parent != GFXSkeleton::kNoJoint) {
            const Vector3& parent = pose->GetJoints()[bound.parent].translation;
            QueryDraw3DLine(position, placement.TransformVector34(parent), GFXColor(0xFF00FFFF));
        }
        if (!m_edition->TestDisplayFilter(SceneEditionManager::kDisplayFilterSkeletonJoints) ||
            !QueryLabel(bound.name, position))
            continue;
        Matrix44 axes;
        axes.CreateRotation(joint.rotation);
        axes = placement * axes;
        const float length = ComputeGlobalSize(*m_camera, position, 0.1f);
        for (int axis = 0; axis < 3; ++axis) {
            const Vector3 end = position + axes.GetColumn(axis).SetLength(length);
            QueryDraw3DLine(position, end, kAxisColors[axis]);
        }
    }
}

void RendererEditionManager::DrawObjectRigidBody(const Object& object) {
    const DYNController* body = object.GetDYNController();
    if (!body) return;
    const GFXColor color(body->IsEnabled(DYNController::kIdle) ? 0xFF404088 : 0x40FF4088);
    const Transform& transform = object.GetTransform();
    const auto getPoint = [&](Vector3 point) {
        transform.LocalToGlobal(point, true, true, false, true);
        return point;
    };
    for (const DYNController::Geom& geom : body->GetGeoms()) {
        const Vector3 center = body->GetOffset() + geom.position;
        switch (geom.kind) {
            case DYNController::kSphere:
                QueryDraw3DSphere(getPoint(center), geom.size.x, color);
                break;
            case DYNController::kBox: {
                const Quaternion rotation = transform.ComputeGlobalRotation();
                QueryDraw3DBox(getPoint(center), rotation, geom.size, color);
                QueryDraw3DBoxCorners(getPoint(center), rotation, geom.size, color);
                break;
            }
            case DYNController::kCapsule: {
                Vector3 half;
                half[geom.GetCapsuleAxis()] = geom.size.y / 2;
                const Vector3 from = getPoint(center - half), to = getPoint(center + half);
                QueryDraw3DCylinder(from, to, geom.size.x, color);
                QueryDraw3DSphere(from, geom.size.x, color);
                QueryDraw3DSphere(to, geom.size.x, color);
                break;
            }
            default:
                break;
        }
    }

    constexpr GFXColor kJointColor(0x40FF40FF);
    for (const DYNController::Joint& joint : body->GetJoints()) {
        const Vector3 anchor = getPoint(joint.vectors[DYNController::kAnchor]);
        if (joint.kind == DYNController::kBall) {
            QueryDraw3DLine(transform.ComputeGlobalTranslation(), anchor, kJointColor);
            if (const Object* other = body->FindOther(joint))
                QueryDraw3DLine(anchor, other->GetTransform().ComputeGlobalTranslation(), kJointColor);
        } else if (joint.kind == DYNController::kHinge2) {
            const float size = object.GetBoundingBox().GetDiagonal() / 2;
            QueryDraw3DSphere(anchor, size / 20, kJointColor);
            for (Vector3 axis :
                 {joint.vectors[DYNController::kAxis1], joint.vectors[DYNController::kAxis2]}) {
                transform.LocalToGlobal(axis, false, true, false, true);
                QueryDraw3DLine(anchor, anchor + axis * (size / 3), kJointColor);
            }
        }
    }
}

}  // namespace Corvane::EngineCore
