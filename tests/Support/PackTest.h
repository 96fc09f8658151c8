#pragma once

#include <gmock/gmock.h>

#include <sstream>

#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/Game/GameFactory.h"
#include "EngineCore/HighLevel/HUD/HUDTree.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/Kernel/Kernel.h"
#include "EngineCore/LowLevel/Core/Math.h"
#include "Platform/VRNClient.h"
#include "tests/Support/GLTest.h"
#include "tests/Support/TemporaryFolder.h"

namespace Corvane::Testing {

/// Fixture of tests that play a game from its pack.
class PackTest : public GLTest {
protected:
    explicit PackTest(const char* pack) : m_pack(pack) { setenv("CORVANE_HINTS", "1", true); }
    void SetUp() override {
        GLTest::SetUp();
        if (!IsSkipped() && !HasFatalFailure()) Start();
    }
    void TearDown() override {
        VRNClient_Shutdown();
        // What scripts do wrong, or in vain.
        std::istringstream log(m_folder.Read("data/VRNClient.log"));
        for (std::string line; std::getline(log, line);)
            EXPECT_THAT(
                line, ::testing::Not(::testing::ContainsRegex("!!! .*( AI m|HUD action |hud\\.|\\(line )")));
        unsetenv("CORVANE_HINTS");
        GLTest::TearDown();
    }

    void Start() {
        using namespace EngineCore;
        ASSERT_TRUE(VRNClient_Init((m_folder / "data/").c_str()));
        VRNClient_SetGraphicContainer(GetWindow()->GetSDLWindow(), 0, 0, kWidth, kHeight);
        VRNClient_SetInputContainer(GetWindow()->GetSDLWindow(), 0, 0, kWidth, kHeight);
        VRNClient_Pause(true);
        VRNClient_LoadPack(m_pack.c_str(), nullptr, nullptr);
        // From its first frame on, every frame lasts as long, however fast this machine is.
        const GameFactory& games = *Kernel::GetInstance()->GetGameFactory();
        for (int i = 0; i < 100 && !games.GetFirstGame(); ++i) VRNClient_RunOneFrame();
        ASSERT_TRUE(games.GetFirstGame()) << VRNClient_GetError();
        FrameTimer& timer = games.GetFirstGame()->GetFrameTimer();
        timer.SetFrameTimeFactor(1e6f);
        timer.SetMaxFrameTime(1 / kFramesPerSecond);
        Math::SetRandomSeed(1);
        VRNClient_Pause(false);
        for (int i = 0; i < 100 && !GetScene(); ++i) VRNClient_RunOneFrame();
        ASSERT_TRUE(GetScene());
    }
    void Restart() {
        VRNClient_Shutdown();
        Start();
    }
    static void Run(float seconds) {
        for (int i = int(seconds * kFramesPerSecond); i > 0; --i) VRNClient_RunOneFrame();
    }

    static EngineCore::Game& GetGame() {
        return *EngineCore::Kernel::GetInstance()->GetGameFactory()->GetFirstGame();
    }
    static EngineCore::Scene* GetScene() { return GetGame().GetCurrentPlayerScene(); }
    static EngineCore::Object* GetObject(const EngineCore::String& tag) {
        const EngineCore::Ref<EngineCore::Object>* object = GetScene()->GetObjectTags().Get(tag);
        return object ? object->Get() : nullptr;
    }
    static std::string GetText(const char* component) {
        using namespace EngineCore;
        const HUDElement* element =
            HUDTree::Get(GetGame().GetCurrentPlayer())->GetElements().FindByTag(component);
        return element ? element->GetText().GetText() : "no such component";
    }

    static constexpr float kFramesPerSecond = 30;
    const std::string m_pack;
    const TemporaryFolder m_folder;
};

}  // namespace Corvane::Testing
