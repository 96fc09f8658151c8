#pragma once

#include <cstdint>

#include "EngineCore/LowLevel/Core/HashTable.h"

namespace Corvane::EngineCore {

/// What a lit draw asks of its vertex program. One byte per field, numbers and switches alike.
struct VPUConfig {
    /// Sources of texture coordinates.
    enum TexGenMode : uint8_t { kVertexSet = 0, kSphereMap = 1, kObjectLinear = 2, kEyeLinear = 3 };
    static constexpr uint32_t kStages = 8;

    uint8_t nSkinWeights = 0;
    uint8_t nDirLights = 0;
    uint8_t nPointLights = 0;
    /// The vertex colour takes the place of the emissive colour.
    uint8_t bVertexColor = 0;
    uint8_t bVertexAlpha = 0;
    /// The fragment program does the lighting.
    uint8_t bPixelLighting = 0;
    uint8_t bTangentSpace = 0;
    /// Coordinates of the light map come first, and feed stage 0.
    uint8_t bLightMapUV = 0;
    uint8_t bFog = 0;
    uint8_t bHeightFog = 0;
    /// A second set of coordinates feeds the stage behind the base map's.
    uint8_t bSecondUV = 0;
    uint8_t bNormalOut = 0;
    uint8_t bEyePosOut = 0;
    uint8_t bShadow = 0;
    /// The surface is dull: its highlights, which cost as much as the rest of the light, are left out.
    uint8_t bNoSpecular = 0;
    uint8_t aTexGenMode[kStages] = {};
    uint8_t aTexMatrix[kStages] = {};

    /// The identifier of the program that serves this configuration. Stages from 4 on have no part in it.
    uint32_t Pack() const;
    static VPUConfig Unpack(uint32_t id);
};

/// What a lit draw asks of its fragment program.
struct FPUConfig {
    /// How the effect map is laid over the base map.
    enum EffectType : uint8_t {
        kNoBaseMap = 0,
        kBaseOnly = 1,
        kModulate = 2,
        kMixByVertexAlpha = 3,
        kMixByEffectAlpha = 4,
        kDistortion = 5,
        kAdd = 6,
        kBurst = 7,  ///< added after the light
        kMask = 8,
        kOverlay = 9,
        kParallax = 10,
        kEffectTypeCount = 11,
    };

    uint8_t nDirLights = 0;
    uint8_t nPointLights = 0;
    uint8_t nEffectType = 0;
    /// The side of the square of texels in the shadow map that each pixel reads; 0 without a shadow. The last
    /// two are for shadows of point lights.
    uint8_t nShadowSamples = 0;
    static constexpr uint8_t kHardLampShadow = 6;
    static constexpr uint8_t kSoftLampShadow = 7;
    /// What is there already is multiplied by the shadow.
    uint8_t bShadowOnly = 0;
    uint8_t bVertexColor = 0;
    uint8_t bFog = 0;
    uint8_t bAlphaTest = 0;
    uint8_t bSpecularMap = 0;
    uint8_t bNormalMap = 0;
    /// The normal map holds x in its alpha and y in its green channel.
    uint8_t bNormalMap2Ch = 0;
    uint8_t bLightMap = 0;
    uint8_t bSteppedLighting = 0;
    uint8_t bSpecular = 0;
    uint8_t bNormalMapBaseUV = 0;
    uint8_t bSpecularMapBaseUV = 0;
    uint8_t bEffectByBaseAlpha = 0;
    /// Opaque at grazing angles.
    uint8_t bFresnelAlpha = 0;
    uint8_t bFresnelColor = 0;
    /// Opaque where the surface faces the viewer.
    uint8_t bFresnelAlphaInverse = 0;
    /// A projector's picture has the holes of the surface.
    uint8_t bCut = 0;
    uint8_t bEffectIntensity = 0;
    uint8_t bNormalIntensity = 0;
    /// The intensities reach the program as uniforms, not through the identifier.
    float fEffectIntensity = 0;
    float fNormalIntensity = 0;
    uint8_t bBaseProjective = 0;
    uint8_t bEffectProjective = 0;

    uint32_t Pack() const;
    static FPUConfig Unpack(uint32_t id);
};

/// Programs that are written for one purpose each. Their dumps are named by these numbers.
struct SpecialProgram {
    enum Vertex : uint32_t {
        kSwayingVertices = 0,
        kBlurAcross = 1,
        kBlurUpwards = 2,
        kOceanVertices = 3,
        kColoredVertices = 4,
        kWholePicture = 5,
        kPositionsOnly = 6,
    };
    enum Fragment : uint32_t {
        kLuminance = 0,
        kMonochrome = 2,
        kContrast = 4,
        kBlur = 6,
        kBypass = 12,
        kHighPass = 14,
        kSum = 16,
        kDepthBlend = 20,
        kVelocityBlur = 24,
        kDistortion = 28,
        kOceanWithFoam = 56,
        kDoubledTexture = 57,
        kPlainColor = 59,
        kBlack = 61,
        kCutTexture = 62,
        kOceanWithoutFoam = 63,
    };
};

/// A compiled shader object, 0 when the program could not be made.
struct VertexProgram {
    uint32_t shader = 0;
    /// Joints that the program has room for; 0 without skinning.
    uint16_t matrixCount = 0;
};

struct FragmentProgram {
    uint32_t shader = 0;
};

/// A linked program with the location of every uniform, by semantic; -1 where the program has no such
/// uniform. It stays at its address until `GFXProgramLibrary::ReloadShaders`, so that a context may point to
/// it.
struct LinkedProgram : Allocated<Memory::kShaders> {
    static constexpr uint32_t kVertexConstants = 73;
    static constexpr uint32_t kFragmentConstants = 40;
    static constexpr uint32_t kSamplers = 8;

    static uint64_t GetKey(uint32_t vertexID, uint32_t fragmentID) {
        return uint64_t(fragmentID) << 32 | vertexID;
    }

    uint32_t program = 0;
    int32_t vertexLocations[kVertexConstants];
    int32_t fragmentLocations[kFragmentConstants];
    int32_t samplerLocations[kSamplers];

    // What the GL was told last; uniforms belong to their program, and begin at 0.
    mutable float vertexValues[kVertexConstants][4] = {};
    mutable float fragmentValues[kFragmentConstants][4] = {};
    mutable bool hasSamplers = false;
};

/// Programs built so far, by identifier. The device keeps one cache for generic and one for special programs,
/// since their identifiers may be equal.
struct ProgramCache {
    IntegerHashTable<VertexProgram, Memory::kShaders> vertexPrograms;
    IntegerHashTable<FragmentProgram, Memory::kShaders> fragmentPrograms;
    /// Null for a pair that did not link.
    IntegerHashTable64<LinkedProgram*, Memory::kShaders> linkedPrograms;
};

/// Where each vertex input enters a program.
struct VertexAttribute {
    enum Slot : uint8_t {
        kPosition = 0,
        kNormal = 1,
        kColor = 2,
        kTangent = 3,
        kLmpCoord = 4,
        kTexCoord0 = 5,
        kTexCoord1 = 6,
        kWeight = 7,
        kMatrix = 8,
    };
};

}  // namespace Corvane::EngineCore
