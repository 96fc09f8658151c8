#include "EngineCore/HighLevel/HUD/HUDTree.h"

#include <benchmark/benchmark.h>

#include "benchmarks/EngineCore/Kernel/RunningGame.h"

namespace Corvane::EngineCore {

namespace {

constexpr float kFrameTime = 1.0f / 60;

/// A user's interface with windows of ten components each.
class HUDBenchmark {
public:
    explicit HUDBenchmark(uint32_t elementCount = 0) {
        HUDElement* window = nullptr;
        for (uint32_t i = 0; i < elementCount; ++i) {
            const bool isWindow = i % 10 == 0;
            HUDElement* element =
                m_tree->CreateElement(isWindow ? HUDElement::kTypeContainer : HUDElement::kTypeButton);
            element->SetSize({1, 1});
            if (isWindow)
                window = element;
            else
                window->ContainerAddChild(element);
        }
    }

    HUDTree& GetTree() { return *m_tree; }
    /// Moves, turns and fades components for an hour.
    void RunActions(uint32_t count) {
        constexpr HUDAction::CommandType kTypes[] = {
            HUDAction::kInterpolateRotation, HUDAction::kInterpolateWidth, HUDAction::kInterpolateOpacity};
        for (uint32_t i = 0; i < count; ++i) {
            HUDAction* action = m_tree->CreateAction();
            action->BeginCommand(kTypes[i % std::size(kTypes)]);
            action->PushCommandArgument(HUDLink<HUDElement>(m_tree->GetElements().GetAt(i * 7)));
            action->PushCommandArgument(100.0f);
            action->PushCommandArgument(float(HUDAction::kPower2));
            action->PushCommandArgument(3600e3f);
            action->EndCommand();
            m_tree->CallAction(action);
        }
    }

private:
    RunningGame m_game;
    HUDTree* const m_tree = HUDTree::Get(m_game->GetCurrentPlayer());
};

void RunFrameOfInterface(benchmark::State& state) {
    HUDBenchmark test(uint32_t(state.range(0)));
    test.RunActions(uint32_t(state.range(1)));
    for (auto _ : state) test.GetTree().RunOneFrame(kFrameTime);
}
BENCHMARK(RunFrameOfInterface)->Args({1000, 100})->Args({1000, 0})->Args({100000, 0});

/// Without a mouse that moves, too, the component under it is looked for in each frame.
void RouteInput(benchmark::State& state) {
    INPDevice device;
    device.EnableVirtualMouseHandling(true);
    HUDBenchmark test(uint32_t(state.range(0)));
    for (auto _ : state) {
        device.Update();
        test.GetTree().UpdateFromInput();
    }
}
BENCHMARK(RouteInput)->Arg(0)->Arg(1000);

/// Nothing is under the point, so every component is asked.
void FindUnderPoint(benchmark::State& state) {
    HUDBenchmark test;
    HUDTree& tree = test.GetTree();
    const bool isNested = state.range(1);
    HUDElement* window = nullptr;
    for (int64_t i = 0; i < state.range(0); ++i) {
        const bool isWindow = isNested && i % 10 == 0;
        HUDElement* element =
            tree.CreateElement(isWindow ? HUDElement::kTypeContainer : HUDElement::kTypeButton);
        element->SetSize({1, 1});
        element->SetFlag(HUDElement::kAspectInvariant, true);
        if (isWindow)
            window = element;
        else if (isNested)
            window->ContainerAddChild(element);
    }
    for (auto _ : state) benchmark::DoNotOptimize(tree.FindUnderCoordElement({0.9f, 0.9f}));
}
BENCHMARK(FindUnderPoint)->Args({1000, false})->Args({1000, true});

void CreateAndDestroyElements(benchmark::State& state) {
    HUDBenchmark test;
    for (auto _ : state) {
        for (int64_t i = 0; i < state.range(0); ++i) {
            const String tag = String().Format("menu.button%d", int(i));
            test.GetTree().CreateElement(HUDElement::kTypeButton, tag.GetText())->SetZOrder(uint8_t(i));
        }
        test.GetTree().DestroyTemplateInstance("menu");
    }
}
BENCHMARK(CreateAndDestroyElements)->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);

}  // namespace

}  // namespace Corvane::EngineCore
