#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "EngineCore/LowLevel/Core/Math.h"

namespace Corvane::EngineCore {

namespace {

using Vertex = GFX2DCanvas::Vertex;

/// How far lengths in pixels may be off, to either side. Where half a pixel decides, equal boxes have equal
/// texts all the same.
constexpr float kTolerance = 0.003f;

/// Places between the glyphs of a text, or of a line.
struct Marks {
    uint32_t cursor;
    uint32_t selectionStart;
    uint32_t selectionEnd;
};

/// Draws the lines of one text. All lengths are in pixels, but for the font's, which are in glyph heights.
class TextPainter {
public:
    TextPainter(GFX2DCanvas& canvas, GFXFont& font, const GFX2DText& text)
        : m_canvas(canvas),
          m_font(font),
          m_text(text),
          m_min(canvas.ToPixels(text.min)),
          m_max(canvas.ToPixels(text.max)),
          m_turn(canvas, (m_min + m_max) * 0.5f, text.rotation),
          m_height(text.style.height * (m_max.y - m_min.y)),
          m_unit(m_height * canvas.GetStretch()),
          m_pictureHeight(font.GetPictureHeight(m_height - kTolerance)),
          m_placesPerPixel(float(font.GetPlacesPerPixel(m_pictureHeight))),
          m_color(GFX2DCanvas::PackColor(text.color)) {
        // Pictures that have the right size are drawn texel by pixel, even if the height is a fraction off.
        const bool isExact =
            std::abs(float(m_pictureHeight) - m_height) <= 0.5f + kTolerance && canvas.GetStretch() == 1;
        m_pictureScale =
            isExact ? Vector2(float(m_pictureHeight), float(m_pictureHeight)) : Vector2(m_unit, m_height);
        m_isAligned = isExact && m_turn.IsNone();
        m_bottom = m_min.y + text.cropBottom * (m_max.y - m_min.y);
        m_top = m_max.y - text.cropTop * (m_max.y - m_min.y);
    }

    /// In box heights.
    float GetBoxWidth() const {
        return (m_max.x - m_min.x) / m_canvas.GetStretch() * Math::InvIfNotNull(m_max.y - m_min.y);
    }
    void Draw(Array<uint16_t>& glyphs, std::span<const GFXFont::TextLine> lines, const Marks& marks) {
        const float pitch = m_height * (1 + m_text.style.lineSpacing);
        const float textHeight = m_height + pitch * float(lines.size() - 1);
        float bottom = m_max.y - m_height;
        if (m_text.alignmentV == GFX2DText::kCenter) bottom -= (m_max.y - m_min.y - textHeight) / 2;
        for (uint32_t i = 0; i < lines.size(); ++i, bottom -= pitch) {
            const GFXFont::TextLine& line = lines[i];
            const bool hasCursor = m_text.cursor != GFX2DText::kNoCursor && marks.cursor >= line.first &&
                                   (i + 1 == lines.size() || marks.cursor < lines[i + 1].first);
            // Accents may stand out at the top.
            const bool isVisible = bottom < m_canvas.GetSize().y && bottom + m_height * 1.5f > 0;
            if (!isVisible && m_turn.IsNone()) continue;
            const auto getPlace = [&](uint32_t place) {
                return std::min(place - std::min(place, line.first), line.count);
            };
            DrawLine(glyphs.GetData() + line.first, line, bottom,
                     {hasCursor ? getPlace(marks.cursor) : line.count + 1, getPlace(marks.selectionStart),
                      getPlace(marks.selectionEnd)});
        }
    }

private:
    void DrawLine(uint16_t* glyphs, const GFXFont::TextLine& line, float bottom, Marks marks) {
        const GFXFont::TextStyle& style = m_text.style;
        m_font.ConvertGlyphListToCursive(glyphs, line.count);
        if (style.rightToLeft && m_font.ConvertGlyphListToRTL(glyphs, line.count)) {
            if (marks.cursor <= line.count) marks.cursor = line.count - marks.cursor;
            marks.selectionStart = line.count - marks.selectionStart;
            marks.selectionEnd = line.count - marks.selectionEnd;
        }

        float x = m_min.x, wordSpacing = 0, letterSpacing = style.letterSpacing * m_unit;
        float room = m_max.x - m_min.x - m_font.ComputeGlyphListWidth(glyphs, line.count, style) * m_unit;
        // A line that just fits has less between its letters than it would like to.
        if (room < 0 && line.count > 1) {
            letterSpacing += room / float(line.count - 1);
            room = 0;
        }
        if (m_text.alignmentH == GFX2DText::kCenter) x += room / 2;
        if (m_text.alignmentH == GFX2DText::kRight) x += room;
        if (m_text.alignmentH == GFX2DText::kJustify && !line.endsParagraph) {
            const auto spaces = std::count(glyphs, glyphs + line.count, ' ');
            if (spaces) wordSpacing = room / float(spaces);
        }

        const float y = m_isAligned ? std::floor(bottom + 0.5f + kTolerance) : bottom;
        float cursorX = 0, selectionStartX = 0, selectionEndX = 0;
        for (uint32_t i = 0;; ++i) {
            if (i == marks.cursor) cursorX = x;
            if (i == marks.selectionStart) selectionStartX = x;
            if (i == marks.selectionEnd) selectionEndX = x;
            if (i == line.count) break;
            DrawGlyph(glyphs[i], {x, y});
            const float advance = style.fixedWidth ? 1 : m_font.GetGlyphAdvance(glyphs[i]);
            x += advance * m_unit + letterSpacing;
            if (glyphs[i] == ' ') x += wordSpacing;
        }
        // In the colour of the text, which shows through.
        const GFXColor selectionColor = m_text.color * GFXColor(1, 1, 1, 1 / 3.f);
        if (selectionStartX != selectionEndX) DrawBar(selectionStartX, selectionEndX, y, selectionColor);
        cursorX = std::floor(cursorX + 0.5f);
        if (marks.cursor <= line.count) DrawBar(cursorX, cursorX + 1, y, m_text.cursorColor);
    }

    void DrawGlyph(uint16_t glyph, Vector2 pen) {
        uint32_t place = 0;
        if (m_isAligned) {
            if (!(pen.x > -2 * m_height && pen.x < m_canvas.GetSize().x)) return;
            const float x = std::floor(pen.x * m_placesPerPixel + 0.5f) / m_placesPerPixel;
            pen.x = std::floor(x);
            place = uint32_t((x - pen.x) * m_placesPerPixel);
        }
        const GFXGlyphPicture picture = m_font.GetGlyphPicture(glyph, m_pictureHeight, place);
        if (!picture.texture) return;
        Vector2 min = pen + picture.min * m_pictureScale, max = pen + picture.max * m_pictureScale;
        Vector2 textureMin = picture.textureMin, textureMax = picture.textureMax;
        const float texturePerPixel = (textureMax.y - textureMin.y) / (max.y - min.y);
        if (m_text.cropBottom > 0 && min.y < m_bottom) {
            textureMin.y += (m_bottom - min.y) * texturePerPixel;
            min.y = m_bottom;
        }
        if (m_text.cropTop > 0 && max.y > m_top) {
            textureMax.y -= (max.y - m_top) * texturePerPixel;
            max.y = m_top;
        }
        if (min.y >= max.y) return;

        if (picture.texture != m_texture) SetTexture(picture.texture);
        Vertex* corner = m_canvas.AddQuad();
        corner[0] = {m_turn(min), m_color, textureMin};
        corner[1] = {m_turn({max.x, min.y}), m_color, {textureMax.x, textureMin.y}};
        corner[2] = {m_turn(max), m_color, textureMax};
        corner[3] = {m_turn({min.x, max.y}), m_color, {textureMin.x, textureMax.y}};
    }

    void DrawBar(float left, float right, float bottom, GFXColor color) {
        m_canvas.SetLook({});
        m_texture = nullptr;
        const float top = bottom + m_height;
        Vertex* corner = m_canvas.AddQuad();
        for (const Vector2& point :
             {Vector2(left, bottom), Vector2(right, bottom), Vector2(right, top), Vector2(left, top)}) {
            *corner++ = {m_turn(point), GFX2DCanvas::PackColor(color), {0, 0}};
        }
    }

    void SetTexture(GFXTexture* texture) {
        m_texture = texture;
        const bool isDynamic = m_font.GetFontType() == GFXFont::kDynamic;
        GFX2DCanvas::Look look = {.texture = texture, .hasWhiteCorner = isDynamic};
        // Between glyphs, nothing may be multiplied.
        if (m_text.blendMode != GFX2DShape::kModulate) look.blendMode = m_text.blendMode;
        look.sampling.wrapU = look.sampling.wrapV = GFXDeviceContext::kClampToEdge;
        look.sampling.minFilter = m_text.antialiased && !isDynamic ? GFXDeviceContext::kMinLinearLinearMipmap
                                                                   : GFXDeviceContext::kMinLinear;
        look.sampling.magFilter = GFXDeviceContext::kMagLinear;
        if (m_isAligned && isDynamic) {
            look.sampling.minFilter = GFXDeviceContext::kMinNearest;
            look.sampling.magFilter = GFXDeviceContext::kMagNearest;
        }
        m_canvas.SetLook(look);
    }

    GFX2DCanvas& m_canvas;
    GFXFont& m_font;
    const GFX2DText& m_text;
    const Vector2 m_min;
    const Vector2 m_max;
    const GFX2DCanvas::Turn m_turn;
    /// Of a glyph.
    const float m_height;
    /// A width of 1.
    const float m_unit;
    const uint32_t m_pictureHeight;
    const float m_placesPerPixel;
    Vector2 m_pictureScale;
    bool m_isAligned;
    /// What is beyond is cut away.
    float m_bottom;
    float m_top;
    const uint32_t m_color;
    /// Of the last glyph.
    const GFXTexture* m_texture = nullptr;
};

}  // namespace

bool GFXDevice::Draw2DText(const GFX2DText& text) {
    if (!m_canvas.IsOpen()) return false;
    GFXFont* const font = text.font ? text.font : m_defaultFont.Get();
    if (!font || !font->IsDrawable()) return false;

    TextPainter painter(m_canvas, *font, text);
    const auto convert = [&](uint32_t place) {
        font->ConvertTextToGlyphList(text.text, text.style.utf8, m_textGlyphs, place);
        return place;
    };
    const bool hasSelection = text.selectionStart < text.selectionEnd;
    const uint32_t selectionStart = hasSelection ? convert(text.selectionStart) : 0;
    const uint32_t selectionEnd = hasSelection ? convert(text.selectionEnd) : 0;
    const uint32_t cursor = convert(text.cursor);
    const auto breakLines = [&](bool clip) {
        return font->ComputeGlyphListBreaks(m_textGlyphs, text.style, painter.GetBoxWidth(), clip,
                                            m_textLines);
    };
    const bool isWhole = breakLines(true);
    const uint32_t room = m_textLines.GetCount();
    uint32_t end = room;
    // Who types must see where: the cursor's line is the last one, if it is not among the first.
    if (!isWhole && text.cursor != GFX2DText::kNoCursor) {
        breakLines(false);
        while (end < m_textLines.GetCount() && m_textLines[end].first <= cursor) ++end;
    }
    painter.Draw(m_textGlyphs, {m_textLines.begin() + (end - room), room},
                 {cursor, selectionStart, selectionEnd});
    return true;
}

}  // namespace Corvane::EngineCore
