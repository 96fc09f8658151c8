#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"

#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/HUD/HUDTree.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"
#include "EngineCore/LowLevel/Input/INPDevice.h"

namespace Corvane::EngineCore {

/// The input device in the place of the user who has it. Those of other users are at theirs.
static INPDevice* ReadArgument(ArgumentType<INPDevice&>, const ScriptCall& call, uint32_t& position) {
    const GamePlayer* user = ReadArgument(ArgumentType<GamePlayer*>(), call, position);
    return user && user->IsLocal() ? INPDevice::GetInstance() : nullptr;
}

namespace {

/// No joypad here has sensors that can be turned off.
constexpr auto SwitchSensors = [](INPDevice&, uint8_t, bool) {};

void BindEvent(Game& game, const GamePlayer*, uint8_t type, uint32_t filter, uint32_t target,
               const String& model) {
    const GamePlayer* user = game.GetCurrentPlayer();
    HUDTree* tree = user ? HUDTree::Get(user) : nullptr;
    if (tree) tree->ForwardInputEvent(type, filter, target, model);
}

constexpr ScriptFunction kFunctions[] = {
    {"setJoypadVibrationsMagnitude", "", "hUser, nJoypad, nMagnitude",
     [](INPDevice& device, uint8_t joypad, float magnitude) {
         device.SetForceFeedbackMagnitude(joypad, magnitude);
     }},
    {"getJoypadType", "kType", "hUser, nJoypad", Call<&INPDevice::GetJoypadType>},
    {"enableJoypadMotionSensors", "", "hUser, nJoypad, bEnable", SwitchSensors},
    {"enableJoypadIRMotionSensors", "", "hUser, nJoypad, bEnable", SwitchSensors},
    {"enableMultiTouch", "bOK", "hUser, bEnable",
     [](INPDevice& device, bool enable) { return device.EnableMultiTouchHandling(enable), true; }},
    {"enableVirtualMouse", "bOK", "hUser, bEnable",
     [](INPDevice& device, bool enable) { return device.EnableVirtualMouseHandling(enable), true; }},
    {"setVirtualMousePosition", "", "hUser, x, y", Call<&INPDevice::SetVirtualMousePos>},
    {"setVirtualMouseButtonDown", "", "hUser, nButton, bDown", Call<&INPDevice::SetVirtualMouseButtonState>},
    {"bindEvent", "", "hUser, kEventType, kEventFilter, kDstObjectOrUser, sDstAIModel", Call<BindEvent>,
     kInternal},
};

constexpr ScriptConstant kConstants[] = {
    {"kJoypadTypeNone", INPDevice::kJoypadTypeNone},
    {"kJoypadTypeStandard", 1},
    {"kJoypadTypeWiimote", 2},
    {"kJoypadTypeIPhone", INPDevice::kJoypadTypePhone, kInternal},
    {"kJoypadTypePhone", INPDevice::kJoypadTypePhone},
    {"kJoypadTypePSP", 4},
    {"kJoypadTypePS3", INPDevice::kJoypadTypePS3},

    {"kJoypadButtonWiimoteA", 0},
    {"kJoypadButtonWiimoteB", 1},
    {"kJoypadButtonWiimoteOne", 2},
    {"kJoypadButtonWiimoteTwo", 3},
    {"kJoypadButtonWiimoteMinus", 4},
    {"kJoypadButtonWiimoteHome", 5},
    {"kJoypadButtonWiimotePlus", 6},
    {"kJoypadButtonWiimoteUp", 7},
    {"kJoypadButtonWiimoteDown", 8},
    {"kJoypadButtonWiimoteLeft", 9},
    {"kJoypadButtonWiimoteRight", 10},
    {"kJoypadButtonWiimoteZ", 11},
    {"kJoypadButtonWiimoteC", 12},

    {"kJoypadButtonPSPCross", 0},
    {"kJoypadButtonPSPCircle", 1},
    {"kJoypadButtonPSPTriangle", 2},
    {"kJoypadButtonPSPSquare", 3},
    {"kJoypadButtonPSPL", 4},
    {"kJoypadButtonPSPR", 6},
    {"kJoypadButtonPSPUp", 7},
    {"kJoypadButtonPSPDown", 8},
    {"kJoypadButtonPSPLeft", 9},
    {"kJoypadButtonPSPRight", 10},
    {"kJoypadButtonPSPSelect", 11},
    {"kJoypadButtonPSPStart", 12},

    {"kJoypadButtonPS3Cross", INPDevice::kJoypadButtonPS3Cross},
    {"kJoypadButtonPS3Circle", INPDevice::kJoypadButtonPS3Circle},
    {"kJoypadButtonPS3Triangle", INPDevice::kJoypadButtonPS3Triangle},
    {"kJoypadButtonPS3Square", INPDevice::kJoypadButtonPS3Square},
    {"kJoypadButtonPS3L1", INPDevice::kJoypadButtonPS3L1},
    {"kJoypadButtonPS3R1", INPDevice::kJoypadButtonPS3R1},
    {"kJoypadButtonPS3Up", INPDevice::kJoypadButtonPS3Up},
    {"kJoypadButtonPS3Down", INPDevice::kJoypadButtonPS3Down},
    {"kJoypadButtonPS3Left", INPDevice::kJoypadButtonPS3Left},
    {"kJoypadButtonPS3Right", INPDevice::kJoypadButtonPS3Right},
    {"kJoypadButtonPS3Select", INPDevice::kJoypadButtonPS3Select},
    {"kJoypadButtonPS3Start", INPDevice::kJoypadButtonPS3Start},
    {"kJoypadButtonPS3L2", INPDevice::kJoypadButtonPS3L2},
    {"kJoypadButtonPS3R2", INPDevice::kJoypadButtonPS3R2},
    {"kJoypadButtonPS3L3", INPDevice::kJoypadButtonPS3L3},
    {"kJoypadButtonPS3R3", INPDevice::kJoypadButtonPS3R3},

    {"kEventTypeOnMouseMove", 0, kInternal},
    {"kEventTypeOnMouseButtonDown", 1, kInternal},
    {"kEventTypeOnMouseButtonUp", 2, kInternal},
    {"kEventTypeOnKeyboardKeyDown", 4, kInternal},
    {"kEventTypeOnKeyboardKeyUp", 5, kInternal},
    {"kEventTypeOnJoypadStickMove", 6, kInternal},
    {"kEventTypeOnJoypadButtonDown", 7, kInternal},
    {"kEventTypeOnJoypadButtonUp", 8, kInternal},

    {"kCurrentUserMainCamera", 0, kInternal},
    {"kCurrentUserMainObject", 1, kInternal},
    {"kCurrentUser", 255, kInternal},

    {"kKeyUp", INPDevice::kKeyUp},
    {"kKeyDown", INPDevice::kKeyDown},
    {"kKeyRight", INPDevice::kKeyRight},
    {"kKeyLeft", INPDevice::kKeyLeft},
    {"kKeySpace", INPDevice::kKeySpace},
    {"kKeyReturn", INPDevice::kKeyReturn},
    {"kKeyEscape", INPDevice::kKeyEscape},
    {"kKeyTab", INPDevice::kKeyTab},
    {"kKeyLControl", INPDevice::kKeyLControl},
    {"kKeyRControl", INPDevice::kKeyRControl},
    {"kKeyLShift", INPDevice::kKeyLShift},
    {"kKeyRShift", INPDevice::kKeyRShift},
    {"kKeyLAlt", INPDevice::kKeyLAlt},
    {"kKeyRAlt", INPDevice::kKeyRAlt},
    {"kKeyPageUp", INPDevice::kKeyPageUp},
    {"kKeyPageDown", INPDevice::kKeyPageDown},
    {"kKeyHome", INPDevice::kKeyHome},
    {"kKeyEnd", INPDevice::kKeyEnd},
    {"kKeyInsert", INPDevice::kKeyInsert},
    {"kKeyDelete", INPDevice::kKeyDelete},
    {"kKeyBackspace", INPDevice::kKeyBackspace},
    {"kKeyA", 0},
    {"kKeyB", 1},
    {"kKeyC", 2},
    {"kKeyD", 3},
    {"kKeyE", 4},
    {"kKeyF", 5},
    {"kKeyG", 6},
    {"kKeyH", 7},
    {"kKeyI", 8},
    {"kKeyJ", 9},
    {"kKeyK", 10},
    {"kKeyL", 11},
    {"kKeyM", 12},
    {"kKeyN", 13},
    {"kKeyO", 14},
    {"kKeyP", 15},
    {"kKeyQ", 16},
    {"kKeyR", 17},
    {"kKeyS", 18},
    {"kKeyT", 19},
    {"kKeyU", 20},
    {"kKeyV", 21},
    {"kKeyW", 22},
    {"kKeyX", 23},
    {"kKeyY", 24},
    {"kKeyZ", 25},
    {"kKeyF1", 44},
    {"kKeyF2", 45},
    {"kKeyF3", 46},
    {"kKeyF4", 47},
    {"kKeyF5", 48},
    {"kKeyF6", 49},
    {"kKeyF7", 50},
    {"kKeyF8", 51},
    {"kKeyF9", 52},
    {"kKeyF10", 53},
    {"kKeyF11", 54},
    {"kKeyF12", 55},
    {"kKey0", 56},
    {"kKey1", 57},
    {"kKey2", 58},
    {"kKey3", 59},
    {"kKey4", 60},
    {"kKey5", 61},
    {"kKey6", 62},
    {"kKey7", 63},
    {"kKey8", 64},
    {"kKey9", 65},
    {"kKeyMenu", INPDevice::kKeyMenu},
};
constexpr PublicConstants kPublicConstants(kConstants);

}  // namespace

constinit ScriptPackage AIScriptAPI_Input("input", kFunctions, kConstants);

}  // namespace Corvane::EngineCore

constinit const VRNX::AIConstants VRNX::input = Corvane::EngineCore::kPublicConstants;
