#include "EngineCore/HighLevel/Rendering/RendererHUDManager.h"

#include "EngineCore/LowLevel/Core/Math.h"

namespace Corvane::EngineCore {

void RendererHUDManager::DrawList(const Placement& list) {
    HUDElement& element = list.element;
    element.ListUpdateVScrollPos();
    DrawListScrollBar(list);

    float hiddenAbove, hiddenBelow;
    const int first = element.ListGetFirstVisibleItem(hiddenAbove);
    const int last = element.ListGetLastVisibleItem(hiddenBelow);
    if (first < 0) return;
    const HUDElement::Area items = element.ListGetItemsArea();
    const float left = list.GetPoint(items.min).x, right = list.GetPoint(items.max).x;
    const float height = list.GetSize().y * element.listItemsHeight;
    float top = list.max.y + hiddenAbove * height;
    for (int i = first; i <= last; ++i, top -= height) {
        DrawListItem(list, {element, {left, top - height}, {right, top}, list.opacity}, uint32_t(i),
                     i == first ? hiddenAbove : 0, i == last ? hiddenBelow : 0);
    }
}

void RendererHUDManager::DrawListScrollBar(const Placement& list) {
    const HUDElement& e = list.element;
    DrawListBar(list, e.ListGetVScrollBarBackgroundArea(), e.listScrollBarBackgroundColor,
                {e.listScrollBarBackgroundTopImage, e.listScrollBarBackgroundMiddleImage,
                 e.listScrollBarBackgroundBottomImage});
    DrawListPart(list, e.ListGetVScrollBarTopArrowArea(), e.listScrollBarArrowColor,
                 e.listScrollBarArrowTopImage);
    DrawListPart(list, e.ListGetVScrollBarBottomArrowArea(), e.listScrollBarArrowColor,
                 e.listScrollBarArrowBottomImage);
    DrawListBar(list, e.ListGetVScrollBarForegroundArea(), e.listScrollBarForegroundColor,
                {e.listScrollBarForegroundTopImage, e.listScrollBarForegroundMiddleImage,
                 e.listScrollBarForegroundBottomImage});
}

void RendererHUDManager::DrawListBar(const Placement& list, HUDElement::Area area, GFXColor color,
                                     const BarImages& images) {
    // The images of both ends are as tall as an arrow.
    const float capHeight = list.element.listVScrollBarArrowsHeight;
    if (images.top) {
        const float bottom = area.max.y - capHeight;
        DrawListPart(list, {{area.min.x, bottom}, area.max}, color, images.top);
        area.max.y = bottom;
    }
    if (images.bottom) {
        const float top = area.min.y + capHeight;
        DrawListPart(list, {area.min, {area.max.x, top}}, color, images.bottom);
        area.min.y = top;
    }
    if (area.max.y - area.min.y > Math::kEpsilon) DrawListPart(list, area, color, images.middle);
}

void RendererHUDManager::DrawListPart(const Placement& list, const HUDElement::Area& area, GFXColor color,
                                      GFXTexture* texture) {
    color.ScaleAF(list.opacity);
    m_device.Draw2DRectangle(
        Turn<GFX2DShape>(list, {.min = list.GetPoint(area.min),
                                .max = list.GetPoint(area.max),
                                .color = color,
                                .blendMode = GFX2DShape::BlendMode(list.element.blendMode),
                                .texture = texture}));
}

void RendererHUDManager::DrawListItem(const Placement& placement, const Placement& row, uint32_t index,
                                      float cropTop, float cropBottom) {
    if (cropTop + cropBottom >= 1) return;
    const HUDElement& list = row.element;
    const HUDElement::ListItem& item = list.GetListItems()[index];
    GFX2DShape background = {
        .min = row.min,
        .max = row.max,
        .color = item.isSelected ? list.listItemsBackgroundColorSelected
                 : index % 2     ? list.listItemsBackgroundColorOdd
                                 : list.listItemsBackgroundColorEven,
        .blendMode = GFX2DShape::BlendMode(list.blendMode),
        .texture = item.isSelected ? list.listItemsBackgroundImageSelected : list.listItemsBackgroundImage,
        .cropTop = cropTop,
        .cropBottom = cropBottom};
    background.color.ScaleAF(row.opacity);
    m_device.Draw2DRectangle(Turn(placement, background));

    GFX2DText text = GetText(row);
    text.color = item.isSelected ? list.listItemsForegroundColorSelected : list.foregroundColor;
    text.color.ScaleAF(row.opacity);
    text.cropTop = cropTop;
    text.cropBottom = cropBottom;
    float left = row.min.x;
    for (uint32_t i = 0; i < list.GetListColumns().GetCount(); ++i) {
        const HUDElement::ListColumn& column = list.GetListColumns()[i];
        const float width = column.width * row.GetSize().x;
        if (i < item.icons.GetCount() && item.icons[i]) {
            const float iconWidth = row.GetSize().y * list.GetTree().GetViewportInverseAspectRatio();
            const float share = column.alignmentH == HUDElement::kAlignLeft    ? 0
                                : column.alignmentH == HUDElement::kAlignRight ? 1
                                                                               : 0.5f;
            const float iconLeft = left + (width - iconWidth) * share;
            GFX2DShape icon = background;
            icon.min.x = iconLeft;
            icon.max.x = iconLeft + iconWidth;
            icon.color = GFX2DShape::kNeutral;
            icon.color.ScaleAF(row.opacity);
            icon.texture = item.icons[i];
            m_device.Draw2DRectangle(Turn(placement, icon));
        } else if (i < item.texts.GetCount() && !item.texts[i].IsEmpty()) {
            text.text = item.texts[i].GetText();
            text.min.x = left + list.listTextLeftMargin * width;
            text.max.x = left + width - list.listTextRightMargin * width;
            text.alignmentH = GFX2DText::Alignment(column.alignmentH);
            text.alignmentV = GFX2DText::Alignment(column.alignmentV);
            m_device.Draw2DText(Turn(placement, text));
        }
        left += width;
    }
}

}  // namespace Corvane::EngineCore
