#pragma once

#include <memory>

#include "EngineCore/LowLevel/Graphics/GFXMaterialOverrides.h"
#include "EngineCore/LowLevel/Graphics/GFXMesh.h"
#include "EngineCore/LowLevel/Graphics/GFXRenderable.h"
#include "EngineCore/LowLevel/Graphics/GFXSkin.h"
#include "EngineCore/LowLevel/Graphics/GFXTexture.h"

namespace Corvane::EngineCore {

class GFXSkinningData;
struct Frustum;

/// What one object shows: a mesh, with materials, colours and a pose of the object's own.
class GFXMeshInstance : public Allocated<Memory::kMeshes>, public GFXRenderable {
public:
    using Hit = GFXMesh::Hit;

    /// Each has the bit by which files know it.
    enum Option : uint32_t {
        kIsOccluder = 1 << 0,      ///< drawn before everything else, which may then be hidden behind it
        kPointBillboard = 1 << 1,  ///< turned towards the camera
        kIsInSectors = 1 << 2,     ///< part of what divides the scene into sectors
        kAxisBillboard = 1 << 4,   ///< turned around its y axis towards the camera
    };

    GFXMeshInstance();
    GFXMeshInstance(const GFXMeshInstance&) = delete;
    GFXMeshInstance& operator=(const GFXMeshInstance&) = delete;
    ~GFXMeshInstance();

    bool HasOption(Option option) const { return m_options & option; }
    void SetOption(Option option, bool value) {
        m_options = value ? m_options | option : m_options & ~option;
    }
    bool IsBillboard() const { return m_options & (kPointBillboard | kAxisBillboard); }
    uint8_t GetOpacity() const { return m_opacity; }
    void SetOpacity(uint8_t opacity) { m_opacity = opacity; }

    GFXMesh* GetMesh() const { return m_mesh; }
    void SetMesh(GFXMesh* mesh);
    /// The pose; null for a mesh without a skeleton.
    GFXSkinningData* GetSkinningData() const { return m_skinningData.get(); }
    /// Back to the pose in which the skeleton was bound to the mesh.
    void SetInitialPose();
    /// A subset as the pose bends it, to be drawn in place of the mesh's own vertices and tangents. Null for
    /// one that doesn't bend.
    const GFXSkin* UpdateSkin(uint32_t subset);

    // What follows has an entry for each subset. It is null for none, and beyond the last one.

    uint32_t GetMaterialCount() const { return m_materials.GetCount(); }
    GFXMaterial* GetMaterial(uint32_t subset) const { return Get(m_materials, subset); }
    void SetMaterial(uint32_t subset, GFXMaterial* material) { Set(m_materials, subset, material); }
    void ClearMaterials() { m_materials.RemoveAll(false); }
    /// Whether any material casts shadows, or receives them.
    bool CastsShadows() const { return HasMaterialOption(GFXMaterial::kDynLightingShadowCaster); }
    bool ReceivesShadows() const { return HasMaterialOption(GFXMaterial::kDynLightingShadowReceiver); }

    /// What is different from a subset's material on this object alone.
    const GFXMaterialOverrides* GetOverrides(uint32_t subset) const {
        return subset < m_overrides.GetCount() ? &m_overrides[subset] : nullptr;
    }
    /// Makes what is missing. Null without memory, and for numbers that no subset can have.
    GFXMaterialOverrides* EditOverrides(uint32_t subset) { return Edit(m_overrides, subset); }
    bool HasOverrides() const { return !m_overrides.IsEmpty(); }
    void ClearOverrides() { m_overrides.RemoveAll(false); }

    /// Light that was computed before, as a colour for each vertex. Other formats than `kC` are ignored.
    GFXVertexBuffer* GetColorVB(uint32_t subset) const { return Get(m_colorVBs, subset); }
    void SetColorVB(uint32_t subset, GFXVertexBuffer* vb);
    void ClearColorVBs() { m_colorVBs.RemoveAll(true); }
    /// Or as a picture, and where each vertex lies on it. Other formats than `kT` are ignored.
    GFXVertexBuffer* GetLightMapVB(uint32_t subset) const { return Get(m_lightMapVBs, subset); }
    void SetLightMapVB(uint32_t subset, GFXVertexBuffer* vb);
    void ClearLightMapVBs() { m_lightMapVBs.RemoveAll(true); }
    GFXTexture* GetLightMapTexture() const { return m_lightMapTexture; }
    void SetLightMapTexture(GFXTexture* texture) { m_lightMapTexture = texture; }
    /// A subset's vertices together with this object's colours and places on the light map, for devices that
    /// would rather read one buffer than three. Null when it has neither, and when there can be no such
    /// buffer.
    GFXVertexBuffer* GetRuntimeInterleavedVB(uint32_t subset);

    /// From now on, only the triangles of a subset are drawn that the camera may see. False for a mesh that
    /// bends, and for a subset that can't have a culling tree.
    bool CreateRuntimeDynamicIB(uint32_t subset);
    /// Null for a subset that is always drawn whole.
    GFXIndexBuffer* GetRuntimeDynamicIB(uint32_t subset) const { return Get(m_dynamicIBs, subset); }
    /// Prepares a subset for a view, which is given in the object's space. False when the subset is not seen.
    /// One that has lost its culling tree, as scripts have changed the mesh, is drawn whole again.
    bool UpdateRuntimeDynamicIB(uint32_t subset, const Frustum& frustum);
    /// The indices to draw for a factor that is 1 up close.
    GFXIndexBuffer* ChooseIB(uint32_t subset, float lod) const;

    /// Around the mesh and its pose, in the object's space; false without a mesh.
    bool GetBoundingBox(Box& box) const;
    /// Around the mesh at rest and as the pose bends it: limbs reach further than their joints. Null for a
    /// mesh that doesn't bend.
    const Box* GetSkinBounds();
    /// Appends all triangles that a ray in the object's space hits, as the pose bends them; tells whether
    /// there are any.
    bool SearchIntersectingSubsets(const Ray3& ray, Array<Hit>& hits);
    /// Appends the mesh, its skeleton, the materials and what they use; tells whether it added any.
    bool SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const;

    /// Everything but light maps and overrides.
    void Copy(const GFXMeshInstance& source);
    /// Of an instance with the same mesh.
    void CopyLightMapVBs(const GFXMeshInstance& source) { CopyVBs(source.m_lightMapVBs, m_lightMapVBs); }
    /// Drops the colours and light maps that the materials don't use.
    void Optimize();

    /// The rest of a section in the record of an object, whose version decides what is in it.
    void Load(File& file, uint8_t version);
    bool Save(File& file);

private:
    using VBs = Array<Ref<GFXVertexBuffer>>;

    struct InterleavedVB {
        /// Null when it can't be made.
        Ref<GFXVertexBuffer> vb;
        /// What it was made of: vertices, colours and light map places.
        Ref<GFXVertexBuffer> sources[3];
        /// The sum of the sources' own.
        uint32_t revision = 0;
    };

    /// More can't come from a sensible caller.
    static constexpr uint32_t kMaxSubsetCount = 0x10000;

    template <typename T>
    static T* Get(const Array<Ref<T>>& list, uint32_t subset) {
        return subset < list.GetCount() ? list[subset].Get() : nullptr;
    }
    template <typename T>
    static T* Edit(Array<T>& list, uint32_t subset) {
        if (subset >= kMaxSubsetCount) return nullptr;
        const uint32_t count = list.GetCount();
        if (subset >= count && list.AddEmpty(subset + 1 - count) == list.kNone) return nullptr;
        return &list[subset];
    }
    template <typename T>
    static void Set(Array<Ref<T>>& list, uint32_t subset, T* value) {
        if (Ref<T>* entry = Edit(list, subset)) *entry = value;
    }

    static void CopyVBs(const VBs& source, VBs& list);
    bool HasMaterialOption(GFXMaterial::Option option) const;
    uint32_t GetVertexCount(uint32_t subset) const;
    void LoadMesh(File& file);
    void LoadMaterials(File& file);
    void LoadVBs(File& file, GFXVertexBuffer::VertexFormat format, VBs& list);
    /// Old files don't tell which materials have their light in the vertices.
    void FindPreLitMaterials();
    /// What lies beyond the mesh's subsets is not saved.
    template <typename T>
    uint32_t GetStoredCount(const Array<T>& list) const {
        const bool isMeshKnown = m_mesh && !m_mesh->HasFlag(Resource::kMissing);
        return isMeshKnown ? std::min(list.GetCount(), m_mesh->GetSubsetCount()) : list.GetCount();
    }
    void SaveMaterials(File& file) const;
    void SaveVBs(File& file, const VBs& list) const;

    uint32_t m_options = 0;
    uint8_t m_opacity = 255;
    Ref<GFXMesh> m_mesh;
    std::unique_ptr<GFXSkinningData> m_skinningData;
    Array<GFXSkin> m_skins;
    Box m_skinBounds;
    /// The sum of those of the pose and of the vertices.
    uint32_t m_skinBoundsRevision = 0;
    Array<Ref<GFXMaterial>> m_materials;
    Array<GFXMaterialOverrides> m_overrides;
    VBs m_colorVBs;
    VBs m_lightMapVBs;
    Ref<GFXTexture> m_lightMapTexture;
    Array<InterleavedVB> m_interleavedVBs;
    Array<Ref<GFXIndexBuffer>> m_dynamicIBs;
};

}  // namespace Corvane::EngineCore
