#pragma once

#include <algorithm>
#include <string_view>

namespace Corvane::EngineCore {

/// An event that the engine itself sends to AI models.
struct AIEvent {
    enum Receiver : unsigned char { kEveryModel, kModelOfObject, kModelOfUser };

    Receiver receiver;
    const char* name;
    /// What the documentation calls its arguments.
    const char* arguments;

    constexpr size_t GetArgumentCount() const {
        const std::string_view names = arguments;
        return names.empty() ? 0 : size_t(std::count(names.begin(), names.end(), ',')) + 1;
    }
};

inline constexpr AIEvent kAIEvents[] = {
    {AIEvent::kEveryModel, "onInit", ""},
    {AIEvent::kEveryModel, "onEnterFrame", ""},
    {AIEvent::kModelOfObject, "onActivate", ""},
    {AIEvent::kModelOfObject, "onDeactivate", ""},
    {AIEvent::kModelOfObject, "onSensorCollisionBegin", "nSensorID, hOtherObject, nOtherSensorID"},
    {AIEvent::kModelOfObject, "onSensorCollision", "nSensorID, hOtherObject, nOtherSensorID"},
    {AIEvent::kModelOfObject, "onSensorCollisionEnd", "nSensorID, hOtherObject, nOtherSensorID"},
    // Places on the screen go from -1 to 1, with y upwards. A ray goes from there into the scene.
    {AIEvent::kModelOfUser, "onMouseMove",
     "nX, nY, nDeltaX, nDeltaY, nRayX, nRayY, nRayZ, nDirectionX, nDirectionY, nDirectionZ"},
    {AIEvent::kModelOfUser, "onMouseButtonDown",
     "nButton, nX, nY, nRayX, nRayY, nRayZ, nDirectionX, nDirectionY, nDirectionZ"},
    {AIEvent::kModelOfUser, "onMouseButtonUp",
     "nButton, nX, nY, nRayX, nRayY, nRayZ, nDirectionX, nDirectionY, nDirectionZ"},
    {AIEvent::kModelOfUser, "onMouseWheel", "nDelta"},
    {AIEvent::kModelOfUser, "onKeyboardKeyDown", "kKey"},
    {AIEvent::kModelOfUser, "onKeyboardKeyUp", "kKey"},
    {AIEvent::kModelOfUser, "onTouchSequenceBegin", ""},
    // A finger is down when the first of its numbers is 1.
    {AIEvent::kModelOfUser, "onTouchSequenceChange",
     "nDown1, nX1, nY1, nDown2, nX2, nY2, nDown3, nX3, nY3, nDown4, nX4, nY4, nDown5, nX5, nY5"},
    {AIEvent::kModelOfUser, "onTouchSequenceEnd", ""},
    {AIEvent::kModelOfUser, "onJoypadStickMove", "nJoypad, nStick, nX, nY"},
    {AIEvent::kModelOfUser, "onJoypadMove", "nJoypad, nAxisSet, nX, nY, nZ"},
    {AIEvent::kModelOfUser, "onJoypadIRMove",
     "nJoypad, nAxisSet, nX1, nY1, nZ1, nX2, nY2, nZ2, nX3, nY3, nZ3, nX4, nY4, nZ4"},
    {AIEvent::kModelOfUser, "onJoypadButtonDown", "nJoypad, kButton"},
    {AIEvent::kModelOfUser, "onJoypadButtonUp", "nJoypad, kButton"},
    {AIEvent::kModelOfUser, "onUserEnterSession", "nUserID"},
    {AIEvent::kModelOfUser, "onUserLeaveSession", "nUserID"},
    {AIEvent::kModelOfUser, "onUserEnterScene", "nUserID"},
    {AIEvent::kModelOfUser, "onUserLeaveScene", "nUserID"},
    {AIEvent::kModelOfUser, "onApplicationWillQuit", ""},
    {AIEvent::kModelOfUser, "onApplicationWillPause", ""},
    {AIEvent::kModelOfUser, "onApplicationHasResumed", ""},
};

/// The name of an event, as senders give it with its arguments. The compiler stops at one that the table
/// lacks, or has with other arguments.
template <size_t kArgumentCount>
struct AIEventName {
    const char* text;

    consteval AIEventName(const char* name) : text(name) {
        const auto isThis = [name](const AIEvent& event) {
            return event.name == std::string_view(name) && event.GetArgumentCount() == kArgumentCount;
        };
        if (std::none_of(std::begin(kAIEvents), std::end(kAIEvents), isThis)) IsNotInTheTable();
    }

private:
    static void IsNotInTheTable() {}
};

}  // namespace Corvane::EngineCore
