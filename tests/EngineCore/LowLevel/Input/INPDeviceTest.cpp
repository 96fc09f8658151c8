#include "EngineCore/LowLevel/Input/INPDevice.h"

#include <string>

#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"
#include "tests/Support/GLTest.h"
#include "tests/Support/Gamepad.h"
#include "tests/Support/InputEvents.h"

namespace Corvane::EngineCore {

namespace {

class INPDeviceTest : public Testing::GLTest {
protected:
    void SetUp() override {
        GLTest::SetUp();
        if (!IsSkipped()) m_device.SetWindow(GetWindow()->GetSDLWindow(), 0, 0, kWidth, kHeight);
    }

    std::string DescribeMouse() {
        m_device.Update();
        const Vector2& position = m_device.GetMousePos();
        char text[64];
        std::snprintf(text, sizeof text, "%g %g %d", position.x, position.y, m_device.GetMouseButtons());
        return text;
    }
    std::string DescribeTouches() const {
        std::string text;
        for (uint32_t i = 0; i < INPDevice::kTouchCount; ++i)
            text += m_device.GetTouchAt(i).isPressed ? '1' : '0';
        return text;
    }
    /// The keys of the next frame's events, with '+' for a press and '-' for a release, and what they type.
    std::string TakeKeys() {
        m_device.Update();
        std::string text;
        while (const INPDevice::KeyboardEvent* event = m_device.PeekNextKeyboardEvent()) {
            text += (event->isDown ? "+" : "-") + std::to_string(event->key);
            if (event->character) text += ":" + std::to_string(event->character);
            text += " ";
        }
        return text;
    }

    INPDevice m_device;
    Testing::InputEvents m_events{GetWindow() ? GetWindow()->GetSDLWindow() : nullptr};
};

class INPDeviceGamepadTest : public INPDeviceTest {
protected:
    void SetUp() override {
        INPDeviceTest::SetUp();
        if (SDL_NumJoysticks() > 0) GTEST_SKIP() << "there are other joysticks";
    }
};

}  // namespace

TEST_F(INPDeviceTest, ButtonsChangeOnceAFrame) {
    m_events.MoveMouse(80, 60);
    m_events.Click(160, 120);
    m_events.Click(240, 60);
    for (const char* expected : {"0 0 1", "0 0 0", "0.5 0.5 1", "0.5 0.5 0", "0.5 0.5 0"})
        EXPECT_EQ(DescribeMouse(), expected);

    // A mouse is one finger, whatever it presses.
    m_events.SetMouseButton(true, 0, 0, SDL_BUTTON_LEFT);
    m_events.SetMouseButton(true, 0, 0, SDL_BUTTON_RIGHT);
    m_events.SetMouseButton(false, 0, 0, SDL_BUTTON_RIGHT);
    for (int i = 0; i < 2; ++i) EXPECT_EQ(DescribeMouse(), "-1 1 1");
    // However late the next frame comes, the release is there.
    for (int i = 0; i < 1000; ++i) m_events.MoveMouse(i % kWidth, 0);
    m_events.SetMouseButton(false, 160, 0);
    EXPECT_EQ(DescribeMouse(), "0 1 0");
    for (int i = 0; i < 1000; ++i) m_events.Click(i % kWidth, 0);
    for (int i = 0; i < 100; ++i) m_device.Update();
    EXPECT_EQ(m_device.GetMouseButtons(), 0);
}

TEST_F(INPDeviceTest, HearsOnlyItsWindow) {
    m_events.MoveMouse(80, 60);
    EXPECT_EQ(DescribeMouse(), "-0.5 0.5 0");
    const Testing::InputEvents others(1000);
    others.Click(0, 0);
    others.SetKey(true, SDL_SCANCODE_A, "a");
    m_events.MoveMouse(0, 0, SDL_TOUCH_MOUSEID);
    EXPECT_EQ(DescribeMouse(), "-0.5 0.5 0");
    EXPECT_EQ(TakeKeys(), "");

    // The game may have a part of it only.
    m_device.SetWindow(GetWindow()->GetSDLWindow(), 160, 120, 80, 60);
    m_events.MoveMouse(200, 150);
    EXPECT_EQ(DescribeMouse(), "0 0 0");
    EXPECT_TRUE(m_device.IsMousePosInsideWindow());
    m_events.MoveMouse(80, 150);
    EXPECT_EQ(DescribeMouse(), "-3 0 0");
    EXPECT_FALSE(m_device.IsMousePosInsideWindow());

    // Whoever has the window still gets its events.
    EXPECT_TRUE(SDL_HasEvent(SDL_MOUSEMOTION));
    m_device.SetWindow(nullptr, 0, 0, 0, 0);
    m_events.Click(160, 120);
    EXPECT_EQ(DescribeMouse(), "-3 0 0");
    EXPECT_FALSE(m_device.IsMouseHandled());
}

TEST_F(INPDeviceTest, NothingStaysPressedInAnotherWindow) {
    m_device.EnableMultiTouchHandling(true);
    m_events.SetMouseButton(true, 0, 0, SDL_BUTTON_RIGHT);
    m_events.MoveFinger(SDL_FINGERDOWN, 77, 0, 0);
    EXPECT_EQ(DescribeMouse(), "-1 1 1");
    EXPECT_EQ(DescribeTouches(), "11000000");
    // A host has the window for itself, and there they are let go.
    m_device.SetWindow(nullptr, 0, 0, 0, 0);
    m_events.SetMouseButton(false, 0, 0, SDL_BUTTON_RIGHT);
    m_events.MoveFinger(SDL_FINGERUP, 77, 0, 0);
    m_device.SetWindow(GetWindow()->GetSDLWindow(), 0, 0, kWidth, kHeight);
    EXPECT_EQ(DescribeMouse(), "-1 1 0");
    EXPECT_EQ(DescribeTouches(), "00000000");
    m_events.Click(160, 120);
    for (const char* expected : {"0 0 1", "0 0 0"}) EXPECT_EQ(DescribeMouse(), expected);
    m_events.MoveFinger(SDL_FINGERDOWN, 5, 0, 0);
    EXPECT_EQ(DescribeMouse(), "-1 1 1");
    EXPECT_EQ(DescribeTouches(), "10000000");
}

TEST_F(INPDeviceTest, NoButtonStaysPressedInAHiddenWindow) {
    m_events.SetMouseButton(true, 160, 120);
    EXPECT_EQ(DescribeMouse(), "0 0 1");
    m_device.Pause(true);
    m_device.Pause(false);
    m_events.MoveMouse(160, 120);
    EXPECT_EQ(DescribeMouse(), "0 0 0");

    // Nor in one that has lost the focus.
    m_events.SetMouseButton(true, 160, 120);
    EXPECT_EQ(DescribeMouse(), "0 0 1");
    m_events.ChangeWindow(SDL_WINDOWEVENT_FOCUS_LOST);
    EXPECT_EQ(DescribeMouse(), "0 0 0");
}

TEST_F(INPDeviceTest, FingersKeepTheirPlaces) {
    m_events.MoveFinger(SDL_FINGERDOWN, 77, 0.25f, 0.25f);
    EXPECT_EQ(DescribeTouches(), "00000000");
    EXPECT_EQ(DescribeMouse(), "-0.5 0.5 1");
    m_device.EnableMultiTouchHandling(true);
    m_events.MoveFinger(SDL_FINGERMOTION, 77, 0.5f, 0.5f);
    m_events.MoveFinger(SDL_FINGERDOWN, 5, 1, 1);
    EXPECT_EQ(DescribeTouches(), "11000000");
    EXPECT_EQ(m_device.GetTouchAt(1).position, Vector2(1, -1));
    EXPECT_EQ(DescribeMouse(), "0 0 1");
    // They don't let go when a mouse trembles.
    m_events.MoveMouse(0, 0);
    EXPECT_EQ(DescribeMouse(), "0 0 1");
    m_events.MoveFinger(SDL_FINGERUP, 77, 0.5f, 0.5f);
    EXPECT_EQ(DescribeTouches(), "01000000");
    for (int id = 100; id < 110; ++id) m_events.MoveFinger(SDL_FINGERDOWN, id, 0, 0);
    EXPECT_EQ(DescribeTouches(), "11111111");
    for (int id = 0; id < 110; ++id) m_events.MoveFinger(SDL_FINGERUP, id, 0, 0);
    EXPECT_EQ(DescribeTouches(), "00000000");

    // A mouse touches only while it is pressed.
    m_events.MoveMouse(0, 0);
    EXPECT_EQ(DescribeTouches(), "00000000");
    m_events.SetMouseButton(true, 0, 0);
    EXPECT_EQ(DescribeTouches(), "10000000");
    m_device.EnableMultiTouchHandling(false);
    EXPECT_EQ(DescribeTouches(), "00000000");
}

TEST_F(INPDeviceTest, AGameMayEndUnderAFinger) {
    m_device.EnableMultiTouchHandling(true);
    m_events.MoveFinger(SDL_FINGERDOWN, 77, 0, 0);
    EXPECT_EQ(DescribeTouches(), "10000000");
    m_device.Reset();
    m_events.MoveFinger(SDL_FINGERUP, 77, 0, 0);
    m_events.MoveFinger(SDL_FINGERDOWN, 5, 0, 0);
    EXPECT_EQ(DescribeTouches(), "00000000");
}

TEST_F(INPDeviceTest, TurnsWithTheScreen) {
    GFXDevice graphics;
    const struct {
        int16_t rotation;
        const char* expected;
    } rows[] = {{0, "1 0 0"}, {90, "0 1 0"}, {180, "-1 0 0"}, {-90, "0 -1 0"}, {45, "1 0 0"}};
    for (const auto& row : rows) {
        graphics.SetViewportRotation(row.rotation);
        m_events.MoveMouse(kWidth, kHeight / 2);
        std::string text = DescribeMouse();
        for (size_t at; (at = text.find("-0 ")) != text.npos;) text.erase(at, 1);
        EXPECT_EQ(text, row.expected) << row.rotation;
    }
}

TEST_F(INPDeviceTest, TheVirtualMouseReplacesTheRealOne) {
    m_device.EnableVirtualMouseHandling(true);
    m_device.SetVirtualMousePos({5, 0.5f});
    m_device.SetVirtualMouseButtonState(3, true);
    m_device.SetVirtualMouseButtonState(8, true);
    m_events.SetMouseButton(true, 80, 60);
    EXPECT_EQ(DescribeMouse(), "5 0.5 8");
    EXPECT_TRUE(m_device.IsMousePosInsideWindow());
    m_device.SetVirtualMouseButtonState(3, false);
    EXPECT_EQ(DescribeMouse(), "5 0.5 0");
    m_device.EnableVirtualMouseHandling(false);
    EXPECT_EQ(DescribeMouse(), "-0.5 0.5 1");
    // The next game has none.
    m_device.EnableVirtualMouseHandling(true);
    m_device.Reset();
    EXPECT_EQ(DescribeMouse(), "-0.5 0.5 0");
    m_device.EnableVirtualMouseHandling(true);
    EXPECT_EQ(DescribeMouse(), "0 0 0");
}

TEST_F(INPDeviceTest, TheWheelTurnsForOneFrame) {
    m_events.TurnWheel(3);
    m_device.Update();
    EXPECT_EQ(m_device.GetMouseWheel(), 1);
    m_device.Update();
    EXPECT_EQ(m_device.GetMouseWheel(), 0);
    m_events.TurnWheel(-1);
    m_device.Update();
    EXPECT_EQ(m_device.GetMouseWheel(), -1);
}

TEST_F(INPDeviceTest, KeysChangeOnceAFrame) {
    m_events.SetKey(true, SDL_SCANCODE_A, "a");
    m_events.SetKey(true, SDL_SCANCODE_LEFT);
    m_events.SetKey(false, SDL_SCANCODE_A);
    m_events.SetKey(false, SDL_SCANCODE_LEFT);
    EXPECT_EQ(TakeKeys(), "+0:97 +33 ");
    EXPECT_TRUE(m_device.GetKeysDown().Get(INPDevice::kKeyA));
    EXPECT_EQ(TakeKeys(), "-0 -33 ");
    EXPECT_FALSE(m_device.GetKeysDown().Get(INPDevice::kKeyA));
    EXPECT_EQ(TakeKeys(), "");
}

TEST_F(INPDeviceTest, NothingWaitsForAHeldKey) {
    for (int i = 0; i < 2; ++i) {
        m_events.SetKey(true, SDL_SCANCODE_A, "a");
        m_events.SetKey(true, SDL_SCANCODE_BACKSPACE);
    }
    // Edit boxes take them all.
    EXPECT_EQ(TakeKeys(), "+0:97 +76 +0:97 +76 ");
    // For the next game they are no presses.
    m_device.Reset();
    m_events.SetKey(true, SDL_SCANCODE_A, "a");
    TakeKeys();
    EXPECT_EQ(m_device.GetKeysDown(), BitField256());
    // However many come while no frame runs, they press nothing else.
    for (int i = 0; i < 2000; ++i) m_events.SetKey(true, SDL_SCANCODE_A, "b");
    m_events.SetKey(false, SDL_SCANCODE_A);
    m_events.SetKey(false, SDL_SCANCODE_BACKSPACE);
    TakeKeys();
    EXPECT_EQ(m_device.GetKeysDown(), BitField256());
}

TEST_F(INPDeviceTest, KeysAreWhatTheyType) {
    const struct {
        SDL_Scancode scancode;
        const char* text;
        const char* expected;
    } rows[] = {
        {SDL_SCANCODE_1, "1", "+57:49 "},       {SDL_SCANCODE_1, "!", "+78:33 "},
        {SDL_SCANCODE_Q, "A", "+0:65 "},        {SDL_SCANCODE_2, "é", "+108:233 "},
        {SDL_SCANCODE_E, "ê", "+4:234 "},       {SDL_SCANCODE_KP_7, "7", "+63:55 "},
        {SDL_SCANCODE_5, "%", "+114:37 "},      {SDL_SCANCODE_SPACE, " ", "+36:32 "},
        {SDL_SCANCODE_UP, nullptr, "+30 "},     {SDL_SCANCODE_F12, nullptr, "+55 "},
        {SDL_SCANCODE_DELETE, nullptr, "+42 "}, {SDL_SCANCODE_MUTE, nullptr, "+255 "},
        {SDL_SCANCODE_RETURN, nullptr, "+35 "}, {SDL_SCANCODE_BACKSPACE, nullptr, "+76 "},
        {SDL_SCANCODE_RSHIFT, nullptr, "+29 "},
    };
    for (const auto& row : rows) {
        m_events.SetKey(true, row.scancode, row.text);
        EXPECT_EQ(TakeKeys(), row.expected) << row.scancode;
        m_events.SetKey(false, row.scancode);
        TakeKeys();
    }
    EXPECT_EQ(m_device.GetKeysDown(), BitField256());

    // Whoever writes Russian walks by the same keys.
    m_events.SetKey(true, SDL_SCANCODE_W, "ц", U'ц');
    EXPECT_EQ(TakeKeys(), "+22:1094 ");
    m_events.SetKey(false, SDL_SCANCODE_W);
    EXPECT_EQ(TakeKeys(), "-22 ");
    // Turkish has an "i" elsewhere.
    m_events.SetKey(true, SDL_SCANCODE_I, "ı", U'ı');
    EXPECT_EQ(TakeKeys(), "+255:305 ");
    m_events.SetKey(false, SDL_SCANCODE_I);
    TakeKeys();

    // With Shift let go first, the key that is released is still the one that was pressed.
    m_events.SetKey(true, SDL_SCANCODE_1, "!");
    TakeKeys();
    m_events.SetKey(true, SDL_SCANCODE_1, "1");
    EXPECT_EQ(TakeKeys(), "+78:49 ");
    m_events.SetKey(false, SDL_SCANCODE_1);
    EXPECT_EQ(TakeKeys(), "-78 ");

    // Input methods type without keys, even while others are pressed.
    m_events.SetKey(true, SDL_SCANCODE_LSHIFT);
    m_events.Type("b");
    EXPECT_EQ(TakeKeys(), "+28 +1:98 ");
    EXPECT_EQ(TakeKeys(), "-1 ");
    // What no key can type presses none, and is there at once.
    for (int i = 0; i < 20; ++i) m_events.Type("aa😀\xFF");
    std::string expected;
    for (int i = 0; i < 20; ++i) expected += "+0:97 +0:97 +255:128512 ";
    m_events.SetKey(true, SDL_SCANCODE_RETURN);
    EXPECT_EQ(TakeKeys(), expected + "+35 ");
    EXPECT_FALSE(m_device.GetKeysDown().Get(INPDevice::kKeyA));
}

TEST_F(INPDeviceTest, NoKeyIsStuck) {
    // One is released during a pause, one is pressed in it.
    m_events.SetKey(true, SDL_SCANCODE_A);
    TakeKeys();
    m_device.Pause(true);
    m_events.SetKey(false, SDL_SCANCODE_A);
    m_events.SetKey(true, SDL_SCANCODE_B, "b");
    m_events.SetMouseButton(true, 0, 0);
    m_device.Pause(false);
    m_events.SetKey(false, SDL_SCANCODE_B);
    EXPECT_EQ(TakeKeys(), "-0 ");
    EXPECT_EQ(m_device.GetMouseButtons(), 0);

    // Nobody takes them while a movie plays.
    m_events.SetKey(true, SDL_SCANCODE_C, "c");
    EXPECT_EQ(TakeKeys(), "+2:99 ");
    m_events.SetKey(false, SDL_SCANCODE_C);
    m_device.Update();
    for (int i = 0; i < 5; ++i) {
        m_events.SetKey(i % 2 == 0, SDL_SCANCODE_D, "d");
        m_device.Update();
    }
    EXPECT_EQ(TakeKeys(), "");
    EXPECT_FALSE(m_device.GetKeysDown().Get(2));
    EXPECT_TRUE(m_device.GetKeysDown().Get(3));
    m_events.SetKey(false, SDL_SCANCODE_D);
    EXPECT_EQ(TakeKeys(), "-3 ");

    // Much happens while no frame runs.
    for (int i = 0; i < 1000; ++i) {
        const auto scancode = SDL_Scancode(SDL_SCANCODE_A + i % 26);
        m_events.SetKey(i % 3, scancode, i % 3 ? "x" : nullptr);
    }
    for (int i = 0; i < 26; ++i) m_events.SetKey(false, SDL_Scancode(SDL_SCANCODE_A + i));
    for (int i = 0; i < 100; ++i) TakeKeys();
    EXPECT_EQ(m_device.GetKeysDown(), BitField256());

    // What was down when a game began anew is up in the new one.
    m_events.SetKey(true, SDL_SCANCODE_A);
    TakeKeys();
    m_device.Reset();
    EXPECT_EQ(m_device.GetKeysDown(), BitField256());
}

TEST_F(INPDeviceGamepadTest, OneIsTheMotionSensor) {
    EXPECT_EQ(m_device.GetJoypadAxis(0, 0), Vector3(0, 0, 1));
    Testing::Gamepad joystick;
    joystick.Move(SDL_GameControllerAxis(0), 16384);
    joystick.Move(SDL_GameControllerAxis(1), 8192);
    joystick.Move(SDL_GameControllerAxis(2), -32768);
    m_device.Update();
    EXPECT_EQ(m_device.GetJoypadAxis(0, 0), Vector3(0.5f, -0.25f, 1));
    EXPECT_EQ(m_device.GetJoypadAxis(1, 0), Vector3(0, 0, 1));
    joystick.PullOut();
    m_device.Update();
    EXPECT_EQ(m_device.GetJoypadAxis(0, 0), Vector3(0, 0, 1));
}

TEST_F(INPDeviceGamepadTest, TheyKeepTheirPlaces) {
    const auto describe = [&] {
        m_device.Update();
        std::string text;
        for (uint8_t i = 0; i <= INPDevice::kJoypadCount; ++i)
            text +=
                std::to_string(m_device.GetJoypadType(i)) + (m_device.IsJoypadButtonDown(i, 0) ? "+ " : " ");
        return text;
    };
    EXPECT_EQ(describe(), "3 0 0 0 0 ");
    EXPECT_FALSE(m_device.SetForceFeedbackMagnitude(0, 1));
    Testing::Gamepad first, second;
    EXPECT_EQ(describe(), "5 5 0 0 0 ");
    first.SetButton(true, SDL_CONTROLLER_BUTTON_A);
    second.SetButton(true, SDL_CONTROLLER_BUTTON_A);
    second.Move(SDL_CONTROLLER_AXIS_RIGHTY, -32768);
    EXPECT_EQ(describe(), "5+ 5+ 0 0 0 ");
    EXPECT_EQ(m_device.GetJoypadStickAxis(1, 1), Vector2(0, 1));
    // Nobody touches a stick that is nearly in its middle.
    second.Move(SDL_CONTROLLER_AXIS_LEFTX, 5000);
    second.Move(SDL_CONTROLLER_AXIS_LEFTY, -4000);
    EXPECT_EQ(m_device.GetJoypadStickAxis(1, 0), Vector2());
    // The corners are no farther than the edges.
    second.Move(SDL_CONTROLLER_AXIS_LEFTX, 32767);
    second.Move(SDL_CONTROLLER_AXIS_LEFTY, 32767);
    EXPECT_NEAR(m_device.GetJoypadStickAxis(1, 0).Length(), 1, 0.001f);

    // What is pulled out lets go, and the others stay where they are.
    first.PullOut();
    EXPECT_EQ(describe(), "3 5+ 0 0 0 ");
    const Testing::Gamepad others[4];
    EXPECT_EQ(describe(), "5 5+ 5 5 0 ");
    second.PullOut();
    EXPECT_EQ(describe(), "5 5 5 5 0 ");
    EXPECT_EQ(m_device.GetJoypadStickAxis(1, 1), Vector2());
}

TEST_F(INPDeviceGamepadTest, ButtonsChangeOnceAFrame) {
    const Testing::Gamepad gamepad;
    const auto takeButtons = [&] {
        m_device.Update();
        std::string text;
        for (uint8_t i = 0; i < 32; ++i) {
            if (m_device.IsJoypadButtonDown(0, i)) text += std::to_string(i) + " ";
        }
        return text;
    };
    EXPECT_EQ(takeButtons(), "");
    for (int i = 0; i <= SDL_CONTROLLER_BUTTON_DPAD_RIGHT; ++i) {
        gamepad.SetButton(true, SDL_GameControllerButton(i));
        gamepad.SetButton(false, SDL_GameControllerButton(i));
    }
    gamepad.Move(SDL_CONTROLLER_AXIS_TRIGGERRIGHT, 32767);
    EXPECT_EQ(takeButtons(), "0 1 2 3 4 6 7 8 9 10 11 12 14 15 16 ");
    EXPECT_EQ(takeButtons(), "14 ");

    // One is released during a pause, one is pressed in it.
    m_device.Pause(true);
    gamepad.Move(SDL_CONTROLLER_AXIS_TRIGGERRIGHT, -32768);
    gamepad.SetButton(true, SDL_CONTROLLER_BUTTON_Y);
    m_device.Pause(false);
    EXPECT_EQ(takeButtons(), "");
    gamepad.SetButton(false, SDL_CONTROLLER_BUTTON_Y);
    gamepad.SetButton(true, SDL_CONTROLLER_BUTTON_X);
    gamepad.Move(SDL_CONTROLLER_AXIS_TRIGGERLEFT, 32767);
    EXPECT_EQ(takeButtons(), "3 13 ");
    // The next game sees no press in a trigger that comes up.
    m_device.Reset();
    gamepad.Move(SDL_CONTROLLER_AXIS_TRIGGERLEFT, 30000);
    EXPECT_EQ(takeButtons(), "");
}

TEST_F(INPDeviceGamepadTest, VibratesWhileFramesRun) {
    const Testing::Gamepad gamepad;
    m_device.Update();
    EXPECT_TRUE(m_device.SetForceFeedbackMagnitude(0, -2));
    m_device.Update();
    EXPECT_EQ(gamepad.GetVibration(), 0xFFFF);
    SDL_Delay(600);
    SDL_JoystickUpdate();
    EXPECT_EQ(gamepad.GetVibration(), 0);
    m_device.Update();
    EXPECT_EQ(gamepad.GetVibration(), 0xFFFF);
    EXPECT_TRUE(m_device.SetForceFeedbackMagnitude(0, 0));
    m_device.Update();
    EXPECT_EQ(gamepad.GetVibration(), 0);
}

}  // namespace Corvane::EngineCore
