#include "EngineCore/HighLevel/Object/ObjectProjectorAttributes.h"

#include "tests/Support/AttributesTest.h"
#include "tests/Support/Geometry.h"

namespace Corvane::EngineCore {

namespace {

using Testing::IsNear;

class ObjectProjectorAttributesTest : public Testing::AttributesTest {
protected:
    const Box& GetBounds() {
        m_object->Update(false);
        return m_object->GetBoundingBox();
    }

    const Ref<Object> m_object = Create(Object::kTypeProjector);
    ObjectProjectorAttributes& m_projector = *m_object->GetProjectorAttributes();
};

TEST_F(ObjectProjectorAttributesTest, ReachesWhatItsLensShows) {
    m_projector.SetOrthographic(true);
    EXPECT_TRUE(IsNear(GetBounds().min, {-1, -1, -50}));
    EXPECT_TRUE(IsNear(GetBounds().max, {1, 1, -0.1f}));
    m_projector.SetOrthoSize(4);
    m_projector.SetAspect(2);
    m_projector.SetClipMax(10);
    EXPECT_TRUE(IsNear(GetBounds().min, {-4, -2, -10}));

    m_projector.SetOrthographic(false);
    m_projector.SetAspect(1);
    m_projector.SetPerspFov(Math::kPi / 4);
    EXPECT_TRUE(IsNear(GetBounds().min, {-10, -10, -10}, 0.01f));
    m_object->GetTransform().SetTranslation({100, 0, 0}, Space::kParent);
    EXPECT_TRUE(IsNear(GetBounds().min, {90, -10, -10}, 0.01f));
    EXPECT_TRUE(m_projector.GetFrustum().IntersectFast(Sphere{{100, 0, -5}, 0.1f}));

    // One that reaches nothing still has a place.
    m_projector.SetOrthographic(true);
    for (float aspect : {0.0f, NAN}) {
        m_projector.SetAspect(aspect);
        EXPECT_TRUE(std::isfinite(GetBounds().GetDiagonal()));
    }
}

TEST_F(ObjectProjectorAttributesTest, LimitsItsLens) {
    const std::pair<float, float> rows[] = {{10, 2 * Math::kPi}, {0, 0.001f}, {NAN, 0.001f}, {1, 1}};
    for (const auto& [angle, expected] : rows) {
        m_projector.SetPerspFov(angle);
        EXPECT_EQ(m_projector.GetLens().perspFov, expected);
    }
    m_projector.SetClipMin(0);
    EXPECT_EQ(m_projector.GetLens().clipMin, 0.001f);
}

TEST_F(ObjectProjectorAttributesTest, KeepsAMissingMap) {
    const std::string record = GetSection([](File& file) {
        for (int i = 0; i < 7; ++i) file << 1.0f;
        file << uint8_t(0) << uint8_t(GFXTextureMap::kTextureClip) << "missing";
    });
    EXPECT_TRUE(Load(&m_projector, record));
    EXPECT_EQ(m_projector.map, nullptr);
    EXPECT_EQ(Save(&m_projector), record);
    const Ref<Object> copy = Create(Object::kTypeProjector);
    copy->GetProjectorAttributes()->Copy(m_object);
    EXPECT_EQ(Save(copy->GetProjectorAttributes()), record);
}

}  // namespace

}  // namespace Corvane::EngineCore
