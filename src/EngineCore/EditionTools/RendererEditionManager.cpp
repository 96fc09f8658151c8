#include "EngineCore/EditionTools/RendererEditionManager.h"

#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"
#include "EngineCore/LowLevel/Graphics/GFXMeshGenerator.h"

namespace Corvane::EngineCore {

bool RendererEditionManager::Draw(const Scene& scene, const Object& camera) {
    if (m_renderer.GetDisplayMode() == Renderer::kWithoutOverlay) return false;
    m_scene = &scene;
    m_camera = &camera;
    m_edition = SceneEditionManager::Get(&scene);
    if (!m_edition) return false;
    // What is asked for from here on is there for this picture alone: another eye has its own.
    const size_t count3D = m_queries3D.size(), count2D = m_queries2D.size();

    DrawColliderObjects();
    DrawReflectorObjects();
    DrawNavMesh();
    DrawTerrainGizmos();
    SetupOverlayState();
    if (const Object* preview = m_edition->GetTemporaryPreviewObject()) DrawColliderObject(*preview);
    DrawCameraObjects();
    DrawHelperObjects();
    DrawLightObjects();
    DrawSensorObjects();
    DrawGroupObjects();
    DrawOccluderObjects();
    DrawSfxObjects();
    DrawProjectorObjects();
    DrawSelectedObjects();

    // By index, as they may come and go while they are called.
    for (size_t i = 0; i < m_prepareDrawCallbacks.size(); ++i) {
        const PrepareDrawCallbackInfo info = m_prepareDrawCallbacks[i];
        if (info.callback) info.callback(this, info.userData);
    }
    DrawSectors();
    DrawObjectTags();
    DrawMeasureDistance();
    DrawPaintTool();

    // The tool's handles hide everything else, so they come last of all that lies in the world.
    DrawQueries3D();
    DrawTool();
    m_device.RemoveAllLights();
    DrawQueries2D();
    DrawSelectionRectangle();
    DrawInfoBox();
    DrawBottomLeftAxis();
    const auto forget = [](auto& queries, size_t count) {
        if (queries.size() > count) queries.erase(queries.begin() + ptrdiff_t(count), queries.end());
    };
    forget(m_queries3D, count3D);
    forget(m_queries2D, count2D);
    return true;
}

void RendererEditionManager::DrawSelectedObjects() {
    using Filter = SceneEditionManager::DisplayFilter;
    constexpr uint32_t kSkeletons = Filter::kDisplayFilterSkeletons | Filter::kDisplayFilterSkeletonJoints;
    const Object* last = m_edition->GetLastSelectedObject(Object::kTypeAny, false);
    SetupOverlayState();
    for (Object* object = m_edition->GetFirstSelectedObject(Object::kTypeAny, false); object;
         object = m_edition->GetNextSelectedObject(object, Object::kTypeAny, false)) {
        if (object->HasType(Object::kTypeShape) && IsInFrustum(*object)) {
            const uint32_t color = m_edition->isSelectionGrayed ? 0x44444444
                                   : object == last             ? 0x218851FF
                                                                : 0xFFFFFFFF;
            DrawShapeObjectGeometry(*m_camera, *object,
                                    {.color = GFXColor(color), .isWireframe = true, .depthBias = 3});
        }
        if (m_edition->TestDisplayFilter(Filter::kDisplayFilterBoundingVolumes)) {
            DrawObjectBoundingSphere(*object);
            DrawObjectBoundingBoxes(*object);
        }
        if (m_edition->TestDisplayFilter(kSkeletons)) DrawObjectSkeleton(*object);
        DrawObjectRigidBody(*object);
        DrawObject3DSoundAttenuation(*object);
    }
}

RendererEditionManager::RendererEditionManager(Renderer& renderer)
    : m_renderer(renderer), m_device(*GFXDevice::GetInstance()) {
    CreateInternalResources();
}

RendererEditionManager::~RendererEditionManager() = default;

void RendererEditionManager::CreateInternalResources() {
    using Generator = GFXMeshGenerator;
    constexpr Vector3 kOrigin, kZ = {0, 0, 1}, kCube = {1, 1, 1};
    for (Ref<GFXMesh>& mesh : m_meshes) {
        mesh = GFXMesh::Create();
        if (!mesh) return;
    }
    const auto add = [this](Mesh mesh) { return m_meshes[mesh]->CreateSubset(); };
    Generator::GenerateBox(add(kBoxMesh), kCube, kOrigin);
    Generator::GenerateBoxCorners(add(kBoxCornersMesh), kCube, kOrigin);
    Generator::GenerateCameraGizmo(m_meshes[kCameraMesh]);
    Generator::GenerateSphere(add(kSphereMesh), kOrigin, 1, 20);
    Generator::GenerateCircle(add(kCircleMesh), 1);
    Generator::GenerateLine(add(kLineMesh));
    Generator::GenerateCylinder(add(kCylinderMesh), 1, 1, kZ, kOrigin, 8, 2, true, true);
    Generator::GenerateCone(add(kConeMesh), 1, 1, kZ, kOrigin, 6, 1, true);
    // These are drawn at a tenth of their width.
    Generator::GenerateCylinder(add(kArrowMesh), 0.05f, 0.7f, kZ, kOrigin, 8, 2, true, true);
    Generator::GenerateCone(add(kArrowMesh), 0.8f, 0.3f, kZ, {0, 0, 0.7f}, 6, 1, true);
    Generator::GenerateCylinder(add(kScaleHandleMesh), 0.05f, 0.8f, kZ, kOrigin, 8, 2, true, true);
    Generator::GenerateBox(add(kScaleHandleMesh), {1.5f, 1.5f, 0.15f}, {0, 0, 0.8f});
    Generator::GenerateCylinder(add(kRotationHandleMesh), 0.005f, 0.8f, kZ, kOrigin, 8, 2, true, true);
    Generator::GenerateSphere(add(kRotationHandleMesh), {0, 0, 0.8f}, 0.1f, 20);
    for (GFXMesh* mesh : m_meshes) mesh->Optimize();

    constexpr GFXColor kOpaqueBlack(0x000000FF);
    // In the order of the pairs.
    constexpr uint32_t kColors[] = {0x800000FF, 0x008000FF, 0x000080FF, 0x808000FF, 0x008080FF,
                                    0x804000FF, 0x800080FF, 0x808080FF, 0x404040FF};
    for (uint32_t i = 0; i < kMaterialCount; ++i) {
        GFXMaterial* const material = m_materials[i] = GFXMaterial::Create();
        if (!material) return;
        material->emissive = material->ambient = material->diffuse = material->specular = kOpaqueBlack;
        if (i < 2 * std::size(kColors))
            (i % 2 ? material->emissive : material->diffuse) = GFXColor(kColors[i / 2]);
    }
}

void RendererEditionManager::SetupOverlayState() {
    m_device.SetColorBufferAccess(true);
    m_device.SetDepthBufferAccess(true, false);
    m_device.RemoveAllLights();
    m_device.SetAmbientColor(GFXColor(0x000000FF));
}

void RendererEditionManager::SetupDefaultLight(GFXColor ambientColor) {
    const Transform& eye = m_camera->GetTransform();
    const Vector3 fromSide = (eye.GetXAxis(Space::kGlobal) + eye.GetYAxis(Space::kGlobal)) * 0.5f;
    m_defaultLight = {.type = GFXLight::kDirectional,
                      .vector = (eye.GetDirection(Space::kGlobal) - fromSide).Normalize(),
                      .color = GFXColor(0xFFFFFFFF)};
    m_device.RemoveAllLights();
    m_device.AddLight(&m_defaultLight);
    m_device.SetAmbientColor(ambientColor);
}

Matrix44 RendererEditionManager::GetPlacement(const Vector3& position, const Quaternion& rotation,
                                              const Vector3& scale) {
    Matrix44 placement;
    placement.CreateTransfo(position, rotation, scale);
    return placement;
}

void RendererEditionManager::DrawMesh(Mesh mesh, Material material, uint8_t opacity,
                                      const Matrix44& placement, uint32_t subset) {
    const GFXMeshSubset* geometry = m_meshes[mesh] ? m_meshes[mesh]->GetSubset(subset) : nullptr;
    if (!geometry) return;
    m_device.SetModelMatrix(placement);
    m_device.SetPrimitiveType(geometry->primitiveType);
    m_device.SetVertexSource(geometry->GetVB());
    m_device.SetIndexSource(geometry->GetIB());
    m_device.SetColorSource(nullptr);
    m_device.Draw({.material = m_materials[material], .opacity = opacity / 255.f});
}

void RendererEditionManager::DrawThreeCircles(const Vector3& center, const Vector3& radii, Material material,
                                              uint8_t opacity) {
    Quaternion aroundX, aroundY;
    aroundX.SetAxisAngle({1, 0, 0}, Math::kPi / 2);
    aroundY.SetAxisAngle({0, -1, 0}, Math::kPi / 2);
    for (const Quaternion& rotation : {aroundY, aroundX, Quaternion()})
        DrawMesh(kCircleMesh, material, opacity, GetPlacement(center, rotation, radii));
}

bool RendererEditionManager::IsInFrustum(const Object& object) const {
    return object.IsInFrustum(m_camera->GetCameraAttributes()->GetFrustum());
}

}  // namespace Corvane::EngineCore
