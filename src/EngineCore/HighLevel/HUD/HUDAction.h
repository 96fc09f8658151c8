#pragma once

#include <optional>
#include <variant>

#include "EngineCore/HighLevel/AI/AIVariable.h"
#include "EngineCore/HighLevel/HUD/HUDMember.h"

namespace Corvane::EngineCore {

class HUDElement;
class HUDTimer;

/// A small program that changes the interface over several frames: it moves and fades components, waits,
/// calls other actions, tells AI models.
class HUDAction final : public HUDMember {
public:
    /// `GetCommandArguments` tells what they take. Positions and sizes are percentages of the parent, times
    /// milliseconds, angles degrees, and colours and levels numbers from 0 to 255.
    enum CommandType : uint8_t {
        kCallAction = 2,
        kSendEventToObject = 3,
        kSetVisible = 4,
        kSetActive = 5,
        kSetFocus = 6,
        kSetPosition = 7,
        kSetSize = 8,
        kSetOpacity = 9,
        kInterpolatePosition = 10,
        kInterpolateSize = 11,
        kInterpolateOpacity = 12,
        kSleep = 13,
        kSetCursorVisible = 14,
        kStartTimer = 15,
        kPauseTimer = 16,
        kStopTimer = 17,
        kSetCursorPosition = 18,  ///< in the screen's space
        kPlayMovie = 19,
        kPauseMovie = 20,
        kStopMovie = 21,
        kInterpolateProgressValue = 22,
        kSendEventToUser = 23,
        kStopAction = 24,
        kPlaySound = 25,
        kSetBackgroundColor = 26,
        kSetForegroundColor = 27,
        kSetBorderColor = 28,
        kSetLabelText = 29,
        kSetBackgroundImage = 30,
        kInterpolateBackgroundColor = 31,
        kInterpolateForegroundColor = 32,
        kInterpolateBorderColor = 33,
        kSetButtonText = 34,
        kSetEditText = 35,
        kEnterModalMode = 36,
        kLeaveModalMode = 37,
        kSetCheckText = 38,
        kSetCheckState = 39,
        kMatchScreenSpaceCenter = 40,
        kMatchScreenSpaceBottomLeftCorner = 41,
        kMatchScreenSpaceTopLeftCorner = 42,
        kMatchScreenSpaceBottomRightCorner = 43,
        kMatchScreenSpaceTopRightCorner = 44,
        kInterpolateWidth = 45,
        kInterpolateHeight = 46,
        kSetWidth = 47,
        kSetHeight = 48,
        kMatchScreenSpaceWidth = 49,
        kMatchScreenSpaceHeight = 50,
        kCopyEditTextToRegister = 51,
        kCopyTagToRegister = 52,
        kCopyCheckStateToRegister = 53,
        kCopyListItemTextToRegister = 54,
        kCopyListLastSelectedItemToRegister = 55,
        kCopyProgressValueToRegister = 56,
        kCopySliderValueToRegister = 57,
        kSetRotation = 58,
        kInterpolateRotation = 59,
        kSetBackgroundImageUVOffset = 60,
        kSetBackgroundImageUVScale = 61,
        kStopSound = 62,
        kPauseSound = 63,
        kResumeSound = 64,
        kPlaySoundLoop = 65,
    };
    enum Interpolator : uint8_t {
        kLinear = 1,
        kPower2 = 2,
        kPower3 = 3,
        kPower4 = 4,
        kRoot2 = 5,
        kRoot3 = 6,
        kRoot4 = 7,
        kSpring1 = 8,
        kSpring6 = 13,
    };
    /// Arguments that are looked up when the command runs.
    enum RuntimeValue : uint8_t {
        kLastClickedScreenPointX = 3,  ///< in thousandths
        kLastClickedScreenPointY = 4,
        kCurrentUserMainObject = 5,
        kCurrentUserMainCamera = 6,
        kCallArgument0 = 7,
        kCurrentCursorScreenPointX = 11,
        kCurrentCursorScreenPointY = 12,
        kCurrentUser = 13,
        kRegister0 = 14,
    };
    static constexpr uint32_t kCallArgumentCount = 4;
    static constexpr uint32_t kRegisterCount = 4;

    struct UserReference {
        /// None for the interface's own user, whose identifier changes when others are met.
        std::optional<uint32_t> id;
    };
    /// What commands work with. Whatever a value names may be gone by the time it is used, and then counts as
    /// nothing.
    using Value =
        std::variant<std::monostate, bool, float, String, AIVariable::ObjectReference, UserReference,
                     HUDLink<HUDElement>, HUDLink<HUDAction>, HUDLink<HUDTimer>, RuntimeValue>;
    /// What a script holds by a handle; null for none.
    static Value GetHandleValue(const Handle* handle);

    // Writing the program: a command, its arguments, its end.

    /// As the documentation names them; "" for a type that there isn't.
    static const char* GetCommandArguments(uint32_t type);
    void BeginCommand(CommandType type);
    /// False, with a message, when no command is open.
    bool PushCommandArgument(const Value& value);
    void EndCommand() { m_isCommandOpen = false; }

    bool IsRunning() const { return m_isRunning; }
    /// Keeps its place, and the time that it has waited, until it goes on.
    bool IsPaused() const { return m_isPaused; }
    void SetPaused(bool paused) { m_isPaused = paused; }

    // The arguments of the next call.

    void ClearCallArguments();
    /// False when there are four already.
    bool PushCallArgument(const Value& value);

    /// By which part of the way that is left a value moves between two times of an interpolation.
    static float ComputeDeltaFactor(Interpolator interpolator, float from, float to, float duration);

private:
    friend class HUDTree;
    template <typename T>
    friend class HUDMembers;
    friend class HUDCommandCall;

    struct Command {
        CommandType type;
        Array<Value> arguments;
    };

    explicit HUDAction(HUDTree& tree) : HUDMember(tree) {}

    void PrepareCall();
    void GoToCommand(uint32_t position);
    /// False when the action has ended.
    bool RunOneFrame(float seconds);
    /// Tells whoever makes the game when the next command won't get what it needs.
    void HintAtArguments();

    Array<Command> m_commands;
    Value m_callArguments[kCallArgumentCount];
    Value m_registers[kRegisterCount];
    uint8_t m_callArgumentCount = 0;
    bool m_isCommandOpen = false;

    bool m_isRunning = false;
    bool m_isPaused = false;
    /// Is to stop before its next step.
    bool m_isStopping = false;
    /// The tree's frame in which it has run last.
    uint32_t m_lastFrame = 0;
    uint32_t m_position = 0;  ///< of the next command
    /// The command has called an action, and waits for its end.
    bool m_isWaiting = false;
    float m_elapsed = 0;  ///< seconds in the current command
    /// What bytes lose while they are interpolated.
    float m_fractions[4] = {};
};

}  // namespace Corvane::EngineCore
