#pragma once

#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXPrograms.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GLES2/ProgramWriter.h"

namespace Corvane::EngineCore {

/// Writes the vertex program that serves a configuration.
class GenericVertexProgram : public ProgramWriter {
public:
    GenericVertexProgram(const VPUConfig& config, uint32_t uniformVectors);
    uint16_t GetMatrixCount() const { return m_matrixCount; }

private:
    /// Texture units beyond have no coordinates of their own.
    static constexpr uint32_t kStages = 4;
    static constexpr uint32_t kMaxMatrices = 64;
    /// Where a matrix begins among the rows that change with every object.
    enum Matrix : uint32_t { kModelViewProj = 0, kModelViewIT = 4, kModelView = 7 };

    bool Generates(VPUConfig::TexGenMode mode) const;

    void DeclareInputs();
    void DeclareUniforms();
    void DeclareUniform(const char* format, uint32_t first = 0, uint32_t second = 0);
    void DeclareLightUniforms();
    void DeclareOutputs();
    void DeclareTemporaries();

    /// Multiplies a vector by the first rows of a matrix.
    void Transform(const char* result, Matrix matrix, uint32_t count, const char* vector);
    /// Gives back the name of the result.
    const char* WriteSkin(const char* result, const char* dotProduct, const char* source);
    void WritePositions();
    void WriteNormals();
    void WriteFog();
    void WriteColor();
    void WriteTexCoord(uint32_t stage);
    void GenerateTexCoord(uint32_t stage, uint32_t count, const char* vector);
    void WriteSphereMapCoord();
    const char* GetVertexSet(uint32_t stage) const;

    const VPUConfig m_config;
    const uint32_t m_lights;
    const bool m_isLit;
    const bool m_passesNormal;
    const bool m_needsNormal;
    const bool m_needsEyePos;

    uint32_t m_freeUniforms;
    uint16_t m_matrixCount = 0;
    /// In the object's space.
    const char* m_position = "aPosition";
    const char* m_normal = "aNormal";
    const char* m_tangent = "aTangent";
};

}  // namespace Corvane::EngineCore
