#include "EngineCore/LowLevel/Graphics/GFXDevice/GLES2/ProgramTranslator.h"

namespace Corvane::EngineCore {

namespace {

constexpr uint32_t kMaxOperands = 4;

/// In the expressions, "%0" is the destination and "%1" to "%3" are the sources.
struct Instruction {
    std::string_view name;
    const char* expression;
    /// With the suffix "_SAT"; null for the expression clamped to 0..1.
    const char* saturated = nullptr;
};

constexpr Instruction kInstructions[] = {
    {"MOV", "%1"},
    {"ADD", "%1 + %2", "min(%1 + %2, 1.0)"},
    {"SUB", "%1 - %2"},
    {"MUL", "%1 * %2", "min(%1 * %2, 1.0)"},
    {"MAD", "%1 * %2 + %3", "min(%1 * %2 + %3, 1.0)"},
    {"DP3", "dot(vec3(%1), vec3(%2))", "max(dot(vec3(%1), vec3(%2)), 0.0)"},
    {"DP4", "dot(%1, %2)"},
    {"ABS", "abs(%1)"},
    {"MAX", "max(%1, %2)"},
    {"MIN", "min(%1, %2)"},
    {"FRC", "fract(%1)"},
    {"POW", "pow(%1, %2)"},
    {"RSQ", "inversesqrt(%1)", "min(inversesqrt(%1), 1.0)"},
    {"RCP", "1.0 / %1"},
    {"XPD", "vec4(cross(vec3(%1), vec3(%2)), 0.0)"},
    {"LRP", "mix(%3, %2, %1)"},
    {"SGE", "step(%2, %1)", "step(%2, %1)"},
    {"SLT", "(%1<%2)?1.0:0.0", "(%1<%2)?1.0:0.0"},
    {"EX2", "exp2(%1)"},
};

constexpr Instruction kTextureInstructions[] = {
    {"TEX", "texture2D(%2, vec2(%1))"},
    {"TXP", "texture2DProj(%2, vec4(%1))"},
};

/// Instructions that are no assignment of an expression. "DSC" and "NRM" are our own.
constexpr Instruction kStatements[] = {
    {"KIL", "if(%0<0.0) discard;\n"},
    {"DSC", "if(%0<=%1) discard;\n"},
    {"NRM", "%0 = normalize(%1);\n"},
    {"ARL", "%0 = int(%1);\n"},
};

struct Binding {
    std::string_view name;
    const char* glsl;
};

/// A name that ends with a bracket goes on with a number.
constexpr Binding kBindings[] = {
    {"result.position", "gl_Position"},
    {"result.color", "gl_FragColor"},
    {"fragment.texcoord[", "vTexCoord"},
    {"texture[", "uFPTexture"},
};

template <size_t Count>
const Instruction* Find(const Instruction (&instructions)[Count], std::string_view name) {
    for (const Instruction& instruction : instructions) {
        if (instruction.name == name) return &instruction;
    }
    return nullptr;
}

String& operator<<(String& text, std::string_view addition) {
    return text.AddData(uint32_t(addition.size()), addition.data());
}

std::string_view Trim(std::string_view text) {
    const size_t first = text.find_first_not_of(' ');
    if (first == text.npos) return {};
    return text.substr(first, text.find_last_not_of(' ') + 1 - first);
}

/// What is declared by a statement such as "PARAM uFPSpecular = program.local[3]".
std::string_view GetDeclaredName(std::string_view statement, std::string_view keyword) {
    const std::string_view declaration = Trim(statement.substr(keyword.size()));
    return declaration.substr(0, declaration.find_first_of(" ="));
}

void AddOperand(String& text, std::string_view operand) {
    for (const Binding& binding : kBindings) {
        if (!operand.starts_with(binding.name)) continue;
        text += binding.glsl;
        operand.remove_prefix(binding.name.size());
        const size_t bracket = binding.name.back() == '[' ? operand.find(']') : operand.npos;
        if (bracket == operand.npos) break;
        text << operand.substr(0, bracket);
        operand.remove_prefix(bracket + 1);
        break;
    }
    text << operand;
}

void AddExpression(String& text, const char* expression, const std::string_view (&operands)[kMaxOperands]) {
    for (const char* c = expression; *c; ++c) {
        if (*c == '%')
            AddOperand(text, operands[*++c - '0']);
        else
            text += *c;
    }
}

/// Components that the write mask of a destination selects; 0 without a mask.
uint32_t GetMaskSize(std::string_view destination) {
    const size_t dot = destination.rfind('.');
    if (dot == destination.npos || destination == "result.position" || destination == "result.color")
        return 0;
    return uint32_t(destination.size() - dot - 1);
}

}  // namespace

const char* const ProgramTranslator::kFragmentPrecision =
    "#ifdef GL_FRAGMENT_PRECISION_HIGH\n"
    "precision highp float;\n"
    "precision highp sampler2D;\n"
    "#else\n"
    "precision mediump float;\n"
    "precision mediump sampler2D;\n"
    "#endif\n";

String ProgramTranslator::Translate(const char* source) {
    ProgramTranslator translator(source);
    if (translator.m_isFragmentProgram) translator.m_output += kFragmentPrecision;
    translator.DeclareInputs();
    translator.DeclareUniforms();
    translator.DeclareOutputs();
    // A surface that is drawn by several programs, one after the other, has the same depth in all of them.
    if (!translator.m_isFragmentProgram) translator.m_output += "invariant gl_Position;\n";
    translator.m_output += "void main()\n{\n";
    translator.DeclareTemporaries();
    for (std::string_view statement : translator.m_statements) translator.AddInstruction(statement);
    translator.m_output += "}\n";
    return translator.m_output;
}

ProgramTranslator::ProgramTranslator(const char* source) {
    std::string_view rest = source;
    while (!rest.empty()) {
        const size_t length = std::min(rest.find_first_of(";\n"), rest.size());
        const std::string_view statement = Trim(rest.substr(0, length));
        if (!statement.empty()) m_statements.Add(statement);
        rest.remove_prefix(std::min(length + 1, rest.size()));
    }
    m_isFragmentProgram = !m_statements.IsEmpty() && m_statements[0] == "!!ARBfp1.0";
}

void ProgramTranslator::DeclareInputs() {
    for (std::string_view statement : m_statements) {
        if (!statement.starts_with("ATTRIB ")) continue;
        m_output += m_isFragmentProgram ? "varying vec4 " : "attribute vec4 ";
        m_output << GetDeclaredName(statement, "ATTRIB ") << ";\n";
    }
    if (m_isFragmentProgram) DeclareMentioned("fragment.texcoord[", "varying vec4 vTexCoord");
}

void ProgramTranslator::DeclareUniforms() {
    for (std::string_view statement : m_statements) {
        if (!statement.starts_with("PARAM ")) continue;
        const std::string_view name = GetDeclaredName(statement, "PARAM ");
        const size_t open = statement.find('{'), close = statement.find('}');
        if (name.find("Constant") == name.npos || open > close || close == statement.npos) {
            m_output << "uniform vec4 " << name << ";\n";
        } else {
            const std::string_view values = statement.substr(open + 1, close - open - 1);
            m_output << "const vec4 " << name << " = vec4(" << values << ");\n";
        }
    }
    if (m_isFragmentProgram) DeclareMentioned("texture[", "uniform lowp sampler2D uFPTexture");
}

void ProgramTranslator::DeclareOutputs() {
    for (std::string_view statement : m_statements) {
        if (!statement.starts_with("OUTPUT ")) continue;
        m_output << "varying vec4 " << GetDeclaredName(statement, "OUTPUT ") << ";\n";
    }
}

void ProgramTranslator::DeclareTemporaries() {
    for (std::string_view statement : m_statements) {
        if (statement.starts_with("TEMP ")) {
            m_output << "vec4 " << GetDeclaredName(statement, "TEMP ") << ";\n";
        } else if (statement.starts_with("ADDRESS ")) {
            m_output << "ivec4 " << GetDeclaredName(statement, "ADDRESS ") << ";\n";
        }
    }
}

void ProgramTranslator::DeclareMentioned(std::string_view binding, const char* declaration) {
    uint32_t declared = 0;
    for (std::string_view statement : m_statements) {
        const size_t position = statement.find(binding);
        if (position == statement.npos || statement.starts_with("ATTRIB ")) continue;
        const char number = statement[position + binding.size()];
        if (declared >> (number - '0') & 1) continue;
        declared |= 1u << (number - '0');
        m_output += declaration;
        m_output += number;
        m_output += ";\n";
    }
}

void ProgramTranslator::AddInstruction(std::string_view statement) {
    std::string_view name = statement.substr(0, statement.find(' '));
    std::string_view rest = statement.substr(name.size());
    if (rest.empty()) return;
    const bool saturate = name.ends_with("_SAT");
    if (saturate) name.remove_suffix(4);

    std::string_view operands[kMaxOperands];
    for (std::string_view& operand : operands) {
        const size_t length = std::min(rest.find(','), rest.size());
        operand = Trim(rest.substr(0, length));
        rest.remove_prefix(std::min(length + 1, rest.size()));
    }
    if (const Instruction* instruction = Find(kStatements, name)) {
        AddExpression(m_output, instruction->expression, operands);
        return;
    }

    const Instruction* texture = Find(kTextureInstructions, name);
    const Instruction* instruction = texture ? texture : Find(kInstructions, name);
    if (!instruction) return;

    // A mask takes the leading components of the expression.
    static constexpr const char* kCasts[] = {"vec4(", "float(", "vec2(", "vec3(", "vec4("};
    const uint32_t maskSize = GetMaskSize(operands[0]);
    const bool cast = !texture || (maskSize >= 1 && maskSize <= 3);
    const bool clamp = saturate && !instruction->saturated;
    AddOperand(m_output, operands[0]);
    m_output += " = ";
    if (cast) m_output += kCasts[std::min(maskSize, 4u)];
    if (clamp) m_output += "clamp(";
    AddExpression(m_output, saturate && !clamp ? instruction->saturated : instruction->expression, operands);
    if (clamp) m_output += ", 0.0, 1.0)";
    m_output += cast ? ");\n" : ";\n";
}

}  // namespace Corvane::EngineCore
