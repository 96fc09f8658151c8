#pragma once

#include "EngineCore/LowLevel/Graphics/GFXTexture.h"

namespace Corvane::EngineCore {

/// A square texture that a camera's view or a part of the interface is drawn into.
class GFXRenderMap final : public Allocated<Memory::kGeneral>, public Resource {
public:
    static Ref<GFXRenderMap> Create();

    uint16_t GetDesiredWidth() const { return m_desiredWidth; }
    uint16_t GetDesiredHeight() const { return m_desiredHeight; }
    /// These count from the next adjustment on.
    void SetDesiredWidth(uint16_t width) { m_desiredWidth = width; }
    void SetDesiredHeight(uint16_t height) { m_desiredHeight = height; }

    /// Makes the map as large as its desired size and that of a frame buffer allow, when it is not so
    /// already. To be called before the map is drawn.
    bool AdjustSizeToFrameBuffer(uint16_t width, uint16_t height);
    bool AdjustSizeToDesiredSize() { return AdjustSizeToFrameBuffer(m_desiredWidth, m_desiredHeight); }

    /// Empty before the first adjustment.
    GFXTexture* GetColorTexture() const { return m_colorTexture; }
    /// For `GFXDevice::EnableRenderToTexture`. Where it is 0, the map must be drawn into the frame buffer and
    /// copied from there.
    uint32_t GetRenderToTextureObject() const { return m_renderToTextureObject; }

    bool Load() override;
    bool Save() override;

private:
    GFXRenderMap();
    ~GFXRenderMap() override;

    void DestroyRenderToTextureObject();

    /// Only kept for the file.
    uint32_t m_storedFlags = 0;
    uint16_t m_desiredWidth = 256;
    uint16_t m_desiredHeight = 256;
    const Ref<GFXTexture> m_colorTexture;
    const Ref<GFXTexture> m_depthBuffer;
    uint32_t m_renderToTextureObject = 0;
};

}  // namespace Corvane::EngineCore
