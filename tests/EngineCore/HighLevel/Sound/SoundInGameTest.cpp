#include "EngineCore/HighLevel/HUD/HUDTree.h"
#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"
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
        m_folder.Write("Resources/Sounds/Click.snd", MakeWav(Tone(kClick), 22050, 1, 0.4));
        EXPECT_TRUE(m_game->Run());
        m_game->SetCurrentPlayerScene(m_scene);
    }
    ~SoundInGameTest() override { Shutdown(); }

    Ref<SoundBank> CreateBank(const char* sound) {
        Ref<SoundBank> bank = SoundBank::Create();
        bank->SetSound(0, Resource::GetFactory()->Get<SNDSound>(Resource::kSound, sound));
        return bank;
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
    // Who follows the car hears it as before, even while the picture of that takes its time.
    for (Object* object : {car, camera}) object->GetTransform().Translate({0, 0, 100}, Space::kParent);
    m_game->RunOneFrame();
    EXPECT_NEAR(GetLoudness(ListenLater(0.2), kEngine), 0.25, 0.02);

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

TEST_F(SoundInGameTest, AQuietGameStaysQuietWhenItBeginsAnew) {
    m_game->SetOption(kOptionAudioMasterVolume, 51, true);
    m_game->Stop();
    m_game->Reset();
    m_game->Run();
    HUDTree* tree = HUDTree::Get(m_game->GetCurrentPlayer());
    tree->SetSoundBank(CreateBank("Engine"));
    tree->PlaySound(0, 1, true);
    ExpectLoudness(0, 0.1, 0);
}

TEST_F(SoundInGameTest, ScriptsChangeHowASoundGoesOn) {
    m_game->GetAIStack()->RegisterScriptAPIPackage(&AIScriptAPI_Sound);
    Object* car = Add(Object::kTypeDummy);
    car->CreateSoundController();
    car->GetSoundController()->SetSoundBank(CreateBank("Engine"));
    const Ref<AIModel> model = CreateModel("Driver", {}, {});
    model->AddHandler("drive", "", true, "", R"(
        local car = this.getObject ( )
        sound.play ( car, 0, 1, true, 0 )
        sound.setPitch ( car, 0, 2 )
        sound.setPlaybackProgress ( car, 0, 0.25 )
        trace ( sound.getPlaybackProgress ( car, 0 ) ))");
    AddAI(car, model);
    car->GetAIController()->GetAIInstance("Driver")->CallHandler("drive");
    EXPECT_EQ(TakeTrace(), "0.25");
    EXPECT_NEAR(GetLoudness(ListenLater(0.3), 2 * kEngine), 0.5, 0.01);
}

TEST_F(SoundInGameTest, AGameHearsTheMicrophoneAndPlaysItsRecording) {
    const auto runOneFrame = [] { Kernel::GetInstance()->RunOneFrame(); };
    Kernel::GetInstance()->GetHostServices().createCacheFile = [this](const String& name,
                                                                      const Buffer& file) {
        return file.DumpToFile((m_folder / name.GetText()).c_str());
    };
    for (const ScriptPackage* package :
         {&AIScriptAPI_Application, &AIScriptAPI_Microphone, &AIScriptAPI_Music, &AIScriptAPI_Table})
        m_game->GetAIStack()->RegisterScriptAPIPackage(package);
    const Ref<AIModel> model = CreateModel("Parrot", {}, {});
    model->AddVariable("tSpectrum", AIVariable::kTable);
    model->AddHandler("listen", "", true, "", R"(
        trace ( tostring ( microphone.enable ( true ) ) )
        trace ( tostring ( microphone.enableSpectrumAnalyzer ( true ) ) )
        trace ( tostring ( microphone.startRecordingAsMusic ( "Word" ) ) )
        microphone.setSpectrumWidth ( 16 ))");
    model->AddHandler("look", "", true, "", R"(
        local levels, loudest = this.tSpectrum ( ), 0
        table.empty ( levels )
        microphone.getSpectrumLevels ( levels )
        for i = 1, table.getSize ( levels ) - 1 do
            if table.getAt ( levels, i ) > table.getAt ( levels, loudest ) then loudest = i end
        end
        trace ( table.getSize ( levels ) ) trace ( loudest ) trace ( tostring ( microphone.getActivityLevel ( ) > 0.4 ) ))");
    model->AddHandler("speak", "", true, "", R"(
        microphone.stopRecording ( )
        microphone.enable ( false )
        trace ( tostring ( music.playAdditional ( application.getCurrentUserScene ( ), "Word", 0 ) ) ))");
    AIController* controller = m_game->GetCurrentPlayer()->GetAIController();
    controller->AddAIInstance(model);
    const auto call = [&](const char* handler) {
        controller->GetAIInstance("Parrot")->CallHandler(handler);
        return TakeTrace();
    };

    // The second recording takes the place of the first, which still plays.
    for (const auto& [pitch, level] : {std::pair(500.0, "0"), std::pair(1200.0, "2")}) {
        SetMicrophone(Tone(pitch), 11025, 3);
        EXPECT_EQ(call("listen"), "true true true");
        WaitForMicrophone(true, runOneFrame);
        EXPECT_EQ(call("look"), std::string("16 ") + level + " true");
        WaitForMicrophone(false, runOneFrame);
        EXPECT_EQ(call("speak"), "true");
        runOneFrame();
        Listen(0.5);
        // As loud as can be.
        EXPECT_GT(GetLoudness(Listen(0.5), pitch), 0.9);
    }
}

TEST_F(SoundInGameTest, ALongRecordingCanBeSentAtOnce) {
    Kernel::HostServices& services = Kernel::GetInstance()->GetHostServices();
    String recorded;
    services.createCacheFile = [&](const String& name, const Buffer&) { return recorded = name, true; };
    services.sendCacheFile = [&](const String& name, const String&) { return name == recorded; };
    // Long enough for the thread.
    SetMicrophone(Tone(441), 44100, 24);
    setenv("SDL_DISKAUDIODELAY", "1", 1);
    SNDDevice& device = *SNDDevice::GetInstance();
    device.SetAudioCaptureFrequency(44100);
    ASSERT_TRUE(device.EnableAudioCapture(true) && device.StartRecordingAsMusic("Speech"));
    for (const bool isLoud : {true, false}) WaitForMicrophone(isLoud, [&] { device.Update(); });
    device.StopRecording();
    EXPECT_TRUE(Kernel::GetInstance()->SendCacheFile("Speech.mus", "http://h/"));
}

}  // namespace
}  // namespace Corvane::EngineCore
