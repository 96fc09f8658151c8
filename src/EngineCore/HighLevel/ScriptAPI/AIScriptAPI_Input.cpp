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

/// No joypad here vibrates, or has sensors that can be turned off.
constexpr auto SwitchSensors = [](INPDevice&, uint8_t, bool) {};

void BindEvent(Game& game, const GamePlayer*, uint8_t type, uint32_t filter, uint32_t target,
               const String& model) {
    const GamePlayer* user = game.GetCurrentPlayer();
    HUDTree* tree = user ? HUDTree::Get(user) : nullptr;
    if (tree) tree->ForwardInputEvent(type, filter, target, model);
}

constexpr ScriptFunction kFunctions[] = {
    {"setJoypadVibrationsMagnitude", "", "hUser, nJoypad, nMagnitude", [](INPDevice&, uint8_t, float) {}},
    {"getJoypadType", "kType", "hUser, nJoypad",
     [](const INPDevice&, uint8_t joypad) { return INPDevice::GetJoypadType(joypad); }},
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
    {"kJoypadTypeNone", 0},
    {"kJoypadTypeStandard", 1},
    {"kJoypadTypeWiimote", 2},
    {"kJoypadTypeIPhone", 3, kInternal},
    {"kJoypadTypePhone", 3},
    {"kJoypadTypePSP", 4},
    {"kJoypadTypePS3", 5},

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

    {"kJoypadButtonPS3Cross", 0},
    {"kJoypadButtonPS3Circle", 1},
    {"kJoypadButtonPS3Triangle", 2},
    {"kJoypadButtonPS3Square", 3},
    {"kJoypadButtonPS3L1", 4},
    {"kJoypadButtonPS3R1", 6},
    {"kJoypadButtonPS3Up", 7},
    {"kJoypadButtonPS3Down", 8},
    {"kJoypadButtonPS3Left", 9},
    {"kJoypadButtonPS3Right", 10},
    {"kJoypadButtonPS3Select", 11},
    {"kJoypadButtonPS3Start", 12},
    {"kJoypadButtonPS3L2", 13},
    {"kJoypadButtonPS3R2", 14},
    {"kJoypadButtonPS3L3", 15},
    {"kJoypadButtonPS3R3", 16},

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
