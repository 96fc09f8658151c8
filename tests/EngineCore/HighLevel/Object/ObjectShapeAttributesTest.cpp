#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"

#include "tests/Support/AttributesTest.h"
#include "tests/Support/Geometry.h"

namespace Corvane::EngineCore {

namespace {

using Testing::IsNear;

/// A cube from -1 to 1 whose subsets are as many equal cubes.
class FakeMeshInstance : public GFXMeshInstance {
public:
    bool Load(File&, uint8_t) override { return true; }
    bool Save(File&) override { return true; }
    bool Copy(const GFXMeshInstance&) override { return true; }
    bool SearchReferencedResources(uint32_t, ResourceRefs&, bool) const override { return false; }
    bool GetBoundingBox(Box& box) const override {
        box = kCube;
        return true;
    }
    bool IsBillboard() const override { return isBillboard; }
    bool SearchIntersectingSubsets(const Ray3& ray, Array<Hit>& hits) const override {
        float distance;
        if (!ray.Intersect(kCube, distance)) return false;
        for (uint32_t subset : {4, 5}) hits.Add({subset, 9, distance});
        return true;
    }
    void SetInitialPose() override { isPosed = false; }

    static constexpr Box kCube = {{-1, -1, -1}, {1, 1, 1}};
    bool isBillboard = false;
    bool isPosed = true;
};

class ObjectShapeAttributesTest : public Testing::AttributesTest {
protected:
    ObjectShapeAttributesTest() { m_shape.SetMeshInstance(std::unique_ptr<GFXMeshInstance>(m_mesh)); }

    const Ref<Object> m_object = Create(Object::kTypeShape);
    ObjectShapeAttributes& m_shape = *m_object->GetShapeAttributes();
    FakeMeshInstance* const m_mesh = new FakeMeshInstance;
};

TEST_F(ObjectShapeAttributesTest, EnclosesMeshAndCurves) {
    Quaternion rotation;
    rotation.SetAngles(0, Math::kPi / 4, 0);
    m_object->GetTransform().SetRotation(rotation, Space::kParent);
    m_object->Update(true);
    const float wide = std::sqrt(2.0f);
    EXPECT_TRUE(IsNear(m_object->GetBoundingBox().max, {wide, 1, wide}));

    m_object->GetTransform().SetRotation({}, Space::kParent);
    m_mesh->isBillboard = true;
    m_object->Update(true);
    const float round = std::sqrt(3.0f);
    EXPECT_TRUE(IsNear(m_object->GetBoundingBox().min, {-round, -round, -round}));

    m_mesh->isBillboard = false;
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
    const Ray3 ray({0, 0, 0}, {0, 0, 100});
    Array<GFXMeshInstance::Hit> hits = {{}};
    ASSERT_TRUE(m_shape.SearchIntersectingMeshSubsets(ray, hits));
    ASSERT_EQ(hits.GetCount(), 3u);
    EXPECT_EQ(hits[0].squaredDistance, 0);
    EXPECT_NEAR(hits[2].squaredDistance, 15 * 15, 0.01f);

    GFXMeshInstance::Hit nearest;
    ASSERT_TRUE(m_shape.SearchNearestIntersectingMeshSubset(ray, nearest));
    EXPECT_EQ(nearest.subset, 4u);
    EXPECT_EQ(nearest.triangle, 9u);
    EXPECT_FALSE(m_shape.SearchNearestIntersectingMeshSubset({{0, 0, 0}, {0, 100, 0}}, nearest));
    m_shape.SetMeshInstance(nullptr);
    EXPECT_FALSE(m_shape.SearchNearestIntersectingMeshSubset(ray, nearest));
}

TEST_F(ObjectShapeAttributesTest, GoesBackToItsFirstPose) {
    m_object->Reinit();
    EXPECT_FALSE(m_mesh->isPosed);
}

}  // namespace

}  // namespace Corvane::EngineCore
