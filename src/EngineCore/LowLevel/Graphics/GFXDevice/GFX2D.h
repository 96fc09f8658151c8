#pragma once

#include "EngineCore/LowLevel/Core/GFXColor.h"
#include "EngineCore/LowLevel/Core/Vector2.h"
#include "EngineCore/LowLevel/Graphics/GFXFont.h"

namespace Corvane::EngineCore {

/// What `GFXDevice` draws between `Draw2DBegin` and `Draw2DEnd`. The viewport spans -1 to 1 in both
/// directions, with y pointing up.
struct GFX2DShape {
    enum BlendMode : uint8_t { kBlend = 0, kModulate = 1, kAdd = 2 };
    /// Shows a texture as it is: colours are drawn twice as bright as they say, so that they can brighten a
    /// texture, too.
    static constexpr GFXColor kNeutral{0x808080FF};

    Vector2 min = {0, 0};
    Vector2 max = {0, 0};
    /// Around the centre, in radians, counter-clockwise.
    float rotation = 0;
    /// Otherwise, only the outline is drawn, one pixel wide.
    bool filled = true;
    GFXColor color = kNeutral;
    BlendMode blendMode = kBlend;
    /// White when null.
    GFXTexture* texture = nullptr;
    /// What is cut away on each side, as a share of the box.
    float cropLeft = 0;
    float cropRight = 0;
    float cropTop = 0;
    float cropBottom = 0;
    /// The part of the texture that covers the whole box.
    Vector2 textureOffset = {0, 0};
    Vector2 textureScale = {1, 1};
    bool clampU = true;
    bool clampV = true;
    bool filtered = true;
    /// Of round rectangles, in units of y.
    float cornerRadius = 0;
};

struct GFX2DText {
    enum Alignment : uint8_t { kCenter = 0, kLeft = 1, kRight = 2, kJustify = 3, kTop = 4 };
    static constexpr uint16_t kNoCursor = 0xFFFF;

    const char* text = "";
    /// Null for the device's default font.
    GFXFont* font = nullptr;
    GFXFont::TextStyle style = {};
    Vector2 min = {0, 0};
    Vector2 max = {0, 0};
    /// As for shapes.
    float rotation = 0;
    GFXColor color{0xFFFFFFFF};
    GFX2DShape::BlendMode blendMode = GFX2DShape::kBlend;
    Alignment alignmentH = kCenter;
    /// Anything but `kCenter` begins at the top.
    Alignment alignmentV = kCenter;
    /// The byte before which the cursor stands.
    uint16_t cursor = kNoCursor;
    GFXColor cursorColor{0xFFFFFFFF};
    /// The bytes between them are marked.
    uint16_t selectionStart = 0;
    uint16_t selectionEnd = 0;
    /// What is cut away, as a share of the box's height.
    float cropTop = 0;
    float cropBottom = 0;
    /// Smooths glyphs of textures with mipmaps when they are drawn smaller.
    bool antialiased = true;
};

}  // namespace Corvane::EngineCore
