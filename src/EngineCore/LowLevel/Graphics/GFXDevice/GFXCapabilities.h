#pragma once

#include <cstdint>

namespace Corvane::EngineCore {

/// What the GPU and its driver can do, probed once when the device starts. All zero before.
struct GFXCapabilities {
    enum Vendor : uint32_t {
        kUnknownVendor = 0,
        kATI = 2,  ///< and AMD, and Qualcomm
        kNVIDIA = 7,
        kImagination = 10,
        kSamsung = 12,
        kBroadcom = 13,
    };

    uint32_t vendor = kUnknownVendor;
    char deviceName[64] = {};
    char driverName[64] = {};

    uint32_t textureUnits = 0;
    uint32_t maxTextureSize = 0;
    uint32_t maxPointSize = 0;
    float minLineWidth = 0;
    float maxLineWidth = 0;
    uint32_t vertexUniformVectors = 0;
    uint32_t vertexAttributes = 0;
    uint32_t fragmentUniformVectors = 0;
    uint32_t maxAnisotropy = 0;  ///< 0 without anisotropic filtering

    bool hardwareRendering = false;
    bool vertexPrograms = false;
    bool fragmentPrograms = false;
    bool hardwareBuffers = false;
    bool dynamicHardwareBuffers = false;
    bool indexRanges = false;  ///< draws can tell the largest index that they take
    bool stencil = false;
    bool renderToTexture = false;
    bool projectors = false;
    bool shadows = false;
    bool occlusionQueries = false;  ///< the GPU tells whether anything of a draw is seen

    bool mipmaps = false;
    bool nonPowerOfTwoTextures = false;
    bool nonPowerOfTwoWrapping = false;  ///< without it, they can't repeat
    bool depthTextures = false;
    bool halfFloatTargets = false;  ///< textures of 16 bits a channel that can be drawn into
    bool s3tcTextures = false;
    bool pvrtcTextures = false;
    bool etc1Textures = false;
    bool anisotropicFiltering = false;

    /// Vertices are read faster from one buffer than from several.
    bool interleavedVertices = false;
    /// Draw lists are sorted by material before distance.
    bool sortByMaterial = false;
    /// Skinning is left to the processor.
    bool noVertexProgramSkinning = false;
    /// Vertex buffers come with their components in reversed order.
    bool reversedVertexFormats = false;

    /// What follows from the driver's texts, which may be null.
    void SetVendor(const char* vendorText);
    void SetExtensions(const char* extensions);
    bool IsImagination() const { return vendor == kImagination; }
};

}  // namespace Corvane::EngineCore
