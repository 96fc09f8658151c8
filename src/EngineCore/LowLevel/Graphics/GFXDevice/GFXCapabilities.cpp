#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXCapabilities.h"

#include <cstring>

namespace Corvane::EngineCore {

void GFXCapabilities::SetVendor(const char* vendorText) {
    struct Name {
        const char* text;
        Vendor vendor;
    };
    // The first match counts.
    constexpr Name kNames[] = {
        {"NVIDIA", kNVIDIA},           {"ATI", kATI},         {"AMD", kATI},          {"Qualcomm", kATI},
        {"Imagination", kImagination}, {"Samsung", kSamsung}, {"Broadcom", kBroadcom}};
    vendor = kUnknownVendor;
    for (const Name& name : kNames) {
        if (!vendorText || !std::strstr(vendorText, name.text)) continue;
        vendor = name.vendor;
        break;
    }
    // Elsewhere, dynamic buffers stall the pipeline; client memory is faster.
    dynamicHardwareBuffers = vendor == kNVIDIA || vendor == kBroadcom;
}

void GFXCapabilities::SetExtensions(const char* extensions) {
    const auto has = [extensions](const char* name) { return extensions && std::strstr(extensions, name); };
    s3tcTextures = has("GL_EXT_texture_compression_s3tc");
    pvrtcTextures = has("GL_IMG_texture_compression_pvrtc");
    etc1Textures = has("GL_OES_compressed_ETC1_RGB8_texture");
    anisotropicFiltering = has("GL_EXT_texture_filter_anisotropic");
    depthTextures = has("GL_OES_depth_texture");
    occlusionQueries = has("GL_EXT_occlusion_query_boolean");
    halfFloatTargets = has("GL_EXT_color_buffer_half_float") && has("GL_OES_texture_half_float_linear");
    nonPowerOfTwoWrapping = has("GL_OES_texture_npot");
}

}  // namespace Corvane::EngineCore
