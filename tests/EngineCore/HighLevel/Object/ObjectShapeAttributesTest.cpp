#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"

#include "EngineCore/LowLevel/Graphics/GFXMeshGenerator.h"
#include "EngineCore/LowLevel/Graphics/GFXSkinningData.h"
#include "tests/Support/AttributesTest.h"
#include "tests/Support/Geometry.h"

namespace Corvane::EngineCore {

namespace {

using Testing::IsNear;

class ObjectShapeAttributesTest : public Testing::AttributesTest {
protected:
    /// Two equal cubes, each a subset.
    ObjectShapeAttributesTest() {
        for (int i = 0; i < 2; ++i) GFXMeshGenerator::GenerateBox(m_cubes->CreateSubset(), {2, 2, 2}, {});
        m_cubes->ComputeBoundingVolumes();
        m_shape.SetMeshInstance(std::unique_ptr<GFXMeshInstance>(m_mesh));
        m_mesh->SetMesh(m_cubes);
    }

    const Ref<GFXMesh> m_cubes = MakeResource<GFXMesh>(Resource::kMesh, "cubes");
    const Ref<Object> m_object = Create(Object::kTypeShape);
    ObjectShapeAttributes& m_shape = *m_object->GetShapeAttributes();
    GFXMeshInstance* const m_mesh = new GFXMeshInstance;
};

TEST_F(ObjectShapeAttributesTest, EnclosesMeshAndCurves) {
    Quaternion rotation;
    rotation.SetAngles(0, Math::kPi / 4, 0);
    m_object->GetTransform().SetRotation(rotation, Space::kParent);
    m_object->Update(true);
    const float wide = std::sqrt(2.0f);
    EXPECT_TRUE(IsNear(m_object->GetBoundingBox().max, {wide, 1, wide}));

    m_object->GetTransform().SetRotation({}, Space::kParent);
    m_mesh->SetOption(GFXMeshInstance::kPointBillboard, true);
    m_object->Update(true);
    const float round = std::sqrt(3.0f);
    EXPECT_TRUE(IsNear(m_object->GetBoundingBox().min, {-round, -round, -round}));

    m_mesh->SetOption(GFXMeshInstance::kPointBillboard, false);
    m_shape.AddCurve()->curve.AddPoint({0, 5, 0});
    m_shape.AddCurve()->curve.AddPoint({0, 0, 6});
    m_object->Update(true);
    EXPECT_TRUE(IsNear(m_object->GetBoundingBox().max, {1, 5, 6}));
    m_shape.SetMeshInstance(nullptr);
    m_shape.RemoveCurveAt(0);
    m_shape.RemoveCurveAt(1);
    ASSERT_EQ(m_shape.GetCurves().GetCount(), 1u);
    EXPECT_EQ(m_shape.GetCurves()[0].curve.GetPoints()[0], Vector3(0, 0, 6));
    m_object->Update(true);
    EXPECT_TRUE(IsNear(m_object->GetBoundingBox().max, {0, 0, 6}));
}

TEST_F(ObjectShapeAttributesTest, IsHitWhereItIsInTheWorld) {
    m_object->GetTransform().SetTranslation({0, 0, 20}, Space::kParent);
    m_object->GetTransform().SetScale({1, 1, 5});
    const Ray3 ray({0.1f, 0.2f, 0}, {0.1f, 0.2f, 100});
    Array<GFXMeshInstance::Hit> hits = {{}};
    ASSERT_TRUE(m_shape.SearchIntersectingMeshSubsets(ray, hits));
    ASSERT_EQ(hits.GetCount(), 3u);
    EXPECT_EQ(hits[0].squaredDistance, 0);
    EXPECT_NEAR(hits[2].squaredDistance, 15 * 15, 0.01f);

    GFXMeshInstance::Hit nearest;
    ASSERT_TRUE(m_shape.SearchNearestIntersectingMeshSubset(ray, nearest));
    EXPECT_EQ(nearest.subset, 0u);
    EXPECT_FALSE(m_shape.SearchNearestIntersectingMeshSubset({{0, 0, 0}, {0, 100, 0}}, nearest));
    m_shape.SetMeshInstance(nullptr);
    EXPECT_FALSE(m_shape.SearchNearestIntersectingMeshSubset(ray, nearest));
}

TEST_F(ObjectShapeAttributesTest, GoesBackToItsFirstPose) {
    const Ref<GFXSkeleton> skeleton = GFXSkeleton::Create();
    GFXSkeleton::Joint arm;
    arm.translation = {1, 2, 3};
    skeleton->AddJoint(arm);
    m_cubes->SetSkeleton(skeleton);
    m_mesh->SetMesh(nullptr);
    m_mesh->SetMesh(m_cubes);
    GFXSkinningData& pose = *m_mesh->GetSkinningData();
    pose.Lock(GFXSkinningData::kWrite);
    pose.GetJoints()[0].localTranslation = {};
    pose.Unlock();
    m_object->Reinit();
    EXPECT_EQ(pose.GetJoints()[0].localTranslation, Vector3(1, 2, 3));
}

}  // namespace

}  // namespace Corvane::EngineCore
