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

}  // namespace

bool GFXDevice::CreateRenderToTextureObject(GFXSurface* color, GFXSurface* depth, uint32_t* handle) {
    return CreateFrameBuffer(m_renderToTexture, color, depth, handle);
}

void GFXDevice::DestroyRenderToTextureObject(uint32_t* handle) {
    DestroyFrameBuffer(m_renderToTexture, handle);
}

bool GFXDevice::EnableRenderToTexture(uint32_t name) {
    return EnableFrameBuffer(m_renderToTexture, name);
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

bool GFXDevice::EnableRenderToFramebuffer(uint32_t name) {
    // A whole frame does not go into a texture that is being drawn.
    return m_renderToTexture.current == 0 && EnableFrameBuffer(m_renderToFramebuffer, name);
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

    const uint32_t previous = GetBoundFrameBuffer();
    GLuint name = 0;
    glGenFramebuffers(1, &name);
    if (name == 0) return false;
    glBindFramebuffer(GL_FRAMEBUFFER, name);
    if (color) {
        glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, color->GetDeviceTexture(),
                               0);
    }
    if (depthIsTexture) {
        glFramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_TEXTURE_2D, depth->GetDeviceTexture(),
                               0);
    } else {
        glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_RENDERBUFFER,
                                  depth->GetDeviceTexture());
    }
    const bool complete = IsBoundFrameBufferComplete();
    glBindFramebuffer(GL_FRAMEBUFFER, previous);
    if (!complete || !kind.objects.Add(name, {color, depth, handle})) {
        glDeleteFramebuffers(1, &name);
        return false;
    }
    *handle = name;
    return true;
}

void GFXDevice::DestroyFrameBuffer(FrameBuffers& kind, uint32_t* handle) {
    if (!handle || *handle == 0) return;
    if (kind.current == *handle) DisableFrameBuffer(kind);
    glDeleteFramebuffers(1, handle);
    kind.objects.Remove(*handle);
    *handle = 0;
}

bool GFXDevice::EnableFrameBuffer(FrameBuffers& kind, uint32_t name) {
    const FBOData* data = kind.objects.Get(name);
    if (!data) return false;
    const uint32_t previous = GetBoundFrameBuffer();
    glBindFramebuffer(GL_FRAMEBUFFER, name);
    if (!IsBoundFrameBufferComplete()) {
        glBindFramebuffer(GL_FRAMEBUFFER, previous);
        return false;
    }
    kind.previous = previous;
    kind.current = name;
    const GFXSurface* surface = data->color ? data->color : data->depth;
    kind.width = surface->GetWidth();
    kind.height = surface->GetHeight();
    return true;
}

void GFXDevice::DisableFrameBuffer(FrameBuffers& kind) {
    if (kind.current) glBindFramebuffer(GL_FRAMEBUFFER, kind.previous);
    kind.current = kind.previous = 0;
}

void GFXDevice::RestoreFrameBuffers() {
    FrameBuffers* const kinds[] = {&m_renderToTexture, &m_renderToFramebuffer};
    // All old names go before the first new one comes: a new context may give out the same ones.
    for (FrameBuffers* kind : kinds) {
        for (const FBOData& object : kind->objects.GetValues()) glDeleteFramebuffers(1, object.handle);
        kind->current = kind->previous = 0;
    }
    for (FrameBuffers* kind : kinds) {
        const Array<FBOData> objects = kind->objects.GetValues();
        kind->objects.RemoveAll(false);
        for (const FBOData& object : objects) {
            CreateFrameBuffer(*kind, object.color, object.depth, object.handle);
        }
    }
}

}  // namespace Corvane::EngineCore
