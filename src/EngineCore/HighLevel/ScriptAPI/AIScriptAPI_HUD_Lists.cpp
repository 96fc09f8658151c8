#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI_HUD.h"

#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Core/Math.h"

namespace Corvane::EngineCore {

static HUDElement* ReadArgument(ArgumentType<HUDElement&>, const ScriptCall& call, uint32_t& position) {
    return ReadComponent({HUDElement::kTypeList}, call, position);
}

namespace {

std::optional<uint32_t> AddItem(HUDElement& list, const String& text, const ScriptCall& call) {
    HintAtEncoding(list, text, call);
    const uint32_t index = list.ListAddItem(text);
    return index != Array<HUDElement::ListItem>::kNone ? std::optional(index) : std::nullopt;
}

template <auto>
using ImageFor = ImageName;
/// True when one of the names at least is found, or empty.
template <auto... kFields>
constexpr auto SetImages =
    [](HUDElement& list, ImageFor<kFields>... names) -> bool { return (names.StoreIn(list.*kFields) | ...); };

}  // namespace

constinit const ScriptFunction kHUDListFunctions[] = {
    {"getListItemCount", "nCount", "hComponent",
     [](const HUDElement& list) { return list.GetListItems().GetCount(); }},
    {"addListItem", "nIndex", "hComponent, sText", Call<AddItem>},
    {"removeListItemAt", "", "hComponent, nItem", Call<&HUDElement::ListRemoveItemAt>},
    {"selectListItemAt", "", "hComponent, nItem, bSelect",
     CallAs<&HUDElement::ListSelectItemAt, void(HUDElement&, uint32_t, bool)>},
    {"removeListAllItems", "", "hComponent", Call<&HUDElement::ListRemoveAllItems>},
    {"selectListAllItems", "", "hComponent, bSelect", Call<&HUDElement::ListSelectAllItems>},
    {"getListItemTextAt", "sText", "hComponent, nItem, nColumn", Call<&HUDElement::ListGetItemTextAt>},
    {"getListItemIconAt", "sIcon", "hComponent, nItem, nColumn",
     [](const HUDElement& list, uint32_t item, uint32_t column) {
         return GetResourceName(list.ListGetItemIconAt(item, column));
     },
     kInternal},
    {"setListItemTextAt", "", "hComponent, nItem, nColumn, sText",
     [](HUDElement& list, uint32_t item, uint32_t column, const String& text, const ScriptCall& call) {
         HintAtEncoding(list, text, call);
         list.ListSetItemTextAt(item, column, text);
     }},
    {"setListItemIconAt", "bOK", "hComponent, nItem, nColumn, sIcon",
     [](HUDElement& list, uint32_t item, uint32_t column, ImageName name) -> UntoldSuccess {
         if (name.found) list.ListSetItemIconAt(item, column, name.resource);
         return name.found;
     },
     kGivesNil},

    {"setListItemsHeight", "", "hComponent, nHeight", Set<&HUDElement::listItemsHeight, Percent>},
    {"getListItemsHeight", "nHeight", "hComponent", Get<&HUDElement::listItemsHeight, Percent>},
    {"setListItemsBackgroundImage", "bOK", "hComponent, sImage",
     SetName<&HUDElement::listItemsBackgroundImage, ImageName, UntoldSuccess>, kGivesNil},
    {"getListItemsBackgroundImageName", "sImage", "hComponent",
     GetName<&HUDElement::listItemsBackgroundImage>},
    {"setListItemsBackgroundColor", "", "hComponent, nRed, nGreen, nBlue, nAlpha",
     [](HUDElement& list, ByteColor color) {
         list.listItemsBackgroundColorOdd = list.listItemsBackgroundColorEven = color;
     }},
    {"setListItemsBackgroundColorOdd", "", "hComponent, nRed, nGreen, nBlue, nAlpha",
     Set<&HUDElement::listItemsBackgroundColorOdd, ByteColor>},
    {"getListItemsBackgroundColorOdd", "nRed, nGreen, nBlue, nAlpha", "hComponent",
     Get<&HUDElement::listItemsBackgroundColorOdd, ByteColor>},
    {"setListItemsBackgroundColorEven", "", "hComponent, nRed, nGreen, nBlue, nAlpha",
     Set<&HUDElement::listItemsBackgroundColorEven, ByteColor>},
    {"getListItemsBackgroundColorEven", "nRed, nGreen, nBlue, nAlpha", "hComponent",
     Get<&HUDElement::listItemsBackgroundColorEven, ByteColor>},
    {"setListItemsBackgroundImageSelected", "bOK", "hComponent, sImage",
     SetName<&HUDElement::listItemsBackgroundImageSelected, ImageName, UntoldSuccess>, kGivesNil},
    {"getListItemsBackgroundImageSelectedName", "sImage", "hComponent",
     GetName<&HUDElement::listItemsBackgroundImageSelected>},
    {"setListItemsBackgroundColorSelected", "", "hComponent, nRed, nGreen, nBlue, nAlpha",
     Set<&HUDElement::listItemsBackgroundColorSelected, ByteColor>},
    {"getListItemsBackgroundColorSelected", "nRed, nGreen, nBlue, nAlpha", "hComponent",
     Get<&HUDElement::listItemsBackgroundColorSelected, ByteColor>},
    {"setListItemsForegroundColorSelected", "", "hComponent, nRed, nGreen, nBlue, nAlpha",
     Set<&HUDElement::listItemsForegroundColorSelected, ByteColor>},
    {"getListItemsForegroundColorSelected", "nRed, nGreen, nBlue, nAlpha", "hComponent",
     Get<&HUDElement::listItemsForegroundColorSelected, ByteColor>},

    {"setListTextLeftMargin", "", "hComponent, nMargin", Set<&HUDElement::listTextLeftMargin, Percent>},
    {"getListTextLeftMargin", "nMargin", "hComponent", Get<&HUDElement::listTextLeftMargin, Percent>},
    {"setListTextRightMargin", "", "hComponent, nMargin", Set<&HUDElement::listTextRightMargin, Percent>},
    {"getListTextRightMargin", "nMargin", "hComponent", Get<&HUDElement::listTextRightMargin, Percent>},
    {"setListTextHeight", "", "hComponent, nHeight", Set<&HUDElement::textHeight, Percent>},
    {"getListTextHeight", "nHeight", "hComponent", Get<&HUDElement::textHeight, Percent>},
    {"setListTextLetterSpacing", "", "hComponent, nSpacing", Set<&HUDElement::textLetterSpacing, Percent>},
    {"getListTextLetterSpacing", "nSpacing", "hComponent", Get<&HUDElement::textLetterSpacing, Percent>},
    {"setListTextLineSpacing", "", "hComponent, nSpacing", Set<&HUDElement::textLineSpacing, Percent>},
    {"getListTextLineSpacing", "nSpacing", "hComponent", Get<&HUDElement::textLineSpacing, Percent>},
    {"setListTextFont", "bOK", "hComponent, sFont", SetName<&HUDElement::font, FontName>},
    {"getListTextFontName", "sFont", "hComponent", GetName<&HUDElement::font>},
    {"setListTextCase", "", "hComponent, kCase", Set<&HUDElement::textCase>},
    {"getListTextCase", "kCase", "hComponent", Get<&HUDElement::textCase>},
    {"setListTextEncoding", "", "hComponent, kEncoding", Set<&HUDElement::textEncoding>},
    {"getListTextEncoding", "kEncoding", "hComponent", Get<&HUDElement::textEncoding>},
    {"setListTextDirection", "", "hComponent, kDirection", Set<&HUDElement::textDirection>, kForPictureFonts},
    {"getListTextDirection", "kDirection", "hComponent", Get<&HUDElement::textDirection>},
    {"enableListTextAntialiasing", "", "hComponent, bEnable", SetFlag<HUDElement::kTextAntialiasing>},
    {"isListTextAntialiasingEnabled", "bEnabled", "hComponent", HasFlag<HUDElement::kTextAntialiasing>},
    // Icons are as high as their rows.
    {"setListIconsHeight", "", "hComponent, nHeight", [] {}, kInternal},

    {"getListColumnCount", "nCount", "hComponent",
     [](const HUDElement& list) { return list.GetListColumns().GetCount(); }},
    {"addListColumn", "nIndex", "hComponent", CallAs<&HUDElement::ListAddColumn, int32_t(HUDElement&)>,
     Else<-1>, "as wide as the list at first; a new list has one already"},
    // It has never done more.
    {"removeListColumnAt", "", "hComponent, nColumn",
     [](HUDElement&) { Log::Error(Log::kScripting, "TODO"); }, kInternal},
    {"setListColumnTextAlignmentAt", "", "hComponent, nColumn, kHAlignment, kVAlignment",
     [](HUDElement& list, uint32_t index, HUDElement::Alignment h, HUDElement::Alignment v) {
         HUDElement::ListColumn* column = list.ListGetColumnAt(index);
         if (!column) return;
         column->alignmentH = h;
         column->alignmentV = v;
     }},
    {"setListColumnWidthAt", "", "hComponent, nColumn, nWidth",
     [](HUDElement& list, uint32_t index, Percent width) {
         if (HUDElement::ListColumn* column = list.ListGetColumnAt(index)) column->width = width;
     }},

    {"enableListSelection", "", "hComponent, bEnable", Call<&HUDElement::ListEnableSelection>},
    {"enableListSingleSelection", "", "hComponent, bEnable", SetState<HUDElement::kSingleSelection>},
    {"enableListSingleSelectionToggling", "", "hComponent, bEnable",
     [](HUDElement& list, bool enable) {
         list.SetState(HUDElement::kSingleSelectionTogglingDisabled, !enable);
     }},
    {"enableListSmoothScrolling", "", "hComponent, bEnable", SetState<HUDElement::kSmoothScrolling>},
    {"enableListFingerScrolling", "", "hComponent, bEnable", SetState<HUDElement::kFingerScrolling>,
     NativeIdentifier{0x4CD93A47}},
    {"enableListMouseWheelHandling", "", "hComponent, bEnable", SetState<HUDElement::kMouseWheelScrolling>,
     "while the list has the focus"},
    {"getListSelectedItemCount", "nCount", "hComponent", Call<&HUDElement::ListGetSelectedItemCount>},
    {"getListSelectedItemAt", "nItem", "hComponent, nIndex", Call<&HUDElement::ListGetSelectedItemAt>,
     "-1 when there is none: a click on a selected item lets it go"},

    {"setListVerticalScrollPos", "", "hComponent, nValue",
     [](HUDElement& list, Percent position) {
         list.ListSetVScrollPos(position * list.ListGetVScrollRange());
     }},
    {"getListVerticalScrollPos", "nValue", "hComponent",
     [](const HUDElement& list) {
         return Percent(list.ListGetVScrollPos() * Math::InvIfNotNull(list.ListGetVScrollRange()));
     }},
    {"setListVerticalScrollBarWidth", "", "hComponent, nWidth",
     Set<&HUDElement::listVScrollBarWidth, Percent>},
    {"setListVerticalScrollBarArrowHeight", "", "hComponent, nHeight",
     Set<&HUDElement::listVScrollBarArrowsHeight, Percent>},
    {"setListScrollBarBackgroundColor", "", "hComponent, nRed, nGreen, nBlue, nAlpha",
     Set<&HUDElement::listScrollBarBackgroundColor, ByteColor>},
    {"setListScrollBarForegroundColor", "", "hComponent, nRed, nGreen, nBlue, nAlpha",
     Set<&HUDElement::listScrollBarForegroundColor, ByteColor>},
    {"setListScrollBarArrowColor", "", "hComponent, nRed, nGreen, nBlue, nAlpha",
     Set<&HUDElement::listScrollBarArrowColor, ByteColor>},
    {"setListScrollBarBackgroundImages", "bOK", "hComponent, sTop, sMiddle, sBottom",
     SetImages<&HUDElement::listScrollBarBackgroundTopImage, &HUDElement::listScrollBarBackgroundMiddleImage,
               &HUDElement::listScrollBarBackgroundBottomImage>},
    {"setListScrollBarForegroundImages", "bOK", "hComponent, sTop, sMiddle, sBottom",
     SetImages<&HUDElement::listScrollBarForegroundTopImage, &HUDElement::listScrollBarForegroundMiddleImage,
               &HUDElement::listScrollBarForegroundBottomImage>},
    {"setListScrollBarArrowImages", "bOK", "hComponent, sTop, sBottom",
     SetImages<&HUDElement::listScrollBarArrowTopImage, &HUDElement::listScrollBarArrowBottomImage>},
    {"setListOnSelectionChangedAction", "", "hComponent, hAction",
     SetOrClearAction<&HUDElement::typeAction1>},
};

}  // namespace Corvane::EngineCore
