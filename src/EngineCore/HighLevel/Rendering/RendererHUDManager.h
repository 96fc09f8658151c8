#pragma once

#include "EngineCore/HighLevel/HUD/HUDTree.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"

namespace Corvane::EngineCore {

/// Draws the users' interfaces: over everything else, and into the render maps that scenes and other parts of
/// an interface show.
class RendererHUDManager {
public:
    explicit RendererHUDManager(GFXDevice& device) : m_device(device) {}

    /// Adds an interface to what is drawn until `EmptyQueries`.
    void DrawTree(HUDTree* tree) {
        if (tree) m_trees.AddIfNotPresent(tree);
    }
    /// Adds white text with a shadow, below the interfaces, in a box of the screen. It is as high as the box,
    /// and in the middle of it from top to bottom. Without a font, it has the device's.
    void DrawText(const Vector2& min, const Vector2& max, const char* text, GFXFont* font,
                  GFX2DText::Alignment alignment) {
        m_texts.Add({min, max, text, font, alignment});
    }
    void EmptyQueries() {
        m_trees.RemoveAll(false);
        m_texts.RemoveAll(false);
    }

    void DrawOffscreenOutputs();
    /// Whether nothing of the scene can be seen behind the interface.
    bool IsEntireScreenCovered() const;
    /// The factor is that of `GFXDevice::SetupViewport`.
    void Draw(float aspectFactor);

private:
    struct DrawTextQuery {
        Vector2 min;
        Vector2 max;
        String text;
        Ref<GFXFont> font;
        GFX2DText::Alignment alignment;
    };
    /// Where a component is drawn, and how opaque it is with all that it lies in.
    struct Placement {
        HUDElement& element;
        Vector2 min;
        Vector2 max;
        float opacity;

        Vector2 GetSize() const { return max - min; }
        /// A part of the component on the screen.
        Vector2 GetPoint(const Vector2& fraction) const { return min + fraction * GetSize(); }
    };

    /// The parent's middle and half its size give its space.
    void DrawTreeElement(HUDElement& element, const Vector2& center, const Vector2& halfSize, float opacity);

    /// Turns a shape or text that is a part of a component with it, around the component's middle.
    template <typename Part>
    Part Turn(const Placement& placement, Part part) const {
        const Vector2 center = (placement.min + placement.max) * 0.5f, middle = (part.min + part.max) * 0.5f;
        part.rotation = placement.element.rotation;
        const Vector2 way = TurnWay(middle - center, part.rotation) - (middle - center);
        part.min += way;
        part.max += way;
        return part;
    }
    /// As the viewer sees it.
    Vector2 TurnWay(const Vector2& way, float angle) const;

    void DrawBackground(const Placement& placement);
    void DrawBorder(const Placement& placement);
    void DrawContent(const Placement& placement);
    void DrawPicture(const Placement& placement, GFXTexture* texture, const Vector2& textureScale = {1, 1});
    void DrawEdit(const Placement& placement);
    void DrawCheck(const Placement& placement);
    void DrawSliderThumb(const Placement& placement);
    void DrawShape(const Placement& placement, GFX2DShape shape);
    void DrawTextWithShadow(const Placement& placement, const GFX2DText& text);
    void DrawTextWithShadow(const GFX2DText& text, GFXColor shadowColor);
    static GFX2DText GetText(const Placement& placement);

    // Lists.

    void DrawList(const Placement& placement);
    void DrawListScrollBar(const Placement& placement);
    /// Images of the upper end, the lower end and what is between.
    struct BarImages {
        GFXTexture* top;
        GFXTexture* middle;
        GFXTexture* bottom;
    };
    void DrawListBar(const Placement& placement, HUDElement::Area area, GFXColor color,
                     const BarImages& images);
    void DrawListPart(const Placement& placement, const HUDElement::Area& area, GFXColor color,
                      GFXTexture* texture);
    void DrawListItem(const Placement& placement, const Placement& row, uint32_t index, float cropTop,
                      float cropBottom);

    GFXDevice& m_device;
    Array<HUDTree*> m_trees;
    Array<DrawTextQuery> m_texts;
    Timer m_cursorTimer;
};

}  // namespace Corvane::EngineCore
