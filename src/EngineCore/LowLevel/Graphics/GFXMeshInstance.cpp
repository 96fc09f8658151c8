#include "EngineCore/LowLevel/Graphics/GFXMeshInstance.h"

#include "EngineCore/LowLevel/Core/Frustum.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Graphics/GFXSkinningData.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

namespace Corvane::EngineCore {

namespace {

using VB = GFXVertexBuffer;

/// Stands in files before an entry that is there.
constexpr uint8_t kIsThere = 255;

bool IsLitByVertexColors(const GFXMaterial& material) {
    return material.HasOption(GFXMaterial::kPreLightingReceiver) &&
           !material.HasOption(GFXMaterial::kPreLightingInLightMap);
}
bool IsLitByLightMap(const GFXMaterial& material) {
    return material.HasOption(GFXMaterial::kPreLightingReceiver) &&
           material.HasOption(GFXMaterial::kPreLightingInLightMap);
}

void SetChannels(VB& colors, uint32_t first, uint32_t count, uint8_t value) {
    if (!colors.Lock(VB::kReadWrite)) return;
    for (uint32_t i = 0; i < colors.GetCount(); ++i)
        std::fill_n(&colors.GetLocked<uint8_t>(VB::kColor, i) + first, count, value);
    colors.Unlock();
}

bool IsMissing(const Resource* resource) {
    return resource && resource->HasFlag(Resource::kMissing);
}

/// Empty for a resource that no file can name.
String GetStoredName(const Resource* resource) {
    const bool hasFile = resource && (resource->HasFlag(Resource::kPersistent) || IsMissing(resource));
    return hasFile ? resource->GetNameForSave() : String();
}

template <typename Function>
void ReadSection(File& file, Function read) {
    if (!file.BeginReadSection()) return;
    read();
    file.EndReadSection();
}
template <typename Function>
bool WriteSection(File& file, Function write) {
    if (!file.BeginWriteSection()) return false;
    write();
    file.EndWriteSection();
    return true;
}

}  // namespace

GFXMeshInstance::GFXMeshInstance() = default;
GFXMeshInstance::~GFXMeshInstance() = default;

void GFXMeshInstance::SetMesh(GFXMesh* mesh) {
    if (mesh == m_mesh) return;
    m_mesh = mesh;
    m_interleavedVBs.RemoveAll(true);
    m_dynamicIBs.RemoveAll(true);
    m_skins.RemoveAll(true);
    m_skinBoundsRevision = 0;
    GFXSkeleton* const skeleton = mesh ? mesh->GetSkeleton() : nullptr;
    if (!skeleton || IsMissing(skeleton))
        m_skinningData.reset();
    else if (!m_skinningData)
        m_skinningData.reset(new GFXSkinningData);
    if (m_skinningData) m_skinningData->SetSkeleton(skeleton);
}

void GFXMeshInstance::SetInitialPose() {
    if (m_skinningData) m_skinningData->SetInitialPose();
}

const GFXSkin* GFXMeshInstance::UpdateSkin(uint32_t subset) {
    const GFXMeshSubset* const meshSubset = m_skinningData ? m_mesh->GetSubset(subset) : nullptr;
    if (!meshSubset || !meshSubset->GetVB() || !meshSubset->GetVB()->Has(VB::kWeights)) return nullptr;
    // All at once, so that they stay where they are.
    if (!Edit(m_skins, m_mesh->GetSubsetCount() - 1)) return nullptr;
    GFXSkin& skin = m_skins[subset];
    VB* const vertices = meshSubset->GetVB();
    VB* const tangents = meshSubset->GetTangentVB();
    const uint32_t pose = m_skinningData->GetRevision();
    if (skin.IsUpToDate(vertices, tangents, pose)) return &skin;

    // The vertices know 256 joints.
    const Matrix44* matrices[256];
    uint32_t count = 0;
    for (const GFXMeshSubset::GFXJointInfo& joint : meshSubset->GetInfluencingJoints()) {
        const bool isThere = joint.index < m_skinningData->GetJoints().GetCount();
        if (count < std::size(matrices))
            matrices[count++] = isThere ? &m_skinningData->GetJoints()[joint.index].skinMatrix : nullptr;
    }
    return skin.Update(vertices, tangents, {matrices, count}, pose) ? &skin : nullptr;
}

bool GFXMeshInstance::SearchIntersectingSubsets(const Ray3& ray, Array<Hit>& hits) {
    if (!m_mesh || !m_skinningData) return m_mesh && m_mesh->SearchIntersectingSubsets(ray, hits);
    const uint32_t oldCount = hits.GetCount();
    for (uint32_t i = 0; i < m_mesh->GetSubsetCount(); ++i) {
        const GFXSkin* skin = UpdateSkin(i);
        const GFXVertexBuffer* vertices = skin ? skin->GetVertices() : m_mesh->GetSubset(i)->GetVB();
        m_mesh->SearchIntersectingTriangles(ray, i, vertices, hits);
    }
    return hits.GetCount() > oldCount;
}

bool GFXMeshInstance::HasMaterialOption(GFXMaterial::Option option) const {
    return std::any_of(m_materials.begin(), m_materials.end(),
                       [&](const GFXMaterial* material) { return material && material->HasOption(option); });
}

void GFXMeshInstance::SetColorVB(uint32_t subset, GFXVertexBuffer* vb) {
    if (!vb || vb->GetFormat() == VB::kC) Set(m_colorVBs, subset, vb);
}

void GFXMeshInstance::SetLightMapVB(uint32_t subset, GFXVertexBuffer* vb) {
    if (!vb || vb->GetFormat() == VB::kT) Set(m_lightMapVBs, subset, vb);
}

GFXVertexBuffer* GFXMeshInstance::GetRuntimeInterleavedVB(uint32_t subset) {
    const GFXMeshSubset* const meshSubset = m_mesh ? m_mesh->GetSubset(subset) : nullptr;
    if (!meshSubset) return nullptr;
    VB* const sources[] = {meshSubset->GetVB(), GetColorVB(subset),
                           m_lightMapTexture ? GetLightMapVB(subset) : nullptr};
    if (!sources[0] || !(sources[1] || sources[2])) {
        if (subset < m_interleavedVBs.GetCount()) m_interleavedVBs[subset] = {};
        return nullptr;
    }
    InterleavedVB* const interleaved = Edit(m_interleavedVBs, subset);
    if (!interleaved) return nullptr;

    uint32_t revision = 0;
    for (const VB* source : sources) revision += source ? source->GetRevision() : 0;
    if (revision != interleaved->revision || !std::equal(sources, sources + 3, interleaved->sources)) {
        *interleaved = {sources[0]->CreateInterleaved(sources[1], sources[2]),
                        {sources[0], sources[1], sources[2]},
                        revision};
    }
    return interleaved->vb;
}

bool GFXMeshInstance::CreateRuntimeDynamicIB(uint32_t subset) {
    if (Get(m_dynamicIBs, subset)) return true;
    GFXMeshSubset* const meshSubset = m_mesh && !m_skinningData ? m_mesh->GetSubset(subset) : nullptr;
    const GFXCullingTree* const tree = meshSubset ? meshSubset->GetCullingTree() : nullptr;
    if (!tree) return false;
    const auto ib = GFXIndexBuffer::Create(sizeof(uint16_t), GFXBuffer::kDynamic, tree->GetIndexCount());
    Set(m_dynamicIBs, subset, ib.Get());
    return ib;
}

bool GFXMeshInstance::UpdateRuntimeDynamicIB(uint32_t subset, const Frustum& frustum) {
    GFXIndexBuffer* const ib = Get(m_dynamicIBs, subset);
    if (!ib) return true;
    GFXMeshSubset* const meshSubset = m_mesh->GetSubset(subset);
    const GFXCullingTree* const tree = meshSubset ? meshSubset->GetCullingTree() : nullptr;
    const bool isCulled = tree &&
                          (tree->GetIndexCount() <= ib->GetCount() || ib->Resize(tree->GetIndexCount())) &&
                          tree->UpdateIB(*ib, frustum);
    if (isCulled) return ib->GetDrawCount() > 0;
    m_dynamicIBs[subset] = nullptr;
    return true;
}

GFXIndexBuffer* GFXMeshInstance::ChooseIB(uint32_t subset, float lod) const {
    if (GFXIndexBuffer* ib = Get(m_dynamicIBs, subset); ib && lod >= 1) return ib;
    const GFXMeshSubset* const meshSubset = m_mesh ? m_mesh->GetSubset(subset) : nullptr;
    return meshSubset ? meshSubset->ChooseIB(lod) : nullptr;
}

bool GFXMeshInstance::GetBoundingBox(Box& box) const {
    if (!m_mesh) return false;
    box = m_mesh->GetBoundingBox();
    if (m_skinningData && !m_skinningData->GetJointsBoundingBox().IsNull())
        box.Extend(m_skinningData->GetJointsBoundingBox());
    return true;
}

const Box* GFXMeshInstance::GetSkinBounds() {
    if (!m_skinningData) return nullptr;
    uint32_t revision = m_skinningData->GetRevision();
    for (const auto& subset : m_mesh->GetSubsets())
        revision += subset->GetVB() ? subset->GetVB()->GetRevision() : 0;
    if (std::exchange(m_skinBoundsRevision, revision) == revision) return &m_skinBounds;

    // A vertex lies between the places to which each of its joints alone would take it.
    const auto& joints = std::as_const(*m_skinningData).GetJoints();
    m_skinBounds = m_mesh->GetBoundingBox();
    for (const auto& subset : m_mesh->GetSubsets()) {
        const Array<Box>& bounds = subset->GetJointBounds();
        for (uint32_t i = 0; i < bounds.GetCount(); ++i) {
            const uint8_t joint = subset->GetInfluencingJoints()[i].index;
            if (joint < joints.GetCount() && bounds[i].min.x <= bounds[i].max.x)
                m_skinBounds.Extend(bounds[i].GetTransformed(joints[joint].skinMatrix));
        }
    }
    return &m_skinBounds;
}

bool GFXMeshInstance::SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const {
    if (!m_mesh) return false;
    bool hasAdded = m_mesh->AddReference(type, refs, onlyModified);
    if (m_mesh->GetSkeleton()) hasAdded |= m_mesh->GetSkeleton()->AddReference(type, refs, onlyModified);
    for (uint32_t i = 0; i < m_mesh->GetSubsetCount(); ++i) {
        const GFXMaterial* const material = GetMaterial(i);
        if (!material) continue;
        hasAdded |= material->AddReference(type, refs, onlyModified);
        hasAdded |= material->SearchReferencedResources(type, refs, onlyModified);
    }
    return hasAdded;
}

void GFXMeshInstance::Copy(const GFXMeshInstance& source) {
    m_options = source.m_options;
    m_opacity = source.m_opacity;
    SetMesh(source.m_mesh);
    m_materials = source.m_materials;
    CopyVBs(source.m_colorVBs, m_colorVBs);
}

void GFXMeshInstance::CopyVBs(const VBs& source, VBs& list) {
    list.RemoveAll(false);
    for (const VB* vb : source) {
        Ref<VB> copy = vb ? VB::Create(vb->GetFormat(), vb->GetUsage(), vb->GetCount()) : nullptr;
        if (copy) copy->CopyRange(vb, 0, 0, vb->GetCount());
        list.Add(copy);
    }
}

void GFXMeshInstance::Optimize() {
    const uint32_t subsetCount = m_mesh ? m_mesh->GetSubsetCount() : 0;
    for (uint32_t i = 0; i < subsetCount; ++i) {
        const GFXMaterial* const material = GetMaterial(i);
        if (IsMissing(material)) continue;
        if (VB* colors = GetColorVB(i)) {
            const bool needsColors = material && IsLitByVertexColors(*material);
            const bool needsAlpha = material && material->textureEffectType == FPUConfig::kMixByVertexAlpha;
            if ((!needsColors && !needsAlpha) || colors->GetCount() != GetVertexCount(i))
                m_colorVBs[i] = nullptr;
            else if (!needsColors)
                SetChannels(*colors, 0, 3, 0);
            else if (!needsAlpha)
                SetChannels(*colors, 3, 1, 255);
        }
        if (GetLightMapVB(i) && !(material && IsLitByLightMap(*material))) m_lightMapVBs[i] = nullptr;
    }
    const auto isEmpty = [](const VBs& list) {
        return std::none_of(list.begin(), list.end(), [](const VB* vb) { return vb; });
    };
    if (isEmpty(m_colorVBs)) ClearColorVBs();
    if (!isEmpty(m_lightMapVBs)) return;
    ClearLightMapVBs();
    m_lightMapTexture = nullptr;
}

uint32_t GFXMeshInstance::GetVertexCount(uint32_t subset) const {
    const GFXMeshSubset* const meshSubset = m_mesh ? m_mesh->GetSubset(subset) : nullptr;
    return meshSubset && meshSubset->GetVB() ? meshSubset->GetVB()->GetCount() : 0;
}

void GFXMeshInstance::Load(File& file, uint8_t version) {
    if (version >= 2) file >> m_options;
    // Only billboards had their bits from the beginning.
    if (version <= 32) m_options &= kPointBillboard | kAxisBillboard;
    if (version == 9 || version == 10) {
        float opacity, unused;
        file >> opacity >> unused;
        m_opacity = uint8_t(Math::Saturate(opacity) * 255);
    } else if (version >= 11) {
        file >> m_opacity;
    }
    uint8_t unused;
    if (version >= 11 && version <= 13) file >> unused;
    if (version >= 11 && version <= 14) file >> unused;

    if (version >= 5) ReadSection(file, [&] { LoadMesh(file); });
    ClearMaterials();
    if (version >= 4) ReadSection(file, [&] { LoadMaterials(file); });
    // At first, the colours had no section of their own.
    if (version >= 4)
        ReadSection(file, [&] { LoadVBs(file, VB::kC, m_colorVBs); });
    else
        LoadVBs(file, VB::kC, m_colorVBs);
    ClearLightMapVBs();
    if (version >= 23) ReadSection(file, [&] { LoadVBs(file, VB::kT, m_lightMapVBs); });
    if (version <= 23) {
        FindPreLitMaterials();
        Optimize();
    }
}

void GFXMeshInstance::LoadMesh(File& file) {
    String name;
    file >> name;
    if (name.IsEmpty()) {
        Log::Warning(Log::kLoadSave, "Trying to load a mesh instance with empty mesh name");
        return;
    }
    const auto mesh = Resource::GetFactory()->GetReferenced<GFXMesh>(Resource::kMesh, name);
    if (mesh)
        SetMesh(mesh);
    else
        Log::Warning(Log::kLoadSave, "Trying to load a mesh instance with unknown mesh name");
}

void GFXMeshInstance::LoadMaterials(File& file) {
    uint32_t count;
    file >> count;
    for (; count > 0 && file.GetBytesLeft() > 0; --count) {
        uint8_t marker;
        file >> marker;
        Ref<GFXMaterial> material;
        if (marker == kIsThere) {
            String name;
            file >> name;
            if (name.IsEmpty()) {
                Log::Warning(Log::kLoadSave, "Null material name, discarding it.");
            } else {
                material = Resource::GetFactory()->GetReferenced<GFXMaterial>(Resource::kMaterial, name);
                if (!material)
                    Log::WarningF(Log::kLoadSave, "Invalid material '%s', discarding it.", name.GetText());
            }
        }
        m_materials.Add(material);
    }
}

void GFXMeshInstance::LoadVBs(File& file, VB::VertexFormat format, VBs& list) {
    const VB::Component component = format == VB::kC ? VB::kColor : VB::kTexCoord0;
    const char* const content = format == VB::kC ? "vertex colors" : "lightmap UVs";
    const String meshName = m_mesh ? m_mesh->GetName() : String();
    list.RemoveAll(false);
    uint32_t count;
    file >> count;
    for (uint32_t i = 0; i < count && file.GetBytesLeft() > 0; ++i) {
        uint8_t marker;
        file >> marker;
        Ref<VB> vb = marker == kIsThere ? VB::CreateEmpty() : nullptr;
        // Nobody knows where the next one begins behind a damaged one.
        if (vb && !vb->Load(file)) {
            if (format == VB::kC)
                Log::WarningF(Log::kLoadSave, "Could not load mesh instance vertex colors (%s.msh)",
                              meshName.GetText());
            else
                Log::Warning(Log::kLoadSave, "Could not load mesh instance lightmap UVs.");
            return;
        }
        const uint32_t vertexCount = vb && IsMissing(m_mesh) ? vb->GetCount() : GetVertexCount(i);
        if (vb && (vertexCount == 0 || vb->GetFormat() != format || !vb->Has(component))) {
            Log::WarningF(Log::kLoadSave, "Invalid mesh instance %s : discarded (%s.msh)", content,
                          meshName.GetText());
            vb = nullptr;
        }
        if (vb && vb->GetCount() != vertexCount) {
            Log::WarningF(Log::kLoadSave, "Invalid mesh instance %s : fixed (%s.msh)", content,
                          meshName.GetText());
            vb->Resize(vertexCount);
        }
        list.Add(vb);
    }
}

void GFXMeshInstance::FindPreLitMaterials() {
    for (uint32_t i = 0; i < m_colorVBs.GetCount(); ++i) {
        GFXMaterial* const material = GetMaterial(i);
        if (!m_colorVBs[i] || !material || material->HasOption(GFXMaterial::kDynLightingReceiver)) continue;
        bool hasColor, hasAlpha;
        m_colorVBs[i]->AnalyzeColorValues(hasColor, hasAlpha);
        if (!hasColor) continue;
        material->SetOption(GFXMaterial::kPreLightingReceiver, true);
        material->SetOption(GFXMaterial::kPreLightingInLightMap, false);
        material->SetFlag(Resource::kModified, true);
    }
}

bool GFXMeshInstance::Save(File& file) {
    Optimize();
    file << m_options << m_opacity;
    return WriteSection(file, [&] { file << GetStoredName(m_mesh); }) &&
           WriteSection(file, [&] { SaveMaterials(file); }) &&
           WriteSection(file, [&] { SaveVBs(file, m_colorVBs); }) &&
           WriteSection(file, [&] { SaveVBs(file, m_lightMapVBs); });
}

void GFXMeshInstance::SaveMaterials(File& file) const {
    file << GetStoredCount(m_materials);
    for (uint32_t i = 0; i < GetStoredCount(m_materials); ++i) {
        const String name = GetStoredName(m_materials[i]);
        file << uint8_t(name.IsEmpty() ? 0 : kIsThere);
        if (!name.IsEmpty()) file << name;
    }
}

void GFXMeshInstance::SaveVBs(File& file, const VBs& list) const {
    file << GetStoredCount(list);
    for (uint32_t i = 0; i < GetStoredCount(list); ++i) {
        const bool isThere = list[i] && list[i]->GetCount() > 0;
        file << uint8_t(isThere ? kIsThere : 0);
        if (isThere) list[i]->Save(file);
    }
}

}  // namespace Corvane::EngineCore
