#include "EngineCore/HighLevel/HUD/HUDTree.h"

#include <gmock/gmock.h>

#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"
#include "tests/Support/GLTest.h"
#include "tests/Support/HUDTest.h"

namespace Corvane::EngineCore {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

class HUDTreeTest : public Testing::HUDTest {
protected:
    static Ref<Resource> AddRenderMap(const char* name) {
        return Ref<Resource>::Adopt(
            Resource::GetFactory()->CreatePersistantResource(Resource::kRenderMap, name));
    }
};

class HUDViewportTest : public Testing::GLTest {
protected:
    void SetUp() override {
        GLTest::SetUp();
        m_kernel->Init(Kernel::Mode::kRuntime);
        const GFXDevice::Window window = {0, 0, kWidth, kHeight, false, GetWindow()};
        if (!GetWindow() || !GFXDevice::GetInstance()->Init(window)) GTEST_SKIP();
        m_game = Ref<Game>::Adopt(m_kernel->GetGameFactory()->CreateGame("Test"));
    }
    void TearDown() override {
        GLTest::TearDown();
        m_game = nullptr;
        m_kernel->Shutdown();
    }

    Kernel* const m_kernel = Kernel::GetInstance();
    Ref<Game> m_game;
};

}  // namespace

TEST_F(HUDTreeTest, TagsAreUniqueWithinTheirKind) {
    HUDElement* element = m_tree.CreateElement(HUDElement::kTypeLabel, "a");
    EXPECT_TRUE(m_tree.CreateAction("a"));
    EXPECT_TRUE(m_tree.CreateTimer("a"));
    EXPECT_THAT(m_log.Take(), IsEmpty());

    EXPECT_FALSE(m_tree.CreateElement(HUDElement::kTypeLabel, "a"));
    EXPECT_FALSE(m_tree.CreateAction("a"));
    EXPECT_FALSE(m_tree.CreateTimer("a"));
    EXPECT_THAT(m_log.Take(), ElementsAre(Pair(0, "Could not create component : tag 'a' already in use"),
                                          Pair(0, "Could not create action : tag 'a' already in use"),
                                          Pair(0, "Could not create timer : tag 'a' already in use")));
    EXPECT_EQ(m_tree.GetElements().FindByTag("a"), element);

    // An empty tag is one, too.
    EXPECT_EQ(*m_tree.CreateElement(HUDElement::kTypeLabel, "")->GetTag(), "");
    EXPECT_FALSE(m_tree.CreateElement(HUDElement::kTypeLabel)->GetTag());
    EXPECT_TRUE(m_tree.CreateElement(HUDElement::kTypeLabel));

    m_tree.DestroyElement(element);
    EXPECT_FALSE(m_tree.GetElements().FindByTag("a"));
    EXPECT_TRUE(m_tree.CreateElement(HUDElement::kTypeLabel, "a"));
}

TEST_F(HUDTreeTest, LinksNeverReachALaterMember) {
    HUDAction* action = m_tree.CreateAction();
    const HUDLink<HUDAction> link = action;
    EXPECT_EQ(m_tree.Find(link), action);
    m_tree.DestroyAction(link);
    for (int i = 0; i < 100; ++i) EXPECT_TRUE(m_tree.CreateAction());
    EXPECT_FALSE(m_tree.Find(link));
    EXPECT_FALSE(m_tree.CallAction(link));
    m_tree.DestroyAction(link);
    EXPECT_EQ(m_tree.GetActions().GetCount(), 100u);

    // Nor a member of another tree.
    HUDTree& other = *HUDTree::Get(m_game->CreatePlayer(1, true));
    EXPECT_FALSE(other.CallAction(m_tree.GetActions().GetAt(0)));
    other.DestroyAction(m_tree.GetActions().GetAt(0));
    EXPECT_EQ(m_tree.GetActions().GetCount(), 100u);
}

TEST_F(HUDTreeTest, SiblingsStaySorted) {
    for (const char* tag : {"a", "b", "c", "d"}) m_tree.CreateElement(HUDElement::kTypePicture, tag);
    const auto set = [this](const char* tag, uint8_t zOrder) {
        m_tree.GetElements().FindByTag(tag)->SetZOrder(zOrder);
        return GetTags(m_tree.GetTopLevelElements());
    };
    EXPECT_EQ(set("b", 200), "acdb");
    // Equals stay in their order: whoever comes from above ends on top of them, whoever from below beneath.
    EXPECT_EQ(set("d", 50), "dacb");
    EXPECT_EQ(set("b", 50), "dbac");
    EXPECT_EQ(set("d", 127), "bdac");
    EXPECT_EQ(set("c", 127), "bdac");
    m_tree.CreateElement(HUDElement::kTypePicture, "e")->SetZOrder(0);
    EXPECT_EQ(GetTags(m_tree.GetTopLevelElements()), "ebdac");
    m_tree.CreateElement(HUDElement::kTypePicture, "f");
    EXPECT_EQ(set("a", 255), "ebdcfa");
}

TEST_F(HUDTreeTest, ContainersTakeTheirChildrenAlong) {
    HUDElement* container = Add(HUDElement::kTypeContainer, "c");
    HUDElement* inner = Add(HUDElement::kTypeContainer, "i");
    HUDElement* button = Add(HUDElement::kTypeButton, "b");
    EXPECT_TRUE(container->ContainerAddChild(inner));
    EXPECT_TRUE(inner->ContainerAddChild(button));
    EXPECT_FALSE(inner->ContainerAddChild(button));
    EXPECT_FALSE(inner->ContainerAddChild(inner));
    EXPECT_FALSE(inner->ContainerAddChild(container)) << "It would hold itself";
    EXPECT_THAT(m_log.Take(), IsEmpty());
    EXPECT_FALSE(button->ContainerAddChild(container));
    EXPECT_THAT(m_log.Take(),
                ElementsAre(Pair(0, "Trying to add a child to an element that is not a container")));
    EXPECT_EQ(GetTags(m_tree.GetTopLevelElements()), "c");

    // From one container to the other.
    EXPECT_TRUE(container->ContainerAddChild(button));
    EXPECT_EQ(GetTags(container->GetChildren()), "ib");
    EXPECT_TRUE(inner->GetChildren().IsEmpty());
    EXPECT_TRUE(inner->ContainerAddChild(button));

    EXPECT_TRUE(m_tree.SetFocusedElement(button));
    EXPECT_TRUE(m_tree.EnterModalLoop(inner));
    m_tree.DestroyElement(container);
    EXPECT_EQ(m_tree.GetElements().GetCount(), 0u);
    EXPECT_FALSE(m_tree.GetElements().FindByTag("b"));
    EXPECT_FALSE(m_tree.GetFocusedElement());
    EXPECT_TRUE(m_tree.GetTopLevelElements().IsEmpty());
}

TEST_F(HUDTreeTest, DestroysWhatIsNestedDeeply) {
    HUDElement* outer = Add(HUDElement::kTypeContainer);
    for (int i = 1; i < 256; ++i) {
        HUDElement* container = Add(HUDElement::kTypeContainer);
        ASSERT_TRUE(container->ContainerAddChild(outer));
        outer = container;
    }
    m_tree.DestroyElement(outer);
    EXPECT_EQ(m_tree.GetElements().GetCount(), 0u);
}

TEST_F(HUDTreeTest, TheFocusNeedsAComponentThatCanTakeIt) {
    HUDElement* button = Add(HUDElement::kTypeButton);
    HUDElement* edit = Add(HUDElement::kTypeEdit);
    EXPECT_TRUE(m_tree.SetFocusedElement(button));
    EXPECT_FALSE(m_tree.SetFocusedElement(Add(HUDElement::kTypeLabel)));
    EXPECT_EQ(m_tree.GetFocusedElement(), button);

    const std::function<void()> losses[] = {
        [&] { edit->SetFlag(HUDElement::kVisible, false); },
        [&] { edit->SetFlag(HUDElement::kActive, false); },
        [&] {
            edit->SetSize({0, 0});
        },
        [&] { edit->SetOpacity(0); },
        [&] { m_tree.SetFocusedElement(nullptr); },
        [&] { m_tree.DestroyElement(edit); },
    };
    for (const auto& lose : losses) {
        edit->SetFlag(HUDElement::kVisible, true);
        edit->SetFlag(HUDElement::kActive, true);
        EXPECT_TRUE(m_tree.SetFocusedElement(edit));
        lose();
        EXPECT_FALSE(m_tree.GetFocusedElement());
    }
}

TEST_F(HUDTreeTest, AsksForTheVirtualKeyboardOnlyForEdits) {
    m_tree.SetFocusedElement(Add(HUDElement::kTypeEdit));
    EXPECT_FALSE(m_tree.IsVirtualKeyboardNeeded());
    m_game->SetOption(kOptionAutomaticVirtualKeyboard, 1, false);
    EXPECT_TRUE(m_tree.IsVirtualKeyboardNeeded());
    m_tree.SetFocusedElement(Add(HUDElement::kTypeButton));
    EXPECT_FALSE(m_tree.IsVirtualKeyboardNeeded());
}

TEST_F(HUDTreeTest, ModalComponentsAreEnteredOnce) {
    HUDElement* element = Add(HUDElement::kTypeContainer);
    EXPECT_TRUE(m_tree.EnterModalLoop(element));
    EXPECT_FALSE(m_tree.EnterModalLoop(element));
    EXPECT_FALSE(m_tree.EnterModalLoop(nullptr));
    m_tree.LeaveModalLoop(element);
    m_tree.LeaveModalLoop(element);
    EXPECT_TRUE(m_tree.EnterModalLoop(element));
}

TEST_F(HUDTreeTest, TimersTickAtMostOncePerFrame) {
    HUDElement* label = Add(HUDElement::kTypeLabel);
    HUDAction* action = AddAction();
    AddCommand(action, HUDAction::kSetVisible, label, false);
    HUDTimer* timer = m_tree.CreateTimer();
    timer->period = 0.5f;
    timer->action = action;
    const auto hasTicked = [&](float seconds) {
        label->SetFlag(HUDElement::kVisible, true);
        m_tree.RunOneFrame(seconds);
        return !label->HasFlag(HUDElement::kVisible);
    };

    EXPECT_FALSE(hasTicked(1)) << "It has not started";
    timer->Start();
    for (int i = 0; i < 2; ++i) {
        EXPECT_FALSE(hasTicked(0.2f));
        EXPECT_FALSE(hasTicked(0.2f));
        EXPECT_TRUE(hasTicked(0.2f));
    }
    EXPECT_TRUE(hasTicked(3)) << "The time beyond the period is dropped";
    EXPECT_FALSE(hasTicked(0.4f));

    timer->Pause();
    EXPECT_FALSE(hasTicked(1));
    timer->Start();
    EXPECT_TRUE(hasTicked(0.2f)) << "A paused one goes on where it was";
    EXPECT_FALSE(hasTicked(0.4f));
    timer->Stop();
    timer->Start();
    EXPECT_FALSE(hasTicked(0.2f)) << "A stopped one begins anew";

    m_tree.DestroyAction(action);
    EXPECT_FALSE(hasTicked(1));
}

TEST_F(HUDTreeTest, ReportsReferencesToActionsThatAreGone) {
    HUDAction* action = AddAction();
    Add(HUDElement::kTypeLabel);
    HUDElement* button = Add(HUDElement::kTypeButton);
    button->typeAction2 = action;
    button->eventActions[HUDElement::kEventMouseLeave] = action;
    m_tree.CreateTimer()->action = action;
    EXPECT_TRUE(m_tree.CheckValidity());
    m_tree.DestroyAction(action);
    EXPECT_FALSE(m_tree.CheckValidity());
    EXPECT_THAT(m_log.Take(),
                ElementsAre(Pair(1, "Timer 0 is referencing an action that has been destroyed"),
                            Pair(1, "Component 1 is referencing an action that has been destroyed"),
                            Pair(1, "Component 1 is referencing an action that has been destroyed")));
}

TEST_F(HUDTreeTest, ComponentsAreDrawnIntoRenderMaps) {
    const auto map = AddRenderMap("Map"), other = AddRenderMap("Other");
    HUDElement* a = Add(HUDElement::kTypePicture, "a");
    HUDElement* b = Add(HUDElement::kTypeContainer, "b");
    HUDElement* child = Add(HUDElement::kTypePicture, "child");
    b->ContainerAddChild(child);
    const auto getOutputs = [this] {
        std::string outputs = GetTags(m_tree.GetTopLevelElements());
        for (uint32_t i = 0; i < m_tree.GetOffscreenOutputs().GetCount(); ++i) {
            const HUDOutput& output = m_tree.GetOffscreenOutputs().GetValueAt(i);
            outputs += std::string(" ") + output.renderMap->GetName().GetText() + ":" +
                       GetTags(output.topLevelElements);
        }
        return outputs;
    };

    EXPECT_FALSE(m_tree.SetElementOffscreenOutput(child, "Map"));
    EXPECT_FALSE(m_tree.SetElementOffscreenOutput(a, "missing"));
    EXPECT_FALSE(m_tree.SetElementOffscreenOutput(a, ""));
    EXPECT_EQ(getOutputs(), "ab");
    EXPECT_TRUE(m_tree.SetElementOffscreenOutput(b, "Map"));
    EXPECT_TRUE(m_tree.SetElementOffscreenOutput(a, "Map"));
    EXPECT_FALSE(m_tree.SetElementOffscreenOutput(a, "Map"));
    EXPECT_EQ(getOutputs(), " Map:ba");
    EXPECT_TRUE(m_tree.SetElementOffscreenOutput(a, "Other"));
    EXPECT_EQ(getOutputs(), " Map:b Other:a");
    EXPECT_TRUE(m_tree.SetElementOffscreenOutput(a, ""));
    EXPECT_EQ(getOutputs(), "a Map:b");
    EXPECT_TRUE(b->ContainerAddChild(a));
    EXPECT_EQ(getOutputs(), " Map:b");
    m_tree.DestroyElement(b);
    EXPECT_EQ(getOutputs(), "");
}

TEST_F(HUDTreeTest, ResetLeavesNothing) {
    const auto map = AddRenderMap("Map");
    HUDElement* button = Add(HUDElement::kTypeButton, "a");
    HUDAction* action = AddAction("a");
    AddCommand(action, HUDAction::kSleep, 5000);
    m_tree.CreateTimer("a");
    m_tree.SetFocusedElement(button);
    m_tree.EnterModalLoop(button);
    m_tree.defaultOnClickAction = action;
    m_tree.CallAction(action);
    m_tree.SetElementOffscreenOutput(Add(HUDElement::kTypePicture), "Map");
    RunFrames(1);

    m_tree.Reset();
    EXPECT_EQ(
        m_tree.GetElements().GetCount() + m_tree.GetActions().GetCount() + m_tree.GetTimers().GetCount(), 0u);
    EXPECT_FALSE(m_tree.GetFocusedElement());
    EXPECT_FALSE(m_tree.defaultOnClickAction.IsSet());
    RunFrames(1);
    EXPECT_TRUE(m_tree.CreateElement(HUDElement::kTypeButton, "a"));
    EXPECT_TRUE(m_tree.CreateAction("a"));
    EXPECT_TRUE(m_tree.CreateTimer("a"));
}

TEST_F(HUDViewportTest, AspectInvariantComponentsStaySquare) {
    HUDTree& tree = *HUDTree::Get(m_game->CreatePlayer(0, true));
    HUDElement* container = tree.CreateElement(HUDElement::kTypeContainer);
    HUDElement* element = tree.CreateElement(HUDElement::kTypeContainer);
    HUDElement* inner = tree.CreateElement(HUDElement::kTypePicture);
    container->SetSize({2, 0.5f});
    for (HUDElement* square : {element, inner}) {
        square->SetFlag(HUDElement::kAspectInvariant, true);
        square->SetSize({0.5f, 0.5f});
    }
    container->ContainerAddChild(element);
    const auto getAspect = [&tree](const HUDElement* square) {
        const Vector2 size = square->LocalToGlobal({1, 1}) - square->LocalToGlobal({-1, -1});
        return size.x / size.y * tree.GetViewportAspectRatio();
    };

    for (const auto& [rotation, ratio] :
         {std::pair(0, 4 / 3.0f), {90, 0.75f}, {180, 4 / 3.0f}, {-90, 0.75f}}) {
        GFXDevice::GetInstance()->SetViewportRotation(int16_t(rotation));
        tree.RunOneFrame(0);
        EXPECT_FLOAT_EQ(tree.GetViewportAspectRatio(), ratio);
        EXPECT_FLOAT_EQ(tree.GetViewportInverseAspectRatio(), 1 / ratio);
        for (const bool isNested : {false, true}) {
            if (isNested) element->ContainerAddChild(inner);
            EXPECT_FLOAT_EQ(getAspect(element), 1);
            EXPECT_FLOAT_EQ(getAspect(inner), 1);
        }
    }
}

}  // namespace Corvane::EngineCore
