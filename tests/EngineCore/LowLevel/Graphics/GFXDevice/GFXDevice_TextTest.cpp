#include <cmath>

#include "tests/Support/FontTest.h"

namespace Corvane::EngineCore {
namespace {

using Lines = std::vector<std::string>;

class GFXDevice_TextTest : public Testing::FontTest {
protected:
    static constexpr int kCell = 8;
    static constexpr int kColumns = 6;
    static constexpr int kRows = 4;

    /// A font whose glyphs are squares in the grey of their character code.
    Ref<GFXFont> CreateGreyFont() {
        constexpr int kSide = 16 * kCell;
        std::vector<uint8_t> texels;
        for (int y = kSide - 1; y >= 0; --y) {
            for (int x = 0; x < kSide; ++x) {
                const auto slot = uint8_t(y / kCell * 16 + x / kCell);
                texels.insert(texels.end(), {slot, slot, slot, uint8_t(slot == ' ' ? 0 : 255)});
            }
        }
        const Ref<GFXTexture> texture = GFXTexture::CreateTemporary();
        EXPECT_TRUE(texture->CreateColor32(kSide, kSide, GFXTexture::kStatic, texels.data()));
        Ref<GFXFont> created = GFXFont::Create();
        created->StaticFontSetTexture(texture);
        return created;
    }
    /// Draws a text in that font in a box of 6 by 4 glyphs, and reads the glyphs that can be seen.
    Lines Draw(GFX2DText text) {
        const Ref<GFXFont> grey = CreateGreyFont();
        device->Clear(true, true, true, GFXColor(0x000000FF));
        EXPECT_TRUE(device->Draw2DBegin());
        text.font = grey;
        text.style.height = 1.f / kRows;
        text.min = {-1, -1};
        text.max = {kColumns * kCell * 2.f / kWidth - 1, kRows * kCell * 2.f / kHeight - 1};
        text.color = GFX2DShape::kNeutral;
        EXPECT_TRUE(device->Draw2DText(text));
        device->Draw2DEnd();
        m_picture = ReadPixels(0, 0, kColumns * kCell, kRows * kCell);
        Lines lines(kRows);
        for (int i = 0; i < kRows * kColumns; ++i) {
            const int row = i / kColumns, column = i % kColumns;
            const uint32_t color = m_picture.At(column * kCell + 4, (kRows - 1 - row) * kCell + 4);
            lines[size_t(row)] += color >> 24 ? char(color >> 24) : ' ';
        }
        return lines;
    }

    Testing::Picture m_picture;
};

TEST_F(GFXDevice_TextTest, WhatJustFitsIsWhole) {
    constexpr int kSide = 32;
    for (const char* word : {"OPTIONS", "MAXIMUM", "Level"}) {
        const int length = int(std::strlen(word));
        float width = GFXFontFace::kUsualSpacing * float(length - 1);
        for (int i = 0; i < length; ++i) width += font->GetGlyphWidth(uint8_t(word[i]));
        const int right = int(std::ceil(width * 1.01f * kSide));
        device->Clear(true, true, true, GFXColor(0x000000FF));
        ASSERT_TRUE(device->Draw2DBegin());
        device->Draw2DText({.text = word,
                            .font = font,
                            .style = {.letterSpacing = GFXFontFace::kUsualSpacing},
                            .min = {-1, -1},
                            .max = {float(right) * 2 / kWidth - 1, kSide * 2.f / kHeight - 1}});
        device->Draw2DEnd();
        const Testing::Picture picture = ReadPixels();
        const auto isLit = [&](int firstX, int endX) {
            for (int i = firstX * kSide; i < endX * kSide; ++i) {
                if (picture.At(i / kSide, i % kSide) >> 24 > 100) return true;
            }
            return false;
        };
        EXPECT_TRUE(isLit(right - kSide / 4, right)) << word;
        EXPECT_FALSE(isLit(right + 1, kWidth)) << word;
    }
}

TEST_F(GFXDevice_TextTest, EqualBoxesHaveEqualTexts) {
    // The size of the first text, and the place of the second, is half a pixel beside.
    constexpr struct {
        int boxHeight;
        float textHeight;
    } kCases[] = {{27, 13.5f}, {17, 10}};
    for (const auto& [height, textHeight] : kCases) {
        device->Clear(true, true, true, GFXColor(0x000000FF));
        ASSERT_TRUE(device->Draw2DBegin());
        for (int bottom = 0; bottom + height <= kHeight; bottom += height) {
            device->Draw2DText({.text = "Play",
                                .font = font,
                                .style = {.height = textHeight / float(height)},
                                .min = {-1, float(bottom) * 2 / kHeight - 1},
                                .max = {1, float(bottom + height) * 2 / kHeight - 1}});
        }
        device->Draw2DEnd();
        const Testing::Picture first = ReadPixels(0, 0, kWidth, height);
        for (int bottom = height; bottom + height <= kHeight; bottom += height)
            EXPECT_EQ(ReadPixels(0, bottom, kWidth, height).pixels, first.pixels) << bottom;
    }
}

TEST_F(GFXDevice_TextTest, TextsAreLaidOut) {
    const struct {
        GFX2DText text;
        Lines lines;
    } rows[] = {
        {{.text = "ab\ncd", .alignmentH = GFX2DText::kLeft, .alignmentV = GFX2DText::kTop},
         {"ab    ", "cd    ", "      ", "      "}},
        {{.text = "ab\ncd", .alignmentH = GFX2DText::kRight}, {"      ", "    ab", "    cd", "      "}},
        {{.text = "ab\ncdef"}, {"      ", "  ab  ", " cdef ", "      "}},
        {{.text = "a b ccc ddd\ne f", .alignmentH = GFX2DText::kJustify},
         {"a    b", "ccc   ", "ddd   ", "e f   "}},
        {{.text = "abcde fghij klmno pq rs tuvw", .alignmentH = GFX2DText::kLeft},
         {"abcde ", "fghij ", "klmno ", "pq rs "}},
        // Who types sees where.
        {{.text = "abcde fghij klmno pq rs tuvw xyz", .alignmentH = GFX2DText::kLeft, .cursor = 20},
         {"abcde ", "fghij ", "klmno ", "pq rs "}},
        {{.text = "abcde fghij klmno pq rs tuvw xyz", .alignmentH = GFX2DText::kLeft, .cursor = 26},
         {"fghij ", "klmno ", "pq rs ", "tuvw  "}},
        {{.text = "abc\nd",
          .style = {.letterSpacing = 1, .lineSpacing = 1},
          .alignmentH = GFX2DText::kLeft,
          .alignmentV = GFX2DText::kTop},
         {"a b c ", "      ", "d     ", "      "}},
        {{.text = "ab 12",
          .style = {.rightToLeft = true},
          .alignmentH = GFX2DText::kRight,
          .alignmentV = GFX2DText::kTop},
         {" 12 ba", "      ", "      ", "      "}},
    };
    for (const auto& row : rows) EXPECT_EQ(Draw(row.text), row.lines) << row.text.text;
}

TEST_F(GFXDevice_TextTest, GlyphsAreCutAtTheBoxesEdges) {
    // Three rows of pixels at the top, and five at the bottom.
    const float row = 1.f / (kRows * kCell);
    Draw({.text = "a\nb\nc\nd", .alignmentH = GFX2DText::kLeft, .cropTop = 3 * row, .cropBottom = 5 * row});
    for (int y = 0; y < kRows * kCell; ++y) {
        const uint32_t expected = y < 5 || y >= 29 ? 0 : uint32_t('d' - y / kCell);
        EXPECT_EQ(m_picture.At(4, y) >> 24, expected) << y;
    }
}

TEST_F(GFXDevice_TextTest, TheCursorIsALine) {
    const struct {
        const char* text;
        uint16_t cursor;
        bool rightToLeft;
        int x, line;
    } rows[] = {
        {"ab", 0, false, 0, 0},     {"ab", 2, false, 2, 0},   {"ab\ncd", 2, false, 2, 0},
        {"ab\ncd", 4, false, 1, 1}, {"ab\n", 3, false, 0, 1}, {"ab", 99, false, 2, 0},
        {"", 0, false, 0, 0},       {"abc", 1, true, 2, 0},   {"abcde fgh", 6, false, 0, 1},
    };
    for (const auto& row : rows) {
        Draw({.text = row.text,
              .style = {.rightToLeft = row.rightToLeft},
              .alignmentH = GFX2DText::kLeft,
              .alignmentV = GFX2DText::kTop,
              .cursor = row.cursor,
              .cursorColor = GFXColor(0xFF0000FF)});
        for (int y = 0; y < kRows * kCell; ++y) {
            const bool isOnLine = (kRows * kCell - 1 - y) / kCell == row.line;
            for (int x = 0; x < kColumns * kCell; ++x) {
                ASSERT_EQ(m_picture.At(x, y) == 0xFF0000FF, isOnLine && x == row.x * kCell)
                    << row.text << " " << row.cursor << " " << x << " " << y;
            }
        }
    }
}

TEST_F(GFXDevice_TextTest, SelectedGlyphsAreMarked) {
    const struct {
        const char* text;
        uint16_t start, end;
        bool rightToLeft;
        Lines marked;
    } rows[] = {
        {"abcd", 1, 3, false, {" xx   ", "      ", "      ", "      "}},
        {"abcd", 3, 1, false, {"      ", "      ", "      ", "      "}},
        {"ab\ncd", 1, 99, false, {" x    ", "xx    ", "      ", "      "}},
        {"abcd", 0, 1, true, {"   x  ", "      ", "      ", "      "}},
    };
    for (const auto& row : rows) {
        GFX2DText text = {.text = row.text,
                          .style = {.rightToLeft = row.rightToLeft},
                          .alignmentH = GFX2DText::kLeft,
                          .alignmentV = GFX2DText::kTop};
        const Lines plain = Draw(text);
        text.selectionStart = row.start;
        text.selectionEnd = row.end;
        Lines marked = Draw(text);
        for (size_t i = 0; i < kRows * kColumns; ++i) {
            char& glyph = marked[i / kColumns][i % kColumns];
            glyph = glyph == plain[i / kColumns][i % kColumns] ? ' ' : 'x';
        }
        EXPECT_EQ(marked, row.marked) << row.text << row.start;
    }
}

/// A page for the eye, which must look the same after all glyphs had to be drawn anew.
TEST_F(GFXDevice_TextTest, Page) {
    const auto drawPage = [this] {
        device->Clear(true, true, true, GFXColor(0xF4F0E4FF));
        ASSERT_TRUE(device->Draw2DBegin());
        GFX2DText text = {
            .text =
                "The light at the end of the street had been green since Tuesday. The cars went by, and the "
                "old "
                "clock of Saint-Étienne struck when it liked.\n«Ça dure?» asked the baker. Über "
                "allen Gipfeln ist Ruh. Мир и Ελλάδα!",
            .font = font,
            .style = {.utf8 = true, .height = 0.09f, .letterSpacing = 0.05f, .lineSpacing = 0.15f},
            .min = {-0.95f, -0.1f},
            .max = {-0.05f, 0.95f},
            .color = GFXColor(0x101010FF),
            .alignmentH = GFX2DText::kJustify,
            .alignmentV = GFX2DText::kTop};
        EXPECT_TRUE(device->Draw2DText(text));
        text.min.x = 0.05f;
        text.max.x = 0.95f;
        text.alignmentH = GFX2DText::kRight;
        text.color = GFXColor(0x302060FF);
        EXPECT_TRUE(device->Draw2DText(text));
        float top = -0.12f;
        for (float pixels : {9.f, 11.f, 14.f, 18.f, 24.f}) {
            device->Draw2DText({.text = "Àgé Ill, 1234: Ready?",
                                .font = font,
                                .style = {.utf8 = true, .letterSpacing = 0.05f},
                                .min = {-0.95f, top - pixels * 2 / kHeight},
                                .max = {0.95f, top},
                                .color = GFXColor(0x101010FF),
                                .alignmentH = GFX2DText::kLeft});
            top -= (pixels + 3) * 2 / kHeight;
        }
        device->Draw2DText({.text = "Turned",
                            .font = font,
                            .style = {.letterSpacing = 0.05f},
                            .min = {0.4f, -0.6f},
                            .max = {0.9f, -0.4f},
                            .rotation = 0.5f,
                            .color = GFXColor(0x801010FF)});
        device->Draw2DEnd();
    };
    drawPage();
    const Testing::Picture page = ReadPixels();
    EXPECT_FALSE(IsColor(page, 0xF4F0E4FF, 100));

    // More sizes than there is room for.
    ASSERT_TRUE(device->Draw2DBegin());
    for (int height = 20; height < 260; height += 2) {
        device->Draw2DText({.text = "ABCDEFGHIJKLMNOPQRSTUVWXYZ",
                            .font = font,
                            .min = {-1, -1},
                            .max = {9, float(height) * 2 / kHeight - 1},
                            .alignmentH = GFX2DText::kLeft});
    }
    device->Draw2DEnd();
    drawPage();
    EXPECT_TRUE(IsSame(ReadPixels(), page));
}

TEST_F(GFXDevice_TextTest, TheDeviceHasAFontForAll) {
    device->Clear(true, true, true, GFXColor(0x000000FF));
    ASSERT_TRUE(device->Draw2DBegin());
    const GFX2DText text = {.text = "x", .min = {-1, -1}, .max = {1, 1}};
    EXPECT_FALSE(device->Draw2DText(text));
    device->SetDefaultFont(font);
    EXPECT_TRUE(device->Draw2DText(text));
    device->Draw2DEnd();
    EXPECT_FALSE(IsColor(ReadPixels(), 0x000000FF));
}

}  // namespace
}  // namespace Corvane::EngineCore
