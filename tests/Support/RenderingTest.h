#pragma once

#include <memory>

#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectLightAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectProjectorAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/HighLevel/Rendering/Renderer.h"
#include "EngineCore/LowLevel/Graphics/GFXMeshGenerator.h"
#include "tests/Support/GLTest.h"
#include "tests/Support/SceneTest.h"

namespace Corvane::Testing {

/// What `GLTest` offers, for fixtures of another family.
struct Screen : GLTest {
    using GLTest::GetWindow;
    using GLTest::IsColor;
    using GLTest::IsSame;
    using GLTest::kHeight;
    using GLTest::kWidth;
    using GLTest::ReadPixels;
    using GLTest::Save;
};

/// Fixture of tests that draw a scene and a user's interface. The camera stands at (0, 0, 10) and sees 10 by
/// 7.5 meters around the origin. Nothing is lit but by the materials' own colours.
class RenderingTest : public SceneTest {
protected:
    using SceneTest::SceneTest;

    void SetUp() override {
        using namespace EngineCore;
        if (!Screen::GetWindow()) GTEST_SKIP() << "No OpenGL ES 2.0 context";
        GFXDevice* device = GFXDevice::GetInstance();
        ASSERT_TRUE(device->Init({0, 0, Screen::kWidth, Screen::kHeight, false, Screen::GetWindow()}));
        m_renderer.reset(new Renderer(*device));

        m_camera = AddVisible(Object::kTypeCamera, {0, 0, 10});
        m_camera->GetCameraAttributes()->fieldOfView = std::atan(0.375f);
        m_scene->SetActiveCamera(m_camera);
        m_scene->GetSettings().background.color = GFXColor(0x000000FF);
    }
    void TearDown() override {
        if (m_renderer) Screen::Save(Screen::ReadPixels());
        m_renderer.reset();
    }

    Picture Draw() {
        m_scene->UpdateAllObjects();
        if (m_user) m_renderer->PreparePlayer(m_user);
        EXPECT_TRUE(m_renderer->Draw(m_scene, true));
        return Screen::ReadPixels();
    }

    static EngineCore::Ref<EngineCore::GFXMaterial> CreateMaterial(EngineCore::GFXColor emissive) {
        using namespace EngineCore;
        Ref<GFXMaterial> material = GFXMaterial::Create();
        material->emissive = emissive;
        material->ambient = GFXColor(0x000000FF);
        return material;
    }
    static EngineCore::Ref<EngineCore::GFXMesh> CreateBox(const EngineCore::Vector3& size) {
        return CreateMesh([&](EngineCore::GFXMeshSubset* subset) {
            EngineCore::GFXMeshGenerator::GenerateBox(subset, size, {});
        });
    }
    static EngineCore::Ref<EngineCore::GFXMesh> CreateBall(float radius) {
        return CreateMesh([&](EngineCore::GFXMeshSubset* subset) {
            EngineCore::GFXMeshGenerator::GenerateSphere(subset, {}, radius, 32);
        });
    }
    template <typename Generate>
    static EngineCore::Ref<EngineCore::GFXMesh> CreateMesh(Generate generate) {
        using namespace EngineCore;
        Ref<GFXMesh> mesh = GFXMesh::Create();
        generate(mesh->CreateSubset());
        mesh->Optimize();
        mesh->ComputeBoundingVolumes();
        return mesh;
    }
    /// From the package fonts-dejavu-core.
    static EngineCore::Ref<EngineCore::GFXFont> CreateFont() {
        using namespace EngineCore;
        Ref<GFXFont> font = GFXFont::Create(GFXFont::kDynamic);
        EXPECT_TRUE(font->DynamicFontImportData("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf"));
        return font;
    }
    EngineCore::Object* AddVisible(uint32_t types, const EngineCore::Vector3& place) {
        EngineCore::Object* object = Add(types, place);
        object->SetStatus(EngineCore::Object::kStatusVisible, true);
        return object;
    }
    EngineCore::Object* AddShape(EngineCore::GFXMesh* mesh, EngineCore::GFXMaterial* material,
                                 const EngineCore::Vector3& place) {
        using namespace EngineCore;
        Object* object = AddVisible(Object::kTypeShape, place);
        auto instance = std::make_unique<GFXMeshInstance>();
        instance->SetMesh(mesh);
        instance->SetMaterial(0, material);
        object->GetShapeAttributes()->SetMeshInstance(std::move(instance));
        object->Update(true);
        return object;
    }
    EngineCore::Object* AddLight(EngineCore::ObjectLightAttributes::LightType type,
                                 EngineCore::GFXColor color, const EngineCore::Vector3& place) {
        using namespace EngineCore;
        Object* object = AddVisible(Object::kTypeLight, place);
        ObjectLightAttributes& light = *object->GetLightAttributes();
        light.type = type;
        light.color = color;
        light.flags = ObjectLightAttributes::kDynamic | ObjectLightAttributes::kActive;
        return object;
    }

    /// Throws a red square straight ahead.
    EngineCore::Object* AddProjector(const EngineCore::Vector3& place, float size) {
        using namespace EngineCore;
        Object* object = AddVisible(Object::kTypeProjector, place);
        ObjectProjectorAttributes& projector = *object->GetProjectorAttributes();
        projector.SetOrthographic(true);
        projector.SetOrthoSize(size);
        projector.color = GFXColor(0x800000FF);
        const Ref<GFXTexture> white = GFXTexture::CreateTemporary();
        white->CreateColor24(8, 8, GFXTexture::kStatic);
        projector.map = white;
        return object;
    }

    std::unique_ptr<EngineCore::Renderer> m_renderer;
    EngineCore::Object* m_camera = nullptr;
    EngineCore::GamePlayer* m_user = nullptr;
};

}  // namespace Corvane::Testing
