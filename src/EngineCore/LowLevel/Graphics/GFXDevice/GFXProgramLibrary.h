#pragma once

#include "EngineCore/LowLevel/Core/String.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXCapabilities.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXPrograms.h"

namespace Corvane::EngineCore {

/// The shader programs of the device: made on first use, from identifiers that tell what they must do.
class GFXProgramLibrary {
public:
    /// Of the device, whose context is current whenever a program is made.
    explicit GFXProgramLibrary(const GFXCapabilities& capabilities) : m_capabilities(capabilities) {}
    GFXProgramLibrary(const GFXProgramLibrary&) = delete;
    GFXProgramLibrary& operator=(const GFXProgramLibrary&) = delete;

    /// 0 on a device without programs.
    uint32_t GetGenericVertexProgramID(const VPUConfig& config) const;
    uint32_t GetGenericFragmentProgramID(const FPUConfig& config) const;
    /// Make a pair the current context's program, after building what is missing.
    bool SetupSpecialLinkedProgram(uint32_t vertexID, uint32_t fragmentID);
    bool SetupGenericLinkedProgram(uint32_t vertexID, uint32_t fragmentID);
    /// Forgets every program; the next draws make them again.
    void ReloadShaders();
    /// Writes the text of every program that compiles below the work path.
    void EnableShadersDumping(bool enable) { m_dumpShaders = enable; }

    bool CreateGenericVertexProgram(uint32_t id);
    bool CreateSpecialVertexProgram(uint32_t id);
    bool CreateGenericFragmentProgram(uint32_t id);
    bool CreateSpecialFragmentProgram(uint32_t id);

    // Texts of the programs, in GLSL or, for `ProgramTranslator`, in the ARB assembly language. Empty when
    // there is none.

    static String GenSpecialVertexProgramString_GLSL(uint32_t id);
    static String GenSpecialFragmentProgramString_GLSL(uint32_t id);
    /// `matrixCount` becomes the number of joints that fit in, with the other uniforms, when the program
    /// skins.
    static String GenGenericVertexProgramString_ARBVP(uint32_t id, uint32_t uniformVectors,
                                                      uint16_t& matrixCount);
    /// Only for programs that are used so much that they are written by hand.
    static String GenGenericFragmentProgramString_GLSL(uint32_t id);
    static String GenGenericFragmentProgramString_ARBFP(uint32_t id);

private:
    /// The text of a generic program, with what else its identifier may ask for.
    static String AddShadowToVertexProgram(uint32_t id, const String& text);
    static String AddCutToFragmentProgram(uint32_t id, const String& text);
    static String AddShadowToFragmentProgram(uint32_t id, const String& text);
    void DumpProgramToFile(uint32_t id, const char* text, bool special, bool fragment) const;

    const GFXCapabilities& m_capabilities;
    bool m_dumpShaders = false;
    ProgramCache m_genericPrograms;
    ProgramCache m_specialPrograms;
};

}  // namespace Corvane::EngineCore
