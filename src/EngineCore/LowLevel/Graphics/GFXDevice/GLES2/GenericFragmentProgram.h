#pragma once

#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXPrograms.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GLES2/ProgramWriter.h"

namespace Corvane::EngineCore {

/// Writes the fragment program that serves a configuration.
class GenericFragmentProgram : public ProgramWriter {
public:
    explicit GenericFragmentProgram(const FPUConfig& config);

private:
    void AssignUnits();
    void DeclareInputs();
    void DeclareUniforms();
    void DeclareTemporaries();

    void ReadMap(const char* result, uint32_t unit, bool projective = false);
    void ReadMapAtBaseUV(const char* result, uint32_t unit);
    void WriteTangentFrame();
    void WriteDistortion();
    void WriteParallax();
    void WriteEffect();
    void WeightEffect(const char* weight);
    void WriteNormal();
    void WriteFresnel();
    void WriteLight();
    void WriteAlpha();
    void WriteOutput();

    const FPUConfig m_config;
    const uint32_t m_lights;
    const bool m_hasFresnel;
    const bool m_hasNormalMap;
    const bool m_hasTangentFrame;
    /// The effect map moves the coordinates of the base map.
    const bool m_displacesBase;
    const bool m_hasEffectMap;

    uint32_t m_baseUnit = 0;
    uint32_t m_effectUnit = 0;
    uint32_t m_normalUnit = 0;
    uint32_t m_specularUnit = 0;
};

}  // namespace Corvane::EngineCore
