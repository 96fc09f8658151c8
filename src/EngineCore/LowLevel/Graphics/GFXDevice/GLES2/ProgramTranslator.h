#pragma once

#include <string_view>

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/String.h"

namespace Corvane::EngineCore {

/// Turns a program in the ARB assembly language into GLSL ES, statement by statement. It knows the statements
/// that the generic programs are written in; any other one is passed over.
class ProgramTranslator {
public:
    /// Opens every fragment program: high precision is optional there.
    static const char* const kFragmentPrecision;

    static String Translate(const char* source);

private:
    explicit ProgramTranslator(const char* source);

    void DeclareInputs();
    void DeclareUniforms();
    void DeclareOutputs();
    void DeclareTemporaries();
    /// One declaration for each number at which the text mentions the binding.
    void DeclareMentioned(std::string_view binding, const char* declaration);
    void AddInstruction(std::string_view statement);

    bool m_isFragmentProgram;
    Array<std::string_view> m_statements;
    String m_output;
};

}  // namespace Corvane::EngineCore
