#include <gmock/gmock.h>

#include "EngineCore/LowLevel/Graphics/GFXSkeleton.h"
#include "tests/Support/EditionTest.h"
#include "tests/Support/House.h"
#include "tests/Support/Mouse.h"

namespace Corvane::EngineCore {

namespace {

using Manager = SceneEditionManager;

/// An editor that selects faces of a shape with two boxes. The mouse is over the second one.
class SceneEditionManagerFacesTest : public Testing::EditionTest {
protected:
    SceneEditionManagerFacesTest() {
        const Ref<GFXMesh> mesh = m_mesh = GFXMesh::Create();
        GFXMeshGenerator::GenerateBox(mesh->CreateSubset(), {1, 1, 1}, {-2, 0, 0});
        GFXMeshGenerator::GenerateBox(mesh->CreateSubset(), {1, 1, 1}, {2, 0, 0});
        mesh->ComputeBoundingVolumes();
        m_shape = m_boxes.Add({}, {1, 1, 1}, GFXColor(0xFFFFFFFF));
        m_shape->GetShapeAttributes()->GetMeshInstance()->SetMesh(mesh);
        m_shape->Update(true);
        m_edition.SelectObject(m_shape, true);
        m_edition.SetSelectionFilter(Manager::kSelectFaces);
        PointAt({2, 0, 0});
    }

    void PointAt(const Vector3& point) {
        m_edition.SetMouseRay(m_mouse.GetRayTo(point));
        m_edition.ComputePickedObject();
    }
    /// The corners of all triangles, one after the other.
    static std::vector<Vector3> GetCorners(const GFXMesh* mesh, uint32_t subset) {
        std::vector<Vector3> positions;
        Array<uint32_t> corners;
        if (mesh->GetSubset(subset)->GetTriangles(corners)) {
            for (const uint32_t vertex : corners) {
                positions.push_back(
                    mesh->GetSubset(subset)->GetVB()->Get<Vector3>(GFXVertexBuffer::kPosition, vertex));
            }
        }
        return positions;
    }
    std::vector<Vector3> GetHighlight() const {
        return GetCorners(
            m_edition.GetTemporaryPreviewObject()->GetShapeAttributes()->GetMeshInstance()->GetMesh(), 0);
    }
    static std::vector<Vector3> Take(const std::vector<Vector3>& corners, std::initializer_list<int> faces) {
        std::vector<Vector3> taken;
        for (const int face : faces)
            taken.insert(taken.end(), corners.begin() + 3 * face, corners.begin() + 3 * face + 3);
        return taken;
    }

    Manager& m_edition = GetEdition();
    Testing::Mouse m_mouse{*m_scene};
    Testing::Boxes m_boxes{*m_scene};
    Ref<GFXMesh> m_mesh;
    Object* m_shape;
};

TEST_F(SceneEditionManagerFacesTest, ShowsTheSelectedFaces) {
    const std::vector<Vector3> corners = GetCorners(m_mesh, 1);
    for (const uint32_t face : {7u, 5u, 11u}) m_edition.ToggleObjectFaceSelection(1, face);
    EXPECT_EQ(GetHighlight(), Take(corners, {7, 5, 11}));
    m_edition.ToggleObjectFaceSelection(1, 5);
    EXPECT_EQ(GetHighlight(), Take(corners, {7, 11}));
    // No such face, and none under the mouse.
    m_edition.ToggleObjectFaceSelection(1, 12);
    m_edition.ToggleObjectFaceSelection(1, 0xFFFFFFFF);
    m_edition.ToggleObjectFaceSelection(0, 1);
    EXPECT_EQ(GetHighlight(), Take(corners, {7, 11}));

    // All of them at once have more corners than the box has vertices.
    for (uint32_t face = 0; face < 12; ++face) {
        if (!m_edition.GetSelectedFaces().Contains(face)) m_edition.ToggleObjectFaceSelection(1, face);
    }
    EXPECT_EQ(GetHighlight().size(), 36u);
    for (uint32_t face = 0; face < 12; ++face) m_edition.ToggleObjectFaceSelection(1, face);
    EXPECT_TRUE(GetHighlight().empty());
    m_edition.GetTemporaryPreviewObject()->Update(true);

    // Another subset begins anew.
    m_edition.ToggleObjectFaceSelection(1, 4);
    PointAt({-2, 0, 0});
    m_edition.ToggleObjectFaceSelection(0, 5);
    EXPECT_EQ(GetHighlight(), Take(GetCorners(m_mesh, 0), {5}));
    // Other shapes have other faces.
    m_boxes.Add({0, 0, 5}, {1, 1, 1}, GFXColor(0xFFFFFFFF));
    PointAt({0, 0, 5});
    m_edition.ToggleObjectFaceSelection(0, 6);
    EXPECT_EQ(GetHighlight(), Take(GetCorners(m_mesh, 0), {5}));
}

TEST_F(SceneEditionManagerFacesTest, TakesAMeshApart) {
    const std::vector<Vector3> corners = GetCorners(m_mesh, 1);
    GFXMesh *rest = nullptr, *selection = nullptr;
    EXPECT_FALSE(m_edition.ExplodeMeshFromSelection(&rest, &selection, "Rest", "Selection"));
    for (const uint32_t face : {7u, 5u, 11u}) m_edition.ToggleObjectFaceSelection(1, face);
    EXPECT_FALSE(m_edition.ExplodeMeshFromSelection(&rest, nullptr, "Rest", "Selection"));
    EXPECT_FALSE(m_edition.ExplodeMeshFromSelection(&rest, &selection, "Same", "Same"));
    EXPECT_EQ(rest, nullptr);

    // The parts bend as the whole does. The mouse may go elsewhere meanwhile.
    const Ref<GFXSkeleton> skeleton = GFXSkeleton::Create();
    m_mesh->GetSubset(1)->AddInfluencingJoint(7);
    m_mesh->SetSkeleton(skeleton);
    PointAt({-2, 0, 0});
    ASSERT_TRUE(m_edition.ExplodeMeshFromSelection(&rest, &selection, "Rest", "Selection"));
    EXPECT_EQ(GetCorners(selection, 0), Take(corners, {5, 7, 11}));
    EXPECT_EQ(GetCorners(rest, 0), Take(corners, {0, 1, 2, 3, 4, 6, 8, 9, 10}));
    EXPECT_EQ(GetCorners(m_mesh, 1), corners);
    EXPECT_EQ(selection->GetName(), "Selection");
    EXPECT_EQ(selection->GetSkeleton(), skeleton);
    EXPECT_EQ(selection->GetSubset(0)->GetInfluencingJoints().GetCount(), 1u);
    EXPECT_EQ(selection->GetBoundingBox().max.x, 2.5f);
    selection->Release();
    rest->Release();

    // The shape has another mesh since, with fewer faces.
    const Ref<GFXMesh> square = GFXMesh::Create();
    for (int i = 0; i < 2; ++i)
        GFXMeshGenerator::GeneratePlane(square->CreateSubset(), {2, 0, 0}, {1, 0, 0}, {0, 1, 0}, 1, 1, 1);
    square->ComputeBoundingVolumes();
    m_shape->GetShapeAttributes()->GetMeshInstance()->SetMesh(square);
    m_shape->Update(true);
    EXPECT_FALSE(m_edition.ExplodeMeshFromSelection(&rest, &selection, "Rest2", "Selection2"));
    m_edition.picked.object = m_shape;
    m_edition.picked.meshSubset = 1;
    for (uint32_t face = 0; face < 4; ++face) m_edition.ToggleObjectFaceSelection(1, face);
    EXPECT_EQ(GetHighlight().size(), 12u);
    // All of it leaves nothing.
    ASSERT_TRUE(m_edition.ExplodeMeshFromSelection(&rest, &selection, "Rest2", "Selection2"));
    EXPECT_EQ(GetCorners(selection, 0).size(), 12u);
    EXPECT_TRUE(GetCorners(rest, 0).empty());
    selection->Release();
    rest->Release();
}

}  // namespace
}  // namespace Corvane::EngineCore
