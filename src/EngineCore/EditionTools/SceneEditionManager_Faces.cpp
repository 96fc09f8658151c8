#include "EngineCore/EditionTools/SceneEditionManager.h"

#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

namespace Corvane::EngineCore {

namespace {

GFXMesh* GetMesh(const Object* object) {
    const ObjectShapeAttributes* shape = object ? object->GetShapeAttributes() : nullptr;
    return shape && shape->GetMeshInstance() ? shape->GetMeshInstance()->GetMesh() : nullptr;
}

/// The numbers of the triangles' vertices, three for each; empty when there is no such subset.
Array<uint32_t> GetCorners(const GFXMesh* mesh, uint32_t subset) {
    Array<uint32_t> corners;
    if (mesh && mesh->GetSubset(subset)) mesh->GetSubset(subset)->GetTriangles(corners);
    return corners;
}

/// A new mesh with some corners of a subset's triangles; null when the name is taken.
Ref<GFXMesh> CreateMesh(const String& name, const GFXMesh& source, const GFXMeshSubset& subset,
                        const Array<uint32_t>& corners) {
    const Ref<GFXVertexBuffer> vertices = subset.GetVB()->CreateSelection(corners);
    auto mesh = Ref<GFXMesh>::Adopt(
        static_cast<GFXMesh*>(Resource::GetFactory()->CreatePersistantResource(Resource::kMesh, name)));
    GFXMeshSubset* copy = mesh && vertices ? mesh->CreateSubset() : nullptr;
    if (!copy) return nullptr;
    copy->SetVB(vertices);
    // It bends as before.
    for (const GFXMeshSubset::GFXJointInfo& joint : subset.GetInfluencingJoints())
        copy->AddInfluencingJoint(joint.id);
    mesh->SetSkeleton(source.GetSkeleton());
    mesh->Optimize();
    mesh->ComputeBoundingVolumes();
    return mesh;
}

}  // namespace

void SceneEditionManager::ToggleObjectFaceSelection(uint32_t subset, uint32_t face) {
    if (!m_previewObject || picked.object != m_previewObject || subset != picked.meshSubset) return;
    const GFXMesh* mesh = GetMesh(m_previewObject);
    const Array<uint32_t> corners = GetCorners(mesh, subset);
    if (face >= corners.GetCount() / 3) return;
    if (subset != m_faceSubset) StartFaceSelection(subset);
    m_faces.Toggle(face);

    GFXMesh* highlight = GetMesh(m_temporaryPreviewObject);
    if (!highlight || !highlight->GetSubset(0)) return;
    Array<uint32_t> shown;
    for (const uint32_t selected : m_faces.GetAll()) {
        // The shape may have got a smaller mesh since.
        for (uint32_t i = 3 * selected; i < std::min(3 * selected + 3, corners.GetCount()); ++i)
            shown.Add(corners[i]);
    }
    highlight->GetSubset(0)->SetVB(mesh->GetSubset(subset)->GetVB()->CreateSelection(shown));
    highlight->ComputeBoundingVolumes();
    m_temporaryPreviewObject->Update(true);
}

bool SceneEditionManager::ExplodeMeshFromSelection(GFXMesh** rest, GFXMesh** selection,
                                                   const String& restName, const String& selectionName) {
    const GFXMesh* mesh = GetMesh(m_previewObject);
    const Array<uint32_t> corners = GetCorners(mesh, m_faceSubset);
    Array<uint32_t> restCorners, selectedCorners;
    for (uint32_t i = 0; i < corners.GetCount(); ++i)
        (m_faces.Contains(i / 3) ? selectedCorners : restCorners).Add(corners[i]);
    if (!rest || !selection || selectedCorners.IsEmpty()) return false;

    const GFXMeshSubset& source = *mesh->GetSubset(m_faceSubset);
    const Ref<GFXMesh> restMesh = CreateMesh(restName, *mesh, source, restCorners);
    const Ref<GFXMesh> selectionMesh = CreateMesh(selectionName, *mesh, source, selectedCorners);
    if (!restMesh || !selectionMesh) return false;
    // Both belong to the caller.
    restMesh->AddRef();
    selectionMesh->AddRef();
    *rest = restMesh;
    *selection = selectionMesh;
    return true;
}

}  // namespace Corvane::EngineCore
