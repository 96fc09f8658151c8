#pragma once

#include <vector>

#include "EngineCore/EditionTools/SceneEditionManager.h"
#include "EngineCore/HighLevel/Rendering/Renderer.h"
#include "EngineCore/HighLevel/Rendering/RendererOverlay.h"
#include "EngineCore/LowLevel/Graphics/GFXMaterial.h"
#include "EngineCore/LowLevel/Graphics/GFXMesh.h"

namespace Corvane::EngineCore {

/// Draws what an editor shows over a scene: objects that have no picture of their own, what is selected, the
/// handles of tools, and whatever else is asked for during the frame.
///
/// `Draw` is a frame. Begin to read there.
class RendererEditionManager final : public RendererOverlay, public Allocated<Memory::kGeneral> {
public:
    using PrepareDrawCallback = void (*)(RendererEditionManager*, void* userData);
    /// A place in the world: a point, or wherever an object is when it is drawn.
    struct Place {
        Vector3 point;
        Ref<Object> object;

        Place(const Vector3& point) : point(point) {}
        Place(Object* object) : object(object) {}
        Vector3 Get() const;
    };

    static RendererOverlay* Create(Renderer& renderer) { return new RendererEditionManager(renderer); }
    explicit RendererEditionManager(Renderer& renderer);
    ~RendererEditionManager() override;

    bool DrawGrid(const Scene& scene) override;
    bool Draw(const Scene& scene, const Object& camera) override;

    /// Called in each `Draw` before the queries are drawn, the highest priority first.
    void RegisterPrepareDrawCallback(PrepareDrawCallback callback, void* userData, uint8_t priority);
    void UnregisterPrepareDrawCallback(PrepareDrawCallback callback, void* userData);

    // What the next `Draw` shows, and then forgets. These give the query's place in its list.

    uint32_t QueryDraw3DLine(const Place& from, const Place& to, GFXColor color);
    /// Faces are accepted, and not drawn.
    uint32_t QueryDraw3DFace(const Vector3& a, const Vector3& b, const Vector3& c, GFXColor color);
    uint32_t QueryDraw3DCircle(const Place& center, const Vector3& normal, float radius, GFXColor color);
    uint32_t QueryDraw3DSphere(const Place& center, float radius, GFXColor color);
    uint32_t QueryDraw3DCylinder(const Place& from, const Place& to, float radius, GFXColor color);
    uint32_t QueryDraw3DBox(const Vector3& center, const Quaternion& rotation, const Vector3& size,
                            GFXColor color);
    uint32_t QueryDraw3DBoxCorners(const Vector3& center, const Quaternion& rotation, const Vector3& size,
                                   GFXColor color);
    uint32_t QueryDraw3DAABox(const Vector3& min, const Vector3& max, GFXColor color);
    uint32_t QueryDraw3DAABoxCorners(const Vector3& min, const Vector3& max, GFXColor color);
    // On the screen, from -1 to 1.
    uint32_t QueryDraw2DRectangle(const Vector2& start, const Vector2& end, GFXColor color);
    uint32_t QueryDraw2DText(const String& text, const Vector2& position, float size, GFXColor color);
    uint32_t QueryDraw2DValueFloat(float value, const Vector2& position, float size, GFXColor color);
    uint32_t QueryDraw2DValueU32(uint32_t value, const Vector2& position, float size, GFXColor color);
    uint32_t QueryDraw2DValueS32(int32_t value, const Vector2& position, float size, GFXColor color);
    uint32_t QueryDraw2DValueVector2(const Vector2& value, const Vector2& position, float size,
                                     GFXColor color);
    uint32_t QueryDraw2DValueVector3(const Vector3& value, const Vector2& position, float size,
                                     GFXColor color);

    /// The size in the world that something at a point must have to look equally large from everywhere.
    static float ComputeGlobalSize(const Object& camera, const Vector3& point, float size);

private:
    /// The pieces that everything here is put together from.
    enum Mesh : uint8_t {
        kBoxMesh,
        kCameraMesh,
        kCentredBoxMesh,
        kArrowMesh,
        kConeDownMesh,
        kSphereMesh,
        kScaleHandleMesh,
        kRotationHandleMesh,
        kCircleMesh,
        kLineMesh,
        kCylinderMesh,
        kDiskMesh,
        kConeMesh,
        kQueryBoxMesh,
        kBoxCornersMesh,
        kPyramidMesh,
        kMeshCount,
    };
    /// Pairs: the first one is shaded, the second one flat.
    enum Material : uint8_t {
        kRed,
        kGreen = 2,
        kBlue = 4,
        kYellow = 6,
        kCyan = 8,
        kOrange = 10,
        kPurple = 12,
        kGray = 14,
        kDarkGray = 16,
        kBlack = 18,
        kQueryMaterial,
        kMaterialCount,
    };
    static constexpr Material Flat(Material color) { return Material(color + 1); }

    struct DrawQuery;
    struct PrepareDrawCallbackInfo {
        PrepareDrawCallback callback;
        void* userData;
        uint8_t priority;
    };

    void CreateInternalResources();
    void SetupDefaultLight();
    void ProcessDrawQuery(const DrawQuery& query);

    // Steps that many overlays share.

    /// Colours, and depths that are tested but not written; no lights, no skinning, no fog.
    void SetupOverlayState();
    void DrawMesh(Mesh mesh, uint32_t subset, Material material, uint8_t opacity, const Matrix44& transform);
    void DrawThreeCircles(const Vector3& center, const Vector3& radii, Material material, uint8_t opacity);

    // Handles of tools.

    void DrawTool(SceneEditionManager& edition);
    void DrawTranslationTool(const Vector3& position, const Quaternion& rotation, float scale,
                             uint8_t selectedAxis, bool xEnabled, bool yEnabled, bool zEnabled);
    void DrawScaleTool(const Vector3& position, const Quaternion& rotation, float scale, uint8_t selectedAxis,
                       bool xEnabled, bool yEnabled, bool zEnabled);
    void DrawRotationTool(const Vector3& position, const Quaternion& rotation, float scale,
                          uint8_t selectedAxis, bool xEnabled, bool yEnabled, bool zEnabled);
    void DrawGravityTool(const Vector3& position, const Quaternion& rotation, float scale,
                         uint8_t selectedAxis, bool xEnabled, bool yEnabled, bool zEnabled);

    // Objects, each kind by its display filter.

    void DrawColliderObjects(const Object& camera);
    void DrawReflectorObjects();
    void DrawCameraObjects();
    void DrawHelperObjects();
    void DrawLightObjects();
    void DrawSensorObjects();
    void DrawGroupObjects();
    void DrawOccluderObjects();
    void DrawSfxObjects();
    void DrawProjectorObjects();
    void DrawColliderObject(const Object& camera, Object& object);

    // Selected objects.

    void DrawObjectBoundingSphere(Object& object);
    void DrawObjectBoundingBoxes(Object& object);
    void DrawObjectSkeleton(Object& object);
    void DrawObjectRigidBody(Object& object);
    void DrawObject3DSoundAttenuation(Object& object);

    // What belongs to the scene as a whole.

    void DrawNavMesh();
    void DrawObjectNavPath(Object& object);
    void DrawSectors();
    void DrawTerrainGizmos();
    void DrawObjectTags();
    void DrawBottomLeftAxis();

    // What the tools tell.

    void DrawMeasureDistance();
    void DrawPaintTool();
    void DrawSelectionRectangle();
    void DrawInfoBox();

    Renderer& m_renderer;
    GFXDevice& m_device;
    /// Those of the frame that is drawn.
    const Scene* m_scene = nullptr;
    SceneEditionManager* m_edition = nullptr;

    Ref<GFXMesh> m_meshes[kMeshCount];
    Ref<GFXMaterial> m_materials[kMaterialCount];
    Array<Ref<GFXVertexBuffer>> m_terrainMaskBuffers;
    GFXLight m_defaultLight;
    std::vector<DrawQuery> m_queries3D;
    std::vector<DrawQuery> m_queries2D;
    std::vector<PrepareDrawCallbackInfo> m_prepareDrawCallbacks;
};

}  // namespace Corvane::EngineCore
