#include <GLES2/gl2.h>
#include <GLES2/gl2ext.h>
#include <SDL.h>

#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"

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

void SetUniform(GLint location, float x, float y, float z, float w) {
    if (location >= 0) glUniform4f(location, x, y, z, w);
}

void SetUniform(GLint location, const Vector3& v, float w) {
    SetUniform(location, v.x, v.y, v.z, w);
}

void SetUniformRow(GLint location, const Matrix44& m, int row) {
    SetUniform(location, m[row], m[row + 4], m[row + 8], m[row + 12]);
}

void SetUniformColor(GLint location, GFXColor color, float w) {
    constexpr float kScale = 1 / 255.f;
    SetUniform(location, color.GetRed() * kScale, color.GetGreen() * kScale, color.GetBlue() * kScale, w);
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
        for (uint32_t i = 0; i < unitCount; ++i) {
            if (linkedProgram->samplerLocations[i] >= 0)
                glUniform1i(linkedProgram->samplerLocations[i], GLint(i));
        }
    }
    if (!m_texturesKnown) m_activeUnit = kStageCount;
    for (uint32_t i = 0; i < unitCount; ++i) ApplyStage(i);
    SelectUnit(0);
    m_texturesKnown = true;
}

void GFXDeviceContext::ApplyStage(uint32_t index) {
    const Stage& stage = stages[index];
    if (!m_texturesKnown || m_boundTextures[index] != stage.texture) {
        SelectUnit(index);
        glBindTexture(GL_TEXTURE_2D, stage.texture);
        m_boundTextures[index] = stage.texture;
    }
    if (stage.texture == 0 || linkedProgram->samplerLocations[index] < 0) return;

    GFXDevice::TextureState* texture = m_device.FindTextureState(stage.texture);
    if (texture && texture->sampling == stage) return;
    SelectUnit(index);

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

void GFXDeviceContext::Clear(bool color, bool depth, bool stencil, GFXColor value) {
    glColorMask(color, color, color, GL_FALSE);
    glDepthMask(depth);
    glStencilMask(stencil ? 0xFFFFFFFF : 0);
    m_dirtyStates |= 1u << kColorWrites | 1u << kDepthWrites | 1u << kStencilWriteMask;

    glClearColor(value.GetRed() / 255.f, value.GetGreen() / 255.f, value.GetBlue() / 255.f,
                 value.GetAlpha() / 255.f);
    glClearDepthf(1);
    glClearStencil(0);
    glClear((color ? GL_COLOR_BUFFER_BIT : 0) | (depth ? GL_DEPTH_BUFFER_BIT : 0) |
            (stencil ? GL_STENCIL_BUFFER_BIT : 0));
}

void GFXDeviceContext::Swap() {
    if (SDL_Window* window = SDL_GL_GetCurrentWindow()) SDL_GL_SwapWindow(window);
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
    glDrawElements(mode, GLsizei(count), type, indices);
}

void GFXDeviceContext::DrawIndexedPrimitiveBuffer(uint32_t mode, size_t offset, uint32_t count, uint32_t type,
                                                  uint32_t buffer) {
    if (!BeginDraw()) return;
    glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, buffer);
    glDrawElements(mode, GLsizei(count), type, reinterpret_cast<const void*>(offset));
    glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, 0);
}

bool GFXDeviceContext::BeginDraw() {
    if (!linkedProgram) return false;
    uint32_t usedStreams = 0;
    GLuint boundBuffer = 0xFFFFFFFF;
    for (int i = 0; i < kStreamCount; ++i) {
        const Stream& stream = streams[i];
        if (!stream.buffer && !stream.pointer) continue;
        if (stream.buffer != boundBuffer) glBindBuffer(GL_ARRAY_BUFFER, stream.buffer);
        boundBuffer = stream.buffer;
        const uintptr_t start = stream.buffer ? 0 : reinterpret_cast<uintptr_t>(stream.pointer);
        const Attribute& attribute = kAttributes[i];
        glVertexAttribPointer(attribute.slot, attribute.size, attribute.type, attribute.normalized,
                              GLsizei(stream.stride), reinterpret_cast<const void*>(start + stream.offset));
        usedStreams |= 1u << i;
    }
    EnableStreams(usedStreams);
    SetupMatrices();
    SetupMaterial();
    if (m_states[kLighting]) SetupLights();
    SetupConstants();
    return true;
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
    const int32_t* locations = linkedProgram->vertexLocations;
    const Matrix44 modelView = viewMatrix * modelMatrix;
    const Matrix44 modelViewProjection = projectionMatrix * modelView;
    for (int row = 0; row < 4; ++row) {
        SetUniformRow(locations[kVPModelViewProjRow0 + row], modelViewProjection, row);
        SetUniformRow(locations[kVPModelViewRow0 + row], modelView, row);
    }

    const int32_t* normalRows = locations + kVPModelViewITRow0;
    if (normalRows[0] >= 0 || normalRows[1] >= 0 || normalRows[2] >= 0) {
        Matrix44 inverse = modelView;
        inverse.Invert();
        // The rows of the transpose are the columns.
        for (int row = 0; row < 3; ++row) {
            const float* column = &inverse.m[row * 4];
            SetUniform(normalRows[row], column[0], column[1], column[2], column[3]);
        }
    }

    for (int stage = 0; stage < 4; ++stage) {
        for (int row = 0; row < 4; ++row) {
            SetUniformRow(locations[kVPTexGen + row * 4 + stage], stages[stage].generationMatrix, row);
        }
        for (int row = 0; row < 2; ++row) {
            SetUniformRow(locations[kVPTexMod + row * 4 + stage], stages[stage].textureMatrix, row);
        }
    }
}

void GFXDeviceContext::SetupMaterial() {
    const int32_t* locations = linkedProgram->vertexLocations;
    SetUniformColor(locations[kVPEmissive], material.emissive, material.emissive.GetAlpha() / 255.f);
    SetUniformColor(locations[kVPSpecular], material.specular, float(material.specularPower));
    SetUniform(locations[kVPShininess], float(material.specularPower), 0, 0, 0);
}

void GFXDeviceContext::SetupLights() {
    const int32_t* locations = linkedProgram->vertexLocations;
    const auto setColor = [&](uint32_t slot, GFXColor color, float w) {
        constexpr float kScale = 1 / (255.f * 255.f);
        SetUniform(locations[kVPLight0Color + slot], color.GetRed() * material.diffuse.GetRed() * kScale,
                   color.GetGreen() * material.diffuse.GetGreen() * kScale,
                   color.GetBlue() * material.diffuse.GetBlue() * kScale, w);
    };
    uint32_t slot = 0;
    for (const DirLight& light : dirLights) {
        if (slot == kLightCount) return;
        const Vector3 toLight = -viewMatrix.TransformVector33(light.direction).Normalize();
        SetUniform(locations[kVPLight0Dir + slot], toLight, 0);
        SetUniform(locations[kVPLight0Half + slot], (toLight + Vector3(0, 0, 1)).Normalize(), 0);
        setColor(slot++, light.color, 0);
    }
    for (const PntLight& light : pntLights) {
        if (slot == kLightCount) return;
        SetUniform(locations[kVPLight0Pos + slot], viewMatrix.TransformVector34(light.position),
                   light.inverseRange);
        setColor(slot++, light.color, light.inverseRange);
    }
}

void GFXDeviceContext::SetupConstants() {
    for (uint32_t i = m_vertexConstants.first; i < m_vertexConstants.end; ++i) {
        // All others were set above.
        const uint8_t semantic = m_vertexConstants.semantics[i];
        const bool isCallers = semantic == kVPModelMatrixRow1 || semantic == kVPHeightFogParams ||
                               (semantic >= kVPCustom0 && semantic < kVertexSemanticCount);
        if (!m_vertexConstants.dirty[i] || !isCallers) continue;
        const GLint location = linkedProgram->vertexLocations[semantic];
        if (location >= 0) glUniform4fv(location, 1, m_vertexConstants.values[i]);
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
        const GLint location = linkedProgram->fragmentLocations[semantic];
        if (location >= 0) glUniform4fv(location, 1, m_fragmentConstants.values[i]);
    }
    m_fragmentConstants.Clean();
}

}  // namespace Corvane::EngineCore
