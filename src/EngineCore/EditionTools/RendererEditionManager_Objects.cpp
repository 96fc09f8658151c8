#include "EngineCore/EditionTools/RendererEditionManager.h"

#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectColliderAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectLightAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectOccluderAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectProjectorAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectSensorAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectSfxAttributes.h"
#include "EngineCore/HighLevel/Object/SceneObjectIterator.h"

namespace Corvane::EngineCore {

namespace {

/// Of bodies in which other things are seen.
constexpr uint8_t kBodyOpacity = 63;

uint8_t GetOpacity(const Object& object) {
    return SceneEditionManager::IsObjectSelected(&object) ? 255 : 127;
}

/// The alpha of the colour is that of selected objects.
GFXColor GetColor(const Object& object, uint32_t color) {
    const bool isSelected = SceneEditionManager::IsObjectSelected(&object);
    return GFXColor(isSelected ? color : (color & 0xFFFFFF00) | 0x80);
}

Matrix44 GetObjectPlacement(const Object& object, float scale) {
    const Transform& transform = object.GetTransform();
    Matrix44 placement;
    placement.CreateTransfo(transform.ComputeGlobalTranslation(), transform.ComputeGlobalRotation(), scale);
    return placement;
}

Vector3 GetGlobalPoint(const Object& object, Vector3 point) {
    object.GetTransform().LocalToGlobal(point, true, true, true, true);
    return point;
}

}  // namespace

template <typename Call>
void RendererEditionManager::DrawObjects(Object::Type type, Call call) {
    const uint32_t filter = type ? type << 1 : SceneEditionManager::kDisplayFilterHelpers;
    if (!m_edition->TestDisplayFilter(filter)) return;
    SetupOverlayState();
    SceneObjectIterator objects(*m_scene);
    for (Object* object = objects.GetFirstObject(type); object; object = objects.GetNextObject()) {
        if (object != m_scene->GetActiveCamera() && object->IsVisible() && IsInFrustum(*object))
            call(*object);
    }
}

void RendererEditionManager::DrawCameraObjects() {
    DrawObjects(Object::kTypeCamera, [this](const Object& object) {
        const Material material = SceneEditionManager::IsObjectSelected(&object) ? Flat(kDarkGray) : kBlack;
        const Matrix44 placement = GetObjectPlacement(object, 0.5f);
        const GFXMesh* mesh = m_meshes[kCameraMesh];
        for (uint32_t i = 0; mesh && i < mesh->GetSubsetCount(); ++i)
            DrawMesh(kCameraMesh, material, GetOpacity(object), placement, i);
    });
}

void RendererEditionManager::DrawHelperObjects() {
    DrawObjects(Object::kTypeDummy, [this](const Object& object) {
        const Vector3 position = object.GetTransform().ComputeGlobalTranslation();
        const float size = std::max(ComputeGlobalSize(*m_camera, position, 0.015f), 0.001f);
        DrawMesh(kBoxMesh, Flat(kYellow), GetOpacity(object), GetObjectPlacement(object, size));
    });
}

void RendererEditionManager::DrawGroupObjects() {
    DrawObjects(Object::kTypeGroup, [this](const Object& object) {
        constexpr Vector3 kRadii = {0.1f, 0.1f, 0.1f};
        const Vector3 position = object.GetTransform().ComputeGlobalTranslation();
        DrawThreeCircles(position, kRadii, Flat(kGreen), GetOpacity(object));
        DrawMesh(kSphereMesh, Flat(kGreen), kBodyOpacity, GetPlacement(position, {}, kRadii));
    });
}

void RendererEditionManager::DrawLightObjects() {
    DrawObjects(Object::kTypeLight, [this](const Object& object) {
        const ObjectLightAttributes& light = *object.GetLightAttributes();
        const Material material =
            light.flags & ObjectLightAttributes::kDynamic ? Flat(kYellow) : Flat(kOrange);
        const uint8_t opacity = GetOpacity(object);
        if (light.type == ObjectLightAttributes::kPoint) {
            const Vector3 position = object.GetTransform().ComputeGlobalTranslation();
            const float range = light.GetRange();
            DrawThreeCircles(position, {range, range, range}, material, opacity);
            DrawMesh(kSphereMesh, material, opacity, GetPlacement(position, {}, {0.2f, 0.2f, 0.2f}));
        } else if (light.type == ObjectLightAttributes::kDirectional) {
            // An arrow to where it shines.
            Matrix44 shaft = GetObjectPlacement(object, 1), tip = shaft;
            shaft.Scale(0.1f, 0.1f, -0.7f);
            DrawMesh(kCylinderMesh, material, opacity, shaft);
            tip.Translate({0, 0, -0.7f});
            tip.Scale(0.2f, 0.2f, -0.3f);
            DrawMesh(kConeMesh, material, opacity, tip);
        }
    });
}

void RendererEditionManager::DrawSfxObjects() {
    DrawObjects(Object::kTypeSfx, [this](const Object& object) {
        const ObjectSfxAttributes& sfx = *object.GetSfxAttributes();
        for (uint32_t i = 0; const auto* emitter = sfx.GetParticleEmitter(i); ++i)
            DrawParticleEmitter(object, *emitter);
        for (uint32_t i = 0; const GFXPolygonTrailInstance* trail = sfx.GetPolygonTrail(i); ++i) {
            const Vector3 from = GetGlobalPoint(object, trail->anchors[0]);
            const Vector3 to = GetGlobalPoint(object, trail->anchors[1]);
            DrawMesh(kLineMesh, Flat(kBlue), GetOpacity(object), GetPlacement(from, {}, to - from));
        }
    });
}

void RendererEditionManager::DrawParticleEmitter(const Object& object,
                                                 const GFXParticleSystemInstance& emitter) {
    const GFXParticleSystem* system = emitter.GetParticleSystem();
    if (!system) return;
    const uint8_t opacity = GetOpacity(object);
    const Vector3 position = GetGlobalPoint(object, emitter.translation);
    DrawThreeCircles(position, {0.1f, 0.1f, 0.1f}, Flat(kBlue), opacity);

    const Quaternion rotation =
        object.GetTransform().ComputeGlobalRotation() * emitter.rotation.GetConjugate();
    const Vector3 radii = object.GetTransform().GetScale() * system->emitterParameters[1];
    switch (system->emitterType) {
        case GFXParticleSystem::kCone: {
            constexpr float kWidest = 100;
            const float width = std::min(std::tan(system->emitterParameters[0]), kWidest);
            Matrix44 placement = GetPlacement(position, rotation, {width, width, 1});
            placement.Translate({0, 0, -1});
            DrawMesh(kConeMesh, Flat(kBlue), opacity / 4, placement);
            break;
        }
        case GFXParticleSystem::kDisc:
        case GFXParticleSystem::kCircle:
            DrawMesh(kCircleMesh, Flat(kBlue), opacity, GetPlacement(position, rotation, radii));
            break;
        case GFXParticleSystem::kSphere:
            DrawThreeCircles(position, radii, Flat(kBlue), opacity);
            break;
        default:
            break;
    }
}

void RendererEditionManager::DrawSensorObjects() {
    DrawObjects(Object::kTypeSensor, [this](const Object& object) {
        const ObjectSensorAttributes& sensors = *object.GetSensorAttributes();
        for (uint32_t i = 0; i < sensors.GetSensors().GetCount(); ++i) {
            if (!DrawSensor(object, i)) break;
        }
    });
}

bool RendererEditionManager::DrawSensor(const Object& object, uint32_t index) {
    const ObjectSensorAttributes& sensors = *object.GetSensorAttributes();
    const bool isActive = sensors.GetSensors()[index].isActive;
    const Transform& transform = object.GetTransform();
    switch (sensors.GetSensors()[index].shape) {
        case kSensorShapeSphere: {
            const Sphere sphere = sensors.GetSensorSphereAt(index);
            const Vector3 radii = Vector3(1, 1, 1) * sphere.radius;
            DrawThreeCircles(sphere.center, radii, Flat(kPurple), GetOpacity(object));
            if (isActive)
                DrawMesh(kSphereMesh, Flat(kPurple), kBodyOpacity, GetPlacement(sphere.center, {}, radii));
            return true;
        }
        case kSensorShapeBox: {
            const Box box = sensors.GetSensorLocalBoxScaledAt(index);
            Vector3 center = box.GetCenter();
            transform.LocalToGlobal(center, true, true, false, true);
            const Matrix44 placement =
                GetPlacement(center, transform.ComputeGlobalRotation(), box.max - box.min);
            Vector3 corners[8];
            for (int i = 0; i < 8; ++i)
                corners[i] = placement.TransformVector34(Box::Around({}, 0.5f).GetCorner(i));
            QueryBoxEdges(corners, GetColor(object, 0xFF00FFFF));
            if (isActive) DrawMesh(kBoxMesh, Flat(kPurple), kBodyOpacity, placement);
            return true;
        }
        case kSensorShapeCylinder: {
            const Cylinder cylinder = sensors.GetSensorCylinder();
            const Vector3 size = {cylinder.radius, cylinder.radius, transform.GetScale().z};
            DrawMesh(kCylinderMesh, Flat(kPurple), GetOpacity(object),
                     GetPlacement(cylinder.start, transform.ComputeGlobalRotation(), size));
            return true;
        }
    }
    return false;
}

void RendererEditionManager::DrawColliderObjects() {
    DrawObjects(Object::kTypeCollider, [this](const Object& object) { DrawColliderObject(object); });
}

void RendererEditionManager::DrawColliderObject(const Object& object) {
    SetupDefaultLight(GFXColor(0x302020FF));
    const ObjectColliderAttributes* collider = object.GetColliderAttributes();
    DrawShapeObjectGeometry(*m_camera, object,
                            {.color = GFXColor(0x804040FF),
                             .isWireframe = collider && !collider->AreSceneStaticGeomsEnabled(),
                             .isLit = true,
                             .depthBias = 3});
}

void RendererEditionManager::DrawReflectorObjects() {
    DrawObjects(Object::kTypeReflector, [this](const Object& object) {
        const Vector3& scale = object.GetTransform().GetScale();
        Vector3 corners[4];
        for (int i = 0; i < 4; ++i) {
            const Vector3 corner = {i < 2 ? -scale.x : scale.x, i % 3 == 0 ? -scale.y : scale.y, 0};
            corners[i] = object.GetTransform().GetGlobalMatrix().TransformVector34(corner);
        }
        QueryOutline(corners, GetColor(object, 0x2020FFFF));
    });
}

void RendererEditionManager::DrawOccluderObjects() {
    DrawObjects(Object::kTypeOccluder, [this](const Object& object) {
        const bool isSelected = SceneEditionManager::IsObjectSelected(&object);
        for (const ObjectOccluderAttributes::Triangle& triangle :
             object.GetOccluderAttributes()->GetTriangles()) {
            Vector3 corners[3];
            for (int i = 0; i < 3; ++i)
                corners[i] = object.GetTransform().GetGlobalMatrix().TransformVector34(triangle.corners[i]);
            QueryOutline(corners, GFXColor(isSelected ? 0xFF00FFFF : 0x640064FF));
        }
    });
}

void RendererEditionManager::DrawProjectorObjects() {
    DrawObjects(Object::kTypeProjector, [this](const Object& object) {
        Vector3 corners[8];
        if (!object.GetProjectorAttributes()->GetFrustum().GetCorners(corners)) return;
        const GFXColor color = GetColor(object, 0x20FF20FF);
        const Vector3 position = object.GetTransform().ComputeGlobalTranslation();
        for (int i = 0; i < 4; ++i)
            QueryDraw3DLine(position, Vector3::Interpolate(position, corners[i], 0.5f), color);
        QueryBoxEdges(corners, color);
    });
}

}  // namespace Corvane::EngineCore
