#include <GLES2/gl2.h>
#include <GLES2/gl2ext.h>

#include <algorithm>
#include <bit>

#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"

namespace Corvane::EngineCore {

namespace {

/// Binds a buffer for as long as it lives.
class BoundBuffer {
public:
    BoundBuffer(uint32_t name, bool indices) : target(indices ? GL_ELEMENT_ARRAY_BUFFER : GL_ARRAY_BUFFER) {
        glBindBuffer(target, name);
        if (GFXDeviceContext* context = GFXDeviceContext::GetCurrent()) context->ForgetBoundBuffers();
    }
    BoundBuffer(const BoundBuffer&) = delete;
    ~BoundBuffer() { glBindBuffer(target, 0); }

    const GLenum target;
};

struct TextureFormat {
    GLenum format;
    /// 0 for compressed texels.
    GLenum type;
    uint32_t bytesPerTexel;
    /// What the device must have.
    bool GFXCapabilities::*needs;
};

/// Null for a format that the GL does not take.
const TextureFormat* FindTextureFormat(ImageUtils::Format format) {
    static constexpr struct {
        ImageUtils::Format format;
        TextureFormat texture;
    } kFormats[] = {
        {ImageUtils::kRGB, {GL_RGB, GL_UNSIGNED_BYTE, 3, &GFXCapabilities::hardwareRendering}},
        {ImageUtils::kRGBA, {GL_RGBA, GL_UNSIGNED_BYTE, 4, &GFXCapabilities::hardwareRendering}},
        {ImageUtils::kHalfFloats, {GL_RGBA, GL_HALF_FLOAT_OES, 8, &GFXCapabilities::halfFloatTargets}},
        {ImageUtils::kDXT1, {GL_COMPRESSED_RGB_S3TC_DXT1_EXT, 0, 0, &GFXCapabilities::s3tcTextures}},
        {ImageUtils::kDXT3, {GL_COMPRESSED_RGBA_S3TC_DXT3_EXT, 0, 0, &GFXCapabilities::s3tcTextures}},
        {ImageUtils::kDXT5, {GL_COMPRESSED_RGBA_S3TC_DXT5_EXT, 0, 0, &GFXCapabilities::s3tcTextures}},
        {ImageUtils::kDepth32, {GL_DEPTH_COMPONENT, GL_UNSIGNED_INT, 4, &GFXCapabilities::depthTextures}},
        {ImageUtils::kDepth16, {GL_DEPTH_COMPONENT, GL_UNSIGNED_SHORT, 2, &GFXCapabilities::depthTextures}},
        {ImageUtils::kPVRTC2, {GL_COMPRESSED_RGB_PVRTC_2BPPV1_IMG, 0, 0, &GFXCapabilities::pvrtcTextures}},
        {ImageUtils::kPVRTC4, {GL_COMPRESSED_RGB_PVRTC_4BPPV1_IMG, 0, 0, &GFXCapabilities::pvrtcTextures}},
        {ImageUtils::kPVRTCA2, {GL_COMPRESSED_RGBA_PVRTC_2BPPV1_IMG, 0, 0, &GFXCapabilities::pvrtcTextures}},
        {ImageUtils::kPVRTCA4, {GL_COMPRESSED_RGBA_PVRTC_4BPPV1_IMG, 0, 0, &GFXCapabilities::pvrtcTextures}},
        {ImageUtils::kETC1, {GL_ETC1_RGB8_OES, 0, 0, &GFXCapabilities::etc1Textures}},
    };
    for (const auto& row : kFormats) {
        if (row.format == format) return &row.texture;
    }
    return nullptr;
}

}  // namespace

bool GFXDevice::CreateHardwareBuffer(uint32_t& name, bool indices, size_t size, bool dynamic) {
    name = 0;
    if (!m_initialized || !m_capabilities.hardwareBuffers) return false;
    if (dynamic && !m_capabilities.dynamicHardwareBuffers) return false;
    glGenBuffers(1, &name);
    if (name == 0) return false;
    RenewHardwareBuffer(name, indices, size, dynamic);
    return true;
}

void GFXDevice::RenewHardwareBuffer(uint32_t name, bool indices, size_t size, bool dynamic) {
    const BoundBuffer buffer(name, indices);
    // Mesa's software driver takes a slower way with draws that reach the end of the indices.
    if (indices) size += sizeof(uint16_t);
    glBufferData(buffer.target, GLsizeiptr(size), nullptr, dynamic ? GL_STREAM_DRAW : GL_STATIC_DRAW);
}

bool GFXDevice::UpdateHardwareBuffer(uint32_t name, bool indices, size_t offset, size_t size,
                                     const void* data) {
    if (name == 0 || !data) return false;
    const BoundBuffer buffer(name, indices);
    glBufferSubData(buffer.target, GLintptr(offset), GLsizeiptr(size), data);
    return true;
}

void GFXDevice::DestroyHardwareBuffer(uint32_t name) {
    if (name == 0) return;
    glDeleteBuffers(1, &name);
    if (GFXDeviceContext* context = GFXDeviceContext::GetCurrent()) context->ForgetStreams();
}

bool GFXDevice::HasTextureFormat(ImageUtils::Format format) const {
    const TextureFormat* texture = FindTextureFormat(format);
    return texture && m_capabilities.*texture->needs;
}

size_t GFXDevice::GetTextureLevelSize(ImageUtils::Format format, uint32_t width, uint32_t height) {
    const TextureFormat* texture = FindTextureFormat(format);
    if (!texture) return 0;
    if (texture->type) return size_t(width) * height * texture->bytesPerTexel;
    return ImageUtils::GetCompressedSize(format, width, height);
}

static bool HasClearBorder(const uint8_t* texels, uint32_t width, uint32_t height) {
    const auto isClear = [&](uint32_t x, uint32_t y) { return texels[(y * width + x) * 4 + 3] == 0; };
    for (uint32_t x = 0; x < width; ++x) {
        if (!isClear(x, 0) || !isClear(x, height - 1)) return false;
    }
    for (uint32_t y = 0; y < height; ++y) {
        if (!isClear(0, y) || !isClear(width - 1, y)) return false;
    }
    return true;
}

bool GFXDevice::CreateHardwareTexture2D(uint32_t& name, ImageUtils::Format format, uint32_t width,
                                        uint32_t height, uint32_t levels, const void* data, size_t size) {
    name = 0;
    if (!m_initialized || !HasTextureFormat(format)) return false;
    const TextureFormat* texture = FindTextureFormat(format);
    if (width == 0 || height == 0 || levels == 0 || (levels > 1 && !m_capabilities.mipmaps)) return false;
    const bool isPowerOfTwo = std::has_single_bit(width) && std::has_single_bit(height);
    if (!isPowerOfTwo && !m_capabilities.nonPowerOfTwoTextures) return false;
    if (!isPowerOfTwo) levels = 1;
    if (std::max(width, height) > m_capabilities.maxTextureSize) return false;
    // Compressed textures can't do without their texels.
    if (!data && !texture->type) return false;

    glGenTextures(1, &name);
    if (name == 0) return false;
    BindTexture2D(name);
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    const auto* texels = static_cast<const uint8_t*>(data);
    for (uint32_t level = 0; level < levels; ++level) {
        const uint32_t w = std::max(width >> level, 1u);
        const uint32_t h = std::max(height >> level, 1u);
        const size_t levelSize = GetTextureLevelSize(format, w, h);
        if (texels && levelSize > size) {
            DestroyHardwareTexture2D(name);
            name = 0;
            return false;
        }
        if (texture->type) {
            glTexImage2D(GL_TEXTURE_2D, GLint(level), GLint(texture->format), GLsizei(w), GLsizei(h), 0,
                         texture->format, texture->type, texels);
        } else {
            glCompressedTexImage2D(GL_TEXTURE_2D, GLint(level), texture->format, GLsizei(w), GLsizei(h), 0,
                                   GLsizei(levelSize), texels);
        }
        if (!texels) continue;
        texels += levelSize;
        size -= levelSize;
    }

    // Until the first draw that reads it.
    GFXDeviceContext::Sampling sampling;
    sampling.wrapU = sampling.wrapV = GFXDeviceContext::kClampToEdge;
    sampling.minFilter =
        levels > 1 ? GFXDeviceContext::kMinNearestNearestMipmap : GFXDeviceContext::kMinNearest;
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER,
                    levels > 1 ? GL_NEAREST_MIPMAP_NEAREST : GL_NEAREST);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
    const bool hasClearBorder = data && format == ImageUtils::kRGBA &&
                                HasClearBorder(static_cast<const uint8_t*>(data), width, height);
    const bool canWrap = isPowerOfTwo || m_capabilities.nonPowerOfTwoWrapping;
    m_textureStates.Add(name, {levels > 1, canWrap, hasClearBorder, sampling});
    return true;
}

bool GFXDevice::UpdateHardwareTexture2D(uint32_t name, uint32_t level, uint32_t x, uint32_t y, uint32_t width,
                                        uint32_t height, const void* data, ImageUtils::Format format) {
    if (name == 0 || !data || (format != ImageUtils::kRGB && format != ImageUtils::kRGBA)) return false;
    BindTexture2D(name);
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    glTexSubImage2D(GL_TEXTURE_2D, GLint(level), GLint(x), GLint(y), GLsizei(width), GLsizei(height),
                    format == ImageUtils::kRGB ? GL_RGB : GL_RGBA, GL_UNSIGNED_BYTE, data);
    if (TextureState* state = FindTextureState(name)) state->hasClearBorder = false;
    return true;
}

void GFXDevice::UpdateHardwareMipmaps(uint32_t name) {
    BindTexture2D(name);
    glGenerateMipmap(GL_TEXTURE_2D);
}

void GFXDevice::DestroyHardwareTexture2D(uint32_t name) {
    if (name == 0) return;
    glDeleteTextures(1, &name);
    m_textureStates.Remove(name);
    if (GFXDeviceContext* context = GFXDeviceContext::GetCurrent()) context->ForgetBoundTextures();
}

void GFXDevice::BindTexture2D(uint32_t name) {
    glActiveTexture(GL_TEXTURE0);
    glBindTexture(GL_TEXTURE_2D, name);
    if (GFXDeviceContext* context = GFXDeviceContext::GetCurrent()) context->ForgetBoundTextures();
}

bool GFXDevice::CreateHardwareRenderBuffer(uint32_t& name, uint32_t width, uint32_t height) {
    name = 0;
    if (!m_capabilities.renderToTexture) return false;
    glGenRenderbuffers(1, &name);
    if (name == 0) return false;
    glBindRenderbuffer(GL_RENDERBUFFER, name);
    // The one depth format that every OpenGL ES 2.0 driver has.
    glRenderbufferStorage(GL_RENDERBUFFER, GL_DEPTH_COMPONENT16, GLsizei(width), GLsizei(height));
    glBindRenderbuffer(GL_RENDERBUFFER, 0);
    return true;
}

void GFXDevice::DestroyHardwareRenderBuffer(uint32_t name) {
    if (name) glDeleteRenderbuffers(1, &name);
}

void GFXDevice::DrawPrimitives() {
    constexpr GLenum kModes[] = {GL_TRIANGLES, GL_TRIANGLE_STRIP, GL_TRIANGLE_FAN, GL_LINES, GL_LINE_STRIP};

    GFXDeviceContext* context = GFXDeviceContext::GetCurrent();
    if (!context) return;
    context->ApplyChanges();
    if (!m_vertexSource) return;
    if (m_primitiveType >= std::size(kModes)) {
        Log::Warning(Log::kRendering, "Unknown Primitive Type");
        return;
    }
    const GLenum mode = kModes[m_primitiveType];
    if (!m_indexSource) {
        context->DrawPrimitive(mode, m_vertexSource->GetDrawFirst(), m_vertexSource->GetDrawCount());
        return;
    }

    if (m_indexSource->GetIndexSize() != 2) {
        Log::Warning(Log::kRendering, "Bad Index Size");
        return;
    }
    // Drivers read what isn't there.
    const uint32_t largestIndex = m_indexSource->GetLargestIndex();
    if (largestIndex >= m_vertexSource->GetCount()) return;
    uint32_t count = m_indexSource->GetDrawCount();
    if (m_shadowDrawing) count = std::min(count, m_indexSource->GetShadowDrawLimit());
    if (const uint32_t buffer = m_indexSource->GetDeviceBuffer()) {
        context->DrawIndexedPrimitiveBuffer(mode, largestIndex, count, GL_UNSIGNED_SHORT, buffer);
    } else {
        context->DrawIndexedPrimitivePointer(mode, count, GL_UNSIGNED_SHORT, m_indexSource->GetData());
    }
}

}  // namespace Corvane::EngineCore
