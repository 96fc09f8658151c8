#pragma once

#include "EngineCore/LowLevel/Graphics/GFXFontFace.h"

namespace Corvane::EngineCore {

/// Turns text into glyphs, and breaks it into lines. All widths are in glyph heights.
///
/// A glyph's number is its place in the texture of a static font, and its character code up to 255 in all
/// others.
class GFXFont final : public Allocated<Memory::kGeneral>, public Resource, public GFXDeviceObject {
public:
    enum FontType : uint8_t {
        kNoFont = 0,
        kStatic = 1,   ///< a texture with 16 by 16 glyphs in the order of a code page
        kNumeric = 2,  ///< a texture with 4 by 4 glyphs: digits and some signs
        kDynamic = 3,  ///< a font file
    };
    enum CodePage : uint8_t {
        kANSI = 0,
        kISO8859_2 = 2,
        kISO8859_5 = 5,
        kISO8859_6 = 6,  ///< with the forms that Arabic letters take in a word
        kISO8859_7 = 7,
        kISO8859_9 = 9,
        kISO8859_15 = 15,
    };
    /// How a text is set.
    struct TextStyle {
        /// Otherwise, each byte is a character.
        bool utf8 = false;
        bool rightToLeft = false;
        /// Gives every glyph the width 1.
        bool fixedWidth = false;
        /// Of the glyphs, as a share of the box's height.
        float height = 1;
        float letterSpacing = 0;
        /// In glyph heights, too.
        float lineSpacing = 0;
    };
    struct TextLine {
        uint32_t first;
        uint32_t count;
        /// Otherwise, the text goes on in the next line.
        bool endsParagraph;
    };

    static Ref<GFXFont> Create(FontType type = kStatic);

    FontType GetFontType() const { return m_fontType; }
    void SetType(FontType type);
    /// False while its texture is loading, and for good when texture or font file are missing.
    bool IsDrawable() const {
        return m_face || (m_texture && m_texture->GetDeviceTexture() && m_fontType != kDynamic);
    }

    /// The lines that a text takes in a box of this width, in box heights; at least one.
    uint32_t CountLines(const char* text, const TextStyle& style, float boxWidth);

    // The steps from a text to its picture.

    uint16_t GetGlyphIndexFromCharCode(uint32_t code);
    /// The cursor comes as the number of bytes before it, and becomes that of glyphs.
    void ConvertTextToGlyphList(const char* text, bool utf8, Array<uint16_t>& glyphs, uint32_t& cursor);
    /// Breaks between words where it can. With `clip`, lines that would leave the box at its bottom are left
    /// out, and the result is false.
    bool ComputeGlyphListBreaks(const Array<uint16_t>& glyphs, const TextStyle& style, float boxWidth,
                                bool clip, Array<TextLine>& lines);
    /// Joins the letters of Arabic words. Only static fonts have the glyphs for it.
    void ConvertGlyphListToCursive(uint16_t* glyphs, uint32_t count) const;
    /// Brings a line into the order in which it is drawn. False where it stays as it is: in all but static
    /// fonts.
    bool ConvertGlyphListToRTL(uint16_t* glyphs, uint32_t count) const;
    /// How far the pen goes for some glyphs. It may be a little further than lines are broken for.
    float ComputeGlyphListWidth(const uint16_t* glyphs, uint32_t count, const TextStyle& style);
    float GetGlyphAdvance(uint16_t glyph) {
        return m_face ? m_face->GetAdvance(glyph) : GetGlyphWidth(glyph);
    }
    float GetGlyphWidth(uint16_t glyph) {
        return m_face ? m_face->GetWidth(glyph) : float(m_glyphWidths[GetSlot(glyph)]) / 255;
    }
    /// The height in pixels of the pictures that there are, or can be, for glyphs of a height.
    uint32_t GetPictureHeight(float height) const;
    /// In how many places of a pixel the pen may stand.
    uint32_t GetPlacesPerPixel(uint32_t pictureHeight) const {
        return m_face ? GFXFontFace::GetPlacesPerPixel(pictureHeight) : 1;
    }
    GFXGlyphPicture GetGlyphPicture(uint16_t glyph, uint32_t pictureHeight, uint32_t place = 0);

    // What files hold.

    GFXTexture* StaticFontGetTexture() const { return m_texture; }
    void StaticFontSetTexture(GFXTexture* texture) { m_texture = texture; }
    void StaticFontSetCodePage(CodePage codePage);
    /// In Unicode; 0 for a slot without a character.
    uint32_t StaticFontGetCharCodeFromGlyphIndex(uint8_t slot) const { return m_charCodes[slot]; }
    void StaticFontSetGlyphWidth(uint8_t slot, float width);
    /// Becomes a dynamic font with the content of a font file. False when there is none.
    bool DynamicFontImportData(const String& path);
    /// Of a texture with 16 by 16 glyphs, by whose widths lines are broken. Becomes the nearest power of two.
    void DynamicFontSetPreferredTextureSize(uint16_t size);

    bool SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const override;
    bool Load() override;
    bool Save() override;
    void FreeDeviceData() override;
    /// Glyphs are drawn again when they are needed.
    bool AllocDeviceData(bool) override { return true; }

private:
    explicit GFXFont(FontType type);

    uint8_t GetSlot(uint16_t glyph) const;
    bool IsCursive() const { return m_fontType == kStatic && m_codePage == kISO8859_6; }
    /// Puts the one glyph that both letters share in the place of the lam.
    static bool JoinLamAlef(Array<uint16_t>& glyphs, uint16_t glyph);
    void OpenFace();

    /// Kept for the tools that wrote it.
    uint32_t m_reserved = 0;
    FontType m_fontType;

    Ref<GFXTexture> m_texture;
    uint8_t m_glyphWidths[256];
    CodePage m_codePage = kANSI;
    /// By slot.
    uint32_t m_charCodes[256];
    /// The places of characters beyond 255.
    IntegerHashTable<uint8_t> m_slots;

    /// Preferred for the textures that glyphs are drawn into.
    uint16_t m_textureSize = 512;
    Buffer m_file;
    std::unique_ptr<GFXFontFace> m_face;
};

}  // namespace Corvane::EngineCore
