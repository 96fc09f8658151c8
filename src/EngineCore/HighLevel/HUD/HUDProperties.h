#pragma once

#include "EngineCore/LowLevel/Core/GFXColor.h"
#include "EngineCore/LowLevel/Core/String.h"
#include "EngineCore/LowLevel/Core/Vector2.h"
#include "EngineCore/LowLevel/Graphics/GFXFont.h"
#include "EngineCore/LowLevel/Graphics/GFXMovie.h"
#include "EngineCore/LowLevel/Graphics/GFXPixelMap.h"
#include "EngineCore/LowLevel/Graphics/GFXRenderMap.h"
#include "EngineCore/LowLevel/Graphics/GFXTexture.h"

namespace Corvane::EngineCore {

/// What a component is and looks like, as far as templates store it. One record serves every type: each uses
/// its own fields and ignores the others. Numbers of the enumerations come from scripts and files, so any
/// other value may stand in their place.
struct HUDProperties {
    enum Type : uint8_t {
        kTypeContainer = 1,
        kTypeButton = 2,
        kTypeList = 3,
        kTypeLabel = 4,
        kTypePicture = 5,
        kTypeEdit = 6,
        kTypeMovie = 7,
        kTypeProgress = 8,
        kTypeCameraView = 10,
        kTypeSlider = 11,
        kTypeRenderMap = 12,
        kTypeWebView = 13,
        kTypePixelMap = 14,
        kTypeCheck = 15,
    };
    enum Flags : uint32_t {
        kVisible = 0x01,
        kActive = 0x02,
        kCanTakeFocus = 0x04,     ///< comes with the type
        kAspectInvariant = 0x08,  ///< the width counts in units of the screen's height
        kTextAntialiasing = 0x10,
        kIgnoredByMouse = 0x20,
        kAdjustedToNearestPixels = 0x40,
    };
    /// What each bit means depends on the type.
    enum StateFlags : uint8_t {
        kChecked = 0x02,  ///< of a check
        kSecure = 0x02,   ///< of an edit, whose text is not to be read
        // Of a list.
        kSingleSelection = 0x02,
        kSmoothScrolling = 0x04,
        kSelectionDisabled = 0x08,
        kMouseWheelScrolling = 0x10,
        kSingleSelectionTogglingDisabled = 0x20,
        kFingerScrolling = 0x40,
    };
    /// The point of the box that the position names.
    enum Origin : uint8_t {
        kOriginCenter = 0,
        kOriginLeft = 1,
        kOriginRight = 2,
        kOriginTop = 3,
        kOriginBottom = 4,
        kOriginTopLeft = 5,
        kOriginTopRight = 6,
        kOriginBottomLeft = 7,
        kOriginBottomRight = 8,
    };
    enum FillMode : uint8_t {
        kFillModeSolid = 0,
        kFillModeHorizontalGradient = 1,
        kFillModeVerticalGradient = 2
    };
    enum BlendMode : uint8_t { kBlendModeDefault = 0, kBlendModeModulate = 1, kBlendModeAdd = 2 };
    enum ShapeType : uint8_t {
        kShapeTypeRectangle = 0,
        kShapeTypeRoundRectangle = 1,
        kShapeTypeEllipsoid = 2
    };
    enum AddressingMode : uint8_t { kAddressingModeRepeat = 0, kAddressingModeClamp = 1 };
    /// In both directions.
    enum Alignment : uint8_t {
        kAlignCenter = 0,
        kAlignLeft = 1,
        kAlignRight = 2,
        kAlignJustify = 3,
        kAlignTop = 4
    };
    enum Case : uint8_t { kCaseVariable = 0, kCaseFixed = 1 };
    enum Encoding : uint8_t { kEncodingASCII = 0, kEncodingUTF8 = 1 };
    enum Direction : uint8_t { kDirectionLeftToRight = 0, kDirectionRightToLeft = 1 };
    enum Orientation : uint8_t { kLeftToRight = 0, kRightToLeft = 1, kBottomToTop = 2, kTopToBottom = 3 };

    Type type = Type(0);
    uint32_t flags = kVisible;
    uint8_t stateFlags = 0;

    // The placement, in the parent's space or the screen's, which goes from -1 to 1 with y upwards.
    Vector2 position;
    Vector2 size;
    float rotation = 0;  ///< radians, counter-clockwise
    Origin origin = kOriginCenter;
    /// Higher ones are drawn later, and hit first.
    uint8_t zOrder = 127;

    uint8_t opacity = 255;
    FillMode fillMode = kFillModeSolid;
    BlendMode blendMode = kBlendModeDefault;
    ShapeType shapeType = kShapeTypeRectangle;
    float cornerRadius = 0.05f;  ///< a fraction of the box, up to 0.5
    GFXColor backgroundColor{0x444444CC};
    GFXColor foregroundColor{0xFFFFFFFF};
    GFXColor borderColor{0x000000FF};
    Ref<GFXTexture> backgroundImage;
    Vector2 backgroundImageUVOffset;
    Vector2 backgroundImageUVScale{1, 1};
    AddressingMode backgroundImageAddressingModeU = kAddressingModeClamp;
    AddressingMode backgroundImageAddressingModeV = kAddressingModeClamp;

    // Text. Sizes are fractions: of the height of the component, or of a row in lists, and of the text's
    // height.
    String text;
    /// The tree's default font when null.
    Ref<GFXFont> font;
    float textHeight = 0.5f;
    float textLetterSpacing = 0.05f;
    float textLineSpacing = 0.05f;
    Alignment textAlignmentH = kAlignCenter;
    Alignment textAlignmentV = kAlignCenter;
    Case textCase = kCaseVariable;
    Encoding textEncoding = kEncodingASCII;
    Direction textDirection = kDirectionLeftToRight;
    GFXFont::TextStyle GetTextStyle() const {
        return {textEncoding != kEncodingASCII,
                textDirection != kDirectionLeftToRight,
                textCase != kCaseVariable,
                textHeight,
                textLetterSpacing,
                textLineSpacing};
    }

    /// A check's icon when it is checked, or a slider's thumb.
    Ref<GFXTexture> image;
    Ref<GFXTexture> uncheckedImage;

    /// Of a progress bar or a slider.
    Orientation orientation = kLeftToRight;
    uint8_t progressValue = 0;
    int16_t sliderRangeMin = 0;
    int16_t sliderRangeMax = 255;
    int16_t sliderValue = 0;

    Ref<GFXMovie> movie;
    Ref<GFXRenderMap> renderMap;
    Ref<GFXPixelMap> pixelMap;

    // Lists. Sizes are fractions of the list's, margins of a column's width.
    float listItemsHeight = 0.125f;
    float listTextLeftMargin = 0;
    float listTextRightMargin = 0;
    Ref<GFXTexture> listItemsBackgroundImage;
    Ref<GFXTexture> listItemsBackgroundImageSelected;
    /// The first row is an even one.
    GFXColor listItemsBackgroundColorOdd{0x444444CC};
    GFXColor listItemsBackgroundColorEven{0x444444CC};
    GFXColor listItemsBackgroundColorSelected{0x444444FF};
    GFXColor listItemsForegroundColorSelected{0xFFFF00FF};
    float listVScrollBarWidth = 0.05f;
    float listVScrollBarArrowsHeight = 0.05f;
    GFXColor listScrollBarBackgroundColor{0x000000FF};
    GFXColor listScrollBarForegroundColor{0x666666FF};
    GFXColor listScrollBarArrowColor{0x555555FF};
    Ref<GFXTexture> listScrollBarArrowTopImage;
    Ref<GFXTexture> listScrollBarArrowBottomImage;
    Ref<GFXTexture> listScrollBarBackgroundTopImage;
    Ref<GFXTexture> listScrollBarBackgroundMiddleImage;
    Ref<GFXTexture> listScrollBarBackgroundBottomImage;
    Ref<GFXTexture> listScrollBarForegroundTopImage;
    Ref<GFXTexture> listScrollBarForegroundMiddleImage;
    Ref<GFXTexture> listScrollBarForegroundBottomImage;
};

}  // namespace Corvane::EngineCore
