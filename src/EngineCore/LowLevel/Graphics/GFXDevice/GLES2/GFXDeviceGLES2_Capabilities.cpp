#include <GLES2/gl2.h>
#include <GLES2/gl2ext.h>

#include <algorithm>
#include <cstring>

#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"

namespace Corvane::EngineCore {

namespace {

GLint GetInteger(GLenum name) {
    GLint value = 0;
    glGetIntegerv(name, &value);
    return value;
}

/// Never null.
const char* GetText(GLenum name) {
    const GLubyte* text = glGetString(name);
    return text ? reinterpret_cast<const char*>(text) : "";
}

template <size_t Size>
void Copy(char (&target)[Size], const char* text) {
    std::strncpy(target, text, Size - 1);
    target[Size - 1] = 0;
}

void LogExtensions(const char* extensions) {
    Log::Message(Log::kRendering, "GLES2 Extensions :");
    constexpr size_t kLongest = 127;
    for (const char* name = extensions; *name;) {
        const size_t length = std::strcspn(name, " ");
        if (length > 0 && length <= kLongest) Log::MessageF(Log::kRendering, "    %.*s", int(length), name);
        name += length + (name[length] ? 1 : 0);
    }
    Log::Message(Log::kRendering, GFXDevice::kLogSeparator);
}

}  // namespace

void GFXDevice::ProbeCapabilities() {
    struct Number {
        const char* format;
        GLenum name;
    };
    constexpr Number kSurfaceBits[] = {
        {"Surface R bits : %d", GL_RED_BITS},   {"Surface G bits : %d", GL_GREEN_BITS},
        {"Surface B bits : %d", GL_BLUE_BITS},  {"Surface A bits : %d", GL_ALPHA_BITS},
        {"Surface Z bits : %d", GL_DEPTH_BITS}, {"Surface S bits : %d", GL_STENCIL_BITS},
    };

    GFXCapabilities& can = m_capabilities;
    can = GFXCapabilities();
    for (const Number& bits : kSurfaceBits)
        Log::MessageF(Log::kRendering, bits.format, GetInteger(bits.name));
    Log::Message(Log::kRendering, GFXDevice::kLogSeparator);

    const char* extensions = GetText(GL_EXTENSIONS);
    can.SetVendor(GetText(GL_VENDOR));
    can.SetExtensions(extensions);
    Copy(can.deviceName, GetText(GL_RENDERER));
    Copy(can.driverName, GetText(GL_VERSION));
    Log::MessageF(Log::kRendering, "GPU Vendor : %s", GetText(GL_VENDOR));
    Log::MessageF(Log::kRendering, "GPU Device : %s", can.deviceName);
    Log::MessageF(Log::kRendering, "GPU Driver : %s", can.driverName);
    Log::MessageF(Log::kRendering, "GPU Language : %s", GetText(GL_SHADING_LANGUAGE_VERSION));

    // What every OpenGL ES 2.0 driver has.
    can.hardwareRendering = can.vertexPrograms = can.fragmentPrograms = true;
    can.hardwareBuffers = can.renderToTexture = can.projectors = true;
    can.mipmaps = can.nonPowerOfTwoTextures = true;
    can.sortByMaterial = can.noVertexProgramSkinning = true;
    // A processor that draws keeps what many objects share, and would lose it to copies.
    can.interleavedVertices = !std::strstr(can.deviceName, "llvmpipe");
    can.indexRanges = std::strstr(can.driverName, "OpenGL ES 3");
    can.stencil = GetInteger(GL_STENCIL_BITS) > 0;

    GLfloat pointSizes[2] = {};
    GLfloat lineWidths[2] = {};
    glGetFloatv(GL_ALIASED_POINT_SIZE_RANGE, pointSizes);
    glGetFloatv(GL_ALIASED_LINE_WIDTH_RANGE, lineWidths);
    can.textureUnits =
        std::min<uint32_t>(GetInteger(GL_MAX_TEXTURE_IMAGE_UNITS), GFXDeviceContext::kStageCount);
    can.maxTextureSize = GetInteger(GL_MAX_TEXTURE_SIZE);
    can.maxPointSize = uint32_t(pointSizes[1]);
    can.minLineWidth = lineWidths[0];
    can.maxLineWidth = lineWidths[1];
    can.vertexUniformVectors = GetInteger(GL_MAX_VERTEX_UNIFORM_VECTORS);
    can.vertexAttributes = GetInteger(GL_MAX_VERTEX_ATTRIBS);
    can.fragmentUniformVectors = GetInteger(GL_MAX_FRAGMENT_UNIFORM_VECTORS);
    // What shadows add to the largest programs must fit in.
    can.shadows = can.depthTextures && can.textureUnits == GFXDeviceContext::kStageCount &&
                  GetInteger(GL_MAX_VARYING_VECTORS) >= 10 && can.fragmentUniformVectors >= 24;
    if (can.anisotropicFiltering) can.maxAnisotropy = GetInteger(GL_MAX_TEXTURE_MAX_ANISOTROPY_EXT);

    Log::Message(Log::kRendering, GFXDevice::kLogSeparator);
    Log::MessageF(Log::kRendering, "GPU Max Texture Units............... : %d", int(can.textureUnits));
    Log::MessageF(Log::kRendering, "GPU Max Texture Size................ : %d", int(can.maxTextureSize));
    Log::MessageF(Log::kRendering, "GPU Max Texture Anisotropy.......... : %d", int(can.maxAnisotropy));
    Log::MessageF(Log::kRendering, "GPU Max Point Size.................. : %d", int(can.maxPointSize));
    Log::MessageF(Log::kRendering, "GPU Min Line Width.................. : %.2f", can.minLineWidth);
    Log::MessageF(Log::kRendering, "GPU Max Line Width.................. : %.2f", can.maxLineWidth);
    Log::Message(Log::kRendering, GFXDevice::kLogSeparator);
    Log::MessageF(Log::kRendering, "GPU Max Vertex Shader Uniforms...... : %d",
                  int(can.vertexUniformVectors));
    Log::MessageF(Log::kRendering, "GPU Max Vertex Shader Attributes.... : %d", int(can.vertexAttributes));
    Log::MessageF(Log::kRendering, "GPU Max Fragment Shader Uniforms.... : %d",
                  int(can.fragmentUniformVectors));
    Log::MessageF(Log::kRendering, "GPU Max Shader Varying Vectors...... : %d",
                  GetInteger(GL_MAX_VARYING_VECTORS));
    Log::Message(Log::kRendering, GFXDevice::kLogSeparator);
    LogExtensions(extensions);
}

}  // namespace Corvane::EngineCore
