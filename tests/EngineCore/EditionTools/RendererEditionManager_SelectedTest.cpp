#include "EngineCore/HighLevel/Dynamics/DYNController.h"
#include "EngineCore/HighLevel/Sound/SoundController.h"
#include "EngineCore/LowLevel/Graphics/GFXSkeleton.h"
#include "tests/Support/OverlayTest.h"

namespace Corvane::EngineCore {

using Edition = SceneEditionManager;
using Testing::Extent;
using Testing::Picture;

namespace {

class RendererEditionManagerSelectedTest : public Testing::OverlayTest {
protected:
    Object* AddSelected(uint32_t types, const Vector3& place) {
        Object* object = AddVisible(types, place);
        GetEdition().SelectObject(object, true);
        return object;
    }
};

}  // namespace

TEST_F(RendererEditionManagerSelectedTest, ShowsBoundsOfWhatIsSelected) {
    Object* object = AddShape(CreateBox({2, 1, 0}), nullptr, {2, 1, 0});
    object->GetShapeAttributes()->GetMeshInstance()->SetOpacity(0);
    GetEdition().SetDisplayFilter(Edition::kDisplayFilterBoundingVolumes);
    EXPECT_EQ(DrawExtent(), Extent());
    GetEdition().SelectObject(object, true);
    const float radius = object->GetBoundingSphere().radius;
    EXPECT_EQ(DrawExtent(), Extent(2 - radius, 1 - radius, 2 + radius, 1 + radius));
    GetEdition().SetDisplayFilter(0);
    EXPECT_EQ(DrawExtent(), Extent());
}

TEST_F(RendererEditionManagerSelectedTest, ShowsRigidBodiesWhereTheyCollide) {
    Object* group = AddVisible(Object::kTypeGroup, {1, 1, 0});
    Object* object = AddSelected(0, {1, 1, 0});
    group->GetGroupAttributes()->AddSubObject(object, true);
    object->CreateDYNController();
    DYNController& body = *object->GetDYNController();
    body.SetOffset({1, 0, 0});

    body.CreateSphereBody(0.5f);
    EXPECT_EQ(DrawExtent(), Extent(1.5f, 0.5f, 2.5f, 1.5f));
    body.CreateCapsuleBody(0.25f, 1, 1);
    EXPECT_EQ(DrawExtent(), Extent(1.75f, 0.25f, 2.25f, 1.75f));
    body.CreateBoxBody({2, 0.5f, 0.1f});
    EXPECT_EQ(DrawExtent(), Extent(1, 0.75f, 3, 1.25f));
    // Everything turns with a group.
    Quaternion quarter;
    quarter.SetAxisAngle({0, 0, 1}, Math::kPi / 2);
    group->GetTransform().SetRotation(quarter, Space::kGlobal);
    Vector3 center = {1, 0, 0};
    object->GetTransform().LocalToGlobal(center, true, true, true, true);
    EXPECT_EQ(DrawExtent(), Extent(0.75f, center.y - 1, 1.25f, center.y + 1));
    group->GetTransform().SetRotation({}, Space::kGlobal);

    body.CreateCompositeBody();
    body.AddCompositeBodySphereGeom({0, 0, 0}, 0.5f);
    body.AddCompositeBodyBoxGeom({0, 1, 0}, {0.5f, 0.5f, 0.1f});
    body.FinalizeCompositeBody();
    const Picture awake = Draw();
    EXPECT_EQ(Extent(awake), Extent(1.5f, 0.5f, 2.5f, 2.25f));
    EXPECT_TRUE(HasColor(awake, 2, 1, 0x60A660FF));
    body.Enable(DYNController::kIdle, true);
    EXPECT_TRUE(HasColor(Draw(), 2, 1, 0xA66060FF));
}

TEST_F(RendererEditionManagerSelectedTest, ShowsWhatJointsConnectWhileItIsThere) {
    Object *object = AddSelected(0, {0, 0, 0}), *other = AddVisible(0, {2, 0, 0});
    object->CreateDYNController();
    DYNController& body = *object->GetDYNController();
    body.CreateSphereBody(0.1f);
    ASSERT_TRUE(body.CreateJoint(DYNController::kBall, 1, other));
    body.SetJointVector(DYNController::kBall, 1, DYNController::kAnchor, {1, 1, 0});
    EXPECT_EQ(DrawExtent(), Extent(-0.1f, -0.1f, 2, 1));
    m_scene->RemoveObject(other, false);
    EXPECT_EQ(DrawExtent(), Extent(-0.1f, -0.1f, 1, 1));
}

TEST_F(RendererEditionManagerSelectedTest, ShowsHowFarSoundsAreHeard) {
    Object* object = AddSelected(0, {0, 0, 0});
    object->CreateSoundController();
    SoundController& sounds = *object->GetSoundController();
    sounds.SetAttenuationReferenceDistance(0.5f);
    sounds.SetAttenuationRolloffFactor(2);
    EXPECT_EQ(DrawExtent(), Extent());
    sounds.EnableDistanceAttenuation(true);
    const Picture picture = Draw();
    constexpr float kEighth = 0.5f + 7 * 0.25f;
    EXPECT_EQ(Extent(picture), Extent(-kEighth, -kEighth, kEighth, kEighth));
    sounds.SetAttenuationRolloffFactor(0);
    EXPECT_EQ(DrawExtent(), Extent(-0.5f, -0.5f, 0.5f, 0.5f));
}

TEST_F(RendererEditionManagerSelectedTest, ShowsSkeletons) {
    ChooseFont();
    const Ref<GFXSkeleton> skeleton = GFXSkeleton::Create();
    GFXSkeleton::Joint joint;
    joint.name = "Foot";
    skeleton->AddJoint(joint);
    joint.parentKey = GFXSkeleton::GetKey(joint.name);
    joint.name = "";
    joint.translation = {0, 1, 0};
    skeleton->AddJoint(joint);
    const Ref<GFXMesh> mesh = CreateBox({0.1f, 0.1f, 0});
    mesh->SetSkeleton(skeleton);
    Object* object = AddShape(mesh, nullptr, {2, 1, 0});
    object->GetShapeAttributes()->GetMeshInstance()->SetOpacity(0);
    GetEdition().SelectObject(object, true);

    constexpr uint32_t kBones = Edition::kDisplayFilterSkeletons,
                       kJoints = Edition::kDisplayFilterSkeletonJoints;
    GetEdition().SetDisplayFilter(kBones);
    EXPECT_EQ(DrawExtent(), Extent()) << "shapes aren't shown";
    GetEdition().SetDisplayFilter(Edition::kDisplayFilterShapes | kBones);
    EXPECT_EQ(DrawExtent(), Extent(2, 1, 2, 2));
    GetEdition().SetDisplayFilter(Edition::kDisplayFilterShapes | kJoints);
    // The axes are as long as a tenth of the screen, and the name is there.
    const Extent joints = DrawExtent();
    EXPECT_NEAR(joints.right, 2.75f, 0.1f);
    EXPECT_NEAR(joints.top, 2.75f, 0.1f);
    EXPECT_LT(joints.left, 1.9f);
}

TEST_F(RendererEditionManagerSelectedTest, DrawsEverythingAtOnce) {
    Testing::LogCapture log;
    for (uint32_t types = 0; types < 1 << Object::kTypeCount; types = types * 2 + 1) {
        for (const float x : {-2.f, 2.f}) {
            Object* object = AddSelected(types, {x, 0, 0});
            for (const Object::Status controller :
                 {Object::kStatusNAVController, Object::kStatusDYNController, Object::kStatusSoundController})
                object->CreateController(controller);
        }
    }
    GetEdition().SetDisplayFilter(0xFFFFFFFF);
    GetEdition().SetToolMode(Edition::kTranslation);
    EXPECT_FALSE(DrawExtent() == Extent());
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
    GetEdition().ClearObjectSelection(true);
    m_scene->Clear();
    EXPECT_TRUE(m_renderer->Draw(m_scene, true));
}

}  // namespace Corvane::EngineCore
