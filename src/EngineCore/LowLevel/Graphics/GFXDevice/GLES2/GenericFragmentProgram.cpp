#include "EngineCore/LowLevel/Graphics/GFXDevice/GLES2/GenericFragmentProgram.h"

#include <algorithm>
#include <cstdio>

namespace Corvane::EngineCore {

GenericFragmentProgram::GenericFragmentProgram(const FPUConfig& config)
    : m_config(config),
      m_lights(config.nDirLights + config.nPointLights),
      m_hasFresnel(config.bFresnelAlpha || config.bFresnelColor || config.bFresnelAlphaInverse),
      m_hasNormalMap(config.bNormalMap && m_lights > 0),
      m_hasTangentFrame(m_hasNormalMap || config.nEffectType == FPUConfig::kParallax),
      m_displacesBase(config.nEffectType == FPUConfig::kDistortion ||
                      config.nEffectType == FPUConfig::kParallax),
      m_hasEffectMap(config.nEffectType > FPUConfig::kBaseOnly &&
                     config.nEffectType < FPUConfig::kEffectTypeCount) {
    AssignUnits();
    Add("!!ARBfp1.0");
    DeclareInputs();
    DeclareUniforms();
    DeclareTemporaries();

    if (m_hasTangentFrame) WriteTangentFrame();
    Add("MOV rBaseUV, fragment.texcoord[%u]", m_baseUnit);
    if (config.nEffectType == FPUConfig::kDistortion) WriteDistortion();
    if (config.nEffectType == FPUConfig::kParallax) WriteParallax();
    if (config.nEffectType == FPUConfig::kNoBaseMap)
        Add("MOV rOut, 1.0");
    else
        ReadMapAtBaseUV("rOut", m_baseUnit);
    if (m_hasEffectMap && !m_displacesBase) WriteEffect();

    if (m_lights > 0 || m_hasFresnel) WriteNormal();
    WriteLight();
    if (m_hasFresnel) WriteFresnel();
    if (config.nEffectType == FPUConfig::kBurst) Add("ADD_SAT rOut.rgb, rOut, rEffect");
    WriteAlpha();
    WriteOutput();
    Add("END");
}

void GenericFragmentProgram::AssignUnits() {
    uint32_t next = m_config.bLightMap;
    if (m_displacesBase) m_effectUnit = next++;
    m_baseUnit = next;
    if (m_config.nEffectType != FPUConfig::kNoBaseMap) ++next;
    if (m_hasEffectMap && !m_displacesBase) m_effectUnit = next++;
    m_normalUnit = next;
    m_specularUnit = next + m_config.bNormalMap;
}

void GenericFragmentProgram::DeclareInputs() {
    Add("ATTRIB vColor");
    if (m_lights > 0 || m_hasFresnel || m_hasTangentFrame) Add("ATTRIB vNormal");
    if (m_hasTangentFrame) Add("ATTRIB vTangent");
    // Its w is the fog coordinate.
    if (m_config.bFog || m_config.nPointLights > 0 || m_config.nEffectType == FPUConfig::kParallax)
        Add("ATTRIB vEyePos");
}

void GenericFragmentProgram::DeclareUniforms() {
    Add("PARAM uFPConstantWhite = { 1.0, 1.0, 1.0, 1.0 }");
    Add("PARAM uFPConstantFlat = { 0.01, 0.01, 1.0, 0.0 }");
    for (const char* name :
         {"uFPAlphaParams", "uFPEffectParams", "uFPFogParams", "uFPSpecular", "uFPFresnel"}) {
        Add("PARAM %s", name);
    }
    for (uint32_t light = 0; light < m_lights; ++light) {
        Add("PARAM uFPLight%uColor", light);
        if (light >= m_config.nDirLights) {
            Add("PARAM uFPLight%uPos", light);
            continue;
        }
        Add("PARAM uFPLight%uDir", light);
        Add("PARAM uFPLight%uHalf", light);
    }
}

void GenericFragmentProgram::DeclareTemporaries() {
    DeclareLightTemporaries();
    for (const char* name :
         {"rOut", "rBaseUV", "rEffect", "rMap", "rTangent", "rBitangent", "rFresnel", "rSum"}) {
        Add("TEMP %s", name);
    }
}

void GenericFragmentProgram::ReadMap(const char* result, uint32_t unit, bool projective) {
    // Four sets of coordinates arrive. The fourth is the vertex's own, which fits the maps further up.
    Add("%s %s, fragment.texcoord[%u], texture[%u], 2D", projective ? "TXP" : "TEX", result,
        std::min(unit, 3u), unit);
}

void GenericFragmentProgram::ReadMapAtBaseUV(const char* result, uint32_t unit) {
    Add("%s %s, rBaseUV, texture[%u], 2D", m_config.bBaseProjective ? "TXP" : "TEX", result, unit);
}

void GenericFragmentProgram::WriteTangentFrame() {
    Add("NRM rNormal.xyz, vNormal.xyz");
    Add("NRM rTangent.xyz, vTangent.xyz");
    Add("XPD rBitangent, rTangent, rNormal");
    Add("MUL rBitangent, rBitangent, vTangent.w");
}

void GenericFragmentProgram::WriteDistortion() {
    // The y of the parameters is the negative intensity, so both coordinates move by the same.
    ReadMap("rEffect", m_effectUnit, m_config.bEffectProjective);
    Add("SUB rEffect.xy, rEffect, rEffect.yxzw");
    Add("MAD rBaseUV.xy, rEffect, uFPEffectParams, rBaseUV");
}

void GenericFragmentProgram::WriteParallax() {
    // The view in tangent space.
    Add("DP3 rMap.x, rTangent, -vEyePos");
    Add("DP3 rMap.y, rBitangent, vEyePos");
    Add("DP3 rMap.z, rNormal, vEyePos");
    Add("NRM rMap.xyz, rMap.xyz");
    // The height, with its middle at 0.
    ReadMap("rEffect", m_effectUnit, m_config.bEffectProjective);
    Add("MUL rTmp.x, uFPEffectParams.y, 0.5");
    Add("MAD rTmp.x, rEffect.x, uFPEffectParams.x, rTmp.x");
    Add("MAD rBaseUV.xy, rMap, rTmp.x, rBaseUV");
}

void GenericFragmentProgram::WriteEffect() {
    ReadMap("rEffect", m_effectUnit, m_config.bEffectProjective);
    if (m_config.bEffectByBaseAlpha) WeightEffect("rOut.a");
    if (m_config.bEffectIntensity) WeightEffect("uFPEffectParams.x");
    switch (m_config.nEffectType) {
        case FPUConfig::kModulate:
            Add("MUL rOut.rgb, rOut, rEffect");
            break;
        case FPUConfig::kMixByVertexAlpha:
            Add("LRP rOut.rgb, vColor.a, rOut, rEffect");
            break;
        case FPUConfig::kMixByEffectAlpha:
            Add("LRP rOut.rgb, rEffect.a, rEffect, rOut");
            break;
        case FPUConfig::kAdd:
            Add("ADD rOut.rgb, rOut, rEffect");
            break;
        case FPUConfig::kMask:
        case FPUConfig::kOverlay:
            Add("MUL rOut.a, rOut.a, rEffect.a");
            break;
    }
}

void GenericFragmentProgram::WeightEffect(const char* weight) {
    // Weight 0 leaves a map that changes nothing.
    switch (m_config.nEffectType) {
        case FPUConfig::kModulate:
        case FPUConfig::kMask:
            Add("LRP rEffect, %s, rEffect, uFPConstantWhite", weight);
            break;
        case FPUConfig::kMixByVertexAlpha:
            Add("LRP rEffect, %s, rEffect, rOut", weight);
            break;
        case FPUConfig::kMixByEffectAlpha:
            Add("MUL rEffect.a, rEffect.a, %s", weight);
            break;
        case FPUConfig::kAdd:
        case FPUConfig::kBurst:
            Add("MUL rEffect, rEffect, %s", weight);
            break;
    }
}

void GenericFragmentProgram::WriteNormal() {
    if (!m_hasNormalMap) {
        if (!m_hasTangentFrame) Add("NRM rNormal.xyz, vNormal.xyz");
        return;
    }
    if (m_config.bNormalMapBaseUV)
        ReadMapAtBaseUV("rMap", m_normalUnit);
    else
        ReadMap("rMap", m_normalUnit);
    if (m_config.bNormalMap2Ch) Add("MOV rMap.x, rMap.a");
    Add("MAD rMap, rMap, 2.0, -1.0");
    if (m_config.bNormalMap2Ch) {
        Add("MUL rTmp.x, rMap.x, rMap.x");
        Add("MAD rTmp.x, rMap.y, rMap.y, rTmp.x");
        Add("SUB_SAT rTmp.x, 1.0, rTmp.x");
        // The square root; never of 0, whose inverse is none.
        Add("MAX rTmp.x, rTmp.x, 0.0001");
        Add("RSQ rTmp.y, rTmp.x");
        Add("MUL rMap.z, rTmp.x, rTmp.y");
    }
    if (m_config.bNormalIntensity) Add("LRP rMap.xyz, uFPEffectParams.w, rMap, uFPConstantFlat");
    Add("NRM rMap.xyz, rMap.xyz");

    // From tangent space to eye space.
    Add("MUL rNormal.xyz, rNormal, rMap.z");
    Add("MAD rNormal.xyz, rTangent, rMap.x, rNormal");
    Add("MAD rNormal.xyz, rBitangent, rMap.y, rNormal");
}

void GenericFragmentProgram::WriteFresnel() {
    Add("DP3_SAT rFresnel.x, rNormal, uFPConstantFlat");
    Add("SUB_SAT rFresnel.x, 1.0, rFresnel.x");
    Add("MUL rFresnel.x, rFresnel.x, rFresnel.x");
    Add("MUL rFresnel.y, rFresnel.x, uFPFresnel.w");
    Add("LRP rOut.rgb, rFresnel.y, uFPFresnel, rOut");
}

void GenericFragmentProgram::WriteLight() {
    if (m_lights == 0 && !m_config.bVertexColor && !m_config.bLightMap) return;
    Add("MOV rSum, %s", m_config.bVertexColor ? "vColor" : m_lights > 0 ? "uFPAlphaParams.z" : "0.0");

    const char* specular = "uFPSpecular";
    if (m_lights > 0 && m_config.bSpecular && m_config.bSpecularMap) {
        specular = "rMap";
        if (m_config.bSpecularMapBaseUV)
            ReadMapAtBaseUV(specular, m_specularUnit);
        else
            ReadMap(specular, m_specularUnit);
        Add("MUL rMap, rMap, uFPSpecular");
    }
    for (uint32_t light = 0; light < m_lights; ++light) {
        AddLightFactors("uFP", light, light >= m_config.nDirLights, "vEyePos", m_config.bSpecular);
        if (m_config.bSteppedLighting) Add("SGE rTmp.x, rTmp.x, 0.01");
        Add("MAD_SAT rSum.rgb, uFPLight%uColor, rTmp.x, rSum", light);
        if (!m_config.bSpecular) continue;
        if (m_config.bSteppedLighting) Add("SGE rTmp.y, rTmp.y, 0.01");
        Add("MAD_SAT rSum.rgb, %s, rTmp.y, rSum", specular);
    }
    if (m_config.bLightMap) {
        ReadMap("rMap", 0);
        Add("ADD_SAT rSum.rgb, rSum, rMap");
    }
    Add("MUL rOut.rgb, rOut, rSum");
}

void GenericFragmentProgram::WriteAlpha() {
    if (m_config.bEffectByBaseAlpha)
        Add("MOV rOut.a, uFPAlphaParams.w");
    else
        Add("MUL rOut.a, rOut.a, uFPAlphaParams.w");
    if (m_config.bFresnelAlphaInverse)
        Add("LRP rOut.a, rFresnel.x, 0.01, rOut.a");
    else if (m_config.bFresnelAlpha)
        Add("LRP rOut.a, rFresnel.x, rOut.a, 0.01");
    if (m_config.bAlphaTest) Add("DSC rOut.a, uFPAlphaParams.x");
}

void GenericFragmentProgram::WriteOutput() {
    // Light of one half shows a map as it is; more makes it brighter.
    Add("MUL_SAT rOut.rgb, rOut, 2.0");
    if (m_config.nEffectType == FPUConfig::kOverlay) Add("LRP rOut.rgb, rOut.a, rOut, rEffect");
    if (m_config.bFog) {
        Add("MUL rTmp.x, -vEyePos.w, uFPFogParams.w");
        Add("EX2 rTmp.x, rTmp.x");
        Add("LRP rOut.rgb, rTmp.x, rOut, uFPFogParams");
    }
    Add("MOV result.color, rOut");
}

}  // namespace Corvane::EngineCore
