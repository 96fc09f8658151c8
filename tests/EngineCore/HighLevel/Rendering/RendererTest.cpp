#include "EngineCore/HighLevel/Rendering/Renderer.h"

#include <numeric>

#include "EngineCore/LowLevel/Graphics/GFXRenderMap.h"
#include "tests/Support/GLCalls.h"
#include "tests/Support/Geometry.h"
#include "tests/Support/RenderingTest.h"

namespace Corvane::EngineCore {

namespace {

using Testing::Picture;
using Testing::Screen;

/// Surfaces are drawn twice as bright as their colours say.
constexpr GFXColor kRed = GFXColor(0x800000FF), kGreen = GFXColor(0x008000FF), kBlue = GFXColor(0x000080FF);

bool IsNear(uint32_t a, uint32_t b) {
    for (int shift = 0; shift < 32; shift += 8) {
        if (std::abs(int(a >> shift & 0xFF) - int(b >> shift & 0xFF)) > 2) return false;
    }
    return true;
}

class RendererTest : public Testing::RenderingTest {
protected:
    /// The pixel that shows a point of the plane z = 0.
    static uint32_t At(const Picture& picture, float x, float y) {
        return picture.At(int((x / 10 + 0.5f) * Screen::kWidth), int((y / 7.5f + 0.5f) * Screen::kHeight));
    }

    /// A landscape in which much of what there is can be seen.
    void BuildLandscape() {
        SceneSettings& settings = m_scene->GetSettings();
        settings.ambientColor = GFXColor(0x606878FF);
        settings.fog = {.density = 0.02f, .color = GFXColor(0xB0C0D0FF)};
        for (uint32_t face = 0; face < SceneSettings::SkyBox::kFaceCount; ++face)
            settings.skyBox.textures[face] = GFXTexture::CreateTemporary();
        PaintSky();

        AddLight(ObjectLightAttributes::kDirectional, GFXColor(0xFFF0D0FF), {})
            ->GetTransform()
            .Target({-1, -2, -1.5f}, {0, 1, 0}, 1, Space::kGlobal);
        AddLight(ObjectLightAttributes::kPoint, GFXColor(0xFF8020FF), {-2, -1, 2})
            ->GetLightAttributes()
            ->range = 4;

        const Ref<GFXMaterial> grass = CreateLitMaterial(GFXColor(0x406030FF));
        AddShape(CreateBox({60, 1, 60}), grass, {0, -3, -15});
        const Ref<GFXMaterial> stone = CreateLitMaterial(GFXColor(0x707070FF));
        const Ref<GFXMesh> pillar = CreateBox({0.6f, 3, 0.6f});
        for (int i = 0; i < 12; ++i)
            AddShape(pillar, stone, {i % 2 ? 4.f : -4.f, -1, 4 - 3.f * float(i / 2)});
        AddShape(CreateBall(1), CreateLitMaterial(GFXColor(0x802020FF)), {-1.2f, -1.5f, 0});
        const Ref<GFXMaterial> glass = CreateLitMaterial(GFXColor(0x3060A0FF));
        glass->opacity = 110;
        glass->specular = GFXColor(0x808080FF);
        AddShape(CreateBall(1.1f), glass, {0.8f, -1.2f, 2});
    }
    void BuildInterface() {
        m_user = m_game->CreatePlayer(0, true);
        HUDTree& tree = *HUDTree::Get(m_user);
        tree.defaultFont = CreateFont();
        HUDElement* panel = tree.CreateElement(HUDElement::kTypeContainer);
        panel->SetSize({1.9f, 0.3f});
        panel->position = {0, 0.8f};
        panel->shapeType = HUDElement::kShapeTypeRoundRectangle;
        panel->backgroundColor = GFXColor(0x102040C0);
        HUDElement* score = tree.CreateElement(HUDElement::kTypeLabel);
        score->SetSize({0.8f, 1.6f});
        score->position = {-0.5f, 0};
        score->backgroundColor = score->borderColor = GFXColor(0u);
        score->SetText("Score 1,250");
        panel->ContainerAddChild(score);
        HUDElement* power = tree.CreateElement(HUDElement::kTypeProgress);
        power->SetSize({0.8f, 0.6f});
        power->position = {0.5f, 0};
        power->backgroundColor = GFXColor(0x408020FF);
        power->progressValue = 180;
        panel->ContainerAddChild(power);
    }
    static Ref<GFXMaterial> CreateLitMaterial(GFXColor color) {
        const Ref<GFXMaterial> material = CreateMaterial(GFXColor(0x000000FF));
        material->ambient = material->diffuse = color;
        material->SetOption(GFXMaterial::kDynLightingReceiver, true);
        material->SetOption(GFXMaterial::kUseFog, true);
        return material;
    }
    /// From the horizon up to the zenith it gets darker; below is haze.
    void PaintSky() {
        using SkyBox = SceneSettings::SkyBox;
        constexpr uint16_t kSide = 32;
        for (uint32_t face = 0; face < SkyBox::kFaceCount; ++face) {
            std::vector<uint8_t> texels;
            for (int i = 0; i < kSide * kSide; ++i) {
                float height = 2 * (float(i / kSide) + 0.5f) / kSide - 1;
                if (face == SkyBox::kPositiveY) height = 1;
                if (face == SkyBox::kNegativeY) height = -1;
                GFXColor color = GFXColor(0xB0C0D0FF);
                if (height > 0) color.FadeToColor(GFXColor(0x3060B0FF), std::sqrt(height));
                texels.insert(texels.end(), {color.GetRed(), color.GetGreen(), color.GetBlue()});
            }
            m_scene->GetSettings().skyBox.textures[face]->CreateColor24(kSide, kSide, GFXTexture::kStatic,
                                                                        texels.data());
        }
    }
};

}  // namespace

TEST_F(RendererTest, DrawsTheSameAfterAContextLoss) {
    BuildLandscape();
    BuildInterface();
    const Picture picture = Draw();
    EXPECT_TRUE(Screen::IsSame(Draw(), picture, 0));
    Kernel::GetInstance()->HandleGraphicContextLoss();
    // Textures that don't come from files are their owners' business.
    PaintSky();
    EXPECT_TRUE(Screen::IsSame(Draw(), picture, 0));
}

TEST_F(RendererTest, DrawsInOrder) {
    const Ref<GFXMesh> box = CreateBox({2, 2, 2});
    // The near box hides the far one, whichever comes first.
    AddShape(box, CreateMaterial(kRed), {-3, 0, 0});
    AddShape(box, CreateMaterial(kGreen), {-3.5f, 0, -3});
    AddShape(box, CreateMaterial(kGreen), {0, 0, -3});
    AddShape(box, CreateMaterial(kRed), {0, 0, 0});
    // Glass in front of glass, in front of a box.
    const auto addGlass = [&](GFXColor color, const Vector3& place) {
        const Ref<GFXMaterial> glass = CreateMaterial(color);
        glass->opacity = 128;
        AddShape(box, glass, place);
    };
    addGlass(kBlue, {3, 0, 3});
    addGlass(kRed, {3, 0, 0});
    AddShape(box, CreateMaterial(kGreen), {3, 0, -3});
    const Picture picture = Draw();
    EXPECT_EQ(At(picture, -3, 0), 0xFF0000FFu);
    EXPECT_EQ(At(picture, 0, 0), 0xFF0000FFu);
    EXPECT_TRUE(IsNear(At(picture, 3, 0), 0x404080FF));
}

/// Two signs hang on a wall, one over the other. Only the wall writes its depth.
TEST_F(RendererTest, SignsHangBeforeTheirWall) {
    std::vector<Ref<GFXMaterial>> materials;
    for (int i = 0; i < 3; ++i) materials.push_back(CreateMaterial(GFXColor(0u)));
    std::vector<Object*> objects;
    for (const float side : {2.f, 4.f, 8.f})
        objects.push_back(AddShape(CreateBox({side, side, 0.1f}), nullptr, {1 - side / 8, 0, -side / 200}));
    // Draws are also sorted by their materials' places in memory.
    std::vector<int> order = {0, 1, 2};
    do {
        for (int i = 0; i < 3; ++i) {
            GFXMaterial* material = materials[order[i]];
            material->emissive = i == 0 ? kRed : i == 1 ? kGreen : kBlue;
            material->SetOption(GFXMaterial::kUseDepthWrite, i == 2);
            objects[i]->GetShapeAttributes()->GetMeshInstance()->SetMaterial(0, material);
        }
        const Picture picture = Draw();
        EXPECT_EQ(At(picture, 0, 0), 0xFF0000FFu);
        EXPECT_EQ(At(picture, -1, 0), 0x00FF00FFu);
        EXPECT_EQ(At(picture, 3, 0), 0x0000FFFFu);
    } while (std::next_permutation(order.begin(), order.end()));
}

TEST_F(RendererTest, DrawsBeforeTheSky) {
    const Ref<GFXMaterial> sky = CreateMaterial(kBlue), cloud = CreateMaterial(kRed);
    sky->SetOption(GFXMaterial::kDoubleSided, true);
    m_camera->GetCameraAttributes()->maxViewDistance = 1000;
    AddShape(CreateBox({1000, 1000, 1000}), sky, {0, 0, 0});
    const Ref<GFXMesh> box = CreateBox({2, 2, 2});
    AddShape(box, CreateMaterial(kGreen), {3, 0, 0});
    // Only the order puts it before the sky.
    cloud->SetOption(GFXMaterial::kUseDepthWrite, false);
    AddShape(box, cloud, {-3, 0, 0});
    for (const uint8_t priority : {sky->priority, uint8_t(0)}) {
        cloud->priority = priority;
        const Picture picture = Draw();
        EXPECT_EQ(At(picture, -3, 0), 0xFF0000FFu);
        EXPECT_EQ(At(picture, 0, 0), 0x0000FFFFu);
        EXPECT_EQ(At(picture, 3, 0), 0x00FF00FFu);
    }
}

/// The editor keeps a texture in place of one that is missing.
TEST_F(RendererTest, MissingSkiesLeaveTheBackground) {
    m_scene->GetSettings().skyBox.textures[SceneSettings::SkyBox::kNegativeZ] = GFXTexture::CreateTemporary();
    EXPECT_EQ(At(Draw(), 0, 0), 0x000000FFu);
}

/// Neither writes its depth, and the eye is below the sky's rim.
TEST_F(RendererTest, TheMoonIsBeforeTheSky) {
    const Ref<GFXMaterial> materials[] = {CreateMaterial(kBlue), CreateMaterial(kBlue)};
    for (const int sky : {0, 1}) {
        for (const int i : {0, 1}) {
            materials[i]->emissive = i == sky ? kBlue : kRed;
            materials[i]->SetOption(GFXMaterial::kDoubleSided, i == sky);
            materials[i]->SetOption(GFXMaterial::kUseDepthWrite, false);
        }
        Object* const objects[] = {AddShape(CreateBox({900, 450, 900}), materials[sky], {0, 226, 10}),
                                   AddShape(CreateBox({60, 60, 60}), materials[1 - sky], {0, 0, -290})};
        EXPECT_EQ(At(Draw(), 0, 0.5f), 0xFF0000FFu);
        for (Object* object : objects) m_scene->RemoveObject(object, false);
    }
}

/// Their middle and one of their sides are nearer than the glass.
TEST_F(RendererTest, CloudsAreBetweenGlassAndSun) {
    const Ref<GFXMaterial> sun = CreateMaterial(kRed), clouds = CreateMaterial(kGreen),
                           glass = CreateMaterial(kBlue);
    sun->opacity = 254;
    clouds->opacity = glass->opacity = 128;
    clouds->SetOption(GFXMaterial::kDoubleSided, true);
    AddShape(CreateBox({60, 60, 1}), sun, {0, 0, -390});
    AddShape(CreateBox({640, 640, 640}), clouds, {-60, 0, 9});
    AddShape(CreateBox({60, 60, 1}), glass, {90, 0, -290});
    for (const bool writesDepth : {true, false}) {
        for (GFXMaterial* material : {sun.Get(), clouds.Get(), glass.Get()})
            material->SetOption(GFXMaterial::kUseDepthWrite, writesDepth);
        const Picture picture = Draw();
        EXPECT_TRUE(IsNear(At(picture, 0, 0), 0x7F8000FF));
        EXPECT_TRUE(IsNear(At(picture, 3, 0), 0x004080FF));
    }
}

/// Both layers reach farther than the sun behind them, which stands above them, and the glass before them.
TEST_F(RendererTest, WideCloudsHideNothing) {
    const Ref<GFXMaterial> sun = CreateMaterial(kRed), clouds = CreateMaterial(kGreen),
                           glass = CreateMaterial(kBlue);
    sun->opacity = 254;
    clouds->opacity = glass->opacity = 128;
    m_camera->GetTransform().Target({0, 300, -390}, {0, 1, 0}, 1, Space::kGlobal);
    AddShape(CreateBox({60, 60, 60}), sun, {0, 300, -390});
    AddShape(CreateBox({4000, 2, 4000}), clouds, {0, 260, 0});
    AddShape(CreateBox({2000, 2, 2000}), clouds, {0, 265, 0});
    AddShape(CreateBox({60, 60, 60}), glass, {60, 180, -290});
    // Farther than the sun, but nearer than the ends of the clouds.
    AddShape(CreateBox({60, 60, 60}), glass, {-100, 200, -560});
    for (const bool writesDepth : {true, false}) {
        for (GFXMaterial* material : {sun.Get(), clouds.Get(), glass.Get()})
            material->SetOption(GFXMaterial::kUseDepthWrite, writesDepth);
        const Picture picture = Draw();
        EXPECT_TRUE(IsNear(At(picture, 0, 0), 0x3FC000FF));
        EXPECT_TRUE(IsNear(At(picture, 2, 0), 0x006080FF));
    }
}

/// The sky reaches higher than the clouds, and farther than the sun.
TEST_F(RendererTest, TheSunAboveWideCloudsIsBeforeThePaintedSky) {
    const Ref<GFXMaterial> sun = CreateMaterial(kRed), clouds = CreateMaterial(kGreen),
                           sky = CreateMaterial(kBlue);
    sun->opacity = clouds->opacity = sky->opacity = 254;
    sky->SetOption(GFXMaterial::kDoubleSided, true);
    for (GFXMaterial* material : {sun.Get(), clouds.Get(), sky.Get()})
        material->SetOption(GFXMaterial::kUseDepthWrite, false);
    m_camera->GetTransform().Target({0, 300, -390}, {0, 1, 0}, 1, Space::kGlobal);
    AddShape(CreateBox({60, 60, 60}), sun, {0, 300, -390});
    AddShape(CreateBox({4000, 2, 4000}), clouds, {0, 260, 0});
    // In one piece, or as one of several planes.
    for (const float depth : {1100.f, 1.f}) {
        Object* piece = AddShape(CreateBox({1100, 900, depth}), sky, {0, 0, depth / 2 - 550});
        EXPECT_TRUE(IsNear(At(Draw(), 0, 0), 0xFF0000FF));
        m_scene->RemoveObject(piece, false);
    }
}

/// What is drawn as one must look as when it is drawn piece by piece.
TEST_F(RendererTest, BatchesLookLikeTheirPieces) {
    Testing::RandomGeometry random;
    m_scene->GetSettings().ambientColor = GFXColor(0x404040FF);
    AddLight(ObjectLightAttributes::kDirectional, GFXColor(0x405060FF), {});
    const auto getColor = [&] {
        return GFXColor(random.Number(0, 1), random.Number(0, 1), random.Number(0, 1), 1);
    };
    for (int i = 0; i < 5; ++i) {
        Object* lamp = AddLight(ObjectLightAttributes::kPoint, getColor(), random.Vector(-4, 4));
        lamp->GetLightAttributes()->range = 2.5f;
    }
    const Ref<GFXMesh> box = CreateBox({0.4f, 0.4f, 0.4f});
    std::vector<Object*> objects;
    for (int i = 0; i < 200; ++i) {
        Object* object = AddShape(box, nullptr, random.Vector(-3.5f, 3.5f));
        Transform& transform = object->GetTransform();
        transform.SetRotation(random.Rotation(), Space::kParent);
        // Some would change their shape on the way into the world.
        if (i % 5 == 0) transform.SetScale(random.Vector(0.5f, 2));
        if (i % 5 == 1) transform.SetScale({-1, 1, 1});
        if (i % 5 == 2) transform.SetScale({1.5f, 1.5f, 1.5f});
        objects.push_back(object);
    }
    const auto draw = [&](bool isShared) {
        Ref<GFXMaterial> material;
        for (Object* object : objects) {
            if (!material || !isShared) material = CreateLitMaterial(GFXColor(0x707060FF));
            object->GetShapeAttributes()->GetMeshInstance()->SetMaterial(0, material);
        }
        Draw();
        const int calls = Testing::GetGLCallCount();
        const Picture picture = Draw();
        return std::pair(picture, Testing::GetGLCallCount() - calls);
    };
    const auto [apart, callsApart] = draw(false);
    const auto [together, callsTogether] = draw(true);
    EXPECT_TRUE(Screen::IsSame(together, apart, 2));
    EXPECT_LT(callsTogether, callsApart * 0.7f);
}

/// Three boxes in a row, of which the first two are in a group.
TEST_F(RendererTest, LightsReachWhatTheyAreMeantFor) {
    const Ref<GFXMesh> box = CreateBox({1, 1, 1});
    const Ref<GFXMaterial> white = CreateLitMaterial(GFXColor(0x808080FF));
    m_scene->GetSettings().ambientColor = GFXColor(0x000000FF);
    Object* group = AddVisible(Object::kTypeGroup, {});
    ObjectGroupAttributes& members = *group->GetGroupAttributes();
    Object* boxes[] = {AddShape(box, white, {-3, 0, 0}), AddShape(box, white, {0, 0, 0}),
                       AddShape(box, white, {3, 0, 0})};
    boxes[0]->CreateAttributes(Object::kTypeGroup);
    for (Object* member : {boxes[0], boxes[1]}) members.AddSubObject(member, true);
    Object* lamp = AddLight(ObjectLightAttributes::kPoint, GFXColor(0xFFFFFFFF), {-3, 0, 3});

    using Light = ObjectLightAttributes;
    constexpr uint32_t kShining = Light::kDynamic | Light::kActive;
    const struct {
        const char* name;
        uint32_t flags;
        float range;
        Object* parent;
        const char* lit;
    } rows[] = {
        {"off", Light::kDynamic, 100, nullptr, "---"},
        {"not dynamic", Light::kActive, 100, nullptr, "---"},
        {"all", kShining, 100, nullptr, "xxx"},
        {"not for shapes", kShining | Light::kNotOnShapes, 100, nullptr, "---"},
        {"near", kShining, 3, nullptr, "x--"},
        {"on its parent", kShining | Light::kOnParentOnly, 100, boxes[0], "x--"},
        {"below its parent", kShining | Light::kBelowParentOnly, 100, group, "xx-"},
        {"below none", kShining | Light::kBelowParentOnly, 100, nullptr, "---"},
    };
    for (const auto& row : rows) {
        lamp->GetLightAttributes()->flags = row.flags;
        lamp->GetLightAttributes()->range = row.range;
        if (row.parent) row.parent->GetGroupAttributes()->AddSubObject(lamp, true);
        const Picture picture = Draw();
        std::string lit;
        for (float x : {-3.f, 0.f, 3.f}) lit += At(picture, x, 0) == 0x000000FF ? '-' : 'x';
        EXPECT_EQ(lit, row.lit) << row.name;
        if (row.parent) row.parent->GetGroupAttributes()->RemoveSubObject(lamp, true);
    }
}

/// Whatever has happened to the mesh on the way into the world.
TEST_F(RendererTest, LampsLightWhatIsRightBeforeThem) {
    const Ref<GFXMaterial> white = CreateLitMaterial(GFXColor(0x808080FF));
    white->SetOption(GFXMaterial::kUsePerPixelDynLighting, true);
    m_scene->GetSettings().ambientColor = GFXColor(0x000000FF);
    Object* lamp = AddLight(ObjectLightAttributes::kPoint, GFXColor(0xFFFFFFFF), {});
    lamp->GetLightAttributes()->range = 1;
    const auto expectLit = [&](const Vector3& point) {
        lamp->GetTransform().SetTranslation(point + Vector3(0, 0, 0.5f), Space::kGlobal);
        EXPECT_GT(At(Draw(), point.x, point.y) >> 24, 0x10u) << point.x << ", " << point.y;
    };
    Quaternion turn;
    turn.SetAngles(0, Math::kPi / 2, 0);
    const Ref<GFXMesh> card = CreateMesh([](GFXMeshSubset* subset) {
        GFXMeshGenerator::GeneratePlane(subset, {}, {1, 0, 0}, {0, 1, 0}, 8, 1, 2);
    });
    Object* sign = AddShape(card, white, {0, 2, 0});
    sign->GetTransform().SetRotation(turn, Space::kGlobal);
    sign->GetShapeAttributes()->GetMeshInstance()->SetOption(GFXMeshInstance::kPointBillboard, true);
    for (const float x : {-3.f, 0.f, 3.f}) expectLit({x, 2, 0});

    Object* group = AddVisible(Object::kTypeGroup, {});
    Object* plate = AddShape(CreateBox({6, 1, 0.01f}), white, {});
    group->GetGroupAttributes()->AddSubObject(plate, false);
    turn.SetAngles(0, 0, -Math::kPi / 4);
    plate->GetTransform().SetRotation(turn, Space::kParent);
    group->GetTransform().SetScale({2, 0.7f, 1});
    group->Update(true);
    for (const float x : {-2.f, -1.f, 0.f, 1.f, 2.f})
        expectLit(plate->GetTransform().GetGlobalMatrix().TransformVector34({x, 0, 0}));
}

/// The lamp reaches every other ball.
TEST_F(RendererTest, NeighboursShareTheirLights) {
    const Ref<GFXMaterial> material = CreateMaterial(kBlue);
    material->SetOption(GFXMaterial::kDynLightingReceiver, true);
    const Ref<GFXMesh> ball = CreateBall(0.2f);
    for (int i = 0; i < 16; ++i) AddShape(ball, material, {float(i / 2) * 0.5f - 2, i % 2 ? 2.f : -2.f, 0});
    Object* lamp = AddLight(ObjectLightAttributes::kPoint, kRed, {0, 12, 0});
    const auto countCalls = [&](float range) {
        lamp->GetLightAttributes()->range = range;
        Draw();
        const int calls = Testing::GetGLCallCount();
        Draw();
        return Testing::GetGLCallCount() - calls;
    };
    EXPECT_LE(countCalls(12), countCalls(30) + 8);
}

/// Each ball is reached by other lamps.
TEST_F(RendererTest, ManyLampsNeedFewPrograms) {
    Testing::RandomGeometry random;
    const Ref<GFXMaterial> material = CreateLitMaterial(GFXColor(0x707060FF));
    const Ref<GFXMesh> ball =
        CreateMesh([](GFXMeshSubset* subset) { GFXMeshGenerator::GenerateSphere(subset, {}, 0.2f, 12); });
    for (int i = 0; i < 300; ++i) AddShape(ball, material, random.Vector(-4, 4));
    for (int i = 0; i < 40; ++i) {
        Object* lamp = AddLight(ObjectLightAttributes::kPoint, kRed, random.Vector(-4, 4));
        lamp->GetLightAttributes()->range = random.Number(0.5f, 1.5f);
    }
    Draw();
    const int before = Testing::GetProgramChangeCount();
    Draw();
    EXPECT_LT(Testing::GetProgramChangeCount() - before, 30);
}

TEST_F(RendererTest, ThrowsPictures) {
    // The picture goes on beyond its edges, but only on what it reaches.
    const Ref<GFXMesh> box = CreateBox({2, 2, 1});
    const Ref<GFXMaterial> blue = CreateMaterial(kBlue);
    for (float x : {0.f, 3.f}) AddShape(box, blue, {x, 0, 0});
    Object* projector = AddProjector({0, 0, 5}, 2);
    const Picture picture = Draw();
    EXPECT_EQ(At(picture, 0, 0), 0xFF0000FFu);
    EXPECT_EQ(At(picture, 3, 0), 0x0000FFFFu);
    projector->SetStatus(Object::kStatusVisible, false);
    EXPECT_EQ(At(Draw(), 0, 0), 0x0000FFFFu);
}

/// A pane of which the right half is cut out, and which is thin in the middle.
TEST_F(RendererTest, ThrownPicturesHaveTheHolesOfSurfaces) {
    const Ref<GFXTexture> leaf = GFXTexture::CreateTemporary();
    constexpr uint8_t kTexels[] = {255, 255, 255, 255, 255, 255, 255, 0};
    leaf->CreateColor32(2, 1, GFXTexture::kStatic, kTexels);
    const Ref<GFXMaterial> material = CreateMaterial(kBlue);
    material->maps[GFXMaterial::kBaseMap] = leaf;
    material->textureFilteringMode = GFXMaterial::kNearest;
    const Ref<GFXMesh> pane = CreateMesh([](GFXMeshSubset* subset) {
        GFXMeshGenerator::GeneratePlane(subset, {}, {1, 0, 0}, {0, 1, 0}, 4, 4, 4);
    });
    AddShape(pane, material, {});
    ObjectProjectorAttributes& projector = *AddProjector({0, 0, 5}, 6)->GetProjectorAttributes();
    m_scene->GetSettings().background.color = GFXColor(0x00FF00FF);

    for (const auto mode : {GFXMaterial::kAlphaBlends, GFXMaterial::kAlphaIsTested}) {
        material->baseMapAlphaMode = mode;
        for (const uint8_t blending : {0, 1, 2, 3}) {
            projector.blendMode = blending;
            const Picture picture = Draw();
            EXPECT_GE(At(picture, 1, 0), 0x00FE00FFu) << int(mode) << ", " << int(blending);
            EXPECT_LE(At(picture, 1, 0), 0x00FF00FFu) << int(mode) << ", " << int(blending);
            EXPECT_NE(At(picture, -1, 0), 0x0000FFFFu) << int(mode) << ", " << int(blending);
        }
    }
    projector.blendMode = 0;
    material->baseMapAlphaMode = GFXMaterial::kAlphaBlends;
    material->opacity = 128;
    const uint32_t half = At(Draw(), -1, 0);
    EXPECT_NEAR(half >> 24, 0x80, 4) << "glass shows as much of the picture as of itself";
    material->SetOption(GFXMaterial::kUseAdditiveBlending, true);
    EXPECT_EQ(At(Draw(), -1, 0) >> 24, 0u) << "a glow has no surface";
}

/// The far end of such a view lies nearly in the infinite.
TEST_F(RendererTest, SeesVeryFar) {
    AddShape(CreateBox({1, 1, 1}), CreateMaterial(kRed), {});
    ObjectCameraAttributes& lens = *m_camera->GetCameraAttributes();
    lens.minViewDistance = 0.1f;
    for (const float distance : {1e3f, 3e4f, 1e6f, 1e9f}) {
        lens.maxViewDistance = distance;
        EXPECT_EQ(At(Draw(), 0, 0), 0xFF0000FFu) << distance;
    }
}

TEST_F(RendererTest, GlowsVanishInFog) {
    const Ref<GFXMaterial> glow = CreateMaterial(kRed);
    glow->SetOption(GFXMaterial::kUseAdditiveBlending, true);
    glow->SetOption(GFXMaterial::kUseFog, true);
    AddShape(CreateBox({1, 1, 1}), glow, {});
    m_scene->GetSettings().fog.density = 10;
    m_scene->GetSettings().fog.color = GFXColor(0xFFFFFFFF);
    EXPECT_EQ(At(Draw(), 0, 0), 0x000000FFu);
}

TEST_F(RendererTest, DrawsOutlines) {
    m_scene->GetSettings().background.color = GFXColor(0xFFFFFFFF);
    const Ref<GFXMaterial> red = CreateMaterial(kRed);
    red->SetOption(GFXMaterial::kUseOutline, true);
    AddShape(CreateBall(1.5f), red, {});
    const Picture picture = Draw();
    int black = 0;
    for (int x = 0; x < Screen::kWidth; ++x) black += picture.At(x, Screen::kHeight / 2) == 0x000000FF;
    EXPECT_EQ(black, 4);
    EXPECT_EQ(At(picture, 0, 0), 0xFF0000FFu);
}

TEST_F(RendererTest, BillboardsFaceTheCamera) {
    const Ref<GFXMesh> card = CreateMesh([](GFXMeshSubset* subset) {
        GFXMeshGenerator::GeneratePlane(subset, {}, {1, 0, 0}, {0, 1, 0}, 2, 2, 2);
    });
    const auto countPixels = [&](uint32_t options) {
        Object* object = AddShape(card, CreateMaterial(kRed), {});
        object->GetShapeAttributes()->GetMeshInstance()->SetOption(GFXMeshInstance::Option(options), true);
        Quaternion side;
        side.SetAngles(0, Math::kPi / 2, 0);
        object->GetTransform().SetRotation(side, Space::kGlobal);
        const Picture picture = Draw();
        m_scene->RemoveObject(object, false);
        return std::count(picture.pixels.begin(), picture.pixels.end(), 0xFF0000FF);
    };
    EXPECT_EQ(countPixels(0), 0);
    EXPECT_NEAR(countPixels(GFXMeshInstance::kPointBillboard), 64 * 64, 200);
    EXPECT_NEAR(countPixels(GFXMeshInstance::kAxisBillboard), 64 * 64, 200);
}

TEST_F(RendererTest, DrawsCurvesBeforeAPicture) {
    const Ref<GFXTexture> texture = GFXTexture::CreateTemporary();
    constexpr uint8_t kTexels[] = {255, 0, 0, 0, 255, 0, 255, 0, 0, 0, 255, 0};
    texture->CreateColor24(2, 2, GFXTexture::kStatic, kTexels);
    SceneSettings::Background& background = m_scene->GetSettings().background;
    background.texture = texture;
    background.filteringMode = 0;
    // The picture begins in its middle, and again on the right.
    background.uvOffset = {0.5f, 0};
    background.wrapU = 0;
    Object* object = AddVisible(Object::kTypeShape, {0, 1, 0});
    GFXCurve* curve = object->GetShapeAttributes()->AddCurve();
    for (float x : {-4.f, 4.f}) curve->curve.AddPoint({x, 0, 0});
    object->Update(true);
    const Picture picture = Draw();
    EXPECT_EQ(At(picture, -2, -1), 0x00FF00FFu);
    EXPECT_EQ(At(picture, 2, -1), 0xFF0000FFu);
    EXPECT_EQ(std::count(picture.pixels.begin(), picture.pixels.end(), 0xFFFFFFFF), 256);
}

/// A screen in the scene shows what another camera sees: a red box with a green one on top.
TEST_F(RendererTest, DrawsIntoRenderMaps) {
    AddShape(CreateBox({4, 4, 4}), CreateMaterial(kRed), {100, -2, -5});
    AddShape(CreateBox({4, 4, 4}), CreateMaterial(kGreen), {100, 2, -5});
    Object* other = AddVisible(Object::kTypeCamera, {100, 0, 0});
    const Ref<GFXMaterial> material = CreateMaterial(GFXColor(0x808080FF));
    material->baseMapAlphaMode = GFXMaterial::kAlphaIsIgnored;
    AddShape(CreateBox({4, 4, 0.1f}), material, {0, 0, 0});

    // Some devices can only draw on the screen, and copy it.
    for (bool isDirect : {true, false}) {
        SCOPED_TRACE(isDirect);
        GFXDevice::GetInstance()->EditCapabilities().renderToTexture = isDirect;
        const Ref<GFXRenderMap> renderMap = GFXRenderMap::Create();
        material->maps[GFXMaterial::kBaseMap] = renderMap;
        other->GetCameraAttributes()->renderMap = renderMap;
        other->SetStatus(Object::kStatusVisible, true);
        Picture picture = Draw();
        EXPECT_EQ(renderMap->GetRenderToTextureObject() != 0, isDirect);
        EXPECT_EQ(At(picture, 0, -1), 0xFF0000FFu);
        EXPECT_EQ(At(picture, 0, 1), 0x00FF00FFu);

        // The picture stays when the camera sees no more.
        other->SetStatus(Object::kStatusVisible, false);
        m_scene->GetSettings().background.color = GFXColor(0x0000FFFF);
        picture = Draw();
        EXPECT_EQ(At(picture, 0, -1), 0xFF0000FFu);
        EXPECT_EQ(At(picture, 4.5f, 0), 0x0000FFFFu);
    }
}

/// It is white in its own picture, which can't be read while it is drawn.
TEST_F(RendererTest, MonitorsSeeThemselves) {
    const Ref<GFXMaterial> material = CreateMaterial(GFXColor(0x808080FF));
    const Ref<GFXRenderMap> renderMap = GFXRenderMap::Create();
    material->maps[GFXMaterial::kBaseMap] = renderMap;
    material->baseMapAlphaMode = GFXMaterial::kAlphaIsIgnored;
    AddShape(CreateBox({4, 4, 0.1f}), material, {0, 0, 0});
    AddVisible(Object::kTypeCamera, {0, 0, 10})->GetCameraAttributes()->renderMap = renderMap;
    m_scene->GetSettings().background.color = GFXColor(0x0000FFFF);
    for (int i = 0; i < 3; ++i) {
        const Picture picture = Draw();
        EXPECT_EQ(At(picture, 0, 0), 0xFFFFFFFFu);
        EXPECT_EQ(At(picture, 1.8f, 1.8f), 0x0000FFFFu);
    }
}

TEST_F(RendererTest, FogLiesLow) {
    SceneSettings::Fog& fog = m_scene->GetSettings().fog;
    fog = {.density = 10, .color = GFXColor(0xFFFFFFFF)};
    const Ref<GFXMesh> box = CreateBox({1, 1, 1});
    const Ref<GFXMaterial> red = CreateMaterial(kRed), foggy = CreateMaterial(kRed);
    foggy->SetOption(GFXMaterial::kUseFog, true);
    AddShape(box, red, {-3, 2, 0});
    AddShape(box, foggy, {0, 2, 0});
    AddShape(box, foggy, {0, -2, 0});
    const Picture picture = Draw();
    EXPECT_EQ(At(picture, -3, 2), 0xFF0000FFu);
    EXPECT_EQ(At(picture, 0, 2), 0xFFFFFFFFu);

    fog.flags = SceneSettings::Fog::kByHeight;
    fog.height = 0;
    const Picture low = Draw();
    EXPECT_EQ(At(low, 0, 2), 0xFF0000FFu);
    EXPECT_EQ(At(low, 0, -2), 0xFFFFFFFFu);
}

/// A box near the eyes, which see it in different places before the same wall.
TEST_F(RendererTest, DrawsForTwoEyes) {
    AddShape(CreateBox({1, 1, 1}), CreateMaterial(kRed), {0, 0, 5});
    const Picture picture = Draw();
    const Matrix44 seen = m_camera->GetCameraAttributes()->GetViewProjectionMatrix();
    const auto findBox = [](const Picture& drawn, int y, int first, int last) {
        const uint32_t* row = &drawn.pixels[size_t(y) * Screen::kWidth];
        return int(std::find(row + first, row + last, 0xFF0000FF) - row);
    };
    constexpr int kMiddle = Screen::kWidth / 2, kTop = Screen::kHeight * 3 / 4, kBottom = Screen::kHeight / 4;
    const struct {
        uint8_t mode;
        int leftEye[3];
        int rightEye[3];
    } rows[] = {
        {1, {kTop, 0, kMiddle * 2}, {kBottom, 0, kMiddle * 2}},
        {2, {kBottom * 2, 0, kMiddle}, {kBottom * 2, kMiddle, kMiddle * 2}},
        {3, {kBottom * 2 + 1, 0, kMiddle * 2}, {kBottom * 2, 0, kMiddle * 2}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(int(row.mode));
        EXPECT_TRUE(m_renderer->DrawStereo(m_scene, 0.5f, 10, row.mode, true));
        const Picture drawn = Screen::ReadPixels();
        Screen::Save(drawn, std::to_string(row.mode));
        const int left = findBox(drawn, row.leftEye[0], row.leftEye[1], row.leftEye[2]) - row.leftEye[1];
        const int right = findBox(drawn, row.rightEye[0], row.rightEye[1], row.rightEye[2]) - row.rightEye[1];
        EXPECT_GT(left, right + 4);
        // Everything is as before.
        EXPECT_EQ(m_camera->GetCameraAttributes()->GetViewProjectionMatrix(), seen);
        EXPECT_TRUE(Screen::IsSame(Draw(), picture, 0));
    }
}

/// What is seen through would show it if it were drawn for both.
TEST_F(RendererTest, EyesThatShareTheScreenKeepToTheirOwnLines) {
    Object* object = AddShape(CreateBox({1, 1, 1}), CreateMaterial(kRed), {0, 2, 0});
    GFXCurve* curve = object->GetShapeAttributes()->AddCurve();
    for (float x : {-0.1f, 0.1f}) curve->curve.AddPoint({x, -4, 0});
    curve->startColor = curve->endColor = GFXColor(0xFFFFFF80);
    const Ref<GFXTexture> texture = GFXTexture::CreateTemporary();
    constexpr uint8_t kTexels[] = {10, 40, 90};
    texture->CreateColor24(1, 1, GFXTexture::kStatic, kTexels);
    m_scene->GetSettings().background.texture = texture;
    m_scene->GetSettings().monochrome = {.master = 1, .red = 1, .green = 1, .blue = 1};
    m_renderer->SetFade(Renderer::kColorFade, GFXColor(0x00FF00FF), 0.5f);
    const Picture picture = Draw();
    for (const uint8_t mode : {3, 4}) {
        EXPECT_TRUE(m_renderer->DrawStereo(m_scene, 0, 10, mode, true));
        EXPECT_TRUE(Screen::IsSame(Screen::ReadPixels(), picture)) << int(mode);
    }
}

TEST_F(RendererTest, LaysMaskAndFadeOverEverything) {
    m_scene->GetSettings().background.color = GFXColor(0x00FF00FF);
    m_renderer->SetMask(Renderer::kBarsAboveAndBelow);
    Picture picture = Draw();
    EXPECT_EQ(At(picture, 0, 3.1f), 0x000000FFu);
    EXPECT_EQ(At(picture, 0, -3.1f), 0x000000FFu);
    EXPECT_EQ(At(picture, 0, 2.9f), 0x00FF00FFu);
    m_renderer->SetMask(Renderer::kBarsAtTheSides);
    m_renderer->SetFade(Renderer::kColorFade, GFXColor(0xFF0000FF), 1);
    picture = Draw();
    EXPECT_EQ(At(picture, 0, 3.1f), 0xFE0000FFu);
    m_renderer->SetFade(Renderer::kNoFade);
    picture = Draw();
    EXPECT_EQ(At(picture, 0, 3.1f), 0x00FF00FFu);
    EXPECT_EQ(At(picture, 4.2f, 0), 0x000000FFu);
    EXPECT_EQ(At(picture, -4.2f, 0), 0x000000FFu);

    m_renderer->SetFade(Renderer::kFrozen);
    m_renderer->SetMask(Renderer::kNoMask);
    EXPECT_TRUE(Screen::IsSame(Draw(), picture, 0));
    EXPECT_TRUE(m_renderer->DrawStereo(m_scene, 0, 10, 3, true));
    EXPECT_TRUE(Screen::IsSame(Screen::ReadPixels(), picture, 0));
}

TEST_F(RendererTest, DrawsWithoutAnythingToDraw) {
    GFXDevice::GetInstance()->SetClearColor(GFXColor(0xFF0000FF));
    EXPECT_TRUE(m_renderer->Draw(nullptr, true));
    EXPECT_TRUE(Screen::IsColor(Screen::ReadPixels(), 0xFF0000FF));
    m_scene->SetActiveCamera(nullptr);
    m_scene->GetSettings().background.color = GFXColor(0x00FF00FF);
    EXPECT_TRUE(Screen::IsColor(Draw(), 0x00FF00FF));
    // A mesh that nobody has finished.
    m_scene->SetActiveCamera(m_camera);
    AddShape(CreateMesh([](GFXMeshSubset*) {}), nullptr, {});
    AddShape(nullptr, nullptr, {});
    EXPECT_TRUE(Screen::IsColor(Draw(), 0x00FF00FF));
    // Without a material it can't be overlooked.
    AddShape(CreateBox({1, 1, 1}), nullptr, {});
    EXPECT_EQ(At(Draw(), 0, 0), 0xFF00FFFFu);
}

/// Scripts and damaged files make scenes that nobody would build.
TEST_F(RendererTest, DrawsNonsenseWithoutHarm) {
    Testing::RandomGeometry random;
    const float nan = std::numeric_limits<float>::quiet_NaN(),
                infinity = std::numeric_limits<float>::infinity();
    const auto getNumber = [&]() -> float {
        const float numbers[] = {0, -1, 1e-30f, 1e30f, nan, infinity, -infinity};
        return random.Below(4) ? random.Number(-5, 5) : numbers[random.Below(std::size(numbers))];
    };
    const auto getVector = [&] { return Vector3(getNumber(), getNumber(), getNumber()); };

    const Ref<GFXRenderMap> renderMap = GFXRenderMap::Create();
    const Ref<GFXMesh> box = CreateBox({1, 1, 1}), ball = CreateBall(1);
    const Ref<GFXMesh> broken = CreateMesh([](GFXMeshSubset* subset) {
        GFXMeshGenerator::GenerateBox(subset, {1, 1, 1}, {});
    });
    GFXIndexBuffer& indices = *broken->GetSubset(0)->GetIB();
    indices.Lock(GFXBuffer::kWrite);
    std::memset(indices.GetLocked(), 0xFF, indices.GetSize() / 2);
    indices.Unlock();
    const Ref<GFXMesh> strips = CreateMesh([](GFXMeshSubset* subset) {
        GFXMeshGenerator::GenerateBox(subset, {1, 1, 1}, {});
        subset->primitiveType = GFXDevice::kTriangleStrip;
    });

    Ref<GFXMaterial> materials[10];
    for (Ref<GFXMaterial>& material : materials) {
        material = CreateLitMaterial(GFXColor(random.Below(0xFFFFFFFF)));
        for (int option = 4; option < 33; ++option)
            if (random.Below(3) == 0) material->SetOption(GFXMaterial::Option(1ull << option), true);
        material->textureEffectType = FPUConfig::EffectType(random.Below(FPUConfig::kEffectTypeCount));
        material->priority = uint8_t(random.Below(256));
        for (GFXTextureMap& each : material->maps)
            if (random.Below(3) == 0) each = renderMap;
    }

    constexpr uint32_t kTypes = Object::kTypeCamera | Object::kTypeGroup | Object::kTypeLight |
                                Object::kTypeSfx | Object::kTypeShape | Object::kTypeReflector |
                                Object::kTypeProjector;
    for (int i = 0; i < 100; ++i) {
        Object* object = AddVisible(random.Below(kTypes + 1) & kTypes, getVector());
        Transform& transform = object->GetTransform();
        transform.SetScale(getVector());
        transform.SetShear(random.Below(4) ? Vector3() : getVector());
        transform.SetRotation(random.Rotation(), Space::kParent);
        if (ObjectLightAttributes* light = object->GetLightAttributes()) {
            light->type = ObjectLightAttributes::LightType(random.Below(4));
            light->flags = random.Below(0xFF) | 5;
            light->range = getNumber();
        }
        if (ObjectProjectorAttributes* projector = object->GetProjectorAttributes()) {
            projector->map = renderMap;
            projector->blendMode = uint8_t(random.Below(6));
            projector->SetPerspFov(getNumber());
            projector->SetClipMax(getNumber());
        }
        if (ObjectCameraAttributes* lens = object->GetCameraAttributes()) {
            if (random.Below(20) == 0) lens->renderMap = renderMap;
            lens->fieldOfView = getNumber();
            lens->minViewDistance = getNumber();
        }
        ObjectShapeAttributes* shape = object->GetShapeAttributes();
        if (!shape) continue;
        shape->SetMeshInstance(std::make_unique<GFXMeshInstance>());
        GFXMeshInstance& instance = *shape->GetMeshInstance();
        GFXMesh* const meshes[] = {box, ball, broken, strips, nullptr};
        instance.SetMesh(meshes[random.Below(std::size(meshes))]);
        for (int option = 0; option < 5; ++option)
            instance.SetOption(GFXMeshInstance::Option(1 << option), random.Below(4) == 0);
        instance.SetOpacity(uint8_t(random.Below(256)));
        instance.SetMaterial(random.Below(2), materials[random.Below(std::size(materials))]);
    }
    Object* const cameras[] = {m_camera, m_scene->GetObjectList(Object::kTypeCamera)[1],
                               m_scene->GetObjectList(Object::kTypeCamera)[2]};
    for (Object* camera : cameras) {
        m_scene->SetActiveCamera(camera);
        for (int frame = 0; frame < 2; ++frame) Draw();
    }
}

}  // namespace Corvane::EngineCore
