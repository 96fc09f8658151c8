#include "EngineCore/HighLevel/Animation/AnimController.h"

#include <cmath>
#include <vector>

#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectFactory.h"
#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/LowLevel/Graphics/GFXSkinningData.h"
#include "tests/Support/AnimationTest.h"

namespace Corvane::EngineCore {
namespace {

using Testing::IsNear;

class AnimControllerTest : public Testing::AnimationTest {
protected:
    using Mode = AnimController::PlaybackMode;

    AnimControllerTest() {
        m_object->CreateAnimController();
        m_controller = m_object->GetAnimController();
        m_mesh->SetSkeleton(CreateChain({"Hips", "Spine"}));
        m_object->GetShapeAttributes()->SetMeshInstance(std::make_unique<GFXMeshInstance>());
        m_object->GetShapeAttributes()->GetMeshInstance()->SetMesh(m_mesh);
    }

    /// A clip of the bank in which a channel goes from 0 to `end` along an axis, in 30 frames.
    void AddClip(uint32_t number, const char* channel, const Vector3& end) {
        const auto clip = Create<AnimClip>(Resource::kAnimClip, String().Format("%u", number).GetText());
        clip->AddKey(channel, AnimChannel::kTranslation, 0, Vector3());
        clip->AddKey(channel, AnimChannel::kTranslation, 30, end);
        m_bank->SetClip(number, clip);
    }
    const AnimController::BlendLayer& GetLayer(uint8_t layer) const {
        return *m_controller->GetBlendLayer(layer);
    }
    Vector3 GetPlace() const { return m_object->GetTransform().GetTranslation(Space::kParent); }
    Vector3 GetPlace(const char* joint) const {
        const GFXSkinningData& pose = *m_object->GetShapeAttributes()->GetMeshInstance()->GetSkinningData();
        return pose.GetJoints()[pose.GetSkeleton()->GetJointIndex(joint)].translation;
    }

    /// A controller as the versions up to the newest stored it.
    void WriteRecord(uint8_t version, const char* bank, const char* channel, uint32_t options,
                     const Vector4& intervals) {
        File file;
        file.OpenForSave((folder / "record").c_str());
        file.BeginWriteSection();
        file << bank;
        if (version >= 30) file << channel;
        if (version >= 37) file << options << intervals;
        file.EndWriteSection();
        file.Close();
    }
    bool LoadRecord(uint8_t version) {
        File file;
        return file.OpenForLoad((folder / "record").c_str()) && m_controller->Load(file, version);
    }

    ObjectFactory m_objects;
    const Ref<Object> m_object = Ref<Object>::Adopt(m_objects.CreateObject(Object::kTypeShape, 1));
    const Ref<AnimBank> m_bank = Create<AnimBank>(Resource::kAnimBank, "Hero");
    AnimController* m_controller;
    const Ref<GFXMesh> m_mesh = CreateMesh();
};

TEST_F(AnimControllerTest, PlaysTheFirstClipInALoop) {
    AddClip(4, "Object", {30, 0, 0});
    m_controller->SetAnimBank(m_bank);
    EXPECT_EQ(GetLayer(0).keyFrameEnd, 30u);
    EXPECT_EQ(GetLayer(0).cursor, 0);
    EXPECT_EQ(GetLayer(1).cursor, 1);
    m_controller->ChangeClip(0, 4);
    m_controller->SetObjectChannel("Object");
    for (int i = 0; i < 15; ++i) m_controller->RunOneFrame(1 / 60.0f, nullptr);
    EXPECT_NEAR(GetLayer(0).cursor, 15, 0.001f);
    EXPECT_TRUE(IsNear(GetPlace(), {14, 0, 0})) << "the cursor moves behind the picture";
    m_controller->RunOneFrame(0.3f, nullptr);
    EXPECT_EQ(GetLayer(0).cursor, 0);
    // The same clip goes on, another one begins.
    m_controller->RunOneFrame(0.1f, nullptr);
    m_controller->ChangeClip(0, 4);
    EXPECT_EQ(GetLayer(0).cursor, 6);
}

TEST_F(AnimControllerTest, CursorsMoveByTheirMode) {
    AddClip(0, "Object", {});
    m_controller->SetAnimBank(m_bank);
    const struct {
        Mode mode;
        float cursors[5];  ///< the first one is set, the others follow
    } rows[] = {
        {Mode::kOnce, {20, 28, 30, 30, 30}},        {Mode::kOnceReversed, {10, 2, 0, 0, 0}},
        {Mode::kLoop, {16, 24, 0, 8, 16}},          {Mode::kLoopReversed, {10, 2, 30, 22, 14}},
        {Mode::kLoopMirrored, {26, 26, 18, 10, 2}}, {Mode(9), {5, 5, 5, 5, 5}},
    };
    for (const auto& row : rows) {
        m_controller->ChangePlaybackMode(0, row.mode);
        m_controller->ChangePlaybackCursor(0, row.cursors[0]);
        for (float cursor : row.cursors) {
            EXPECT_EQ(GetLayer(0).cursor, cursor) << int(row.mode);
            m_controller->RunOneFrame(8 / 60.0f, nullptr);
        }
    }
    // However fast it goes back and forth, it stays in its range.
    m_controller->ChangePlaybackMode(0, Mode::kLoopMirrored);
    for (int i = 0; i < 100; ++i) {
        m_controller->RunOneFrame(10, nullptr);
        EXPECT_TRUE(GetLayer(0).cursor >= 0 && GetLayer(0).cursor <= 30);
    }
}

TEST_F(AnimControllerTest, ALayerStopsAfterItsLastFrame) {
    AddClip(0, "Object", {30, 0, 0});
    m_controller->SetAnimBank(m_bank);
    m_controller->SetObjectChannel("Object");
    for (bool stops : {false, true}) {
        m_controller->ChangePlaybackIgnoreIfCursorOutOfRange(0, stops);
        m_controller->ChangePlaybackMode(0, Mode::kOnce);
        m_controller->ChangePlaybackCursor(0, 25);
        m_controller->RunOneFrame(1, nullptr);
        m_controller->RunOneFrame(1, nullptr);
        EXPECT_TRUE(IsNear(GetPlace(), {30, 0, 0}));
        EXPECT_EQ(GetLayer(0).isStopped, stops);
        m_object->GetTransform().SetTranslation({5, 5, 5}, Space::kParent);
        m_controller->RunOneFrame(1, nullptr);
        EXPECT_TRUE(IsNear(GetPlace(), stops ? Vector3(5, 5, 5) : Vector3(30, 0, 0)));
    }
}

TEST_F(AnimControllerTest, ClipsEndAndBeginUnseen) {
    AddClip(0, "Hips", {30, 0, 0});
    AddClip(1, "Hips", {0, 30, 0});
    m_controller->SetAnimBank(m_bank);
    m_controller->ChangePlaybackMode(0, Mode::kOnce);
    m_object->GetShapeAttributes()->GetMeshInstance()->UpdateRenderingTime({});
    for (int i = 0; i < 3; ++i) m_controller->RunOneFrame(1, nullptr);
    EXPECT_TRUE(IsNear(GetPlace("Hips"), {30, 0, 0}));
    // Who stands up somewhere else isn't seen lying there before.
    m_controller->ChangeClip(0, 1);
    m_controller->RunOneFrame(1 / 60.0f, nullptr);
    EXPECT_TRUE(IsNear(GetPlace("Hips"), {}));
}

TEST_F(AnimControllerTest, LayersBlendByTheirLevels) {
    AddClip(0, "Object", {30, 0, 0});
    AddClip(1, "Object", {0, 30, 0});
    AddClip(2, "Object", {0, 0, 30});
    m_controller->SetAnimBank(m_bank);
    m_controller->SetObjectChannel("Object");
    for (uint8_t layer = 0; layer < 3; ++layer) {
        m_controller->ChangeClip(layer, layer);
        m_controller->ChangePlaybackCursor(layer, 10);
    }
    const std::pair<Vector3, Vector3> rows[] = {{{1, 0, 0}, {10, 0, 0}},
                                                {{0.25f, 0.75f, 0}, {2.5f, 7.5f, 0}},
                                                {{0.1f, 0.1f, 0.2f}, {2.5f, 2.5f, 5}},
                                                {{0, 2, 0}, {0, 10, 0}}};
    for (const auto& [levels, place] : rows) {
        for (uint8_t layer = 0; layer < 3; ++layer) m_controller->ChangePlaybackLevel(layer, levels[layer]);
        m_controller->Pose();
        EXPECT_TRUE(IsNear(GetPlace(), place));
    }
    // Layers that are not there
    m_controller->ChangePlaybackLevel(8, 1);
    m_controller->ChangePlaybackLevel(255, 1);
    m_controller->Pose();
    EXPECT_EQ(m_controller->GetBlendLayer(8), nullptr);
}

/// With three layers, one that fades out must not change the weights of the others when it is gone.
TEST_F(AnimControllerTest, RotationsBlendWithoutAJump) {
    for (uint32_t i = 0; i < 3; ++i) {
        const auto clip = Create<AnimClip>(Resource::kAnimClip, String().Format("%u", i).GetText());
        Quaternion rotation;
        rotation.SetAxisAngle({0, 1, 0}, float(i) * 0.5f);
        clip->AddKey("Object", AnimChannel::kRotation, 0, rotation);
        m_bank->SetClip(i, clip);
        m_controller->ChangeClip(uint8_t(i), i);
        m_controller->ChangePlaybackLevel(uint8_t(i), 1);
    }
    m_controller->SetAnimBank(m_bank);
    m_controller->SetObjectChannel("Object");
    Quaternion last;
    for (float level = 1; level >= 0; level -= 1 / 64.0f) {
        m_controller->ChangePlaybackLevel(0, level);
        m_controller->Pose();
        const Quaternion rotation = m_object->GetTransform().GetRotation(Space::kParent);
        EXPECT_TRUE(level == 1 || IsNear(rotation, last, 0.01f)) << level;
        last = rotation;
    }
    Quaternion expected;
    expected.SetAxisAngle({0, 1, 0}, 0.75f);
    EXPECT_TRUE(IsNear(last, expected));
}

TEST_F(AnimControllerTest, MovesTheJointsOfTheMesh) {
    AddClip(0, "Hips", {30, 0, 0});
    AddClip(1, "Spine", {0, 0, 30});
    m_controller->SetAnimBank(m_bank);
    m_controller->ChangePlaybackCursor(0, 10);
    m_object->Update(false);
    m_controller->RunOneFrame(0, nullptr);
    EXPECT_TRUE(IsNear(GetPlace("Hips"), {10, 0, 0}));
    EXPECT_TRUE(IsNear(GetPlace("Spine"), {10, 1, 0}));
    EXPECT_FALSE(m_object->IsUpToDate(false)) << "its bounds have changed";

    // What a clip doesn't animate it leaves to the others, or pulls back to how the mesh was bound.
    m_controller->ChangeClip(1, 1);
    m_controller->ChangePlaybackCursor(1, 10);
    m_controller->ChangePlaybackLevel(1, 1);
    m_controller->Pose();
    EXPECT_TRUE(IsNear(GetPlace("Spine"), {10, 0, 10}));
    m_controller->ChangePlaybackIgnoreNotAnimatedChannels(0, false);
    m_controller->ChangePlaybackIgnoreNotAnimatedChannels(1, false);
    m_controller->Pose();
    EXPECT_TRUE(IsNear(GetPlace("Hips"), {5, 0, 0}));
    EXPECT_TRUE(IsNear(GetPlace("Spine"), {5, 0.5f, 5}));
    m_controller->ChangeSkeletonScale(1, 2);
    m_controller->Pose();
    EXPECT_TRUE(IsNear(GetPlace("Spine"), {5, 0.5f, 10}));
}

TEST_F(AnimControllerTest, SmallObjectsAreAnimatedLessOften) {
    AddClip(0, "Object", {30, 0, 0});
    m_bank->Save();
    // Every 0.05 seconds, as its size is in the middle between far and near.
    WriteRecord(43, "Hero", "Object", 0, {0, 0.1f, 0.5f, 0.1f});
    ASSERT_TRUE(LoadRecord(43));
    m_object->GetTransform().SetTranslation({0, 0, -10}, Space::kParent);
    m_object->Update(true);
    const Ref<Object> camera = Ref<Object>::Adopt(m_objects.CreateObject(Object::kTypeCamera, 2));
    const float size = m_object->GetBoundingBox().GetDiagonal() / 10;
    camera->GetCameraAttributes()->fieldOfView = std::atan(size / 0.3f / 2);
    camera->Update(true);
    std::vector<float> places;
    for (int i = 0; i < 6; ++i) {
        m_controller->RunOneFrame(0.02f, camera);
        places.push_back(std::round(GetPlace().x * 10) / 10);
        m_object->GetTransform().SetTranslation({0, 0, -10}, Space::kParent);
    }
    EXPECT_THAT(places, testing::ElementsAre(0, 0, 0, 3.6f, 0, 0));
}

TEST_F(AnimControllerTest, LoadsEveryVersionAndSavesTheNewest) {
    AddClip(0, "Object", {30, 0, 0});
    m_bank->Save();
    for (uint8_t version : {29, 30, 36, 37, 40, 41, 43}) {
        SCOPED_TRACE(int(version));
        WriteRecord(version, "Hero", "Object", 1, {1, 2, 3, 4});
        m_object->DestroyAnimController();
        m_object->CreateAnimController();
        m_controller = m_object->GetAnimController();
        ASSERT_TRUE(LoadRecord(version));
        EXPECT_EQ(m_controller->GetAnimBank(), m_bank);
        EXPECT_EQ(GetLayer(0).keyFrameEnd, 30u);
        ResourceRefs refs;
        EXPECT_TRUE(m_controller->SearchReferencedResources(ResourceRef::kEveryType, refs, false));
        EXPECT_EQ(refs.GetCount(), 2u);

        AnimController copy(m_object);
        copy.Copy(*m_controller);
        const bool hasOptions = version >= 37;
        WriteRecord(43, "Hero", version >= 30 ? "Object" : "", hasOptions + (version <= 40 ? 2 : 0),
                    hasOptions ? Vector4(1, 2, 3, 4) : Vector4(0, 0.1f, 0, 0));
        const std::string expected = folder.Read("record");
        File file;
        file.OpenForSave((folder / "record").c_str());
        copy.Save(file);
        file.Close();
        EXPECT_EQ(folder.Read("record"), expected);
    }
    WriteRecord(43, "Missing", "", 0, {});
    EXPECT_TRUE(LoadRecord(43));
    EXPECT_FALSE(m_controller->IsUseful());
    m_controller->RunOneFrame(1, nullptr);
    m_controller->Pose();
}

}  // namespace
}  // namespace Corvane::EngineCore
