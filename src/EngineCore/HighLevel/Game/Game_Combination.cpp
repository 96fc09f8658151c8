#include "EngineCore/HighLevel/Game/Game.h"

#include <algorithm>

#include "EngineCore/HighLevel/Object/ObjectGroupAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectSensorAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

namespace Corvane::EngineCore {

namespace {

/// A subset of a member's mesh, and where it stands in the group.
struct Piece {
    const GFXMeshSubset* subset;
    GFXMaterial* material;
    Matrix44 matrix;

    bool SuitsOneDraw(const Piece& other) const {
        return material == other.material &&
               subset->GetVB()->GetFormat() == other.subset->GetVB()->GetFormat();
    }
    bool IsMirrored() const {
        const Vector3 x(matrix[0], matrix[1], matrix[2]), y(matrix[4], matrix[5], matrix[6]);
        return x.Cross(y).Dot({matrix[8], matrix[9], matrix[10]}) < 0;
    }
};

/// Only what stands still and looks the same for ever can become part of something else.
bool CanBeCombined(const Object& member) {
    constexpr uint32_t kTypes =
        Object::kTypeShape | Object::kTypeSensor | Object::kTypeCollider | Object::kTypeOccluder;
    if (!(member.GetID() & Object::kRuntimeIDBit) || !member.HasType(Object::kTypeShape)) return false;
    if (member.GetTypes() & ~kTypes || member.GetStatus() & Object::kStatusControllers) return false;
    const GFXMeshInstance* instance = member.GetShapeAttributes()->GetMeshInstance();
    return instance && instance->GetMesh() && !instance->GetMesh()->GetSkeleton() &&
           !instance->HasOverrides() && !instance->IsBillboard() && instance->GetOpacity() == 255;
}

Matrix44 GetMatrixToGroup(const Object& group, const Object& member) {
    return group.GetTransform().GetInverseGlobalMatrix() * member.GetTransform().GetGlobalMatrix();
}

/// False for a mesh with a subset that can't be joined to others.
bool AddPieces(const Object& group, const Object& member, Array<Piece>& pieces) {
    const GFXMeshInstance& instance = *member.GetShapeAttributes()->GetMeshInstance();
    const Matrix44 matrix = GetMatrixToGroup(group, member);
    for (uint32_t i = 0; i < instance.GetMesh()->GetSubsetCount(); ++i) {
        const GFXMeshSubset* subset = instance.GetMesh()->GetSubset(i);
        const bool hasOwnLight = instance.GetColorVB(i) || instance.GetLightMapVB(i);
        if (!subset->GetVB() || subset->primitiveType != GFXDrawingState::kTriangleList || hasOwnLight)
            return false;
        pieces.Add({subset, instance.GetMaterial(i), matrix});
    }
    return true;
}

bool FillSubset(GFXMeshSubset& subset, const Piece* first, const Piece* end) {
    uint32_t vertexCount = 0;
    for (const Piece* piece = first; piece != end; ++piece) vertexCount += piece->subset->GetVB()->GetCount();
    const Ref<GFXVertexBuffer> vb =
        GFXVertexBuffer::Create(first->subset->GetVB()->GetFormat(), GFXBuffer::kStatic, vertexCount);
    if (!vb) return false;

    Array<uint32_t> indices;
    uint32_t start = 0;
    for (const Piece* piece = first; piece != end; ++piece) {
        const GFXVertexBuffer* source = piece->subset->GetVB();
        Array<uint32_t> corners;
        if (!piece->subset->GetTriangles(corners)) return false;
        if (!vb->CopyRange(source, 0, start, source->GetCount(), &piece->matrix)) return false;
        // A mirrored triangle would show its back.
        if (piece->IsMirrored())
            for (uint32_t i = 0; i + 2 < corners.GetCount(); i += 3) corners.Swap(i + 1, i + 2);
        for (const uint32_t corner : corners) indices.Add(start + corner);
        start += source->GetCount();
    }
    subset.SetVB(vb);
    subset.SetIB(GFXIndexBuffer::Create(indices));
    return subset.GetIB() != nullptr;
}

/// As few subsets as materials, formats and the range of indices allow.
std::unique_ptr<GFXMeshInstance> Combine(Array<Piece>& pieces) {
    const auto mesh = Ref<GFXMesh>::Adopt(
        static_cast<GFXMesh*>(Resource::GetFactory()->CreateTemporaryResource(Resource::kMesh)));
    auto instance = std::make_unique<GFXMeshInstance>();
    if (!mesh) return nullptr;
    instance->SetMesh(mesh);

    const Piece* end = pieces.end();
    for (Piece* first = pieces.begin(); first != end;) {
        Piece* next = std::stable_partition(
            first, pieces.end(), [like = *first](const Piece& piece) { return like.SuitsOneDraw(piece); });
        constexpr uint32_t kMaxVertices = 65535;
        uint32_t vertexCount = 0;
        for (Piece* piece = first; piece != next; ++piece) {
            vertexCount += piece->subset->GetVB()->GetCount();
            if (piece != first && vertexCount > kMaxVertices) next = piece;
            if (piece == next) break;
        }
        GFXMeshSubset* subset = mesh->CreateSubset();
        if (!subset || !FillSubset(*subset, first, next)) return nullptr;
        instance->SetMaterial(mesh->GetSubsetCount() - 1, first->material);
        first = next;
    }
    mesh->ComputeBoundingVolumes();
    return instance;
}

}  // namespace

Object* Game::CombineRuntimeObjectGroup(Object* group, uint32_t id) {
    if (!group || group->GetTypes() != Object::kTypeGroup) return nullptr;
    const Array<Object*>& members = group->GetGroupAttributes()->GetSubObjects();
    uint32_t types = Object::kTypeShape, colliderCount = 0;
    Array<Piece> pieces;
    for (const Object* member : members) {
        if (!CanBeCombined(*member) || !AddPieces(*group, *member, pieces)) return nullptr;
        // One that is hidden among others would show with them.
        if ((member->GetStatus() ^ members[0]->GetStatus()) & Object::kStatusVisible) return nullptr;
        types |= member->GetTypes() & Object::kTypeSensor;
        colliderCount += member->HasType(Object::kTypeCollider);
    }
    if (pieces.IsEmpty() || (colliderCount > 0 && colliderCount < members.GetCount())) return nullptr;
    if (colliderCount > 0) types |= Object::kTypeCollider;

    std::unique_ptr<GFXMeshInstance> instance = Combine(pieces);
    Object* object = instance ? CreateRuntimeObject(nullptr, id) : nullptr;
    if (!object) return nullptr;
    object->CreateAttributes(types);
    object->GetShapeAttributes()->SetMeshInstance(std::move(instance));
    for (const Object* member : members) {
        const ObjectSensorAttributes* sensors = member->GetSensorAttributes();
        const Matrix44 matrix = GetMatrixToGroup(*group, *member);
        for (uint32_t i = 0; sensors && i < sensors->GetSensors().GetCount(); ++i)
            object->GetSensorAttributes()->CreateSensor(*member, i, &matrix);
    }
    object->SetStatus(Object::kStatusVisible,
                      group->GetStatus() & members[0]->GetStatus() & Object::kStatusVisible);
    object->SetRuntime(Object::kRuntimeBoundsOutOfDate, true);

    const Transform& place = group->GetTransform();
    object->GetTransform().SetTranslation(place.GetTranslation(Space::kParent), Space::kParent);
    object->GetTransform().SetRotation(place.GetRotation(Space::kParent), Space::kParent);
    object->GetTransform().SetScale(place.GetScale());
    return object;
}

}  // namespace Corvane::EngineCore
