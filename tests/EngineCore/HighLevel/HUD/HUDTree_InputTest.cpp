#include <vector>

#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"
#include "EngineCore/LowLevel/Input/INPDevice.h"
#include "tests/Support/GLTest.h"
#include "tests/Support/Gamepad.h"
#include "tests/Support/HUDTest.h"
#include "tests/Support/InputEvents.h"

namespace Corvane::EngineCore {

namespace {

/// Joins the kernel before it starts.
struct InputDevice {
    InputDevice() { Kernel::SetDeviceCreator(Kernel::kInputDevice, INPDevice::Create); }
    ~InputDevice() { Kernel::SetDeviceCreator(Kernel::kInputDevice, nullptr); }
};

bool s_isPointerHeld = false;

struct Window : Testing::GLTest {
    static SDL_Window* Get() { return GetWindow() ? GetWindow()->GetSDLWindow() : nullptr; }
    using GLTest::kHeight;
    using GLTest::kWidth;
};

/// The window's pixels are 320 by 240, so in these tests a step of 0.5 is 80 by 60 of them.
class HUDTree_InputTest : public InputDevice, public Testing::HUDTest {
protected:
    void SetUp() override {
        if (!Window::Get()) GTEST_SKIP() << "no window";
        m_device.SetWindow(Window::Get(), 0, 0, Window::kWidth, Window::kHeight);
    }

    /// A component with a tag of one letter, which calls actions with that letter.
    HUDElement* AddAt(HUDElement::Type type, const char* tag, const Vector2& position, const Vector2& size) {
        HUDElement* element = m_tree.CreateElement(type, tag);
        element->position = position;
        element->SetSize(size);
        const auto create = [&](const char* name) {
            return m_tree.CreateAction((std::string(tag) + name).c_str());
        };
        element->typeAction1 = create(".1");
        element->typeAction2 = create(".2");
        element->eventActions[HUDElement::kEventMouseEnter] = create(".enter");
        element->eventActions[HUDElement::kEventMouseLeave] = create(".leave");
        element->eventActions[HUDElement::kEventGainFocus] = create(".focus");
        element->eventActions[HUDElement::kEventLoseFocus] = create(".blur");
        return element;
    }

    /// Gives the actions that the frame's input calls.
    std::string RunFrame() {
        m_device.Update();
        m_tree.UpdateFromInput();
        std::string called;
        for (uint32_t i = 0; i < m_tree.GetActions().GetCount(); ++i) {
            const HUDAction* action = m_tree.GetActions().GetAt(i);
            if (action->IsRunning())
                called += (called.empty() ? "" : " ") + std::string(action->GetTag()->GetText());
        }
        m_tree.RunOneFrame(0.1f);
        m_game->GetMessageManager()->FlushAIMessages();
        return called;
    }
    std::string MoveTo(float x, float y) {
        m_events.MoveMouse(GetX(x), GetY(y));
        return RunFrame();
    }
    std::string PressAt(float x, float y) {
        m_events.SetMouseButton(true, GetX(x), GetY(y));
        return RunFrame();
    }
    std::string ReleaseAt(float x, float y) {
        m_events.SetMouseButton(false, GetX(x), GetY(y));
        return RunFrame();
    }
    static int GetX(float x) { return int(std::lround((x + 1) / 2 * Window::kWidth)); }
    static int GetY(float y) { return int(std::lround((1 - y) / 2 * Window::kHeight)); }

    void Type(SDL_Scancode scancode, const char* text = nullptr) {
        m_events.SetKey(true, scancode, text);
        m_events.SetKey(false, scancode);
        RunFrame();
        RunFrame();
    }

    /// A model of the user whose handlers trace their names and arguments.
    Ref<AIModel> AddModel(const char* name, std::initializer_list<const char*> handlers) {
        const Ref<AIModel> model = CreateModel(name, {}, {});
        for (const char* handler : handlers) {
            const std::string body = std::string("local t = '") + handler +
                                     "' for _, v in ipairs ( arg ) do t = t..','..v end trace ( t )";
            model->AddHandler(handler, "...", false, "", body.c_str());
        }
        return model;
    }

    INPDevice& m_device = *INPDevice::GetInstance();
    Testing::InputEvents m_events{Window::Get()};
};

}  // namespace

TEST_F(HUDTree_InputTest, ButtonsArePressedAndReleased) {
    AddAt(HUDElement::kTypeButton, "a", {-0.5f, 0}, {0.8f, 1});
    AddAt(HUDElement::kTypeButton, "b", {0.5f, 0}, {0.8f, 1});
    m_tree.defaultOnClickAction = AddAction("none.1");
    m_tree.defaultOnClickedAction = AddAction("none.2");
    RunFrame();

    EXPECT_EQ(MoveTo(-0.5f, 0), "a.enter");
    EXPECT_EQ(m_tree.GetCursorShape(), HUDTree::kCursorShapeHandPointing);
    EXPECT_EQ(PressAt(-0.5f, 0), "a.1 a.focus");
    EXPECT_EQ(RunFrame(), "");
    EXPECT_EQ(ReleaseAt(-0.5f, 0), "a.2");
    EXPECT_EQ(MoveTo(0, 0), "a.leave");
    EXPECT_EQ(RunFrame(), "");

    // Dragged from one to the other, it is neither clicked nor entered until the button is up.
    EXPECT_EQ(MoveTo(-0.5f, 0), "a.enter");
    EXPECT_EQ(PressAt(-0.5f, 0), "a.1");
    EXPECT_EQ(MoveTo(0.5f, 0), "a.leave");
    EXPECT_EQ(MoveTo(0, 0), "");
    EXPECT_EQ(MoveTo(-0.5f, 0), "a.enter");
    EXPECT_EQ(MoveTo(0.5f, 0), "a.leave");
    EXPECT_EQ(ReleaseAt(0.5f, 0), "b.enter");
    // A press on another one, as a finger does it.
    EXPECT_EQ(PressAt(-0.5f, 0), "a.1 b.leave");
    EXPECT_EQ(ReleaseAt(0, 0), "a.leave none.2");

    EXPECT_EQ(PressAt(0, 0), "a.blur none.1");
    EXPECT_EQ(ReleaseAt(0, 0), "none.2");
    EXPECT_FALSE(m_tree.GetFocusedElement());

    // What goes while it is pressed.
    PressAt(-0.5f, 0);
    m_tree.DestroyElement(m_tree.GetElements().FindByTag("a"));
    EXPECT_EQ(RunFrame(), "");
    EXPECT_EQ(ReleaseAt(-0.5f, 0), "none.2");
}

/// They are 160 by 24 pixels, and stand upright.
TEST_F(HUDTree_InputTest, RotatedComponentsAreWhereTheyAreSeen) {
    HUDElement* button = AddAt(HUDElement::kTypeButton, "a", {-0.5f, 0}, {1, 0.2f});
    HUDElement* slider = AddAt(HUDElement::kTypeSlider, "b", {0.5f, 0}, {1, 0.2f});
    button->rotation = slider->rotation = Math::kPi / 2;
    slider->sliderRangeMax = 100;
    GFXDevice::GetInstance()->Init({0, 0, Window::kWidth, Window::kHeight, false, Window::Get()});
    RunFrame();
    EXPECT_EQ(MoveTo(-0.5f, 0.6f), "a.enter");
    EXPECT_EQ(MoveTo(-0.5f, 0.7f), "a.leave");
    EXPECT_EQ(MoveTo(-0.44f, -0.6f), "a.enter");
    EXPECT_EQ(MoveTo(-0.4f, 0), "a.leave");

    // The slider's left end is below.
    PressAt(0.5f, -0.6f);
    EXPECT_EQ(slider->sliderValue, 0);
    MoveTo(0.5f, 0);
    EXPECT_NEAR(slider->sliderValue, 50, 5);
    MoveTo(0.5f, 0.66f);
    EXPECT_EQ(slider->sliderValue, 100);
    ReleaseAt(0.5f, 0.66f);

    // What lies on a component doesn't turn with it.
    HUDElement* panel = AddAt(HUDElement::kTypeContainer, "c", {0, 0}, {1.8f, 0.2f});
    panel->rotation = Math::kPi / 2;
    HUDElement* child = AddAt(HUDElement::kTypeButton, "d", {0.8f, 0}, {0.2f, 1});
    panel->ContainerAddChild(child);
    EXPECT_EQ(m_tree.FindUnderCoordElement({0, 0.9f}), panel);
    EXPECT_EQ(m_tree.FindUnderCoordElement({0.72f, 0}), child);
    EXPECT_EQ(m_tree.FindUnderCoordElement({0.2f, 0}), nullptr);
}

TEST_F(HUDTree_InputTest, AQuickClickLeavesTheFocusWhereAnActionPutsIt) {
    AddAt(HUDElement::kTypeButton, "a", {-0.5f, 0}, {0.8f, 1});
    HUDElement* edit = AddAt(HUDElement::kTypeEdit, "b", {0.5f, 0}, {0.8f, 1});
    RunFrame();
    PressAt(-0.5f, 0);
    m_tree.SetFocusedElement(edit);
    ReleaseAt(-0.5f, 0);
    EXPECT_EQ(m_tree.GetFocusedElement(), edit);
}

TEST_F(HUDTree_InputTest, KeysReachTheFocusedComponent) {
    HUDElement* button = AddAt(HUDElement::kTypeButton, "a", {0, 0}, {1, 1});
    HUDElement* parent = Add(HUDElement::kTypeContainer);
    parent->ContainerAddChild(button);
    button->eventActions[HUDElement::kEventKeyLeft] = AddAction("a.left");
    m_tree.SetFocusedElement(button);
    EXPECT_EQ(RunFrame(), "a.enter a.focus");
    m_events.SetKey(true, SDL_SCANCODE_LEFT);
    m_events.SetKey(true, SDL_SCANCODE_RETURN);
    EXPECT_EQ(RunFrame(), "a.2 a.left");
    EXPECT_EQ(RunFrame(), "");

    parent->SetFlag(HUDElement::kVisible, false);
    EXPECT_EQ(RunFrame(), "a.leave a.blur");
    EXPECT_FALSE(m_tree.GetFocusedElement());
}

TEST_F(HUDTree_InputTest, FindsTheNextComponentInADirection) {
    HUDElement* left = AddAt(HUDElement::kTypeButton, "a", {-0.5f, 0}, {0.1f, 0.1f});
    HUDElement* right = AddAt(HUDElement::kTypeButton, "b", {0.5f, 0.1f}, {0.1f, 0.1f});
    HUDElement* hidden = AddAt(HUDElement::kTypeButton, "c", {0, 0}, {0.1f, 0.1f});
    hidden->SetFlag(HUDElement::kVisible, false);
    EXPECT_EQ(m_tree.FindNextFocusableElement(nullptr, HUDTree::kRight), left);
    EXPECT_EQ(m_tree.FindNextFocusableElement(nullptr, HUDTree::kLeft), right);
    EXPECT_EQ(m_tree.FindNextFocusableElement(left, HUDTree::kRight), right);
    EXPECT_EQ(m_tree.FindNextFocusableElement(left, HUDTree::kUp), right);
    EXPECT_EQ(m_tree.FindNextFocusableElement(left, HUDTree::kDown), nullptr);
    EXPECT_EQ(m_tree.FindNextFocusableElement(right, HUDTree::kRight), nullptr);
}

TEST_F(HUDTree_InputTest, OnlyTheTopModalComponentTakesInput) {
    HUDElement* dialog = Add(HUDElement::kTypeContainer);
    dialog->position = {-0.5f, 0};
    dialog->ContainerAddChild(AddAt(HUDElement::kTypeButton, "a", {0, 0}, {1, 1}));
    m_tree.SetFocusedElement(AddAt(HUDElement::kTypeButton, "b", {0.5f, 0}, {0.5f, 1}));
    RunFrame();
    const auto pressReturn = [&] {
        m_events.SetKey(false, SDL_SCANCODE_RETURN);
        RunFrame();
        m_events.SetKey(true, SDL_SCANCODE_RETURN);
        return RunFrame();
    };
    EXPECT_EQ(pressReturn(), "b.2");
    m_tree.EnterModalLoop(dialog);
    EXPECT_EQ(pressReturn(), "");
    m_tree.LeaveModalLoop(dialog);
    EXPECT_EQ(pressReturn(), "b.2");
    m_tree.EnterModalLoop(dialog);
    EXPECT_EQ(PressAt(0.5f, 0), "b.blur");
    EXPECT_EQ(ReleaseAt(0.5f, 0), "");
    EXPECT_EQ(PressAt(-0.5f, 0), "a.1 a.focus");
    EXPECT_EQ(ReleaseAt(-0.5f, 0), "a.2");
    m_tree.LeaveModalLoop(dialog);
    EXPECT_EQ(PressAt(0.5f, 0), "a.leave a.blur b.1 b.focus");
}

TEST_F(HUDTree_InputTest, ChecksChangeWhenTheyAreReleased) {
    HUDElement* check = AddAt(HUDElement::kTypeCheck, "a", {0, 0}, {1, 1});
    RunFrame();
    EXPECT_EQ(PressAt(0, 0), "a.focus");
    EXPECT_EQ(ReleaseAt(0, 0), "a.1");
    EXPECT_TRUE(check->HasState(HUDElement::kChecked));
    PressAt(0, 0);
    EXPECT_EQ(ReleaseAt(0, 0), "a.2");
    EXPECT_FALSE(check->HasState(HUDElement::kChecked));
    PressAt(0, 0);
    ReleaseAt(0.9f, 0);
    EXPECT_FALSE(check->HasState(HUDElement::kChecked));
}

TEST_F(HUDTree_InputTest, EditsTakeText) {
    HUDElement* edit = AddAt(HUDElement::kTypeEdit, "a", {0, 0}, {1, 1});
    PressAt(0, 0);
    ReleaseAt(0, 0);
    EXPECT_EQ(m_tree.GetCursorShape(), HUDTree::kCursorShapeIBeam);
    edit->textEncoding = HUDElement::kEncodingUTF8;
    for (const char* text : {"H", "é", "😀", "!"}) Type(SDL_SCANCODE_H, text);
    EXPECT_STREQ(edit->GetText().GetText(), "Hé😀!");
    Type(SDL_SCANCODE_LEFT);
    Type(SDL_SCANCODE_BACKSPACE);
    Type(SDL_SCANCODE_HOME);
    Type(SDL_SCANCODE_DELETE);
    Type(SDL_SCANCODE_END);
    Type(SDL_SCANCODE_TAB);
    Type(SDL_SCANCODE_SPACE, " ");
    EXPECT_STREQ(edit->GetText().GetText(), "é! ");

    // A text of single bytes has the signs that keys have.
    edit->textEncoding = HUDElement::kEncodingASCII;
    edit->SetText("");
    for (const char* text : {"A", "é", "€", "5", "~"}) Type(SDL_SCANCODE_H, text);
    EXPECT_STREQ(edit->GetText().GetText(),
                 "A\xE9"
                 "5");
}

TEST_F(HUDTree_InputTest, SlidersFollowTheFinger) {
    HUDElement* slider = AddAt(HUDElement::kTypeSlider, "a", {0, 0}, {1, 0.2f});
    slider->sliderRangeMax = 100;
    RunFrame();
    EXPECT_EQ(PressAt(0, 0), "a.2 a.focus");
    EXPECT_EQ(slider->sliderValue, 50);
    ReleaseAt(0, 0);
    // Grabbed at its edge, the thumb doesn't jump, but moves as far as the finger.
    EXPECT_EQ(PressAt(0.05f, 0), "");
    EXPECT_EQ(RunFrame(), "");
    EXPECT_EQ(slider->sliderValue, 50);
    EXPECT_EQ(MoveTo(0.275f, 0), "a.2");
    EXPECT_NEAR(slider->sliderValue, 78, 1);
    // Beyond the end, and outside of the component. A quick finger lets go in the same frame.
    ReleaseAt(1, 1);
    EXPECT_EQ(slider->sliderValue, 100);
    EXPECT_EQ(MoveTo(0, 0), "a.enter");
    EXPECT_EQ(slider->sliderValue, 100);

    const struct {
        HUDElement::Orientation orientation;
        int16_t expected;
    } rows[] = {{HUDElement::kLeftToRight, 25},
                {HUDElement::kRightToLeft, 75},
                {HUDElement::kBottomToTop, 75},
                {HUDElement::kTopToBottom, 25}};
    for (const auto& row : rows) {
        slider->orientation = row.orientation;
        const bool isVertical = row.orientation >= HUDElement::kBottomToTop;
        const Vector2 point = isVertical ? Vector2(0, 0.25f) : Vector2(-0.25f, 0);
        slider->SetSize(isVertical ? Vector2(0.01f, 1) : Vector2(1, 0.01f));
        PressAt(point.x, point.y);
        EXPECT_NEAR(slider->sliderValue, row.expected, 1) << int(row.orientation);
        ReleaseAt(point.x, point.y);
    }
}

TEST_F(HUDTree_InputTest, ListsSelectAndScroll) {
    HUDElement* list = AddAt(HUDElement::kTypeList, "a", {0, 0}, {1, 1});
    list->listItemsHeight = 0.25f;
    for (int i = 0; i < 10; ++i) list->ListAddItem("item");
    RunFrame();
    EXPECT_EQ(PressAt(0, 0.1f), "a.1 a.focus");
    EXPECT_EQ(list->ListGetSelectedItemAt(0), 1);
    ReleaseAt(0, 0.1f);

    // The arrows, then the thumb: it keeps the point where it was grabbed.
    PressAt(0.49f, -0.49f);
    ReleaseAt(0.49f, -0.49f);
    EXPECT_FLOAT_EQ(list->ListGetVScrollPos(), 0.1f);
    PressAt(0.49f, 0.3f);
    RunFrame();
    EXPECT_NEAR(list->ListGetVScrollPos(), 0.1f, 1e-5f);
    MoveTo(-1, 0.075f);
    EXPECT_NEAR(list->ListGetVScrollPos(), 0.35f, 0.01f);
    ReleaseAt(-1, -0.1f);

    // A finger scrolls or selects, but never both.
    list->SetState(HUDElement::kFingerScrolling, true);
    list->ListSetVScrollPos(0);
    PressAt(0, -0.25f);
    MoveTo(0, 0.25f);
    EXPECT_FLOAT_EQ(list->ListGetVScrollPos(), 0.2f);
    EXPECT_EQ(ReleaseAt(0, 0.25f), "");
    EXPECT_EQ(PressAt(0, 0.3f), "");
    EXPECT_EQ(ReleaseAt(0, 0.3f), "a.1");
    EXPECT_EQ(list->ListGetSelectedItemAt(1), 2);
    // No finger lies quite still, and sideways it scrolls nothing.
    PressAt(-0.3f, 0.32f);
    MoveTo(0.3f, 0.3f);
    EXPECT_EQ(ReleaseAt(0.3f, 0.3f), "a.1");
    EXPECT_EQ(list->ListGetSelectedItemAt(1), -1);

    // Even when its way is nothing to the list.
    for (int i = 0; i < 990; ++i) list->ListAddItem("item");
    PressAt(0, -0.25f);
    MoveTo(0, 0.25f);
    EXPECT_EQ(ReleaseAt(0, 0.25f), "");
    // The thumb can still be grabbed, and takes the list to its end.
    list->ListSetVScrollPos(0);
    PressAt(0.49f, 0.38f);
    MoveTo(0.49f, -0.5f);
    EXPECT_FLOAT_EQ(list->ListGetVScrollPos(), list->ListGetVScrollRange());
    ReleaseAt(0.49f, -0.5f);
    while (list->GetListItems().GetCount() > 10) list->ListRemoveItemAt(10);

    // Even when the picture is late, and at the end of the list.
    list->SetState(HUDElement::kSmoothScrolling, true);
    list->ListSetVScrollPos(0);
    PressAt(0, 0.25f);
    MoveTo(0, -0.25f);
    EXPECT_EQ(ReleaseAt(0, -0.25f), "");

    list->SetState(HUDElement::kMouseWheelScrolling, true);
    list->SetState(HUDElement::kSmoothScrolling, false);
    list->ListSetVScrollPos(0);
    m_events.TurnWheel(-1);
    RunFrame();
    EXPECT_FLOAT_EQ(list->ListGetVScrollPos(), 0.1f);
}

TEST_F(HUDTree_InputTest, ShowsTheCursorThatScriptsChoose) {
    RunFrame();
    EXPECT_EQ(SDL_ShowCursor(SDL_QUERY), SDL_ENABLE);
    m_tree.isCursorVisible = false;
    RunFrame();
    EXPECT_EQ(SDL_ShowCursor(SDL_QUERY), SDL_DISABLE);
    m_tree.forcedCursorShape = HUDTree::kCursorShapeCross;
    m_tree.isCursorVisible = true;
    RunFrame();
    EXPECT_EQ(SDL_ShowCursor(SDL_QUERY), SDL_ENABLE);
    EXPECT_EQ(m_tree.GetCursorShape(), HUDTree::kCursorShapeCross);
    // During a film there is no interface.
    m_tree.isCursorVisible = false;
    m_tree.SetCursorShape(HUDTree::kCursorShapeDefault);
    EXPECT_EQ(SDL_ShowCursor(SDL_QUERY), SDL_DISABLE);
}

TEST_F(HUDTree_InputTest, FindsTheTopmostComponent) {
    HUDElement* below = Add(HUDElement::kTypeLabel, "below");
    HUDElement* above = Add(HUDElement::kTypeContainer, "above");
    HUDElement* child = Add(HUDElement::kTypeLabel, "child");
    above->ContainerAddChild(child);
    const auto find = [&](float x, float y) {
        const HUDElement* element = m_tree.FindUnderCoordElement({x, y});
        return std::string(element ? element->GetTag()->GetText() : "none");
    };
    EXPECT_EQ(find(0.25f, 0.25f), "child");
    EXPECT_EQ(find(0.3f, 0), "above");
    EXPECT_EQ(find(0.5f, 0.5f), "above");
    EXPECT_EQ(find(0.51f, 0), "none");
    child->shapeType = HUDElement::kShapeTypeEllipsoid;
    EXPECT_EQ(find(0.24f, 0.24f), "above");
    EXPECT_EQ(find(0.25f, 0), "child");
    below->SetZOrder(200);
    EXPECT_EQ(find(0, 0), "below");
    below->SetZOrder(127);
    above->SetOpacity(0);
    EXPECT_EQ(find(0, 0), "below");
    below->SetFlag(HUDElement::kIgnoredByMouse, true);
    EXPECT_EQ(find(0, 0), "none");
}

TEST_F(HUDTree_InputTest, EveryModelHearsOfTheInput) {
    const Ref<AIModel> first = AddModel(
        "First", {"onMouseMove", "onMouseButtonDown", "onMouseButtonUp", "onMouseWheel", "onKeyboardKeyDown",
                  "onKeyboardKeyUp", "onTouchSequenceBegin", "onTouchSequenceChange", "onTouchSequenceEnd"});
    const Ref<AIModel> second = AddModel("Second", {"onMouseButtonDown"});
    m_user->GetAIController()->AddAIInstance(first);
    m_user->GetAIController()->AddAIInstance(second);
    RunFrame();
    EXPECT_EQ(TakeTrace(), "");

    MoveTo(0.5f, 0.5f);
    EXPECT_EQ(TakeTrace(), "onMouseMove,0.5,0.5,0.5,0.5,0,0,0,0,0,0");
    PressAt(0.5f, 0.5f);
    EXPECT_EQ(TakeTrace(), "onMouseButtonDown,0,0.5,0.5,0,0,0,0,0,0 onMouseButtonDown,0,0.5,0.5,0,0,0,0,0,0");
    ReleaseAt(0.5f, 0.5f);
    EXPECT_EQ(TakeTrace(), "onMouseButtonUp,0,0.5,0.5,0,0,0,0,0,0");
    m_events.TurnWheel(-2);
    m_events.SetKey(true, SDL_SCANCODE_B, "b");
    m_events.SetKey(false, SDL_SCANCODE_B);
    RunFrame();
    RunFrame();
    EXPECT_EQ(TakeTrace(), "onMouseWheel,-1 onKeyboardKeyDown,1 onKeyboardKeyUp,1");
    m_tree.SetCursorPosition({0, 0});
    RunFrame();
    EXPECT_EQ(TakeTrace(), "");

    m_device.EnableMultiTouchHandling(true);
    m_tree.SetCursorPosition({-1, 1});
    m_events.MoveFinger(SDL_FINGERDOWN, 9, 0, 0);
    RunFrame();
    m_events.MoveFinger(SDL_FINGERUP, 9, 0, 0);
    RunFrame();
    EXPECT_EQ(TakeTrace(),
              "onMouseButtonDown,0,-1,1,0,0,0,0,0,0 onMouseButtonDown,0,-1,1,0,0,0,0,0,0 "
              "onTouchSequenceBegin onTouchSequenceChange,1,-1,1,0,0,0,0,0,0,0,0,0,0,0,0 "
              "onMouseButtonUp,0,-1,1,0,0,0,0,0,0 "
              "onTouchSequenceChange,0,-1,1,0,0,0,0,0,0,0,0,0,0,0,0 onTouchSequenceEnd");
}

TEST_F(HUDTree_InputTest, LooksAroundWithoutEnd) {
    m_user->GetAIController()->AddAIInstance(AddModel("Model", {"onMouseMove"}));
    m_device.EnablePointerPlacing(true);
    MoveTo(0.5f, 0);
    // The pointer's way to its new place is none of the player's, and ends at a whole pixel.
    m_tree.SetCursorPosition({0.001f, 0});
    MoveTo(0, 0);
    EXPECT_EQ(TakeTrace(), "");
    EXPECT_NEAR(m_tree.GetCursorPosition().x, 0.001f, 1e-6f);

    m_tree.isCursorVisible = false;
    // A game that has just left or entered full screen isn't told the window's new size yet.
    m_device.SetWindow(Window::Get(), 0, 0, Window::kWidth / 2, Window::kHeight / 2);
    m_tree.SetCursorPosition({0, 0});
    EXPECT_EQ(m_tree.GetCursorPosition(), Vector2());
    m_device.SetWindow(Window::Get(), 0, 0, Window::kWidth, Window::kHeight);
    m_events.MoveMouse(0, 0, 0, 40);
    m_events.SetMouseButton(true, 0, 0);
    m_events.MoveMouse(0, 0, 0, 400);
    RunFrame();
    m_tree.SetCursorPosition({0, 0});
    RunFrame();
    EXPECT_EQ(TakeTrace(), "onMouseMove,0.25,0,0.25,0,0,0,0,0,0,0 onMouseMove,1,0,2.5,0,0,0,0,0,0,0");
    EXPECT_TRUE(s_isPointerHeld);
    // Who doesn't bring the mouse back lets it leave the window.
    RunFrame();
    EXPECT_FALSE(s_isPointerHeld);

    const std::function<void()> kReasonsToLetGo[] = {
        [&] { m_device.EnableVirtualMouseHandling(true); },
        [&] { m_tree.isCursorVisible = true; },
    };
    for (const auto& letGo : kReasonsToLetGo) {
        m_device.EnableVirtualMouseHandling(false);
        m_tree.SetCursorPosition({0, 0});
        EXPECT_TRUE(s_isPointerHeld);
        letGo();
        RunFrame();
        EXPECT_FALSE(s_isPointerHeld);
    }
}

TEST_F(HUDTree_InputTest, ACursorAtTheEdgeIsOverWhatEndsThere) {
    AddAt(HUDElement::kTypeButton, "a", {0.9f, -0.9f}, {0.2f, 0.2f});
    AddAt(HUDElement::kTypeButton, "b", {-0.9f, 0.9f}, {0.2f, 0.2f});
    // This one waits outside, as menus do that slide in.
    AddAt(HUDElement::kTypeButton, "c", {-1.1f, 0.9f}, {0.2f, 0.2f});
    m_device.EnablePointerPlacing(true);
    m_tree.SetCursorPosition({1, -1});
    EXPECT_EQ(RunFrame(), "a.enter");
    // Elsewhere the mouse is at whole pixels again. Where it comes back into the window, SDL tells no move.
    m_tree.SetCursorPosition({0.001f, 0.001f});
    m_events.MoveMouse(0, 0);
    EXPECT_EQ(RunFrame(), "a.leave b.enter");
    EXPECT_EQ(m_tree.GetCursorPosition(), Vector2(-1, 1));
}

TEST_F(HUDTree_InputTest, AMouseThatLeavesTheWindowLeavesTheButtonsAtItsEdge) {
    AddAt(HUDElement::kTypeButton, "a", {-0.9f, 0.9f}, {0.2f, 0.2f});
    m_events.MoveMouse(0, 0);
    EXPECT_EQ(RunFrame(), "a.enter");
    m_events.ChangeWindow(SDL_WINDOWEVENT_LEAVE);
    EXPECT_EQ(RunFrame(), "a.leave");
    m_events.ChangeWindow(SDL_WINDOWEVENT_ENTER);
    EXPECT_EQ(RunFrame(), "a.enter");

    // A script may put its mouse beyond the edge as well.
    m_device.EnableVirtualMouseHandling(true);
    m_device.SetVirtualMousePos({-2, 2});
    EXPECT_EQ(RunFrame(), "a.leave");
}

TEST_F(HUDTree_InputTest, ACursorThatIsPutBackHoldsNoSlowMouse) {
    m_device.EnablePointerPlacing(true);
    // Rounding puts it a hair before the pixel where it was.
    m_tree.SetCursorPosition({-0.0001f, 0});
    int x, y;
    SDL_GetMouseState(&x, &y);
    m_events.MoveMouse(x + 1, y, 0, 1);
    RunFrame();
    EXPECT_NEAR(m_tree.GetCursorPosition().x, 2.f / Window::kWidth, 1e-6f);
}

TEST_F(HUDTree_InputTest, LooksOnFromWhereItWasInterrupted) {
    m_user->GetAIController()->AddAIInstance(AddModel("Model", {"onMouseMove"}));
    m_device.EnablePointerPlacing(true);
    m_tree.isCursorVisible = false;
    m_tree.SetCursorPosition({0, 0});
    const std::function<void(bool)> kInterruptions[] = {
        [&](bool isAway) { m_device.Pause(isAway); },
        [&](bool isAway) { m_device.EnablePointerPlacing(!isAway); },
    };
    for (const auto& interrupt : kInterruptions) {
        interrupt(true);
        EXPECT_FALSE(s_isPointerHeld);
        m_events.MoveMouse(240, 0, 0, 80);
        RunFrame();
        interrupt(false);
        EXPECT_TRUE(s_isPointerHeld);
        m_events.MoveMouse(0, 0, 0, 40);
        RunFrame();
        EXPECT_EQ(TakeTrace(), "onMouseMove,0.25,0,0.25,0,0,0,0,0,0,0");
        m_tree.SetCursorPosition({0, 0});
    }
}

TEST_F(HUDTree_InputTest, AQuickTurnHidesNoClick) {
    m_user->GetAIController()->AddAIInstance(AddModel("Model", {"onMouseButtonDown"}));
    m_device.EnablePointerPlacing(true);
    m_tree.isCursorVisible = false;
    m_tree.SetCursorPosition({0, 0});
    m_events.MoveMouse(0, 0, 0, 200);
    m_events.Click(0, 0);
    for (int i = 0; i < 2; ++i) {
        RunFrame();
        m_tree.SetCursorPosition({0, 0});
    }
    EXPECT_EQ(TakeTrace(), "onMouseButtonDown,0,1,0,0,0,0,0,0,0");
}

TEST_F(HUDTree_InputTest, ScriptsChooseEvents) {
    const Ref<AIModel> model =
        AddModel("Model", {"onMouseMove", "onMouseButtonDown", "onKeyboardKeyDown", "onKeyboardKeyUp"});
    m_user->GetAIController()->AddAIInstance(model);
    Object* object = m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID);
    object->CreateAIController();
    object->GetAIController()->AddAIInstance(model);
    m_user->SetMainObject(object);

    m_tree.ForwardInputEvent(HUDTree::kOnKeyboardKeyDown, INPDevice::kKeySpace, HUDTree::kCurrentUser,
                             "Model");
    m_tree.ForwardInputEvent(HUDTree::kOnMouseMove, 7, HUDTree::kCurrentUserMainObject, "Model");
    for (uint8_t type : {6, 3, 255}) m_tree.ForwardInputEvent(type, 0, HUDTree::kCurrentUser, "Model");
    m_tree.ForwardInputEvent(HUDTree::kOnMouseMove, 0, HUDTree::kCurrentUserMainCamera, "Model");
    m_tree.ForwardInputEvent(HUDTree::kOnMouseMove, 0, HUDTree::kCurrentUser, "Missing");
    RunFrame();
    Type(SDL_SCANCODE_SPACE, " ");
    Type(SDL_SCANCODE_A, "a");
    m_events.TurnWheel(1);
    PressAt(0, 0.5f);
    EXPECT_EQ(TakeTrace(), "onKeyboardKeyDown,36 onMouseMove,0,0.5,0,0.5,0,0,0,0,0,0");
}

TEST_F(HUDTree_InputTest, ModelsHearOfGamepads) {
    if (SDL_NumJoysticks() > 0) GTEST_SKIP() << "there are other joysticks";
    const Ref<AIModel> model =
        AddModel("Model", {"onJoypadStickMove", "onJoypadIRMove", "onJoypadButtonDown", "onJoypadButtonUp"});
    m_user->GetAIController()->AddAIInstance(model);
    const auto runFrames = [&] {
        for (int i = 0; i < 3; ++i) RunFrame();
        return TakeTrace();
    };
    EXPECT_EQ(runFrames(), "");
    const Testing::Gamepad first;
    Testing::Gamepad second;
    const std::string points = ",0,0,0,-1,0,0,-1,0,0,-1,0,0,-1";
    EXPECT_EQ(runFrames(), "onJoypadIRMove,0" + points + " onJoypadIRMove,1" + points + " onJoypadIRMove,2" +
                               points + " onJoypadIRMove,3" + points);

    second.SetButton(true, SDL_CONTROLLER_BUTTON_X);
    second.Move(SDL_CONTROLLER_AXIS_LEFTX, SDL_JOYSTICK_AXIS_MIN);
    EXPECT_EQ(runFrames(), "onJoypadButtonDown,1,3 onJoypadStickMove,1,0,-1,0");
    second.PullOut();
    EXPECT_EQ(runFrames(), "onJoypadButtonUp,1,3 onJoypadStickMove,1,0,0,0");

    // Scripts may choose a stick and buttons.
    m_tree.ForwardInputEvent(HUDTree::kOnJoypadStickMove, 1, HUDTree::kCurrentUser, "Model");
    m_tree.ForwardInputEvent(HUDTree::kOnJoypadButtonDown, 12, HUDTree::kCurrentUser, "Model");
    m_tree.ForwardInputEvent(HUDTree::kOnJoypadButtonUp, 0, HUDTree::kCurrentUser, "Model");
    first.Move(SDL_CONTROLLER_AXIS_LEFTY, SDL_JOYSTICK_AXIS_MIN);
    first.Move(SDL_CONTROLLER_AXIS_RIGHTY, SDL_JOYSTICK_AXIS_MIN);
    for (const SDL_GameControllerButton button : {SDL_CONTROLLER_BUTTON_A, SDL_CONTROLLER_BUTTON_START}) {
        first.SetButton(true, button);
        first.SetButton(false, button);
    }
    EXPECT_EQ(runFrames(), "onJoypadButtonDown,0,12 onJoypadStickMove,0,1,0,1 onJoypadButtonUp,0,0");
}

TEST_F(HUDTree_InputTest, ATouchMovesAnObject) {
    const Ref<AIModel> model = CreateModel("Model", {}, {});
    model->AddHandler("onMouseButtonDown", "nButton, nX, nY, nRayX, nRayY, nRayZ, nDirX, nDirY, nDirZ", false,
                      "", "trace ( nX ) trace ( nY ) trace ( nDirX / nDirZ ) act ( )");
    ASSERT_TRUE(m_game->Run());
    Object* camera = m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID);
    camera->CreateAttributes(Object::kTypeCamera);
    camera->GetCameraAttributes()->fieldOfView = 0.785398f;
    camera->GetCameraAttributes()->ComputeMatrices(1, 0);
    m_user->SetMainCamera(camera);
    m_user->GetAIController()->AddAIInstance(model);
    m_act = [&] { camera->GetTransform().SetTranslation({1, 2, 3}, Space::kGlobal); };

    m_events.MoveFinger(SDL_FINGERDOWN, 3, 0.75f, 0.5f);
    m_game->RunOneFrame();
    EXPECT_EQ(TakeTrace(), "0.5 0 -0.5");
    EXPECT_EQ(camera->GetTransform().ComputeGlobalTranslation(), Vector3(1, 2, 3));
}

TEST_F(HUDTree_InputTest, AimsAsWellAtTheEndOfALargeWorld) {
    const Ref<AIModel> model = CreateModel("Model", {}, {});
    model->AddHandler("onMouseButtonDown", "nButton, nX, nY, nRayX, nRayY, nRayZ, nDirX, nDirY, nDirZ", false,
                      "", "trace ( nDirX )");
    m_user->GetAIController()->AddAIInstance(model);
    Object* camera = m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID);
    camera->CreateAttributes(Object::kTypeCamera);
    const Vector3 eye(3000, 20, 3000);
    camera->GetTransform().SetTranslation(eye, Space::kGlobal);
    camera->GetTransform().Target({2800, 0, 2900}, {0, 1, 0}, 1, Space::kGlobal);
    camera->GetCameraAttributes()->ComputeMatrices();
    m_user->SetMainCamera(camera);
    PressAt(0, 0);
    const float x = camera->GetTransform().GetDirection(Space::kGlobal).x;
    EXPECT_NEAR(std::atof(TakeTrace().c_str()), x, 1e-4);

    // Scripts may go by a point of their own.
    Vector3 point;
    camera->GetCameraAttributes()->UnProjectPoint(point, {0, 0, 0.99f});
    EXPECT_NEAR(Vector3(point - eye).Normalize().x, x, 1e-4);
}

}  // namespace Corvane::EngineCore

/// Without a display, SDL has no pointer to hold.
extern "C" [[gnu::visibility("default")]] int SDL_SetRelativeMouseMode(SDL_bool enabled) {
    Corvane::EngineCore::s_isPointerHeld = enabled;
    return 0;
}
