#include "EngineCore/LowLevel/Graphics/GFXRenderMap.h"

#include <algorithm>
#include <bit>

#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"
#include "EngineCore/LowLevel/Graphics/GFXPixelMap.h"

namespace Corvane::EngineCore {

namespace {

constexpr uint8_t kVersion = 1;
/// No map has more pixels than a `GFXPixelMap` may have, whatever its file asks for.
constexpr uint32_t kMaxSide = 4096;
static_assert(kMaxSide * kMaxSide == GFXPixelMap::kMaxPixels);

}  // namespace

Ref<GFXRenderMap> GFXRenderMap::Create() {
    return TakeNew(new GFXRenderMap, "render map.");
}

GFXRenderMap::GFXRenderMap()
    : Resource(kRenderMap),
      m_colorTexture(GFXTexture::CreateTemporary()),
      m_depthBuffer(GFXTexture::CreateTemporary()) {
    SetFlag(kCanBeSaved, true);
}

GFXRenderMap::~GFXRenderMap() {
    DestroyRenderToTextureObject();
}

void GFXRenderMap::DestroyRenderToTextureObject() {
    if (GFXDevice* device = GFXDevice::GetInstance())
        device->DestroyRenderToTextureObject(&m_renderToTextureObject);
}

bool GFXRenderMap::AdjustSizeToFrameBuffer(uint16_t width, uint16_t height) {
    GFXDevice* device = GFXDevice::GetInstance();
    if (!device || !m_colorTexture || !m_depthBuffer) return false;
    const uint32_t fitting = std::min<uint32_t>(
        {width, height, m_desiredWidth, m_desiredHeight, device->GetCapabilities().maxTextureSize, kMaxSide});
    const auto side = uint16_t(std::bit_floor(std::max(fitting, 1u)));
    if (m_colorTexture->GetWidth() == side) return true;

    DestroyRenderToTextureObject();
    if (!m_colorTexture->CreateColor32(side, side, GFXTexture::kRenderTarget)) return false;
    Log::MessageF(Log::kRendering, "Resized RenderMap : %dx%d (desired : %dx%d)", side, side, m_desiredWidth,
                  m_desiredHeight);
    const bool canRenderToTexture =
        m_depthBuffer->CreateDepth24(side, side, GFXTexture::kRenderBuffer) &&
        device->CreateRenderToTextureObject(m_colorTexture, m_depthBuffer, &m_renderToTextureObject);
    // The colour texture alone will do, too.
    if (!canRenderToTexture) m_depthBuffer->Destroy();
    return true;
}

bool GFXRenderMap::Load() {
    File file;
    uint8_t version;
    if (!OpenForLoadAndCheckHeader(file, version, kVersion)) return false;
    file >> m_storedFlags >> m_desiredWidth >> m_desiredHeight;
    SetFlag(kModified, false);
    return !file.HasOverrun();
}

bool GFXRenderMap::Save() {
    File file;
    if (!OpenForSaveAndSaveHeader(file, kVersion)) return false;
    file << m_storedFlags << m_desiredWidth << m_desiredHeight;
    if (!file.Close()) return false;
    SetFlag(kModified, false);
    return true;
}

}  // namespace Corvane::EngineCore
