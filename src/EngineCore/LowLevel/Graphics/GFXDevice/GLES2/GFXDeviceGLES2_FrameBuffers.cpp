#include <GLES2/gl2.h>

#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"

namespace Corvane::EngineCore {

namespace {

uint32_t GetBoundFrameBuffer() {
    GLint name = 0;
    glGetIntegerv(GL_FRAMEBUFFER_BINDING, &name);
    return uint32_t(name);
}

bool IsBoundFrameBufferComplete() {
    const char* reason;
    switch (glCheckFramebufferStatus(GL_FRAMEBUFFER)) {
        case GL_FRAMEBUFFER_COMPLETE:
            return true;
        case GL_FRAMEBUFFER_INCOMPLETE_ATTACHMENT:
            reason = "GL_FRAMEBUFFER_INCOMPLETE_ATTACHMENT";
            break;
        case GL_FRAMEBUFFER_INCOMPLETE_MISSING_ATTACHMENT:
            reason = "GL_FRAMEBUFFER_INCOMPLETE_MISSING_ATTACHMENT";
            break;
        case GL_FRAMEBUFFER_INCOMPLETE_DIMENSIONS:
            reason = "GL_FRAMEBUFFER_INCOMPLETE_DIMENSIONS";
            break;
        case GL_FRAMEBUFFER_UNSUPPORTED:
            reason = "GL_FRAMEBUFFER_UNSUPPORTED";
            break;
        default:
            reason = "GL FBO PROGRAMMING ERROR";
    }
    Log::Warning(Log::kRendering, reason);
    return false;
}

/// Gives its name, or 0.
uint32_t MakeFrameBuffer(const GFXSurface* color, const GFXSurface& depth) {
    const uint32_t previous = GetBoundFrameBuffer();
    GLuint name = 0;
    glGenFramebuffers(1, &name);
    if (name == 0) return 0;
    glBindFramebuffer(GL_FRAMEBUFFER, name);
    if (color) {
        glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, color->GetDeviceTexture(),
                               0);
    }
    if (depth.GetUsage() == GFXSurface::kRenderTarget) {
        glFramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_TEXTURE_2D, depth.GetDeviceTexture(),
                               0);
    } else {
        glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_RENDERBUFFER,
                                  depth.GetDeviceTexture());
    }
    const bool isComplete = IsBoundFrameBufferComplete();
    glBindFramebuffer(GL_FRAMEBUFFER, previous);
    if (isComplete) return name;
    glDeleteFramebuffers(1, &name);
    return 0;
}

}  // namespace

bool GFXDevice::CreateRenderToTextureObject(GFXSurface* color, GFXSurface* depth, uint32_t* handle) {
    return CreateFrameBuffer(m_renderToTexture, color, depth, handle);
}

void GFXDevice::DestroyRenderToTextureObject(uint32_t* handle) {
    DestroyFrameBuffer(m_renderToTexture, handle);
}

bool GFXDevice::EnableRenderToTexture(uint32_t handle) {
    return EnableFrameBuffer(m_renderToTexture, handle);
}

void GFXDevice::DisableRenderToTexture() {
    DisableFrameBuffer(m_renderToTexture);
}

bool GFXDevice::CreateRenderToFramebufferObject(GFXSurface* color, GFXSurface* depth, uint32_t* handle) {
    *handle = 0;
    return color && depth && CreateFrameBuffer(m_renderToFramebuffer, color, depth, handle);
}

void GFXDevice::DestroyRenderToFramebufferObject(uint32_t* handle) {
    DestroyFrameBuffer(m_renderToFramebuffer, handle);
}

bool GFXDevice::EnableRenderToFramebuffer(uint32_t handle) {
    // A whole frame does not go into a texture that is being drawn.
    return m_renderToTexture.current == 0 && EnableFrameBuffer(m_renderToFramebuffer, handle);
}

void GFXDevice::DisableRenderToFramebuffer() {
    DisableFrameBuffer(m_renderToFramebuffer);
}

bool GFXDevice::CreateFrameBuffer(FrameBuffers& kind, GFXSurface* color, GFXSurface* depth,
                                  uint32_t* handle) {
    *handle = 0;
    // A colour texture needs its depth buffer; depth can do without colour.
    if (!depth || !depth->GetDeviceTexture() || !m_capabilities.renderToTexture) return false;
    if (color && !color->GetDeviceTexture()) return false;
    const bool depthIsTexture = depth->GetUsage() == GFXSurface::kRenderTarget;
    if (!depthIsTexture && (!color || depth->GetUsage() != GFXSurface::kRenderBuffer)) return false;

    const uint32_t name = MakeFrameBuffer(color, *depth);
    if (name == 0) return false;
    if (!kind.objects.Add(kind.lastHandle + 1, {color, depth, name})) {
        glDeleteFramebuffers(1, &name);
        return false;
    }
    *handle = ++kind.lastHandle;
    return true;
}

void GFXDevice::DestroyFrameBuffer(FrameBuffers& kind, uint32_t* handle) {
    const FBOData* data = handle ? kind.objects.Get(*handle) : nullptr;
    if (!data) return;
    if (kind.current == *handle) DisableFrameBuffer(kind);
    if (data->name) glDeleteFramebuffers(1, &data->name);
    kind.objects.Remove(*handle);
    *handle = 0;
}

bool GFXDevice::EnableFrameBuffer(FrameBuffers& kind, uint32_t handle) {
    const FBOData* data = kind.objects.Get(handle);
    if (!data || !data->name) return false;
    const uint32_t previous = GetBoundFrameBuffer();
    glBindFramebuffer(GL_FRAMEBUFFER, data->name);
    if (!IsBoundFrameBufferComplete()) {
        glBindFramebuffer(GL_FRAMEBUFFER, previous);
        return false;
    }
    kind.previous = previous;
    kind.current = handle;
    kind.texture = data->color ? data->color->GetDeviceTexture() : 0;
    const GFXSurface* surface = data->color ? data->color : data->depth;
    kind.width = surface->GetWidth();
    kind.height = surface->GetHeight();
    return true;
}

void GFXDevice::DisableFrameBuffer(FrameBuffers& kind) {
    if (kind.current) glBindFramebuffer(GL_FRAMEBUFFER, kind.previous);
    kind.current = kind.texture = kind.previous = 0;
}

void GFXDevice::FreeFrameBuffers() {
    for (FrameBuffers* kind : {&m_renderToTexture, &m_renderToFramebuffer}) {
        for (FBOData& object : kind->objects.GetValues()) {
            if (object.name) glDeleteFramebuffers(1, &object.name);
            object.name = 0;
        }
        kind->current = kind->texture = kind->previous = 0;
    }
}

void GFXDevice::RestoreFrameBuffers() {
    // All old names go before the first new one comes: a new context may give out the same ones.
    FreeFrameBuffers();
    for (FrameBuffers* kind : {&m_renderToTexture, &m_renderToFramebuffer}) {
        for (FBOData& object : kind->objects.GetValues()) {
            if (object.depth->GetDeviceTexture() && (!object.color || object.color->GetDeviceTexture()))
                object.name = MakeFrameBuffer(object.color, *object.depth);
        }
    }
}

}  // namespace Corvane::EngineCore
