#pragma once

#include <map>
#include <span>
#include <vector>

#include "EngineCore/EditionTools/SceneEditionManager.h"
#include "EngineCore/HighLevel/Rendering/Renderer.h"
#include "EngineCore/HighLevel/Rendering/RendererOverlay.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXLine.h"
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

    /// How the mesh of an object is drawn without its materials.
    struct Look {
        GFXColor color = {};
        bool isWireframe = false;
        bool hasVertexColors = false;  ///< in place of the one above, whose alpha stays
        bool isLit = false;
        bool isHalfDetailed = false;
        bool writesDepth = false;
        float depthBias = 0;
        GFXVertexBuffer* vertexColors = nullptr;  ///< null for those that the object has
    };

    static RendererOverlay* Create(Renderer& renderer) { return new RendererEditionManager(renderer); }
    explicit RendererEditionManager(Renderer& renderer);
    ~RendererEditionManager() override;

    bool DrawGrid(const Scene& scene) override;
    void DrawPlainShapes(const RendererView& view) override;
    bool Draw(const Scene& scene, const Object& camera) override;
    void EmptyQueries() override;

    void DrawShapeObjectGeometry(const Object& camera, const Object& object, const Look& look);

    /// Called in each `Draw` before the queries are drawn, the highest priority first.
    void RegisterPrepareDrawCallback(PrepareDrawCallback callback, void* userData, uint8_t priority);
    void UnregisterPrepareDrawCallback(PrepareDrawCallback callback, void* userData);

    // What the frame shows, and then forgets. These give the query's place in its list.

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
    /// The pieces that everything here is put together from. They have a size of 1, or a radius.
    enum Mesh : uint8_t {
        kBoxMesh,
        kBoxCornersMesh,
        kCameraMesh,  ///< in several subsets
        kSphereMesh,
        kCircleMesh,    ///< in the x-y plane
        kLineMesh,      ///< from (0, 0, 0) to (1, 1, 1)
        kCylinderMesh,  ///< along the z axis, as what follows
        kConeMesh,
        // Two subsets: the shaft and the tip.
        kArrowMesh,
        kScaleHandleMesh,
        kRotationHandleMesh,
        kMeshCount,
    };
    /// Pairs: the first one is shaded, the second one flat.
    enum Material : uint8_t {
        kRed = 0,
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
        kShapeMaterial,
        kMaterialCount,
    };
    static constexpr Material Flat(Material color) { return Material(color + 1); }

    /// What is drawn at a place, or between two.
    struct DrawQuery {
        Mesh mesh;  ///< `kMeshCount` for what isn't drawn
        GFXColor color;
        Place place;
        Place end = Vector3();
        Vector3 size = {1, 1, 1};
        Quaternion rotation = {};
    };
    /// A rectangle, or a text in one.
    struct DrawQuery2D {
        GFXColor color;
        Vector2 min;
        Vector2 max;
        bool isText = false;
        String text = {};
    };
    struct PrepareDrawCallbackInfo {
        PrepareDrawCallback callback;
        void* userData;
        uint8_t priority;
    };

    /// The edges of triangles, each once.
    struct Edges {
        Ref<GFXVertexBuffer> vertices;
        Ref<GFXIndexBuffer> triangles;  ///< null when the vertices are in their order
        std::pair<uint32_t, uint32_t> revisions;
        Ref<GFXIndexBuffer> lines;
        /// In place of the indices, of which only small ones can be drawn.
        Ref<GFXVertexBuffer> lineVertices;
    };

    void CreateInternalResources();
    void DrawSelectedObjects();
    void DrawQueries3D();
    void DrawQueries2D();
    void ProcessDrawQuery(const DrawQuery& query);
    void DrawLines();
    const Edges* FindEdges(const GFXMeshSubset& subset, GFXIndexBuffer* triangles);

    // Steps that many overlays share.

    /// Colours, and depths that are tested but not written; no lights.
    void SetupOverlayState();
    /// One white light, which comes from behind the viewer, and this one from all sides.
    void SetupDefaultLight(GFXColor ambientColor = GFXColor(0x000000FF));
    /// The shaded materials need a light.
    void DrawMesh(Mesh mesh, Material material, uint8_t opacity, const Matrix44& placement,
                  uint32_t subset = 0);
    static Matrix44 GetPlacement(const Vector3& position, const Quaternion& rotation, const Vector3& scale);
    /// Around the axes of the world.
    void DrawThreeCircles(const Vector3& center, const Vector3& radii, Material material, uint8_t opacity);
    /// Whether the frame's camera sees it.
    bool IsInFrustum(const Object& object) const;

    // Handles of tools.

    /// Where they stand, and what can be done with them.
    struct Handles {
        Vector3 position;
        Quaternion rotation;
        float scale = 1;
        uint8_t selectedAxis = SceneEditionManager::kNoAxis;
        bool isEnabled[3] = {true, true, true};
    };
    void DrawTool();
    void DrawTranslationTool(const Handles& handles);
    void DrawScaleTool(const Handles& handles);
    void DrawRotationTool(const Handles& handles);
    void DrawGravityTool(const Handles& handles);
    void DrawHandle(const Handles& handles, int axis, Mesh mesh, float thickness);

    // Queries that many overlays share.

    static constexpr GFXColor kAxisColors[] = {GFXColor(0xFF0000FF), GFXColor(0x00FF00FF),
                                               GFXColor(0x0000FFFF)};

    /// Lines from each point to the next one, and from the last one to the first.
    void QueryOutline(std::span<const Vector3> points, GFXColor color);
    /// The corners are in the order of `Box::GetCorner`.
    void QueryBoxEdges(const Vector3 (&corners)[8], GFXColor color);
    /// The place on the screen, of which the picture may be a part.
    Vector2 Project(const Vector3& point) const;
    /// A text at a point in the world. False when the point isn't on the screen.
    bool QueryLabel(const String& text, const Vector3& point);

    // Objects, each kind by its display filter.

    /// Calls a function for each object of a type that the camera sees, if the editor shows that type.
    template <typename Draw>
    void DrawObjects(Object::Type type, Draw draw);
    void DrawColliderObjects();
    void DrawReflectorObjects();
    void DrawCameraObjects();
    void DrawHelperObjects();
    void DrawLightObjects();
    void DrawSensorObjects();
    void DrawGroupObjects();
    void DrawOccluderObjects();
    void DrawSfxObjects();
    void DrawProjectorObjects();
    void DrawColliderObject(const Object& object);
    /// False for a shape that nobody knows.
    bool DrawSensor(const Object& object, uint32_t index);
    void DrawParticleEmitter(const Object& object, const GFXParticleSystemInstance& emitter);

    // Selected objects.

    void DrawObjectBoundingSphere(const Object& object);
    void DrawObjectBoundingBoxes(const Object& object);
    void DrawObjectSkeleton(const Object& object);
    void DrawObjectRigidBody(const Object& object);
    void DrawObject3DSoundAttenuation(const Object& object);

    // What belongs to the scene as a whole.

    void DrawNavMesh();
    void DrawObjectNavPath(const Object& object);
    void DrawSectors();
    void DrawTerrainGizmos();
    void DrawMaterialMasks(const Terrain& terrain);
    void DrawMaterialMask(const TerrainChunk& chunk, const TerrainMaskMap& mask);
    void DrawRoad(const Curve3& road, float width);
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
    const Object* m_camera = nullptr;
    SceneEditionManager* m_edition = nullptr;

    Ref<GFXMesh> m_meshes[kMeshCount];
    Ref<GFXMaterial> m_materials[kMaterialCount];
    Ref<GFXVertexBuffer> m_maskColors;  ///< of a chunk of land
    GFXLight m_defaultLight;
    std::vector<DrawQuery> m_queries3D;
    std::vector<DrawQuery2D> m_queries2D;
    std::vector<GFXLine> m_lines;
    std::vector<PrepareDrawCallbackInfo> m_prepareDrawCallbacks;
    std::map<std::pair<const GFXVertexBuffer*, const GFXIndexBuffer*>, Edges> m_edges;
};

}  // namespace Corvane::EngineCore
