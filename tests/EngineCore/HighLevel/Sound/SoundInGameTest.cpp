#include "EngineCore/HighLevel/HUD/HUDTree.h"
#include "EngineCore/HighLevel/Sound/SceneSoundManager.h"
#include "EngineCore/HighLevel/Sound/SoundController.h"
#include "tests/Support/SceneTest.h"
#include "tests/Support/SoundTest.h"

namespace Corvane::EngineCore {
namespace {

using Testing::GetLoudness;
using Testing::MakeOgg;
using Testing::MakeWav;
using Testing::Tone;

constexpr double kMusic = 441, kEngine = 882, kClick = 1764;

/// Before the kernel starts.
struct WithSoundDevice {
    WithSoundDevice() { Kernel::SetDeviceCreator(Kernel::kSoundDevice, SNDDevice::Create); }
    ~WithSoundDevice() { Kernel::SetDeviceCreator(Kernel::kSoundDevice, nullptr); }
};

class SoundInGameTest : WithSoundDevice, protected Testing::SoundOutput, public Testing::SceneTest {
protected:
    SoundInGameTest() {
        EXPECT_TRUE(SNDDevice::GetInstance()->Init());
        m_folder.Write("Resources/Musics/Theme.mus", MakeOgg(Tone(kMusic)));
        m_folder.Write("Resources/Sounds/Engine.snd", MakeWav(Tone(kEngine)));
        m_folder.Write("Resources/Sounds/Click.snd", MakeWav(Tone(kClick), 22050, 1, 0.25));
        EXPECT_TRUE(m_game->Run());
        m_game->SetCurrentPlayerScene(m_scene);
    }
    ~SoundInGameTest() override { Shutdown(); }

    Ref<SoundBank> CreateBank(const char* sound) {
        SoundBank* bank = nullptr;
        SoundBank::Create(&bank);
        bank->SetSound(0, Resource::GetFactory()->Get<SNDSound>(Resource::kSound, sound));
        return Ref<SoundBank>::Adopt(bank);
    }
    /// How loud music, engine and click are after a frame.
    void ExpectLoudness(double music, double engine, double click) {
        Kernel::GetInstance()->RunOneFrame();
        Listen(0.25);
        const Testing::Samples samples = Listen(0.2);
        EXPECT_NEAR(GetLoudness(samples, kMusic), music, 0.02);
        EXPECT_NEAR(GetLoudness(samples, kEngine), engine, 0.02);
        EXPECT_EQ(GetLoudness(samples, kClick) > 0.05, click > 0);
    }
};

TEST_F(SoundInGameTest, MusicInterfaceAndObjectsAreHeardTogether) {
    Object* camera = Add(Object::kTypeCamera);
    m_game->GetCurrentPlayer()->SetMainCamera(camera);
    Object* car = Add(Object::kTypeDummy, {0, 0, 4});
    car->CreateSoundController();
    car->GetSoundController()->SetSoundBank(CreateBank("Engine"));
    car->GetSoundController()->EnableDistanceAttenuation(true);
    car->GetSoundController()->PlaySound(0, 0.5f, true);
    ExpectLoudness(0, 0.25 / 4, 0);
    camera->GetTransform().SetTranslation({0, 0, 3}, Space::kParent);
    ExpectLoudness(0, 0.25, 0);

    auto* musics = static_cast<SceneSoundManager*>(m_scene->GetPart(ScenePart::kSound));
    musics->SetMusicVolume(0.5f, 0);
    musics->SetNextMusicAdditional(Resource::GetFactory()->Get<SNDMusic>(Resource::kMusic, "Theme"), 0);
    ExpectLoudness(0.25, 0.25, 0);

    HUDTree* tree = HUDTree::Get(m_game->GetCurrentPlayer());
    tree->SetSoundBank(CreateBank("Click"));
    HUDAction* action = tree->CreateAction();
    action->BeginCommand(HUDAction::kPlaySound);
    action->PushCommandArgument(0.0f);
    action->PushCommandArgument(127.5f);
    action->EndCommand();
    tree->CallAction(action);
    ExpectLoudness(0.25, 0.25, 0.25);
    ExpectLoudness(0.25, 0.25, 0);

    // Sounds go with their objects.
    m_scene->RemoveObject(car, true);
    ExpectLoudness(0.25, 0, 0);
    tree->PlaySound(0, 1, true);
    tree->Reset();
    EXPECT_FALSE(tree->IsSoundPlaying(0));
    m_game->Reset();
    ExpectLoudness(0, 0, 0);
}

}  // namespace
}  // namespace Corvane::EngineCore
