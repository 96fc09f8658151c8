#include "EngineCore/HighLevel/HUD/HUDElement.h"

#include "EngineCore/LowLevel/Core/Math.h"

namespace Corvane::EngineCore {

namespace {

/// Scripts may name any column, even before they add it, but each takes memory in the row.
constexpr uint32_t kMostColumns = 1024;

/// The cell of a column, made when it is missing; null for a column that no list has.
template <typename T>
T* GetCell(Array<T>& cells, uint32_t column) {
    if (column >= kMostColumns) return nullptr;
    if (column >= cells.GetCount() && cells.AddEmpty(column + 1 - cells.GetCount()) == cells.kNone)
        return nullptr;
    return &cells[column];
}

}  // namespace

uint32_t HUDElement::ListAddItem(const String& itemText, GFXTexture* icon) {
    ListItem item;
    item.texts.Add(itemText);
    item.icons.Add(icon);
    return m_listItems.Add(std::move(item));
}

void HUDElement::ListRemoveItemAt(uint32_t row) {
    m_listItems.RemoveAt(row);
}

void HUDElement::ListRemoveAllItems() {
    m_listItems.RemoveAll(true);
}

String HUDElement::ListGetItemTextAt(uint32_t row, uint32_t column) const {
    const bool exists = row < m_listItems.GetCount() && column < m_listItems[row].texts.GetCount();
    return exists ? m_listItems[row].texts[column] : String();
}

GFXTexture* HUDElement::ListGetItemIconAt(uint32_t row, uint32_t column) const {
    const bool exists = row < m_listItems.GetCount() && column < m_listItems[row].icons.GetCount();
    return exists ? m_listItems[row].icons[column] : nullptr;
}

void HUDElement::ListSetItemTextAt(uint32_t row, uint32_t column, const String& cellText) {
    String* cell = row < m_listItems.GetCount() ? GetCell(m_listItems[row].texts, column) : nullptr;
    if (cell) *cell = cellText;
}

void HUDElement::ListSetItemIconAt(uint32_t row, uint32_t column, GFXTexture* icon) {
    Ref<GFXTexture>* cell = row < m_listItems.GetCount() ? GetCell(m_listItems[row].icons, column) : nullptr;
    if (cell) *cell = icon;
}

HUDElement::ListColumn* HUDElement::ListGetColumnAt(uint32_t column) {
    return column < m_listColumns.GetCount() ? &m_listColumns[column] : nullptr;
}

uint32_t HUDElement::ListAddColumn() {
    return m_listColumns.AddEmpty();
}

void HUDElement::ListEnableSelection(bool enabled) {
    SetState(kSelectionDisabled, !enabled);
    if (enabled) return;
    for (ListItem& item : m_listItems) item.isSelected = false;
}

bool HUDElement::ListSelectItemAt(uint32_t row, bool selected) {
    if (row >= m_listItems.GetCount() || m_listItems[row].isSelected == selected) return false;
    if (HasState(kSingleSelection)) {
        if (!selected && HasState(kSingleSelectionTogglingDisabled)) return false;
        for (ListItem& item : m_listItems) item.isSelected = false;
    }
    m_listItems[row].isSelected = selected;
    return true;
}

bool HUDElement::ListToggleSelectItemAt(uint32_t row) {
    return row < m_listItems.GetCount() && ListSelectItemAt(row, !m_listItems[row].isSelected);
}

void HUDElement::ListSelectAllItems(bool selected) {
    for (uint32_t row = 0; row < m_listItems.GetCount(); ++row) ListSelectItemAt(row, selected);
}

uint32_t HUDElement::ListGetSelectedItemCount() const {
    uint32_t count = 0;
    for (const ListItem& item : m_listItems) count += item.isSelected;
    return count;
}

int HUDElement::ListGetSelectedItemAt(uint32_t index) const {
    for (uint32_t row = 0; row < m_listItems.GetCount(); ++row) {
        if (m_listItems[row].isSelected && index-- == 0) return int(row);
    }
    return -1;
}

float HUDElement::ListGetVScrollRange() const {
    const float height = float(m_listItems.GetCount()) * listItemsHeight;
    return height > 1 + Math::kEpsilon ? 1 - 1 / height : 0;
}

float HUDElement::ListGetVScrollPos() const {
    // Rows may have gone since it was set.
    return std::min(m_listVScrollPos, ListGetVScrollRange());
}

void HUDElement::ListSetVScrollPos(float scrollPosition) {
    // However long the list has been at rest, it begins gently.
    if (m_listVScrollPos == m_listVScrollTarget) m_listScrollTimer.Reset();
    m_listVScrollPos = ListGetVScrollPos();
    m_listVScrollTarget = scrollPosition > 0 ? std::min(scrollPosition, ListGetVScrollRange()) : 0;
    if (!HasState(kSmoothScrolling)) m_listVScrollPos = m_listVScrollTarget;
}

void HUDElement::ListScrollBy(float rows) {
    const float range = ListGetVScrollRange();
    if (range > 0)
        ListSetVScrollPos(std::min(m_listVScrollTarget, range) + rows / float(m_listItems.GetCount()));
}

void HUDElement::ListUpdateVScrollPos() {
    if (m_listVScrollPos == m_listVScrollTarget) return;
    m_listScrollTimer.Update();
    // After a long frame, it doesn't overshoot.
    const float seconds = float(std::min(m_listScrollTimer.GetElapsed(), 0.1));
    m_listVScrollPos += (m_listVScrollTarget - m_listVScrollPos) * seconds * 5;
    if (std::abs(m_listVScrollTarget - m_listVScrollPos) < Math::kEpsilon)
        m_listVScrollPos = m_listVScrollTarget;
    m_listScrollTimer.Reset();
}

int HUDElement::ListGetFirstVisibleItem(float& hidden) const {
    const float top = ListGetVScrollPos() * float(m_listItems.GetCount());
    const int row = int(top);
    hidden = top - float(row);
    return m_listItems.IsEmpty() ? -1 : row;
}

int HUDElement::ListGetLastVisibleItem(float& hidden) const {
    hidden = 0;
    const int last = int(m_listItems.GetCount()) - 1;
    const float position = ListGetVScrollPos();
    if (position == ListGetVScrollRange()) return last;
    const float bottom = position * float(m_listItems.GetCount()) + 1 / listItemsHeight;
    const int row = int(bottom);
    if (row > last) return last;
    hidden = 1 - (bottom - float(row));
    return row;
}

HUDElement::Area HUDElement::ListGetVScrollBarBackgroundArea() const {
    return {{1 - listVScrollBarWidth, listVScrollBarArrowsHeight}, {1, 1 - listVScrollBarArrowsHeight}};
}

HUDElement::Area HUDElement::ListGetVScrollBarTopArrowArea() const {
    return {{1 - listVScrollBarWidth, 1 - listVScrollBarArrowsHeight}, {1, 1}};
}

HUDElement::Area HUDElement::ListGetVScrollBarBottomArrowArea() const {
    return {{1 - listVScrollBarWidth, 0}, {1, listVScrollBarArrowsHeight}};
}

HUDElement::Area HUDElement::ListGetVScrollBarForegroundArea() const {
    Area area = ListGetVScrollBarBackgroundArea();
    const float track = area.max.y - area.min.y, range = ListGetVScrollRange();
    // It is as high as the share of the rows that fits, unless nobody could hit it, or its ends had no room.
    constexpr float kLeastShare = 0.1f;
    const int endCount = !!listScrollBarForegroundTopImage + !!listScrollBarForegroundBottomImage;
    const float least = std::max(track * kLeastShare, float(endCount) * listVScrollBarArrowsHeight);
    const float height = std::min(track, std::max(track * (1 - range), least));
    area.max.y -= (track - height) * ListGetVScrollPos() * Math::InvIfNotNull(range);
    area.min.y = area.max.y - height;
    return area;
}

}  // namespace Corvane::EngineCore
