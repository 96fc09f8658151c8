#pragma once

#include <cstdint>

namespace Corvane::EngineCore {

/// The numbered options of a game, as scripts and files know them. Values are 32-bit words; some hold a
/// float's bits.
enum GameOption : uint32_t {
    kOptionFullscreen = 0,
    kOptionTexturesQuality = 1,
    kOptionDynamicShadowsQuality = 2,  ///< 0 to 5; sets the other options of shadows
    kOptionSwapInterval = 4,
    kOptionTerrainsQuality = 9,  ///< 0 to 4: on how many levels land has pictures of its own
    kOptionNetworkStreams = 10,
    kOptionShadersQuality = 11,
    kOptionViewportRotation = 12,  ///< 0 none, 1 by -90 degrees, 2 by 180, 3 by 90
    kOptionAutomaticVirtualKeyboard = 13,
    kOptionFullscreenWidth = 14,
    kOptionFullscreenHeight = 15,
    kOptionDynamicShadowsBufferCount = 16,
    kOptionDynamicShadowsBufferSize = 17,
    kOptionDynamicShadowsScreenSpaceBlur = 18,
    kOptionDynamicShadowsPCFSampleCount = 19,
    kOptionDynamicShadowsConstantSampling = 20,
    kOptionHardwareOcclusion = 21,
    kOptionAudioMasterVolume = 22,  ///< of this game, 0 to 255
    kOptionTexturesAnisotropyLevel = 23,
    kOptionTexturesMipmapBias = 24,  ///< a float
    kOptionRenderingEnabled = 25,
    kOptionNetworkStreamsUseBrowser = 26,
    /// How often messages that are sent for other messages may be delivered in the same frame.
    kOptionMaxEventBouncesPerFrame = 27,
    /// Whether they go before the messages that wait already.
    kOptionPrioritizeEventBounces = 28,
    kOptionDumpShaders = 29,
    kOptionStereoscopic3DMode = 30,
    kOptionStereoscopic3DSeparation = 31,   ///< a float
    kOptionStereoscopic3DConvergence = 32,  ///< a float
    kOptionCount = 64,
};

}  // namespace Corvane::EngineCore
