#pragma once

#include <unordered_map>
#include <vector>

#include "EngineCore/EditionLevel/ObjectEditionData.h"
#include "EngineCore/HighLevel/Object/Object.h"
#include "EngineCore/HighLevel/Scene/ScenePart.h"
#include "EngineCore/HighLevel/Terrain/Terrain.h"
#include "EngineCore/LowLevel/Core/Ray3.h"
#include "EngineCore/LowLevel/Graphics/GFXVertexBuffer.h"

namespace Corvane::EngineCore {

class GFXMaterial;
class GFXMesh;
class GFXParticleSystemInstance;

/// What an editor knows of a scene beside the scene itself: what is selected, the layers of objects, the tool
/// in the user's hand and what the mouse points at.
class SceneEditionManager final : public ScenePart, public Allocated<Memory::kGeneral> {
public:
    static constexpr uint32_t kNone = 0xFFFFFFFF;

    enum ToolMode : uint32_t { kNoTool, kTranslation, kRotation, kScale };
    enum ToolOption : uint32_t { kPlainTool, kGravityTool };
    /// What a translation goes along.
    enum TranslationToolAxisMode : uint32_t { kWorldAxes, kObjectAxes };
    enum TranslationToolSnapMode : uint32_t { kNoSnap };
    /// Of the handles that the mouse can hold.
    enum Axis : uint8_t { kNoAxis, kAxisX, kAxisY, kAxisZ, kAllAxes };
    enum GroupMode : uint32_t { kWholeGroups, kSingleObjects };
    enum SelectionMode : uint32_t { kSelectOne, kSelectInRectangle };
    enum MeasureMode : uint32_t { kNoMeasure, kMeasureDistance };
    enum PaintMode : uint32_t { kNoPaint, kPaintSphere, kPaintCircles, kPaintCirclesToo, kPaintMaterialMask };
    enum SelectionPattern : uint32_t {
        kNothingSelected,
        kOneSelected,
        kGroupSelected,  ///< and nothing but what descends from it
        kManySelected,
        kMainObjectSelected,
        kAnyGroupSelected,
    };
    /// What picking and the rectangle act on.
    enum SelectionFilter : uint32_t {
        kSelectAll,
        kSelectCameras,
        kSelectGroups,
        kSelectLights,
        kSelectSfx,
        kSelectShapes,
        kSelectSensors,
        kSelectOccluders,
        kSelectNavigationNodes = 10,
        kSelectTerrainChunks = 12,
        kSelectTerrainRoadPoints = 13,
        kSelectFaces = 14,  ///< of the preview object
    };
    /// What is drawn over the scene. The bits of objects' types stand one place higher than in
    /// `Object::Type`.
    enum DisplayFilter : uint32_t {
        kDisplayFilterHelpers = 0x000001,
        kDisplayFilterCameras = 0x000002,
        kDisplayFilterGroups = 0x000004,
        kDisplayFilterLights = 0x000008,
        kDisplayFilterSfx = 0x000010,
        kDisplayFilterShapes = 0x000020,
        kDisplayFilterSensors = 0x000040,
        kDisplayFilterOccluders = 0x000080,
        kDisplayFilterColliders = 0x000100,
        kDisplayFilterReflectors = 0x000200,
        kDisplayFilterProjectors = 0x000400,
        kDisplayFilterNavigation = 0x001000,
        kDisplayFilterSkeletons = 0x002000,
        kDisplayFilterSkeletonJoints = 0x004000,
        kDisplayFilterBoundingVolumes = 0x008000,
        kDisplayFilterGrid = 0x020000,
        kDisplayFilterGridAxes = 0x040000,
        kDisplayFilterSectors = 0x080000,
        kDisplayFilterTags = 0x100000,
        kDisplayFilterBottomLeftAxis = 0x200000,
    };

    struct Layer {
        enum Flags : uint32_t { kHidden = 0x1, kFrozen = 0x2 };
        uint32_t id;  ///< stays the same while others come and go
        String name;
        GFXColor color;
        uint32_t flags = 0;
        Array<Object*> objects;
    };

    struct Grid {
        float cellSize = 1;
        uint32_t cellCount = 20;
    };

    /// How light maps and the land's shades are computed.
    struct Prelighting {
        float clipDistance = 10;
        GFXColor skylightColor;
        bool useBackfaceRayCasting = true;
        bool useAmbientOcclusion = false;
        uint16_t ambientOcclusionQuality = 50;
        float ambientOcclusionSurfaceOffset = 0.01f;
        float ambientOcclusionAmount = 0.5f;
        float ambientOcclusionDistance = 10;
        bool ambientOcclusionUseDistanceAttenuation = false;
        uint8_t lightmapResolution = 5;
        uint8_t lightmapCompression = 1;
        uint8_t lightmapSubsampling = 2;
        bool lightmapUseQuantizer = true;
        uint8_t lightmapQuantizerDecimals = 3;
        bool lightmapUseBlur = false;
        float lightmapSurfaceOffset = 0.01f;
        float terrainAmbientOcclusionAmount = 0;
        float terrainAmbientOcclusionDistance = 10;
    };

    /// What the mouse's ray met last.
    struct Picked {
        Ref<Object> object;
        Ref<GFXMaterial> material;
        GFXParticleSystemInstance* particleSystem = nullptr;
        Vector3 point;
        uint32_t meshSubset = kNone;
        uint32_t meshFace = kNone;
        uint32_t terrainChunk = kNone;
        uint32_t terrainRoadPoint = kNone;
    };

    struct PaintBrush {
        PaintMode mode = kNoPaint;
        float size = 1;
        Vector3 position;
        Vector3 normal = {0, 1, 0};
        Array<Vector3> innerCircle;
        Array<Vector3> outerCircle;
        Array<Terrain::SplatVertex> splat;
        Ref<GFXVertexBuffer> splatBuffer;  ///< for whoever draws it
    };

    struct Measure {
        MeasureMode mode = kNoMeasure;
        Vector3 start;
        Vector3 end;
    };

    /// Corners on the screen, as cameras project points.
    struct Rectangle {
        Vector2 start;
        Vector2 end;
    };

    /// Indices in the order of their selection, each once.
    class Selection {
    public:
        uint32_t GetCount() const { return uint32_t(m_places.size()); }
        /// `kNone` where there is none.
        uint32_t GetAt(uint32_t place) const { return place < GetCount() ? GetAll()[place] : kNone; }
        uint32_t GetLast() const { return GetAt(GetCount() - 1); }
        const Array<uint32_t>& GetAll() const;
        bool Contains(uint32_t index) const { return m_places.contains(index); }
        void Set(uint32_t index, bool selected);
        void Toggle(uint32_t index) { Set(index, !Contains(index)); }
        void Clear() {
            m_indices.RemoveAll(true);
            m_places.clear();
        }

    private:
        /// Some may have been deselected: they go when somebody looks, since thousands may do so one by one.
        mutable Array<uint32_t> m_indices;
        mutable std::unordered_map<uint32_t, uint32_t> m_places;  ///< of those that are selected
    };

    static std::unique_ptr<ScenePart> Create() { return std::make_unique<SceneEditionManager>(); }
    /// Null in the player.
    static SceneEditionManager* Get(const Scene* scene);

    SceneEditionManager();
    ~SceneEditionManager() override;

    // What nobody needs to be told of when it changes.

    Grid grid;
    Prelighting prelighting;
    PaintBrush paintBrush;
    Measure measure;
    Rectangle rectangle;
    Picked picked;
    String infoBoxText;
    bool isSelectionGrayed = false;
    bool isToolDisabled = false;
    TranslationToolAxisMode translationToolAxisMode = kWorldAxes;
    TranslationToolSnapMode translationToolSnapMode = kNoSnap;
    GroupMode groupMode = kWholeGroups;
    SelectionMode selectionMode = kSelectOne;
    Selection terrainChunks;
    Selection terrainModifiers;
    Selection terrainVegetationLayers;
    Selection terrainMaterialLayers;
    Selection terrainRoadLayers;
    Selection terrainRoadPoints;  ///< as `EncodeTerrainRoadPoint` makes them

    // Selected objects. Walks end at null.

    uint32_t GetSelectedObjectCount() const { return m_selectedObjects.GetCount(); }
    uint32_t SearchSelectedObjectCount(Object::Type type) const;
    bool AreAllSelectedObjectsOfClass(Object::Type type) const;
    bool IsSelectionMatchingPattern(SelectionPattern pattern) const;
    Object* GetFirstSelectedObject(Object::Type type, bool skipChildren) const;
    Object* GetLastSelectedObject(Object::Type type, bool skipChildren) const;
    Object* GetNextSelectedObject(Object* current, Object::Type type, bool skipChildren) const;
    static bool IsObjectSelected(const Object* object);
    /// While whole groups are selected, this toggles the topmost ancestor of a group's member.
    void SelectObject(Object* object, bool select);
    void ToggleObjectSelection(Object* object);
    void SetGroupSelected(Object* group, bool select);
    /// Looks at each object of the scene, or only at those in the list.
    void ClearObjectSelection(bool allObjects);
    void RebuildObjectSelectionFromScene();
    /// An object that the editor designates. While it is selected it can only be scaled.
    void SetMainObject(Object* object) {
        m_mainObject = object;
        ComputeToolConstraints();
    }
    Object* GetMainObject() const { return m_mainObject; }

    // Copies of what is selected, and objects that can come back.

    void BackupObjectSelection();
    const Array<Ref<Object>>& GetCopyBuffer() const { return m_copyBuffer; }
    void ClearObjectSelectionBackup() { m_copyBuffer.RemoveAll(true); }
    bool SetObjectAsToBeDeleted(Object* object);
    /// With its group, tag and layer. Null when there is none.
    Object* RestoreLastToBeDeletedObject();
    void ReleaseToBeDeletedObjects();

    // Navigation nodes and points of roads.

    const Selection& GetSelectedNavigationNodes() const { return m_navigationNodes; }
    void SetNavigationNodeSelected(uint32_t node, bool select);
    /// Also for whoever changes the mesh, whose nodes then get other numbers.
    void ClearNavigationNodeSelection();
    static uint32_t EncodeTerrainRoadPoint(uint32_t layer, uint32_t road, uint32_t point) {
        return point | road << 8 | layer << 20;
    }
    static void DecodeTerrainRoadPoint(uint32_t code, uint32_t& layer, uint32_t& road, uint32_t& point);
    Vector3 GetSelectedTerrainRoadPointPositionAt(uint32_t place) const;
    Vector3 GetLastSelectedTerrainRoadPointPosition() const;
    void DeleteSelectedTerrainRoadPoints();

    // Layers.

    uint16_t GetLayerCount() const { return uint16_t(m_layers.size()); }
    /// Null for an index at or past the count.
    const Layer* GetLayer(uint32_t layer) const {
        return layer < m_layers.size() ? &m_layers[layer] : nullptr;
    }
    GFXColor GetLayerColor(uint16_t layer) const;
    bool SetLayerName(uint16_t layer, const String& name);
    /// Too light or too dark colours are moved.
    bool SetLayerColor(uint16_t layer, GFXColor color);
    /// Only a note: it is the editor that makes the layer's objects invisible.
    bool SetLayerHide(uint16_t layer, bool hide);
    /// Objects of a frozen layer can't be picked.
    bool SetLayerFreeze(uint16_t layer, bool freeze);
    /// The one that new objects come into.
    void SetDefaultLayer(uint16_t layer);
    uint16_t GetDefaultLayer() const { return m_defaultLayer; }
    bool AddLayer(uint16_t& layer);
    /// Its objects go to the default layer, which can't be removed.
    void RemoveLayer(uint16_t layer);
    void RemoveAllLayers();
    void SwapLayers(uint16_t a, uint16_t b);
    uint16_t GetObjectLayer(const Object* object) const;
    bool SetObjectLayer(Object* object, uint16_t layer);
    bool IsObjectFrozen(const Object* object) const;

    // Tools.

    void SetToolMode(ToolMode mode);
    ToolMode GetToolMode() const { return m_toolMode; }
    void SetToolOption(ToolOption option);
    ToolOption GetToolOption() const { return m_toolOption; }
    Axis GetToolSelectedAxis() const { return m_toolSelectedAxis; }
    float GetToolScale() const { return m_toolScale; }
    void StartToolUsage() { m_isToolInUse = true; }
    void StopToolUsage() { m_isToolInUse = false; }
    bool IsToolInUse() const { return m_isToolInUse; }
    bool IsAxisEnabled(uint8_t axis) const;
    /// Lets the tools do everything, or nothing.
    void ResetToolConstraints(bool value);
    /// Takes from the tools what an object doesn't allow.
    void UpdateToolConstraints(const Object* object);
    /// To be called when what selected objects allow has changed.
    void ComputeToolConstraints() { m_arePermissionsCurrent = false; }

    // What the mouse does.

    void SetMouseRay(const Ray3& ray);
    const Ray3& GetMouseRay() const { return m_mouseRay; }
    const Ray3& GetPreviousMouseRay() const { return m_previousMouseRay; }
    void ComputePickedObject();
    void ComputeToolScale();
    void ComputeToolSelectedAxis();
    void ComputeToolAxisOnMouseRay();

    // The change that a tool makes when the mouse goes from one ray to another. Translations are global,
    // rotations around the object's own axes, and scales are factors. These don't add up over the steps of a
    // drag: pass its first ray each time, and apply the result to the scale that the object had then.

    Vector3 ComputeTranslationVector(const Ray3& from, const Ray3& to) const;
    Quaternion ComputeRotationQuaternion(const Ray3& from, const Ray3& to, const Vector3& unused) const;
    Vector3 ComputeScaleVector(const Ray3& from, const Ray3& to, const Vector3& uniformAxis) const;
    Vector3 ComputeGravityVector(const Ray3& from, const Ray3& to) const;

    bool ComputeSelectionBoundingBox(Box& box) const;
    bool ComputeSelectionBoundingSphere(Sphere& sphere) const;
    bool SearchCollidingObjectsInFrustum(Object::Type type, const Ray3& ray, Array<Object*>& objects) const;

    // What lies in the rectangle.

    void SelectObjectInRectangle(bool select);
    void ToggleInRectangleSelection();

    // Faces of one shape. The temporary preview object shows those that are selected.

    Object* GetPreviewObject() const { return m_previewObject; }
    Object* GetTemporaryPreviewObject() const {
        return m_previewObject ? m_temporaryPreviewObject.Get() : nullptr;
    }
    void SetTemporaryPreviewObject(Object* object);
    const Selection& GetSelectedFaces() const { return m_faces; }
    void ToggleObjectFaceSelection(uint32_t subset, uint32_t face);
    bool ExplodeMeshFromSelection(GFXMesh** rest, GFXMesh** selection, const String& restName,
                                  const String& selectionName);

    // Filters.

    void SetDisplayFilter(uint32_t filter) { m_displayFilter = filter; }
    uint32_t GetDisplayFilter() const { return m_displayFilter; }
    void AddDisplayFilter(uint32_t filter) { m_displayFilter |= filter; }
    void RemoveDisplayFilter(uint32_t filter) { m_displayFilter &= ~filter; }
    /// Whether any of these is shown.
    bool TestDisplayFilter(uint32_t filter) const { return m_displayFilter & filter; }
    bool TestObjectVisibility(const Object* object) const;
    SelectionFilter GetSelectionFilter() const { return m_selectionFilter; }
    void SetSelectionFilter(SelectionFilter filter);

    /// False without a terrain.
    bool ComputePaintBrushSplatVB(const Vector2& center, const Vector2& size);

    // As part of the scene.

    void Clear() override;
    bool Save(File& file) override;
    bool Load(File& file, uint8_t sceneVersion) override;
    bool Copy(const ScenePart& source) override;
    void OnSceneLoaded() override { RebuildObjectSelectionFromScene(); }
    void OnObjectAdded(Object* object) override;
    /// Forgets it wherever it is selected, picked or designated.
    void OnObjectRemoved(Object* object) override;

private:
    /// An object that was taken out of the scene, and where it was.
    struct DeletedObject {
        /// The object, or one of those below it.
        struct Part {
            Ref<Object> object;
            String tag;
            uint32_t layerID;  ///< `kNone` without a layer
            uint32_t placeInLayer;
        };
        std::vector<Part> parts;
        Ref<Object> parent;
        uint32_t placeInParent = kNone;
    };

    /// Only the scene's own objects tell when they go.
    bool IsOfScene(const Object* object) const {
        return object && object->GetScene() && object->GetScene() == GetScene() && object->GetEditionData();
    }
    /// Stands in the world where its source does, whatever that belongs to.
    static Ref<Object> CreateCopy(const Object& source);
    /// Keeps the list of selected objects and their flags in step.
    void SetSelected(Object* object, bool selected, bool isInGroup);
    bool IsWholeGroupSelected() const;
    uint16_t GetToolPermissions() const;
    /// Takes an object and those below it out of their layers, and notes what removing them will lose.
    void RememberParts(Object* object, std::vector<DeletedObject::Part>& parts);

    void MoveToLayer(Object* object, uint16_t layer, uint32_t place);
    /// Tells the layer's objects its number.
    void RecordLayer(uint16_t layer);
    bool SetLayerFlag(uint16_t layer, Layer::Flags flag, bool value);
    Object* FindObject(uint32_t id) const;
    /// False when they are damaged.
    bool LoadLayers(File& file);
    /// Calls a function with the number of each version of the section and the settings that came with it.
    template <typename Call>
    void ForEachStoredSetting(Call call);

    /// Null without the road or the point.
    Curve3* FindTerrainRoad(uint32_t code) const;
    void StartFaceSelection(uint32_t subset) {
        m_faces.Clear();
        m_faceSubset = subset;
    }

    Array<Object*> m_selectedObjects;
    mutable uint32_t m_selectionCursor = 0;
    Ref<Object> m_mainObject;
    Array<Ref<Object>> m_copyBuffer;
    std::vector<DeletedObject> m_deletedObjects;
    Selection m_navigationNodes;

    Ref<Object> m_previewObject;
    Ref<Object> m_temporaryPreviewObject;
    uint32_t m_faceSubset = kNone;  ///< to which the selected faces belong
    Selection m_faces;

    std::vector<Layer> m_layers;
    uint32_t m_nextLayerID = 0;
    std::vector<uint32_t> m_removedLayerIDs;
    uint16_t m_defaultLayer = 0;

    ToolMode m_toolMode = kNoTool;
    ToolOption m_toolOption = kPlainTool;
    float m_toolScale = 1;
    Axis m_toolSelectedAxis = kNoAxis;
    bool m_isToolInUse = false;
    /// What the tools may do, as `ObjectEditionData::ToolConstraints`. It is found out when somebody asks:
    /// thousands of objects may be selected one by one.
    mutable uint16_t m_toolPermissions = 0;
    mutable bool m_arePermissionsCurrent = true;
    Ray3 m_mouseRay;
    Ray3 m_previousMouseRay;

    SelectionFilter m_selectionFilter = kSelectAll;
    uint32_t m_displayFilter = 0x2627FF;
};

}  // namespace Corvane::EngineCore
