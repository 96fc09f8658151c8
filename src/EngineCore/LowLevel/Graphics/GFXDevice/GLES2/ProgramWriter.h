#pragma once

#include "EngineCore/LowLevel/Core/String.h"

namespace Corvane::EngineCore {

/// Writes a program for `ProgramTranslator`, statement by statement. Uniforms, inputs and outputs meet by
/// their names, so their declarations carry no bindings.
class ProgramWriter {
public:
    const String& GetText() const { return m_text; }

protected:
    /// Formats one statement.
    void Add(const char* format, ...) __attribute__((format(printf, 2, 3)));
    void DeclareLightTemporaries();
    /// How much of a light's colour the surface throws back: "rTmp.x" of the diffuse and, when asked for,
    /// "rTmp.y" of the specular one. Takes the surface's "rNormal"; the uniforms' names start with the
    /// prefix.
    void AddLightFactors(const char* prefix, uint32_t light, bool isPointLight, const char* eyePosition,
                         bool specular);

private:
    String m_text;
};

}  // namespace Corvane::EngineCore
