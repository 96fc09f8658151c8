#include "EngineCore/HighLevel/Object/ObjectSfxAttributes.h"

#include "tests/Support/AttributesTest.h"
#include "tests/Support/Geometry.h"

namespace Corvane::EngineCore {

namespace {

using Testing::IsNear;

/// Is seen for as many frames as it is told.
class FakeEffect : public GFXEffect {
public:
    explicit FakeEffect(int frames) : m_frames(frames) {}

    bool Load(File&) override { return true; }
    bool Save(File&) override { return true; }
    bool Copy(const GFXEffect&) override { return true; }
    bool SearchReferencedResources(uint32_t, ResourceRefs&, bool) const override { return false; }
    bool RunOneFrame(float) override { return m_frames-- > 0; }
    void Reinit() override { m_frames = 1; }
    void ExtendBoundingBox(Box& box) const override {
        const Vector3 place = GetTransform().GetTranslation(Space::kGlobal);
        box.Extend(place);
        if (m_frames > 0) box.Extend(place + Vector3(7, 7, 7));
    }

private:
    int m_frames;
};

class ObjectSfxAttributesTest : public Testing::AttributesTest {
protected:
    const Ref<Object> m_object = Create(Object::kTypeSfx);
    ObjectSfxAttributes& m_sfx = *m_object->GetSfxAttributes();
};

TEST_F(ObjectSfxAttributesTest, KeepsBoundsUpToDateWhileSomethingIsSeen) {
    m_object->GetTransform().SetTranslation({1, 2, 3}, Space::kParent);
    m_sfx.AddEffect(ObjectSfxAttributes::kParticleEmitter, std::make_unique<FakeEffect>(0));
    m_sfx.AddEffect(ObjectSfxAttributes::kPolygonTrail, std::make_unique<FakeEffect>(2));
    m_object->Update(true);
    EXPECT_TRUE(IsNear(m_object->GetBoundingBox().min, {1, 2, 3}));
    EXPECT_TRUE(IsNear(m_object->GetBoundingBox().max, {8, 9, 10}));
    for (bool isSeen : {true, true, false}) {
        m_object->Update(false);
        m_object->RunOneFrame(0.1f, nullptr);
        EXPECT_EQ(m_object->HasRuntime(Object::kRuntimeBoundsOutOfDate), isSeen);
    }
    m_object->Reinit();
    m_object->RunOneFrame(0.1f, nullptr);
    EXPECT_TRUE(m_object->HasRuntime(Object::kRuntimeBoundsOutOfDate));

    m_sfx.DestroyEffectAt(ObjectSfxAttributes::kPolygonTrail, 0);
    m_sfx.DestroyAllEffects(ObjectSfxAttributes::kParticleEmitter);
    m_object->Update(true);
    EXPECT_TRUE(IsNear(m_object->GetBoundingBox().min, {0.5f, 1.5f, 2.5f}));
}

TEST_F(ObjectSfxAttributesTest, LoadsTheEffectsThatNameTheirResource) {
    const auto writeEmitter = [](File& file, const char* name) {
        file.BeginWriteSection();
        file << uint8_t(1) << name << Vector3(1, 0, 0) << Quaternion();
        file.EndWriteSection();
    };
    const std::string record = GetSection([&](File& file) {
        file << uint8_t(2);
        writeEmitter(file, "");
        writeEmitter(file, "fire");
        file << uint8_t(1);
        file.BeginWriteSection();
        file << uint8_t(1) << "sword" << Vector3(2, 0, 0) << Vector3(3, 3, 0);
        file.EndWriteSection();
    });
    ASSERT_TRUE(Load(&m_sfx, record));
    EXPECT_EQ(m_sfx.GetEffects(ObjectSfxAttributes::kParticleEmitter).GetCount(), 1u);
    EXPECT_EQ(m_sfx.GetEffects(ObjectSfxAttributes::kPolygonTrail).GetCount(), 1u);

    // Emitters begin in one point, trails along a line.
    m_object->GetTransform().SetScale({2, 1, 1});
    m_object->Update(true);
    EXPECT_TRUE(IsNear(m_object->GetBoundingBox().min, {2, 0, 0}));
    EXPECT_TRUE(IsNear(m_object->GetBoundingBox().max, {6, 3, 0}));
}

TEST_F(ObjectSfxAttributesTest, StoresAsManyEffectsAsTheRecordHolds) {
    for (int i = 0; i < 300; ++i)
        m_sfx.AddEffect(ObjectSfxAttributes::kPolygonTrail, std::make_unique<FakeEffect>(0));
    EXPECT_EQ(Save(&m_sfx), std::string("\2\0\0\0\0\xFF", 6));
}

}  // namespace

}  // namespace Corvane::EngineCore
