#include "EngineCore/HighLevel/HUD/HUDTree.h"

#include <algorithm>

#include "EngineCore/LowLevel/Core/Math.h"

namespace Corvane::EngineCore {

namespace {

/// From a component as it is drawn to how it would lie without its rotation. Points go from -1 to 1 over its
/// box, which is `aspect` times as wide as high on the screen.
Vector2 TurnBack(const HUDElement& element, const Vector2& point, float aspect) {
    if (element.rotation == 0) return point;
    const float x = point.x * aspect, cosine = std::cos(element.rotation), sine = std::sin(element.rotation);
    return {(x * cosine + point.y * sine) * Math::InvIfNotNull(aspect), point.y * cosine - x * sine};
}

bool Covers(const HUDElement& element, const Vector2& point) {
    if (element.shapeType == HUDElement::kShapeTypeEllipsoid) return point.Dot(point) <= 1;
    return std::abs(point.x) <= 1 && std::abs(point.y) <= 1;
}

/// The topmost component under a point of the siblings' space, and of its children, or null.
HUDElement* FindUnderPoint(const Array<HUDElement*>& siblings, const Vector2& point, float aspect) {
    for (uint32_t i = siblings.GetCount(); i-- > 0;) {
        HUDElement* element = siblings[i];
        const Vector2 half = element->GetPlacedSize() * 0.5f;
        const bool isThere = element->HasFlag(HUDElement::kVisible) &&
                             !element->HasFlag(HUDElement::kIgnoredByMouse) && element->GetOpacity() > 0 &&
                             half.x > 0 && half.y > 0;
        if (!isThere) continue;
        const Vector2 offset = point - element->GetCenter();
        const Vector2 local(offset.x / half.x, offset.y / half.y);
        const float ownAspect = aspect * half.x / half.y;
        // The children don't turn with it.
        if (Covers(*element, local)) {
            if (HUDElement* child = FindUnderPoint(element->GetChildren(), local, ownAspect)) return child;
        }
        if (Covers(*element, TurnBack(*element, local, ownAspect))) return element;
    }
    return nullptr;
}

}  // namespace

HUDElement* HUDTree::FindUnderCoordElement(const Vector2& point) const {
    return FindUnderPoint(m_topLevelElements, point, m_viewportAspectRatio);
}

Vector2 HUDTree::GetPointIn(const HUDElement& element, const Vector2& point) const {
    const Vector2 size = element.LocalToGlobal({1, 1}) - element.LocalToGlobal({-1, -1});
    const float aspect = size.x * Math::InvIfNotNull(size.y) * m_viewportAspectRatio;
    return TurnBack(element, element.GlobalToLocal(point), aspect) * 0.5f + Vector2(0.5f, 0.5f);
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
