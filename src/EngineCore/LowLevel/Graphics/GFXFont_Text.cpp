#include "EngineCore/LowLevel/Graphics/GFXFont.h"

#include <algorithm>
#include <cstring>

#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Core/Unicode.h"

namespace Corvane::EngineCore {

namespace {

bool IsDigit(uint16_t glyph) {
    return glyph >= '0' && glyph <= '9';
}

/// Marks behind which a line may end without a space.
bool IsMark(uint16_t glyph) {
    return glyph == ',' || glyph == '.' || glyph == '!';
}

/// Whether a UTF-8 character begins here, and the text ends before it does.
bool IsCutOff(const uint8_t* bytes) {
    if (*bytes < 0xC2 || *bytes > 0xF4) return false;
    while (*++bytes)
        if ((*bytes & 0xC0) != 0x80) return false;
    return true;
}

}  // namespace

uint16_t GFXFont::GetGlyphIndexFromCharCode(uint32_t code) {
    if (m_face) return m_face->GetGlyph(code);
    if (code <= 0xFF) return uint16_t(code);
    const uint8_t* slot = m_slots.Get(code);
    return slot ? *slot : ' ';
}

uint8_t GFXFont::GetSlot(uint16_t glyph) const {
    if (m_fontType != kNumeric) return uint8_t(glyph);
    constexpr char kSigns[] = "0123456789-+./%";
    const char* sign = glyph > 0 && glyph < 0x80 ? std::strchr(kSigns, glyph) : nullptr;
    return uint8_t(sign ? sign - kSigns : 15);
}

void GFXFont::ConvertTextToGlyphList(const char* text, bool utf8, Array<uint16_t>& glyphs, uint32_t& cursor) {
    glyphs.RemoveAll(false);
    const uint32_t size = text ? uint32_t(std::strlen(text)) : 0;
    const uint32_t cursorByte = cursor;
    cursor = Array<uint16_t>::kNone;
    // At most one glyph for each byte.
    if (!glyphs.Reserve(size)) return;

    const auto* bytes = reinterpret_cast<const uint8_t*>(text);
    bool isBroken = false;
    for (uint32_t i = 0; i < size;) {
        if (i >= cursorByte && cursor == glyphs.kNone) cursor = glyphs.GetCount();
        uint32_t code = bytes[i], length = 1;
        if (utf8 && code >= 0x80) {
            length = Unicode::UTF8toUCS4(bytes + i, code);
            // A text that appears bit by bit may end within a letter, which is shown once it is whole.
            if (length == 0 && !isBroken && IsCutOff(bytes + i)) break;
            // What else is no character is shown byte by byte, and so is the end of such a text.
            if (length == 0) code = bytes[i], length = 1, isBroken = true;
        }
        i += length;
        if (code == '\r') continue;
        const uint16_t glyph = GetGlyphIndexFromCharCode(code);
        if (!IsCursive() || !JoinLamAlef(glyphs, glyph)) glyphs.Add(glyph);
    }
    if (cursor == glyphs.kNone) cursor = glyphs.GetCount();
}

bool GFXFont::ComputeGlyphListBreaks(const Array<uint16_t>& glyphs, const TextStyle& style, float boxWidth,
                                     bool clip, Array<TextLine>& lines) {
    // A line that fills its box exactly is not cut for a rounding error.
    constexpr float kBottom = 1.0001f;
    lines.RemoveAll(false);
    const float limit = boxWidth * Math::InvIfNotNull(style.height);
    float lineBottom = style.height;
    if (clip && lineBottom > kBottom) return false;

    uint32_t first = 0, i = 0;
    /// With the space behind each glyph.
    float width = 0;
    /// The last place where the line may end, and where the next one would go on.
    struct {
        uint32_t end, next;
        bool exists, isMark;
    } chance = {};
    /// Whether this is a word that seemed too long for any line. It is measured anew, as it is drawn.
    bool isCut = false;

    const auto endLine = [&](uint32_t end, uint32_t next, bool endsParagraph) {
        lines.Add({first, end - first, endsParagraph});
        first = i = next;
        width = 0;
        chance.exists = false;
        lineBottom += style.height * (1 + style.lineSpacing);
        return !clip || lineBottom <= kBottom;
    };
    while (i < glyphs.GetCount()) {
        const uint16_t glyph = glyphs[i];
        if (glyph == ' ' || glyph == '\n') isCut = false;
        if (glyph == '\n') {
            if (!endLine(i, i + 1, true)) return false;
            continue;
        }
        const float glyphWidth = style.fixedWidth ? 1 : isCut ? GetGlyphAdvance(glyph) : GetGlyphWidth(glyph);
        // The first glyph of a line stays there, however wide it is.
        if (width + glyphWidth < limit || (i == first && (i > 0 || isCut))) {
            width += glyphWidth + style.letterSpacing;
            ++i;
            if (glyph == ' ')
                chance = {i - 1, i, true, false};
            else if (IsMark(glyph) && (!chance.exists || chance.isMark))
                chance = {i, i, true, true};
            continue;
        }
        // A box too narrow for its first glyph stays empty.
        if (i == 0) return false;

        if (glyph == ' ') {
            if (!endLine(i, i + 1, false)) return false;
        } else if (chance.exists) {
            if (!endLine(chance.end, chance.next, false)) return false;
        } else if (isCut) {
            if (!endLine(i, i, false)) return false;
        } else {
            isCut = true;
            i = first;
            width = 0;
        }
    }
    lines.Add({first, glyphs.GetCount() - first, true});
    return true;
}

uint32_t GFXFont::CountLines(const char* text, const TextStyle& style, float boxWidth) {
    Array<uint16_t> glyphs;
    Array<TextLine> lines;
    uint32_t cursor = 0;
    ConvertTextToGlyphList(text, style.utf8, glyphs, cursor);
    ComputeGlyphListBreaks(glyphs, style, boxWidth, false, lines);
    return std::max(lines.GetCount(), 1u);
}

bool GFXFont::ConvertGlyphListToRTL(uint16_t* glyphs, uint32_t count) const {
    if (m_fontType != kStatic) return false;
    uint16_t* const end = glyphs + count;
    std::reverse(glyphs, end);
    // Numbers are read from left to right.
    for (uint16_t* digits = glyphs; (digits = std::find_if(digits, end, IsDigit)) != end;) {
        uint16_t* const next = std::find_if_not(digits, end, IsDigit);
        std::reverse(digits, next);
        digits = next;
    }
    return true;
}

float GFXFont::ComputeGlyphListWidth(const uint16_t* glyphs, uint32_t count, const TextStyle& style) {
    if (count == 0) return 0;
    float width = style.letterSpacing * float(count - 1);
    for (uint32_t i = 0; i < count; ++i) width += style.fixedWidth ? 1 : GetGlyphAdvance(glyphs[i]);
    return width;
}

}  // namespace Corvane::EngineCore
