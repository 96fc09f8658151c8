
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GLES2/GenericVertexProgram.h"

namespace Corvane::EngineCore {

namespace {

/// Opens every special program.
constexpr char kPrologue[] = R"(attribute vec4 aPosition;
uniform vec4 uVPMatrices[11];

vec4 Project(vec4 position)
{
    return vec4(dot(uVPMatrices[0], position), dot(uVPMatrices[1], position),
                dot(uVPMatrices[2], position), dot(uVPMatrices[3], position));
}

vec3 RotateNormal(vec3 normal)
{
    return vec3(dot(uVPMatrices[4].xyz, normal), dot(uVPMatrices[5].xyz, normal),
                dot(uVPMatrices[6].xyz, normal));
}

vec4 ToEyeSpace(vec4 position)
{
    return vec4(dot(uVPMatrices[7], position), dot(uVPMatrices[8], position),
                dot(uVPMatrices[9], position), dot(uVPMatrices[10], position));
}
)";

constexpr char kGrass[] = R"(
attribute vec4 aColor;
attribute vec2 aTexCoord0;
uniform vec4 uVPCustom0; // x phase and y amplitude of the wind
uniform vec4 uVPCustom1; // series of the sine
uniform vec4 uVPCustom2; // series of the cosine, after its leading 1
varying vec4 vColor;
varying vec2 vTexCoord0;

void main()
{
    // The series hold between -pi and pi.
    vec4 p = fract((aPosition + uVPCustom0.x) * 0.159154943 + 0.5) * 6.283185307 - 3.141592654;
    vec4 q = p * p;
    vec4 sine = p * (uVPCustom1.x + q * (uVPCustom1.y + q * (uVPCustom1.z + q * uVPCustom1.w)));
    vec4 cosine = 1.0 + q * (uVPCustom2.x + q * (uVPCustom2.y + q * (uVPCustom2.z + q * uVPCustom2.w)));
    // Only the upper corners sway, each in its own way.
    float bend = mix(sine.x * cosine.z, cosine.x * sine.z, aTexCoord0.x) * aTexCoord0.y;
    gl_Position = Project(vec4(aPosition.xyz + bend * uVPCustom0.y, 1.0));
    vColor = aColor;
    vTexCoord0 = aTexCoord0;
}
)";

/// TAP makes an offset along the direction of the blur.
constexpr char kBlur[] = R"(
attribute vec2 aTexCoord0;
uniform vec4 uVPCustom0;
uniform vec4 uVPCustom1;
varying vec2 vTexCoord0;
varying vec2 vTexCoord1;
varying vec2 vTexCoord2;
varying vec2 vTexCoord3;
varying vec2 vTexCoord4;
varying vec2 vTexCoord5;
varying vec2 vTexCoord6;

void main()
{
    gl_Position = Project(aPosition);
    vTexCoord3 = aTexCoord0 * uVPCustom1.xy;
    vTexCoord0 = vTexCoord3 - TAP(uVPCustom0.z);
    vTexCoord1 = vTexCoord3 - TAP(uVPCustom0.y);
    vTexCoord2 = vTexCoord3 - TAP(uVPCustom0.x);
    vTexCoord4 = vTexCoord3 + TAP(uVPCustom0.x);
    vTexCoord5 = vTexCoord3 + TAP(uVPCustom0.y);
    vTexCoord6 = vTexCoord3 + TAP(uVPCustom0.z);
}
)";

constexpr char kOcean[] = R"(
attribute vec3 aNormal;
uniform vec4 uVPTexGen0Row0;
uniform vec4 uVPTexGen0Row1;
uniform vec4 uVPTexGen0Row2;
uniform vec4 uVPTexGen0Row3;
uniform vec4 uVPTexGen1Row0;
uniform vec4 uVPTexGen1Row1;
uniform vec4 uVPTexGen1Row2;
uniform vec4 uVPTexGen1Row3;
uniform vec4 uVPCustom0; // xyz place of the ocean, w height at which foam begins, inverted
uniform vec4 uVPCustom1; // tiling of x normal map, y foam map
varying vec4 vReflectionUVs;
varying vec4 vRefractionUVs;
varying vec2 vNormalMapUVs;
varying vec2 vFoamMapUVs;
varying vec3 vNormal;
varying vec3 vPos;
varying vec4 vColor;

void main()
{
    gl_Position = Project(aPosition);
    vReflectionUVs = vec4(dot(uVPTexGen0Row0, aPosition), dot(uVPTexGen0Row1, aPosition),
                          dot(uVPTexGen0Row2, aPosition), dot(uVPTexGen0Row3, aPosition));
    vRefractionUVs = vec4(dot(uVPTexGen1Row0, aPosition), dot(uVPTexGen1Row1, aPosition),
                          dot(uVPTexGen1Row2, aPosition), dot(uVPTexGen1Row3, aPosition));
    vNormal = aNormal;
    vPos = aPosition.xyz + uVPCustom0.xyz;
    vNormalMapUVs = vPos.xz * uVPCustom1.x;
    vFoamMapUVs = vPos.xz * uVPCustom1.y;
    float height = max(aPosition.y, 0.0) * uVPCustom0.w;
    vColor = vec4(height * height);
}
)";

constexpr char kParticle[] = R"(
attribute vec4 aColor;
attribute vec2 aTexCoord0;
varying vec4 vColor;
varying vec2 vTexCoord0;

void main()
{
    gl_Position = Project(aPosition);
    vColor = aColor;
    vTexCoord0 = aTexCoord0;
}
)";

constexpr char k2D[] = R"(
attribute vec2 aTexCoord0;
uniform vec4 uVPEmissive;
uniform vec4 uVPCustom0;
uniform vec4 uVPCustom1;
varying vec4 vColor;
varying vec2 vTexCoord0;

void main()
{
    gl_Position = Project(aPosition);
    vColor = uVPEmissive;
    vTexCoord0 = aTexCoord0 * uVPCustom1.xy + uVPCustom0.xy;
}
)";

constexpr char kPositionOnly[] = R"(
void main()
{
    gl_Position = Project(aPosition);
}
)";

constexpr char kShadowReceiver[] = R"(
varying vec4 vEyePos;
uniform vec4 uVPTexGen0Row0;
uniform vec4 uVPTexGen0Row1;
uniform vec4 uVPTexGen0Row2;
uniform vec4 uVPTexGen0Row3;
varying vec4 vTexCoord0;
#if MAPS > 1
uniform vec4 uVPTexGen1Row0;
uniform vec4 uVPTexGen1Row1;
uniform vec4 uVPTexGen1Row2;
uniform vec4 uVPTexGen1Row3;
varying vec4 vTexCoord1;
#endif
#if MAPS > 2
uniform vec4 uVPTexGen2Row0;
uniform vec4 uVPTexGen2Row1;
uniform vec4 uVPTexGen2Row2;
uniform vec4 uVPTexGen2Row3;
varying vec4 vTexCoord2;
#endif
#if MAPS > 3
uniform vec4 uVPTexGen3Row0;
uniform vec4 uVPTexGen3Row1;
uniform vec4 uVPTexGen3Row2;
uniform vec4 uVPTexGen3Row3;
varying vec4 vTexCoord3;
#endif
#ifdef NORMAL
attribute vec3 aNormal;
varying vec3 vNormal;
#endif

void main()
{
    gl_Position = Project(aPosition);
    vEyePos = ToEyeSpace(aPosition);
    vTexCoord0 = vec4(dot(uVPTexGen0Row0, aPosition), dot(uVPTexGen0Row1, aPosition),
                      dot(uVPTexGen0Row2, aPosition), dot(uVPTexGen0Row3, aPosition));
#if MAPS > 1
    vTexCoord1 = vec4(dot(uVPTexGen1Row0, aPosition), dot(uVPTexGen1Row1, aPosition),
                      dot(uVPTexGen1Row2, aPosition), dot(uVPTexGen1Row3, aPosition));
#endif
#if MAPS > 2
    vTexCoord2 = vec4(dot(uVPTexGen2Row0, aPosition), dot(uVPTexGen2Row1, aPosition),
                      dot(uVPTexGen2Row2, aPosition), dot(uVPTexGen2Row3, aPosition));
#endif
#if MAPS > 3
    vTexCoord3 = vec4(dot(uVPTexGen3Row0, aPosition), dot(uVPTexGen3Row1, aPosition),
                      dot(uVPTexGen3Row2, aPosition), dot(uVPTexGen3Row3, aPosition));
#endif
#ifdef NORMAL
    vNormal = RotateNormal(aNormal);
#endif
}
)";

struct SpecialProgram {
    const char* definitions;
    const char* text;
};

/// By identifier.
constexpr SpecialProgram kSpecialPrograms[] = {
    {"", kGrass},
    {"#define TAP(distance) vec2(distance, uVPCustom0.w)\n", kBlur},
    {"#define TAP(distance) vec2(uVPCustom0.w, distance)\n", kBlur},
    {"", kOcean},
    {"", kParticle},
    {"", k2D},
    {"", kPositionOnly},
    {"#define MAPS 1\n", kShadowReceiver},
    {"#define MAPS 1\n#define NORMAL\n", kShadowReceiver},
    {"#define MAPS 2\n", kShadowReceiver},
    {"#define MAPS 2\n#define NORMAL\n", kShadowReceiver},
    {"#define MAPS 3\n", kShadowReceiver},
    {"#define MAPS 3\n#define NORMAL\n", kShadowReceiver},
    {"#define MAPS 4\n", kShadowReceiver},
    {"#define MAPS 4\n#define NORMAL\n", kShadowReceiver},
};

}  // namespace

String GFXDevice::GenSpecialVertexProgramString_GLSL(uint32_t id) {
    if (id >= std::size(kSpecialPrograms)) return String();
    return String(kSpecialPrograms[id].definitions) + kPrologue + kSpecialPrograms[id].text;
}

String GFXDevice::GenGenericVertexProgramString_ARBVP(uint32_t id, uint32_t uniformVectors,
                                                      uint16_t& matrixCount) {
    const GenericVertexProgram program(VPUConfig::Unpack(id), uniformVectors);
    matrixCount = program.GetMatrixCount();
    return program.GetText();
}

}  // namespace Corvane::EngineCore
