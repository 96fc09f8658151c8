#include "EngineCore/LowLevel/Graphics/GFXFont.h"

#include <gmock/gmock.h>

#include "tests/Support/FontTest.h"

namespace Corvane::EngineCore {
namespace {

using testing::Contains;
using testing::ElementsAreArray;
using testing::HasSubstr;
using testing::Pair;

using Glyphs = std::vector<uint16_t>;

class GFXFontTest : public Testing::FontTest {
protected:
    GFXFontTest() { SetCreator<GFXFont>(Resource::kFont); }

    static Ref<GFXFont> Create(GFXFont::FontType type, GFXFont::CodePage codePage = GFXFont::kANSI) {
        Ref<GFXFont> created = GFXFont::Create(type);
        created->StaticFontSetCodePage(codePage);
        return created;
    }
    static Glyphs Convert(GFXFont* font, const char* text, bool utf8 = true) {
        Array<uint16_t> glyphs;
        uint32_t cursor = 0;
        font->ConvertTextToGlyphList(text, utf8, glyphs, cursor);
        return {glyphs.begin(), glyphs.end()};
    }
    /// The lines of a text in a font whose glyphs are all as wide as high.
    static std::vector<std::string> Break(const char* text, float boxWidth, GFXFont::TextStyle style = {},
                                          bool clip = false) {
        const Ref<GFXFont> font = Create(GFXFont::kStatic);
        Array<uint16_t> glyphs;
        Array<GFXFont::TextLine> lines;
        uint32_t cursor = 0;
        font->ConvertTextToGlyphList(text, false, glyphs, cursor);
        const bool isWhole = font->ComputeGlyphListBreaks(glyphs, style, boxWidth, clip, lines);
        std::vector<std::string> texts;
        for (const GFXFont::TextLine& line : lines)
            texts.emplace_back(glyphs.begin() + line.first, glyphs.begin() + line.first + line.count);
        if (!isWhole) texts.emplace_back("...");
        return texts;
    }
};

TEST_F(GFXFontTest, CodePagesTellWhereCharactersAre) {
    const struct {
        GFXFont::CodePage codePage;
        const char* text;
        Glyphs glyphs;
    } rows[] = {
        {GFXFont::kANSI, "a€é–", {'a', 0x80, 0xE9, 0x96}},
        {GFXFont::kISO8859_2, "Łódź", {0xA3, 0xF3, 'd', 0xBC}},
        {GFXFont::kISO8859_5, "Ая", {0xB0, 0xEF}},
        {GFXFont::kISO8859_7, "Ωλ", {0xD9, 0xEB}},
        {GFXFont::kISO8859_9, "ğş", {0xF0, 0xFE}},
        {GFXFont::kISO8859_15, "Ž€", {0xB4, 0xA4}},
        // What a font lacks is a space; a broken character is what its bytes say.
        {GFXFont::kISO8859_15, "日x\xFF\r\n", {' ', 'x', 0xFF, '\n'}},
        // One that the end cuts off is still to come.
        {GFXFont::kANSI, "a\xE6\x97", {'a'}},
        // Texts that aren't UTF-8 keep their last letter.
        {GFXFont::kANSI, "25\xB0", {'2', '5', 0xB0}},
        {GFXFont::kANSI, "\xE9t\xE9", {0xE9, 't', 0xE9}},
    };
    for (const auto& row : rows) {
        const Ref<GFXFont> staticFont = Create(GFXFont::kStatic, row.codePage);
        EXPECT_EQ(Convert(staticFont, row.text), row.glyphs) << row.text;
    }

    // And the other way round.
    const struct {
        GFXFont::CodePage codePage;
        uint8_t slot;
        uint32_t code;
    } slots[] = {
        {GFXFont::kANSI, 0x80, 0x20AC},     {GFXFont::kANSI, 0x81, 0},
        {GFXFont::kANSI, 0x1F, 0x1F},       {GFXFont::kISO8859_2, 0x1F, 0},
        {GFXFont::kISO8859_2, 0x9F, 0},     {GFXFont::kISO8859_2, 'a', 'a'},
        {GFXFont::kISO8859_5, 0xFD, 0xA7},  {GFXFont::kISO8859_6, 0x1F, 0xFEFC},
        {GFXFont::kISO8859_6, 0xC1, 0x621}, {GFXFont::CodePage(1), 'a', 0},
    };
    for (const auto& row : slots) {
        EXPECT_EQ(Create(GFXFont::kStatic, row.codePage)->StaticFontGetCharCodeFromGlyphIndex(row.slot),
                  row.code)
            << int(row.codePage) << ", " << int(row.slot);
    }
}

TEST_F(GFXFontTest, ArabicLettersAreJoined) {
    const Ref<GFXFont> arabic = Create(GFXFont::kStatic, GFXFont::kISO8859_6);
    const struct {
        const char* text;
        Glyphs joined;
    } rows[] = {
        {"ب", {0xC8}},
        {"بب", {0x82, 0x81}},
        {"ببب ب", {0x82, 0x83, 0x81, ' ', 0xC8}},
        // Nothing joins an alef from behind, nor a hamza at all.
        {"باب", {0x82, 0x80, 0xC8}},
        {"شيء", {0x9C, 0xFA, 0xC1}},
        // Lam and alef share a glyph.
        {"لا", {0x7F}},
        {"بلا", {0x82, 0x1F}},
        {"الا", {0xC7, 0x7F}},
        {"بلأ", {0x82, 0x7F}},
        // Only letters join; vowel marks don't part them.
        {"بب، بب؛", {0x82, 0x81, 0xAC, ' ', 0x82, 0x81, 0xBB}},
        {"5بب,لا", {'5', 0x82, 0x81, ',', 0x7F}},
        {"بَبٌ", {0x82, 0xEE, 0x81, 0xEC}},
        {"بَلا", {0x82, 0xEE, 0x1F}},
        {"اَب", {0xC7, 0xEE, 0xC8}},
    };
    for (const auto& row : rows) {
        Glyphs glyphs = Convert(arabic, row.text);
        arabic->ConvertGlyphListToCursive(glyphs.data(), uint32_t(glyphs.size()));
        EXPECT_EQ(glyphs, row.joined) << row.text;
    }
}

TEST_F(GFXFontTest, NumbersStayReadableFromRightToLeft) {
    const struct {
        const char* text;
        const char* reversed;
    } rows[] = {{"ab12", "12ba"}, {"x12", "12x"}, {"12", "12"}, {"a1b23c", "c23b1a"}, {"", ""}};
    for (const auto& row : rows) {
        const Ref<GFXFont> staticFont = Create(GFXFont::kStatic);
        Glyphs glyphs = Convert(staticFont, row.text);
        EXPECT_TRUE(staticFont->ConvertGlyphListToRTL(glyphs.data(), uint32_t(glyphs.size())));
        EXPECT_EQ(std::string(glyphs.begin(), glyphs.end()), row.reversed);
    }
    Glyphs glyphs = {'a', 'b'};
    EXPECT_FALSE(font->ConvertGlyphListToRTL(glyphs.data(), 2));
    EXPECT_EQ(glyphs[0], 'a');
}

TEST_F(GFXFontTest, LinesBreakWhereTheyCan) {
    using Lines = std::vector<std::string>;
    EXPECT_EQ(Break("one two", 8), (Lines{"one two"}));
    EXPECT_EQ(Break("one two", 7), (Lines{"one", "two"})) << "a line never fills its box";
    EXPECT_EQ(Break("one two", 4), (Lines{"one", "two"})) << "the space is what doesn't fit";
    EXPECT_EQ(Break("a,bc def", 4), (Lines{"a,", "bc", "def"}));
    EXPECT_EQ(Break("a b,cde", 5), (Lines{"a", "b,", "cde"})) << "spaces come before marks";
    EXPECT_EQ(Break("one\n\ntwo\n", 9), (Lines{"one", "", "two", ""}));
    EXPECT_EQ(Break("abcdefgh", 4), (Lines{"abc", "def", "gh"}));
    EXPECT_EQ(Break("ab", 0.5f), (Lines{"..."})) << "too narrow for any glyph";
    EXPECT_EQ(Break("", 4), (Lines{""}));
    EXPECT_EQ(Break("one two", 8, {.letterSpacing = 0.2f}), (Lines{"one", "two"}));
    EXPECT_EQ(Break("one two", 4, {.height = 0.5f}), (Lines{"one two"})) << "widths are in glyph heights";

    // Only whole lines, as many as there is room for.
    const GFXFont::TextStyle third = {.height = 0.3f}, spaced = {.height = 0.3f, .lineSpacing = 0.2f};
    EXPECT_EQ(Break("a b c d", 0.5f, third, true), (Lines{"a", "b", "c", "..."}));
    EXPECT_EQ(Break("a b c d", 0.5f, spaced, true), (Lines{"a", "b", "..."}));
    EXPECT_EQ(Break("a b c d", 0.5f, spaced), (Lines{"a", "b", "c", "d"}));
    EXPECT_EQ(Break("a", 9, {.height = 1.1f}, true), (Lines{"..."}));

    EXPECT_EQ(font->CountLines("one two", {}, 1.2f), 4u);
    EXPECT_EQ(font->CountLines("iiiiiiiiii iiiiiiiiiiiiiiiiiiii", {}, 1.2f), 1u + 4u)
        << "only what is cut anyway ends where its letters have room";
    EXPECT_EQ(font->CountLines("", {}, 1), 1u);
    EXPECT_EQ(font->CountLines(nullptr, {}, 0), 1u);
}

TEST_F(GFXFontTest, TheCursorStandsBeforeItsByte) {
    Array<uint16_t> glyphs;
    const struct { uint32_t byte, glyph; } rows[] = {{0, 0}, {1, 1}, {3, 2}, {4, 3}, {99, 3}};
    for (const auto& row : rows) {
        uint32_t cursor = row.byte;
        font->ConvertTextToGlyphList("aéb", true, glyphs, cursor);
        EXPECT_EQ(cursor, row.glyph) << row.byte;
    }
}

TEST_F(GFXFontTest, WidthsAreThoseOfTheFile) {
    const GFXFont::TextStyle usual = {.letterSpacing = GFXFontFace::kUsualSpacing};
    const auto measure = [&](const char* text, const GFXFont::TextStyle& style) {
        const Glyphs glyphs = Convert(font, text);
        return font->ComputeGlyphListWidth(glyphs.data(), uint32_t(glyphs.size()), style);
    };
    // In DejaVu Sans, H has 1540 of 2048 units and i has 569.
    EXPECT_NEAR(measure("HiHi", usual), 2 * (1540 + 569) / 2048.f - 0.05f, 1e-4f);
    EXPECT_NEAR(measure("HiHi", {.fixedWidth = true, .letterSpacing = 0.1f}), 4.3f, 1e-4f);
    EXPECT_EQ(measure("", usual), 0);
    EXPECT_GT(measure("日", usual), 0) << "a missing character is a space";
    EXPECT_EQ(font->GetGlyphIndexFromCharCode(0x65E5), ' ');
    EXPECT_EQ(font->GetGlyphIndexFromCharCode(0x416), font->GetGlyphIndexFromCharCode(0x416));
    EXPECT_NE(font->GetGlyphIndexFromCharCode(0x416), font->GetGlyphIndexFromCharCode(0x417));
}

/// Boxes that were made for such glyphs must hold their texts.
TEST_F(GFXFontTest, LinesBreakByTheWidthsOfPictures) {
    const struct {
        const char* character;
        float pixels;
    } rows[] = {{"H", 19}, {"i", 3}, {" ", 16}, {"日", 16}, {"\n", 0}};
    for (const auto& row : rows) {
        // Hinting may move an edge.
        EXPECT_NEAR(font->GetGlyphWidth(Convert(font, row.character)[0]) * 32, row.pixels, 1.1f)
            << row.character;
    }
}

TEST_F(GFXFontTest, TexturesOfGlyphsHavePowersOfTwo) {
    folder.Write("Resources/Fonts/x", "");
    font->SetName("Sized");
    const struct {
        uint16_t size, expected;
    } rows[] = {{0, 2}, {1, 1}, {384, 256}, {385, 512}, {700, 512}, {800, 1024}, {0xFFFF, 0x8000}};
    for (const auto& row : rows) {
        font->DynamicFontSetPreferredTextureSize(row.size);
        EXPECT_TRUE(font->IsDrawable());
        ASSERT_TRUE(font->Save());
        const std::string file = folder.Read("Resources/Fonts/Sized.fnt");
        const size_t place = file.find(std::string("\3\0\0\0\0\0\0\0", 8)) + 8;
        EXPECT_EQ(uint8_t(file[place]) | uint8_t(file[place + 1]) << 8, row.expected);
    }

    font->SetType(GFXFont::kStatic);
    EXPECT_FALSE(font->IsDrawable());
    EXPECT_EQ(font->GetGlyphWidth('i'), 1);
    font->SetType(GFXFont::kDynamic);
    EXPECT_TRUE(font->IsDrawable());
}

TEST_F(GFXFontTest, FilesKeepFontsOfAllKinds) {
    folder.Write("Resources/Fonts/x", "");
    const auto load = [this](const char* name) { return factory.Get<GFXFont>(Resource::kFont, name); };
    const Ref<GFXTexture> texture = GFXTexture::CreateTemporary();
    const uint8_t pixel[3] = {};
    Buffer image;
    ImageUtils::CompressTGA(1, 1, 3, pixel, image, false);
    folder.Write("Resources/Textures/Digits.tga",
                 {reinterpret_cast<const char*>(image.GetData()), image.GetSize()});
    {
        const Ref<GFXFont> numeric = Create(GFXFont::kNumeric);
        numeric->SetName("Numeric");
        numeric->StaticFontSetTexture(LoadTexture("Digits"));
        numeric->StaticFontSetGlyphWidth(7, 0.5f);
        ASSERT_TRUE(numeric->Save());
        ResourceRefs refs;
        EXPECT_TRUE(numeric->SearchReferencedResources(Resource::kTexture, refs, false));
        EXPECT_EQ(refs[0], (ResourceRef{Resource::kTexture, "Digits"}));
        font->SetName("Dynamic");
        ASSERT_TRUE(font->Save());
    }
    const Ref<GFXFont> numeric = load("Numeric"), dynamic = load("Dynamic");
    ASSERT_TRUE(numeric && dynamic);
    EXPECT_EQ(numeric->GetFontType(), GFXFont::kNumeric);
    EXPECT_EQ(numeric->StaticFontGetTexture()->GetName(), "Digits");
    EXPECT_NEAR(numeric->GetGlyphWidth('7'), 0.5f, 0.01f);
    EXPECT_EQ(numeric->GetGlyphWidth('8'), 1);
    EXPECT_EQ(dynamic->GetGlyphWidth('H'), font->GetGlyphWidth('H'));
    EXPECT_TRUE(dynamic->Reload());
    EXPECT_TRUE(dynamic->IsDrawable());

    // What older files lack, and what damaged ones hold.
    const std::string file = folder.Read("Resources/Fonts/Numeric.fnt");
    std::string header = file.substr(0, file.find(std::string("\2\0\0\0", 4)));
    const auto write = [&, version = header.find('\3', 4)](const char* name, char number,
                                                           const std::string& content) {
        header[version] = number;
        folder.Write(std::string("Resources/Fonts/") + name + ".fnt", header + content);
    };
    write("Old", 1, std::string("\1\5\0\0\0\0\0\0\0\0\0\0", 12));
    write("NoFont", 2, std::string("\3\0\0\0\0\0\0\0\4\0\0\0abcd", 16));
    write("Cut", 3, std::string("\3\0\0\0\0\0\0\0\0\2\xFF\xFF\xFF\xFF", 14));
    log.Take();
    const Ref<GFXFont> old = load("Old"), noFont = load("NoFont");
    ASSERT_TRUE(old && noFont);
    EXPECT_EQ(Convert(old, "Ж"), Glyphs{0xB6});
    EXPECT_EQ(old->GetGlyphWidth('a'), 1);
    EXPECT_FALSE(old->IsDrawable());
    EXPECT_FALSE(noFont->IsDrawable());
    EXPECT_EQ(Convert(noFont, "ab"), (Glyphs{'a', 'b'}));
    EXPECT_FALSE(load("Cut"));
    const auto messages = log.Take();
    EXPECT_THAT(messages, Contains(Pair(Log::kLoadSave, "Null Texture name, discarding it.")));
    EXPECT_THAT(messages, Contains(Pair(Log::kLoadSave, "The font file in 'NoFont' can't be used")));
}

}  // namespace
}  // namespace Corvane::EngineCore
