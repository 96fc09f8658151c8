#include "EngineCore/LowLevel/Graphics/GFXFont.h"

#include <iconv.h>

#include <algorithm>

namespace Corvane::EngineCore {

namespace {

const char* GetCodePageName(GFXFont::CodePage codePage) {
    switch (codePage) {
        case GFXFont::kANSI:
            return "CP1252";
        case GFXFont::kISO8859_2:
            return "ISO-8859-2";
        case GFXFont::kISO8859_5:
            return "ISO-8859-5";
        case GFXFont::kISO8859_6:
            return "ISO-8859-6";
        case GFXFont::kISO8859_7:
            return "ISO-8859-7";
        case GFXFont::kISO8859_9:
            return "ISO-8859-9";
        case GFXFont::kISO8859_15:
            return "ISO-8859-15";
    }
    return nullptr;
}

/// The forms of Arabic letters fill the places that their code page leaves free.
struct ArabicForm {
    uint8_t slot;
    uint16_t code;
};

constexpr ArabicForm kArabicForms[] = {
    {0x1F, 0xFEFC}, {0x7F, 0xFEFB}, {0x80, 0xFE8E}, {0x81, 0xFE90}, {0x82, 0xFE91}, {0x83, 0xFE92},
    {0x84, 0xFE94}, {0x85, 0xFE96}, {0x86, 0xFE97}, {0x87, 0xFE98}, {0x88, 0xFE9A}, {0x89, 0xFE9B},
    {0x8A, 0xFE9C}, {0x8B, 0xFE9E}, {0x8C, 0xFE9F}, {0x8D, 0xFEA0}, {0x8E, 0xFEA2}, {0x8F, 0xFEA3},
    {0x90, 0xFEA4}, {0x91, 0xFEA6}, {0x92, 0xFEA7}, {0x93, 0xFEA8}, {0x94, 0xFEAA}, {0x95, 0xFEAC},
    {0x96, 0xFEAE}, {0x97, 0xFEB0}, {0x98, 0xFEB2}, {0x99, 0xFEB3}, {0x9A, 0xFEB4}, {0x9B, 0xFEB6},
    {0x9C, 0xFEB7}, {0x9D, 0xFEB8}, {0x9E, 0xFEBA}, {0x9F, 0xFEBB}, {0xA1, 0xFEBC}, {0xA2, 0xFEBE},
    {0xA3, 0xFEBF}, {0xA5, 0xFEC0}, {0xA6, 0xFEC2}, {0xA7, 0xFEC3}, {0xA8, 0xFEC4}, {0xA9, 0xFEC6},
    {0xAA, 0xFEC7}, {0xAB, 0xFEC8}, {0xAE, 0xFECA}, {0xAF, 0xFECB}, {0xB0, 0xFECC}, {0xB1, 0xFECE},
    {0xB2, 0xFECF}, {0xB3, 0xFED0}, {0xB4, 0xFED2}, {0xB5, 0xFED3}, {0xB6, 0xFED4}, {0xB7, 0xFED6},
    {0xB8, 0xFED7}, {0xB9, 0xFED8}, {0xBA, 0xFEDA}, {0xBC, 0xFEDB}, {0xBD, 0xFEDC}, {0xBE, 0xFEDE},
    {0xC0, 0xFEDF}, {0xDB, 0xFEE0}, {0xDC, 0xFEE2}, {0xDD, 0xFEE3}, {0xDE, 0xFEE4}, {0xDF, 0xFEE6},
    {0xF3, 0xFEE7}, {0xF4, 0xFEE8}, {0xF5, 0xFEEA}, {0xF6, 0xFEEB}, {0xF7, 0xFEEC}, {0xF8, 0xFEEE},
    {0xF9, 0xFEF0}, {0xFA, 0xFEF2}, {0xFB, 0xFEF3}, {0xFC, 0xFEF4}, {0xFD, 0xFE8A}, {0xFE, 0xFE8B},
    {0xFF, 0xFE8C},
};

/// The places of a letter's joined forms; alone, it keeps its own.
struct CursiveLetter {
    uint8_t slot;
    uint8_t initial;
    uint8_t medial;
    uint8_t final;
};

constexpr CursiveLetter kCursiveLetters[] = {
    {0xC6, 0xFE, 0xFF, 0xFD}, {0xC7, 0xC7, 0x80, 0x80}, {0xC8, 0x82, 0x83, 0x81}, {0xC9, 0x84, 0x84, 0x84},
    {0xCA, 0x86, 0x87, 0x85}, {0xCB, 0x89, 0x8A, 0x88}, {0xCC, 0x8C, 0x8D, 0x8B}, {0xCD, 0x8F, 0x90, 0x8E},
    {0xCE, 0x92, 0x93, 0x91}, {0xCF, 0xCF, 0x94, 0x94}, {0xD0, 0xD0, 0x95, 0x95}, {0xD1, 0xD1, 0x96, 0x96},
    {0xD2, 0xD2, 0x97, 0x97}, {0xD3, 0x99, 0x9A, 0x98}, {0xD4, 0x9C, 0x9D, 0x9B}, {0xD5, 0x9F, 0xA1, 0x9E},
    {0xD6, 0xA3, 0xA5, 0xA2}, {0xD7, 0xA7, 0xA8, 0xA6}, {0xD8, 0xAA, 0xAB, 0xA9}, {0xD9, 0xAF, 0xB0, 0xAE},
    {0xDA, 0xB2, 0xB3, 0xB1}, {0xE1, 0xB5, 0xB6, 0xB4}, {0xE2, 0xB8, 0xB9, 0xB7}, {0xE3, 0xBC, 0xBD, 0xBA},
    {0xE4, 0xC0, 0xDB, 0xBE}, {0xE5, 0xDD, 0xDE, 0xDC}, {0xE6, 0xF3, 0xF4, 0xDF}, {0xE7, 0xF6, 0xF7, 0xF5},
    {0xE8, 0xE8, 0xF8, 0xF8}, {0xE9, 0xE9, 0xE9, 0xF9}, {0xEA, 0xFB, 0xFC, 0xFA},
};

/// Letters and forms that the next letter does not join. The hamza joins none before it, either.
constexpr uint8_t kHamza = 0xC1;
constexpr uint8_t kEndsOfJoins[] = {0x1F, 0x7F, 0x80, 0x84, 0x94, 0x95, 0x96, 0x97, kHamza, 0xC2, 0xC3, 0xC4,
                                    0xC5, 0xC7, 0xC9, 0xCF, 0xD0, 0xD1, 0xD2, 0xE8, 0xE9,   0xF8, 0xF9};

/// Arabic punctuation and a few other signs have their places among the letters.
constexpr uint8_t kSigns[] = {0xA0, 0xA4, 0xAC, 0xAD, 0xBB, 0xBF};

bool IsLetter(uint16_t glyph) {
    return glyph == 0x1F || (glyph >= 0x7F && std::ranges::find(kSigns, glyph) == std::end(kSigns));
}

/// They stand above or below a letter, and don't keep it from joining the next.
bool IsVowelMark(uint16_t glyph) {
    return glyph >= 0xEB && glyph <= 0xF2;
}

/// Whether the letter before this place joins what comes there.
bool JoinsPrevious(const uint16_t* glyphs, uint32_t place) {
    while (place > 0 && IsVowelMark(glyphs[place - 1])) --place;
    return place > 0 && IsLetter(glyphs[place - 1]) &&
           std::ranges::find(kEndsOfJoins, glyphs[place - 1]) == std::end(kEndsOfJoins);
}

}  // namespace

void GFXFont::StaticFontSetCodePage(CodePage codePage) {
    m_codePage = codePage;
    m_slots.RemoveAll(false);
    std::fill_n(m_charCodes, std::size(m_charCodes), 0);
    const char* name = GetCodePageName(codePage);
    const iconv_t converter = name ? iconv_open("UTF-32LE", name) : iconv_t(-1);
    if (converter == iconv_t(-1)) return;
    for (uint32_t slot = 0; slot < 0x100; ++slot) {
        // Only the first code page has glyphs for control characters.
        if (codePage != kANSI && (slot < ' ' || (slot >= 0x7F && slot < 0xA0))) continue;
        char byte = char(slot), *source = &byte;
        char* target = reinterpret_cast<char*>(&m_charCodes[slot]);
        size_t sourceSize = 1, targetSize = sizeof m_charCodes[slot];
        // A free place gives no code.
        iconv(converter, &source, &sourceSize, &target, &targetSize);
    }
    iconv_close(converter);
    if (codePage == kISO8859_6) {
        for (const ArabicForm& form : kArabicForms) m_charCodes[form.slot] = form.code;
    }
    for (uint32_t slot = 0; slot < 0x100; ++slot) {
        if (m_charCodes[slot] > 0xFF) m_slots.Add(m_charCodes[slot], uint8_t(slot));
    }
}

bool GFXFont::JoinLamAlef(Array<uint16_t>& glyphs, uint16_t glyph) {
    constexpr uint16_t kLam = 0xE4, kAlef = 0xC7, kAlefs[] = {0xC3, 0xC5, kAlef};
    constexpr uint16_t kIsolated = 0x7F, kFinal = 0x1F;
    const uint32_t count = glyphs.GetCount();
    if (count == 0 || glyphs[count - 1] != kLam || std::ranges::find(kAlefs, glyph) == std::end(kAlefs))
        return false;
    // Only the plain alef has both forms.
    const bool isFinal = glyph == kAlef && JoinsPrevious(glyphs.GetData(), count - 1);
    glyphs[count - 1] = isFinal ? kFinal : kIsolated;
    return true;
}

void GFXFont::ConvertGlyphListToCursive(uint16_t* glyphs, uint32_t count) const {
    if (!IsCursive()) return;
    for (uint32_t i = 0; i < count; ++i) {
        const auto* letter =
            std::ranges::find(kCursiveLetters, glyphs[i], [](const CursiveLetter& row) { return row.slot; });
        if (letter == std::end(kCursiveLetters)) continue;
        const uint16_t* const next = std::find_if_not(glyphs + i + 1, glyphs + count, IsVowelMark);
        const bool endsWord = next == glyphs + count || !IsLetter(*next) || *next == kHamza;
        if (JoinsPrevious(glyphs, i))
            glyphs[i] = endsWord ? letter->final : letter->medial;
        else if (!endsWord)
            glyphs[i] = letter->initial;
    }
}

}  // namespace Corvane::EngineCore
