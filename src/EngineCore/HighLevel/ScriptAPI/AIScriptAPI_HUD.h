#pragma once

#include "EngineCore/HighLevel/HUD/HUDTree.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"

// The package "hud" is large: each of its files has a part of the tables, and all share what is here.

namespace Corvane::EngineCore {

extern const ScriptFunction kHUDComponentFunctions[59], kHUDTextFunctions[97], kHUDDisplayFunctions[19],
    kHUDListFunctions[70], kHUDSliderFunctions[8];
extern const ScriptConstant kHUDConstants[176];

// Units.

/// From 0 to 100 between the edges of the parent or screen, from left to right and from bottom to top.
struct HUDPositionUnit {
    static constexpr const char* kName = PercentUnit::kName;
    static float ToEngine(float percent) { return percent * 0.02f - 1; }
    static float ToScript(float position) { return 50 + 50 * position; }
};
using HUDPosition = InUnit<HUDPositionUnit, Vector2>;
/// In percents of the parent or screen.
struct HUDSizeUnit {
    static constexpr const char* kName = PercentUnit::kName;
    static float ToEngine(float percent) { return percent * 0.02f; }
    static float ToScript(float size) { return 50 * size; }
};
using HUDSize = InUnit<HUDSizeUnit, Vector2>;

/// For functions about what only components of these types show. The others take it, too, but with a hint.
HUDElement* ReadComponent(std::initializer_list<HUDElement::Type> types, const ScriptCall& call,
                          uint32_t& position);

/// For a text that the component won't show as it is written.
void HintAtEncoding(const HUDElement& component, const String& text, const ScriptCall& call);

// Bodies of functions that give or set a field of a component. T is its type for scripts.

template <auto kField>
using HUDField = std::remove_cvref_t<decltype(std::declval<HUDElement&>().*kField)>;

template <auto kField, typename T = HUDField<kField>>
constexpr auto Get = [](const HUDElement& component) -> T { return component.*kField; };
template <auto kField, typename T = HUDField<kField>>
constexpr auto Set = [](HUDElement& component, T value) { component.*kField = value; };

template <HUDElement::Flags kFlag>
constexpr auto HasFlag = [](const HUDElement& component) { return component.HasFlag(kFlag); };
template <HUDElement::Flags kFlag>
constexpr auto SetFlag = [](HUDElement& component, bool value) { component.SetFlag(kFlag, value); };

template <HUDElement::StateFlags kFlag>
constexpr auto HasState = [](const HUDElement& component) { return component.HasState(kFlag); };
template <HUDElement::StateFlags kFlag>
constexpr auto SetState = [](HUDElement& component, bool value) { component.SetState(kFlag, value); };

/// Without an action, the old one stays.
template <auto kField>
constexpr auto SetAction = [](HUDElement& component, HUDAction& action) { component.*kField = &action; };
/// Without an action, there is none any more.
template <auto kField>
constexpr auto SetOrClearAction =
    [](HUDElement& component, HUDAction* action) { component.*kField = action; };

/// What the functions that set a text's direction have to say.
constexpr const char* kForPictureFonts = "only for fonts made of a picture";

// Resources, by their names.

using FontName = NamedResource<GFXFont, Resource::kFont>;
using ImageName = NamedResource<GFXTexture, Resource::kTexture>;
using RenderMapName = NamedResource<GFXRenderMap, Resource::kRenderMap>;
using PixelMapName = NamedResource<GFXPixelMap, Resource::kPixelMap>;

/// A success that the documentation promises, but that scripts have never got: games may count on nil.
struct UntoldSuccess {
    static constexpr const char* kLetters = "b";
    UntoldSuccess(bool = false) {}
};
inline void PushResult(ScriptCall&, UntoldSuccess) {}
constexpr const char* kGivesNil = "gives nil";

template <auto kField>
constexpr auto GetName = [](const HUDElement& component) { return GetResourceName(component.*kField); };
template <auto kField, typename Name, typename Success = bool>
constexpr auto SetName =
    [](HUDElement& component, Name name) -> Success { return name.StoreIn(component.*kField); };

}  // namespace Corvane::EngineCore
