#include "EngineCore/LowLevel/Graphics/GFXMeshInstance.h"

#include "EngineCore/LowLevel/Core/Frustum.h"
#include "EngineCore/LowLevel/Graphics/GFXSkinningData.h"
#include "tests/Support/MeshTest.h"

namespace Corvane::EngineCore {
namespace {

using testing::ElementsAre;
using testing::Pair;

class GFXMeshInstanceTest : public Testing::MeshTest {
protected:
    /// Two triangles, each a subset.
    GFXMeshInstanceTest() {
        for (int i = 0; i < 2; ++i) m_mesh->CreateSubset()->SetVB(MakeVB({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}));
        m_mesh->ComputeBoundingVolumes();
        m_instance.SetMesh(m_mesh);
    }
    static Ref<VB> MakeColors(uint32_t color, uint32_t count = 3) {
        const Ref<VB> vb = VB::Create(VB::kC, VB::kStatic, count);
        vb->Lock(VB::kWrite);
        for (uint32_t i = 0; i < count; ++i)
            vb->GetLocked<uint32_t>(VB::kColor, i) = __builtin_bswap32(color);
        vb->Unlock();
        return vb;
    }
    /// As 0xRRGGBBAA.
    static uint32_t GetColor(const VB* vb) { return __builtin_bswap32(vb->Get<uint32_t>(VB::kColor, 0)); }
    Ref<GFXMaterial> CreateMaterial(const char* name) {
        return Create<GFXMaterial>(Resource::kMaterial, name);
    }

    /// What is saved, loaded into another instance.
    template <typename Write>
    void Load(GFXMeshInstance& instance, uint8_t version, Write write) {
        File file;
        file.OpenForSave((folder / "record").c_str());
        write(file);
        file.Close();
        file.OpenForLoad((folder / "record").c_str());
        instance.Load(file, version);
        EXPECT_EQ(file.GetBytesLeft(), 0u);
    }

    const Ref<GFXMesh> m_mesh = CreateMesh();
    GFXMeshInstance m_instance;
};

TEST_F(GFXMeshInstanceTest, KeepsTheLightThatItsMaterialsUse) {
    const struct {
        bool receives, inLightMap;
        FPUConfig::EffectType effect;
        uint32_t colors;  ///< what is left of them, 0 for nothing
        bool hasLightMap;
    } rows[] = {
        {false, false, FPUConfig::kBaseOnly, 0, false},
        {true, false, FPUConfig::kBaseOnly, 0x112233FF, false},
        {true, true, FPUConfig::kBaseOnly, 0, true},
        {false, false, FPUConfig::kMixByVertexAlpha, 0x00000044, false},
        {true, false, FPUConfig::kMixByVertexAlpha, 0x11223344, false},
        {true, true, FPUConfig::kMixByVertexAlpha, 0x00000044, true},
    };
    const Ref<GFXMaterial> material = CreateMaterial("Wood");
    m_instance.SetMaterial(1, material);
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        material->SetOption(GFXMaterial::kPreLightingReceiver, row.receives);
        material->SetOption(GFXMaterial::kPreLightingInLightMap, row.inLightMap);
        material->textureEffectType = row.effect;
        m_instance.SetColorVB(1, MakeColors(0x11223344));
        m_instance.SetLightMapVB(1, VB::Create(VB::kT, VB::kStatic, 3));
        m_instance.Optimize();
        ASSERT_EQ(m_instance.GetColorVB(1) != nullptr, row.colors != 0);
        if (row.colors) {
            EXPECT_EQ(GetColor(m_instance.GetColorVB(1)), row.colors);
        }
        EXPECT_EQ(m_instance.GetLightMapVB(1) != nullptr, row.hasLightMap);
    }
    m_instance.SetColorVB(1, MakeColors(0x11223344, 2));
    m_instance.Optimize();
    EXPECT_EQ(m_instance.GetColorVB(1), nullptr) << "there are too few";
    m_instance.SetColorVB(1, VB::Create(VB::kPC, VB::kStatic, 3));
    EXPECT_EQ(m_instance.GetColorVB(1), nullptr) << "no mere colours";
}

TEST_F(GFXMeshInstanceTest, DrawsItsOwnLightWithTheMeshsVertices) {
    VB* const vertices = m_mesh->GetSubset(1)->GetVB();
    const auto getDrawn = [&] { return m_instance.GetRuntimeInterleavedVB(1); };
    EXPECT_EQ(getDrawn(), nullptr) << "it has none of its own";
    m_instance.SetColorVB(1, MakeColors(0x11223344));
    const Ref<VB> colored = getDrawn();
    EXPECT_EQ(GetColor(colored), 0x11223344u);
    EXPECT_EQ(colored->Get<Vector3>(VB::kPosition, 1), Vector3(1, 0, 0));
    EXPECT_EQ(getDrawn(), colored) << "it is made once";

    // What changes is seen at once.
    m_instance.GetColorVB(1)->CopyRange(MakeColors(0x55667788), 0, 0, 3);
    EXPECT_EQ(GetColor(getDrawn()), 0x55667788u);
    vertices->Lock(VB::kWrite);
    vertices->GetLocked<Vector3>(VB::kPosition, 1) = {5, 0, 0};
    vertices->Unlock();
    EXPECT_EQ(getDrawn()->Get<Vector3>(VB::kPosition, 1), Vector3(5, 0, 0));
    m_instance.ClearColorVBs();
    EXPECT_EQ(getDrawn(), nullptr);

    m_instance.SetColorVB(1, MakeColors(0x11223344, 2));
    EXPECT_EQ(getDrawn(), nullptr) << "there are too few";
    EXPECT_EQ(m_instance.GetRuntimeInterleavedVB(2), nullptr);
}

TEST_F(GFXMeshInstanceTest, KnowsWhetherItHasToDoWithShadows) {
    const Ref<GFXMaterial> caster = CreateMaterial("Caster");
    caster->SetOption(GFXMaterial::kDynLightingShadowCaster, true);
    caster->SetOption(GFXMaterial::kDynLightingShadowReceiver, false);
    EXPECT_FALSE(m_instance.CastsShadows());
    m_instance.SetMaterial(1, caster);
    EXPECT_TRUE(m_instance.CastsShadows());
    EXPECT_FALSE(m_instance.ReceivesShadows());
    EXPECT_EQ(m_instance.GetMaterial(0), nullptr);
    EXPECT_EQ(m_instance.GetMaterial(2), nullptr);
    m_instance.SetMaterial(0xFFFFFFFF, caster);
    EXPECT_EQ(m_instance.GetMaterialCount(), 2u);
}

TEST_F(GFXMeshInstanceTest, OverridesBeginWithoutEffect) {
    EXPECT_FALSE(m_instance.HasOverrides());
    m_instance.EditOverrides(3)->opacity = {0.5f, 1};
    EXPECT_EQ(m_instance.GetOverrides(3)->opacity.Apply(1), 0.5f);
    EXPECT_EQ(m_instance.GetOverrides(0)->opacity.Apply(1), 1);
    EXPECT_EQ(m_instance.GetOverrides(4), nullptr);
    EXPECT_EQ(m_instance.EditOverrides(0xFFFFFFFF), nullptr);
    m_instance.ClearOverrides();
    EXPECT_EQ(m_instance.GetOverrides(0), nullptr);
}

TEST_F(GFXMeshInstanceTest, SurvivesItsRecord) {
    const Ref<GFXMaterial> wood = CreateMaterial("Wood");
    wood->SetOption(GFXMaterial::kPreLightingReceiver, true);
    m_instance.SetOption(GFXMeshInstance::kIsOccluder, true);
    m_instance.SetOpacity(100);
    m_instance.SetMaterial(1, wood);
    m_instance.SetMaterial(5, wood);
    m_instance.SetColorVB(1, MakeColors(0x112233FF));
    GFXMeshInstance copy, loaded;
    copy.Copy(m_instance);
    Load(loaded, 43, [&](File& file) { ASSERT_TRUE(m_instance.Save(file)); });
    EXPECT_EQ(loaded.GetMaterialCount(), 2u) << "the mesh has no more subsets";
    for (const GFXMeshInstance* instance : {&copy, &loaded}) {
        EXPECT_TRUE(instance->HasOption(GFXMeshInstance::kIsOccluder));
        EXPECT_EQ(instance->GetOpacity(), 100);
        EXPECT_EQ(instance->GetMesh(), m_mesh);
        EXPECT_EQ(instance->GetMaterial(0), nullptr);
        EXPECT_EQ(instance->GetMaterial(1), wood);
        EXPECT_EQ(GetColor(instance->GetColorVB(1)), 0x112233FFu);
        EXPECT_NE(instance->GetColorVB(1), m_instance.GetColorVB(1)) << "each has its own";
    }
}

TEST_F(GFXMeshInstanceTest, OldColorsMakeTheirMaterialsPreLit) {
    const Ref<GFXMaterial> materials[] = {CreateMaterial("Black"), CreateMaterial("Lit")};
    for (const auto& material : materials) {
        material->SetOption(GFXMaterial::kDynLightingReceiver, false);
        material->SetOption(GFXMaterial::kPreLightingReceiver, false);
    }
    Load(m_instance, 10, [&](File& file) {
        file << 0xFFFFFFFFu << 0.5f << 1.0f;
        file.BeginWriteSection();
        file << "Mesh";
        file.EndWriteSection();
        file.BeginWriteSection();
        file << 2u << uint8_t(255) << "Black" << uint8_t(255) << "Lit";
        file.EndWriteSection();
        file.BeginWriteSection();
        file << 2u;
        for (uint32_t color : {0x000000FF, 0x112233FF}) {
            file << uint8_t(255);
            MakeColors(color)->Save(file);
        }
        file.EndWriteSection();
    });
    EXPECT_EQ(m_instance.GetOpacity(), 127);
    EXPECT_TRUE(m_instance.IsBillboard());
    EXPECT_FALSE(m_instance.HasOption(GFXMeshInstance::kIsOccluder));
    EXPECT_FALSE(materials[0]->HasOption(GFXMaterial::kPreLightingReceiver));
    EXPECT_TRUE(materials[1]->HasOption(GFXMaterial::kPreLightingReceiver));
    EXPECT_EQ(m_instance.GetColorVB(0), nullptr);
    EXPECT_EQ(GetColor(m_instance.GetColorVB(1)), 0x112233FFu);
}

TEST_F(GFXMeshInstanceTest, GoesOnWithoutWhatIsMissing) {
    Load(m_instance, 43, [&](File& file) {
        file << 0u << uint8_t(255);
        file.BeginWriteSection();
        file << "Missing";
        file.EndWriteSection();
        file.BeginWriteSection();
        file << 2u << uint8_t(255) << "" << uint8_t(255) << "Missing";
        file.EndWriteSection();
        file.BeginWriteSection();
        file << 3u;
        for (uint32_t count : {2, 3, 3}) {
            file << uint8_t(255);
            MakeColors(0x112233FF, count)->Save(file);
        }
        file.EndWriteSection();
        file.BeginWriteSection();
        file << 1u << uint8_t(255) << 1000u;
        file.EndWriteSection();
    });
    std::vector<std::string> warnings;
    for (const auto& [category, text] : log.Take()) {
        if (text.find("esource") == std::string::npos && text.find("File") == std::string::npos)
            warnings.push_back(text);
    }
    EXPECT_THAT(warnings, testing::IsSupersetOf({"Trying to load a mesh instance with unknown mesh name",
                                                 "Null material name, discarding it.",
                                                 "Invalid material 'Missing', discarding it.",
                                                 "Invalid mesh instance vertex colors : fixed (Mesh.msh)",
                                                 "Invalid mesh instance vertex colors : discarded (Mesh.msh)",
                                                 "Could not load mesh instance lightmap UVs."}));
    EXPECT_EQ(m_instance.GetMesh(), m_mesh);
    EXPECT_EQ(m_instance.GetMaterialCount(), 2u);
    EXPECT_EQ(m_instance.GetColorVB(0)->GetCount(), 3u);
}

TEST_F(GFXMeshInstanceTest, BendsWithItsPose) {
    EXPECT_EQ(m_instance.GetSkinningData(), nullptr);
    const Ref<GFXSkeleton> skeleton = CreateChain({"Arm", "Leg"});
    // The subset doesn't know the skeleton's other joint, but one that is missing.
    GFXMeshSubset& subset = *m_mesh->GetSubset(1);
    subset.SetVB(MakeVB({{1, 0, 0}, {2, 0, 0}, {2, 1, 0}}, VB::kPNTW));
    subset.GetVB()->Lock(VB::kWrite);
    for (uint32_t i = 0; i < 3; ++i) {
        subset.GetVB()->GetLocked<uint8_t>(VB::kWeights, i) = 255;
        subset.GetVB()->GetLocked<uint8_t>(VB::kJoints, i) = i > 0;
    }
    subset.GetVB()->Unlock();
    subset.AddInfluencingJoint(GFXSkeleton::GetKey("Tail"));
    subset.AddInfluencingJoint(GFXSkeleton::GetKey("Leg"));
    m_mesh->SetSkeleton(skeleton);
    m_instance.SetMesh(nullptr);
    m_instance.SetMesh(m_mesh);

    GFXSkinningData& pose = *m_instance.GetSkinningData();
    ASSERT_TRUE(pose.Lock(GFXSkinningData::kWrite));
    pose.GetJoints()[skeleton->GetJointIndex("Leg")].localTranslation = {0, 5, 0};
    pose.Unlock();
    const GFXSkin* skin = m_instance.UpdateSkin(1);
    ASSERT_TRUE(skin);
    EXPECT_EQ(skin->GetVertices()->Get<Vector3>(VB::kPosition, 0), Vector3(1, 0, 0));
    EXPECT_EQ(skin->GetVertices()->Get<Vector3>(VB::kPosition, 1), Vector3(2, 4, 0));
    EXPECT_EQ(m_instance.UpdateSkin(0), nullptr) << "without weights";
    EXPECT_EQ(m_instance.UpdateSkin(2), nullptr);
    EXPECT_FALSE(m_instance.CreateRuntimeDynamicIB(1));
    // Rays hit what is seen.
    Array<GFXMeshInstance::Hit> hits;
    ASSERT_TRUE(m_instance.SearchIntersectingSubsets({{1.9f, 4, 5}, {1.9f, 4, -5}}, hits));
    EXPECT_EQ(hits[0].subset, 1u);
    EXPECT_FALSE(m_instance.SearchIntersectingSubsets({{1.9f, 0.1f, 5}, {1.9f, 0.1f, -5}}, hits));

    // The joints reach further than the mesh at rest.
    Box box;
    ASSERT_TRUE(m_instance.GetBoundingBox(box));
    EXPECT_EQ(box.max.y, 5);
    m_instance.SetInitialPose();
    EXPECT_EQ(m_instance.UpdateSkin(1)->GetVertices()->Get<Vector3>(VB::kPosition, 1), Vector3(2, 0, 0));
}

TEST_F(GFXMeshInstanceTest, DrawsOnlyWhatTheCameraSees) {
    GFXMeshSubset& subset = *m_mesh->GetSubset(0);
    ASSERT_TRUE(GFXMeshGenerator::GeneratePlane(&subset, {}, {1, 0, 0}, {0, 1, 0}, 100, 100, 1));
    subset.AddLOD(MakeIB({0, 1, 2}), 0.5f);
    Matrix44 projection;
    projection.CreateOrtho({0, 0}, {10, 10}, -1, 1);
    Frustum frustum, elsewhere;
    frustum.Setup(Matrix44(), projection);
    projection.CreateOrtho({100, 0}, {110, 10}, -1, 1);
    elsewhere.Setup(Matrix44(), projection);
    EXPECT_TRUE(m_instance.UpdateRuntimeDynamicIB(0, elsewhere)) << "nobody asked for it";

    ASSERT_TRUE(m_instance.CreateRuntimeDynamicIB(0));
    EXPECT_FALSE(m_instance.CreateRuntimeDynamicIB(2));
    ASSERT_TRUE(m_instance.UpdateRuntimeDynamicIB(0, frustum));
    const GFXIndexBuffer* ib = m_instance.ChooseIB(0, 1);
    EXPECT_GE(ib->GetDrawCount(), 10 * 10 * 12u);
    EXPECT_LT(ib->GetDrawCount(), 20 * 20 * 12u);
    EXPECT_EQ(m_instance.ChooseIB(0, 0.9f), subset.GetIB());
    EXPECT_EQ(m_instance.ChooseIB(0, 0.1f), subset.GetLODs()[0].ib);
    EXPECT_FALSE(m_instance.UpdateRuntimeDynamicIB(0, elsewhere));

    // Scripts may change the mesh between two frames.
    subset.GetVB()->Lock(VB::kReadWrite);
    for (uint32_t i = 0; i < subset.GetVB()->GetCount(); ++i)
        subset.GetVB()->GetLocked<Vector3>(VB::kPosition, i).x += 100;
    subset.GetVB()->Unlock();
    EXPECT_FALSE(m_instance.UpdateRuntimeDynamicIB(0, frustum));
    EXPECT_TRUE(m_instance.UpdateRuntimeDynamicIB(0, elsewhere));
    subset.GetIB()->Lock(IB::kWrite);
    reinterpret_cast<uint16_t*>(subset.GetIB()->GetLocked())[0] = 0xFFFF;
    subset.GetIB()->Unlock();
    EXPECT_TRUE(m_instance.UpdateRuntimeDynamicIB(0, elsewhere)) << "there is no such vertex";
    EXPECT_EQ(m_instance.ChooseIB(0, 1), subset.GetIB()) << "the device decides what it can draw";
}

}  // namespace
}  // namespace Corvane::EngineCore
