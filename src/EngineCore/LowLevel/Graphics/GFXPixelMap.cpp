#include "EngineCore/LowLevel/Graphics/GFXPixelMap.h"

#include <algorithm>
#include <cstring>

#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"

namespace Corvane::EngineCore {

namespace {

constexpr uint8_t kVersion = 1;

}  // namespace

Ref<GFXPixelMap> GFXPixelMap::Create() {
    return TakeNew(new GFXPixelMap, "pixel map.");
}

GFXPixelMap::GFXPixelMap() : Resource(kPixelMap), m_texture(GFXTexture::CreateTemporary()) {
    SetFlag(kCanBeSaved, true);
}

bool GFXPixelMap::Load() {
    File file;
    uint8_t version;
    if (!OpenForLoadAndCheckHeader(file, version, kVersion)) return false;
    uint16_t width, height;
    file >> m_storedFlags >> width >> height;
    if (file.HasOverrun()) return false;
    Resize(width, height);
    SetFlag(kModified, false);
    return true;
}

bool GFXPixelMap::Save() {
    File file;
    if (!OpenForSaveAndSaveHeader(file, kVersion)) return false;
    file << m_storedFlags << m_width << m_height;
    if (!file.Close()) return false;
    SetFlag(kModified, false);
    return true;
}

bool GFXPixelMap::Resize(uint16_t width, uint16_t height) {
    Array<Pixel> pixels;
    const uint32_t count = uint32_t(width) * height;
    if (!m_texture || count == 0 || count > kMaxPixels) return false;
    if (pixels.AddEmpty(count) == pixels.kNone) return false;
    // A tool without a window makes maps for those who draw.
    const GFXDevice* device = GFXDevice::GetInstance();
    const bool isDrawn = device && device->IsInitialized();
    if (isDrawn && !m_texture->CreateColor32(width, height, GFXTexture::kDynamic, &pixels.GetData()->red))
        return false;
    m_width = width;
    m_height = height;
    m_pixels.Swap(pixels);
    m_needsUpload = false;
    return true;
}

GFXPixelMap::Pixel* GFXPixelMap::SharePixels() {
    // Nobody tells when a plug-in writes.
    m_isShared = true;
    return m_pixels.GetData();
}

bool GFXPixelMap::IsTextureReady() const {
    return m_width && m_height && m_texture && m_texture->GetWidth() == m_width &&
           m_texture->GetHeight() == m_height;
}

bool GFXPixelMap::Lock() {
    if (IsTextureReady()) m_locked = true;
    return IsTextureReady();
}

void GFXPixelMap::Unlock() {
    if (m_locked && (m_needsUpload || m_isShared)) Upload();
    m_locked = false;
}

void GFXPixelMap::Upload() {
    if (!IsTextureReady()) return;
    m_texture->UpdateData(&m_pixels.GetData()->red);
    m_needsUpload = false;
}

bool GFXPixelMap::AllocDeviceData(bool) {
    // The texture is younger than its map, so it comes back first, unless there was no window yet.
    if (!IsTextureReady() && !m_pixels.IsEmpty())
        return m_texture->CreateColor32(m_width, m_height, GFXTexture::kDynamic, &m_pixels.GetData()->red);
    Upload();
    return true;
}

void GFXPixelMap::SetPixel(uint16_t x, uint16_t y, GFXColor color) {
    if (!m_locked || x >= m_width || y >= m_height) return;
    m_pixels[uint32_t(y) * m_width + x] = color;
    m_needsUpload = true;
}

void GFXPixelMap::SetPixels(const Pixel* block, uint16_t width, uint16_t height) {
    if (!m_locked || !block) return;
    const uint32_t columns = std::min(width, m_width), rows = std::min(height, m_height);
    for (uint32_t y = 0; y < rows; ++y) {
        std::memcpy(&m_pixels[y * m_width], block + size_t(y) * width, columns * sizeof(Pixel));
    }
    m_needsUpload = true;
}

GFXPixelMap::Brush* GFXPixelMap::CreateEmptyBrush(const String& name, uint16_t width, uint16_t height) {
    const uint32_t count = uint32_t(width) * height;
    if (name.IsEmpty() || count == 0 || count > kMaxPixels) return nullptr;
    Brush brush = {width, height, 0, 0, {}};
    if (brush.pixels.AddEmpty(count) == brush.pixels.kNone) return nullptr;
    if (!m_brushes.Contains(name) && !m_brushes.AddEmpty(name)) return nullptr;
    Brush* place = m_brushes.Get(name);
    *place = std::move(brush);
    return place;
}

bool GFXPixelMap::CreateBrushFromRectangle(const String& name, uint16_t x1, uint16_t y1, uint16_t x2,
                                           uint16_t y2) {
    if (m_pixels.IsEmpty()) return false;
    const Rectangle area = GetRectangle(x1, y1, x2, y2);
    Brush* brush = CreateEmptyBrush(name, area.maxX - area.minX + 1, area.maxY - area.minY + 1);
    if (!brush) return false;
    for (uint32_t y = 0; y < brush->height; ++y) {
        std::memcpy(&brush->pixels[y * brush->width], &m_pixels[(area.minY + y) * m_width + area.minX],
                    brush->width * sizeof(Pixel));
    }
    return true;
}

void GFXPixelMap::SetBrushOrigin(const String& name, uint16_t x, uint16_t y) {
    Brush* brush = m_brushes.Get(name);
    if (!brush) return;
    brush->originX = std::min<uint16_t>(x, brush->width - 1);
    brush->originY = std::min<uint16_t>(y, brush->height - 1);
}

}  // namespace Corvane::EngineCore
