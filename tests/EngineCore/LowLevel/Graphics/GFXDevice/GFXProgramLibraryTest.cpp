#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <random>
#include <sstream>
#include <string>
#include <vector>

#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GLES2/ProgramTranslator.h"
#include "tests/Support/GLTest.h"

namespace Corvane::EngineCore {
namespace {

using ::testing::Each;
using ::testing::HasSubstr;
using ::testing::Not;

class GFXProgramLibraryTest : public Testing::GLTest {
protected:
    void SetUp() override {
        GLTest::SetUp();
        if (IsSkipped()) return;
        Log::SetCallback([this](int, const char* text) { m_log.emplace_back(text); });
        // What every GPU has.
        m_device.EditCapabilities().vertexUniformVectors = 128;
        GFXDeviceContext::SetCurrent(&m_context);
    }
    void TearDown() override {
        m_device.GetPrograms().ReloadShaders();
        GFXDeviceContext::SetCurrent(nullptr);
        Log::SetCallback(nullptr);
        GLTest::TearDown();
    }

    /// Lines about programs that were made; none is made without one.
    size_t CountCreated() const {
        return std::count_if(m_log.begin(), m_log.end(),
                             [](const std::string& line) { return line.find("Created ") == 0; });
    }

    std::vector<std::string> m_log;
    GFXDevice m_device;
    GFXDeviceContext m_context{m_device, kWidth, kHeight};
};

struct Pair {
    uint32_t vertexID;
    uint32_t fragmentID;
};

/// What the draws of effects, shadows, the ocean, 2D shapes and the like ask for.
constexpr Pair kSpecialPairs[] = {
    {0, 62}, {1, 6},  {2, 6},  {3, 56}, {4, 57}, {4, 59}, {5, 0},  {5, 2},  {5, 4},
    {5, 12}, {5, 14}, {5, 16}, {5, 20}, {5, 24}, {5, 28}, {5, 57}, {5, 59}, {6, 61},
};

TEST_F(GFXProgramLibraryTest, LinksEverySpecialPairOnce) {
    for (int round = 0; round < 2; ++round) {
        for (const auto& [vertexID, fragmentID] : kSpecialPairs) {
            EXPECT_TRUE(m_device.GetPrograms().SetupSpecialLinkedProgram(vertexID, fragmentID))
                << vertexID << ", " << fragmentID;
            EXPECT_NE(m_context.linkedProgram, nullptr);
        }
        // The vertex programs, the fragment programs and the pairs.
        EXPECT_EQ(CountCreated(), 7 + 15 + std::size(kSpecialPairs));
    }
    EXPECT_THAT(m_log, Each(Not(HasSubstr("Error"))));
}

/// The programs of a lit draw, chosen by the same rules as the device's, from a material, lights and sources
/// that are drawn by lot.
struct RandomDraw {
    explicit RandomDraw(std::mt19937& random) {
        const auto UpTo = [&](uint32_t last) { return uint8_t((random() >> 16) % (last + 1)); };
        const auto Maybe = [&] { return UpTo(1) == 1; };
        const bool isLightMapped = Maybe(), isAdditive = Maybe(), hasTangents = Maybe(), hasFog = Maybe();
        const uint8_t dirLights = UpTo(3), pointLights = UpTo(3);
        const bool isLitPerPixel = dirLights + pointLights > 0 && Maybe();
        const bool hasEffectMap = Maybe(), hasNormalMap = isLitPerPixel && hasTangents && Maybe();

        fragment.nEffectType = UpTo(10);
        if (!hasEffectMap)
            fragment.nEffectType = std::min<uint8_t>(fragment.nEffectType, FPUConfig::kBaseOnly);
        if (fragment.nEffectType == FPUConfig::kParallax && !hasTangents)
            fragment.nEffectType = FPUConfig::kBaseOnly;
        fragment.nDirLights = isLitPerPixel ? dirLights : 0;
        fragment.nPointLights = isLitPerPixel ? pointLights : 0;
        fragment.bVertexColor = 1;
        fragment.bFog = hasFog;
        fragment.bAlphaTest = Maybe();
        fragment.bLightMap = isLightMapped && !isAdditive;
        fragment.bSpecular = Maybe();
        fragment.bSpecularMap = isLitPerPixel && fragment.bSpecular && Maybe();
        fragment.bSpecularMapBaseUV = fragment.bSpecularMap && Maybe();
        fragment.bSteppedLighting = isLitPerPixel && Maybe();
        fragment.bNormalMap = hasNormalMap;
        fragment.bNormalMap2Ch = hasNormalMap && Maybe();
        fragment.bNormalMapBaseUV = hasNormalMap && Maybe();
        fragment.bNormalIntensity = hasNormalMap && Maybe();
        fragment.bEffectByBaseAlpha = fragment.nEffectType != FPUConfig::kNoBaseMap && Maybe();
        fragment.bEffectIntensity = hasEffectMap && Maybe();
        fragment.bFresnelAlpha = Maybe();
        fragment.bFresnelAlphaInverse = fragment.bFresnelAlpha && Maybe();
        fragment.bFresnelColor = !isAdditive && Maybe();

        vertex.nDirLights = dirLights;
        vertex.nPointLights = pointLights;
        vertex.bPixelLighting = isLitPerPixel;
        vertex.bVertexColor = Maybe();
        vertex.bVertexAlpha = fragment.nEffectType == FPUConfig::kMixByVertexAlpha;
        vertex.bTangentSpace = hasNormalMap || fragment.nEffectType == FPUConfig::kParallax;
        vertex.bLightMapUV = fragment.bLightMap;
        vertex.bFog = hasFog;
        vertex.bHeightFog = hasFog && Maybe();
        vertex.bSecondUV = Maybe();
        vertex.bNormalOut = fragment.bFresnelAlpha || fragment.bFresnelColor;
        vertex.nSkinWeights = UpTo(4);
        vertex.bEyePosOut = Maybe();
        fragment.nShadowSamples = UpTo(3);
        vertex.bShadow = fragment.nShadowSamples > 0;
        vertex.bNoSpecular = Maybe();
        // Only the base map and the effect map have coordinates of their own making.
        for (uint32_t stage = fragment.bLightMap; stage < fragment.bLightMap + 2u; ++stage) {
            vertex.aTexGenMode[stage] = UpTo(3);
            vertex.aTexMatrix[stage] = Maybe();
        }
        fragment.bBaseProjective = vertex.aTexGenMode[fragment.bLightMap] == VPUConfig::kEyeLinear;
        fragment.bEffectProjective = vertex.aTexGenMode[fragment.bLightMap + 1] == VPUConfig::kEyeLinear;
    }

    VPUConfig vertex;
    FPUConfig fragment;
};

size_t Count(const String& text, const char* part) {
    size_t count = 0;
    for (int at = text.FindFirst(part); at >= 0; at = text.FindFirst(part, uint32_t(at) + 1)) ++count;
    return count;
}

TEST_F(GFXProgramLibraryTest, LinksTheProgramsOfLitDrawsOnce) {
    std::mt19937 random;
    std::vector<RandomDraw> draws;
    for (int i = 0; i < 120; ++i) draws.emplace_back(random);

    size_t created = 0;
    for (int round = 0; round < 2; ++round) {
        for (const auto& [vertex, fragment] : draws) {
            const uint32_t vertexID = vertex.Pack(), fragmentID = fragment.Pack();
            ASSERT_TRUE(m_device.GetPrograms().SetupGenericLinkedProgram(vertexID, fragmentID))
                << std::hex << vertexID << ", " << fragmentID << "\n"
                << m_log.back();
        }
        if (round == 0) created = CountCreated();
        EXPECT_EQ(CountCreated(), created);
    }
}

/// What goes around a program goes around another one that does.
TEST_F(GFXProgramLibraryTest, SurfacesInTheShadowMayHaveHoles) {
    for (const uint8_t effectType : {FPUConfig::kBaseOnly, FPUConfig::kMask}) {
        for (const uint8_t isCut : {0, 1}) {
            for (const uint8_t samples : {0, 1, 3, int(FPUConfig::kSoftLampShadow)}) {
                const FPUConfig config = {
                    .nEffectType = effectType, .nShadowSamples = samples, .bVertexColor = 1, .bCut = isCut};
                EXPECT_TRUE(m_device.GetPrograms().CreateGenericFragmentProgram(config.Pack()))
                    << m_log.back();
            }
        }
    }
}

/// A GPU need not have more than 8 varyings and, in fragment programs, 16 uniforms.
TEST_F(GFXProgramLibraryTest, FitsTheSmallestGPU) {
    std::mt19937 random;
    for (int i = 0; i < 300; ++i) {
        RandomDraw draw(random);
        // Where the uniforms don't last, draws go down to one light of each kind.
        for (uint8_t* lights : {&draw.vertex.nDirLights, &draw.vertex.nPointLights, &draw.fragment.nDirLights,
                                &draw.fragment.nPointLights}) {
            *lights = std::min<uint8_t>(*lights, 1);
        }
        uint16_t matrixCount;
        const String vertexText = ProgramTranslator::Translate(
            GFXProgramLibrary::GenGenericVertexProgramString_ARBVP(draw.vertex.Pack(), 128, matrixCount)
                .GetText());
        const String fragmentText = ProgramTranslator::Translate(
            GFXProgramLibrary::GenGenericFragmentProgramString_ARBFP(draw.fragment.Pack()).GetText());
        EXPECT_LE(Count(vertexText, "\nvarying "), 8u) << vertexText.GetText();
        EXPECT_LE(Count(fragmentText, "\nvarying "), 8u) << fragmentText.GetText();
        // With the two constants.
        EXPECT_LE(Count(fragmentText, "\nuniform vec4 ") + 2, 16u) << fragmentText.GetText();
    }
}

/// All the way from the context's states to the pixels: half a ball, seen straight on, in a reddish sun and
/// blue fog.
TEST_F(GFXProgramLibraryTest, DrawsABallInTheSun) {
    constexpr int kSteps = 96;
    std::vector<Vector3> vertices;
    const auto addVertex = [&](int ring, int spoke) {
        const float angle = 2 * Math::kPi * float(spoke) / kSteps,
                    height = Math::kPi / 2 * float(ring) / kSteps;
        vertices.emplace_back(std::sin(height) * std::cos(angle), std::sin(height) * std::sin(angle),
                              std::cos(height));
    };
    for (int ring = 0; ring < kSteps; ++ring) {
        for (int spoke = 0; spoke <= kSteps; ++spoke) {
            addVertex(ring, spoke);
            addVertex(ring + 1, spoke);
        }
    }

    const VPUConfig vertex = {.nDirLights = 1, .bFog = 1};
    const FPUConfig fragment = {.nEffectType = FPUConfig::kNoBaseMap, .bVertexColor = 1, .bFog = 1};
    ASSERT_TRUE(m_device.GetPrograms().SetupGenericLinkedProgram(vertex.Pack(), fragment.Pack()));
    m_context.viewport = {0, 0, kWidth, kHeight};
    // On the unit ball a position is its normal, too.
    for (auto type : {GFXDeviceContext::kPositionStream, GFXDeviceContext::kNormalStream}) {
        m_context.streams[type] = {reinterpret_cast<const uint8_t*>(vertices.data()), 0, sizeof(Vector3), 0};
    }
    m_context.material.emissive = GFXColor(0.1f, 0.1f, 0.1f, 1.f);
    m_context.material.diffuse = GFXColor(1.f, 1.f, 1.f, 1.f);
    const GFXLight sun = {GFXLight::kDirectional, {-0.6f, 0, -0.8f}, 0, GFXColor(0.4f, 0.3f, 0.2f, 1.f)};
    m_context.lights[0] = &sun;
    m_context.lightCount = 1;
    m_context.SetFragmentProgramConstant(0, GFXDeviceContext::kFPAlphaParams, 0, 0, 0, 1);
    m_context.SetFragmentProgramConstant(1, GFXDeviceContext::kFPFogParams, 0, 0, 1, 0.5f);
    m_context.Clear(true, true, true, GFXColor(0u));
    m_context.ApplyChanges();
    m_context.DrawPrimitive(GL_TRIANGLE_STRIP, 0, uint32_t(vertices.size()));

    const Testing::Picture picture = ReadPixels();
    const float fog = std::exp2(-0.5f);
    for (int y = 20; y < kHeight; y += 20) {
        for (int x = 20; x < kWidth; x += 20) {
            const float right = (float(x) + 0.5f) / (kWidth / 2) - 1,
                        up = (float(y) + 0.5f) / (kHeight / 2) - 1;
            const float rest = 1 - right * right - up * up;
            if (rest < 0.05f) continue;
            const float sun = std::max(0.6f * right + 0.8f * std::sqrt(rest), 0.f);
            const float colors[] = {0.1f + 0.4f * sun, 0.1f + 0.3f * sun, 0.1f + 0.2f * sun};
            for (int channel = 0; channel < 3; ++channel) {
                const float expected = 2 * colors[channel] * fog + (channel == 2 ? 1 - fog : 0);
                EXPECT_NEAR((picture.At(x, y) >> (24 - 8 * channel) & 0xFF) / 255.f, expected, 0.015f)
                    << x << ", " << y << ", " << channel;
            }
        }
    }
}

TEST_F(GFXProgramLibraryTest, RemembersWhatCannotBeMade) {
    // Fragment program 1 is for textures that OpenGL ES 2.0 has not.
    m_context.linkedProgram = reinterpret_cast<const LinkedProgram*>(this);
    EXPECT_FALSE(m_device.GetPrograms().SetupSpecialLinkedProgram(5, 1));
    EXPECT_EQ(m_context.linkedProgram, nullptr);
    EXPECT_EQ(m_log.size(), 1u);  // the vertex program

    // Nobody writes the fog that this fragment program reads.
    m_log.clear();
    for (int round = 0; round < 2; ++round)
        EXPECT_FALSE(m_device.GetPrograms().SetupGenericLinkedProgram(0, 0x300));
    EXPECT_EQ(std::count_if(m_log.begin(), m_log.end(),
                            [](const std::string& line) { return line.find("Error linking") == 0; }),
              1);
}

TEST_F(GFXProgramLibraryTest, MakesEverythingAgainAfterAReload) {
    EXPECT_TRUE(m_device.GetPrograms().SetupGenericLinkedProgram(0, 0x101));
    m_device.GetPrograms().ReloadShaders();
    EXPECT_EQ(m_context.linkedProgram, nullptr);
    EXPECT_TRUE(m_device.GetPrograms().SetupGenericLinkedProgram(0, 0x101));
    EXPECT_EQ(CountCreated(), 6u);
}

TEST_F(GFXProgramLibraryTest, DumpsTexts) {
    const std::filesystem::path folder = std::filesystem::path(::testing::TempDir()) / "CorvaneDump";
    std::filesystem::remove_all(folder);
    const String workPath = EngineEnvironment::Get().workPath;
    EngineEnvironment::Edit().workPath = (folder.string() + "/").c_str();
    EXPECT_TRUE(m_device.GetPrograms().CreateSpecialFragmentProgram(59));
    m_device.GetPrograms().EnableShadersDumping(true);
    EXPECT_TRUE(m_device.GetPrograms().CreateSpecialFragmentProgram(61));
    EXPECT_TRUE(m_device.GetPrograms().CreateGenericFragmentProgram(0x501));
    EXPECT_TRUE(m_device.GetPrograms().CreateGenericVertexProgram(0));
    EngineEnvironment::Edit().workPath = workPath;

    EXPECT_FALSE(std::filesystem::exists(folder / "Shaders/SF_0x0000003b.txt"));
    EXPECT_TRUE(std::filesystem::exists(folder / "Shaders/GF_0x00000501.txt"));
    EXPECT_TRUE(std::filesystem::exists(folder / "Shaders/GV_00000000.txt"));
    std::stringstream text;
    text << std::ifstream(folder / "Shaders/SF_0x0000003d.txt").rdbuf();
    EXPECT_EQ(text.str(), GFXProgramLibrary::GenSpecialFragmentProgramString_GLSL(61).GetText());
    std::filesystem::remove_all(folder);
}

}  // namespace
}  // namespace Corvane::EngineCore
