#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXProgramLibrary.h"

#include <GLES2/gl2.h>

#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "EngineCore/LowLevel/Core/File.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDeviceContext.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GLES2/ProgramTranslator.h"

namespace Corvane::EngineCore {

namespace {

struct AttributeName {
    VertexAttribute::Slot slot;
    const char* name;
};

constexpr AttributeName kAttributeNames[] = {
    {VertexAttribute::kPosition, "aPosition"},   {VertexAttribute::kNormal, "aNormal"},
    {VertexAttribute::kColor, "aColor"},         {VertexAttribute::kTangent, "aTangent"},
    {VertexAttribute::kLmpCoord, "aLmpCoord"},   {VertexAttribute::kTexCoord0, "aTexCoord0"},
    {VertexAttribute::kTexCoord1, "aTexCoord1"}, {VertexAttribute::kWeight, "aWeight"},
    {VertexAttribute::kMatrix, "aMatrix"},
};

/// Builds a program once. A failure is kept too: it would only repeat itself, draw after draw.
template <typename Program, typename Build>
bool CreateProgram(IntegerHashTable<Program, Memory::kShaders>& programs, uint32_t id, Build build) {
    if (const Program* known = programs.Get(id)) return known->shader;
    if (!GFXDeviceContext::GetCurrent()) return false;
    Program program;
    build(program);
    return programs.Add(id, program) && program.shader;
}

/// What the GL has to say about a shader or a program.
template <typename GetParameter, typename GetLog>
String ReadInfoLog(uint32_t object, GetParameter getParameter, GetLog getLog) {
    GLint size = 0;
    getParameter(object, GL_INFO_LOG_LENGTH, &size);
    Array<char> text;
    if (size <= 1 || text.AddEmpty(size) == text.kNone) return String();
    getLog(object, size, nullptr, text.GetData());
    return String(text.GetData());
}

/// A shader object, or 0.
uint32_t CompileShader(GLenum type, const char* kind, const char* text) {
    const uint32_t shader = *text ? glCreateShader(type) : 0;
    if (!shader) return 0;
    glShaderSource(shader, 1, &text, nullptr);
    glCompileShader(shader);
    GLint compiled = GL_FALSE;
    glGetShaderiv(shader, GL_COMPILE_STATUS, &compiled);
    if (compiled) return shader;

    const String log = ReadInfoLog(shader, glGetShaderiv, glGetShaderInfoLog);
    if (!log.IsEmpty()) {
        Log::WarningF(Log::kRendering, "Error compiling %s shader : %s", kind, log.GetText());
        Log::WarningF(Log::kRendering, "Shader source :\n%s", text);
    }
    glDeleteShader(shader);
    return 0;
}

/// A program object, or 0.
uint32_t LinkShaders(uint32_t vertexShader, uint32_t fragmentShader) {
    const uint32_t program = glCreateProgram();
    if (!program) return 0;
    glAttachShader(program, vertexShader);
    glAttachShader(program, fragmentShader);
    for (const AttributeName& attribute : kAttributeNames) {
        glBindAttribLocation(program, attribute.slot, attribute.name);
    }
    glLinkProgram(program);
    GLint linked = GL_FALSE;
    glGetProgramiv(program, GL_LINK_STATUS, &linked);
    if (linked) return program;

    const String log = ReadInfoLog(program, glGetProgramiv, glGetProgramInfoLog);
    if (!log.IsEmpty()) Log::WarningF(Log::kRendering, "Error linking program : %s", log.GetText());
    glDeleteProgram(program);
    return 0;
}

template <size_t Count>
void FindUniforms(uint32_t program, const char* const (&names)[Count], int32_t (&locations)[Count]) {
    for (size_t i = 0; i < Count; ++i) locations[i] = glGetUniformLocation(program, names[i]);
}

/// Null when the pair does not link.
LinkedProgram* CreateLinkedProgram(uint32_t vertexShader, uint32_t fragmentShader) {
    const uint32_t program = LinkShaders(vertexShader, fragmentShader);
    LinkedProgram* const linked = program ? new LinkedProgram : nullptr;
    if (!linked) return nullptr;
    linked->program = program;
    FindUniforms(program, GFXDeviceContext::aVertexProgramConstantNameFromSemantic, linked->vertexLocations);
    FindUniforms(program, GFXDeviceContext::aFragmentProgramConstantNameFromSemantic,
                 linked->fragmentLocations);
    FindUniforms(program, GFXDeviceContext::aFragmentProgramSamplerNameFromSemantic,
                 linked->samplerLocations);
    return linked;
}

/// The pair's shaders must be there.
bool CreateLinkedProgram(ProgramCache& cache, uint64_t key, const char* kind) {
    if (LinkedProgram* const* known = cache.linkedPrograms.Get(key)) return *known;
    const uint32_t vertexID = uint32_t(key), fragmentID = uint32_t(key >> 32);
    const VertexProgram* const vertexProgram = cache.vertexPrograms.Get(vertexID);
    const FragmentProgram* const fragmentProgram = cache.fragmentPrograms.Get(fragmentID);
    if (!vertexProgram || !vertexProgram->shader || !fragmentProgram || !fragmentProgram->shader)
        return false;

    LinkedProgram* const linked = CreateLinkedProgram(vertexProgram->shader, fragmentProgram->shader);
    cache.linkedPrograms.Add(key, linked);
    if (!linked) return false;
    GLint uniforms = 0;
    glGetProgramiv(linked->program, GL_ACTIVE_UNIFORMS, &uniforms);
    Log::MessageF(Log::kRendering, "Created %s linked program %d : %#.8x - %#.8x (%d uniforms)", kind,
                  int(linked->program), fragmentID, vertexID, uniforms);
    return true;
}

/// Hands the current context a pair, which `build` makes when it is asked for the first time.
template <typename Build>
bool SelectProgram(const ProgramCache& cache, uint64_t key, Build build) {
    GFXDeviceContext* const context = GFXDeviceContext::GetCurrent();
    if (!context) return false;
    LinkedProgram* const* linked = cache.linkedPrograms.Get(key);
    if (!linked && build()) linked = cache.linkedPrograms.Get(key);
    context->linkedProgram = linked ? *linked : nullptr;
    return context->linkedProgram;
}

}  // namespace

uint32_t GFXProgramLibrary::GetGenericVertexProgramID(const VPUConfig& config) const {
    return m_capabilities.vertexPrograms ? config.Pack() : 0;
}

uint32_t GFXProgramLibrary::GetGenericFragmentProgramID(const FPUConfig& config) const {
    return m_capabilities.fragmentPrograms ? config.Pack() : 0;
}

bool GFXProgramLibrary::CreateGenericVertexProgram(uint32_t id) {
    return CreateProgram(m_genericPrograms.vertexPrograms, id, [&](VertexProgram& program) {
        uint16_t matrixCount;
        const String source =
            GenGenericVertexProgramString_ARBVP(id, m_capabilities.vertexUniformVectors, matrixCount);
        const String text = AddShadowToVertexProgram(id, ProgramTranslator::Translate(source.GetText()));
        program.shader = CompileShader(GL_VERTEX_SHADER, "vertex", text.GetText());
        if (!program.shader) return;
        program.matrixCount = matrixCount;
        Log::MessageF(Log::kRendering, "Created generic vertex program %d : %#.8x (Mat:%d)",
                      int(program.shader), id, matrixCount);
        DumpProgramToFile(id, text.GetText(), false, false);
    });
}

bool GFXProgramLibrary::CreateSpecialVertexProgram(uint32_t id) {
    return CreateProgram(m_specialPrograms.vertexPrograms, id, [&](VertexProgram& program) {
        const String text = GenSpecialVertexProgramString_GLSL(id);
        program.shader = CompileShader(GL_VERTEX_SHADER, "vertex", text.GetText());
        if (!program.shader) return;
        Log::MessageF(Log::kRendering, "Created special vertex program %d : %#.8x", int(program.shader), id);
        DumpProgramToFile(id, text.GetText(), true, false);
    });
}

bool GFXProgramLibrary::CreateGenericFragmentProgram(uint32_t id) {
    return CreateProgram(m_genericPrograms.fragmentPrograms, id, [&](FragmentProgram& program) {
        String text = GenGenericFragmentProgramString_GLSL(id);
        if (text.IsEmpty()) {
            text = ProgramTranslator::Translate(GenGenericFragmentProgramString_ARBFP(id).GetText());
        }
        text = AddShadowToFragmentProgram(id, AddCutToFragmentProgram(id, text));
        program.shader = CompileShader(GL_FRAGMENT_SHADER, "fragment", text.GetText());
        if (!program.shader) return;
        Log::MessageF(Log::kRendering, "Created generic fragment program %d : %#.8x", int(program.shader),
                      id);
        DumpProgramToFile(id, text.GetText(), false, true);
    });
}

bool GFXProgramLibrary::CreateSpecialFragmentProgram(uint32_t id) {
    return CreateProgram(m_specialPrograms.fragmentPrograms, id, [&](FragmentProgram& program) {
        const String text = GenSpecialFragmentProgramString_GLSL(id);
        program.shader = CompileShader(GL_FRAGMENT_SHADER, "fragment", text.GetText());
        if (!program.shader) return;
        Log::MessageF(Log::kRendering, "Created special fragment program %d : %#.8x", int(program.shader),
                      id);
        DumpProgramToFile(id, text.GetText(), true, true);
    });
}

void GFXProgramLibrary::ReloadShaders() {
    if (GFXDeviceContext* context = GFXDeviceContext::GetCurrent()) context->linkedProgram = nullptr;
    for (ProgramCache* cache : {&m_genericPrograms, &m_specialPrograms}) {
        for (LinkedProgram* linked : cache->linkedPrograms.GetValues()) {
            if (linked) glDeleteProgram(linked->program);
            delete linked;
        }
        for (const VertexProgram& program : cache->vertexPrograms.GetValues()) glDeleteShader(program.shader);
        for (const FragmentProgram& program : cache->fragmentPrograms.GetValues())
            glDeleteShader(program.shader);
        *cache = {};
    }
}

bool GFXProgramLibrary::SetupSpecialLinkedProgram(uint32_t vertexID, uint32_t fragmentID) {
    const uint64_t key = LinkedProgram::GetKey(vertexID, fragmentID);
    return SelectProgram(m_specialPrograms, key, [&] {
        return CreateSpecialVertexProgram(vertexID) && CreateSpecialFragmentProgram(fragmentID) &&
               CreateLinkedProgram(m_specialPrograms, key, "special");
    });
}

bool GFXProgramLibrary::SetupGenericLinkedProgram(uint32_t vertexID, uint32_t fragmentID) {
    const uint64_t key = LinkedProgram::GetKey(vertexID, fragmentID);
    return SelectProgram(m_genericPrograms, key, [&] {
        return CreateGenericVertexProgram(vertexID) && CreateGenericFragmentProgram(fragmentID) &&
               CreateLinkedProgram(m_genericPrograms, key, "generic");
    });
}

void GFXProgramLibrary::DumpProgramToFile(uint32_t id, const char* text, bool special, bool fragment) const {
    if (!m_dumpShaders) return;
    String name;
    name.Format("Shaders/%c%c_%#.8x.txt", special ? 'S' : 'G', fragment ? 'F' : 'V', id);
    File file;
    file.OpenForSave(EngineEnvironment::Get().workPath + name, false);
    file << text;
    file.Close();
}

}  // namespace Corvane::EngineCore
