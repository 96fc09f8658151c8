#include "EngineCore/LowLevel/Graphics/GFXDevice/GLES2/GenericVertexProgram.h"

#include <algorithm>
#include <cstdio>

namespace Corvane::EngineCore {

GenericVertexProgram::GenericVertexProgram(const VPUConfig& config, uint32_t uniformVectors)
    : m_config(config),
      m_lights(config.nDirLights + config.nPointLights),
      m_isLit(m_lights > 0 && !config.bPixelLighting),
      m_passesNormal(config.bPixelLighting || config.bTangentSpace || config.bNormalOut || config.bShadow),
      m_needsNormal(m_isLit || m_passesNormal || Generates(VPUConfig::kSphereMap)),
      m_needsEyePos(config.nPointLights > 0 || config.bTangentSpace || config.bEyePosOut || config.bShadow ||
                    Generates(VPUConfig::kSphereMap) || Generates(VPUConfig::kEyeLinear)),
      m_freeUniforms(uniformVectors) {
    Add("!!ARBvp1.0");
    DeclareInputs();
    DeclareUniforms();
    DeclareOutputs();
    DeclareTemporaries();

    if (config.nSkinWeights > 0) {
        m_position = WriteSkin("rSkinnedPosition", "DP4", "aPosition");
        m_normal = WriteSkin("rSkinnedNormal", "DP3", "aNormal");
        if (config.bTangentSpace) m_tangent = WriteSkin("rSkinnedTangent", "DP3", "aTangent");
    }
    WritePositions();
    if (m_needsNormal) WriteNormals();
    if (config.bFog) WriteFog();
    WriteColor();
    for (uint32_t stage = 0; stage < kStages; ++stage) WriteTexCoord(stage);
    Add("END");
}

bool GenericVertexProgram::Generates(VPUConfig::TexGenMode mode) const {
    const uint8_t* modes = m_config.aTexGenMode;
    return std::find(modes, modes + kStages, mode) != modes + kStages;
}

void GenericVertexProgram::DeclareInputs() {
    for (const char* name : {"aPosition", "aNormal", "aTexCoord0"}) Add("ATTRIB %s", name);
    if (m_config.bLightMapUV) Add("ATTRIB aLmpCoord");
    if (m_config.bSecondUV) Add("ATTRIB aTexCoord1");
    if (m_config.bVertexColor || m_config.bVertexAlpha) Add("ATTRIB aColor");
    if (m_config.bTangentSpace) Add("ATTRIB aTangent");
    if (m_config.nSkinWeights > 0) {
        Add("ATTRIB aWeight");
        Add("ATTRIB aMatrix");
    }
}

void GenericVertexProgram::DeclareUniforms() {
    const uint32_t rows = m_needsEyePos ? 11 : m_needsNormal ? 7 : 4;
    Add("PARAM uVPMatrices[%u]", rows);
    m_freeUniforms -= std::min(rows, m_freeUniforms);
    if (m_config.bFog && m_config.bHeightFog) {
        DeclareUniform("uVPModelMatrixRow1");
        DeclareUniform("uVPHeightFogParams");
    }
    DeclareUniform("uVPEmissive");
    constexpr uint32_t kShadowUniforms = 4;
    if (m_config.bShadow) m_freeUniforms -= std::min(kShadowUniforms, m_freeUniforms);
    if (m_isLit) DeclareLightUniforms();

    for (uint32_t stage = 0; stage < kStages; ++stage) {
        static constexpr uint32_t kRows[] = {0, 0, 2, 4};
        const uint32_t rows = kRows[m_config.aTexGenMode[stage]];
        for (uint32_t row = 0; row < rows; ++row) DeclareUniform("uVPTexGen%uRow%u", stage, row);
        if (!m_config.aTexMatrix[stage]) continue;
        for (uint32_t row = 0; row < 2; ++row) DeclareUniform("uVPTexMod%uRow%u", stage, row);
    }

    if (m_config.nSkinWeights == 0) return;
    // The joints take what is left.
    m_matrixCount = uint16_t(std::clamp(m_freeUniforms / 3, 1u, kMaxMatrices));
    Add("PARAM mMat[%u]", 3 * m_matrixCount);
}

void GenericVertexProgram::DeclareUniform(const char* format, uint32_t first, uint32_t second) {
    char name[32];
    std::snprintf(name, sizeof name, format, first, second);
    Add("PARAM %s", name);
    if (m_freeUniforms > 0) --m_freeUniforms;
}

void GenericVertexProgram::DeclareLightUniforms() {
    if (!m_config.bNoSpecular) DeclareUniform("uVPSpecular");
    for (uint32_t light = 0; light < m_lights; ++light) {
        DeclareUniform("uVPLight%uColor", light);
        if (light >= m_config.nDirLights) {
            DeclareUniform("uVPLight%uPos", light);
            continue;
        }
        DeclareUniform("uVPLight%uDir", light);
        if (!m_config.bNoSpecular) DeclareUniform("uVPLight%uHalf", light);
    }
}

void GenericVertexProgram::DeclareOutputs() {
    Add("OUTPUT vColor");
    if (m_passesNormal) Add("OUTPUT vNormal");
    if (m_config.bTangentSpace) Add("OUTPUT vTangent");
    if (m_needsEyePos || m_config.bFog) Add("OUTPUT vEyePos");
    for (uint32_t stage = 0; stage < kStages; ++stage) Add("OUTPUT vTexCoord%u", stage);
}

void GenericVertexProgram::DeclareTemporaries() {
    DeclareLightTemporaries();
    for (const char* name : {"rEyePos", "rClipPos", "rColor", "rTexCoord"}) Add("TEMP %s", name);
    if (m_config.nSkinWeights == 0) return;
    for (const char* name : {"rSkinnedPosition", "rSkinnedNormal", "rSkinnedTangent"}) Add("TEMP %s", name);
    Add("ADDRESS rMatrix");
}

void GenericVertexProgram::Transform(const char* result, Matrix matrix, uint32_t count, const char* vector) {
    // Directions have no fourth component.
    const char* const dotProduct = count == 3 ? "DP3" : "DP4";
    for (uint32_t row = 0; row < count; ++row) {
        Add("%s %s.%c, uVPMatrices[%u], %s", dotProduct, result, "xyzw"[row], matrix + row, vector);
    }
}

void GenericVertexProgram::GenerateTexCoord(uint32_t stage, uint32_t count, const char* vector) {
    for (uint32_t row = 0; row < count; ++row) {
        Add("DP4 rTexCoord.%c, uVPTexGen%uRow%u, %s", "xyzw"[row], stage, row, vector);
    }
}

const char* GenericVertexProgram::WriteSkin(const char* result, const char* dotProduct, const char* source) {
    Add("MOV %s, %s", result, source);
    Add("MOV %s.xyz, 0.0", result);
    for (uint32_t weight = 0; weight < std::min<uint32_t>(m_config.nSkinWeights, 4); ++weight) {
        const char component = "xyzw"[weight];
        Add("MUL rTmp.x, aMatrix.%c, 3.0", component);
        Add("ARL rMatrix.x, rTmp.x");
        for (uint32_t row = 0; row < 3; ++row) {
            Add("%s rTmp.%c, mMat[rMatrix.x + %u], %s", dotProduct, "xyz"[row], row, source);
        }
        Add("MAD %s.xyz, rTmp, aWeight.%c, %s", result, component, result);
    }
    return result;
}

void GenericVertexProgram::WritePositions() {
    Transform("rClipPos", kModelViewProj, 4, m_position);
    Add("MOV result.position, rClipPos");
    if (!m_needsEyePos) return;
    Transform("rEyePos", kModelView, 4, m_position);
    Add("MOV vEyePos, rEyePos");
}

void GenericVertexProgram::WriteNormals() {
    Transform("rNormal", kModelViewIT, 3, m_normal);
    Add("NRM rNormal.xyz, rNormal.xyz");
    if (m_passesNormal) Add("MOV vNormal, rNormal");
    if (!m_config.bTangentSpace) return;
    Transform("vTangent", kModelView, 3, m_tangent);
    // The side of the third axis, which changes with a mirrored map as well as with a mirrored object.
    Add("XPD rTmp, uVPMatrices[%u], uVPMatrices[%u]", kModelView, kModelView + 1);
    Add("DP3 rTmp.x, rTmp, uVPMatrices[%u]", kModelView + 2);
    Add("MUL rTmp.x, rTmp.x, %s.w", m_tangent);
    Add("SGE rTmp.x, rTmp.x, 0.0");
    Add("MAD vTangent.w, rTmp.x, 2.0, -1.0");
}

void GenericVertexProgram::WriteFog() {
    // Not in a varying of its own: many GPUs have eight, and the others may all be in use.
    if (!m_config.bHeightFog) {
        Add("MOV vEyePos.w, rClipPos.w");
        return;
    }
    Add("DP4 rTmp.x, uVPModelMatrixRow1, %s", m_position);
    Add("SUB rTmp.x, uVPHeightFogParams.x, rTmp.x");
    Add("MAX vEyePos.w, rTmp.x, 0.0");
}

void GenericVertexProgram::WriteColor() {
    Add("MOV rColor, %s", m_config.bVertexColor ? "aColor" : "uVPEmissive");
    for (uint32_t light = 0; m_isLit && light < m_lights; ++light) {
        AddLightFactors("uVP", light, light >= m_config.nDirLights, "rEyePos", !m_config.bNoSpecular);
        Add("MAD rColor.xyz, uVPLight%uColor, rTmp.x, rColor", light);
        if (!m_config.bNoSpecular) Add("MAD rColor.xyz, uVPSpecular, rTmp.y, rColor");
    }
    Add("MOV rColor.w, %s", m_config.bVertexAlpha ? "aColor.w" : "1.0");
    Add("MOV vColor, rColor");
}

void GenericVertexProgram::WriteTexCoord(uint32_t stage) {
    const char* coordinates = "rTexCoord";
    switch (m_config.aTexGenMode[stage]) {
        case VPUConfig::kVertexSet:
            coordinates = GetVertexSet(stage);
            break;
        case VPUConfig::kSphereMap:
            WriteSphereMapCoord();
            break;
        case VPUConfig::kObjectLinear:
            Add("MOV rTexCoord.z, 0.0");
            Add("MOV rTexCoord.w, 1.0");
            GenerateTexCoord(stage, 2, m_position);
            break;
        case VPUConfig::kEyeLinear:
            GenerateTexCoord(stage, 4, "rEyePos");
            break;
    }
    Add("MOV vTexCoord%u, %s", stage, coordinates);
    if (!m_config.aTexMatrix[stage]) return;
    Add("DP4 vTexCoord%u.x, uVPTexMod%uRow0, %s", stage, stage, coordinates);
    Add("DP4 vTexCoord%u.y, uVPTexMod%uRow1, %s", stage, stage, coordinates);
}

void GenericVertexProgram::WriteSphereMapCoord() {
    // The view is reflected: r = e - 2 (n.e) n.
    Add("NRM rTmp.xyz, rEyePos.xyz");
    Add("DP3 rTmp.w, rNormal, rTmp");
    Add("MUL rTmp.w, rTmp.w, -2.0");
    Add("MAD rTmp.xyz, rNormal, rTmp.w, rTmp");
    // Then x and y of r + (0, 0, 1), at unit length, go from -1..1 to 0..1.
    Add("ADD rTmp.z, rTmp.z, 1.0");
    Add("NRM rTmp.xyz, rTmp.xyz");
    Add("MAD rTexCoord.xy, rTmp, 0.5, 0.5");
    Add("MOV rTexCoord.z, 0.0");
    Add("MOV rTexCoord.w, 1.0");
}

const char* GenericVertexProgram::GetVertexSet(uint32_t stage) const {
    if (m_config.bLightMapUV && stage == 0) return "aLmpCoord";
    // The second set is for the map behind the base map.
    if (m_config.bSecondUV && stage == (m_config.bLightMapUV ? 2 : 1)) return "aTexCoord1";
    return "aTexCoord0";
}

}  // namespace Corvane::EngineCore
