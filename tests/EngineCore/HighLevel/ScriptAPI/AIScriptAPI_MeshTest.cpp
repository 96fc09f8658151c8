#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/ScriptTest.h"

namespace Corvane::EngineCore {

namespace {

class AIScriptAPI_MeshTest : public Testing::ScriptTest {
protected:
    AIScriptAPI_MeshTest() : ScriptTest(AIScriptAPI_Mesh) {
        m_mesh = Ref<GFXMesh>::Adopt(
            static_cast<GFXMesh*>(Resource::GetFactory()->CreatePersistantResource(Resource::kMesh, "Mesh")));
        Name("m", m_mesh.Get());
    }

    Ref<GFXMesh> m_mesh;
    Testing::LogCapture m_log;
};
SCRIPT_TESTS(AIScriptAPI_MeshTest);

TEST_P(AIScriptAPI_MeshTest, ScriptsBuildMeshes) {
    Expect({
        {"mesh.getResourceHandle ( 'Mesh' ), mesh.getResourceHandle ( 'None' )", "m, nil"},
        {"mesh.addSubset ( m ), mesh.getSubsetCount ( m )", "true, 1"},
        {"mesh.getSubsetVertexCount ( m, 0 ), mesh.getSubsetIndexCount ( m, 0, 0 )", "0, 0"},
        {"mesh.getSubsetLODCount ( m, 0 )", "0"},
        {"mesh.createSubsetVertexBuffer ( m, 0, 4 )", "true"},
        {"mesh.createSubsetIndexBuffer ( m, 0, 0, 6 ), mesh.createSubsetIndexBuffer ( m, 0, 1, 6 )",
         "true, false"},
        {"mesh.getSubsetLODCount ( m, 0 ), mesh.getSubsetIndexCount ( m, 0, 0 )", "1, 6"},

        {"mesh.lockSubsetVertexBuffer ( m, 0, mesh.kLockModeWrite )", "true"},
        {"mesh.setSubsetVertexPosition ( m, 0, 1, 2, 0, 0 )", ""},
        {"mesh.setSubsetVertexPosition ( m, 0, 2, 2, 0, 2 )", ""},
        {"mesh.setSubsetVertexPosition ( m, 0, 3, 0, 0, 2 )", ""},
        {"mesh.setSubsetVertexPosition ( m, 0, 4, 9, 9, 9 )", ""},
        {"mesh.setSubsetVertexNormal ( m, 0, 0, 0, 3, 0 )", ""},
        {"mesh.setSubsetVertexTexCoord ( m, 0, 1, 0, 0.5, 1 )", ""},
        {"mesh.setSubsetVertexTexCoord ( m, 0, 1, 1, 0.5, 1 )", ""},
        {"mesh.getSubsetVertexPosition ( m, 0, 2 )", "2, 0, 2"},
        {"mesh.getSubsetVertexPosition ( m, 0, 4 )", "nil, nil, nil"},
        {"mesh.getSubsetVertexNormal ( m, 0, 0 )", "0, 3, 0"},
        {"mesh.getSubsetVertexTexCoord ( m, 0, 1, 0 )", "0.5, 1"},
        {"mesh.getSubsetVertexTexCoord ( m, 0, 1, 1 )", "nil, nil"},
        {"mesh.getSubsetVertexTexCoord ( m, 0, 1, 4e9 )", "nil, nil"},
        {"mesh.unlockSubsetVertexBuffer ( m, 0 )", ""},

        {"mesh.lockSubsetIndexBuffer ( m, 0, 0, mesh.kLockReadWrite )", "true"},
        {"mesh.setSubsetIndexValue ( m, 0, 0, 0, 70000 )", ""},
        {"mesh.setSubsetIndexValue ( m, 0, 0, 6, 1 )", ""},
        {"mesh.getSubsetIndexValue ( m, 0, 0, 0 ), mesh.getSubsetIndexValue ( m, 0, 0, 6 )", "4464, nil"},
    });
    uint32_t position = 0;
    for (int index : {0, 2, 1, 0, 3, 2}) {
        Call("mesh.setSubsetIndexValue ( m, 0, 0, " + std::to_string(position++) + ", " +
             std::to_string(index) + " )");
    }
    Expect({
        {"mesh.unlockSubsetIndexBuffer ( m, 0, 0 )", ""},
        {"mesh.computeSubsetVertexNormals ( m, 0, 360 )", ""},
        {"mesh.computeSubsetVertexTangents ( m, 0 )", ""},
        {"mesh.lockSubsetVertexBuffer ( m, 0, mesh.kLockModeRead )", "true"},
        {"mesh.getSubsetVertexNormal ( m, 0, 0 )", "0, 1, 0"},
    });
    EXPECT_TRUE(m_mesh->GetSubset(0)->GetTangentVB());

    // Over an edge, flat triangles share no vertices, but smooth ones do.
    Expect({
        {"mesh.lockSubsetVertexBuffer ( m, 0, mesh.kLockModeWrite )", "true"},
        {"mesh.setSubsetVertexPosition ( m, 0, 1, 2, 1, 0 )", ""},
        {"mesh.unlockSubsetVertexBuffer ( m, 0 )", ""},
        {"mesh.computeSubsetVertexNormals ( m, 0, 0 )", ""},
        {"mesh.getSubsetVertexCount ( m, 0 )", "6"},
        {"mesh.computeSubsetVertexNormals ( m, 0, 60 )", ""},
        {"mesh.getSubsetVertexCount ( m, 0 )", "4"},
    });

    Expect({
        {"mesh.addSubset ( m ), mesh.addSubset ( m )", "true, true"},
        {"mesh.createSubsetVertexBuffer ( m, 1, 7 )", "true"},
        {"mesh.removeSubset ( m, 0 )", ""},
        {"mesh.removeSubset ( m, 2 )", ""},
        {"mesh.getSubsetCount ( m ), mesh.getSubsetVertexCount ( m, 0 )", "2, 7"},
        {"mesh.createSubsetIndexBuffer ( m, 0, 0, 3 )", "true"},
        {"mesh.destroySubsetVertexBuffer ( m, 0 )", ""},
        {"mesh.destroySubsetIndexBuffer ( m, 0, 1 )", ""},
        {"mesh.getSubsetVertexCount ( m, 0 ), mesh.getSubsetIndexCount ( m, 0, 0 )", "0, 3"},
        {"mesh.destroySubsetIndexBuffer ( m, 0, 0 )", ""},
        {"mesh.getSubsetLODCount ( m, 0 )", "0"},
    });
}

TEST_P(AIScriptAPI_MeshTest, LevelsOfDetailHaveIndicesOfTheirOwn) {
    GFXMeshSubset* subset = m_mesh->CreateSubset();
    subset->SetIB(GFXIndexBuffer::Create(Array<uint32_t>{0, 1, 2}));
    subset->AddLOD(GFXIndexBuffer::Create(4, GFXBuffer::kStatic, 1), 0.5f);
    Expect({
        {"mesh.getSubsetLODCount ( m, 0 ), mesh.getSubsetIndexCount ( m, 0, 1 )", "2, 1"},
        {"mesh.getSubsetIndexCount ( m, 0, 2 ), mesh.lockSubsetIndexBuffer ( m, 0, 2, 2 )", "0, false"},
        {"mesh.lockSubsetIndexBuffer ( m, 0, 1, 2 )", "true"},
        {"mesh.setSubsetIndexValue ( m, 0, 1, 0, 70000 )", ""},
        {"mesh.getSubsetIndexValue ( m, 0, 1, 0 )", "70000"},
        // These are numbers: true counts as 0.
        {"mesh.setSubsetIndexBufferDynamic ( m, 0, 1, true )", ""},
        {"mesh.isSubsetIndexBufferDynamic ( m, 0, 1 )", "false"},
        {"mesh.setSubsetIndexBufferDynamic ( m, 0, 1, 1 )", ""},
        {"mesh.isSubsetIndexBufferDynamic ( m, 0, 1 ), mesh.isSubsetIndexBufferDynamic ( m, 0, 0 )",
         "true, false"},
        {"mesh.getSubsetIndexValue ( m, 0, 1, 0 )", "70000"},
    });
}

TEST_P(AIScriptAPI_MeshTest, BuffersChangeUnderALockOnly) {
    Expect({
        {"mesh.addSubset ( m )", "true"},
        // No script means so many.
        {"mesh.createSubsetVertexBuffer ( m, 0, 1e9 ), mesh.createSubsetIndexBuffer ( m, 0, 0, 4e9 )",
         "false, false"},
        {"mesh.lockSubsetVertexBuffer ( m, 0, 3 )", "false"},
        {"mesh.createSubsetVertexBuffer ( m, 0, 0 ), mesh.lockSubsetVertexBuffer ( m, 0, 3 )", "true, false"},
        {"mesh.createSubsetVertexBuffer ( m, 0, 3 )", "true"},
        {"mesh.setSubsetVertexPosition ( m, 0, 0, 1, 2, 3 )", ""},
        {"mesh.getSubsetVertexPosition ( m, 0, 0 )", "nil, nil, nil"},
        {"mesh.lockSubsetVertexBuffer ( m, 0, mesh.kLockModeRead )", "true"},
        {"mesh.setSubsetVertexPosition ( m, 0, 0, 1, 2, 3 )", ""},
        {"mesh.getSubsetVertexPosition ( m, 0, 0 )", "1, 2, 3"},
        // A new buffer is not locked, whatever the old one was.
        {"mesh.createSubsetVertexBuffer ( m, 0, 5 )", "true"},
        {"mesh.getSubsetVertexPosition ( m, 0, 0 )", "nil, nil, nil"},
        {"mesh.lockSubsetVertexBuffer ( m, 0 )", "true"},
        {"mesh.setSubsetVertexPosition ( m, 0, 0, 1, 2, 3 )", ""},
        {"mesh.computeSubsetVertexNormals ( m, 0, 30 )", ""},
        {"mesh.setSubsetVertexPosition ( m, 0, 0, 0, 0, 0 )", ""},
        {"mesh.lockSubsetVertexBuffer ( m, 0, 1 )", "true"},
        {"mesh.getSubsetVertexPosition ( m, 0, 0 )", "1, 2, 3"},
    });
    m_mesh = nullptr;
    Expect({
        {"mesh.getSubsetCount ( m ), mesh.addSubset ( m )", "0, false"},
        {"mesh.getSubsetVertexPosition ( m, 0, 0 )", "nil, nil, nil"},
        {"mesh.updateBoundingVolumes ( m )", ""},
    });
}

TEST_P(AIScriptAPI_MeshTest, ObjectsGrowWithTheirMesh) {
    m_folder.Write("Scenes/x", "");
    m_game->AddReferencedScene("Level", 0);
    m_game->CreatePlayer(0, true);
    const Ref<Scene> scene = m_game->GetReferencedScene("Level");
    m_game->SetCurrentPlayerScene(scene);
    Object* object = scene->CreateObject(Object::kTypeShape);
    object->GetShapeAttributes()->SetMeshInstance(std::make_unique<GFXMeshInstance>());
    object->GetShapeAttributes()->GetMeshInstance()->SetMesh(m_mesh);
    object->Update(true);
    Expect({
        {"mesh.addSubset ( m ), mesh.createSubsetVertexBuffer ( m, 0, 3 )", "true, true"},
        {"mesh.lockSubsetVertexBuffer ( m, 0, 2 )", "true"},
        {"mesh.setSubsetVertexPosition ( m, 0, 0, 5, 6, 7 )", ""},
        {"mesh.unlockSubsetVertexBuffer ( m, 0 )", ""},
        {"mesh.updateBoundingVolumes ( m )", ""},
    });
    object->Update(false);
    EXPECT_EQ(object->GetBoundingBox().max, Vector3(5, 6, 7));
}

}  // namespace

}  // namespace Corvane::EngineCore
