#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/LowLevel/Graphics/GFXMeshGenerator.h"
#include "EngineCore/LowLevel/Graphics/GFXSkinningData.h"
#include "tests/Support/FakeMovie.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/ScriptTest.h"

namespace Corvane::EngineCore {

namespace {

/// `object` shows a mesh of two boxes, `empty` is of no type.
class AIScriptAPI_ShapeTest : public Testing::ScriptTest {
protected:
    AIScriptAPI_ShapeTest() : ScriptTest(AIScriptAPI_Shape) {
        m_mesh = Create<GFXMesh>(Resource::kMesh, "Mesh");
        for (int i = 0; i < 2; ++i) GFXMeshGenerator::GenerateBox(m_mesh->CreateSubset(), {1, 1, 1}, {});
        m_material = Create<GFXMaterial>(Resource::kMaterial, "Red");
        m_object = CreateObject("object");
        m_empty = CreateObject("empty");
        Show(*m_object, m_mesh);
    }

    template <typename T>
    static Ref<T> Create(Resource::Type type, const char* name) {
        return Ref<T>::Adopt(static_cast<T*>(Resource::GetFactory()->CreatePersistantResource(type, name)));
    }
    Ref<Object> CreateObject(const char* name) {
        Ref<Object> object = m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID);
        Name(name, object.Get());
        return object;
    }
    static GFXMeshInstance& Show(Object& object, GFXMesh* mesh) {
        object.CreateAttributes(Object::kTypeShape);
        object.GetShapeAttributes()->SetMeshInstance(std::make_unique<GFXMeshInstance>());
        object.GetShapeAttributes()->GetMeshInstance()->SetMesh(mesh);
        return *object.GetShapeAttributes()->GetMeshInstance();
    }
    GFXMeshInstance& GetInstance() const { return *m_object->GetShapeAttributes()->GetMeshInstance(); }

    Ref<GFXMesh> m_mesh;
    Ref<GFXMaterial> m_material;
    Ref<Object> m_object;
    Ref<Object> m_empty;
    Testing::LogCapture m_log;
};
SCRIPT_TESTS(AIScriptAPI_ShapeTest);

TEST_P(AIScriptAPI_ShapeTest, MeshesAndTheirMaterials) {
    Name("mesh", m_mesh.Get());
    Expect({
        {"shape.getMeshName ( object ), shape.getMesh ( object )", "'Mesh', mesh"},
        {"shape.getMeshSubsetCount ( object ), shape.getMeshTriangleCount ( object )", "2, 24"},
        {"shape.getMeshVertexCount ( object )",
         std::to_string(2 * m_mesh->GetSubset(0)->GetVB()->GetCount())},
        {"shape.getMeshOpacity ( object )", "1"},
        {"shape.setMeshOpacity ( object, 0.5 )", ""},
        {"shape.getMeshOpacity ( object )", "0.498039"},
        {"shape.setMeshOpacity ( object, -1 )", ""},
        {"shape.getMeshOpacity ( object )", "0"},

        {"shape.setMeshSubsetMaterial ( object, 1, 'Red' )", ""},
        {"shape.getMeshSubsetMaterialName ( object, 0 ), shape.getMeshSubsetMaterialName ( object, 1 )",
         "'', 'Red'"},
        {"shape.compareMeshSubsetMaterial ( object, 1, 'Red' )", "true"},
        {"shape.compareMeshSubsetMaterial ( object, 1, 'red' )", "false"},
        {"shape.compareMeshSubsetMaterial ( object, 0, '' )", "false"},
        {"shape.setMeshMaterial ( object, 'None' )", ""},
        {"shape.getMeshSubsetMaterialName ( object, 1 )", "'Red'"},
        {"shape.setMeshMaterial ( object, 'Red' )", ""},
        {"shape.getMeshSubsetMaterialName ( object, 0 )", "'Red'"},
        {"shape.setMeshMaterial ( object, '' )", ""},
        {"shape.getMeshSubsetMaterialName ( object, 0 )", "''"},
        // Far beyond every mesh.
        {"shape.setMeshSubsetMaterial ( object, 4e9, 'Red' )", ""},

        {"shape.enableMeshFrustumCulling ( object, false )", ""},
    });
    EXPECT_TRUE(GetInstance().GetRuntimeDynamicIB(1));
}

TEST_P(AIScriptAPI_ShapeTest, ScriptsMakeMeshes) {
    Expect({
        {"shape.getMesh ( empty ), shape.getMeshName ( empty ), shape.getMeshTriangleCount ( empty )",
         "nil, '', 0"},
        {"shape.createRuntimeMesh ( nil ), shape.createRuntimeMesh ( empty )", "false, true"},
        {"shape.getMeshName ( empty ), shape.getMeshSubsetCount ( empty )", "'Temporary resource', 0"},
        {"shape.getMesh ( empty )", "handle"},
        {"shape.overrideMeshMaterialDiffuse ( empty, 1, 1, 1, 1 )", ""},
        // Materials stay with the instance.
        {"shape.setMeshMaterial ( object, 'Red' )", ""},
        {"shape.createRuntimeMesh ( object )", "true"},
        {"shape.getMeshSubsetMaterialName ( object, 1 )", "'Red'"},
    });
    EXPECT_FALSE(m_empty->GetShapeAttributes()->GetMeshInstance()->HasOverrides());
    // A new subset has neither vertices nor indices.
    GetInstance().GetMesh()->CreateSubset();
    Expect({{"shape.getMeshTriangleCount ( object ), shape.getMeshVertexCount ( object )", "0, 0"}});
}

TEST_P(AIScriptAPI_ShapeTest, ColorsAndValuesAreOverridden) {
    m_material->diffuse = GFXColor(0xC8640000);
    GetInstance().SetMaterial(0, m_material);
    Expect({
        {"shape.getMeshSubsetMaterialOpacityOverride ( object, 0 )", "1, 0"},
        {"shape.getMeshSubsetMaterialOpacityThresholdOverride ( object, 0 )", "0, 0"},
        {"shape.getMeshSubsetMaterialEffectIntensityOverride ( object, 0 )", "1, 0"},
        {"shape.overrideMeshSubsetMaterialDiffuse ( object, 3, 1.5, -2, 0.5, 0.5 )", ""},
        {"shape.getMeshSubsetMaterialDiffuseOverride ( object, 3 )", "1, 0, 0.498039, 0.498039"},
        // Now there are some for each subset before it, too.
        {"shape.getMeshSubsetMaterialDiffuseOverride ( object, 1 )", "0, 0, 0, 0"},
        {"shape.getMeshSubsetMaterialOpacityOverride ( object, 0 )", "0, 0"},
        // Games that think of bytes get white.
        {"shape.overrideMeshMaterialSpecular ( object, 255, 255, 255, 255 )", ""},
        {"shape.getMeshSubsetMaterialSpecularOverride ( object, 1 )", "1, 1, 1, 1"},
        {"shape.getMeshSubsetMaterialSpecularOverride ( object, 2 )", "0, 0, 0, 0"},
        {"shape.overrideMeshSubsetMaterialOpacity ( object, 0, 3, -1 )", ""},
        {"shape.getMeshSubsetMaterialOpacityOverride ( object, 0 )", "1, 0"},
        {"shape.overrideMeshSubsetMaterialOpacityThreshold ( object, 0, 0.25, 0 / 0 )", ""},
        {"shape.getMeshSubsetMaterialOpacityThresholdOverride ( object, 0 )", "0.25, 0"},
        {"shape.overrideMeshSubsetMaterialEffectIntensity ( object, 0, 0.5, 2 )", ""},
        {"shape.getMeshSubsetMaterialEffectIntensityOverride ( object, 0 )", "0.5, 1"},

        {"shape.setMeshAdditionalDiffuse ( object, 0.5, 0.5, 0.5 )", ""},
        {"shape.overrideMeshSubsetMaterialEmissive ( object, 4e9, 1, 1, 1, 1 )", ""},
        {"shape.getMeshSubsetMaterialEmissiveOverride ( object, 4e9 )", "0, 0, 0, 0"},
    });
    EXPECT_EQ(GetInstance().GetOverrides(0)->diffuse, GFXColor(0xFFE37FFF));
    EXPECT_EQ(GetInstance().GetOverrides(1)->diffuse, GFXColor(0x7F7F7FFF));
}

TEST_P(AIScriptAPI_ShapeTest, MapsAreOverridden) {
    const auto texture = Create<Resource>(Resource::kTexture, "Picture");
    const auto clip = Create<Resource>(Resource::kTextureClip, "Clip");
    m_material->maps[GFXMaterial::kNormalMap] = clip;
    GetInstance().SetMaterial(0, m_material);
    const std::string overrideMap = "shape.overrideMeshSubsetMaterialEffectMap0 ( object, 0, ";
    const std::string map = "shape.getMeshSubsetMaterialEffectMap0Override ( object, 0 )";
    Expect({
        {map, "'', 0"},
        {overrideMap + "'Clip', shape.kMapTypeTextureClip )", ""},
        {map, "'Clip', 2"},
        {overrideMap + "'Picture', shape.kMapTypeUnknown )", ""},
        {overrideMap + "'None', 1 )", ""},
        {map, "'Clip', 2"},
        // Without a type, or with more behind it, the map is a texture.
        {overrideMap + "'Picture' )", ""},
        {map, "'Picture', 1"},
        {overrideMap + "'Clip', 257 + 1 )", ""},
        {overrideMap + "'Picture', 2, 0 )", ""},
        {map, "'Picture', 1"},
        {overrideMap + "'', 9 )", ""},
        {map, "'', 0"},

        {"shape.overrideMeshMaterialNormalMap ( object, 'Clip', 2 )", ""},
        {"shape.getMeshSubsetMaterialNormalMapOverride ( object, 1 )", "'Clip'"},
        {"shape.overrideMeshMaterialNormalMap ( object, '' )", ""},
        {"shape.getMeshSubsetMaterialNormalMapOverride ( object, 1 )", "''"},
        {"shape.getMeshSubsetMaterialSpecularMapOverride ( nil, 1 )", "''"},

        {"shape.getMeshSubsetMaterialNormalMap ( object, 0 )", "'Clip', 2"},
        {"shape.getMeshSubsetMaterialEffectMap1 ( object, 0 )", "'', 0"},
        {"shape.getMeshSubsetMaterialSpecularMap ( object, 1 )", "'', 0"},

        {"shape.getMeshSubsetMaterialEffectMap1AdditionalUVScale ( object, 7 )", "1, 1"},
        {"shape.setMeshSubsetMaterialEffectMap0AdditionalUVRotation ( object, 0, 0.5, 1, 180 )", ""},
        {"shape.getMeshSubsetMaterialEffectMap0AdditionalUVRotation ( object, 0 )", "0.5, 1, 3.14159"},
        {"shape.getMeshSubsetMaterialEffectMap1AdditionalUVRotation ( object, 0 )", "0, 0, 0"},
        {"shape.setMeshSubsetMaterialEffectMap1AdditionalUVOffset ( object, 0, 2, 3 )", ""},
        {"shape.getMeshSubsetMaterialEffectMap1AdditionalUVOffset ( object, 0 )", "2, 3"},
        {"shape.getMeshSubsetMaterialEffectMap1AdditionalUVScale ( object, 0 )", "1, 1"},
    });
}

TEST_P(AIScriptAPI_ShapeTest, MoviesPlay) {
    Resource::GetFactory()->SetCreator(Resource::kMovie,
                                       []() -> Resource* { return new Testing::FakeMovie; });
    const auto own = Resource::GetFactory()->Get<Testing::FakeMovie>(Resource::kMovie, "Own");
    const auto other = Resource::GetFactory()->Get<Testing::FakeMovie>(Resource::kMovie, "Other");
    const std::string cursor = "shape.getMeshSubsetMaterialEffectMap0MoviePlaybackCursor ( object, 0 )";
    Expect({{cursor, "-1"}});
    GetInstance().SetMaterial(0, m_material);
    Expect({{cursor, "-1"}});
    m_material->maps[GFXMaterial::kBaseMap] = own;
    Expect({
        {cursor, "2.5"},
        {"shape.playMeshSubsetMaterialEffectMap0Movie ( object, 0 )", ""},
        {"shape.pauseMeshSubsetMaterialEffectMap0Movie ( object, 0 )", ""},
        {"shape.overrideMeshSubsetMaterialEffectMap0 ( object, 0, 'Other', shape.kMapTypeMovie )", ""},
        {"shape.stopMeshSubsetMaterialEffectMap0Movie ( object, 0 )", ""},
        {"shape.getMeshSubsetMaterialEffectMap0MovieBufferingProgress ( object, 0 )", "1"},
        {"shape.getMeshSubsetMaterialEffectMap0MoviePlaybackProgress ( object, 1 )", "-1"},
        {"shape.setMeshSubsetMaterialEffectMap0MovieTransparentColor ( object, 0, 1, 0, 0, 0 )", ""},
    });
    EXPECT_EQ(own->notes, "play pause ");
    EXPECT_EQ(other->notes, "stop ");
    EXPECT_EQ(other->transparentColor, GFXColor(0xFF000000));
    Expect({{"shape.setMeshSubsetMaterialEffectMap0MovieTransparentColor ( object, 0, 1, 0, 0, -1 )", ""}});
    EXPECT_EQ(other->transparentColor, std::nullopt);
}

/// An object whose mesh has two joints, one unit above each other.
class AIScriptAPI_ShapeJointTest : public AIScriptAPI_ShapeTest {
protected:
    AIScriptAPI_ShapeJointTest() {
        const auto skeleton = Create<GFXSkeleton>(Resource::kSkeleton, "Skeleton");
        GFXSkeleton::Joint joint;
        joint.name = "root";
        skeleton->AddJoint(joint);
        joint.name = "tip";
        joint.parentKey = GFXSkeleton::GetKey("root");
        joint.translation = {0, 1, 0};
        skeleton->AddJoint(joint);
        m_mesh->SetSkeleton(skeleton);
        Show(*m_object, m_mesh);
        m_object->GetTransform().SetTranslation({10, 0, 0}, Space::kGlobal);
    }
};
SCRIPT_TESTS(AIScriptAPI_ShapeJointTest);

TEST_P(AIScriptAPI_ShapeJointTest, ScriptsBendSkeletons) {
    const std::string first = Call("shape.getSkeletonJointNameAt ( object, 0 )");
    Expect({
        {"shape.getSkeletonName ( object ), shape.getSkeletonJointCount ( object )", "'Skeleton', 2"},
        {"shape.getSkeletonJointNameAt ( object, 256 ), shape.getSkeletonJointNameAt ( object, 2 )",
         first + ", ''"},
        {"shape.getSkeletonJointParentJointName ( object, 'tip' )", "'root'"},
        {"shape.getSkeletonJointParentJointName ( object, 'root' )", "''"},
        {"shape.getSkeletonJointTranslation ( object, 'tip', 0 )", "10, 1, 0"},
        {"shape.getSkeletonJointTranslation ( object, 'tip', 5 )", "0, 1, 0"},
        {"shape.getSkeletonJointTranslation ( object, 'none', 2 )", "nil, nil, nil"},

        {"shape.overrideSkeletonJointTranslation ( object, 'tip', 10, 3, 0, 0, 7 )", ""},
        {"shape.getSkeletonJointTranslation ( object, 'tip', 2 )", "0, 3, 0"},
        {"shape.overrideSkeletonJointTranslation ( object, 'tip', 0, 3, 0, 2, 0.5 )", ""},
        {"shape.getSkeletonJointTranslation ( object, 'tip', 2 )", "0, 2, 0"},
        {"shape.overrideSkeletonJointTranslation ( object, 'tip', 0, 3, 0, 2, 0 / 0 )", ""},
        {"shape.getSkeletonJointTranslation ( object, 'tip', 2 )", "0, 1, 0"},

        {"shape.setSkeletonJointScale ( object, 'root', 1, 4, 1 )", ""},
        {"shape.getSkeletonJointTranslation ( object, 'tip', 2 )", "0, 4, 0"},
        {"shape.setSkeletonJointUniformScale ( object, 'root', 1 )", ""},
        {"shape.setSkeletonJointTranslation ( object, 'tip', 0, 0, 5 )", ""},
        {"shape.getSkeletonJointTranslation ( object, 'tip', 2 )", "0, 1, 5"},
        {"shape.setSkeletonJointRotation ( object, 'root', 0, 90, 0 )", ""},
        {"shape.getSkeletonJointTranslation ( object, 'tip', 2 )", "0, 1, 5"},
    });
    EXPECT_TRUE(m_object->HasRuntime(Object::kRuntimeBoundsOutOfDate));

    // Angles come back as they were given, and axes turn with them.
    Expect({{"shape.overrideSkeletonJointRotation ( object, 'root', 0, 0, 90, 2, 1 )", ""}});
    const auto expectNear = [&](const std::string& call, const Vector3& expected) {
        Vector3 found;
        EXPECT_EQ(std::sscanf(Call(call).c_str(), "%f, %f, %f", &found.x, &found.y, &found.z), 3) << call;
        EXPECT_TRUE(found.IsEqualTo(expected, 1e-3f)) << call << " gives " << Call(call);
    };
    expectNear("shape.getSkeletonJointRotation ( object, 'root', 2 )", {0, 0, 90});
    expectNear("shape.getSkeletonJointXAxis ( object, 'root', 0 )", {0, 1, 0});
    expectNear("shape.getSkeletonJointYAxis ( object, 'root', 2 )", {-1, 0, 0});
    expectNear("shape.getSkeletonJointZAxis ( object, 'root', 2 )", {0, 0, 1});
    expectNear("shape.getSkeletonJointTranslation ( object, 'tip', 2 )", {-1, 0, 5});
}

TEST_P(AIScriptAPI_ShapeJointTest, SkeletonsFollowEachOther) {
    Show(*m_empty, m_mesh);
    Expect({
        {"shape.addSkeletonCloneModifier ( empty, object )", ""},
        {"shape.addSkeletonCloneModifier ( object, empty )", ""},
        {"shape.overrideSkeletonJointTranslation ( object, 'tip', 0, 3, 0, 2, 1 )", ""},
        {"shape.getSkeletonJointTranslation ( empty, 'tip', 2 )", "0, 3, 0"},
        {"shape.overrideSkeletonJointTranslation ( empty, 'tip', 0, 4, 0, 2, 1 )", ""},
        {"shape.getSkeletonJointTranslation ( object, 'tip', 2 )", "0, 4, 0"},
    });
    m_empty->DestroyAttributes(Object::kTypeShape);
    Expect({{"shape.overrideSkeletonJointTranslation ( object, 'tip', 0, 5, 0, 2, 1 )", ""}});
}

TEST_P(AIScriptAPI_ShapeTest, CurvesAreDrawn) {
    Expect({
        {"shape.addCurve ( nil, 0 ), shape.getCurveCount ( empty )", "false, 0"},
        {"shape.addCurve ( empty, 258 ), shape.addCurve ( empty, 0 ), shape.getCurveCount ( empty )",
         "true, true, 2"},
        {"shape.evaluateCurve ( empty, 1, 0.5 )", "0, 0, 0, 1, 1, 1, 1"},
        {"shape.addCurvePoint ( empty, 1, 0, 0, 0 )", ""},
        {"shape.addCurvePoint ( empty, 1, 10, 20, 30 )", ""},
        {"shape.addCurvePoint ( empty, 2, 1, 1, 1 )", ""},
        {"shape.getCurvePointCount ( empty, 1 ), shape.getCurvePointCount ( empty, 2 )", "2, 0"},
        {"shape.getCurvePoint ( empty, 1, 1 )", "10, 20, 30"},
        {"shape.getCurvePoint ( empty, 1, 2 )", "0, 0, 0"},
        {"shape.setCurvePoint ( empty, 1, 2, 1, 1, 1 )", ""},
        {"shape.setCurveStartOpacity ( empty, 1, 0.5 )", ""},
        {"shape.setCurveEndColor ( empty, 1, 2, -1, 0 )", ""},
        {"shape.getCurveStartColor ( empty, 1 )", "1, 1, 1"},
        {"shape.getCurveEndColor ( empty, 1 )", "1, 0, 0"},
        {"shape.evaluateCurve ( empty, 1, 0 / 0 )", "0, 0, 0, 1, 1, 1, 0.498039"},
        {"shape.evaluateCurve ( empty, 1, 0.5 )", "5, 10, 15, 1, 0.5, 0.5, 0.74902"},
        {"shape.evaluateCurve ( empty, 1, 1.5 )", "10, 20, 30, 1, 0, 0, 1"},
        {"shape.evaluateCurve ( empty, 2, 1 )", "0, 0, 0, 0, 0, 0, 0"},
    });
    EXPECT_EQ(m_empty->GetShapeAttributes()->GetCurves()[0].curve.GetType(), Curve3::kBezier);
    m_empty->Update(false);
    EXPECT_EQ(m_empty->GetBoundingBox().max, Vector3(10, 20, 30));
    Expect({
        {"shape.removeCurvePoint ( empty, 1, 0 )", ""},
        {"shape.removeCurvePoint ( empty, 1, 1 )", ""},
        {"shape.getCurvePoint ( empty, 1, 0 )", "10, 20, 30"},
        {"shape.removeCurve ( empty, 2 )", ""},
        {"shape.removeCurve ( empty, 0 )", ""},
        {"shape.getCurvePointCount ( empty, 0 )", "1"},
        {"shape.removeCurve ( empty, 0 )", ""},
        {"shape.addCurvePoint ( empty, 0, 1, 1, 1 )", ""},
        {"shape.getCurveCount ( empty )", "0"},
    });
}

}  // namespace

}  // namespace Corvane::EngineCore
