#include "EngineCore/LowLevel/Graphics/GFXFontFace.h"

#include <ft2build.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

#include FT_FREETYPE_H
#include FT_OUTLINE_H

namespace Corvane::EngineCore {

namespace {

/// When they are full, all of them go: most often they hold sizes that were seen for a moment.
constexpr uint32_t kMaxTextures = 16;
constexpr uint32_t kMinTextureSize = 512;
constexpr uint32_t kMaxTextureSize = 2048;
/// Keeps the neighbours out of glyphs that are drawn turned or enlarged.
constexpr uint32_t kGap = 1;
/// Behind the white texel in the corner.
constexpr uint32_t kFirstColumn = 1 + kGap;

}  // namespace

std::unique_ptr<GFXFontFace> GFXFontFace::Open(const Buffer& file, uint32_t textureSize) {
    std::unique_ptr<GFXFontFace> face(new GFXFontFace(file, textureSize));
    const bool isUsable = face && face->m_face && FT_IS_SCALABLE(face->m_face) &&
                          face->m_face->units_per_EM > 0 &&
                          face->m_metrics.AddEmpty(kFixedGlyphs) != face->m_metrics.kNone;
    return isUsable ? std::move(face) : nullptr;
}

GFXFontFace::GFXFontFace(const Buffer& file, uint32_t textureSize)
    : m_textureSize(std::bit_floor(std::clamp(textureSize, kMinTextureSize, kMaxTextureSize))),
      m_measuredHeight(std::clamp(textureSize / 16, 1u, kMaxHeight)) {
    if (FT_Init_FreeType(&m_library) != 0) return;
    if (FT_New_Memory_Face(m_library, file.GetData(), FT_Long(file.GetSize()), 0, &m_face) != 0) return;
    // A glyph height is the font's nominal size, which has no room for all that a line may hold. Capitals and
    // descenders fit; accents on capitals stand out at the top.
    const float ascent = std::max<float>(m_face->ascender, 0);
    const float descent = std::max<float>(-m_face->descender, 0);
    m_baseline = ascent + descent > 0 ? descent / (ascent + descent) : 0;
}

GFXFontFace::~GFXFontFace() {
    if (m_face) FT_Done_Face(m_face);
    if (m_library) FT_Done_FreeType(m_library);
}

uint16_t GFXFontFace::FindGlyph(uint32_t code) {
    if (const uint16_t* known = m_glyphs.Get(code)) return *known;
    if (m_metrics.GetCount() > UINT16_MAX || FT_Get_Char_Index(m_face, code) == 0) return ' ';
    const uint32_t glyph = m_metrics.AddEmpty();
    if (glyph == m_metrics.kNone) return ' ';
    Measure(m_metrics[glyph], code);
    m_glyphs.Add(code, uint16_t(glyph));
    return uint16_t(glyph);
}

void GFXFontFace::Measure(Metrics& metrics, uint32_t code) {
    metrics.isKnown = true;
    // Control characters take no room.
    if (code < ' ') return;
    metrics.advance = 0.5f;
    metrics.width = 127 / 255.f;
    metrics.index = FT_Get_Char_Index(m_face, code);
    if (metrics.index == 0) metrics.index = FT_Get_Char_Index(m_face, ' ');
    if (metrics.index == 0) return;
    if (FT_Load_Glyph(m_face, metrics.index, FT_LOAD_NO_SCALE) == 0)
        metrics.advance = float(m_face->glyph->advance.x) / m_face->units_per_EM - kUsualSpacing;

    // Authors have fitted their boxes to textures with 16 by 16 glyphs, whose widths are those of the
    // pictures, in steps of 1/255.
    if (FT_Set_Pixel_Sizes(m_face, m_measuredHeight, m_measuredHeight) != 0 ||
        FT_Load_Glyph(m_face, metrics.index, FT_LOAD_NO_BITMAP) != 0)
        return;
    FT_BBox box;
    FT_Outline_Get_CBox(&m_face->glyph->outline, &box);
    const FT_Pos pixels = ((box.xMax + 63) >> 6) - (box.xMin >> 6);
    if (pixels > 0) metrics.width = float(std::min<FT_Pos>(pixels * 255 / m_measuredHeight, 255)) / 255;
}

const GFXGlyphPicture& GFXFontFace::GetPicture(uint16_t glyph, uint32_t height, uint32_t place) {
    height = std::clamp(height, 1u, kMaxHeight);
    const uint32_t placeCount = GetPlacesPerPixel(height), index = glyph * placeCount + place % placeCount;
    Array<Picture>& pictures = m_pictures[height];
    if (index < pictures.GetCount() && pictures[index].isKnown) return pictures[index];

    // First, as this may remove all others.
    const GFXGlyphPicture picture = Draw(GetMetrics(glyph).index, height, place);
    static constexpr GFXGlyphPicture kNothing;
    if (index >= pictures.GetCount() &&
        pictures.AddEmpty(m_metrics.GetCount() * placeCount - pictures.GetCount()) == pictures.kNone) {
        return kNothing;
    }
    pictures[index] = {picture, true};
    return pictures[index];
}

GFXGlyphPicture GFXFontFace::Draw(uint32_t index, uint32_t height, uint32_t place) {
    if (index == 0 || FT_Set_Pixel_Sizes(m_face, height, height) != 0 ||
        FT_Load_Glyph(m_face, index, FT_LOAD_NO_BITMAP | FT_LOAD_TARGET_LIGHT) != 0) {
        return {};
    }
    const FT_GlyphSlot slot = m_face->glyph;
    // A damaged file may ask for anything.
    const FT_Pos limit = FT_Pos(m_textureSize / 2) << 6;
    FT_Outline_Translate(&slot->outline, FT_Pos(place * 64 / kMaxPlaces), 0);
    if (slot->metrics.width > limit || slot->metrics.height > limit ||
        FT_Render_Glyph(slot, FT_RENDER_MODE_NORMAL) != 0) {
        return {};
    }
    const FT_Bitmap& bitmap = slot->bitmap;
    uint32_t x, y;
    if (bitmap.width == 0 || bitmap.rows == 0 || !m_texels.SetDataSize(bitmap.width * bitmap.rows * 4) ||
        !Allocate(bitmap.width, bitmap.rows, x, y)) {
        return {};
    }

    uint8_t* texel = m_texels.GetData();
    for (uint32_t row = bitmap.rows; row-- > 0;) {
        const uint8_t* coverage = bitmap.buffer + ptrdiff_t(row) * bitmap.pitch;
        for (uint32_t i = 0; i < bitmap.width; ++i, texel += 4) {
            std::memset(texel, 255, 3);
            texel[3] = coverage[i];
        }
    }
    GFXTexture* texture = m_textures.GetLast();
    texture->UpdateData(m_texels.GetData(), uint16_t(x), uint16_t(y), uint16_t(bitmap.width),
                        uint16_t(bitmap.rows));

    const float left = float(slot->bitmap_left);
    const float top = std::round(m_baseline * float(height)) + float(slot->bitmap_top);
    const Vector2 size = {float(bitmap.width), float(bitmap.rows)};
    const Vector2 min = {left, top - size.y}, textureMin = {float(x), float(y)};
    const float toHeights = 1 / float(height), toTexture = 1 / float(m_textureSize);
    return {texture, min * toHeights, (min + size) * toHeights, textureMin * toTexture,
            (textureMin + size) * toTexture};
}

bool GFXFontFace::Allocate(uint32_t width, uint32_t height, uint32_t& x, uint32_t& y) {
    if (m_x + width > m_textureSize) {
        m_x = kFirstColumn;
        m_y += m_rowHeight;
        m_rowHeight = 0;
    }
    if ((m_textures.IsEmpty() || m_y + height > m_textureSize) && !AddTexture()) return false;
    x = m_x;
    y = m_y;
    m_x += width + kGap;
    m_rowHeight = std::max(m_rowHeight, height + kGap);
    return true;
}

bool GFXFontFace::AddTexture() {
    if (m_textures.GetCount() >= kMaxTextures) RemoveTextures();
    const Ref<GFXTexture> added = GFXTexture::Create();
    if (!added) return false;

    Buffer texels;
    if (!texels.SetDataSize(m_textureSize * m_textureSize * 4)) return false;
    // White all over, so that filtering finds no other colour at the glyphs' edges; but only the first texel
    // is seen.
    constexpr uint8_t kTransparent[] = {255, 255, 255, 0};
    for (uint32_t i = 0; i < texels.GetSize(); i += 4) std::memcpy(texels.GetData() + i, kTransparent, 4);
    texels.GetData()[3] = 255;
    const auto side = uint16_t(m_textureSize);
    if (!added->CreateColor32(side, side, GFXTexture::kDynamic, texels.GetData())) return false;

    m_x = kFirstColumn;
    m_y = m_rowHeight = 0;
    return m_textures.Add(added) != m_textures.kNone;
}

void GFXFontFace::RemoveTextures() {
    for (Array<Picture>& pictures : m_pictures) pictures.RemoveAll(true);
    m_textures.RemoveAll(true);
}

}  // namespace Corvane::EngineCore
