#include "tests/Support/GLCalls.h"

#include <GLES3/gl3.h>
#include <SDL_video.h>
#include <dlfcn.h>

namespace Corvane::Testing {

namespace {

int s_count = 0;
int s_programChangeCount = 0;
int s_swapCount = 0;
bool s_isSilent = false;
int s_maxUniforms = 0;

}  // namespace

int GetGLCallCount() {
    return s_count;
}

int GetProgramChangeCount() {
    return s_programChangeCount;
}

int GetSwapCount() {
    return s_swapCount;
}

void SilenceGL(bool silent) {
    s_isSilent = silent;
}

void SetMaxUniforms(int count) {
    s_maxUniforms = count;
}

}  // namespace Corvane::Testing

// The program's own definition comes before the library's, which is the next one.
#define COUNT_CALLS(function, parameters, arguments)                                                \
    extern "C" void function parameters {                                                           \
        static const auto next = reinterpret_cast<void(*) parameters>(dlsym(RTLD_NEXT, #function)); \
        ++Corvane::Testing::s_count;                                                                \
        if (!Corvane::Testing::s_isSilent) next arguments;                                          \
    }

COUNT_CALLS(glActiveTexture, (GLenum unit), (unit))
COUNT_CALLS(glBindBuffer, (GLenum target, GLuint buffer), (target, buffer))
COUNT_CALLS(glBindTexture, (GLenum target, GLuint texture), (target, texture))
COUNT_CALLS(glBlendFunc, (GLenum source, GLenum destination), (source, destination))
COUNT_CALLS(glColorMask, (GLboolean r, GLboolean g, GLboolean b, GLboolean a), (r, g, b, a))
COUNT_CALLS(glCullFace, (GLenum face), (face))
COUNT_CALLS(glDepthFunc, (GLenum function), (function))
COUNT_CALLS(glDepthMask, (GLboolean writes), (writes))
COUNT_CALLS(glDisable, (GLenum capability), (capability))
COUNT_CALLS(glDisableVertexAttribArray, (GLuint slot), (slot))
COUNT_CALLS(glDrawArrays, (GLenum mode, GLint first, GLsizei count), (mode, first, count))
COUNT_CALLS(glDrawElements, (GLenum mode, GLsizei count, GLenum type, const void* indices),
            (mode, count, type, indices))
COUNT_CALLS(glDrawRangeElements,
            (GLenum mode, GLuint first, GLuint last, GLsizei count, GLenum type, const void* indices),
            (mode, first, last, count, type, indices))
COUNT_CALLS(glEnable, (GLenum capability), (capability))
COUNT_CALLS(glEnableVertexAttribArray, (GLuint slot), (slot))
COUNT_CALLS(glPolygonOffset, (GLfloat factor, GLfloat units), (factor, units))
COUNT_CALLS(glStencilFunc, (GLenum function, GLint reference, GLuint mask), (function, reference, mask))
COUNT_CALLS(glStencilMask, (GLuint mask), (mask))
COUNT_CALLS(glStencilOp, (GLenum fail, GLenum depthFail, GLenum pass), (fail, depthFail, pass))
COUNT_CALLS(glTexParameteri, (GLenum target, GLenum name, GLint value), (target, name, value))
COUNT_CALLS(glUniform1i, (GLint location, GLint value), (location, value))
COUNT_CALLS(glUniform4fv, (GLint location, GLsizei count, const GLfloat* values), (location, count, values))
COUNT_CALLS(glVertexAttribPointer,
            (GLuint slot, GLint size, GLenum type, GLboolean normalized, GLsizei stride, const void* offset),
            (slot, size, type, normalized, stride, offset))
COUNT_CALLS(glViewport, (GLint x, GLint y, GLsizei width, GLsizei height), (x, y, width, height))

extern "C" void glUseProgram(GLuint program) {
    static const auto next = reinterpret_cast<decltype(&glUseProgram)>(dlsym(RTLD_NEXT, "glUseProgram"));
    ++Corvane::Testing::s_count;
    ++Corvane::Testing::s_programChangeCount;
    if (!Corvane::Testing::s_isSilent) next(program);
}

extern "C" void glGetProgramiv(GLuint program, GLenum name, GLint* value) {
    static const auto next = reinterpret_cast<decltype(&glGetProgramiv)>(dlsym(RTLD_NEXT, "glGetProgramiv"));
    next(program, name, value);
    if (name != GL_LINK_STATUS || Corvane::Testing::s_maxUniforms == 0) return;
    GLint uniforms = 0;
    next(program, GL_ACTIVE_UNIFORMS, &uniforms);
    if (uniforms > Corvane::Testing::s_maxUniforms) *value = GL_FALSE;
}

extern "C" void SDL_GL_SwapWindow(SDL_Window* window) {
    static const auto next =
        reinterpret_cast<decltype(&SDL_GL_SwapWindow)>(dlsym(RTLD_NEXT, "SDL_GL_SwapWindow"));
    ++Corvane::Testing::s_swapCount;
    next(window);
}
