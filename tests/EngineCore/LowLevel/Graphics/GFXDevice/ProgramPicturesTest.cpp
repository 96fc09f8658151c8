#include <cmath>
#include <cstring>
#include <map>
#include <string>
#include <vector>

#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Core/Vector4.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GLES2/ProgramTranslator.h"
#include "tests/Support/GLTest.h"

namespace Corvane::EngineCore {
namespace {

/// Uniforms and constant vertex inputs, by name.
using Inputs = std::map<std::string, Vector4>;

Vector4 operator*(const Vector4& a, const Vector4& b) {
    return {a.x * b.x, a.y * b.y, a.z * b.z, a.w * b.w};
}
Vector4 Mix(const Vector4& a, const Vector4& b, float t) {
    return a * (1 - t) + b * t;
}

/// Draws a single pixel, whose surface faces the viewer from the eye-space position (0, 0, -4).
class ProgramPicturesTest : public Testing::GLTest {
protected:
    static constexpr Vector4 kWhite = {1, 1, 1, 1};
    static constexpr Vector4 kNothing = {0, 0, 1, 1};

    void SetUp() override {
        GLTest::SetUp();
        if (IsSkipped()) return;
        glGenTextures(1, &m_target);
        glBindTexture(GL_TEXTURE_2D, m_target);
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
        glGenFramebuffers(1, &m_frameBuffer);
        glBindFramebuffer(GL_FRAMEBUFFER, m_frameBuffer);
        glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, m_target, 0);
        for (GLenum state : {GL_BLEND, GL_CULL_FACE, GL_DEPTH_TEST, GL_STENCIL_TEST}) glDisable(state);
        glColorMask(true, true, true, true);
    }

    void TearDown() override {
        glDeleteFramebuffers(1, &m_frameBuffer);
        glDeleteTextures(1, &m_target);
        glDeleteTextures(GLsizei(m_maps.size()), m_maps.data());
        GLTest::TearDown();
    }

    static GLuint Compile(GLenum type, const String& text) {
        const GLuint shader = glCreateShader(type);
        const char* source = text.GetText();
        glShaderSource(shader, 1, &source, nullptr);
        glCompileShader(shader);
        char log[4096] = {};
        glGetShaderInfoLog(shader, sizeof log, nullptr, log);
        GLint compiled;
        glGetShaderiv(shader, GL_COMPILE_STATUS, &compiled);
        EXPECT_TRUE(compiled) << log << source;
        return shader;
    }

    /// The maps, by texture unit, have their colour on the left and half of it on the right.
    Vector4 Draw(const String& vertexText, const String& fragmentText, const Inputs& inputs,
                 const std::vector<Vector4>& maps) {
        const GLuint program = glCreateProgram();
        const GLuint shaders[] = {Compile(GL_VERTEX_SHADER, vertexText),
                                  Compile(GL_FRAGMENT_SHADER, fragmentText)};
        for (GLuint shader : shaders) glAttachShader(program, shader);
        glBindAttribLocation(program, 0, "aPosition");
        glLinkProgram(program);
        char log[4096] = {};
        glGetProgramInfoLog(program, sizeof log, nullptr, log);
        GLint linked;
        glGetProgramiv(program, GL_LINK_STATUS, &linked);
        EXPECT_TRUE(linked) << log << vertexText.GetText() << fragmentText.GetText();

        glUseProgram(program);
        for (const auto& [name, value] : inputs) {
            const GLint uniform = glGetUniformLocation(program, name.c_str());
            if (uniform >= 0) glUniform4f(uniform, value.x, value.y, value.z, value.w);
            const GLint attribute = name[0] == 'a' ? glGetAttribLocation(program, name.c_str()) : -1;
            if (attribute > 0) glVertexAttrib4f(attribute, value.x, value.y, value.z, value.w);
        }
        for (size_t unit = 0; unit < maps.size(); ++unit) {
            glUniform1i(glGetUniformLocation(program, ("uFPTexture" + std::to_string(unit)).c_str()),
                        GLint(unit));
            glActiveTexture(GLenum(GL_TEXTURE0 + unit));
            glBindTexture(GL_TEXTURE_2D, MakeMap(maps[unit]));
        }
        glActiveTexture(GL_TEXTURE0);

        // So small that nothing but the place on the screen changes from corner to corner.
        static constexpr float kCorners[] = {-1e-3f, -1e-3f, 0, 3e-3f, -1e-3f, 0, -1e-3f, 3e-3f, 0};
        glViewport(0, 0, 1, 1);
        glClearColor(kNothing.x, kNothing.y, kNothing.z, kNothing.w);
        glClear(GL_COLOR_BUFFER_BIT);
        glBindBuffer(GL_ARRAY_BUFFER, 0);
        glVertexAttribPointer(0, 3, GL_FLOAT, GL_FALSE, 0, kCorners);
        glEnableVertexAttribArray(0);
        glDrawArrays(GL_TRIANGLES, 0, 3);
        glDisableVertexAttribArray(0);
        for (GLuint shader : shaders) glDeleteShader(shader);
        glDeleteProgram(program);

        const uint32_t pixel = ReadPixels(0, 0, 1, 1).At(0, 0);
        return Vector4(pixel >> 24, pixel >> 16 & 0xFF, pixel >> 8 & 0xFF, pixel & 0xFF) * (1 / 255.f);
    }

    GLuint MakeMap(const Vector4& color) {
        uint8_t texels[8];
        const float channels[] = {color.x, color.y, color.z, color.w};
        for (int i = 0; i < 8; ++i) texels[i] = uint8_t(channels[i % 4] * (i < 4 ? 255.f : 127.5f) + 0.5f);
        GLuint texture;
        glGenTextures(1, &texture);
        glBindTexture(GL_TEXTURE_2D, texture);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 2, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels);
        m_maps.push_back(texture);
        return texture;
    }

    static ::testing::AssertionResult IsNear(const Vector4& color, const Vector4& expected) {
        const Vector4 d = color - expected;
        // Drivers round the texels of maps and their filters differently.
        if (std::max({std::abs(d.x), std::abs(d.y), std::abs(d.z), std::abs(d.w)}) < 0.016f) {
            return ::testing::AssertionSuccess();
        }
        return ::testing::AssertionFailure() << ToText(color) << " instead of " << ToText(expected);
    }
    static std::string ToText(const Vector4& v) {
        char text[64];
        std::snprintf(text, sizeof text, "(%.3f, %.3f, %.3f, %.3f)", v.x, v.y, v.z, v.w);
        return text;
    }

private:
    GLuint m_target = 0;
    GLuint m_frameBuffer = 0;
    std::vector<GLuint> m_maps;
};

// What the pictures below are made of.
constexpr Vector4 kLightMap = {0.2f, 0.1f, 0.3f, 1};
constexpr Vector4 kBase = {0.8f, 0.4f, 0.6f, 0.5f};
constexpr Vector4 kEffect = {0.5f, 0.2f, 0.9f, 0.25f};
constexpr Vector4 kColor = {0.3f, 0.4f, 0.2f, 0.75f};
constexpr Vector4 kLight = {0.2f, 0.1f, 0.15f, 0};
constexpr Vector4 kSpecular = {0.1f, 0.2f, 0.05f, 2};
constexpr Vector4 kFresnel = {1, 0, 0.5f, 0.5f};
constexpr Vector4 kFog = {0.1f, 0.9f, 0.3f, 0.25f};
constexpr float kOpacity = 0.8f;
constexpr float kIntensity = 0.6f;

const Inputs kInputs = {
    {"uVPMatrices[0]", {2000, 0, 0, 0}},
    {"uVPMatrices[1]", {0, 2000, 0, 0}},
    {"uVPMatrices[3]", {0, 0, 0, 2}},  // the fog coordinate
    {"uVPMatrices[7]", {1, 0, 0, 0}},
    {"uVPMatrices[8]", {0, 1, 0, 0}},
    {"uVPMatrices[9]", {0, 0, 1, -4}},
    {"uVPMatrices[10]", {0, 0, 0, 1}},
    {"uVPMatrices[4]", {1, 0, 0, 0}},
    {"uVPMatrices[5]", {0, 1, 0, 0}},
    {"uVPMatrices[6]", {0, 0, 1, 0}},
    {"aNormal", {0, 0, 1, 0}},
    {"aTangent", {1, 0, 0, 0}},
    {"aColor", kColor},
    {"aTexCoord0", {0.3f, 0.5f, 0, 1}},
    {"aLmpCoord", {0.1f, 0.9f, 0, 1}},
    {"uFPAlphaParams", {0.3f, 0, 0, kOpacity}},
    {"uFPEffectParams", {kIntensity, -kIntensity, 1, 0.5f}},
    {"uFPFogParams", kFog},
    {"uFPSpecular", kSpecular},
    {"uFPFresnel", kFresnel},
    {"uFPLight0Dir", {0, 0.6f, 0.8f, 0}},
    {"uFPLight0Half", {0.6f, 0, 0.8f, 0}},
    {"uFPLight0Color", kLight},
    // Two units before the surface, with a range of four.
    {"uFPLight0Pos", {0, 0, -2, 0.25f}},
    {"uFPLight1Dir", {0, 1, 0, 0}},
    {"uFPLight1Half", {0, 0.8f, 0.6f, 0}},
    {"uFPLight1Color", kLight},
    {"uFPLight1Pos", {0, 0, -2, 0.25f}},
    {"uFPLight2Dir", {0.8f, 0, 0.6f, 0}},
    {"uFPLight2Half", {0, 0, 1, 0}},
    {"uFPLight2Color", kLight},
};

/// The vertex program that feeds a fragment program, as the device configures it.
VPUConfig GetVertexConfig(const FPUConfig& config) {
    VPUConfig vertex;
    vertex.nDirLights = config.nDirLights;
    vertex.nPointLights = config.nPointLights;
    vertex.bPixelLighting = config.nDirLights + config.nPointLights > 0;
    vertex.bVertexColor = vertex.bVertexAlpha = 1;
    vertex.bTangentSpace = config.bNormalMap || config.nEffectType == FPUConfig::kParallax;
    vertex.bLightMapUV = config.bLightMap;
    vertex.bFog = config.bFog;
    vertex.bNormalOut = config.bFresnelAlpha || config.bFresnelColor || config.bFresnelAlphaInverse;
    return vertex;
}

String GetVertexText(const VPUConfig& config) {
    uint16_t matrixCount;
    return ProgramTranslator::Translate(
        GFXProgramLibrary::GenGenericVertexProgramString_ARBVP(config.Pack(), 128, matrixCount).GetText());
}

String GetFragmentText(const FPUConfig& config) {
    return ProgramTranslator::Translate(
        GFXProgramLibrary::GenGenericFragmentProgramString_ARBFP(config.Pack()).GetText());
}

/// What a generic program makes of a map's colour and a light.
Vector4 Shade(const Vector4& map, const Vector4& light) {
    return {std::min(map.x * light.x * 2, 1.f), std::min(map.y * light.y * 2, 1.f),
            std::min(map.z * light.z * 2, 1.f), map.w * kOpacity};
}

Vector4 WithAlpha(const Vector4& color, float alpha) {
    return {color.x, color.y, color.z, alpha};
}

std::vector<Vector4> GetMaps(const FPUConfig& config) {
    if (config.bLightMap) return {kLightMap, kBase, kEffect};
    return {kBase, kEffect};
}

TEST_F(ProgramPicturesTest, GenericFragmentProgramsComputeTheirColors) {
    using F = FPUConfig;
    const float fog = std::exp2(-2 * kFog.w);
    const Vector4 sun = kColor + kLight * 0.8f;
    const float shine = 0.8f * 0.8f;
    const Vector4 lamp = kLight * (1 - 0.5f * 0.5f);

    const struct {
        const char* name;
        FPUConfig config;
        Vector4 expected;
        Inputs inputs = {};
    } cases[] = {
        {"no map", {.nEffectType = F::kNoBaseMap}, Shade(kWhite, kColor)},
        {"base map", {.nEffectType = F::kBaseOnly}, Shade(kBase, kColor)},
        {"modulated", {.nEffectType = F::kModulate}, Shade(WithAlpha(kBase * kEffect, kBase.w), kColor)},
        {"modulated in part",
         {.nEffectType = F::kModulate, .bEffectIntensity = 1},
         Shade(WithAlpha(kBase * Mix(kWhite, kEffect, kIntensity), kBase.w), kColor)},
        {"modulated by the base map's alpha",
         {.nEffectType = F::kModulate, .bEffectByBaseAlpha = 1},
         WithAlpha(Shade(kBase * Mix(kWhite, kEffect, kBase.w), kColor), kOpacity)},
        {"mixed by the vertex alpha",
         {.nEffectType = F::kMixByVertexAlpha},
         Shade(WithAlpha(Mix(kEffect, kBase, kColor.w), kBase.w), kColor)},
        {"mixed by the effect map's alpha",
         {.nEffectType = F::kMixByEffectAlpha},
         Shade(WithAlpha(Mix(kBase, kEffect, kEffect.w), kBase.w), kColor)},
        // The effect map comes first, and its red and green move the coordinates by 0.24.
        {"distorted", {.nEffectType = F::kDistortion}, Shade(kEffect * 0.5f, kColor)},
        {"added", {.nEffectType = F::kAdd}, Shade(WithAlpha(kBase + kEffect, kBase.w), kColor)},
        {"added in part, by the base map's alpha",
         {.nEffectType = F::kAdd, .bEffectByBaseAlpha = 1, .bEffectIntensity = 1},
         WithAlpha(Shade(kBase + kEffect * (kBase.w * kIntensity), kColor), kOpacity)},
        {"burst",
         {.nEffectType = F::kBurst, .bEffectIntensity = 1},
         Shade(WithAlpha(kBase * kColor + kEffect * kIntensity, kBase.w), kWhite)},
        {"mask", {.nEffectType = F::kMask}, Shade(WithAlpha(kBase, kBase.w * kEffect.w), kColor)},
        {"overlay",
         {.nEffectType = F::kOverlay},
         WithAlpha(Mix(kEffect, Shade(kBase, kColor), kBase.w * kEffect.w * kOpacity),
                   kBase.w * kEffect.w * kOpacity)},
        {"parallax, seen from the front", {.nEffectType = F::kParallax}, Shade(kEffect, kColor)},
        // A height of 0.18 shifts the map by 0.11.
        {"parallax, seen from the side",
         {.nEffectType = F::kParallax},
         Shade(kEffect * 0.5f, kColor),
         {{"uVPMatrices[7]", {1, 0, 0, -3}}, {"aTexCoord0", {0.45f, 0.5f, 0, 1}}}},
        {"light map", {.nEffectType = F::kBaseOnly, .bLightMap = 1}, Shade(kBase, kColor + kLightMap)},
        {"fog",
         {.nEffectType = F::kBaseOnly, .bFog = 1},
         WithAlpha(Mix(kFog, Shade(kBase, kColor), fog), kBase.w * kOpacity)},
        {"alpha test passed", {.nEffectType = F::kBaseOnly, .bAlphaTest = 1}, Shade(kBase, kColor)},
        {"alpha test failed", {.nEffectType = F::kMask, .bAlphaTest = 1}, kNothing},
        {"sun", {.nDirLights = 1, .nEffectType = F::kBaseOnly}, Shade(kBase, sun)},
        {"shining sun",
         {.nDirLights = 1, .nEffectType = F::kBaseOnly, .bSpecular = 1},
         Shade(kBase, sun + kSpecular * shine)},
        {"specular map",
         {.nDirLights = 1, .nEffectType = F::kBaseOnly, .bSpecularMap = 1, .bSpecular = 1},
         Shade(kBase, sun + kSpecular * kEffect * shine)},
        {"stepped sun",
         {.nDirLights = 1, .nEffectType = F::kBaseOnly, .bSteppedLighting = 1},
         Shade(kBase, kColor + kLight)},
        {"sun and lamp",
         {.nDirLights = 1, .nPointLights = 1, .nEffectType = F::kBaseOnly},
         Shade(kBase, sun + lamp)},
        // The effect map's texel leans towards the light.
        {"normal map",
         {.nDirLights = 1, .nEffectType = F::kBaseOnly, .bNormalMap = 1},
         Shade(kBase, kColor + kLight)},
        {"fresnel color from the front",
         {.nEffectType = F::kBaseOnly, .bFresnelColor = 1},
         Shade(kBase, kColor)},
        {"fresnel color from the side",
         {.nEffectType = F::kBaseOnly, .bFresnelColor = 1},
         WithAlpha(Shade(Mix(kBase * kColor, kFresnel, kFresnel.w), kWhite), kBase.w * kOpacity),
         {{"aNormal", {0, 1, 0, 0}}}},
        {"fresnel alpha",
         {.nEffectType = F::kBaseOnly, .bFresnelAlpha = 1},
         WithAlpha(Shade(kBase, kColor), 0.01f)},
        {"inverse fresnel alpha",
         {.nEffectType = F::kBaseOnly, .bFresnelAlphaInverse = 1},
         Shade(kBase, kColor)},
    };
    for (const auto& c : cases) {
        FPUConfig config = c.config;
        config.bVertexColor = 1;
        Inputs inputs = c.inputs;
        inputs.insert(kInputs.begin(), kInputs.end());
        const Vector4 color =
            Draw(GetVertexText(GetVertexConfig(config)), GetFragmentText(config), inputs, GetMaps(config));
        EXPECT_TRUE(IsNear(color, c.expected)) << c.name;
    }
}

TEST_F(ProgramPicturesTest, FastFragmentProgramsEqualTheGenericOnes) {
    for (uint32_t id : {0x100u,      0x101u,      0x300u,      0x301u,      0x302u,     0x500u,    0x501u,
                        0x900u,      0x901u,      0x906u,      0xD00u,      0xD01u,     0x20100u,  0x20101u,
                        0x20301u,    0x20302u,    0x20500u,    0x20501u,    0x20900u,   0x20901u,  0x20D00u,
                        0x20D01u,    0x49101u,    0x69101u,    0x200100u,   0x200101u,  0x200300u, 0x200301u,
                        0x1020030Au, 0x40000101u, 0x40000300u, 0x40000301u, 0x40000302u}) {
        const FPUConfig config = FPUConfig::Unpack(id);
        const String vertexText = GetVertexText(GetVertexConfig(config));
        const String fastText = GFXProgramLibrary::GenGenericFragmentProgramString_GLSL(id);
        ASSERT_FALSE(fastText.IsEmpty()) << std::hex << id;
        EXPECT_TRUE(IsNear(Draw(vertexText, fastText, kInputs, GetMaps(config)),
                           Draw(vertexText, GetFragmentText(config), kInputs, GetMaps(config))))
            << std::hex << id;
    }
}

TEST_F(ProgramPicturesTest, GenericVertexProgramsComputeTheirOutputs) {
    using V = VPUConfig;
    const Vector4 uv = kInputs.at("aTexCoord0"), lightMapUV = kInputs.at("aLmpCoord"),
                  secondUV = {0.7f, 0.2f, 0, 1};
    const Vector4 emissive = {0.1f, 0.2f, 0.3f, 0.4f};
    // The normal of the lit cases, and what the viewer sees mirrored in it.
    const Vector4 normal = {0, 0.6f, 0.8f, 0};
    const float mirrored = 2 * 0.6f * 0.8f;

    const struct {
        const char* name;
        V config;
        const char* output;
        Vector4 expected;
        Inputs inputs = {};
    } cases[] = {
        {"emissive color", {}, "vColor", WithAlpha(emissive, 1)},
        {"vertex color", {.bVertexColor = 1}, "vColor", WithAlpha(kColor, 1)},
        {"dull surface",
         {.nDirLights = 1, .bNoSpecular = 1},
         "vColor",
         WithAlpha(emissive + kLight * 0.8f, 1)},
        {"vertex alpha", {.bVertexAlpha = 1}, "vColor", WithAlpha(emissive, kColor.w)},
        {"sun",
         {.nDirLights = 1},
         "vColor",
         WithAlpha(emissive + kLight * 0.8f + kSpecular * (0.6f * 0.6f), 1)},
        {"lamp",
         {.nPointLights = 1},
         "vColor",
         WithAlpha(emissive + (kLight * 0.8f + kSpecular * (0.8f * 0.8f)) * 0.75f, 1)},
        {"lights left to the fragment program",
         {.nDirLights = 1, .bPixelLighting = 1},
         "vColor",
         WithAlpha(emissive, 1)},
        {"normal", {.bNormalOut = 1}, "vNormal", normal},
        {"normal beside a tangent", {.bTangentSpace = 1, .bNormalOut = 1}, "vNormal", normal},
        {"tangent", {.bTangentSpace = 1}, "vTangent", {1, 0, 0, 1}},
        {"fog", {.bFog = 1}, "vEyePos.wwww * 0.25", {0.5f, 0.5f, 0.5f, 0.5f}},
        {"height fog", {.bFog = 1, .bHeightFog = 1}, "vEyePos.wwww", {0.3f, 0.3f, 0.3f, 0.3f}},
        {"coordinates", {}, "vTexCoord3", uv},
        {"second coordinates", {.bSecondUV = 1}, "vTexCoord1", secondUV},
        {"light map coordinates", {.bLightMapUV = 1, .bSecondUV = 1}, "vTexCoord0", lightMapUV},
        {"coordinates behind them", {.bLightMapUV = 1, .bSecondUV = 1}, "vTexCoord1", uv},
        {"second coordinates behind them", {.bLightMapUV = 1, .bSecondUV = 1}, "vTexCoord2", secondUV},
        {"texture matrix", {.aTexMatrix = {0, 1}}, "vTexCoord1", {0.6f + 0.1f, 0.25f, 0, 1}},
        {"object-linear", {.aTexGenMode = {V::kObjectLinear}}, "vTexCoord0", {0.2f, 0.4f, 0, 1}},
        {"eye-linear", {.aTexGenMode = {V::kEyeLinear}}, "vTexCoord0", {0.2f, 0.4f, 0.4f, 0.8f}},
        // The view (0, 0, -1) goes back along (0, m, n).
        {"sphere map",
         {.aTexGenMode = {V::kSphereMap}},
         "vTexCoord0",
         {0.5f, 0.5f + 0.5f * mirrored / std::hypot(mirrored, 2 * 0.8f * 0.8f), 0, 1}},
        {"moved by two joints",
         {.nSkinWeights = 2, .bEyePosOut = 1},
         "vEyePos.zzzz + 4.0",
         {0.5f, 0.5f, 0.5f, 0.5f}},
    };
    Inputs common = kInputs;
    common.insert({
        {"uVPEmissive", emissive},
        {"uVPSpecular", kSpecular},
        {"uVPLight0Dir", {0, 0, 1, 0}},
        {"uVPLight0Half", {0, 1, 0, 0}},
        {"uVPLight0Color", kLight},
        {"uVPLight0Pos", {0, 0, -2, 0.25f}},
        {"uVPModelMatrixRow1", {0, 0, 0, 0.2f}},
        {"uVPHeightFogParams", {0.5f, 0, 0, 0}},
        {"uVPTexMod1Row0", {2, 0, 0, 0.1f}},
        {"uVPTexMod1Row1", {0, 0.5f, 0, 0}},
        {"uVPTexGen0Row0", {0, 0, 0, 0.2f}},
        {"uVPTexGen0Row1", {0, 0, 0, 0.4f}},
        {"uVPTexGen0Row2", {0, 0, -0.1f, 0}},
        {"uVPTexGen0Row3", {0, 0, -0.2f, 0}},
        {"aTexCoord1", secondUV},
        // Three rows per joint; both joints set the depth.
        {"aMatrix", {1, 2, 0, 0}},
        {"aWeight", {0.25f, 0.75f, 0, 0}},
        {"mMat[3]", {1, 0, 0, 0}},
        {"mMat[4]", {0, 1, 0, 0}},
        {"mMat[5]", {0, 0, 0, 0.2f}},
        {"mMat[6]", {1, 0, 0, 0}},
        {"mMat[7]", {0, 1, 0, 0}},
        {"mMat[8]", {0, 0, 0, 0.6f}},
    });
    common["aNormal"] = normal;
    for (const auto& c : cases) {
        Inputs inputs = c.inputs;
        inputs.insert(common.begin(), common.end());
        const std::string output(c.output, std::strcspn(c.output, ". "));
        const std::string fragmentText = "precision mediump float;\nvarying vec4 " + output +
                                         ";\nvoid main() { gl_FragColor = " + c.output + "; }\n";
        EXPECT_TRUE(IsNear(Draw(GetVertexText(c.config), fragmentText.c_str(), inputs, {}), c.expected))
            << c.name;
    }
}

TEST_F(ProgramPicturesTest, SpecialProgramsComputeTheirColors) {
    const float luminance = kBase.x * 0.299f + kBase.y * 0.587f + kBase.z * 0.114f;
    const Vector4 shares = {0.299f, 0.587f, 0.114f, 0.5f};
    constexpr Vector4 kRipple = {1, 0.5f, 1, 1};
    const auto ripple = [](float height) -> Inputs {
        return {{"aNormal", {0, 1, 0, 0}},
                {"uVPCustom0", {0.2f, 0, 0.2f, 1}},
                {"uFPCustom0", {0, height, 0, 1}},
                {"uFPCustom2", {50, 0, 4, 1}},
                {"uFPCustom3", {0, 0.4f, 1, 0}}};
    };
    const struct {
        const char* name;
        uint32_t vertexID;
        uint32_t fragmentID;
        Vector4 expected;
        Inputs inputs = {};
        std::vector<Vector4> maps = {kBase, kEffect};
    } cases[] = {
        {"luminance",
         5,
         0,
         WithAlpha(kWhite * luminance, 0.25f),
         {{"uFPCustom0", {0.299f, 0.587f, 0.114f, 0.25f}}}},
        {"monochrome", 5, 2, WithAlpha(kColor * luminance, kColor.w), {{"uFPCustom0", kColor}}},
        {"contrast",
         5,
         4,
         WithAlpha(kBase + (kBase - kWhite * 0.5f) * 0.5f, 1),
         {{"uFPCustom0", kWhite * 0.5f}, {"uFPCustom1", kWhite * 0.5f}}},
        // Of the seven samples three lie in the darker half: two of the outermost and one next to them.
        {"blur along u",
         1,
         6,
         WithAlpha(kBase * 0.9f, 0.5f),
         {{"uVPCustom0", {0.1f, 0.25f, 0.35f, 0}},
          {"uFPCustom0", {0.3f, 0.2f, 0.1f, 0.05f}},
          {"uFPCustom1", kWhite * 0.5f}}},
        {"blur along v",
         2,
         6,
         WithAlpha(kBase, 0.5f),
         {{"uVPCustom0", {0.1f, 0.25f, 0.35f, 0}},
          {"uFPCustom0", {0.3f, 0.2f, 0.1f, 0.05f}},
          {"uFPCustom1", kWhite * 0.5f}}},
        {"bypass", 5, 12, WithAlpha(kBase, 0.25f), {{"uFPCustom0", {0, 0, 0, 0.25f}}}},
        // Red is the brightest channel, and twice as bright as the threshold.
        {"high pass",
         5,
         14,
         WithAlpha((kBase + kWhite * luminance) * 0.5f, 0.25f),
         {{"uFPCustom0", {(luminance + kBase.x) / 4, 100, 0, 0.25f}}, {"uFPCustom1", shares}}},
        {"too dark for the high pass",
         5,
         14,
         {0, 0, 0, 0.25f},
         {{"uFPCustom0", {(luminance + kBase.x) / 2, 1, 0, 0.25f}}, {"uFPCustom1", shares}}},
        {"saturation",
         5,
         16,
         WithAlpha(kBase * 0.125f + kEffect, 0.5f),
         {{"uFPCustom0", {0.125f, 0.125f, 0.125f, 0.5f}}}},
        // Between 1 and 3 units, the depth value 0.5 is at three quarters of the far distance.
        {"depth blend",
         5,
         20,
         WithAlpha(kBase, 0.4f),
         {{"uFPCustom0", {2, 0.5f, 0, 0.8f}},
          {"uFPCustom1", {2, 0.5f, 1, 0.8f}},
          {"uFPCustom3", {1, -2 / 3.f, 0.5f, 0}}}},
        // The last two of seven samples reach the darker half.
        {"velocity blur",
         5,
         24,
         WithAlpha(kBase * (6 / 7.f), 1),
         {{"uFPCustom1", {0.1f, 0.5f, 1, 2}},
          {"uFPCustom2", {1, 0, 0, 0.45f}},
          {"uFPCustom3", {0, 1, 0, 0}},
          {"uFPCustom5", {0, 0, 0, 1}},
          {"uFPCustom6", {1, 0, 0, 0}},
          {"uFPCustom7", {0, 1, 0, 0}},
          {"uFPCustom8", {0, 0, 1, 0}},
          {"uFPCustom9", {0, 0, 0, 1}}}},
        // Both waves are 1 at their start; the border's share is 1 - 0.4.
        {"distortion", 5, 28, kBase * 0.5f, {{"uFPCustom0", {0, 0, 0, 0.4f}}, {"uFPCustom1", {2, -1, 1, 5}}}},
        // From above, a quarter of the light is mirrored, itself half in the water's color.
        {"ocean",
         3,
         56,
         WithAlpha(Mix(kEffect, Mix(kColor, kBase, 0.5f), 0.25f), 1),
         {{"aNormal", {0, 1, 0, 0}},
          {"uFPCustom0", {0, 2, 0, 1}},
          {"uFPCustom1", WithAlpha(kColor, 0)},
          {"uFPCustom2", {2, 0.25f, 4, 1}}},
         {kBase, kEffect, {0.5f, 0.5f, 1, 1}, kWhite}},
        // A steep ripple moves what lies below into the darker half, unless it is seen from afar.
        {"shallow water", 3, 56, WithAlpha(kEffect * 0.5f, 1), ripple(2), {kBase, kEffect, kRipple, kWhite}},
        {"shallow water from afar",
         3,
         56,
         WithAlpha(kEffect, 1),
         ripple(20),
         {kBase, kEffect, kRipple, kWhite}},
        {"2D", 5, 57, Vector4(2, 2, 2, 1) * kBase * kColor},
        {"particle", 4, 57, Vector4(2, 2, 2, 1) * kBase * kColor},
        {"curve", 4, 59, kColor},
        {"stencil", 6, 61, {0, 0, 0, 1}},
        {"grass", 0, 62, kBase * kColor},
        {"cut grass", 0, 62, kNothing, {{"uFPAlphaParams", {0.4f, 0, 0, 0}}}},
        // At an eighth of the turn the wind's share is a half, and a quarter at this height. The picture's
        // triangle leaves the pixel when it moves by 0.001.
        {"grass in the wind", 0, 62, kBase * kColor, {{"uVPCustom0", {Math::kPi / 4, 0.0036f, 0, 1}}}},
        {"grass in a storm", 0, 62, kNothing, {{"uVPCustom0", {Math::kPi / 4, 0.0044f, 0, 1}}}},
    };

    Inputs common = kInputs;
    common.insert(
        {{"uVPEmissive", kColor}, {"uVPCustom1", {1, 1, 1, 1}}, {"uFPCustom0", WithAlpha(kLightMap, 1)}});
    common["aNormal"] = {0, 0.6f, 0.8f, 0};
    common["uFPLight0Dir"] = {0, 0, 1, 0};
    for (const char* stage : {"0", "1", "2", "3"}) {
        const std::string rows = std::string("uVPTexGen") + stage + "Row";
        common.insert({{rows + "0", {0, 0, 0, 0.3f}},
                       {rows + "1", {0, 0, 0, 0.5f}},
                       {rows + "2", {0, 0, 0, 0.6f}},
                       {rows + "3", {0, 0, 0, 1}}});
    }
    const Inputs grass = {{"uVPCustom1", {1, -0.161616161f, 0.00833330024f, -0.000198409994f}},
                          {"uVPCustom2", {-0.5f, 0.0416666642f, -0.00138888892f, 0.0000248015876f}}};
    for (const auto& c : cases) {
        Inputs inputs = c.inputs;
        if (c.vertexID == 0) inputs.insert(grass.begin(), grass.end());
        inputs.insert(common.begin(), common.end());
        const Vector4 color =
            Draw(GFXProgramLibrary::GenSpecialVertexProgramString_GLSL(c.vertexID),
                 GFXProgramLibrary::GenSpecialFragmentProgramString_GLSL(c.fragmentID), inputs, c.maps);
        EXPECT_TRUE(IsNear(color, c.expected)) << c.name;
    }
}

}  // namespace
}  // namespace Corvane::EngineCore
