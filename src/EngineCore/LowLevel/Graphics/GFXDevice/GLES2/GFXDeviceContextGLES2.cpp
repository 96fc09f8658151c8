#include <GLES2/gl2.h>
#include <GLES2/gl2ext.h>
#include <GLES3/gl3.h>
#include <SDL.h>

#include <chrono>
#include <cstring>
#include <thread>
#include <utility>

#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"

// The libraries of older handhelds don't have it.
#pragma weak glDrawRangeElements

namespace Corvane::EngineCore {

namespace {

/// The GL's values for a range of codes that begins at `first`.
template <uint32_t Count>
struct CodeTable {
    uint32_t first;
    GLenum values[Count];

    bool Has(uint32_t code) const { return code - first < Count; }
    GLenum operator[](uint32_t code) const { return Has(code) ? values[code - first] : values[0]; }
};

constexpr CodeTable<7> kBlendFactors = {GFXDeviceContext::kZero,
                                        {GL_ZERO, GL_ONE, GL_SRC_COLOR, GL_DST_COLOR, GL_SRC_ALPHA,
                                         GL_ONE_MINUS_SRC_ALPHA, GL_ONE_MINUS_SRC_COLOR}};
constexpr CodeTable<8> kCompareFunctions = {
    GFXDeviceContext::kLess,
    {GL_LESS, GL_LEQUAL, GL_GREATER, GL_GEQUAL, GL_NEVER, GL_ALWAYS, GL_EQUAL, GL_NOTEQUAL}};
constexpr CodeTable<6> kStencilOperations = {GFXDeviceContext::kStencilKeep,
                                             {GL_KEEP, GL_ZERO, GL_REPLACE, GL_INCR, GL_DECR, GL_INVERT}};
constexpr CodeTable<4> kWraps = {GFXDeviceContext::kRepeat,
                                 {GL_REPEAT, GL_MIRRORED_REPEAT, GL_CLAMP_TO_EDGE, GL_CLAMP_TO_EDGE}};
/// The second half is for linear magnification.
constexpr CodeTable<3> kMinFilters[2] = {
    {0, {GL_NEAREST, GL_NEAREST_MIPMAP_NEAREST, GL_NEAREST_MIPMAP_LINEAR}},
    {0, {GL_LINEAR, GL_LINEAR_MIPMAP_NEAREST, GL_LINEAR_MIPMAP_LINEAR}}};

struct Attribute {
    GLuint slot;
    GLint size;
    GLenum type;
    GLboolean normalized;
};

constexpr Attribute kAttributes[GFXDeviceContext::kStreamCount] = {
    {VertexAttribute::kPosition, 3, GL_FLOAT, GL_FALSE},
    {VertexAttribute::kNormal, 3, GL_FLOAT, GL_FALSE},
    {VertexAttribute::kColor, 4, GL_UNSIGNED_BYTE, GL_TRUE},
    {VertexAttribute::kTexCoord0, 2, GL_FLOAT, GL_FALSE},
    {VertexAttribute::kTexCoord1, 2, GL_FLOAT, GL_FALSE},
    {VertexAttribute::kLmpCoord, 2, GL_FLOAT, GL_FALSE},
    {VertexAttribute::kWeight, 4, GL_UNSIGNED_BYTE, GL_TRUE},
    {VertexAttribute::kMatrix, 4, GL_UNSIGNED_BYTE, GL_FALSE},
    {VertexAttribute::kTangent, 4, GL_FLOAT, GL_FALSE},
};

void Switch(GLenum capability, bool on) {
    if (on)
        glEnable(capability);
    else
        glDisable(capability);
}

/// The uniforms of one of the linked program's two halves.
struct Uniforms {
    const int32_t* locations;
    /// What the program has.
    float (*values)[4];

    void Set(uint32_t semantic, float x, float y, float z, float w) const {
        const float value[4] = {x, y, z, w};
        Set(semantic, value);
    }
    void Set(uint32_t semantic, const float* value, uint32_t count = 1) const {
        const size_t size = count * sizeof *values;
        if (locations[semantic] < 0 || std::memcmp(values[semantic], value, size) == 0) return;
        std::memcpy(values[semantic], value, size);
        glUniform4fv(locations[semantic], GLsizei(count), value);
    }
    void Set(uint32_t semantic, const Vector3& v, float w) const { Set(semantic, v.x, v.y, v.z, w); }
    void SetRow(uint32_t semantic, const Matrix44& m, int row) const {
        if (locations[semantic] >= 0) Set(semantic, m[row], m[row + 4], m[row + 8], m[row + 12]);
    }
};

Uniforms GetVertexUniforms(const LinkedProgram& program) {
    return {program.vertexLocations, program.vertexValues};
}
Uniforms GetFragmentUniforms(const LinkedProgram& program) {
    return {program.fragmentLocations, program.fragmentValues};
}

Vector3 GetRGB(GFXColor color) {
    return Vector3(color.GetRed(), color.GetGreen(), color.GetBlue()) * (1 / 255.f);
}

}  // namespace

void GFXDeviceContext::ApplyChanges() {
    if (!m_viewportKnown || viewport != m_sentViewport) {
        glViewport(viewport.x, viewport.y, viewport.width, viewport.height);
        m_sentViewport = viewport;
        m_viewportKnown = true;
    }
    if (m_dirtyStates) ApplyStates();
    if (linkedProgram) ApplyProgram();
}

void GFXDeviceContext::ApplyStates() {
    if (Take(kBlending)) Switch(GL_BLEND, m_states[kBlending]);
    if (Take(kSourceBlend, kDestinationBlend)) {
        glBlendFunc(kBlendFactors[m_states[kSourceBlend]], kBlendFactors[m_states[kDestinationBlend]]);
    }
    if (Take(kColorWrites)) {
        const GLboolean writes = m_states[kColorWrites] != 0;
        // The surface's alpha is not ours: a compositor may show through it.
        glColorMask(writes, writes, writes, GL_FALSE);
    }
    if (Take(kCulling)) Switch(GL_CULL_FACE, m_states[kCulling]);
    if (Take(kCulledFace)) {
        if (m_states[kCulledFace] == kFrontFace) glCullFace(GL_FRONT);
        if (m_states[kCulledFace] == kBackFace) glCullFace(GL_BACK);
    }
    if (Take(kDepthTest)) Switch(GL_DEPTH_TEST, m_states[kDepthTest]);
    if (Take(kDepthFunction)) {
        if (m_states[kDepthFunction] == kLessOrEqual) glDepthFunc(GL_LEQUAL);
        if (m_states[kDepthFunction] == kGreater) glDepthFunc(GL_GREATER);
    }
    if (Take(kDepthWrites)) glDepthMask(m_states[kDepthWrites] != 0);
    if (Take(kPolygonOffsetFill)) Switch(GL_POLYGON_OFFSET_FILL, m_states[kPolygonOffsetFill]);
    if (Take(kPolygonOffset)) {
        const float offset = std::bit_cast<float>(m_states[kPolygonOffset]);
        // Units and slopes count differently from GPU to GPU.
        switch (m_device.GetCapabilities().vendor) {
            case GFXCapabilities::kATI:
                glPolygonOffset(offset, 0);
                break;
            case GFXCapabilities::kImagination:
                glPolygonOffset(0, 0);
                break;
            default:
                glPolygonOffset(offset, offset);
        }
    }
    // A surface without stencil bits keeps these for later; all other states are the programs' business.
    constexpr uint32_t kStencilStates = 0xFFu << kStencilTest;
    if (m_device.GetCapabilities().stencil) ApplyStencil();
    m_dirtyStates &= kStencilStates;
}

void GFXDeviceContext::ApplyStencil() {
    if (Take(kStencilTest)) Switch(GL_STENCIL_TEST, m_states[kStencilTest]);
    if (Take(kStencilWriteMask)) glStencilMask(m_states[kStencilWriteMask]);
    if (Take(kStencilFunction, kStencilReference, kStencilMask)) {
        glStencilFunc(kCompareFunctions[m_states[kStencilFunction]], GLint(m_states[kStencilReference]),
                      m_states[kStencilMask]);
    }
    if (Take(kStencilFail, kStencilPass, kStencilDepthFail)) {
        glStencilOp(kStencilOperations[m_states[kStencilFail]],
                    kStencilOperations[m_states[kStencilDepthFail]],
                    kStencilOperations[m_states[kStencilPass]]);
    }
}

void GFXDeviceContext::ApplyProgram() {
    const uint32_t unitCount = std::min(m_device.GetCapabilities().textureUnits, kStageCount);
    if (!m_programKnown || linkedProgram->program != m_sentProgram) {
        glUseProgram(linkedProgram->program);
        m_sentProgram = linkedProgram->program;
        m_programKnown = true;
        for (uint32_t i = 0; i < unitCount && !linkedProgram->hasSamplers; ++i) {
            if (linkedProgram->samplerLocations[i] >= 0)
                glUniform1i(linkedProgram->samplerLocations[i], GLint(i));
        }
        linkedProgram->hasSamplers = true;
    }
    for (uint32_t i = 0; i < unitCount; ++i) {
        if (linkedProgram->samplerLocations[i] >= 0) ApplyStage(i);
    }
    SelectUnit(0);
}

void GFXDeviceContext::ApplyStage(uint32_t index) {
    Stage& stage = stages[index];
    stage.texture = m_device.GetReadableTexture(stage.texture);
    SentStage& sent = m_sentStages[index];
    if (sent.texture == stage.texture && static_cast<Sampling&>(sent) == stage) return;
    if (sent.texture != stage.texture) {
        SelectUnit(index);
        glBindTexture(GL_TEXTURE_2D, stage.texture);
    }
    sent = {stage, stage.texture};
    if (stage.texture == 0) return;

    GFXDevice::TextureState* texture = m_device.FindTextureState(stage.texture);
    if (texture && texture->sampling == stage) return;
    SelectUnit(index);
    // Where else the texture is bound, it is sampled this way now, too.
    for (SentStage& other : m_sentStages) {
        if (other.texture == stage.texture) other = {stage, stage.texture};
    }

    // Without these limits the GL takes the texture for incomplete, and it is black.
    const bool canWrap = !texture || texture->canWrap;
    const bool hasMipmaps = !texture || texture->hasMipmaps;
    if (kWraps.Has(stage.wrapU)) {
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S,
                        GLint(canWrap ? kWraps[stage.wrapU] : GL_CLAMP_TO_EDGE));
    }
    if (kWraps.Has(stage.wrapV)) {
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T,
                        GLint(canWrap ? kWraps[stage.wrapV] : GL_CLAMP_TO_EDGE));
    }
    if (stage.magFilter == kMagNearest || stage.magFilter == kMagLinear) {
        const bool linear = stage.magFilter == kMagLinear;
        const uint32_t mipmapping = hasMipmaps ? (stage.minFilter - kMinNearest) % 3 : 0;
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, linear ? GL_LINEAR : GL_NEAREST);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GLint(kMinFilters[linear][mipmapping]));
    }
    if (m_device.GetCapabilities().anisotropicFiltering) {
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_ANISOTROPY_EXT, GLint(stage.anisotropy));
    }
    if (texture) texture->sampling = stage;
}

void GFXDeviceContext::SelectUnit(uint32_t index) {
    if (index == m_activeUnit) return;
    glActiveTexture(GL_TEXTURE0 + index);
    m_activeUnit = index;
}

bool GFXDeviceContext::BeginScene() {
    if (m_inScene) return false;
    m_inScene = true;
    // States that never change here. A program that draws in the same window may have set them otherwise.
    glDisable(GL_SCISSOR_TEST);
    glBlendEquation(GL_FUNC_ADD);
    glFrontFace(GL_CCW);
    glDepthRangef(0, 1);
    return true;
}

void GFXDeviceContext::Clear(bool color, bool depth, bool stencil, GFXColor value, const Viewport* part) {
    m_hasNewPicture = true;
    glColorMask(color, color, color, GL_FALSE);
    glDepthMask(depth);
    glStencilMask(stencil ? 0xFFFFFFFF : 0);
    m_dirtyStates |= 1u << kColorWrites | 1u << kDepthWrites | 1u << kStencilWriteMask;

    glClearColor(value.GetRed() / 255.f, value.GetGreen() / 255.f, value.GetBlue() / 255.f,
                 value.GetAlpha() / 255.f);
    glClearDepthf(1);
    glClearStencil(0);
    if (part) Clip(part);
    glClear((color ? GL_COLOR_BUFFER_BIT : 0) | (depth ? GL_DEPTH_BUFFER_BIT : 0) |
            (stencil ? GL_STENCIL_BUFFER_BIT : 0));
    if (part) Clip(nullptr);
}

void GFXDeviceContext::Clip(const Viewport* part) {
    if (part) glScissor(part->x, part->y, part->width, part->height);
    Switch(GL_SCISSOR_TEST, part);
}

void GFXDeviceContext::Swap() {
    // Without a display, swapping may submit nothing, and the frames would pile up in the driver.
    Flush();
    // Two pictures take turns: without a new one, the last but one would come back.
    constexpr std::chrono::milliseconds kRefreshTime(16);
    if (!std::exchange(m_hasNewPicture, false))
        std::this_thread::sleep_for(kRefreshTime);
    else if (SDL_Window* window = SDL_GL_GetCurrentWindow())
        SDL_GL_SwapWindow(window);
}

void GFXDeviceContext::Flush() {
    glFlush();
}

void GFXDeviceContext::DrawPrimitive(uint32_t mode, uint32_t first, uint32_t count) {
    if (!BeginDraw()) return;
    glDrawArrays(mode, GLint(first), GLsizei(count));
}

void GFXDeviceContext::DrawIndexedPrimitivePointer(uint32_t mode, uint32_t count, uint32_t type,
                                                   const void* indices) {
    if (!BeginDraw()) return;
    BindIndexBuffer(0);
    glDrawElements(mode, GLsizei(count), type, indices);
}

void GFXDeviceContext::DrawIndexedPrimitiveBuffer(uint32_t mode, uint32_t largestIndex, uint32_t count,
                                                  uint32_t type, uint32_t buffer) {
    if (!BeginDraw()) return;
    BindIndexBuffer(buffer);
    // Software drivers shade each vertex once if they know how many there are.
    if (glDrawRangeElements && m_device.GetCapabilities().indexRanges)
        glDrawRangeElements(mode, 0, largestIndex, GLsizei(count), type, nullptr);
    else
        glDrawElements(mode, GLsizei(count), type, nullptr);
}

bool GFXDeviceContext::BeginDraw() {
    if (!linkedProgram) return false;
    m_hasNewPicture = true;
    SetupStreams();
    SetupMatrices();
    SetupTexCoords();
    SetupMaterial();
    SetupLights();
    SetupConstants();
    return true;
}

void GFXDeviceContext::BindVertexBuffer(uint32_t buffer) {
    if (buffer != m_vertexBuffer) glBindBuffer(GL_ARRAY_BUFFER, buffer);
    m_vertexBuffer = buffer;
}

void GFXDeviceContext::BindIndexBuffer(uint32_t buffer) {
    if (buffer != m_indexBuffer) glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, buffer);
    m_indexBuffer = buffer;
}

void GFXDeviceContext::SetupStreams() {
    uint32_t usedStreams = 0;
    for (int i = 0; i < kStreamCount; ++i) {
        const Stream& stream = streams[i];
        if (!stream.buffer && !stream.pointer) continue;
        usedStreams |= 1u << i;
        if (stream == m_sentStreams[i]) continue;
        BindVertexBuffer(stream.buffer);
        const uintptr_t start = stream.buffer ? 0 : reinterpret_cast<uintptr_t>(stream.pointer);
        const Attribute& attribute = kAttributes[i];
        glVertexAttribPointer(attribute.slot, attribute.size, attribute.type, attribute.normalized,
                              GLsizei(stream.stride), reinterpret_cast<const void*>(start + stream.offset));
        m_sentStreams[i] = stream;
    }
    EnableStreams(usedStreams);
}

void GFXDeviceContext::EnableStreams(uint32_t mask) {
    for (uint32_t changed = mask ^ m_enabledStreams; changed; changed &= changed - 1) {
        const int i = std::countr_zero(changed);
        if (mask >> i & 1)
            glEnableVertexAttribArray(kAttributes[i].slot);
        else
            glDisableVertexAttribArray(kAttributes[i].slot);
    }
    m_enabledStreams = mask;
}

void GFXDeviceContext::SetupMatrices() {
    const Uniforms uniforms = GetVertexUniforms(*linkedProgram);
    if (uniforms.locations[kVPModelViewProjRow0] < 0) return;
    float rows[kVPModelMatrixRow1 - kVPModelViewProjRow0][4];
    float(*row)[4] = rows;
    const auto addRows = [&row](const Matrix44& m, int count) {
        for (int i = 0; i < count; ++i, ++row) {
            for (int column = 0; column < 4; ++column) (*row)[column] = m[column * 4 + i];
        }
    };
    const Matrix44 modelView = viewMatrix * modelMatrix;
    addRows(projectionMatrix * modelView, 4);
    if (uniforms.locations[kVPModelViewITRow0] >= 0) {
        // Normals stay upright on what is scaled unevenly: the inverse of the transpose, from its cofactors.
        const Vector3 x = modelView.GetColumn(0), y = modelView.GetColumn(1), z = modelView.GetColumn(2);
        const float determinant = x.Dot(y.Cross(z));
        const float scale = determinant != 0 ? 1 / determinant : 1;
        Matrix44 normalMatrix;
        normalMatrix.SetColumn(0, y.Cross(z) * scale);
        normalMatrix.SetColumn(1, z.Cross(x) * scale);
        normalMatrix.SetColumn(2, x.Cross(y) * scale);
        addRows(normalMatrix, 3);
    }
    if (uniforms.locations[kVPModelViewRow0] >= 0) addRows(modelView, 4);
    uniforms.Set(kVPModelViewProjRow0, rows[0], uint32_t(row - rows));
}

void GFXDeviceContext::SetupTexCoords() {
    const Uniforms uniforms = GetVertexUniforms(*linkedProgram);
    for (int stage = 0; stage < 4; ++stage) {
        for (int row = 0; row < 4; ++row) {
            uniforms.SetRow(kVPTexGen + row * 4 + stage, stages[stage].generationMatrix, row);
        }
        for (int row = 0; row < 2; ++row) {
            uniforms.SetRow(kVPTexMod + row * 4 + stage, stages[stage].textureMatrix, row);
        }
    }
}

void GFXDeviceContext::SetupMaterial() {
    const Uniforms uniforms = GetVertexUniforms(*linkedProgram);
    uniforms.Set(kVPEmissive, GetRGB(material.emissive), material.emissive.GetAlpha() / 255.f);
    uniforms.Set(kVPSpecular, GetRGB(material.specular), material.specularPower);
    GetFragmentUniforms(*linkedProgram).Set(kFPSpecular, GetRGB(material.specular), material.specularPower);
}

void GFXDeviceContext::SetupLights() {
    const Uniforms vertex = GetVertexUniforms(*linkedProgram);
    const Uniforms fragment = GetFragmentUniforms(*linkedProgram);
    if (lightCount > 0 && viewMatrix != m_eyeLightsView) {
        m_eyeLightsView = viewMatrix;
        // They are black, as no light is that comes here.
        std::fill_n(m_eyeLights, kLightCount, EyeLight());
    }
    for (uint32_t i = 0; i < lightCount; ++i) {
        const GFXLight& light = *lights[i];
        const bool isDirectional = light.type == GFXLight::kDirectional;
        EyeLight& eye = m_eyeLights[i];
        if (light != eye.light) {
            eye.light = light;
            eye.vector = isDirectional ? -viewMatrix.TransformVector33(light.vector).Normalize()
                                       : viewMatrix.TransformVector34(light.vector);
            eye.half = (eye.vector + Vector3(0, 0, 1)).Normalize();
        }

        const Vector3 color = GetRGB(light.color) * GetRGB(material.diffuse);
        if (isDirectional) {
            vertex.Set(kVPLight0Dir + i, eye.vector, 0);
            vertex.Set(kVPLight0Half + i, eye.half, 0);
            vertex.Set(kVPLight0Color + i, color, 0);
            fragment.Set(kFPLight0Dir + i, eye.vector, 0);
            fragment.Set(kFPLight0Half + i, eye.half, 0);
            fragment.Set(kFPLight0Color + i, color, 0);
        } else {
            vertex.Set(kVPLight0Pos + i, eye.vector, light.inverseRange);
            vertex.Set(kVPLight0Color + i, color, light.inverseRange);
            fragment.Set(kFPLight0Pos + i, eye.vector, light.inverseRange);
            fragment.Set(kFPLight0Color + i, color, light.inverseRange);
        }
    }
}

void GFXDeviceContext::SetupConstants() {
    const Uniforms vertex = GetVertexUniforms(*linkedProgram);
    const Uniforms fragment = GetFragmentUniforms(*linkedProgram);
    for (uint32_t i = m_vertexConstants.first; i < m_vertexConstants.end; ++i) {
        // All others were set above.
        const uint8_t semantic = m_vertexConstants.semantics[i];
        const bool isCallers = semantic == kVPModelMatrixRow1 || semantic == kVPHeightFogParams ||
                               (semantic >= kVPCustom0 && semantic < kVertexSemanticCount);
        if (!m_vertexConstants.dirty[i] || !isCallers) continue;
        vertex.Set(semantic, m_vertexConstants.values[i]);
    }
    m_vertexConstants.Clean();

    if (m_fragmentConstants.semantics[0] == kFPAlphaParams) {
        const float* params = m_fragmentConstants.values[0];
        m_fragmentConstants.Set(0, kFPAlphaParams, std::bit_cast<float>(m_states[kAlphaReference]), params[1],
                                params[2], params[3]);
    }
    for (uint32_t i = m_fragmentConstants.first; i < m_fragmentConstants.end; ++i) {
        const uint8_t semantic = m_fragmentConstants.semantics[i];
        if (!m_fragmentConstants.dirty[i] || semantic >= kFragmentSemanticCount) continue;
        fragment.Set(semantic, m_fragmentConstants.values[i]);
    }
    m_fragmentConstants.Clean();
}

}  // namespace Corvane::EngineCore
