#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXProgramLibrary.h"

#include <algorithm>
#include <iterator>

#include "EngineCore/LowLevel/Graphics/GFXDevice/GLES2/GenericFragmentProgram.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GLES2/ProgramTranslator.h"

namespace Corvane::EngineCore {

namespace {

constexpr char kLuminance[] = R"(
uniform lowp sampler2D uFPTexture0;
uniform vec4 uFPCustom0; // rgb shares in the luminance, w opacity
varying vec2 vTexCoord0;

void main()
{
    vec3 color = texture2D(uFPTexture0, vTexCoord0).rgb;
    gl_FragColor = vec4(vec3(dot(color, uFPCustom0.rgb)), uFPCustom0.w);
}
)";

constexpr char kMonochrome[] = R"(
uniform lowp sampler2D uFPTexture0;
uniform vec4 uFPCustom0;
varying vec2 vTexCoord0;

void main()
{
    vec3 color = texture2D(uFPTexture0, vTexCoord0).rgb;
    gl_FragColor = vec4(dot(color, vec3(0.299, 0.587, 0.114)) * uFPCustom0.rgb, uFPCustom0.w);
}
)";

constexpr char kContrast[] = R"(
uniform lowp sampler2D uFPTexture0;
uniform vec4 uFPCustom0; // the level that stays as it is
uniform vec4 uFPCustom1;
varying vec2 vTexCoord0;

void main()
{
    vec3 color = texture2D(uFPTexture0, vTexCoord0).rgb;
    gl_FragColor = vec4(color + (color - uFPCustom0.rgb) * uFPCustom1.rgb, 1.0);
}
)";

constexpr char kBlur[] = R"(
uniform mediump sampler2D uFPTexture0;
uniform vec4 uFPCustom0; // weights, from the middle outwards
uniform vec4 uFPCustom1;
varying vec2 vTexCoord0;
varying vec2 vTexCoord1;
varying vec2 vTexCoord2;
varying vec2 vTexCoord3;
varying vec2 vTexCoord4;
varying vec2 vTexCoord5;
varying vec2 vTexCoord6;

void main()
{
    vec3 color = texture2D(uFPTexture0, vTexCoord3).rgb * uFPCustom0.x;
    color += (texture2D(uFPTexture0, vTexCoord2).rgb + texture2D(uFPTexture0, vTexCoord4).rgb) * uFPCustom0.y;
    color += (texture2D(uFPTexture0, vTexCoord1).rgb + texture2D(uFPTexture0, vTexCoord5).rgb) * uFPCustom0.z;
    color += (texture2D(uFPTexture0, vTexCoord0).rgb + texture2D(uFPTexture0, vTexCoord6).rgb) * uFPCustom0.w;
    gl_FragColor = vec4(color, uFPCustom1.w);
}
)";

constexpr char kBypass[] = R"(
uniform lowp sampler2D uFPTexture0;
uniform vec4 uFPCustom0;
varying vec2 vTexCoord0;

void main()
{
    gl_FragColor = vec4(texture2D(uFPTexture0, vTexCoord0).rgb, uFPCustom0.w);
}
)";

constexpr char kHighPass[] = R"(
uniform lowp sampler2D uFPTexture0;
uniform vec4 uFPCustom0; // x threshold, y inverse distance from it to the full light, w opacity
uniform vec4 uFPCustom1; // rgb shares in the luminance, w saturation
varying vec2 vTexCoord0;

void main()
{
    vec3 color = texture2D(uFPTexture0, vTexCoord0).rgb;
    color = mix(vec3(dot(color, uFPCustom1.rgb)), color, uFPCustom1.w);
    gl_FragColor = vec4(color * clamp((color - uFPCustom0.x) * uFPCustom0.y, 0.0, 1.0), uFPCustom0.w);
}
)";

constexpr char kSum[] = R"(
uniform mediump sampler2D uFPTexture0;
uniform mediump sampler2D uFPTexture1;
uniform vec4 uFPCustom0;
varying vec2 vTexCoord0;

void main()
{
    vec3 color = texture2D(uFPTexture0, vTexCoord0).rgb;
    gl_FragColor = vec4(color * uFPCustom0.rgb + texture2D(uFPTexture1, vTexCoord0).rgb, uFPCustom0.w);
}
)";

constexpr char kDepthBlend[] = R"(
uniform lowp sampler2D uFPTexture0;
uniform sampler2D uFPTexture1;
uniform vec4 uFPCustom0;
uniform vec4 uFPCustom1;
uniform vec4 uFPCustom3;
varying vec2 vTexCoord0;

void main()
{
    // From the depth buffer's value to a distance that is linear.
    float depth = uFPCustom3.z / (texture2D(uFPTexture1, vTexCoord0).x * uFPCustom3.y + uFPCustom3.x);
    float far = clamp(depth - uFPCustom1.y, 0.0, 1.0) * uFPCustom1.x;
    float alpha = min(uFPCustom1.z - min(depth * uFPCustom0.x, 1.0) + far, 1.0);
    gl_FragColor = vec4(texture2D(uFPTexture0, vTexCoord0).rgb, alpha * uFPCustom0.w);
}
)";

constexpr char kVelocityBlur[] = R"(
uniform lowp sampler2D uFPTexture0;
uniform sampler2D uFPTexture1;
uniform vec4 uFPCustom1; // x share of the way from sample to sample
uniform vec4 uFPCustom2; // to the previous frame's clip space
uniform vec4 uFPCustom3;
uniform vec4 uFPCustom4;
uniform vec4 uFPCustom5;
uniform vec4 uFPCustom6; // out of this frame's clip space
uniform vec4 uFPCustom7;
uniform vec4 uFPCustom8;
uniform vec4 uFPCustom9;
varying vec2 vTexCoord0;

void main()
{
    vec4 now = vec4(vTexCoord0, texture2D(uFPTexture1, vTexCoord0).x, 1.0) * 2.0 - 1.0;
    vec4 place = vec4(dot(uFPCustom6, now), dot(uFPCustom7, now), dot(uFPCustom8, now), dot(uFPCustom9, now));
    vec3 before = vec3(dot(uFPCustom2, place), dot(uFPCustom3, place), dot(uFPCustom5, place));
    vec2 way = (now.xy - before.xy / before.z) * uFPCustom1.x;
    vec3 color = vec3(0.0);
    for (int i = 0; i < 7; ++i) color += texture2D(uFPTexture0, vTexCoord0 - way * float(i)).rgb;
    gl_FragColor = vec4(color / 7.0, 1.0);
}
)";

constexpr char kDistortion[] = R"(
uniform lowp sampler2D uFPTexture0;
uniform vec4 uFPCustom0; // xy frequency, z phase, w amplitude
uniform vec4 uFPCustom1;
varying vec2 vTexCoord0;

void main()
{
    vec2 angle = vTexCoord0 * uFPCustom0.xy + uFPCustom0.z;
    vec2 offset = vec2(cos(angle.x) + sin(angle.y), sin(angle.x) + cos(angle.y));
    // Fades out towards the borders, beyond which there is nothing to show.
    offset *= uFPCustom1.z - min(abs(vTexCoord0 * uFPCustom1.x + uFPCustom1.y), 1.0);
    gl_FragColor = texture2D(uFPTexture0, vTexCoord0 + offset * uFPCustom0.w);
}
)";

constexpr char kOcean[] = R"(
uniform lowp sampler2D uFPTexture0; // reflection
uniform lowp sampler2D uFPTexture1; // refraction
uniform lowp sampler2D uFPTexture2; // normals
uniform vec4 uFPCustom0; // the viewer's place
uniform vec4 uFPCustom1; // rgb colour of the surface, w least share of the reflection
uniform vec4 uFPCustom2; // fresnel x power and y bias, z distance at which the surface has no colour of its own
uniform vec4 uFPCustom3; // noise in x reflection and y refraction, zw the way to the viewer's right
varying vec4 vReflectionUVs;
varying vec4 vRefractionUVs;
varying vec2 vNormalMapUVs;
varying vec3 vNormal;
varying vec3 vPos;
#ifdef FOAM
uniform lowp sampler2D uFPTexture3;
varying vec2 vFoamMapUVs;
varying vec4 vColor;
#endif

void main()
{
    // Ripples of two sizes, which run in different directions: nobody sees that the map repeats itself.
    vec2 ripples = texture2D(uFPTexture2, vNormalMapUVs).xy +
                   texture2D(uFPTexture2, mat2(0.31, 0.23, -0.23, 0.31) * vNormalMapUVs).xy - 1.0;
    vec3 normal = normalize(vNormal + vec3(ripples.x, 0.0, ripples.y));
    vec3 view = uFPCustom0.xyz - vPos;
    float distance = length(view);
    float share = min(min(distance / uFPCustom2.z, 1.0) + uFPCustom1.w, 1.0);
    // To the viewer's right, and towards him. Reflections are drawn out in his direction, upwards above all: of
    // the ripples he sees the near sides.
    vec2 noise = vec2(dot(normal.xz, uFPCustom3.zw), dot(normal.zx, uFPCustom3.zw * vec2(1.0, -1.0)));
    vec2 stretched = vec2(noise.x, max(noise.y * 4.0, noise.y * 0.5));
    vec2 reflectionUV = vReflectionUVs.xy / vReflectionUVs.w + stretched * uFPCustom3.x;
    // What lies just below the surface moves by the same way everywhere, which looks smaller from afar.
    vec2 refractionUV = vRefractionUVs.xy / vRefractionUVs.w + noise * (uFPCustom3.y * min(10.0 / distance, 1.0));
    vec3 reflection = mix(uFPCustom1.rgb, texture2D(uFPTexture0, reflectionUV).rgb, share);
    vec3 refraction = texture2D(uFPTexture1, refractionUV).rgb;

    float grazing = max(1.0 - abs(dot(normal, view)) / distance, 0.0);
    vec3 water = mix(refraction, reflection, min(pow(grazing, uFPCustom2.x) + uFPCustom2.y, 1.0));
#ifdef FOAM
    vec4 foam = texture2D(uFPTexture3, vFoamMapUVs);
    water = mix(water, foam.rgb, min(vColor.w * foam.a, 1.0));
#endif
    gl_FragColor = vec4(water, 1.0);
}
)";

constexpr char kTexture[] = R"(
uniform lowp sampler2D uFPTexture0;
varying lowp vec4 vColor;
varying vec2 vTexCoord0;

void main()
{
    // Pictures a little smaller than the texture would be blurred, as its half size is too small for them.
    gl_FragColor = texture2D(uFPTexture0, vTexCoord0, -0.5) * vColor * vec4(2.0, 2.0, 2.0, 1.0);
}
)";

constexpr char kColor[] = R"(
varying lowp vec4 vColor;

void main()
{
    gl_FragColor = vColor;
}
)";

constexpr char kBlack[] = R"(
void main()
{
    gl_FragColor = vec4(0.0, 0.0, 0.0, 1.0);
}
)";

constexpr char kGrass[] = R"(
uniform lowp sampler2D uFPTexture0;
uniform vec4 uFPAlphaParams;
uniform vec4 uFPFogParams;
varying lowp vec4 vColor;
varying vec2 vTexCoord0;
varying float vClearness;

void main()
{
    lowp vec4 color = texture2D(uFPTexture0, vTexCoord0) * vColor;
    // Grass writes depth: what is not seen must not hide anything.
    if (color.a <= uFPAlphaParams.x) discard;
    gl_FragColor = vec4(mix(uFPFogParams.rgb, color.rgb, vClearness), color.a);
}
)";

struct Text {
    uint32_t id;
    const char* text;
    const char* definitions = "";
};

/// The other identifiers belong to rectangle textures, which OpenGL ES 2.0 has not, and to shadows, which are
/// part of the generic programs.
constexpr Text kSpecialPrograms[] = {
    {SpecialProgram::kLuminance, kLuminance},
    {SpecialProgram::kMonochrome, kMonochrome},
    {SpecialProgram::kContrast, kContrast},
    {SpecialProgram::kBlur, kBlur},
    {SpecialProgram::kBypass, kBypass},
    {SpecialProgram::kHighPass, kHighPass},
    {SpecialProgram::kSum, kSum},
    {SpecialProgram::kDepthBlend, kDepthBlend},
    {SpecialProgram::kVelocityBlur, kVelocityBlur},
    {SpecialProgram::kDistortion, kDistortion},
    {SpecialProgram::kOceanWithFoam, kOcean, "#define FOAM\n"},
    {SpecialProgram::kDoubledTexture, kTexture},
    {SpecialProgram::kPlainColor, kColor},
    {SpecialProgram::kBlack, kBlack},
    {SpecialProgram::kCutTexture, kGrass},
    {SpecialProgram::kOceanWithoutFoam, kOcean},
};

/// Generic programs that most materials come down to. They compute the same as those that
/// `GenericFragmentProgram` writes, with colours in low precision.
constexpr uint32_t kFastPrograms[] = {
    0x100,    0x101,      0x300,      0x301,      0x302,      0x500,      0x501,    0x900,    0x901,
    0x906,    0xD00,      0xD01,      0x20100,    0x20101,    0x20301,    0x20302,  0x20500,  0x20501,
    0x20900,  0x20901,    0x20D00,    0x20D01,    0x49101,    0x69101,    0x200100, 0x200101, 0x200300,
    0x200301, 0x1020030A, 0x40000101, 0x40000300, 0x40000301, 0x40000302,
};

constexpr char kFastProgram[] = R"(
uniform vec4 uFPAlphaParams;
varying lowp vec4 vColor;
#if FOG || POINT_LIGHTS || EFFECT == 10
varying vec4 vEyePos;
#endif
#if DIR_LIGHTS || POINT_LIGHTS || EFFECT == 10
varying vec4 vNormal;
#endif
#if POINT_LIGHTS || EFFECT == 10
varying vec4 vTangent;
#endif
#if LIGHT_MAP
uniform lowp sampler2D uFPTexture0;
varying vec4 vTexCoord0;
#endif
#if EFFECT != 0
uniform lowp sampler2D BASE_MAP;
varying vec4 BASE_UV;
#endif
#if EFFECT > 1
uniform lowp sampler2D NEXT_MAP;
varying vec4 NEXT_UV;
uniform vec4 uFPEffectParams;
#endif
#if FOG
uniform vec4 uFPFogParams;
#endif
#if SPECULAR
uniform vec4 uFPSpecular;
#endif

#if DIR_LIGHTS + POINT_LIGHTS > 0
mediump vec3 GetLight(vec3 normal, vec3 direction, vec3 halfVector, vec3 color)
{
    mediump vec3 light = color * max(dot(normal, direction), 0.0);
#if SPECULAR
    light += uFPSpecular.rgb * pow(max(dot(normal, halfVector), 0.0), uFPSpecular.w);
#endif
    return light;
}
#endif
#if DIR_LIGHTS > 0
uniform vec4 uFPLight0Dir;
uniform vec4 uFPLight0Half;
uniform vec4 uFPLight0Color;
#endif
#if DIR_LIGHTS > 1
uniform vec4 uFPLight1Dir;
uniform vec4 uFPLight1Half;
uniform vec4 uFPLight1Color;
#endif
#if DIR_LIGHTS > 2
uniform vec4 uFPLight2Dir;
uniform vec4 uFPLight2Half;
uniform vec4 uFPLight2Color;
#endif
#if POINT_LIGHTS > 0
uniform lowp sampler2D NEXT_MAP;
uniform vec4 uFPLight0Pos;
uniform vec4 uFPLight0Color;
#endif

void main()
{
#if EFFECT == 0
    mediump vec4 color = vec4(1.0);
#elif EFFECT == 10
    vec3 n = normalize(vNormal.xyz);
    vec3 t = normalize(vTangent.xyz);
    vec3 b = cross(t, n) * vTangent.w;
    vec3 view = normalize(vec3(dot(t, -vEyePos.xyz), dot(b, vEyePos.xyz), dot(n, vEyePos.xyz)));
    float height = texture2D(NEXT_MAP, NEXT_UV.xy).r * uFPEffectParams.x + uFPEffectParams.y * 0.5;
    mediump vec4 color = texture2D(BASE_MAP, BASE_UV.xy + view.xy * height);
#else
    mediump vec4 color = texture2D(BASE_MAP, BASE_UV.xy);
#endif
#if EFFECT == 2
    color.rgb *= texture2D(NEXT_MAP, NEXT_UV.xy).rgb;
#elif EFFECT == 6
    color.rgb += texture2D(NEXT_MAP, NEXT_UV.xy).rgb;
#endif

    mediump vec3 light = vColor.rgb;
#if DIR_LIGHTS > 0
    vec3 normal = normalize(vNormal.xyz);
    light += GetLight(normal, uFPLight0Dir.xyz, uFPLight0Half.xyz, uFPLight0Color.rgb);
#endif
#if DIR_LIGHTS > 1
    light += GetLight(normal, uFPLight1Dir.xyz, uFPLight1Half.xyz, uFPLight1Color.rgb);
#endif
#if DIR_LIGHTS > 2
    light += GetLight(normal, uFPLight2Dir.xyz, uFPLight2Half.xyz, uFPLight2Color.rgb);
#endif
#if POINT_LIGHTS > 0
    vec3 n = normalize(vNormal.xyz);
    vec3 t = normalize(vTangent.xyz);
    vec3 bump = texture2D(NEXT_MAP, BASE_UV.xy).xyz * 2.0 - 1.0;
    vec3 normal = normalize(t * bump.x + cross(t, n) * vTangent.w * bump.y + n * bump.z);
    vec3 way = uFPLight0Pos.xyz - vEyePos.xyz;
    vec3 reach = way * uFPLight0Pos.w;
    vec3 direction = normalize(way);
    light += GetLight(normal, direction, normalize(direction - normalize(vEyePos.xyz)), uFPLight0Color.rgb) *
             clamp(1.0 - dot(reach, reach), 0.0, 1.0);
#endif
#if LIGHT_MAP
    light += texture2D(uFPTexture0, vTexCoord0.xy).rgb;
#endif
#if DIR_LIGHTS + POINT_LIGHTS + LIGHT_MAP > 0
    light = min(light, 1.0);
#endif
    color.rgb *= light * 2.0;
    color.a *= uFPAlphaParams.w;
#if ALPHA_TEST
    if (color.a <= uFPAlphaParams.x) discard;
#endif
#if FOG
    // As `mix`, with the colour's limit of 1 where it costs less.
    float clear = exp2(-vEyePos.w * uFPFogParams.w);
    color.rgb = min(color.rgb * clear, clear) + uFPFogParams.rgb * (1.0 - clear);
#endif
    gl_FragColor = color;
}
)";

/// Goes around a generic program that throws a picture onto a surface.
constexpr char kCut[] = R"(
uniform lowp sampler2D uFPTexture2; // the surface's own map
uniform vec4 uFPCustom8; // x the grey that changes nothing where colours are multiplied by the picture, else 0
uniform vec4 uFPCustom9; // x the alpha where the surface begins, y how steeply it sets in, z its opacity
varying vec4 vTexCoord2;

void main()
{
    DrawWhole();
    float alpha = texture2DProj(uFPTexture2, vTexCoord2).a;
    float share = clamp((alpha - uFPCustom9.x) * uFPCustom9.y, 0.0, 1.0) * uFPCustom9.z;
    gl_FragColor.a *= share;
    if (uFPCustom8.x > 0.0) {
        // What is seen through the surface was multiplied before. So that both look the same, the surface gets
        // more of the picture than its share. But what is nearly invisible must not be black before a sky that
        // has none.
        vec3 left = max(gl_FragColor.rgb / uFPCustom8.x, 0.25);
        gl_FragColor.rgb = mix(uFPCustom8.xxx, gl_FragColor.rgb, share / mix(left, vec3(1.0), share));
    }
}
)";

/// Goes around a generic program, whose `main` has another name then.
constexpr char kShadow[] = R"(
uniform sampler2D uFPTexture7; // depths, in tiles
uniform vec4 uFPCustom0; // rgb the shadow's colour, w side of a tile
uniform vec4 uFPCustom1; // x where the shadow ends, y inverse length of its fading, zw size of a texel in the map
uniform vec4 uFPCustom2; // x how many texels surfaces are lifted, y 1 where they are seen through
varying vec4 vShadowPlace;
varying vec4 vShadowLift;
#ifdef LAMP
uniform vec4 uFPCustom3; // x texels for a slope of 1, y near end of the map, z inverse range, w as in the other program
#else
uniform vec4 uFPCustom3; // xyz where the next tiles begin
uniform vec4 uFPCustom4; // the tiles: xy the origin, zw texels per meter
uniform vec4 uFPCustom5;
uniform vec4 uFPCustom6;
uniform vec4 uFPCustom7;
#endif

float IsHidden(vec2 texel, float depth)
{
    return 1.0 - step(depth, texture2D(uFPTexture7, texel * uFPCustom1.zw).r);
}

void main()
{
    DrawLit();
    float strength = clamp((uFPCustom1.x - vShadowPlace.w) * uFPCustom1.y, 0.0, 1.0);
#ifdef LAMP
    vec3 way = vShadowPlace.xyz;
    vec3 normal = normalize(vShadowLift.xyz);
    float distance = length(way);
    float cosine = -dot(normal, way) / distance;
    vec3 size = abs(way);
    // As in the vertex program, but here texels grow with the distance.
    float texelSize = max(size.x, max(size.y, size.z)) / uFPCustom3.x;
    way += (normal * sqrt(max(1.0 - cosine * cosine, 0.0)) - way * (0.5 / distance)) * (uFPCustom2.x * texelSize);
    size = abs(way);
    // The last one is the way along which the tile is seen.
    vec3 inTile = way.zyx;
    vec2 tile = vec2(0.0);
    if (size.y > max(size.x, size.z)) {
        inTile = way.xzy;
        tile.x = 1.0;
    } else if (size.z > size.x) {
        inTile = way.yxz;
        tile.x = 2.0;
    }
    if (inTile.z < 0.0) {
        inTile.xz = -inTile.xz;
        tile.y = 1.0;
    }
    vec2 texel = inTile.xy / inTile.z * uFPCustom3.x + uFPCustom0.w * 0.5;
    float depth = (1.0 - uFPCustom3.y / inTile.z) / (1.0 - uFPCustom3.y * uFPCustom3.z);
    distance *= uFPCustom3.z;
    strength *= clamp(cosine * uFPCustom3.w, 0.0, 1.0) * clamp(1.0 - distance * distance, 0.0, 1.0);
#else
    vec3 isPast = step(uFPCustom3.xyz, vec3(vShadowPlace.w));
    vec4 mapping = isPast.z > 0.0 ? uFPCustom7 : isPast.y > 0.0 ? uFPCustom6 : isPast.x > 0.0 ? uFPCustom5 : uFPCustom4;
    float index = dot(isPast, vec3(1.0));
    vec2 tile = vec2(mod(index, 2.0), floor(index * 0.5));
    vec3 place = vShadowPlace.xyz + vShadowLift.xyz * (uFPCustom2.x / min(mapping.z, mapping.w));
    vec2 texel = place.xy * mapping.zw + mapping.xy;
    float depth = place.z;
    // Nothing casts a shadow beyond the tile. Whoever is in it may still be lifted out of it.
    vec2 inTile = vShadowPlace.xy * mapping.zw + mapping.xy;
    vec2 isInTile = step(vec2(0.0), inTile) * step(inTile, uFPCustom0.ww);
    strength *= vShadowLift.w * isInTile.x * isInTile.y;
#endif
    const float kMargin = float(SAMPLES / 4 + 2);
    texel = clamp(texel, kMargin, uFPCustom0.w - kMargin) + tile * uFPCustom0.w;
    // The map has steps of 16 bits. Where nothing is, it is as deep as can be.
    depth = min(depth - 1.0 / 65535.0, 0.9999);
#if SAMPLES == 1
    float shadow = IsHidden(texel, depth);
#else
    // The share that is hidden of a square, which covers the texels at its edges in part.
    texel -= 0.5 * float(SAMPLES - 1);
    vec2 part = fract(texel);
    texel += 0.5 - part;
    float shadow = 0.0;
    for (int y = 0; y < SAMPLES; ++y) {
        float row = 0.0;
        for (int x = 0; x < SAMPLES; ++x) {
            float share = x == 0 ? 1.0 - part.x : x == SAMPLES - 1 ? part.x : 1.0;
            row += share * IsHidden(texel + vec2(x, y), depth);
        }
        shadow += row * (y == 0 ? 1.0 - part.y : y == SAMPLES - 1 ? part.y : 1.0);
    }
    shadow /= float((SAMPLES - 1) * (SAMPLES - 1));
#endif
    shadow *= strength;
#ifdef FOG_HIDES_SHADOW
    shadow *= exp2(-vEyePos.w * uFPFogParams.w);
#endif
#ifdef SHADOW_ONLY
    shadow *= mix(1.0, gl_FragColor.a, uFPCustom2.y);
    gl_FragColor.rgb = vec3(1.0);
#endif
    gl_FragColor.rgb *= 1.0 - shadow * (1.0 - uFPCustom0.rgb);
}
)";

}  // namespace

String GFXProgramLibrary::GenSpecialFragmentProgramString_GLSL(uint32_t id) {
    for (const Text& program : kSpecialPrograms) {
        if (program.id == id) {
            return String(ProgramTranslator::kFragmentPrecision) + program.definitions + program.text;
        }
    }
    return String();
}

String GFXProgramLibrary::GenGenericFragmentProgramString_GLSL(uint32_t id) {
    const FPUConfig config = FPUConfig::Unpack(id);
    FPUConfig lit = config;
    lit.nShadowSamples = lit.bShadowOnly = lit.bCut = 0;
    if (std::find(std::begin(kFastPrograms), std::end(kFastPrograms), lit.Pack()) ==
        std::end(kFastPrograms)) {
        return String();
    }
    const uint32_t baseUnit = config.bLightMap + (config.nEffectType == FPUConfig::kParallax);
    const uint32_t nextUnit = config.nEffectType == FPUConfig::kParallax ? baseUnit - 1 : baseUnit + 1;
    String text;
    text.Format(
        "%s#define EFFECT %u\n#define LIGHT_MAP %u\n#define DIR_LIGHTS %u\n#define POINT_LIGHTS %u\n"
        "#define SPECULAR %u\n#define FOG %u\n#define ALPHA_TEST %u\n"
        "#define BASE_MAP uFPTexture%u\n#define BASE_UV vTexCoord%u\n"
        "#define NEXT_MAP uFPTexture%u\n#define NEXT_UV vTexCoord%u\n%s",
        ProgramTranslator::kFragmentPrecision, config.nEffectType, config.bLightMap, config.nDirLights,
        config.nPointLights, config.bSpecular, config.bFog, config.bAlphaTest, baseUnit, baseUnit, nextUnit,
        nextUnit, kFastProgram);
    return text;
}

String GFXProgramLibrary::AddCutToFragmentProgram(uint32_t id, const String& text) {
    if (!FPUConfig::Unpack(id).bCut) return text;
    return String(text).Replace("void main()", "void DrawWhole()") + kCut;
}

String GFXProgramLibrary::AddShadowToFragmentProgram(uint32_t id, const String& text) {
    const FPUConfig config = FPUConfig::Unpack(id);
    if (config.nShadowSamples == 0) return text;
    const bool isLamp = config.nShadowSamples >= FPUConfig::kHardLampShadow;
    const uint32_t samples = !isLamp                                               ? config.nShadowSamples
                             : config.nShadowSamples == FPUConfig::kHardLampShadow ? 1
                                                                                   : 3;
    String definitions;
    definitions.Format("#define SAMPLES %u\n%s%s%s", samples, isLamp ? "#define LAMP\n" : "",
                       config.bFog ? "#define FOG_HIDES_SHADOW\n" : "",
                       config.bShadowOnly ? "#define SHADOW_ONLY\n" : "");
    return String(text).Replace("void main()", "void DrawLit()") + definitions + kShadow;
}

String GFXProgramLibrary::GenGenericFragmentProgramString_ARBFP(uint32_t id) {
    return GenericFragmentProgram(FPUConfig::Unpack(id)).GetText();
}

}  // namespace Corvane::EngineCore
