#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"

#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/HighLevel/Object/SceneObjectIterator.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"

namespace Corvane::EngineCore {

namespace {

/// More vertices or indices are a mistake of the script, which must not take the machine's memory.
constexpr uint32_t kMaxElementCount = 1 << 22;

using Subset = Found<&GFXMesh::GetSubset>;

GFXVertexBuffer* FindVB(const GFXMesh& mesh, uint32_t subset) {
    const GFXMeshSubset* found = mesh.GetSubset(subset);
    return found ? found->GetVB() : nullptr;
}
using VB = Found<FindVB>;

/// Level 0 is the subset's own buffer, the others are its levels of detail.
GFXIndexBuffer* FindIB(const GFXMesh& mesh, uint32_t subset, uint32_t level) {
    const GFXMeshSubset* found = mesh.GetSubset(subset);
    if (!found || level > found->GetLODs().GetCount()) return nullptr;
    return level == 0 ? found->GetIB() : found->GetLODs()[level - 1].ib.Get();
}
using IB = Found<FindIB>;

// Buffers.

bool CreateVB(const Subset& subset, uint32_t count) {
    if (count > kMaxElementCount) return false;
    const auto vb = GFXVertexBuffer::Create(GFXVertexBuffer::kPNT, GFXBuffer::kStatic, count);
    if (vb) subset->SetVB(vb);
    return vb;
}

bool CreateIB(const Subset& subset, uint32_t level, uint32_t count) {
    if (level != 0 || count > kMaxElementCount) return false;
    const auto ib = GFXIndexBuffer::Create(sizeof(uint16_t), GFXBuffer::kStatic, count);
    if (ib) subset->SetIB(ib);
    return ib;
}

/// Whatever is no lock for reading is one for everything. Under that one, what is changed reaches the device
/// with the next change.
template <typename Buffer>
bool Lock(const Buffer& buffer, GFXBuffer::LockMode mode) {
    return buffer->Lock(mode == GFXBuffer::kRead ? mode : GFXBuffer::kReadWrite);
}
template <typename Buffer>
void Unlock(const Buffer& buffer) {
    buffer->Unlock();
}

/// Read as a number: for games, true has always been the same as 0.
struct NumericSwitch {
    static constexpr const char* kLetters = "b";
    bool value;
};
NumericSwitch ReadArgument(ArgumentType<NumericSwitch>, const ScriptCall& call, uint32_t& position) {
    return {call.GetNumber(position++) != 0};
}
template <typename Buffer>
void SetDynamic(const Buffer& buffer, NumericSwitch isDynamic) {
    buffer->ChangeUsage(isDynamic.value ? GFXBuffer::kDynamic : GFXBuffer::kStatic);
}
template <typename Buffer>
bool IsDynamic(const Buffer& buffer) {
    return buffer->GetUsage() == GFXBuffer::kDynamic;
}

// Vertices and indices. They need a lock, which covers the whole buffer.

using Component = GFXVertexBuffer::Component;

template <typename T>
void SetComponent(GFXVertexBuffer& vb, Component component, uint32_t vertex, const T& value) {
    if (vb.GetLocked() && vertex < vb.GetCount() && vb.Has(component))
        vb.GetLocked<T>(component, vertex) = value;
}
template <typename T>
std::optional<T> GetComponent(const GFXVertexBuffer& vb, Component component, uint32_t vertex) {
    if (!vb.GetLocked() || vertex >= vb.GetCount() || !vb.Has(component)) return {};
    return vb.GetLocked<T>(component, vertex);
}

template <Component kComponent>
constexpr auto SetVector =
    [](const VB& vb, uint32_t vertex, const Vector3& value) { SetComponent(*vb, kComponent, vertex, value); };
template <Component kComponent>
constexpr auto GetVector =
    [](const VB& vb, uint32_t vertex) { return GetComponent<Vector3>(*vb, kComponent, vertex); };

constexpr uint32_t kTexCoordSetCount = 3;

void SetTexCoord(const VB& vb, uint32_t vertex, uint32_t set, const Vector2& value) {
    if (set < kTexCoordSetCount)
        SetComponent(*vb, Component(GFXVertexBuffer::kTexCoord0 + set), vertex, value);
}
std::optional<Vector2> GetTexCoord(const VB& vb, uint32_t vertex, uint32_t set) {
    if (set >= kTexCoordSetCount) return {};
    return GetComponent<Vector2>(*vb, Component(GFXVertexBuffer::kTexCoord0 + set), vertex);
}

void SetIndex(const IB& ib, uint32_t position, uint32_t value) {
    if (!ib->GetLocked() || position >= ib->GetCount()) return;
    if (ib->GetIndexSize() == sizeof(uint16_t))
        reinterpret_cast<uint16_t*>(ib->GetLocked())[position] = uint16_t(value);
    else
        reinterpret_cast<uint32_t*>(ib->GetLocked())[position] = value;
}
std::optional<uint32_t> GetIndex(const IB& ib, uint32_t position) {
    if (!ib->GetLocked() || position >= ib->GetCount()) return {};
    return ib->GetIndex(position);
}

// What follows from them.

void ComputeNormals(const Subset& subset, Degrees angle) {
    if (angle >= 2 * Math::kPi) {
        subset->ComputeAverageNormals();
    } else {
        const bool hadIB = subset->GetIB();
        subset->ComputeNormals();
        subset->SmoothNormals(angle);
        // Many vertices had only their flat normals to tell them apart.
        if (hadIB && subset->BuildIB()) subset->OptimizeIB();
    }
}

void UpdateBoundingVolumes(Game& game, GFXMesh& mesh) {
    mesh.ComputeBoundingVolumes();
    if (!game.GetCurrentPlayerScene()) return;
    SceneObjectIterator shapes(*game.GetCurrentPlayerScene());
    for (Object* o = shapes.GetFirstObject(Object::kTypeShape); o; o = shapes.GetNextObject()) {
        const GFXMeshInstance* instance = o->GetShapeAttributes()->GetMeshInstance();
        if (instance && instance->GetMesh() == &mesh) o->SetRuntime(Object::kRuntimeBoundsOutOfDate, true);
    }
}

/// Only one that is loaded already.
GFXMesh* GetLoadedMesh(const String& name) {
    return static_cast<GFXMesh*>(ResourceFactory::GetInstance()->SearchResource(Resource::kMesh, name));
}

constexpr ScriptFunction kFunctions[] = {
    {"getSubsetCount", "nCount", "hMesh", Call<&GFXMesh::GetSubsetCount>},
    {"getSubsetVertexCount", "nCount", "hMesh, nSubset", [](const VB& vb) { return vb->GetCount(); }},
    {"getSubsetIndexCount", "nCount", "hMesh, nSubset, nLOD", [](const IB& ib) { return ib->GetCount(); }},
    {"getSubsetLODCount", "nCount", "hMesh, nSubset",
     [](const Subset& subset) { return subset->GetIB() ? 1 + subset->GetLODs().GetCount() : 0; }},
    {"addSubset", "bOK", "hMesh", [](GFXMesh& mesh) { return mesh.CreateSubset() != nullptr; }},
    {"removeSubset", "", "hMesh, nSubset", Call<&GFXMesh::DestroySubsetAt>},
    {"createSubsetVertexBuffer", "bOK", "hMesh, nSubset, nVertexCount", Call<CreateVB>},
    {"destroySubsetVertexBuffer", "", "hMesh, nSubset", [](const Subset& subset) { subset->SetVB(nullptr); }},
    {"createSubsetIndexBuffer", "bOK", "hMesh, nSubset, nLOD, nIndexCount", Call<CreateIB>, "nLOD must be 0"},
    {"destroySubsetIndexBuffer", "", "hMesh, nSubset, nLOD",
     [](const Subset& subset, uint32_t level) {
         if (level == 0) subset->SetIB(nullptr);
     }},
    {"lockSubsetVertexBuffer", "bOK", "hMesh, nSubset, kLockMode", Call<Lock<VB>>},
    {"unlockSubsetVertexBuffer", "", "hMesh, nSubset", Call<Unlock<VB>>},
    {"lockSubsetIndexBuffer", "bOK", "hMesh, nSubset, nLOD, kLockMode", Call<Lock<IB>>},
    {"unlockSubsetIndexBuffer", "", "hMesh, nSubset, nLOD", Call<Unlock<IB>>},
    {"setSubsetVertexBufferDynamic", "", "hMesh, nSubset, bDynamic", Call<SetDynamic<VB>>},
    {"isSubsetVertexBufferDynamic", "bDynamic", "hMesh, nSubset", Call<IsDynamic<VB>>},
    {"setSubsetIndexBufferDynamic", "", "hMesh, nSubset, nLOD, bDynamic", Call<SetDynamic<IB>>},
    {"isSubsetIndexBufferDynamic", "bDynamic", "hMesh, nSubset, nLOD", Call<IsDynamic<IB>>},
    {"setSubsetVertexPosition", "", "hMesh, nSubset, nVertex, x, y, z",
     SetVector<GFXVertexBuffer::kPosition>},
    {"getSubsetVertexPosition", "x, y, z", "hMesh, nSubset, nVertex", GetVector<GFXVertexBuffer::kPosition>},
    {"setSubsetVertexNormal", "", "hMesh, nSubset, nVertex, i, j, k", SetVector<GFXVertexBuffer::kNormal>},
    {"getSubsetVertexNormal", "i, j, k", "hMesh, nSubset, nVertex", GetVector<GFXVertexBuffer::kNormal>},
    {"setSubsetVertexTexCoord", "", "hMesh, nSubset, nVertex, nSet, u, v", Call<SetTexCoord>},
    {"getSubsetVertexTexCoord", "u, v", "hMesh, nSubset, nVertex, nSet", Call<GetTexCoord>},
    {"setSubsetIndexValue", "", "hMesh, nSubset, nLOD, nIndex, nValue", Call<SetIndex>,
     "up to 65535: what needs more vertices needs more subsets"},
    {"getSubsetIndexValue", "nValue", "hMesh, nSubset, nLOD, nIndex", Call<GetIndex>},
    {"computeSubsetVertexNormals", "", "hMesh, nSubset, nAngle", Call<ComputeNormals>,
     "below 360, the vertices of a subset with indices get new numbers"},
    {"computeSubsetVertexTangents", "", "hMesh, nSubset",
     [](const Subset& subset) { subset->BuildTangentSpace(); }},
    {"updateBoundingVolumes", "", "hMesh", Call<UpdateBoundingVolumes>,
     "others collide with the old shape until the object's scale changes, however little"},
    {"getResourceHandle", "hMesh", "sName", Call<GetLoadedMesh>},
};

constexpr ScriptConstant kConstants[] = {
    {"kLockModeRead", GFXBuffer::kRead},
    {"kLockModeWrite", GFXBuffer::kWrite},
    {"kLockReadWrite", GFXBuffer::kReadWrite},
};
constexpr PublicConstants kPublicConstants(kConstants);

}  // namespace

constinit ScriptPackage AIScriptAPI_Mesh("mesh", kFunctions, kConstants);

}  // namespace Corvane::EngineCore

constinit const VRNX::AIConstants VRNX::mesh = Corvane::EngineCore::kPublicConstants;
