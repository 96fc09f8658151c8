#pragma once

#include <algorithm>
#include <optional>

#include "EngineCore/HighLevel/HUD/HUDMember.h"
#include "EngineCore/HighLevel/HUD/HUDProperties.h"
#include "EngineCore/LowLevel/Core/Timer.h"
#include "EngineCore/LowLevel/Core/Wave.h"

namespace Corvane::EngineCore {

class HUDAction;

/// A component of a user's interface: a box in its parent's space with what its type shows in it. Most of its
/// settings are the public fields of `HUDProperties`; those that concern others have setters here.
class HUDElement final : public HUDMember, public HUDProperties {
public:
    enum Event : uint8_t {
        kEventKeyUp,
        kEventKeyDown,
        kEventKeyRight,
        kEventKeyLeft,
        kEventMouseEnter,
        kEventMouseLeave,
        kEventGainFocus,
        kEventLoseFocus,
        kEventCount,
    };
    struct ListItem {
        bool isSelected = false;
        /// One for each column, as far as they have been set.
        Array<String> texts;
        Array<Ref<GFXTexture>> icons;
    };
    struct ListColumn {
        float width = 1;  ///< a fraction of the row's
        Alignment alignmentH = kAlignCenter;
        Alignment alignmentV = kAlignCenter;
    };
    /// A part of a component, in fractions of its box from the lower left corner on.
    struct Area {
        Vector2 min;
        Vector2 max;
    };

    Type GetType() const { return type; }

    // A component that can't be seen or used any more loses the focus.

    bool HasFlag(Flags flag) const { return flags & flag; }
    void SetFlag(Flags flag, bool value);
    const Vector2& GetSize() const { return size; }
    void SetSize(const Vector2& newSize);
    uint8_t GetOpacity() const { return opacity; }
    void SetOpacity(uint8_t newOpacity);

    uint8_t GetZOrder() const { return zOrder; }
    /// Among its equals it keeps its place.
    void SetZOrder(uint8_t newZOrder);

    bool HasState(StateFlags flag) const { return stateFlags & flag; }
    void SetState(StateFlags flag, bool value) {
        stateFlags = value ? stateFlags | flag : stateFlags & ~flag;
    }

    const String& GetText() const { return text; }
    /// An edit takes as much of a new text as it may hold, and puts the cursor behind it.
    void SetText(const String& newText);

    /// Called when an event happens to the component.
    HUDLink<HUDAction> eventActions[kEventCount];
    /// Called when a button is pressed, a list's selection changes or a check gets checked.
    HUDLink<HUDAction> typeAction1;
    /// Called when a button is released, a check gets unchecked, or an edit or slider has changed.
    HUDLink<HUDAction> typeAction2;
    /// Multiplies the opacity.
    std::optional<Wave> opacityWave;

    // Containers.

    /// Null for a component on the screen or in an offscreen output.
    HUDElement* GetParent() const { return m_parent; }
    /// In the order in which they are drawn.
    const Array<HUDElement*>& GetChildren() const { return m_children; }
    /// Takes a component from wherever it is. False when it is here already, when this is no container, and
    /// when this lies within the component.
    bool ContainerAddChild(HUDElement* child);

    // Placement. The component's own space goes from -1 to 1 between its edges.

    /// Width and height in the parent's space, as they are drawn.
    Vector2 GetPlacedSize() const;
    /// The middle of the box in the parent's space.
    Vector2 GetCenter() const;
    /// From the component's space to the screen's, and back.
    Vector2 LocalToGlobal(const Vector2& local) const;
    Vector2 GlobalToLocal(const Vector2& global) const;

    // Place this like another component of the tree on the screen.

    /// The position goes to a point of that component, which is given in its space.
    void MatchElementScreenSpacePoint(const HUDElement& target, const Vector2& point);
    void MatchElementScreenSpaceWidth(const HUDElement& target);
    void MatchElementScreenSpaceHeight(const HUDElement& target);

    /// The lines that the text takes; 0 without a font.
    uint32_t ComputeTextTotalLineCount() const;

    // Edits. Positions are in bytes, and stay between characters.

    uint16_t editTextMaxLength = 1024;
    uint32_t EditGetCursorPos() const { return m_editCursorPos; }
    void EditSetCursorPos(uint32_t cursor);
    /// What is selected is marked in the text; nothing while the start is not before the end.
    uint32_t EditGetSelectionStart() const { return m_editSelectionStart; }
    uint32_t EditGetSelectionEnd() const { return m_editSelectionEnd; }
    void EditSetSelectionStart(uint32_t start) { m_editSelectionStart = std::min(start, text.GetLength()); }
    void EditSetSelectionEnd(uint32_t end) { m_editSelectionEnd = std::min(end, text.GetLength()); }
    void EditIncreaseCursorPos();
    void EditDecreaseCursorPos();
    /// The cursor moves behind it. Nothing happens when the text is full.
    void EditAddCharAfterCursor(const String& character);
    void EditRemoveCharAfterCursor();
    void EditRemoveCharBeforeCursor();

    // Lists. Rows, columns and cells that don't exist are ignored.

    const Array<ListItem>& GetListItems() const { return m_listItems; }
    /// Gives the new row's index.
    uint32_t ListAddItem(const String& itemText, GFXTexture* icon = nullptr);
    void ListRemoveItemAt(uint32_t row);
    void ListRemoveAllItems();
    /// Empty for a missing cell.
    String ListGetItemTextAt(uint32_t row, uint32_t column) const;
    GFXTexture* ListGetItemIconAt(uint32_t row, uint32_t column) const;
    /// A cell of an existing row is made when it is missing.
    void ListSetItemTextAt(uint32_t row, uint32_t column, const String& cellText);
    void ListSetItemIconAt(uint32_t row, uint32_t column, GFXTexture* icon);

    const Array<ListColumn>& GetListColumns() const { return m_listColumns; }
    /// Null for a missing one.
    ListColumn* ListGetColumnAt(uint32_t column);
    /// Gives the new column's index.
    uint32_t ListAddColumn();

    /// Without selection, no row is selected.
    void ListEnableSelection(bool enabled);
    /// Answers whether the row has changed. Selecting a row may deselect the others.
    bool ListSelectItemAt(uint32_t row, bool selected);
    bool ListToggleSelectItemAt(uint32_t row);
    void ListSelectAllItems(bool selected);
    uint32_t ListGetSelectedItemCount() const;
    /// The row that is the index-th selected one, or -1.
    int ListGetSelectedItemAt(uint32_t index) const;

    /// Scroll positions go from 0 to this, the fraction of the rows that doesn't fit.
    float ListGetVScrollRange() const;
    float ListGetVScrollPos() const;
    void ListSetVScrollPos(float scrollPosition);
    /// By one row.
    void ListScrollDown() { ListScrollBy(1); }
    void ListScrollUp() { ListScrollBy(-1); }
    /// Moves a smoothly scrolling list on. Whoever draws the list calls it before.
    void ListUpdateVScrollPos();

    /// The visible rows, or -1. `hidden` is the fraction of the row that lies outside of the list.
    int ListGetFirstVisibleItem(float& hidden) const;
    int ListGetLastVisibleItem(float& hidden) const;
    Area ListGetItemsArea() const { return {{0, 0}, {1 - listVScrollBarWidth, 1}}; }
    /// What the thumb moves in, between the arrows.
    Area ListGetVScrollBarBackgroundArea() const;
    Area ListGetVScrollBarTopArrowArea() const;
    Area ListGetVScrollBarBottomArrowArea() const;
    Area ListGetVScrollBarForegroundArea() const;

    // Sliders.

    void SliderSetValue(int value);
    /// `aspect` is the height of the slider on the screen in units of its width.
    Area SliderGetThumbArea(float aspect) const;

    // Web views.

    /// With the page; null when there is none.
    GFXTexture* WebViewGetTexture() const;

private:
    friend class HUDTree;
    template <typename T>
    friend class HUDMembers;

    // They have setters.
    using HUDProperties::flags;
    using HUDProperties::opacity;
    using HUDProperties::size;
    using HUDProperties::text;
    using HUDProperties::type;
    using HUDProperties::zOrder;

    HUDElement(HUDTree& tree, Type type);
    ~HUDElement();
    /// Takes over everything that a template tells of a component of this type.
    void SetProperties(const HUDProperties& properties);

    /// A point or a size is: offset + what it is in the component's space * scale.
    struct Mapping {
        Vector2 offset;
        Vector2 scale;
    };
    Mapping GetMappingToScreen() const;
    Vector2 GetPositionInParent(const Vector2& global) const;
    /// Of a target's size, in the parent's space.
    Vector2 GetMatchingSize(const HUDElement& target) const;
    /// The component's height in units of its width, as aspect-invariant children see it.
    float GetAspectFactor() const;
    void LoseFocus();
    /// Whether the text's byte goes on with a character that another one began.
    bool IsWithinCharacter(uint32_t position) const;
    void ListScrollBy(float rows);

    /// Whether the camera runs for this component.
    bool m_usesCamera = false;
    /// The number of its page.
    std::optional<uint16_t> m_webViewInstance;
    HUDElement* m_parent = nullptr;
    Array<HUDElement*> m_children;
    uint32_t m_editCursorPos = 0;
    uint32_t m_editSelectionStart = 0;
    uint32_t m_editSelectionEnd = 0;
    Array<ListItem> m_listItems;
    Array<ListColumn> m_listColumns;
    float m_listVScrollTarget = 0;
    float m_listVScrollPos = 0;
    Timer m_listScrollTimer;
};

}  // namespace Corvane::EngineCore
