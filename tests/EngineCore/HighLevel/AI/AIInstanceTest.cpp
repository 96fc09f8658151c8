#include "EngineCore/HighLevel/AI/AIInstance.h"

#include "EngineCore/HighLevel/AI/AIController.h"
#include "tests/Support/AITest.h"

namespace Corvane::EngineCore {

namespace {

/// The instances belong to an object.
class AIInstanceTest : public Testing::AITest {
protected:
    AIInstanceTest()
        : m_object(m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID)),
          m_controller(new AIController(m_object, nullptr)) {}
    ~AIInstanceTest() override {
        m_controller.reset();
        m_object = nullptr;
    }

    Ref<Object> m_object;
    std::unique_ptr<AIController> m_controller;
};

}  // namespace

TEST_F(AIInstanceTest, BeginsWithItsFirstCall) {
    const Ref<AIModel> model = CreateModel("M", {"Idle", "Walk"}, {"onInit", "onActivate", "go"});
    AIInstance* instance = m_controller->AddAIInstance(model);
    EXPECT_FALSE(instance->CallState("Fly"));
    EXPECT_FALSE(instance->IsInitialized());
    EXPECT_TRUE(instance->CallHandler("go"));
    EXPECT_EQ(TakeTrace(), "onInit onActivate Idle_onEnter go");
    EXPECT_FALSE(instance->CallHandler("come"));

    EXPECT_TRUE(instance->CallState("Walk"));
    EXPECT_TRUE(instance->CallState("Walk"));
    EXPECT_EQ(TakeTrace(), "Idle_onLeave Walk_onEnter");
    instance->Reinit();
    EXPECT_TRUE(instance->CallHandler("go"));
    EXPECT_EQ(TakeTrace(), "Walk_onLeave onInit onActivate Idle_onEnter go");
}

TEST_F(AIInstanceTest, WithoutInitialStateItForgetsItsState) {
    const Ref<AIModel> model = CreateModel("M", {}, {"onInit"});
    model->AddState("Idle", "", "", "", "trace('left')");
    AIInstance* instance = m_controller->AddAIInstance(model);
    EXPECT_TRUE(instance->CallState("Idle"));
    EXPECT_EQ(instance->GetCurrentState(), 0);
    instance->Reinit();
    instance->RunOneFrame();
    EXPECT_EQ(instance->GetCurrentState(), -1);
    EXPECT_EQ(TakeTrace(), "onInit onInit");
}

TEST_F(AIInstanceTest, AFailingCallbackStopsTheChangeOfState) {
    const Ref<AIModel> model = CreateModel("M", {"Idle"}, {});
    model->AddState("Stuck", "", "", "", "error('no')");
    model->AddState("Broken", "", "error('no')", "", "");
    AIInstance* instance = m_controller->AddAIInstance(model);
    EXPECT_FALSE(instance->CallState("Broken"));
    EXPECT_EQ(model->GetStates().GetKeyAt(instance->GetCurrentState()), "Broken");
    EXPECT_TRUE(instance->CallState("Stuck"));
    EXPECT_FALSE(instance->CallState("Idle"));
    EXPECT_EQ(model->GetStates().GetKeyAt(instance->GetCurrentState()), "Stuck");
}

TEST_F(AIInstanceTest, RunsNoCodeWithoutAGame) {
    AIInstance* instance = m_controller->AddAIInstance(CreateModel("M", {"Idle"}, {"onInit", "go"}));
    {
        const Kernel::CurrentGame none(nullptr);
        EXPECT_FALSE(instance->CallHandler("go"));
    }
    EXPECT_TRUE(instance->IsInitialized());
    EXPECT_EQ(instance->GetCurrentState(), 0);
    EXPECT_EQ(TakeTrace(), "");
}

TEST_F(AIInstanceTest, RunsItsFrames) {
    const Ref<AIModel> model = CreateModel("M", {"Idle"}, {"onEnterFrame"});
    m_controller->AddAIInstance(model);
    const Ref<AIModel> silent = CreateModel("Silent", {}, {});
    silent->AddHandler("onEnterFrame", "", true, "", "trace('custom')");
    silent->AddState("Idle", "", "trace('silent')", "-- nothing", "");
    silent->SetStateAsInitial(0);
    silent->Optimize();
    m_controller->AddAIInstance(silent);

    m_controller->RunOneFrame(0, nullptr);
    EXPECT_EQ(TakeTrace(), "Idle_onEnter silent");
    m_controller->RunOneFrame(0, nullptr);
    EXPECT_EQ(TakeTrace(), "onEnterFrame Idle_onLoop");
    m_controller->GetAIInstance("M")->Enable(false);
    m_controller->RunOneFrame(0, nullptr);
    EXPECT_EQ(TakeTrace(), "");
    EXPECT_TRUE(m_controller->GetAIInstance("M")->CallHandler("onEnterFrame"));
}

TEST_F(AIInstanceTest, FollowsTheActivationOfItsObject) {
    m_controller->AddAIInstance(CreateModel("M", {}, {"onInit", "onActivate", "onDeactivate"}));
    m_controller->OnObjectDeactivate();
    m_controller->OnObjectActivate();
    EXPECT_EQ(TakeTrace(), "onInit onActivate");
    m_controller->OnObjectDeactivate();
    m_controller->OnObjectActivate();
    EXPECT_EQ(TakeTrace(), "onDeactivate onActivate");
}

TEST_F(AIInstanceTest, VariablesOutliveTheLuaState) {
    const Ref<AIModel> model = CreateModel("AI/M", {}, {});
    model->AddVariable("nCount", AIVariable::kNumber);
    model->SetVariableNumberInitValue(0, 5);
    model->AddHandler("go", "", true, "", "this.nCount ( this.nCount ( ) + 1 ) trace ( this.nCount ( ) )");
    AIInstance* instance = m_controller->AddAIInstance(model);
    instance->CallHandler("go");
    m_game->GetAIStack()->Reinit();
    PublishFunctions();
    instance->CallHandler("go");
    EXPECT_EQ(TakeTrace(), "6 7");
    EXPECT_EQ(instance->GetVariable("nCount")->GetNumberValue(), 7);
    EXPECT_EQ(instance->GetVariable("nSize"), nullptr);
    instance->Reinit();
    instance->CallHandler("go");
    EXPECT_EQ(TakeTrace(), "6");
}

TEST_F(AIInstanceTest, MayHaveFirstValuesOfItsOwn) {
    const Ref<AIModel> model = CreateModel("M", {}, {});
    model->AddVariable("speed", AIVariable::kNumber);
    AIInstance* instance = m_controller->AddAIInstance(model);
    AIVariable value;
    value.SetType(AIVariable::kNumber);
    for (const float speed : {5.f, 9.f}) {
        value.SetNumberValue(speed);
        EXPECT_TRUE(instance->SetInitialValue("speed", value));
        EXPECT_EQ(instance->GetVariable("speed")->GetNumberValue(), speed);
    }
    EXPECT_FALSE(instance->SetInitialValue("size", value));

    AIController copy(m_object, nullptr);
    copy.Copy(*m_controller);
    copy.Reinit();
    EXPECT_EQ(copy.GetAIInstance("M")->GetVariable("speed")->GetNumberValue(), 9);
}

TEST_F(AIInstanceTest, HandlesLiveUntilTheOutermostCallReturns) {
    AIInstance* inner = m_controller->AddAIInstance(CreateModel("Inner", {}, {}));
    inner->GetModel()->AddHandler("go", "", true, "", "this.getObject ( ) act ( )");
    AIInstance* outer = m_controller->AddAIInstance(CreateModel("Outer", {}, {}));
    outer->GetModel()->AddHandler("go", "", true, "", "this.getObject ( ) act ( ) trace ( this.name ( ) )");
    outer->GetModel()->AddVariable("name", AIVariable::kString);
    m_act = [&] {
        EXPECT_EQ(AIInstance::GetRunningInstance(), outer);
        m_act = [&] { EXPECT_EQ(AIInstance::GetRunningInstance(), inner); };
        EXPECT_TRUE(inner->CallHandler("go"));
        EXPECT_EQ(AIInstance::GetRunningInstance(), outer);
        EXPECT_EQ(Handle::Get(1)->target, m_object);
        EXPECT_EQ(Handle::Get(2)->target, m_object);
    };
    EXPECT_TRUE(outer->CallHandler("go"));
    EXPECT_EQ(AIInstance::GetRunningInstance(), nullptr);
    EXPECT_EQ(Handle::Get(1), nullptr);
}

TEST_F(AIInstanceTest, MayRemoveItself) {
    const Ref<AIModel> model = CreateModel("M", {"Idle"}, {"onActivate"});
    model->AddVariable("nCount", AIVariable::kNumber);
    // The rest of the code runs as ever; what would follow it doesn't.
    model->AddHandler("onInit", "", false, "",
                      "act ( ) this.nCount ( 3 ) trace ( this.nCount ( ) ) "
                      "trace ( this.getObject ( ) )");
    m_controller->AddAIInstance(model);
    m_controller->AddAIInstance(CreateModel("Next", {"Next"}, {}));
    m_act = [&] { m_controller->RemoveAIInstance(model); };
    m_controller->RunOneFrame(0, nullptr);
    EXPECT_EQ(TakeTrace(), "3 userdata Next_onEnter");
    EXPECT_EQ(m_controller->GetAIInstances().GetCount(), 1u);

    m_controller->AddAIInstance(model);
    m_act = [&] {
        m_controller->RemoveAIInstance(model);
        m_controller.reset();
    };
    m_controller->RunOneFrame(0, nullptr);
    EXPECT_EQ(TakeTrace(), "Next_onLoop 3 nil");
}

}  // namespace Corvane::EngineCore
