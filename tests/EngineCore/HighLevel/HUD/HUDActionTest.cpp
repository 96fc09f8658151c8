#include "EngineCore/HighLevel/HUD/HUDAction.h"

#include <gmock/gmock.h>

#include "EngineCore/HighLevel/AI/AIController.h"
#include "tests/Support/FakeMovie.h"
#include "tests/Support/HUDTest.h"

namespace Corvane::EngineCore {

namespace {

using testing::ElementsAre;
using testing::Pair;
using Action = HUDAction;

class HUDActionTest : public Testing::HUDTest {
protected:
    HUDActionTest() : m_label(Add(HUDElement::kTypeLabel, "label")), m_action(AddAction("action")) {}

    template <typename... Arguments>
    void Do(Action::CommandType type, const Arguments&... arguments) {
        HUDAction* action = AddAction();
        AddCommand(action, type, arguments...);
        EXPECT_TRUE(m_tree.CallAction(action));
        RunFrames(1);
        EXPECT_FALSE(action->IsRunning());
        m_tree.DestroyAction(action);
    }
    /// What a command copies into a register.
    template <typename... Arguments>
    String Copy(Action::CommandType type, const Arguments&... arguments) {
        AddCommand(m_action, type, arguments..., 3);
        AddCommand(m_action, Action::kSetLabelText, m_label, Action::RuntimeValue(Action::kRegister0 + 3));
        m_tree.CallAction(m_action);
        RunFrames(1);
        return m_label->GetText();
    }

    HUDElement* const m_label;
    HUDAction* const m_action;
};

}  // namespace

TEST_F(HUDActionTest, SetsProperties) {
    Do(Action::kSetPosition, m_label, 0, 100);
    EXPECT_EQ(m_label->position, Vector2(-1, 1));
    Do(Action::kSetSize, m_label, 100, 50);
    EXPECT_EQ(m_label->GetSize(), Vector2(2, 1));
    Do(Action::kSetWidth, m_label, 25);
    Do(Action::kSetHeight, m_label, 10);
    EXPECT_EQ(m_label->GetSize(), Vector2(25 * 0.02f, 10 * 0.02f));
    Do(Action::kSetOpacity, m_label, 300);
    EXPECT_EQ(m_label->GetOpacity(), 255);
    Do(Action::kSetRotation, m_label, 180);
    EXPECT_FLOAT_EQ(m_label->rotation, Math::kPi);
    Do(Action::kSetBackgroundColor, m_label, 1, 2, 3, 4);
    Do(Action::kSetForegroundColor, m_label, 5, 6, 7, 8);
    Do(Action::kSetBorderColor, m_label, -5, 256, 7.9f, 8);
    EXPECT_EQ(m_label->backgroundColor, GFXColor(0x01020304));
    EXPECT_EQ(m_label->foregroundColor, GFXColor(0x05060708));
    EXPECT_EQ(m_label->borderColor, GFXColor(0x00FF0708));
    Do(Action::kSetBackgroundImageUVOffset, m_label, 2, 3);
    Do(Action::kSetBackgroundImageUVScale, m_label, 4, 5);
    EXPECT_EQ(m_label->backgroundImageUVOffset, Vector2(2, 3));
    EXPECT_EQ(m_label->backgroundImageUVScale, Vector2(4, 5));
    Do(Action::kSetActive, m_label, true);
    Do(Action::kSetVisible, m_label, false);
    EXPECT_EQ(m_label->HUDProperties::flags, HUDElement::kActive);
    Do(Action::kSetCursorVisible, false);
    EXPECT_FALSE(m_tree.isCursorVisible);
}

TEST_F(HUDActionTest, TextsGoToTheirType) {
    for (const auto& [command, type] : {std::pair(Action::kSetLabelText, HUDElement::kTypeLabel),
                                        {Action::kSetButtonText, HUDElement::kTypeButton},
                                        {Action::kSetEditText, HUDElement::kTypeEdit},
                                        {Action::kSetCheckText, HUDElement::kTypeCheck}}) {
        HUDElement* element = Add(type);
        Do(command, element, String("text"));
        EXPECT_EQ(element->GetText(), "text");
        HUDElement* other = Add(HUDElement::kTypePicture);
        Do(command, other, String("text"));
        EXPECT_TRUE(other->GetText().IsEmpty());
        Do(command, element);
        EXPECT_TRUE(element->GetText().IsEmpty());
    }
}

TEST_F(HUDActionTest, SetsTheFocusAndModalMode) {
    HUDElement* check = Add(HUDElement::kTypeCheck);
    Do(Action::kSetFocus, check);
    EXPECT_EQ(m_tree.GetFocusedElement(), check);
    Do(Action::kSetFocus);
    EXPECT_FALSE(m_tree.GetFocusedElement());
    Do(Action::kEnterModalMode, check);
    EXPECT_FALSE(m_tree.EnterModalLoop(check));
    Do(Action::kLeaveModalMode, check);
    EXPECT_TRUE(m_tree.EnterModalLoop(check));
    Do(Action::kSetCheckState, check, true);
    EXPECT_TRUE(check->HasState(HUDElement::kChecked));
    Do(Action::kSetCheckState, m_label, true);
    EXPECT_FALSE(m_label->HasState(HUDElement::kChecked));
}

TEST_F(HUDActionTest, FindsBackgroundImagesInThePack) {
    Kernel::GetInstance()->PushPackName("Pack/");
    const auto image = Ref<GFXTexture>::Adopt(static_cast<GFXTexture*>(
        Resource::GetFactory()->CreatePersistantResource(Resource::kTexture, "Pack/Image")));
    Do(Action::kSetBackgroundImage, m_label, String("Image"));
    EXPECT_EQ(m_label->backgroundImage, image);
    Do(Action::kSetBackgroundImage, m_label, String("Missing"));
    EXPECT_EQ(m_label->backgroundImage, image);
    Do(Action::kSetBackgroundImage, m_label, String());
    EXPECT_FALSE(m_label->backgroundImage);
    EXPECT_EQ(image->GetRefCount(), 1u);
}

TEST_F(HUDActionTest, ControlsTimersAndMovies) {
    const auto movie = Ref<Testing::FakeMovie>::Adopt(new Testing::FakeMovie);
    m_label->movie = movie.Get();
    for (const auto type : {Action::kPlayMovie, Action::kPauseMovie, Action::kStopMovie}) {
        Do(type, m_label);
        Do(type, Add(HUDElement::kTypeMovie));
    }
    EXPECT_EQ(movie->notes, "play pause stop ");

    HUDTimer* timer = m_tree.CreateTimer();
    timer->period = 0.15f;
    timer->action = m_action;
    AddCommand(m_action, Action::kSetVisible, m_label, false);
    Do(Action::kStartTimer, timer);
    RunFrames(1);
    Do(Action::kPauseTimer, timer);
    EXPECT_FALSE(m_label->HasFlag(HUDElement::kVisible)) << "It ticks before it is paused";
    m_label->SetFlag(HUDElement::kVisible, true);
    Do(Action::kStartTimer, timer);
    Do(Action::kStopTimer, timer);
    RunFrames(10);
    EXPECT_TRUE(m_label->HasFlag(HUDElement::kVisible));
}

TEST_F(HUDActionTest, MatchesPlaces) {
    HUDElement* target = Add(HUDElement::kTypePicture);
    target->position = {0.25f, 0.25f};
    target->SetSize({0.5f, 1});
    for (const auto& [command, x, y] : {std::tuple(Action::kMatchScreenSpaceCenter, 0.25f, 0.25f),
                                        {Action::kMatchScreenSpaceBottomLeftCorner, 0.0f, -0.25f},
                                        {Action::kMatchScreenSpaceTopLeftCorner, 0.0f, 0.75f},
                                        {Action::kMatchScreenSpaceBottomRightCorner, 0.5f, -0.25f},
                                        {Action::kMatchScreenSpaceTopRightCorner, 0.5f, 0.75f}}) {
        Do(command, m_label, target);
        EXPECT_EQ(m_label->position, Vector2(x, y)) << command;
    }
    Do(Action::kMatchScreenSpaceWidth, m_label, target);
    EXPECT_EQ(m_label->GetSize(), Vector2(0.5f, 1));
    target->SetSize({1, 0.25f});
    Do(Action::kMatchScreenSpaceHeight, m_label, target);
    EXPECT_EQ(m_label->GetSize(), Vector2(0.5f, 0.25f));
}

TEST_F(HUDActionTest, CopiesTextsToRegisters) {
    HUDElement* edit = Add(HUDElement::kTypeEdit, "edit");
    edit->SetText("written");
    HUDElement* list = Add(HUDElement::kTypeList);
    list->ListAddItem("row");
    EXPECT_EQ(Copy(Action::kCopyEditTextToRegister, edit), "written");
    EXPECT_EQ(Copy(Action::kCopyEditTextToRegister, list), "");
    EXPECT_EQ(Copy(Action::kCopyTagToRegister, edit), "edit");
    EXPECT_EQ(Copy(Action::kCopyTagToRegister, list), "");
    EXPECT_EQ(Copy(Action::kCopyListItemTextToRegister, list, 0, 0), "row");
    EXPECT_EQ(Copy(Action::kCopyListItemTextToRegister, list, -1, 0), "");
    EXPECT_EQ(Copy(Action::kCopyListItemTextToRegister, list, 0, 1), "");
    EXPECT_EQ(Copy(Action::kCopyListItemTextToRegister, edit, 0, 0), "");
}

TEST_F(HUDActionTest, CopiesStatesToRegisters) {
    HUDElement* list = Add(HUDElement::kTypeList);
    for (int i = 0; i < 50; ++i) list->ListAddItem("");
    list->ListSelectItemAt(20, true);
    list->ListSelectItemAt(40, true);
    HUDElement* progress = Add(HUDElement::kTypeProgress);
    progress->progressValue = 60;
    HUDElement* slider = Add(HUDElement::kTypeSlider);
    slider->SliderSetValue(80);
    HUDElement* check = Add(HUDElement::kTypeCheck);
    check->SetState(HUDElement::kChecked, true);

    const auto copy = [this](Action::CommandType type, HUDElement* from) {
        HUDAction* action = AddAction();
        AddCommand(action, type, from, 0);
        AddCommand(action, type, from, 4);  // there is none
        AddCommand(action, Action::kSetPosition, m_label, Action::kRegister0, 0);
        AddCommand(action, Action::kSetActive, m_label, Action::kRegister0);
        m_tree.CallAction(action);
        RunFrames(1);
        return int(std::lround(m_label->position.x * 50 + 50));
    };
    EXPECT_EQ(copy(Action::kCopyListLastSelectedItemToRegister, list), 40);
    EXPECT_EQ(copy(Action::kCopyListLastSelectedItemToRegister, slider), -1);
    EXPECT_EQ(copy(Action::kCopyProgressValueToRegister, progress), 60);
    EXPECT_EQ(copy(Action::kCopyProgressValueToRegister, slider), 0);
    EXPECT_EQ(copy(Action::kCopySliderValueToRegister, slider), 80);
    EXPECT_EQ(copy(Action::kCopySliderValueToRegister, progress), 0);
    EXPECT_FALSE(m_label->HasFlag(HUDElement::kActive)) << "A number is no state";
    copy(Action::kCopyCheckStateToRegister, check);
    EXPECT_TRUE(m_label->HasFlag(HUDElement::kActive));
    copy(Action::kCopyCheckStateToRegister, nullptr);
    EXPECT_FALSE(m_label->HasFlag(HUDElement::kActive));
}

TEST_F(HUDActionTest, InterpolatesOverItsTime) {
    m_label->position = {-1, 0};
    AddCommand(m_action, Action::kInterpolatePosition, m_label, 100, 50, Action::kLinear, 1000);
    AddCommand(m_action, Action::kSetVisible, m_label, false);
    m_tree.CallAction(m_action);
    for (const float x : {-0.5f, 0.0f, 0.5f, 1.0f}) {
        RunFrames(1, 0.25f);
        EXPECT_NEAR(m_label->position.x, x, 1e-5f);
        EXPECT_TRUE(m_label->HasFlag(HUDElement::kVisible));
    }
    RunFrames(1, 0.25f);
    EXPECT_EQ(m_label->position, Vector2(1, 0));
    EXPECT_FALSE(m_label->HasFlag(HUDElement::kVisible));

    // It is there already.
    m_label->SetFlag(HUDElement::kVisible, true);
    m_tree.CallAction(m_action);
    RunFrames(1, 0.25f);
    EXPECT_FALSE(m_label->HasFlag(HUDElement::kVisible));
}

TEST_F(HUDActionTest, EveryInterpolationArrives) {
    HUDElement* bar = Add(HUDElement::kTypeProgress);
    for (int interpolator = 0; interpolator <= 14; ++interpolator) {
        HUDAction* action = AddAction();
        AddCommand(action, Action::kInterpolateSize, bar, 10 + interpolator, 50, interpolator, 300);
        AddCommand(action, Action::kInterpolateWidth, bar, 60, interpolator, 300);
        AddCommand(action, Action::kInterpolateHeight, bar, 70, interpolator, 300);
        AddCommand(action, Action::kInterpolateOpacity, bar, 100 + interpolator, interpolator, 300);
        AddCommand(action, Action::kInterpolateProgressValue, bar, interpolator, interpolator, 300);
        AddCommand(action, Action::kInterpolateRotation, bar, interpolator, interpolator, 300);
        for (const auto type : {Action::kInterpolateBackgroundColor, Action::kInterpolateForegroundColor,
                                Action::kInterpolateBorderColor})
            AddCommand(action, type, bar, 0, 255, interpolator, 128, interpolator, 300);
        m_tree.CallAction(action);
        RunFrames(9 * 4 + 1);
        EXPECT_FALSE(action->IsRunning()) << interpolator;
        EXPECT_EQ(bar->GetSize(), Vector2(60 * 0.02f, 70 * 0.02f));
        EXPECT_EQ(bar->GetOpacity(), 100 + interpolator);
        EXPECT_EQ(bar->progressValue, interpolator);
        EXPECT_FLOAT_EQ(bar->rotation, float(interpolator) * Math::kDegreesToRadians);
        EXPECT_EQ(bar->backgroundColor, GFXColor::FromBytes(0, 255, uint8_t(interpolator), 128));
        EXPECT_EQ(bar->foregroundColor, bar->backgroundColor);
        EXPECT_EQ(bar->borderColor, bar->backgroundColor);
    }
    EXPECT_GT(HUDAction::ComputeDeltaFactor(Action::kSpring1, 0, 0.3f, 1), 1) << "Springs overshoot";
}

TEST_F(HUDActionTest, SlowFadesAreEven) {
    m_label->SetOpacity(0);
    AddCommand(m_action, Action::kInterpolateOpacity, m_label, 255, Action::kLinear, 10000);
    m_tree.CallAction(m_action);
    RunFrames(300, 1 / 60.0f);
    EXPECT_NEAR(m_label->GetOpacity(), 127, 1);
}

TEST_F(HUDActionTest, Sleeps) {
    AddCommand(m_action, Action::kSleep, 0);
    AddCommand(m_action, Action::kSleep, 100);
    AddCommand(m_action, Action::kSetVisible, m_label, false);
    m_tree.CallAction(m_action);
    RunFrames(3, 0.04f);
    EXPECT_TRUE(m_label->HasFlag(HUDElement::kVisible));
    m_tree.PauseAllActions(true);
    RunFrames(10);
    m_tree.PauseAllActions(false);
    EXPECT_TRUE(m_label->HasFlag(HUDElement::kVisible));
    RunFrames(1, 0.04f);
    EXPECT_FALSE(m_label->HasFlag(HUDElement::kVisible));
}

TEST_F(HUDActionTest, CallsWithArguments) {
    HUDAction* callee = AddAction();
    AddCommand(callee, Action::kSetLabelText, Action::RuntimeValue(8), Action::RuntimeValue(7));
    AddCommand(callee, Action::kSetActive, m_label, Action::RuntimeValue(9));
    AddCommand(callee, Action::kSetRotation, m_label, Action::RuntimeValue(10));
    Do(Action::kCallAction, callee, false, String("first"), m_label, true, 180, String("too many"));
    EXPECT_EQ(m_label->GetText(), "first");
    EXPECT_TRUE(m_label->HasFlag(HUDElement::kActive));
    EXPECT_FLOAT_EQ(m_label->rotation, Math::kPi);

    // The host calls by tag.
    AddCommand(m_action, Action::kSetLabelText, m_label, Action::kCallArgument0);
    AIVariable text;
    text.SetStringValue("from the host");
    EXPECT_TRUE(m_tree.CallAction("action", &text, 1));
    EXPECT_FALSE(m_tree.CallAction("action", nullptr, 0)) << "It runs";
    EXPECT_FALSE(m_tree.CallAction("missing", nullptr, 0));
    RunFrames(1);
    EXPECT_EQ(m_label->GetText(), "from the host");
}

TEST_F(HUDActionTest, WaitsForWhatItCalls) {
    HUDAction* callee = AddAction();
    AddCommand(callee, Action::kSleep, 150);
    AddCommand(m_action, Action::kCallAction, callee, true, 1);
    AddCommand(m_action, Action::kSetVisible, m_label, false);
    m_tree.CallAction(m_action);
    RunFrames(3);
    EXPECT_FALSE(callee->IsRunning());
    EXPECT_TRUE(m_label->HasFlag(HUDElement::kVisible));
    RunFrames(1);
    EXPECT_FALSE(m_label->HasFlag(HUDElement::kVisible));

    // One that is stopped or goes while somebody waits for it.
    for (const bool destroys : {false, true}) {
        m_label->SetFlag(HUDElement::kVisible, true);
        m_tree.CallAction(m_action);
        RunFrames(1);
        destroys ? m_tree.DestroyAction(callee) : m_tree.StopAction(callee);
        RunFrames(1);
        EXPECT_FALSE(m_label->HasFlag(HUDElement::kVisible));
    }
}

TEST_F(HUDActionTest, ActionsThatCallEachOtherLetTheFrameEnd) {
    HUDElement* pulsing = Add(HUDElement::kTypePicture);
    HUDAction* other = AddAction();
    AddCommand(m_action, Action::kInterpolateOpacity, pulsing, 0, Action::kLinear, 500);
    AddCommand(m_action, Action::kCallAction, other, false);
    AddCommand(other, Action::kInterpolateOpacity, pulsing, 255, Action::kLinear, 500);
    AddCommand(other, Action::kCallAction, m_action, false);
    m_tree.CallAction(m_action);
    RunFrames(10);
    m_tree.DestroyElement(pulsing);
    RunFrames(10);
    EXPECT_TRUE(m_action->IsRunning() || other->IsRunning());
    m_tree.StopAllActions();
    RunFrames(1);
    EXPECT_FALSE(m_action->IsRunning() || other->IsRunning());

    // An action that waits for itself would wait forever.
    HUDAction* self = AddAction();
    AddCommand(self, Action::kCallAction, self, true, Action::RuntimeValue(8), Action::RuntimeValue(7));
    self->PushCallArgument(1.0f);
    self->PushCallArgument(String("second"));
    AddCommand(self, Action::kSetLabelText, m_label, Action::kCallArgument0);
    m_tree.CallAction(self);
    RunFrames(1);
    EXPECT_FALSE(self->IsRunning());
    EXPECT_EQ(m_label->GetText(), "second");
}

TEST_F(HUDActionTest, StopsOthersWithinTheFrame) {
    HUDAction* victims[] = {AddAction(), m_action, AddAction()};
    for (HUDAction* victim : victims) {
        AddCommand(victim, Action::kInterpolateRotation, m_label, 100, Action::kLinear, 100000);
    }
    HUDAction* stopper = AddAction();
    AddCommand(stopper, Action::kStopAction, victims[0]);
    AddCommand(stopper, Action::kStopAction, victims[2]);
    m_tree.CallAction(victims[0]);
    m_tree.CallAction(stopper);
    m_tree.CallAction(victims[2]);
    m_tree.CallAction(victims[1]);
    RunFrames(1, 1);
    EXPECT_NEAR(m_label->rotation * Math::kRadiansToDegrees, 2, 0.1) << "One of the three had no step";
    EXPECT_FALSE(victims[0]->IsRunning() || victims[2]->IsRunning());
    EXPECT_TRUE(victims[1]->IsRunning());
    m_tree.StopAction(victims[1]);
    EXPECT_TRUE(m_tree.CallAction(victims[1]));

    // To stop an action that doesn't run doesn't keep it from starting.
    AddCommand(stopper, Action::kCallAction, victims[0], false);
    m_tree.CallAction(stopper);
    RunFrames(1, 1);
    EXPECT_TRUE(victims[0]->IsRunning());
}

TEST_F(HUDActionTest, TellsAIModels) {
    const auto model = CreateModel("Model", {}, {});
    model->AddHandler("onEvent", "a, b, c, d", false, "",
                      "for _, v in ipairs { a, b, c, d } do trace(type(v)) trace(tostring(v)) end");
    m_user->GetAIController()->AddAIInstance(model);
    Object* object = m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID);
    object->CreateAIController();
    object->GetAIController()->AddAIInstance(model);

    const auto reference = AIVariable::ObjectReference::To(object);
    Do(Action::kSendEventToUser, Action::kCurrentUser, String("Model"), String("onEvent"), 1.5f,
       String("text"), true, m_label);
    m_game->GetMessageManager()->FlushAIMessages();
    EXPECT_EQ(TakeTrace(), "number 1.5 string text boolean true boolean true");
    Do(Action::kSendEventToObject, reference, String("Model"), String("onEvent"), false, 2, Action::Value(),
       Action::kCurrentUserMainObject);
    m_game->GetMessageManager()->FlushAIMessages();
    EXPECT_EQ(TakeTrace(), "boolean false number 2 boolean false boolean false");

    const Handle* handle = Handle::Get(Handle::Create(Handle::kUser, m_user));
    const Action::Value user = Action::GetHandleValue(handle);
    m_game->SetDefaultPlayerID(6);
    Do(Action::kSendEventToUser, user, String("Model"), String("onEvent"), 1, 2, 3, 4);
    m_game->GetMessageManager()->FlushAIMessages();
    EXPECT_EQ(TakeTrace(), "number 1 number 2 number 3 number 4") << "Has met others meanwhile";

    m_game->DestroyRuntimeObject(object->GetID(), false, true);
    Do(Action::kSendEventToObject, reference, String("Model"), String("onEvent"), 1);
    m_game->GetMessageManager()->FlushAIMessages();
    EXPECT_EQ(TakeTrace(), "");
}

TEST_F(HUDActionTest, TakesAnyProgram) {
    EXPECT_FALSE(m_action->PushCommandArgument(1.0f));
    EXPECT_THAT(m_log.Take(),
                ElementsAre(Pair(5, "HUD : Trying to push an argument into a locked action...")));
    EXPECT_TRUE(m_tree.CallAction(m_action));
    RunFrames(1);
    EXPECT_FALSE(m_action->IsRunning()) << "It is empty";

    // Every command with every value in every place, of members that are gone, too.
    HUDElement* gone = Add(HUDElement::kTypeEdit);
    HUDElement* list = Add(HUDElement::kTypeList);
    list->ListAddItem("row");
    const Action::Value values[] = {{},
                                    true,
                                    NAN,
                                    -1e30f,
                                    1e30f,
                                    INFINITY,
                                    String("text"),
                                    HUDLink<HUDElement>(gone),
                                    HUDLink<HUDElement>(list),
                                    HUDLink<HUDAction>(m_action),
                                    HUDLink<HUDTimer>(m_tree.CreateTimer()),
                                    Action::UserReference{77},
                                    AIVariable::ObjectReference{5, 6},
                                    Action::kCurrentUser,
                                    Action::RuntimeValue(0),
                                    Action::RuntimeValue(255)};
    m_tree.DestroyElement(gone);
    uint32_t random = 1;
    for (int round = 0; round < 100; ++round) {
        for (int type = 0; type<256; type += type> 70 ? 50 : 1) {
            HUDAction* action = AddAction();
            action->BeginCommand(Action::CommandType(type));
            for (int i = 0; i < 9; ++i) {
                random = random * 1664525 + 1013904223;
                // Most commands begin with a component.
                action->PushCommandArgument(i == 0 && round % 2 ? values[8]
                                                                : values[(random >> 16) % std::size(values)]);
            }
            m_tree.CallAction(action);
        }
        RunFrames(2);
        m_tree.StopAllActions();
    }
}

}  // namespace Corvane::EngineCore
