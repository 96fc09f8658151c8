#include <functional>
#include <optional>
#include <random>

#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Graphics/GFXMaterialOverrides.h"
#include "EngineCore/LowLevel/Graphics/GFXRenderTarget.h"
#include "tests/Support/GLCalls.h"
#include "tests/Support/TextureTest.h"

namespace Corvane::EngineCore {
namespace {

using Material = GFXMaterial;

/// Vertices with all that a draw may ask for.
struct Geometry {
    Ref<GFXVertexBuffer> vertices;
    Ref<GFXVertexBuffer> tangents;
    Ref<GFXIndexBuffer> indices;

    struct Vertex {
        Vector3 position;
        Vector3 normal;
        Vector2 coordinates;
        Vector3 tangent;
    };

    Geometry(const std::vector<Vertex>& corners, const std::vector<uint16_t>& triangles) {
        const uint32_t count = uint32_t(corners.size());
        vertices = GFXVertexBuffer::Create(GFXVertexBuffer::kPNT, GFXBuffer::kStatic, count);
        tangents = GFXVertexBuffer::Create(GFXVertexBuffer::kG, GFXBuffer::kStatic, count);
        vertices->Lock(GFXBuffer::kWrite);
        tangents->Lock(GFXBuffer::kWrite);
        for (uint32_t i = 0; i < count; ++i) {
            vertices->GetLocked<Vector3>(GFXVertexBuffer::kPosition, i) = corners[i].position;
            vertices->GetLocked<Vector3>(GFXVertexBuffer::kNormal, i) = corners[i].normal;
            vertices->GetLocked<Vector2>(GFXVertexBuffer::kTexCoord0, i) = corners[i].coordinates;
            const Vector3& tangent = corners[i].tangent;
            tangents->GetLocked<Vector4>(GFXVertexBuffer::kTangent, i) = {tangent.x, tangent.y, tangent.z, 1};
        }
        vertices->Unlock();
        tangents->Unlock();
        indices = GFXIndexBuffer::Create(2, GFXBuffer::kStatic, uint32_t(triangles.size()));
        indices->Lock(GFXBuffer::kWrite);
        std::copy(triangles.begin(), triangles.end(), reinterpret_cast<uint16_t*>(indices->GetLocked()));
        indices->Unlock();
    }
};

/// From (0, 0) to (1, 1), facing the viewer.
Geometry MakeSquare() {
    std::vector<Geometry::Vertex> corners;
    for (const Vector2& place : {Vector2(0, 0), {1, 0}, {1, 1}, {0, 1}})
        corners.push_back({{place.x, place.y, 0}, {0, 0, 1}, place, {1, 0, 0}});
    return {corners, {0, 1, 2, 0, 2, 3}};
}

Geometry MakeBall() {
    constexpr int kRings = 24, kSpokes = 48;
    std::vector<Geometry::Vertex> corners;
    std::vector<uint16_t> triangles;
    for (int ring = 0; ring <= kRings; ++ring) {
        for (int spoke = 0; spoke <= kSpokes; ++spoke) {
            const float u = float(spoke) / kSpokes, v = float(ring) / kRings;
            const float east = u * 2 * Math::kPi, north = (v - 0.5f) * Math::kPi;
            const Vector3 place = {std::cos(north) * std::sin(east), std::sin(north),
                                   std::cos(north) * std::cos(east)};
            corners.push_back({place, place, {u * 2, v}, {std::cos(east), 0, -std::sin(east)}});
            if (ring == kRings || spoke == kSpokes) continue;
            const auto corner = uint16_t(corners.size() - 1);
            const auto above = uint16_t(corner + kSpokes + 1);
            for (int index : {corner + 0, corner + 1, above + 1, corner + 0, above + 1, above + 0})
                triangles.push_back(uint16_t(index));
        }
    }
    return {corners, triangles};
}

class GFXLitDrawTest : public Testing::TextureTest {
protected:
    static constexpr GFXColor kBackground{0x204060FF};
    /// A light of this colour shows a map as it is.
    static constexpr GFXColor kFullLight{0x808080FF};

    void SetUp() override {
        TextureTest::SetUp();
        if (IsSkipped()) return;
        Matrix44 projection;
        projection.CreateOrtho({0, 0}, {1, 1}, -1, 1);
        device->SetProjMatrix(projection);
        m_square.emplace(MakeSquare());
        Begin();
    }
    void TearDown() override {
        m_square.reset();
        TextureTest::TearDown();
    }

    void Begin() {
        device->EndScene();
        device->BeginScene(false);
        device->Clear(true, true, true, kBackground);
        device->SetDepthBufferAccess(true, true);
        Use(*m_square);
    }
    void Use(const Geometry& geometry) {
        device->SetVertexSource(geometry.vertices);
        device->SetTangentSource(geometry.tangents);
        device->SetIndexSource(geometry.indices);
        device->SetPrimitiveType(GFXDevice::kTriangleList);
    }

    /// Shows its maps in full light.
    static Ref<GFXMaterial> MakeMaterial() {
        Ref<GFXMaterial> material = GFXMaterial::Create();
        material->emissive = kFullLight;
        material->ambient = material->diffuse = material->specular = GFXColor(0x000000FF);
        return material;
    }
    static Ref<GFXTexture> MakeTexture(uint32_t color) {
        const Ref<GFXTexture> texture = GFXTexture::CreateTemporary();
        uint32_t texels[16];
        std::fill_n(texels, 16, __builtin_bswap32(color));
        texture->CreateColor32(4, 4, GFXTexture::kStatic, reinterpret_cast<const uint8_t*>(texels));
        return texture;
    }
    /// All of the square looks the same.
    static uint32_t GetDrawnColor() { return ReadPixels(kWidth / 2, kHeight / 2, 1, 1).At(0, 0); }
    static ::testing::AssertionResult IsNear(uint32_t color, uint32_t expected, int tolerance = 3) {
        return IsColor({1, 1, {color | 0xFF}}, expected | 0xFF, tolerance);
    }

    std::optional<Geometry> m_square;
};

/// Mixes channel by channel, alpha aside.
uint32_t Mix(GFXColor a, GFXColor b, float t) {
    const auto mix = [t](uint8_t from, uint8_t to) { return uint8_t(from + (to - from) * t + 0.5f); };
    return GFXColor::FromBytes(mix(a.GetRed(), b.GetRed()), mix(a.GetGreen(), b.GetGreen()),
                               mix(a.GetBlue(), b.GetBlue()), 255)
        .value;
}

TEST_F(GFXLitDrawTest, BlendsAsTheMaterialTells) {
    struct Draw {
        GFXMaterial& material;
        GFXMaterialOverrides& overrides;
        GFXDrawSettings& settings;
    };
    constexpr GFXColor kOpaque{0x806040FF}, kHalf{0x80604080};
    const uint32_t none = kBackground.value, half = Mix(kBackground, kOpaque, 0.5f);
    const struct {
        const char* name;
        GFXColor texel;
        std::function<void(Draw)> change;
        uint32_t expected;
    } cases[] = {
        {"plain", kOpaque, [](Draw) {}, kOpaque.value},
        {"translucent", kOpaque, [](Draw draw) { draw.material.opacity = 128; }, half},
        {"translucent map", kHalf, [](Draw) {}, half},
        {"translucent object", kOpaque, [](Draw draw) { draw.settings.opacity = 0.5f; }, half},
        {"faded by a script", kOpaque,
         [](Draw draw) {
             draw.overrides.opacity = {0, 0.5f};
         },
         half},
        {"invisible", kOpaque, [](Draw draw) { draw.settings.opacity = 0; }, none},
        {"added", kOpaque, [](Draw draw) { draw.material.SetOption(Material::kUseAdditiveBlending, true); },
         0xA0A0A0FF},
        {"added in part", kHalf,
         [](Draw draw) { draw.material.SetOption(Material::kUseAdditiveBlending, true); }, 0x607080FF},
        {"map's alpha ignored", kHalf,
         [](Draw draw) { draw.material.baseMapAlphaMode = Material::kAlphaIsIgnored; }, kOpaque.value},
        {"below the threshold", kHalf,
         [](Draw draw) {
             draw.material.baseMapAlphaMode = Material::kAlphaIsTested;
             draw.material.opacityThreshold = 140;
         },
         none},
        {"above the threshold", kHalf,
         [](Draw draw) {
             draw.material.baseMapAlphaMode = Material::kAlphaIsTested;
             draw.material.opacityThreshold = 100;
         },
         kOpaque.value},
        {"threshold set by a script", kHalf,
         [](Draw draw) {
             draw.material.baseMapAlphaMode = Material::kAlphaIsTested;
             draw.overrides.opacityThreshold = {0.6f, 1};
         },
         none},
        {"from behind", kOpaque, [](Draw draw) { draw.settings.invertCulling = true; }, none},
        {"double sided from behind", kOpaque,
         [](Draw draw) {
             draw.material.SetOption(Material::kDoubleSided, true);
             draw.settings.invertCulling = true;
         },
         none},
        {"colour set by a script", kOpaque, [](Draw draw) { draw.overrides.emissive = GFXColor(0x408080FF); },
         0x406040FF},
        {"map set by a script", kOpaque,
         [](Draw draw) { draw.overrides.maps[Material::kBaseMap] = MakeTexture(0x12AB34FF).Get(); },
         0x12AB34FF},
        {"depth only", kOpaque, [](Draw draw) { draw.settings.depthOnly = true; }, none},
    };
    for (const auto& c : cases) {
        Begin();
        const Ref<GFXMaterial> material = MakeMaterial();
        material->maps[Material::kBaseMap] = MakeTexture(c.texel.value).Get();
        GFXMaterialOverrides overrides;
        GFXDrawSettings settings = {.material = material, .overrides = &overrides};
        c.change({*material, overrides, settings});
        EXPECT_TRUE(device->Draw(settings)) << c.name;
        EXPECT_TRUE(IsNear(GetDrawnColor(), c.expected)) << c.name;
    }
}

TEST_F(GFXLitDrawTest, LightsAddUpOverAllPasses) {
    const Ref<GFXMaterial> material = MakeMaterial();
    material->emissive = GFXColor(0x101010FF);
    material->ambient = GFXColor(0x808080FF);
    material->diffuse = GFXColor(0xFFFFFFFF);
    device->SetAmbientColor(GFXColor(0x202020FF));
    std::vector<GFXLight> lights;
    for (int i = 0; i < 5; ++i)
        lights.push_back({GFXLight::kDirectional, {0, 0, -2}, 0, GFXColor(0x080000FF)});
    // At half their range, three quarters of the light are left.
    for (int i = 0; i < 4; ++i)
        lights.push_back({GFXLight::kPoint, {0.5f, 0.5f, 5}, 0.1f, GFXColor(0x001000FF)});
    lights.push_back({GFXLight::kDirectional, {0, 0, 1}, 0, GFXColor(0xFFFFFFFF)});
    lights.push_back({GFXLight::kDirectional, {0, 0, -1}, 0, GFXColor(0x000000FF)});
    for (const GFXLight& light : lights) device->AddLight(&light);
    for (const bool pixelLighting : {false, true}) {
        material->SetOption(Material::kUsePerPixelDynLighting, pixelLighting);
        device->Clear(true, true, true, kBackground);
        EXPECT_TRUE(device->Draw({.material = material, .pixelLighting = true}));
        EXPECT_TRUE(IsNear(GetDrawnColor(), 0x90A040FF)) << "0x20 everywhere, 5 * 8 red, 3 * 16 green, twice";
    }
    // An opaque surface throws back all light, whatever its map has for an alpha.
    material->maps[Material::kBaseMap] = MakeTexture(0xFFFFFF40).Get();
    material->baseMapAlphaMode = Material::kAlphaIsIgnored;
    device->Clear(true, true, true, kBackground);
    device->Draw({.material = material});
    EXPECT_TRUE(IsNear(GetDrawnColor(), 0x90A040FF));

    // Nothing is seen of lights that only shine on what throws light back.
    material->diffuse = GFXColor(0x000000FF);
    device->Clear(true, true, true, kBackground);
    device->Draw({.material = material});
    EXPECT_TRUE(IsNear(GetDrawnColor(), 0x404040FF));
}

TEST_F(GFXLitDrawTest, SmallGPUsTakeFewerLightsAtATime) {
    const Ref<GFXMaterial> material = MakeMaterial();
    material->emissive = GFXColor(0x000000FF);
    material->diffuse = GFXColor(0xFFFFFFFF);
    const GFXLight sun = {GFXLight::kDirectional, {0, 0, -1}, 0, GFXColor(0x100000FF)};
    const GFXLight lamp = {GFXLight::kPoint, {0.5f, 0.5f, 5}, 0.1f, GFXColor(0x001000FF)};
    for (int i = 0; i < 3; ++i) {
        device->AddLight(&sun);
        device->AddLight(&lamp);
    }
    // Each light takes two uniforms, and everything else three: there is room for one light of each kind.
    Testing::SetMaxUniforms(7);
    EXPECT_TRUE(device->Draw({.material = material}));
    EXPECT_TRUE(IsNear(GetDrawnColor(), 0x604800FF));
    const auto count = [this](const char* text) {
        int lines = 0;
        for (const auto& [category, line] : log.Take()) lines += line.find(text) != line.npos;
        return lines;
    };
    EXPECT_EQ(count("Falling back to max"), 4);
    EXPECT_TRUE(device->Draw({.material = material}));
    EXPECT_EQ(count("Falling back to max"), 0) << "it is remembered";
    Testing::SetMaxUniforms(1);
    device->GetPrograms().ReloadShaders();
    EXPECT_FALSE(device->Draw({.material = material}));
    Testing::SetMaxUniforms(0);
}

TEST_F(GFXLitDrawTest, ProjectorsBlendWithinTheirReach) {
    constexpr GFXColor kSurface{0x804020FF}, kPicture{0x40C0FFFF};
    const Ref<GFXMaterial> material = MakeMaterial();
    material->maps[Material::kBaseMap] = MakeTexture(kSurface.value).Get();
    GFXTextureMap map;
    map = MakeTexture(kPicture.value).Get();
    GFXProjector projector;
    projector.near = 1;
    projector.far = 5;
    projector.map = &map;
    projector.projectionMatrix.CreatePersp(1, 1, 1, 5);
    device->AddProjector(&projector);

    const struct {
        GFXProjector::BlendType type;
        uint32_t expected, expectedHalf;
    } cases[] = {
        {GFXProjector::kBlend, kPicture.value, Mix(kSurface, kPicture, 0.5f)},
        {GFXProjector::kMultiply, 0x203020FF, 0x503820FF},
        {GFXProjector::kAdd, 0xC0FFFFFF, 0xA0A0A0FF},
        {GFXProjector::kDoubleMultiply, 0x406040FF, 0x605030FF},
    };
    for (const auto& c : cases) {
        projector.blendType = c.type;
        for (const float distance : {0.5f, 1.2f, 4.8f, 6.f, -3.f}) {
            Matrix44 placement;
            placement.CreateTransfo({0.5f, 0.5f, distance}, Quaternion(), 1);
            projector.viewMatrix.SetInverse(placement);
            for (const uint8_t opacity : {255, 128, 0}) {
                projector.color = GFXColor((kFullLight.value & 0xFFFFFF00) | opacity);
                device->Clear(true, true, true, kBackground);
                EXPECT_TRUE(device->Draw({.material = material}));
                const bool isReached = distance > 1 && distance < 5 && opacity > 0;
                const uint32_t expected = !isReached       ? kSurface.value
                                          : opacity == 255 ? c.expected
                                                           : c.expectedHalf;
                EXPECT_TRUE(IsNear(GetDrawnColor(), expected, 4))
                    << int(c.type) << ", " << distance << ", " << int(opacity);
            }
        }
    }
}

TEST_F(GFXLitDrawTest, WhatIsSeenThroughASurfaceIsMultipliedOnce) {
    const Ref<GFXMaterial> material = MakeMaterial();
    material->maps[Material::kBaseMap] = MakeTexture(0x804020FF).Get();
    GFXTextureMap map;
    GFXProjector projector;
    projector.near = 1;
    projector.far = 5;
    projector.color = kFullLight;
    projector.map = &map;
    projector.projectionMatrix.CreatePersp(1, 1, 1, 5);
    Matrix44 placement;
    placement.CreateTransfo({0.5f, 0.5f, 3}, Quaternion(), 1);
    projector.viewMatrix.SetInverse(placement);
    device->AddProjector(&projector);
    for (const auto type : {GFXProjector::kMultiply, GFXProjector::kDoubleMultiply}) {
        projector.blendType = type;
        for (const uint32_t picture : {0x000000A0u, 0x4060FFB0u}) {
            map = MakeTexture(picture).Get();
            device->Clear(true, true, true, kBackground);
            device->Draw({.material = material});
            const uint32_t ground = GetDrawnColor();
            for (const float opacity : {0.75f, 0.25f}) {
                device->Draw({.material = material, .opacity = opacity});
                EXPECT_TRUE(IsNear(GetDrawnColor(), ground)) << int(type) << ", " << picture;
            }
        }
        // Before a sky, on which no picture falls, what is nearly invisible stays so.
        map = MakeTexture(0x000000FF).Get();
        device->Clear(true, true, true, GFXColor(0xFFFFFFFF));
        device->Draw({.material = material, .opacity = 0.02f});
        EXPECT_TRUE(IsNear(GetDrawnColor(), 0xFFFFFFFF, 30)) << int(type);
    }
}

/// Only the part of the screen that they reach is drawn again.
TEST_F(GFXLitDrawTest, PicturesWithClearBordersAreSeenWhole) {
    constexpr uint16_t kSide = 8;
    uint32_t texels[kSide][kSide] = {};
    for (int row = 1; row < kSide - 1; ++row) std::fill_n(texels[row] + 1, kSide - 2, 0xFF0000FF);
    const auto* const bytes = reinterpret_cast<const uint8_t*>(texels);
    const Ref<GFXTexture> picture = GFXTexture::CreateTemporary();
    const Ref<GFXMaterial> material = MakeMaterial();
    GFXTextureMap map;
    map = picture.Get();
    GFXProjector projector;
    projector.near = 0.5f;
    projector.far = 5;
    projector.color = kFullLight;
    projector.map = &map;
    projector.projectionMatrix.CreatePersp(0.2f, 0.2f, 0.5f, 5);
    device->AddProjector(&projector);
    Matrix44 lens;
    lens.CreatePersp(0.6f, 0.5f, 0.1f, 10);
    device->SetProjMatrix(lens);

    std::minstd_rand random;
    const auto getView = [&] {
        std::uniform_real_distribution<float> any(-0.3f, 0.3f);
        Quaternion rotation;
        rotation.SetAngles(any(random), any(random), any(random));
        Matrix44 placement, view;
        placement.CreateTransfo({0.5f + any(random), 0.5f + any(random), 1.5f + any(random)}, rotation, 1);
        view.SetInverse(placement);
        return view;
    };
    const auto draw = [&] {
        device->Clear(true, true, true, kBackground);
        device->Draw({.material = material});
        return ReadPixels();
    };
    int seenCount = 0;
    for (int i = 0; i < 20; ++i) {
        device->SetViewMatrix(getView());
        projector.viewMatrix = getView();
        picture->CreateColor32(kSide, kSide, GFXTexture::kStatic, bytes);
        const Testing::Picture drawn = draw();
        // Nobody looks at the border of a picture that changes.
        picture->UpdateData(bytes);
        ASSERT_TRUE(IsSame(drawn, draw(), 0)) << i;
        seenCount += std::count(drawn.pixels.begin(), drawn.pixels.end(), 0xFF0000FF) > 100;
    }
    EXPECT_GT(seenCount, 8);
}

TEST_F(GFXLitDrawTest, FogHidesWhatIsFarOrLow) {
    const Ref<GFXMaterial> material = MakeMaterial();
    material->diffuse = GFXColor(0xFFFFFFFF);
    material->emissive = GFXColor(0x000000FF);
    // They need three passes, each of which is in the fog only once.
    std::vector<GFXLight> lights(8, {GFXLight::kDirectional, {0, 0, -1}, 0, GFXColor(0x101010FF)});
    for (const GFXLight& light : lights) device->AddLight(&light);
    constexpr GFXColor kFog{0x4060C0FF};
    device->SetFog({.color = kFog, .density = std::log(2.f), .height = 1});

    device->Draw({.material = material});
    EXPECT_TRUE(IsNear(GetDrawnColor(), 0xFFFFFFFF));
    Begin();
    for (const GFXLight& light : lights) device->AddLight(&light);
    // Its w, which is the distance of a perspective, is 1 everywhere.
    device->Draw({.material = material, .fog = GFXDrawSettings::kDistanceFog});
    EXPECT_TRUE(IsNear(GetDrawnColor(), Mix(kFog, GFXColor(0xFFFFFFFF), 0.5f), 5));

    material->emissive = kFullLight;
    device->RemoveAllLights();
    device->Clear(true, true, true, kBackground);
    device->Draw({.material = material, .fog = GFXDrawSettings::kHeightFog});
    const Testing::Picture picture = ReadPixels();
    for (const float height : {0.25f, 0.75f}) {
        EXPECT_TRUE(IsNear(picture.At(0, int(height * kHeight)),
                           Mix(kFog, GFXColor(0xFFFFFFFF), std::exp2(height - 1))));
    }
}

TEST_F(GFXLitDrawTest, LightThatWasComputedBeforeTakesThePlaceOfTheAmbientLight) {
    const Ref<GFXMaterial> material = MakeMaterial();
    material->SetOption(Material::kPreLightingReceiver, true);
    const Ref<GFXVertexBuffer> colors = GFXVertexBuffer::Create(GFXVertexBuffer::kC, GFXBuffer::kStatic, 4);
    colors->Lock(GFXBuffer::kWrite);
    for (uint32_t i = 0; i < 4; ++i)
        colors->GetLocked<uint32_t>(GFXVertexBuffer::kColor, i) = __builtin_bswap32(0x402010FF);
    colors->Unlock();
    device->SetColorSource(colors);
    device->Draw({.material = material});
    EXPECT_TRUE(IsNear(GetDrawnColor(), 0x804020FF));

    // The left half of the light map is green, the right one red.
    const Ref<GFXTexture> lightMap = GFXTexture::CreateTemporary();
    const uint8_t texels[] = {0, 64, 0, 255, 64, 0, 0, 255};
    lightMap->CreateColor32(2, 1, GFXTexture::kStatic, texels);
    const Ref<GFXVertexBuffer> places = GFXVertexBuffer::Create(GFXVertexBuffer::kT, GFXBuffer::kStatic, 4);
    places->Lock(GFXBuffer::kWrite);
    for (uint32_t i = 0; i < 4; ++i)
        places->GetLocked<Vector2>(GFXVertexBuffer::kTexCoord0, i) = {i == 0 || i == 3 ? 0.f : 1.f, 0};
    places->Unlock();
    device->SetLightMapSource(places);
    material->SetOption(Material::kPreLightingInLightMap, true);
    const auto draw = [&] {
        device->Clear(true, true, true, kBackground);
        device->Draw({.material = material, .lightMap = lightMap});
        return ReadPixels();
    };
    Testing::Picture picture = draw();
    EXPECT_TRUE(IsNear(picture.At(kWidth / 4, 9), 0x008000FF));
    EXPECT_TRUE(IsNear(picture.At(kWidth * 3 / 4, 9), 0x800000FF));

    // It may all be in one buffer.
    for (const auto format : {GFXVertexBuffer::kPNT, GFXVertexBuffer::kPNTT}) {
        const auto vertices = GFXVertexBuffer::Create(format, GFXBuffer::kStatic, 4);
        vertices->CopyRange(m_square->vertices, 0, 0, 4);
        const Ref<GFXVertexBuffer> all = vertices->CreateInterleaved(colors, places);
        device->SetVertexSource(all);
        device->SetColorSource(all);
        device->SetLightMapSource(all);
        EXPECT_TRUE(IsSame(draw(), picture, 0));
        material->SetOption(Material::kPreLightingInLightMap, false);
        EXPECT_TRUE(IsNear(draw().At(kWidth / 4, 9), 0x804020FF));
        material->SetOption(Material::kPreLightingInLightMap, true);
    }
    device->SetVertexSource(m_square->vertices);
    device->SetColorSource(colors);
    device->SetLightMapSource(places);
    device->SetLightMapOffsetAndScale({0.75f, 0}, {0.25f, 1});
    picture = draw();
    EXPECT_TRUE(IsNear(picture.At(kWidth / 4, 9), 0x800000FF));
    device->SetLightMapOffsetAndScale({0, 0}, {1, 1});

    // A buffer that is too short is not read.
    device->SetLightMapSource(nullptr);
    material->SetOption(Material::kPreLightingInLightMap, false);
    colors->Resize(3);
    device->Clear(true, true, true, kBackground);
    device->Draw({.material = material});
    EXPECT_TRUE(IsNear(GetDrawnColor(), 0xFFFFFFFF));
}

TEST_F(GFXLitDrawTest, MapsMoveAndTurn) {
    // Red and green below, blue and white above.
    const Ref<GFXTexture> texture = GFXTexture::CreateTemporary();
    const uint32_t texels[] = {0xFF0000FF, 0xFF00FF00, 0xFFFF0000, 0xFFFFFFFF};
    texture->CreateColor32(2, 2, GFXTexture::kStatic, reinterpret_cast<const uint8_t*>(texels));
    const Ref<GFXMaterial> material = MakeMaterial();
    material->maps[Material::kBaseMap] = texture.Get();
    material->textureFilteringMode = Material::kNearest;
    const auto getQuarters = [&](const GFXMaterialOverrides& overrides) {
        device->Clear(true, true, true, kBackground);
        device->Draw({.material = material, .overrides = &overrides});
        const Testing::Picture picture = ReadPixels();
        std::string quarters;
        for (const auto& [x, y] : {std::pair{1, 1}, {3, 1}, {1, 3}, {3, 3}}) {
            const uint32_t color = picture.At(x * kWidth / 4, y * kHeight / 4);
            quarters += color == 0xFF0000FF   ? 'r'
                        : color == 0x00FF00FF ? 'g'
                        : color == 0x0000FFFF ? 'b'
                        : color == 0xFFFFFFFF ? 'w'
                                              : '?';
        }
        return quarters;
    };
    GFXMaterialOverrides overrides;
    EXPECT_EQ(getQuarters(overrides), "rgbw");
    overrides.mappings[Material::kBaseMap].offset = {0.5f, 0};
    EXPECT_EQ(getQuarters(overrides), "grwb");
    // As far as a fast river gets in some weeks.
    overrides.mappings[Material::kBaseMap].offset = {4194304.5f, 0};
    EXPECT_EQ(getQuarters(overrides), "grwb");
    overrides.mappings[Material::kBaseMap] = {.pivot = {0.5f, 0.5f}, .angle = Math::kPi / 2};
    EXPECT_EQ(getQuarters(overrides), "brwg");
    // With an angle, the map is moved before it is scaled.
    overrides.mappings[Material::kBaseMap] = {.offset = {0.5f, 0}, .scale = {0.5f, 1}, .angle = 1e-5f};
    EXPECT_EQ(getQuarters(overrides), "rgbw");
    overrides.mappings[Material::kBaseMap] = {};

    auto& modifier = material->modifiers[Material::kBaseMap].emplace();
    modifier.animationFlags = 1 << Material::TextureMappingModifier::kTranslationV;
    modifier.waves[Material::TextureMappingModifier::kTranslationV].offset = 0.5f;
    EXPECT_EQ(getQuarters(overrides), "bwrg");
    modifier = {.mappingType = Material::TextureMappingModifier::kObjectXY};
    EXPECT_EQ(getQuarters(overrides), "rgbw");
    // Only a quarter of the square is seen.
    Matrix44 model;
    model.CreateTransfo({0, 0, 0}, Quaternion(), 2);
    device->SetModelMatrix(model);
    EXPECT_EQ(getQuarters(overrides), "rrrr");
    modifier.mappingType = Material::TextureMappingModifier::kWorldXY;
    EXPECT_EQ(getQuarters(overrides), "rgbw");
    modifier.mappingType = Material::TextureMappingModifier::kScreen;
    EXPECT_EQ(getQuarters(overrides), "rgbw");
    device->SetTileOffsetAndScale({0, 0.5f}, {0.5f, 0.5f});
    EXPECT_EQ(getQuarters(overrides), "bbbb");
    device->SetTileOffsetAndScale({0, 0}, {1, 1});
    device->SetModelMatrix(Matrix44());
}

TEST_F(GFXLitDrawTest, MirroredGeometryKeepsItsFront) {
    const Ref<GFXMaterial> material = MakeMaterial();
    Matrix44 lower, mirrored, upsideDown;
    lower.CreateTransfo({0, 0, 0}, Quaternion(), Vector3(1, 0.5f, 1));
    mirrored.CreateTransfo({1, 0, 0}, Quaternion(), Vector3(-1, 0.5f, 1));
    upsideDown.CreateTransfo({0, 1, 0}, Quaternion(), Vector3(1, -1, 1));
    for (const Matrix44& view : {Matrix44(), upsideDown}) {
        for (const Matrix44& model : {lower, mirrored}) {
            device->SetViewMatrix(view);
            device->SetModelMatrix(model);
            device->Clear(true, true, true, kBackground);
            device->Draw({.material = material});
            const Testing::Picture picture = ReadPixels();
            const bool isAbove = view == upsideDown;
            EXPECT_TRUE(IsNear(picture.At(9, kHeight / 4), isAbove ? kBackground.value : 0xFFFFFFFF));
            EXPECT_TRUE(IsNear(picture.At(9, kHeight * 3 / 4), isAbove ? 0xFFFFFFFF : kBackground.value));
        }
    }
}

TEST_F(GFXLitDrawTest, BumpsKeepTheirSideOnMirroredMapsAndObjects) {
    const Ref<GFXMaterial> material = MakeMaterial();
    material->emissive = GFXColor(0x000000FF);
    material->diffuse = kFullLight;
    material->SetOption(Material::kUsePerPixelDynLighting, true);
    material->SetOption(Material::kNormalMapUseBaseMapUVs, true);
    material->maps[Material::kBaseMap] = MakeTexture(0xFFFFFFFF).Get();
    // The whole surface leans towards the lights, which shine upwards.
    const Ref<GFXTexture> slope = GFXTexture::CreateTemporary();
    const uint8_t texel[] = {0x80, 0xDA, 0xDA};
    slope->CreateColor24(1, 1, GFXTexture::kStatic, texel);
    material->maps[Material::kNormalMap] = slope.Get();
    const GFXLight lights[] = {{GFXLight::kDirectional, {0, 1, -1}, 0, GFXColor(0xFFFFFFFF)},
                               {GFXLight::kPoint, {0.5f, -99.5f, 100}, 0.0001f, GFXColor(0xFFFFFFFF)}};
    Matrix44 mirrored, upsideDown;
    mirrored.CreateTransfo({1, 0, 0}, Quaternion(), Vector3(-1, 1, 1));
    upsideDown.CreateTransfo({0, 1, 0}, Quaternion(), Vector3(1, -1, 1));
    for (const float side : {1.f, -1.f}) {
        m_square->tangents->Lock(GFXBuffer::kWrite);
        for (uint32_t i = 0; i < 4; ++i)
            m_square->tangents->GetLocked<Vector4>(GFXVertexBuffer::kTangent, i) = {side, 0, 0, side};
        m_square->tangents->Unlock();
        for (const Matrix44& view : {Matrix44(), upsideDown}) {
            for (const Matrix44& model : {Matrix44(), mirrored}) {
                for (const GFXLight& light : lights) {
                    Begin();
                    device->SetViewMatrix(view);
                    device->SetModelMatrix(model);
                    device->AddLight(&light);
                    device->Draw({.material = material, .pixelLighting = true});
                    EXPECT_TRUE(IsNear(GetDrawnColor(), 0xFFFFFFFF))
                        << side << (model == mirrored) << (view == upsideDown) << int(light.type);
                }
            }
        }
    }
}

TEST_F(GFXLitDrawTest, DrawsWithoutWhatIsNotThere) {
    constexpr GFXColor kBase{0x806040FF};
    const Ref<GFXTexture> base = MakeTexture(kBase.value), effect = MakeTexture(0x112233FF);
    const GFXLight light = {GFXLight::kDirectional, {0, 0, -1}, 0, GFXColor(0x010101FF)};
    for (uint8_t type = 0; type <= FPUConfig::kEffectTypeCount; ++type) {
        const Ref<GFXMaterial> material = MakeMaterial();
        material->diffuse = GFXColor(0x010101FF);
        material->textureEffectType = Material::TextureEffectType(type);
        material->maps[Material::kBaseMap] = base.Get();
        material->maps[Material::kNormalMap] = effect.Get();
        material->SetOption(Material::kUsePerPixelDynLighting, true);
        const bool needsMore = type == FPUConfig::kParallax || type == FPUConfig::kMixByVertexAlpha;
        if (needsMore) material->maps[Material::kEffectMap] = effect.Get();
        Begin();
        device->SetTangentSource(nullptr);
        device->AddLight(&light);
        EXPECT_TRUE(device->Draw({.material = material, .pixelLighting = true}));
        EXPECT_TRUE(IsNear(GetDrawnColor(), type == 0 ? 0xFFFFFFFF : kBase.value)) << int(type);
    }
    for (const auto& [category, line] : log.Take()) EXPECT_EQ(line.find("Error"), line.npos) << line;

    // An empty texture is white, as one is while its file is being decoded.
    const Ref<GFXMaterial> material = MakeMaterial();
    material->maps[Material::kBaseMap] = GFXTexture::CreateTemporary().Get();
    device->Draw({.material = material});
    EXPECT_TRUE(IsNear(GetDrawnColor(), 0xFFFFFFFF));
    // An empty normal map has no bumps.
    const GFXLight sun = {GFXLight::kDirectional, {0, 0, -1}, 0, GFXColor(0xFFFFFFFF)};
    const Ref<GFXMaterial> lit = MakeMaterial();
    lit->emissive = GFXColor(0x000000FF);
    lit->diffuse = kFullLight;
    lit->maps[Material::kNormalMap] = GFXTexture::CreateTemporary().Get();
    lit->SetOption(Material::kUsePerPixelDynLighting, true);
    Begin();
    device->AddLight(&sun);
    device->Draw({.material = lit, .pixelLighting = true});
    EXPECT_TRUE(IsNear(GetDrawnColor(), 0xFFFFFFFF));

    // Neither is a vertex that an index asks for; without it, not even the triangle before is drawn.
    device->RemoveAllLights();
    device->Clear(true, true, true, kBackground);
    m_square->indices->Lock(GFXBuffer::kWrite);
    reinterpret_cast<uint16_t*>(m_square->indices->GetLocked())[5] = 4;
    m_square->indices->Unlock();
    device->Draw({.material = material});
    EXPECT_TRUE(IsNear(GetDrawnColor(), kBackground.value));
    EXPECT_TRUE(device->Draw({}));
    device->SetVertexSource(nullptr);
    EXPECT_TRUE(device->Draw({.material = material}));
}

TEST_F(GFXLitDrawTest, AnyMaterialHasItsPrograms) {
    std::mt19937 random;
    const auto upTo = [&random](uint32_t last) { return uint32_t(random() >> 8) % (last + 1); };
    const auto maybe = [&upTo] { return upTo(1) == 1; };
    const Ref<GFXTexture> textures[] = {MakeTexture(0x808080FF), MakeTexture(0x80808080)};
    const Ref<GFXVertexBuffer> colors = GFXVertexBuffer::Create(GFXVertexBuffer::kC, GFXBuffer::kStatic, 4);
    const Ref<GFXVertexBuffer> twoSets =
        GFXVertexBuffer::Create(GFXVertexBuffer::kPNTT, GFXBuffer::kStatic, 4);
    const GFXLight lights[] = {{GFXLight::kDirectional, {0, 0, -1}, 0, GFXColor(0x808080FF)},
                               {GFXLight::kPoint, {0, 0, 1}, 0.1f, GFXColor(0x808080FF)}};
    for (int i = 0; i < 40; ++i) {
        const Ref<GFXMaterial> material = MakeMaterial();
        for (GFXTextureMap& map : material->maps) {
            if (maybe()) map = textures[upTo(1)].Get();
        }
        for (auto& modifier : material->modifiers) {
            if (maybe())
                modifier.emplace().mappingType = Material::TextureMappingModifier::MappingType(upTo(9));
        }
        for (int bit = 0; bit < 33; ++bit) material->SetOption(Material::Option(1ull << bit), maybe());
        material->textureEffectType = Material::TextureEffectType(upTo(11));
        material->baseMapAlphaMode = Material::TextureAlphaMode(upTo(3));
        material->textureAddressingMode = Material::TextureAddressingMode(upTo(3));
        material->textureFilteringMode = Material::TextureFilteringMode(upTo(5));
        material->diffuse = maybe() ? kFullLight : GFXColor();
        material->specular = maybe() ? kFullLight : GFXColor();
        material->fresnel = maybe() ? kFullLight : GFXColor();
        GFXMaterialOverrides overrides;
        overrides.mappings[upTo(1)].angle = float(upTo(1));
        overrides.normalIntensity = {0.5f * float(upTo(2)), 1};

        Begin();
        device->SetFog({.color = kFullLight, .density = float(upTo(1))});
        if (maybe()) device->SetVertexSource(twoSets);
        if (maybe()) device->SetTangentSource(nullptr);
        if (maybe()) device->SetColorSource(colors);
        if (maybe()) device->SetLightMapSource(m_square->vertices);
        for (uint32_t count = upTo(7); count > 0; --count) device->AddLight(&lights[upTo(1)]);
        EXPECT_TRUE(device->Draw({.material = material,
                                  .overrides = &overrides,
                                  .lightMap = maybe() ? textures[0].Get() : nullptr,
                                  .fog = GFXDrawSettings::Fog(upTo(2)),
                                  .pixelLighting = maybe()}));
        for (const auto& [category, line] : log.Take()) {
            ASSERT_EQ(line.find("Error"), line.npos) << line;
            ASSERT_EQ(line.find("Falling back"), line.npos) << line;
        }
    }
}

TEST_F(GFXLitDrawTest, OnlyTheMatrixIsSentWhenOnlyThePlaceChanges) {
    const Ref<GFXMaterial> material = MakeMaterial();
    material->maps[Material::kBaseMap] = MakeTexture(0x806040FF).Get();
    material->diffuse = GFXColor(0xFFFFFFFF);
    const GFXLight light = {GFXLight::kDirectional, {0, 0, -1}, 0, GFXColor(0x404040FF)};
    int calls = 0;
    for (int i = 0; i < 3; ++i) {
        Matrix44 model;
        model.CreateTransfo({0.1f * float(i), 0, 0}, Quaternion(), 0.1f);
        device->RemoveAllLights();
        device->AddLight(&light);
        device->SetModelMatrix(model);
        const int before = Testing::GetGLCallCount();
        device->Draw({.material = material});
        calls = Testing::GetGLCallCount() - before;
    }
    EXPECT_EQ(calls, 2) << "the matrices and the draw";
    for (int i = 0; i < 3; ++i) EXPECT_NE(ReadPixels().At(kWidth * (2 * i + 1) / 20, 9), kBackground.value);
}

/// A room full of materials, through a camera.
class GFXLitDrawSceneTest : public GFXLitDrawTest {
protected:
    using Modifier = Material::TextureMappingModifier;

    void SetUp() override {
        GFXLitDrawTest::SetUp();
        if (IsSkipped()) return;
        m_ball.emplace(MakeBall());
        WriteTexture("Checkers",
                     [](int x, int y) { return (x / 8 + y / 8) % 2 ? 0xC8B090FFu : 0x705040FFu; });
        WriteTexture("Bumps", [](int x, int y) {
            const float across = std::sin(float(x) * Math::kPi / 8), up = std::sin(float(y) * Math::kPi / 8);
            return GFXColor(0.5f + 0.35f * across, 0.5f + 0.35f * up, 0.9f, 1.f).value;
        });
        WriteTexture("Sky",
                     [](int, int y) { return y < 32 ? 0x403020FF : 0x60A0FFFFu - uint32_t(y) * 0x10000; });
        WriteTexture("Holes", [](int x, int y) {
            const int dx = x % 16 - 8, dy = y % 16 - 8;
            return dx * dx + dy * dy < 25 ? 0x00000000u : 0x50A040FFu;
        });
        WriteTexture("Glow", [](int x, int y) {
            const float distance = std::hypot(float(x % 32) - 16, float(y) - 20) / 24;
            const float light = 0.05f + 0.5f * Math::Saturate(1 - distance);
            return GFXColor(light, light * 0.8f, light * 0.5f, 1.f).value;
        });
        WriteTexture("Window", [](int x, int y) {
            const bool isGlass =
                x > 8 && x < 56 && y > 8 && y < 56 && std::abs(x - 32) > 2 && std::abs(y - 32) > 2;
            return isGlass ? 0xFFE080FFu : 0x00000000u;
        });
    }
    void TearDown() override {
        m_ball.reset();
        GFXLitDrawTest::TearDown();
    }

    void WriteTexture(const std::string& name, const std::function<uint32_t(int, int)>& getTexel) {
        constexpr int kSide = 64;
        std::string texels;
        bool hasAlpha = false;
        for (int i = 0; i < kSide * kSide; ++i) hasAlpha |= (getTexel(i % kSide, i / kSide) & 0xFF) != 0xFF;
        for (int i = 0; i < kSide * kSide; ++i) {
            const uint32_t texel = getTexel(i % kSide, i / kSide);
            texels += {char(texel >> 24), char(texel >> 16), char(texel >> 8)};
            if (hasAlpha) texels += char(texel);
        }
        Buffer file;
        ImageUtils::CompressTGA(kSide, kSide, hasAlpha ? 4 : 3,
                                reinterpret_cast<const uint8_t*>(texels.data()), file, true);
        folder.Write("Resources/Textures/" + name + ".tga",
                     {reinterpret_cast<const char*>(file.GetData()), file.GetSize()});
    }
    Ref<GFXMaterial> MakeSurface(const char* map) {
        const Ref<GFXMaterial> material = MakeMaterial();
        material->maps[Material::kBaseMap] = LoadTexture(map).Get();
        material->emissive = GFXColor(0x000000FF);
        material->ambient = material->diffuse = GFXColor(0x808080FF);
        material->textureFilteringMode = Material::kTrilinear;
        return material;
    }

    Testing::Picture DrawRoom();

    std::optional<Geometry> m_ball;
};

Testing::Picture GFXLitDrawSceneTest::DrawRoom() {
    const GFXLight lights[] = {{GFXLight::kDirectional, {-1, -2, -1}, 0, GFXColor(0xFFF0D0FF)},
                               {GFXLight::kPoint, {-3, 2, 3}, 1 / 7.f, GFXColor(0x3060FFFF)}};
    GFXTextureMap window;
    window = LoadTexture("Window").Get();
    GFXProjector projector;
    projector.near = 1;
    projector.far = 9;
    projector.color = kFullLight;
    projector.map = &window;
    projector.blendType = GFXProjector::kAdd;
    projector.projectionMatrix.CreatePersp(0.4f, 0.4f, 1, 9);
    Matrix44 placement;
    placement.CreateLookAt({0, 5, 4}, {0, -1, 2}, {0, 1, 0});
    // A look-at matrix points its z axis at the target, a projector its negative one.
    placement.Rotate(Quaternion(0, 1, 0, 0));
    projector.viewMatrix.SetInverse(placement);

    const auto paint = [this](const char* map, const std::function<void(GFXMaterial&)>& change) {
        const Ref<GFXMaterial> material = MakeSurface(map);
        change(*material);
        return material;
    };
    const Ref<GFXMaterial> balls[] = {
        paint("Checkers", [](GFXMaterial& m) { m.specular = GFXColor(0x808080FF); }),
        paint("Checkers",
              [this](GFXMaterial& m) {
                  m.maps[Material::kNormalMap] = LoadTexture("Bumps").Get();
                  m.specular = GFXColor(0xA0A0A0FF);
                  m.SetOption(Material::kUsePerPixelDynLighting, true);
              }),
        paint("Sky",
              [](GFXMaterial& m) {
                  m.emissive = kFullLight;
                  m.modifiers[Material::kBaseMap].emplace().mappingType = Modifier::kSphereMap;
              }),
        paint("Holes",
              [](GFXMaterial& m) {
                  m.baseMapAlphaMode = Material::kAlphaIsTested;
                  m.opacityThreshold = 128;
                  m.SetOption(Material::kDoubleSided, true);
              }),
        paint("Sky",
              [](GFXMaterial& m) {
                  m.emissive = GFXColor(0x80A0C0FF);
                  m.fresnel = GFXColor(0xFFFFFF80);
                  m.SetOption(Material::kUseFresnelOpacity, true);
              }),
    };

    device->EndScene();
    device->SetClearColor(GFXColor(0x8090A0FF));
    device->BeginScene(true);
    device->SetDepthBufferAccess(true, true);
    device->SetAmbientColor(GFXColor(0x404048FF));
    device->SetFog({.color = GFXColor(0x8090A0FF), .density = 0.06f});
    Matrix44 projection, view;
    projection.CreatePersp(0.5f * kHeight / kWidth, 0.5f, 0.1f, 100);
    view.CreateLookAt({0, 2.5f, 8}, {0, -0.3f, 0}, {0, 1, 0});
    view.Rotate(Quaternion(0, 1, 0, 0));
    view.Invert();
    device->SetProjMatrix(projection);
    device->SetViewMatrix(view);
    for (const GFXLight& light : lights) device->AddLight(&light);

    // The floor, in the picture of a projector.
    const Ref<GFXMaterial> floor = paint("Checkers", [](GFXMaterial&) {});
    GFXMaterialOverrides tiles;
    tiles.mappings[Material::kBaseMap].scale = {10, 10};
    Matrix44 model;
    Quaternion flat;
    flat.SetAxisAngle({1, 0, 0}, Math::kPi / 2);
    model.CreateTransfo({-20, -1, 8}, flat, 40);
    device->SetModelMatrix(model);
    device->AddProjector(&projector);
    Use(*m_square);
    EXPECT_TRUE(device->Draw({.material = floor, .overrides = &tiles, .fog = GFXDrawSettings::kDistanceFog}));
    device->RemoveAllProjectors();

    // A wall whose light is in a light map.
    const Ref<GFXTexture> glow = LoadTexture("Glow");
    const Ref<GFXMaterial> wall = paint("Checkers", [](GFXMaterial& m) {
        m.SetOption(Material::kPreLightingReceiver, true);
        m.SetOption(Material::kPreLightingInLightMap, true);
        m.diffuse = GFXColor(0x000000FF);
    });
    model.CreateTransfo({-5, -1, -4}, Quaternion(), Vector3(10, 3, 1));
    device->SetModelMatrix(model);
    device->SetLightMapSource(m_square->vertices);
    EXPECT_TRUE(device->Draw(
        {.material = wall, .overrides = &tiles, .lightMap = glow, .fog = GFXDrawSettings::kDistanceFog}));
    device->SetLightMapSource(nullptr);

    Use(*m_ball);
    for (int i = 0; i < 5; ++i) {
        model.CreateTransfo({2.2f * float(i - 2), 0, i % 2 ? -1.5f : 0}, Quaternion(), 1);
        device->SetModelMatrix(model);
        EXPECT_TRUE(device->Draw(
            {.material = balls[i], .fog = GFXDrawSettings::kDistanceFog, .pixelLighting = true}));
    }

    // Panes of coloured glass: mixed, added, and one that only darkens what is behind it.
    Use(*m_square);
    device->RemoveAllLights();
    const Ref<GFXMaterial> pane = MakeMaterial();
    for (int i = 0; i < 3; ++i) {
        model.CreateTransfo({1.5f * float(i) - 2.1f, -0.9f, 3}, Quaternion(), Vector3(1.2f, 0.8f, 1));
        device->SetModelMatrix(model);
        pane->emissive = GFXColor(i == 2 ? 0x000000FF : 0x803010FF);
        pane->opacity = i == 1 ? 255 : 128;
        pane->SetOption(Material::kUseAdditiveBlending, i == 1);
        EXPECT_TRUE(device->Draw({.material = pane}));
    }
    device->EndScene();
    return ReadPixels();
}

TEST_F(GFXLitDrawSceneTest, LooksTheSameAfterTheContextWasLost) {
    const Testing::Picture picture = DrawRoom();
    device->HandleGraphicContextLoss();
    EXPECT_TRUE(IsSame(DrawRoom(), picture, 1));
}

}  // namespace
}  // namespace Corvane::EngineCore
