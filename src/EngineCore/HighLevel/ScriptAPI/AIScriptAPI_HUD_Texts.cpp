#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI_HUD.h"

// Labels, edits, checks and buttons. They have their texts in common, so that the functions of one work with
// all the others, too.

namespace Corvane::EngineCore {

static HUDElement* ReadArgument(ArgumentType<HUDElement&>, const ScriptCall& call, uint32_t& position) {
    return ReadComponent(
        {HUDElement::kTypeLabel, HUDElement::kTypeEdit, HUDElement::kTypeCheck, HUDElement::kTypeButton},
        call, position);
}

namespace {

constexpr auto SetText = [](HUDElement& component, const String& text, const ScriptCall& call) {
    HintAtEncoding(component, text, call);
    component.SetText(text);
};
constexpr auto GetText = Call<&HUDElement::GetText>;
constexpr auto SetTextHeight = Set<&HUDElement::textHeight, Percent>;
constexpr auto GetTextHeight = Get<&HUDElement::textHeight, Percent>;
constexpr auto SetLetterSpacing = Set<&HUDElement::textLetterSpacing, Percent>;
constexpr auto GetLetterSpacing = Get<&HUDElement::textLetterSpacing, Percent>;
constexpr auto SetLineSpacing = Set<&HUDElement::textLineSpacing, Percent>;
constexpr auto GetLineSpacing = Get<&HUDElement::textLineSpacing, Percent>;
constexpr auto SetAlignment = [](HUDElement& component, HUDElement::Alignment h, HUDElement::Alignment v) {
    component.textAlignmentH = h;
    component.textAlignmentV = v;
};
constexpr auto GetAlignment = [](const HUDElement& component) {
    return std::tuple(component.textAlignmentH, component.textAlignmentV);
};
constexpr auto SetFont = SetName<&HUDElement::font, FontName>;
constexpr auto GetFontName = GetName<&HUDElement::font>;
constexpr auto EnableAntialiasing = SetFlag<HUDElement::kTextAntialiasing>;
constexpr auto IsAntialiasingEnabled = HasFlag<HUDElement::kTextAntialiasing>;
constexpr auto CountLines = Call<&HUDElement::ComputeTextTotalLineCount>;

/// True when there is a new icon: to clear both is no success.
bool SetCheckIcons(HUDElement& component, ImageName checked, ImageName unchecked) {
    checked.StoreIn(component.image);
    unchecked.StoreIn(component.uncheckedImage);
    return checked.resource || unchecked.resource;
}

}  // namespace

constinit const ScriptFunction kHUDTextFunctions[] = {
    {"setLabelText", "", "hComponent, sText", SetText},
    {"getLabelText", "sText", "hComponent", GetText},
    {"setLabelTextHeight", "", "hComponent, nTextHeight", SetTextHeight},
    {"getLabelTextHeight", "nTextHeight", "hComponent", GetTextHeight},
    {"setLabelTextLetterSpacing", "", "hComponent, nSpacing", SetLetterSpacing},
    {"getLabelTextLetterSpacing", "nSpacing", "hComponent", GetLetterSpacing},
    {"setLabelTextLineSpacing", "", "hComponent, nSpacing", SetLineSpacing},
    {"getLabelTextLineSpacing", "nSpacing", "hComponent", GetLineSpacing},
    {"setLabelTextAlignment", "", "hComponent, kHAlignment, kVAlignment", SetAlignment},
    {"getLabelTextAlignment", "kHAlignment, kVAlignment", "hComponent", GetAlignment},
    {"setLabelTextCase", "", "hComponent, kCase", Set<&HUDElement::textCase>},
    {"getLabelTextCase", "kCase", "hComponent", Get<&HUDElement::textCase>},
    {"setLabelTextEncoding", "", "hComponent, kEncoding", Set<&HUDElement::textEncoding>},
    {"getLabelTextEncoding", "kEncoding", "hComponent", Get<&HUDElement::textEncoding>},
    {"setLabelTextDirection", "", "hComponent, kDirection", Set<&HUDElement::textDirection>,
     kForPictureFonts},
    {"getLabelTextDirection", "kDirection", "hComponent", Get<&HUDElement::textDirection>},
    {"setLabelIcon", "bOK", "hComponent, sIconName", SetName<&HUDElement::image, ImageName>, kInternal},
    {"setLabelFont", "bOK", "hComponent, sFontName", SetFont},
    {"getLabelFontName", "sFontName", "hComponent", GetFontName},
    {"enableLabelTextAntialiasing", "", "hComponent, bEnable", EnableAntialiasing},
    {"isLabelTextAntialiasingEnabled", "bEnabled", "hComponent", IsAntialiasingEnabled},
    {"getLabelTextTotalLineCount", "nCount", "hComponent", CountLines},

    {"setEditText", "", "hComponent, sText", SetText},
    {"getEditText", "sText", "hComponent", GetText},
    {"setEditTextHeight", "", "hComponent, nHeight", SetTextHeight},
    {"getEditTextHeight", "nTextHeight", "hComponent", GetTextHeight},
    {"setEditTextLetterSpacing", "", "hComponent, nSpacing", SetLetterSpacing},
    {"getEditTextLetterSpacing", "nSpacing", "hComponent", GetLetterSpacing},
    {"setEditTextLineSpacing", "", "hComponent, nSpacing", SetLineSpacing},
    {"getEditTextLineSpacing", "nSpacing", "hComponent", GetLineSpacing},
    {"setEditTextAlignment", "", "hComponent, kHAlignment, kVAlignment", SetAlignment},
    {"getEditTextAlignment", "kHAlignment, kVAlignment", "hComponent", GetAlignment},
    {"setEditTextCase", "", "hComponent, kCase", Set<&HUDElement::textCase>},
    {"getEditTextCase", "kCase", "hComponent", Get<&HUDElement::textCase>},
    {"setEditTextEncoding", "", "hComponent, kEncoding", Set<&HUDElement::textEncoding>},
    {"getEditTextEncoding", "kEncoding", "hComponent", Get<&HUDElement::textEncoding>},
    {"setEditTextDirection", "", "hComponent, kDirection", Set<&HUDElement::textDirection>, kForPictureFonts},
    {"getEditTextDirection", "kDirection", "hComponent", Get<&HUDElement::textDirection>},
    {"setEditTextMaxLength", "", "hComponent, nLength", Set<&HUDElement::editTextMaxLength>, "in bytes"},
    {"getEditTextMaxLength", "nLength", "hComponent", Get<&HUDElement::editTextMaxLength>},
    {"setEditFont", "bOK", "hComponent, sFontName", SetFont},
    {"getEditFontName", "sFontName", "hComponent", GetFontName},
    {"setEditOnChangedAction", "", "hComponent, hAction", SetAction<&HUDElement::typeAction2>,
     "runs on Return"},
    {"setEditSecure", "", "hComponent, bSecure", SetState<HUDElement::kSecure>},
    {"isEditSecure", "bSecure", "hComponent", HasState<HUDElement::kSecure>},
    {"enableEditTextAntialiasing", "", "hComponent, bEnable", EnableAntialiasing},
    {"isEditTextAntialiasingEnabled", "bEnabled", "hComponent", IsAntialiasingEnabled},
    {"getEditTextTotalLineCount", "nCount", "hComponent", CountLines},

    {"setCheckText", "", "hComponent, sText", SetText},
    {"getCheckText", "sText", "hComponent", GetText},
    {"setCheckTextHeight", "", "hComponent, nTextHeight", SetTextHeight},
    {"getCheckTextHeight", "nTextHeight", "hComponent", GetTextHeight},
    {"setCheckTextLetterSpacing", "", "hComponent, nSpacing", SetLetterSpacing},
    {"getCheckTextLetterSpacing", "nSpacing", "hComponent", GetLetterSpacing},
    {"setCheckTextLineSpacing", "", "hComponent, nSpacing", SetLineSpacing},
    {"getCheckTextLineSpacing", "nSpacing", "hComponent", GetLineSpacing},
    {"setCheckTextAlignment", "", "hComponent, kHAlignment, kVAlignment", SetAlignment},
    {"getCheckTextAlignment", "kHAlignment, kVAlignment", "hComponent", GetAlignment},
    {"setCheckTextCase", "", "hComponent, kCase", Set<&HUDElement::textCase>},
    {"getCheckTextCase", "kCase", "hComponent", Get<&HUDElement::textCase>},
    {"setCheckTextEncoding", "", "hComponent, kEncoding", Set<&HUDElement::textEncoding>},
    {"getCheckTextEncoding", "kEncoding", "hComponent", Get<&HUDElement::textEncoding>},
    {"setCheckTextDirection", "", "hComponent, kDirection", Set<&HUDElement::textDirection>,
     kForPictureFonts},
    {"getCheckTextDirection", "kDirection", "hComponent", Get<&HUDElement::textDirection>},
    {"setCheckIcons", "bOK", "hComponent, sCheckedIconName, sUncheckedIconName", Call<SetCheckIcons>,
     "without them, a check box looks the same on and off"},
    {"setCheckFont", "bOK", "hComponent, sFontName", SetFont},
    {"getCheckFontName", "sFontName", "hComponent", GetFontName},
    {"setCheckOnCheckedAction", "", "hComponent, hAction", SetAction<&HUDElement::typeAction1>},
    {"setCheckOnUncheckedAction", "", "hComponent, hAction", SetAction<&HUDElement::typeAction2>},
    {"getCheckState", "bChecked", "hComponent", HasState<HUDElement::kChecked>},
    {"setCheckState", "", "hComponent, bChecked", SetState<HUDElement::kChecked>},
    {"enableCheckTextAntialiasing", "", "hComponent, bEnable", EnableAntialiasing},
    {"isCheckTextAntialiasingEnabled", "bEnabled", "hComponent", IsAntialiasingEnabled},
    {"getCheckTextTotalLineCount", "nCount", "hComponent", CountLines},

    {"setButtonText", "", "hComponent, sText", SetText},
    {"getButtonText", "sText", "hComponent", GetText},
    {"setButtonTextHeight", "", "hComponent, nTextHeight", SetTextHeight},
    {"getButtonTextHeight", "nTextHeight", "hComponent", GetTextHeight},
    {"setButtonTextLetterSpacing", "", "hComponent, nSpacing", SetLetterSpacing},
    {"getButtonTextLetterSpacing", "nSpacing", "hComponent", GetLetterSpacing},
    {"setButtonTextLineSpacing", "", "hComponent, nSpacing", SetLineSpacing},
    {"getButtonTextLineSpacing", "nSpacing", "hComponent", GetLineSpacing},
    {"setButtonTextAlignment", "", "hComponent, kHAlignment, kVAlignment", SetAlignment},
    {"getButtonTextAlignment", "kHAlignment, kVAlignment", "hComponent", GetAlignment},
    {"setButtonTextCase", "", "hComponent, kCase", Set<&HUDElement::textCase>},
    {"getButtonTextCase", "kCase", "hComponent", Get<&HUDElement::textCase>},
    {"setButtonTextEncoding", "", "hComponent, kEncoding", Set<&HUDElement::textEncoding>},
    {"getButtonTextEncoding", "kEncoding", "hComponent", Get<&HUDElement::textEncoding>},
    {"setButtonTextDirection", "", "hComponent, kDirection", Set<&HUDElement::textDirection>,
     kForPictureFonts},
    {"getButtonTextDirection", "kDirection", "hComponent", Get<&HUDElement::textDirection>},
    {"setButtonFont", "bOK", "hComponent, sFontName", SetFont},
    {"getButtonFontName", "sFontName", "hComponent", GetFontName},
    {"setButtonOnClickAction", "", "hComponent, hAction", SetAction<&HUDElement::typeAction1>},
    {"setButtonOnClickedAction", "", "hComponent, hAction", SetAction<&HUDElement::typeAction2>},
    {"enableButtonTextAntialiasing", "", "hComponent, bEnable", EnableAntialiasing},
    {"isButtonTextAntialiasingEnabled", "bEnabled", "hComponent", IsAntialiasingEnabled},
    {"getButtonTextTotalLineCount", "nCount", "hComponent", CountLines},
};

}  // namespace Corvane::EngineCore
