#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI_HUD.h"

// What every component has.

namespace Corvane::EngineCore {

namespace {

bool SetContainer(HUDElement& component, HUDElement& container) {
    if (container.GetType() != HUDElement::kTypeContainer) return false;
    container.ContainerAddChild(&component);
    return component.GetParent() == &container;
}

bool SetOffscreenOutput(HUDElement& component, const String& renderMap) {
    return component.GetTree().SetElementOffscreenOutput(
        &component, renderMap.IsEmpty() ? renderMap : BuildFullResourceName(renderMap));
}

void SetEventHandler(HUDElement& component, uint32_t event, HUDAction* action, const ScriptCall& call) {
    const uint32_t index = event - 1;
    if (index >= HUDElement::kEventCount) return call.Hint("did nothing: there is no such event");
    component.eventActions[index] = action;
    if (action && !component.HasFlag(HUDElement::kCanTakeFocus))
        call.Hint("waits in vain: only buttons, checks, edits, lists and sliders have events");
}

/// A point of a component, from -1 to 1 between its edges.
template <int kX, int kY>
constexpr auto GetScreenPoint = [](const HUDElement& component) {
    return HUDPosition(component.LocalToGlobal({kX, kY}));
};
template <int kX, int kY>
constexpr auto MatchScreenPoint = [](HUDElement& component, const HUDElement& other) {
    component.MatchElementScreenSpacePoint(other, {kX, kY});
};

}  // namespace

constinit const ScriptFunction kHUDComponentFunctions[] = {
    {"getComponentType", "kType", "hComponent", Call<&HUDElement::GetType>, Else<nullptr>},
    {"setComponentZOrder", "", "hComponent, nZOrder", Call<&HUDElement::SetZOrder>,
     "0 to 255, 127 at first; higher ones lie in front"},
    {"getComponentZOrder", "nZOrder", "hComponent", Call<&HUDElement::GetZOrder>, Else<nullptr>},
    {"setComponentContainer", "bOK", "hComponent, hContainer", Call<SetContainer>},
    {"getComponentContainer", "hContainer", "hComponent", Call<&HUDElement::GetParent>},
    {"setComponentOrigin", "", "hComponent, kOrigin", Set<&HUDElement::origin>},
    {"getComponentOrigin", "kOrigin", "hComponent", Get<&HUDElement::origin>},
    {"setComponentOffscreenOutput", "bOK", "hComponent, sRenderMap", Call<SetOffscreenOutput>},
    {"setComponentPosition", "", "hComponent, nPosX, nPosY", Set<&HUDElement::position, HUDPosition>},
    {"getComponentPosition", "nPosX, nPosY", "hComponent", Get<&HUDElement::position, HUDPosition>},
    {"setComponentSize", "", "hComponent, nSizeX, nSizeY",
     CallAs<&HUDElement::SetSize, void(HUDElement&, HUDSize)>},
    {"getComponentSize", "nSizeX, nSizeY", "hComponent",
     CallAs<&HUDElement::GetSize, HUDSize(const HUDElement&)>},
    {"setComponentRotation", "", "hComponent, nAngle", Set<&HUDElement::rotation, Degrees>},
    {"getComponentRotation", "nAngle", "hComponent", Get<&HUDElement::rotation, Degrees>},
    {"setComponentOpacity", "", "hComponent, nOpacity", Call<&HUDElement::SetOpacity>, ByteUnit()},
    {"getComponentOpacity", "nOpacity", "hComponent", Call<&HUDElement::GetOpacity>, ByteUnit()},
    {"setComponentVisible", "", "hComponent, bVisible", SetFlag<HUDElement::kVisible>},
    {"setComponentActive", "", "hComponent, bActive", SetFlag<HUDElement::kActive>,
     "what lies inside it can still be clicked"},
    {"setComponentBackgroundImage", "bOK", "hComponent, sImageName",
     SetName<&HUDElement::backgroundImage, ImageName>},
    {"getComponentBackgroundImageName", "sImageName", "hComponent", GetName<&HUDElement::backgroundImage>},
    {"setComponentBackgroundColor", "", "hComponent, nRed, nGreen, nBlue, nAlpha",
     Set<&HUDElement::backgroundColor, ByteColor>},
    {"getComponentBackgroundColor", "nRed, nGreen, nBlue, nAlpha", "hComponent",
     Get<&HUDElement::backgroundColor, ByteColor>},
    {"setComponentForegroundColor", "", "hComponent, nRed, nGreen, nBlue, nAlpha",
     Set<&HUDElement::foregroundColor, ByteColor>},
    {"getComponentForegroundColor", "nRed, nGreen, nBlue, nAlpha", "hComponent",
     Get<&HUDElement::foregroundColor, ByteColor>},
    {"setComponentBorderColor", "", "hComponent, nRed, nGreen, nBlue, nAlpha",
     Set<&HUDElement::borderColor, ByteColor>},
    {"getComponentBorderColor", "nRed, nGreen, nBlue, nAlpha", "hComponent",
     Get<&HUDElement::borderColor, ByteColor>},
    {"setComponentFillMode", "", "hComponent, kFillMode", Set<&HUDElement::fillMode>},
    {"getComponentFillMode", "kFillMode", "hComponent", Get<&HUDElement::fillMode>},
    {"setComponentBlendMode", "", "hComponent, kBlendMode", Set<&HUDElement::blendMode>},
    {"getComponentBlendMode", "kBlendMode", "hComponent", Get<&HUDElement::blendMode>},
    {"setComponentShapeType", "", "hComponent, kShapeType", Set<&HUDElement::shapeType>},
    {"getComponentShapeType", "kShapeType", "hComponent", Get<&HUDElement::shapeType>},
    {"setComponentShapeRoundRectangleCornerRadius", "", "hComponent, nRadius",
     [](HUDElement& component, uint8_t percent) {
         component.cornerRadius = std::min(PercentUnit::ToEngine(percent), 0.5f);
     },
     PercentUnit()},
    {"getComponentShapeRoundRectangleCornerRadius", "nRadius", "hComponent",
     Get<&HUDElement::cornerRadius, Percent>},
    {"setComponentOpacityWaveModifier", "",
     "hComponent, kWaveType, nWaveBase, nWaveAmplitude, nWavePhase, nWaveFrequency",
     [](HUDElement& component, Wave::Type type, float base, float amplitude, float phase, float frequency) {
         component.opacityWave = {type, 0, 0, base, amplitude, phase, frequency};
     }},
    {"setComponentAspectInvariant", "", "hComponent, bInvariant", SetFlag<HUDElement::kAspectInvariant>},
    {"setComponentIgnoredByMouse", "", "hComponent, bIgnored", SetFlag<HUDElement::kIgnoredByMouse>},
    {"setComponentAdjustedToNearestPixels", "", "hComponent, bAdjusted",
     SetFlag<HUDElement::kAdjustedToNearestPixels>},
    {"addComponentEventHandler", "", "hComponent, kEventType, hAction", Call<SetEventHandler>,
     "arrow keys: kEventTypeKeyUp, kEventTypeKeyDown, kEventTypeKeyRight, kEventTypeKeyLeft"},
    {"removeComponentEventHandler", "", "hComponent, kEventType",
     [](HUDElement& component, uint32_t event, const ScriptCall& call) {
         SetEventHandler(component, event, nullptr, call);
     }},
    {"getComponentScreenSpaceCenter", "x, y", "hComponent", GetScreenPoint<0, 0>, Else<nullptr, nullptr>},
    {"getComponentScreenSpaceBottomLeftCorner", "x, y", "hComponent", GetScreenPoint<-1, -1>,
     Else<nullptr, nullptr>},
    {"getComponentScreenSpaceTopLeftCorner", "x, y", "hComponent", GetScreenPoint<-1, 1>,
     Else<nullptr, nullptr>},
    {"getComponentScreenSpaceBottomRightCorner", "x, y", "hComponent", GetScreenPoint<1, -1>,
     Else<nullptr, nullptr>},
    {"getComponentScreenSpaceTopRightCorner", "x, y", "hComponent", GetScreenPoint<1, 1>,
     Else<nullptr, nullptr>},
    {"matchComponentScreenSpaceCenter", "", "hComponent, hOtherComponent", MatchScreenPoint<0, 0>},
    {"matchComponentScreenSpaceBottomLeftCorner", "", "hComponent, hOtherComponent",
     MatchScreenPoint<-1, -1>},
    {"matchComponentScreenSpaceTopLeftCorner", "", "hComponent, hOtherComponent", MatchScreenPoint<-1, 1>},
    {"matchComponentScreenSpaceBottomRightCorner", "", "hComponent, hOtherComponent",
     MatchScreenPoint<1, -1>},
    {"matchComponentScreenSpaceTopRightCorner", "", "hComponent, hOtherComponent", MatchScreenPoint<1, 1>},
    {"setComponentBackgroundImageUVOffset", "", "hComponent, nOffsetU, nOffsetV",
     Set<&HUDElement::backgroundImageUVOffset>},
    {"getComponentBackgroundImageUVOffset", "nOffsetU, nOffsetV", "hComponent",
     Get<&HUDElement::backgroundImageUVOffset>, Else<1, 1>},
    {"setComponentBackgroundImageUVScale", "", "hComponent, nScaleU, nScaleV",
     Set<&HUDElement::backgroundImageUVScale>},
    {"getComponentBackgroundImageUVScale", "nScaleU, nScaleV", "hComponent",
     Get<&HUDElement::backgroundImageUVScale>, Else<1, 1>},
    {"setComponentBackgroundImageAddressingMode", "", "hComponent, kAddressingModeU, kAddressingModeV",
     [](HUDElement& component, HUDElement::AddressingMode u, HUDElement::AddressingMode v) {
         component.backgroundImageAddressingModeU = u;
         component.backgroundImageAddressingModeV = v;
     }},
    {"getComponentBackgroundImageAddressingMode", "kAddressingModeU, kAddressingModeV", "hComponent",
     [](const HUDElement& component) {
         return std::tuple(component.backgroundImageAddressingModeU,
                           component.backgroundImageAddressingModeV);
     },
     Else<1, 1>},
    {"isComponentVisible", "bVisible", "hComponent", HasFlag<HUDElement::kVisible>},
    {"isComponentActive", "bActive", "hComponent", HasFlag<HUDElement::kActive>},
    {"getComponentTag", "sTag", "hComponent",
     [](const HUDElement& component) {
         const String* tag = component.GetTag();
         return tag ? std::optional(tag->GetText()) : std::nullopt;
     },
     "Call this function to get the component tag. If the component has no tag, the function returns nil."},
};

}  // namespace Corvane::EngineCore
