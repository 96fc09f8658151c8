#include "EngineCore/LowLevel/Graphics/GFXDevice/GLES2/ProgramWriter.h"

#include <cstdarg>
#include <cstdio>

namespace Corvane::EngineCore {

void ProgramWriter::Add(const char* format, ...) {
    char statement[256];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(statement, sizeof statement, format, arguments);
    va_end(arguments);
    m_text += statement;
    m_text += ";\n";
}

void ProgramWriter::DeclareLightTemporaries() {
    for (const char* name : {"rNormal", "rTmp", "rLight", "rHalf"}) Add("TEMP %s", name);
}

void ProgramWriter::AddLightFactors(const char* prefix, uint32_t light, bool isPointLight,
                                    const char* eyePosition, bool specular) {
    if (isPointLight) {
        Add("SUB rLight.xyz, %sLight%uPos, %s", prefix, light, eyePosition);
        // Divided by the range before it is squared, to stay within medium precision.
        Add("MUL rHalf.xyz, rLight, %sLight%uPos.w", prefix, light);
        Add("DP3 rTmp.z, rHalf, rHalf");
        Add("SUB_SAT rTmp.z, 1.0, rTmp.z");
        Add("NRM rLight.xyz, rLight.xyz");
    } else {
        Add("MOV rLight, %sLight%uDir", prefix, light);
    }
    Add("DP3_SAT rTmp.x, rNormal, rLight");
    if (isPointLight) Add("MUL rTmp.x, rTmp.x, rTmp.z");
    if (!specular) return;

    if (isPointLight) {
        Add("NRM rHalf.xyz, %s.xyz", eyePosition);
        Add("SUB rHalf.xyz, rLight, rHalf");
        Add("NRM rHalf.xyz, rHalf.xyz");
    } else {
        Add("MOV rHalf, %sLight%uHalf", prefix, light);
    }
    Add("DP3_SAT rTmp.y, rNormal, rHalf");
    Add("POW rTmp.y, rTmp.y, %sSpecular.w", prefix);
    if (isPointLight) Add("MUL rTmp.y, rTmp.y, rTmp.z");
}

}  // namespace Corvane::EngineCore
