#include "EngineCore/HighLevel/Game/Game.h"

#include <bit>
#include <iterator>

#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"
#include "EngineCore/LowLevel/Sound/SNDDevice.h"

namespace Corvane::EngineCore {

namespace {

struct ShadowsQuality {
    uint8_t cascadeCount;
    bool soft;
    uint8_t sampleCount;
};
constexpr ShadowsQuality kShadowsQualities[] = {
    {3, false, 0}, {3, true, 0}, {4, true, 0}, {4, true, 4}, {4, true, 8}};

}  // namespace

void Game::SetOption(uint32_t option, uint32_t value, bool apply) {
    if (option >= kOptionCount) return;
    m_options[option] = value;
    m_chosenOptions |= uint64_t(1) << option;
    if (!apply) return;
    if (m_hostCallbacks.option) m_hostCallbacks.option(option, value);
    ApplyOption(option);
    TellShadowOptions();
}

void Game::ApplyOption(uint32_t option) {
    const uint32_t value = m_options[option];
    GFXDevice& device = *GFXDevice::GetInstance();
    RenderingOptions& rendering = m_renderingOptions;
    switch (option) {
        case kOptionDynamicShadowsQuality:
            return ApplyShadowsQuality(value);
        case kOptionSwapInterval:
            return device.SetSwapInterval(int(value));
        case kOptionViewportRotation:
            if (value <= 3) device.SetViewportRotation(-90 * int(value));
            return;
        case kOptionDynamicShadowsBufferCount:
            if (value < 1 || value > 4) {
                return Log::Warning(
                    Log::kGeneral, "kOptionDynamicShadowsBufferCount : invalid parameter (use 1, 2, 3 or 4)");
            }
            rendering.cascadedShadows = value > 1;
            rendering.shadowCascadeCount = uint8_t(value);
            return;
        case kOptionDynamicShadowsBufferSize:
            if (!std::has_single_bit(value) || value < 128 || value > 4096) {
                return Log::Warning(Log::kGeneral,
                                    "kOptionDynamicShadowsBufferSize : invalid parameter (use 128, 256, "
                                    "512, 1024, 2048 or 4096)");
            }
            rendering.shadowMapSize = uint16_t(value);
            return;
        case kOptionDynamicShadowsScreenSpaceBlur:
            rendering.softShadows = value != 0;
            return;
        case kOptionDynamicShadowsPCFSampleCount:
            if (value == 0 || value == 4 || value == 8) rendering.shadowSampleCount = uint8_t(value);
            return;
        case kOptionDynamicShadowsConstantSampling:
            rendering.fixedShadowResolution = value != 0;
            return;
        case kOptionAudioMasterVolume:
            if (SNDDevice* sound = SNDDevice::GetInstance()) sound->SetGameVolume(float(value) / 255);
            return;
        case kOptionTexturesAnisotropyLevel:
            if (std::has_single_bit(value) && value <= 16) device.SetAnisotropyLevel(value);
            return;
        case kOptionHardwareOcclusion:
            rendering.occlusionCulling = value != 0;
            return;
        case kOptionDumpShaders:
            return device.EnableShadersDumping(value != 0);
        default:
            // The rest is read where it matters, or concerns the host.
            return;
    }
}

void Game::ApplyShadowsQuality(uint32_t quality) {
    if (quality > std::size(kShadowsQualities)) return;
    m_renderingOptions.shadows = quality > 0;
    if (quality == 0) return;
    const ShadowsQuality& chosen = kShadowsQualities[quality - 1];
    m_renderingOptions.cascadedShadows = true;
    m_renderingOptions.shadowCascadeCount = chosen.cascadeCount;
    m_renderingOptions.softShadows = chosen.soft;
    m_renderingOptions.shadowSampleCount = chosen.sampleCount;
    m_renderingOptions.shadowMapSize = 1024;
}

void Game::TellShadowOptions() {
    m_options[kOptionDynamicShadowsBufferCount] = m_renderingOptions.shadowCascadeCount;
    m_options[kOptionDynamicShadowsBufferSize] = m_renderingOptions.shadowMapSize;
    m_options[kOptionDynamicShadowsScreenSpaceBlur] = m_renderingOptions.softShadows;
    m_options[kOptionDynamicShadowsPCFSampleCount] = m_renderingOptions.shadowSampleCount;
    m_options[kOptionDynamicShadowsConstantSampling] = m_renderingOptions.fixedShadowResolution;
    m_options[kOptionHardwareOcclusion] = m_renderingOptions.occlusionCulling;
}

}  // namespace Corvane::EngineCore
