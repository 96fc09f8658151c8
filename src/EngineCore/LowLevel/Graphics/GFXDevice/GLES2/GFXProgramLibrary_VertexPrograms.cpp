#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXProgramLibrary.h"

#include <iterator>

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
)";

constexpr char kGrass[] = R"(
attribute vec4 aColor;
attribute vec2 aTexCoord0;
uniform vec4 uVPCustom0; // x phase and y amplitude of the wind
uniform vec4 uVPCustom1; // series of the sine
uniform vec4 uVPCustom2; // series of the cosine, after its leading 1
uniform vec4 uVPCustom3; // density of the fog by x distance and y depth below z
varying vec4 vColor;
varying vec2 vTexCoord0;
varying float vClearness;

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
    vClearness = exp2(-gl_Position.w * uVPCustom3.x - max(uVPCustom3.z - aPosition.y, 0.0) * uVPCustom3.y);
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
    // The picture mirrors all at the mean height. Where a wave meets the shore, it shows the shore.
    vec4 mirrored = aPosition * vec4(1.0, -1.0, 1.0, 1.0);
    vReflectionUVs = vec4(dot(uVPTexGen0Row0, mirrored), dot(uVPTexGen0Row1, mirrored),
                          dot(uVPTexGen0Row2, mirrored), dot(uVPTexGen0Row3, mirrored));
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

struct Text {
    const char* definitions;
    const char* text;
};

/// By identifier.
constexpr Text kSpecialPrograms[] = {
    {"", kGrass},
    {"#define TAP(distance) vec2(distance, uVPCustom0.w)\n", kBlur},
    {"#define TAP(distance) vec2(uVPCustom0.w, distance)\n", kBlur},
    {"", kOcean},
    {"", kParticle},
    {"", k2D},
    {"", kPositionOnly},
};

/// Goes around a generic program, whose `main` has another name then.
constexpr char kShadow[] = R"(
uniform vec4 uVPCustom0; // rows of the way from eye space to the light's
uniform vec4 uVPCustom1;
uniform vec4 uVPCustom2;
// x 1 for a lamp, whose program does the rest for each pixel; y the way towards a sun that is half a meter, z depth
// of the map, w how soon shadows set in where a surface turns towards the light
uniform vec4 uVPCustom3;
varying vec4 vShadowPlace; // xyz in the light's space, w distance from the viewer
varying vec4 vShadowLift; // xyz where surfaces are lifted to, w strength of the shadow

void main()
{
    DrawLit();
    vec4 eyePos = vec4(vEyePos.xyz, 1.0);
    vShadowPlace = vec4(dot(uVPCustom0, eyePos), dot(uVPCustom1, eyePos), dot(uVPCustom2, eyePos), -eyePos.z);
    vec3 normal = vec3(dot(uVPCustom0.xyz, vNormal.xyz), dot(uVPCustom1.xyz, vNormal.xyz),
                       dot(uVPCustom2.xyz, vNormal.xyz));

    // A texel has one depth for all that it covers. So that a surface which lies aslant does not shade itself,
    // it is lifted by what the depth changes on the way to the farthest texel that is read. And a little
    // towards the light, for the sake of corners.
    float cosine = -normal.z * uVPCustom3.z;
    float sine = max(sqrt(max(1.0 - cosine * cosine, 0.0)), uVPCustom3.x);
    vShadowLift = vec4(normal * sine - vec3(0.0, 0.0, uVPCustom3.y), clamp(cosine * uVPCustom3.w, 0.0, 1.0));
    // Scripts make surfaces without normals. No lamp shines on them, but a sun's shadow falls there.
    if (aNormal.xyz == vec3(0.0))
        vShadowLift = uVPCustom3.x > 0.0 ? vShadowPlace : vec4(0.0, 0.0, -6.0 * uVPCustom3.y, 1.0);
}
)";

}  // namespace

String GFXProgramLibrary::AddShadowToVertexProgram(uint32_t id, const String& text) {
    if (!VPUConfig::Unpack(id).bShadow) return text;
    return String(text).Replace("void main()", "void DrawLit()") + kShadow;
}

String GFXProgramLibrary::GenSpecialVertexProgramString_GLSL(uint32_t id) {
    if (id >= std::size(kSpecialPrograms)) return String();
    return String(kSpecialPrograms[id].definitions) + kPrologue + kSpecialPrograms[id].text;
}

String GFXProgramLibrary::GenGenericVertexProgramString_ARBVP(uint32_t id, uint32_t uniformVectors,
                                                              uint16_t& matrixCount) {
    const GenericVertexProgram program(VPUConfig::Unpack(id), uniformVectors);
    matrixCount = program.GetMatrixCount();
    return program.GetText();
}

}  // namespace Corvane::EngineCore
