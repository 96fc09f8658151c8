#include "EngineCore/LowLevel/Graphics/GFXFont.h"

#include <algorithm>

#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

namespace Corvane::EngineCore {

namespace {

/// Version 1 had no glyph widths, version 2 no texture size.
constexpr uint8_t kVersion = 3;

}  // namespace

GFXFont::GFXFont(FontType type) : Resource(kFont), m_fontType(type) {
    SetFlag(kCanBeSaved, true);
    std::fill_n(m_glyphWidths, std::size(m_glyphWidths), uint8_t(255));
    StaticFontSetCodePage(kANSI);
}

Ref<GFXFont> GFXFont::Create(FontType type) {
    return TakeNew(new GFXFont(type), "font");
}

void GFXFont::SetType(FontType type) {
    m_fontType = type;
    m_face.reset();
    if (type == kDynamic && !m_file.IsEmpty()) OpenFace();
}

void GFXFont::StaticFontSetGlyphWidth(uint8_t slot, float width) {
    m_glyphWidths[slot] = uint8_t(Math::Saturate(width) * 255);
}

bool GFXFont::DynamicFontImportData(const String& path) {
    Buffer file;
    if (!file.LoadFromFile(path.GetText())) return false;
    m_file.Swap(file);
    SetType(kDynamic);
    return true;
}

void GFXFont::DynamicFontSetPreferredTextureSize(uint16_t size) {
    constexpr uint64_t kLargest = 0x8000;
    m_textureSize = uint16_t(std::min(Math::GetNearestPowerOfTwo(size), kLargest));
    if (m_face) OpenFace();
}

void GFXFont::OpenFace() {
    m_face = GFXFontFace::Open(m_file, m_textureSize);
    if (!m_face) Log::WarningF(Log::kLoadSave, "The font file in '%s' can't be used", GetName().GetText());
}

uint32_t GFXFont::GetPictureHeight(float height) const {
    if (m_face) {
        constexpr uint32_t kMax = GFXFontFace::kMaxHeight;
        return height < kMax ? uint32_t(std::max(height, 1.f) + 0.5f) : kMax;
    }
    return m_texture->GetHeight() / (m_fontType == kNumeric ? 4 : 16);
}

GFXGlyphPicture GFXFont::GetGlyphPicture(uint16_t glyph, uint32_t pictureHeight, uint32_t place) {
    if (m_face) return m_face->GetPicture(glyph, pictureHeight, place);
    const uint8_t slot = GetSlot(glyph);
    const uint8_t columns = m_fontType == kNumeric ? 4 : 16;
    const float width = float(m_glyphWidths[slot]) / 255, cell = 1.f / columns;
    const Vector2 textureMin = {slot % columns * cell, 1 - (slot / columns + 1) * cell};
    return {m_texture, {0, 0}, {width, 1}, textureMin, textureMin + Vector2(width, 1) * cell};
}

bool GFXFont::SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const {
    return m_texture && m_texture->AddReference(type, refs, onlyModified);
}

bool GFXFont::Load() {
    File file;
    uint8_t version;
    if (!OpenForLoadAndCheckHeader(file, version, kVersion)) return false;
    uint32_t types;
    file >> types >> m_reserved;
    m_fontType = FontType(uint8_t(types));
    StaticFontSetCodePage(CodePage(uint8_t(types >> 8)));
    m_texture = nullptr;
    m_face.reset();

    if (m_fontType == kStatic || m_fontType == kNumeric) {
        String texture;
        file >> texture;
        if (texture.IsEmpty()) {
            Log::Warning(Log::kLoadSave, "Null Texture name, discarding it.");
        } else {
            m_texture = GetFactory()->GetReferenced<GFXTexture>(kTexture, texture);
            if (!m_texture) {
                Log::WarningF(Log::kLoadSave, "Invalid Texture '%s', discarding it.", texture.GetText());
            }
        }
        if (version >= 2) file.ReadBuffer(m_glyphWidths, 1, sizeof m_glyphWidths);
    } else if (m_fontType == kDynamic) {
        if (version >= 3) file >> m_textureSize;
        uint32_t size;
        file >> size;
        if (!file.CanHold(size, 1) || !m_file.SetDataSize(size)) return false;
        file.ReadBuffer(m_file.GetData(), 1, size);
        OpenFace();
    }
    SetFlag(kModified, false);
    return !file.HasOverrun();
}

bool GFXFont::Save() {
    File file;
    if (!OpenForSaveAndSaveHeader(file, kVersion)) return false;
    file << uint32_t(m_fontType | m_codePage << 8) << m_reserved;
    if (m_fontType == kStatic || m_fontType == kNumeric) {
        file << (m_texture ? m_texture->GetNameForSave() : String());
        file.WriteBuffer(m_glyphWidths, 1, sizeof m_glyphWidths);
    } else if (m_fontType == kDynamic) {
        file << m_textureSize << m_file.GetSize();
        file.WriteBuffer(m_file.GetData(), 1, m_file.GetSize());
    }
    if (!file.Close()) return false;
    SetFlag(kModified, false);
    return true;
}

void GFXFont::FreeDeviceData() {
    if (m_face) m_face->RemoveTextures();
}

}  // namespace Corvane::EngineCore
