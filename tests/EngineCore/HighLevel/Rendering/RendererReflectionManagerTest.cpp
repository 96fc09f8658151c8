#include "EngineCore/HighLevel/Rendering/RendererReflectionManager.h"

#include "EngineCore/HighLevel/Object/ObjectSfxAttributes.h"
#include "EngineCore/LowLevel/Graphics/GFXMaterialOverrides.h"
#include "tests/Support/RenderingTest.h"

namespace Corvane::EngineCore {

namespace {

using Testing::Picture;
using Testing::Screen;

/// A mirror stands in the plane z = 0, and shows what is behind the viewer.
class RendererReflectionManagerTest : public Testing::RenderingTest {
protected:
    void SetUp() override {
        RenderingTest::SetUp();
        if (IsSkipped()) return;
        m_reflector = AddVisible(Object::kTypeReflector, {});
        Quaternion turn;
        turn.SetAngles(0, Math::kPi, 0);
        m_reflector->GetTransform().SetRotation(turn, Space::kGlobal);
        m_reflector->Update(true);

        const Ref<GFXMaterial> glass = CreateMaterial(GFXColor(0x808080FF));
        glass->modifiers[GFXMaterial::kBaseMap].emplace().mappingType =
            GFXMaterial::TextureMappingModifier::kScreen;
        glass->baseMapAlphaMode = GFXMaterial::kAlphaIsIgnored;
        m_glass = AddShape(CreateBox({6, 6, 0.01f}), glass, {});
        m_glass->SetStatus(Object::kStatusNotReflectable | Object::kStatusNotRefractable, true);

        AddShape(CreateBox({1, 1, 1}), CreateMaterial(GFXColor(0x800000FF)), {-1, 1.5f, 12});
        AddShape(CreateBox({1, 1, 1}), CreateMaterial(GFXColor(0x008000FF)), {1.5f, -1, -5});
    }
    void Show(GFXRenderMap* map, bool isUpsideDown) {
        GFXMeshInstance& instance = *m_glass->GetShapeAttributes()->GetMeshInstance();
        const_cast<GFXMaterial*>(instance.GetMaterial(0))->maps[GFXMaterial::kBaseMap] = map;
        GFXMaterialOverrides::Mapping& mapping = instance.EditOverrides(0)->mappings[GFXMaterial::kBaseMap];
        mapping = {};
        if (!isUpsideDown) return;
        mapping.scale = {1, -1};
        mapping.offset = {0, 1};
    }
    /// Red above, green below.
    static Ref<GFXTexture> CreateColors() {
        const Ref<GFXTexture> colors = GFXTexture::CreateTemporary();
        constexpr uint8_t kTexels[] = {0, 128, 0, 255, 128, 0, 0, 255};
        colors->CreateColor32(1, 2, GFXTexture::kStatic, kTexels);
        return colors;
    }
    /// Always turned to the viewer, as particles are.
    void AddSign(const Vector3& place) {
        const Ref<GFXMaterial> material = CreateMaterial(GFXColor(0xFFFFFFFF));
        material->maps[GFXMaterial::kBaseMap] = CreateColors();
        material->textureFilteringMode = GFXMaterial::kNearest;
        material->SetOption(GFXMaterial::kDoubleSided, true);
        const Ref<GFXMesh> plane = CreateMesh([](GFXMeshSubset* subset) {
            GFXMeshGenerator::GeneratePlane(subset, {}, {1, 0, 0}, {0, 1, 0}, 2, 2, 2);
        });
        AddShape(plane, material, place)
            ->GetShapeAttributes()
            ->GetMeshInstance()
            ->SetOption(GFXMeshInstance::kPointBillboard, true);
    }
    void AddParticle(const Vector3& place) {
        const Ref<GFXParticleSystem> system = GFXParticleSystem::Create();
        system->maxCount = 1;
        system->initiallyAlive = 255;
        system->initialSpeed = system->scaleRandom = 0;
        std::fill_n(system->colors, GFXParticleSystem::kKeyCount, GFXColor(0xFFFFFFFF));
        std::fill_n(system->sizes, GFXParticleSystem::kKeyCount, 1.f);
        system->texture = CreateColors();
        AddVisible(Object::kTypeSfx, place)->GetSfxAttributes()->CreateParticleEmitter(system);
        m_scene->RunOneFrame(0.01f);
    }
    /// The pixel that shows a point.
    uint32_t At(const Picture& picture, const Vector3& point) const {
        Vector3 place;
        m_camera->GetCameraAttributes()->ProjectPoint(place, point);
        return picture.At(int((place.x + 1) / 2 * Screen::kWidth), int((place.y + 1) / 2 * Screen::kHeight));
    }

    Object* m_reflector = nullptr;
    Object* m_glass = nullptr;
};

}  // namespace

TEST_F(RendererReflectionManagerTest, ShowsWhatIsBeforeAMirrorAndBehindIt) {
    ObjectReflectorAttributes& reflector = *m_reflector->GetReflectorAttributes();
    reflector.reflection.renderMap = GFXRenderMap::Create();
    reflector.refraction.renderMap = GFXRenderMap::Create();
    reflector.reflection.clearColor = GFXColor(0x0000FFFF);
    reflector.refraction.clearColor = GFXColor(0x00FFFFFF);

    Show(static_cast<GFXRenderMap*>(static_cast<Resource*>(reflector.reflection.renderMap)), true);
    Picture picture = Draw();
    EXPECT_EQ(At(picture, {-1, 1.5f, -12}), 0xFF0000FFu);
    EXPECT_EQ(At(picture, {1.5f, -1, -5}), 0x0000FFFFu);
    EXPECT_EQ(At(picture, {0, 3.5f, 0}), 0x000000FFu);

    Show(static_cast<GFXRenderMap*>(static_cast<Resource*>(reflector.refraction.renderMap)), false);
    picture = Draw();
    EXPECT_EQ(At(picture, {-1, 1.5f, -12}), 0x00FFFFFFu);
    EXPECT_EQ(At(picture, {1.5f, -1, -5}), 0x00FF00FFu);
}

/// Editors and hosts may put anything there.
TEST_F(RendererReflectionManagerTest, OnlyRenderMapsAreDrawnInto) {
    const Ref<GFXTexture> texture = GFXTexture::CreateTemporary();
    texture->CreateColor24(8, 8, GFXTexture::kStatic);
    m_reflector->GetReflectorAttributes()->reflection.renderMap = texture;
    Draw();
    EXPECT_EQ(texture->GetWidth(), 8);
}

TEST_F(RendererReflectionManagerTest, SignsAndParticlesStandUprightInAMirror) {
    ObjectReflectorAttributes& reflector = *m_reflector->GetReflectorAttributes();
    reflector.reflection.renderMap = GFXRenderMap::Create();
    Show(static_cast<GFXRenderMap*>(static_cast<Resource*>(reflector.reflection.renderMap)), true);
    AddSign({1.5f, 0, 12});
    AddParticle({-1.5f, -0.5f, 12});
    const Picture picture = Draw();
    for (const Vector2& middle : {Vector2(1.5f, 0), {-1.5f, -0.5f}}) {
        const uint32_t above = At(picture, {middle.x, middle.y + 0.5f, -12});
        const uint32_t below = At(picture, {middle.x, middle.y - 0.5f, -12});
        EXPECT_GT(above >> 24, 0x80u) << middle.x;
        EXPECT_GT(below >> 16 & 0xFF, 0x80u) << middle.x;
    }
}

}  // namespace Corvane::EngineCore
