#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/HighLevel/Scene/SceneFactory.h"
#include "EngineCore/HighLevel/Sound/SoundController.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/ScriptTest.h"

namespace Corvane::EngineCore {

namespace {

struct AIScriptAPI_SoundTest : Testing::ScriptTest {
    AIScriptAPI_SoundTest() : ScriptTest(AIScriptAPI_Sound) {}
};
SCRIPT_TESTS(AIScriptAPI_SoundTest);

TEST_P(AIScriptAPI_SoundTest, SetsUpTheSoundsOfAnObject) {
    Object* object = m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID);
    Name("o", object);
    Expect({
        {"sound.play ( o, 0, 1, false, 0 )", ""},
        {"sound.isPlaying ( o, 0 ), sound.getName ( o, 0 )", "false, ''"},
        {"sound.getSpatializationReferenceDistance ( o )", "0"},
    });
    object->CreateSoundController();
    const auto bank = Ref<SoundBank>::Adopt(static_cast<SoundBank*>(
        ResourceFactory::GetInstance()->CreateTemporaryResource(Resource::kSoundBank)));
    const auto sound = Ref<SNDSound>::Adopt(static_cast<SNDSound*>(
        ResourceFactory::GetInstance()->CreatePersistantResource(Resource::kSound, "Bell")));
    bank->SetSound(3, sound);
    object->GetSoundController()->SetSoundBank(bank);
    Expect({
        {"sound.getName ( o, 3 ), sound.getName ( o, 4 )", "'Bell', ''"},
        {"sound.enableSpatialization ( o, true )", ""},
        {"sound.isSpatializationEnabled ( o ), sound.isSpatializationEnabled ( nil )", "true, false"},
        {"sound.setSpatializationRolloffFactor ( o, 2 )", ""},
        {"sound.getSpatializationRolloffFactor ( o ), sound.getSpatializationReferenceDistance ( o )",
         "2, 1"},
        {"sound.getPlaybackProgress ( o, 3 ), sound.isPaused ( o, 3 )", "0, false"},
    });
}

struct AIScriptAPI_MusicTest : Testing::ScriptTest {
    AIScriptAPI_MusicTest() : ScriptTest(AIScriptAPI_Music) {}
};
SCRIPT_TESTS(AIScriptAPI_MusicTest);

TEST_P(AIScriptAPI_MusicTest, DrivesTheMusicOfAScene) {
    const auto scene =
        Ref<Scene>::Adopt(Kernel::GetInstance()->GetSceneFactory()->CreatePersistantScene("Level"));
    Name("s", scene.Get());
    Testing::LogCapture log;
    Expect({
        {"music.playAdditional ( s, '', 1 ), music.playAdditional ( nil, '', 1 )", "true, false"},
        {"music.playAdditional ( s, 'Missing', 1 )", "false"},
        {"music.play ( s, 7, 1 )", ""},
        {"music.setVolume ( s, 0.5, 1 )", ""},
        {"music.getPlaybackProgress ( s ), music.getSpectrumLevel ( s, 100 )", "0, 0"},
        {"music.pause ( s, 1 )", ""},
    });
    EXPECT_EQ(log.Take().back().second, "music.pause : not yet implemented");
}

}  // namespace

}  // namespace Corvane::EngineCore
