#pragma once

#include <memory>

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/Buffer.h"
#include "EngineCore/LowLevel/Core/HashTable.h"
#include "EngineCore/LowLevel/Core/Vector2.h"
#include "EngineCore/LowLevel/Graphics/GFXTexture.h"

struct FT_FaceRec_;
struct FT_LibraryRec_;

namespace Corvane::EngineCore {

/// A part of a texture that shows a glyph, and where it belongs: in glyph heights, from the pen on the line's
/// bottom.
struct GFXGlyphPicture {
    /// Null for a glyph that shows nothing.
    GFXTexture* texture = nullptr;
    Vector2 min;
    Vector2 max;
    Vector2 textureMin;
    Vector2 textureMax;
};

/// An open font file. It draws its glyphs when they are first needed, at each size in which they are seen: so
/// they are sharp at all sizes.
class GFXFontFace : public Allocated<Memory::kGeneral> {
public:
    /// What interfaces put between letters unless told otherwise. The files' own spacing has it already, so
    /// widths are given without it.
    static constexpr float kUsualSpacing = 0.05f;
    /// Pixels of the highest glyphs that are drawn; higher ones are enlarged.
    static constexpr uint32_t kMaxHeight = 256;

    /// Null for what is no font that can be scaled. The file must outlive the face.
    static std::unique_ptr<GFXFontFace> Open(const Buffer& file, uint32_t textureSize);
    GFXFontFace(const GFXFontFace&) = delete;
    ~GFXFontFace();

    /// Codes below 256 are glyph numbers, too. Characters that the font lacks are spaces.
    uint16_t GetGlyph(uint32_t code) { return code < kFixedGlyphs ? uint16_t(code) : FindGlyph(code); }
    /// In glyph heights, how far the pen goes on, and how wide the glyph is for whoever breaks lines.
    float GetAdvance(uint16_t glyph) { return GetMetrics(glyph).advance; }
    float GetWidth(uint16_t glyph) { return GetMetrics(glyph).width; }
    /// In how many places of a pixel the pen may stand for glyphs of a height. Small ones are drawn for each
    /// place, or they would not be spaced evenly.
    static uint32_t GetPlacesPerPixel(uint32_t height) { return height <= 32 ? kMaxPlaces : 1; }
    /// The height is in pixels. The picture stays until the next call.
    const GFXGlyphPicture& GetPicture(uint16_t glyph, uint32_t height, uint32_t place);
    /// Forgets all pictures.
    void RemoveTextures();

private:
    static constexpr uint32_t kFixedGlyphs = 256;
    static constexpr uint32_t kMaxPlaces = 4;
    struct Metrics {
        /// Of the glyph in the file.
        uint32_t index = 0;
        float advance = 0;
        float width = 0;
        bool isKnown = false;
    };
    struct Picture : GFXGlyphPicture {
        bool isKnown = false;
    };

    GFXFontFace(const Buffer& file, uint32_t textureSize);
    uint16_t FindGlyph(uint32_t code);
    const Metrics& GetMetrics(uint16_t glyph) {
        Metrics& metrics = m_metrics[glyph];
        if (!metrics.isKnown) Measure(metrics, glyph);
        return metrics;
    }
    void Measure(Metrics& metrics, uint32_t code);
    GFXGlyphPicture Draw(uint32_t index, uint32_t height, uint32_t place);
    /// Finds room in the last texture, or in a new one.
    bool Allocate(uint32_t width, uint32_t height, uint32_t& x, uint32_t& y);
    bool AddTexture();

    FT_LibraryRec_* m_library = nullptr;
    FT_FaceRec_* m_face = nullptr;
    /// Of the baseline above the line's bottom, in glyph heights.
    float m_baseline = 0;
    Array<Metrics> m_metrics;
    IntegerHashTable<uint16_t> m_glyphs;

    /// For each height the pictures by glyph number and place.
    Array<Picture> m_pictures[kMaxHeight + 1];
    uint32_t m_textureSize;
    /// Of the pictures by which widths are measured, in pixels.
    uint32_t m_measuredHeight;
    /// Their first texel is white.
    Array<Ref<GFXTexture>> m_textures;
    Buffer m_texels;
    /// Glyphs stand in rows; this is where the next one goes.
    uint32_t m_x = 0;
    uint32_t m_y = 0;
    uint32_t m_rowHeight = 0;
};

}  // namespace Corvane::EngineCore
