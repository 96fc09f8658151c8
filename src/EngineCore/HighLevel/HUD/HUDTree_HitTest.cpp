#include "EngineCore/HighLevel/HUD/HUDTree.h"

#include <algorithm>

#include "EngineCore/LowLevel/Core/Math.h"

namespace Corvane::EngineCore {

namespace {

/// The topmost component under a point, or null. The point goes from the siblings' space to the component's.
HUDElement* FindUnderPoint(const Array<HUDElement*>& siblings, Vector2& point) {
    for (uint32_t i = siblings.GetCount(); i-- > 0;) {
        HUDElement* element = siblings[i];
        if (!element->HasFlag(HUDElement::kVisible) || element->HasFlag(HUDElement::kIgnoredByMouse) ||
            element->GetOpacity() == 0)
            continue;

        const Vector2 half = element->GetPlacedSize() * 0.5f;
        const Vector2 offset = point - element->GetCenter();
        if (std::abs(offset.x) > half.x || std::abs(offset.y) > half.y || half.x == 0 || half.y == 0)
            continue;
        const Vector2 local(offset.x / half.x, offset.y / half.y);
        if (element->shapeType == HUDElement::kShapeTypeEllipsoid && local.Dot(local) > 1) continue;
        point = local;
        return element;
    }
    return nullptr;
}

}  // namespace

HUDElement* HUDTree::FindUnderCoordElement(const Vector2& point) const {
    Vector2 local = point;
    HUDElement* found = nullptr;
    for (HUDElement* next = FindUnderPoint(m_topLevelElements, local); next;
         next = FindUnderPoint(next->GetChildren(), local))
        found = next;
    return found;
}

Vector2 HUDTree::GetPointIn(const HUDElement& element, const Vector2& point) {
    return element.GlobalToLocal(point) * 0.5f + Vector2(0.5f, 0.5f);
}

HUDElement::Area HUDTree::GetSliderThumbArea(const HUDElement& slider) const {
    const Vector2 size = slider.LocalToGlobal({1, 1}) - slider.LocalToGlobal({-1, -1});
    return slider.SliderGetThumbArea(size.y * Math::InvIfNotNull(size.x) * m_viewportInverseAspectRatio);
}

HUDTree::SubElement HUDTree::FindSubElement(const HUDElement& element, const Vector2& point) const {
    if (element.GetType() == HUDElement::kTypeSlider) {
        const HUDElement::Area thumb = GetSliderThumbArea(element);
        const bool isOnThumb = point.x >= thumb.min.x && point.x <= thumb.max.x && point.y >= thumb.min.y &&
                               point.y <= thumb.max.y;
        return isOnThumb ? kSliderThumb : kNoSubElement;
    }
    if (element.GetType() != HUDElement::kTypeList) return kNoSubElement;

    if (point.x < element.ListGetItemsArea().max.x) {
        const bool takesInput = !element.HasState(HUDElement::kSelectionDisabled) ||
                                element.HasState(HUDElement::kFingerScrolling);
        return takesInput ? kListItems : kNoSubElement;
    }
    if (point.y >= element.ListGetVScrollBarTopArrowArea().min.y) return kListScrollBarTopArrow;
    if (point.y <= element.ListGetVScrollBarBottomArrowArea().max.y) return kListScrollBarBottomArrow;
    const HUDElement::Area thumb = element.ListGetVScrollBarForegroundArea();
    return point.y >= thumb.min.y && point.y <= thumb.max.y ? kListScrollBarThumb : kNoSubElement;
}

int HUDTree::FindListItem(const HUDElement& list, const Vector2& point) {
    float hidden, hiddenOfLast;
    const int first = list.ListGetFirstVisibleItem(hidden);
    const int last = list.ListGetLastVisibleItem(hiddenOfLast);
    // A point between two rows is on the upper one.
    const float row = std::ceil((1 - point.y) / list.listItemsHeight + hidden) - 1;
    return first >= 0 && row <= float(last - first) ? first + std::max(0, int(row)) : -1;
}

}  // namespace Corvane::EngineCore
