#include "EngineCore/HighLevel/Sound/SceneSoundManager.h"

#include "tests/Support/SoundTest.h"

namespace Corvane::EngineCore {
namespace {

using Testing::GetLoudness;
using Testing::Samples;

constexpr double kFirstPitch = 441, kSecondPitch = 882;

class SceneSoundManagerTest : public Testing::SoundTest {
protected:
    SceneSoundManagerTest() {
        for (const Ref<SNDMusic>& music : {first, second}) manager->AddReferencedMusic(music);
        // At its full volume.
        manager->RunOneFrame(1);
    }
    /// A frame, and how loud the two musics are after it.
    std::pair<double, double> Run(float seconds) {
        manager->RunOneFrame(seconds);
        const Samples samples = ListenLater(0.3);
        EXPECT_LT(Testing::GetSharpestBend(samples), 2000);
        // To the nearest tenth of the full loudness of a tone.
        const auto round = [&](double pitch) { return std::round(GetLoudness(samples, pitch) * 20) / 10; };
        return {round(kFirstPitch), round(kSecondPitch)};
    }
    using Pair = std::pair<double, double>;

    const Ref<SNDMusic> first = LoadMusic("First", Testing::MakeOgg(Testing::Tone(kFirstPitch)));
    const Ref<SNDMusic> second = LoadMusic("Second", Testing::MakeWav(Testing::Tone(kSecondPitch)));
    const std::unique_ptr<SceneSoundManager> manager{new SceneSoundManager};
};

TEST_F(SceneSoundManagerTest, FadesFromOneMusicToTheNext) {
    manager->SetNextMusic(0, 1);
    EXPECT_EQ(Run(0.5f), Pair(0, 0));
    EXPECT_EQ(Run(0.5f), Pair(0.5, 0));
    EXPECT_EQ(Run(0.1f), Pair(1, 0));
    manager->SetNextMusic(1, 1);
    EXPECT_EQ(Run(0.3f), Pair(1, 0));
    EXPECT_EQ(Run(0.1f), Pair(0.7, 0.3));
    // Back again, from where they are.
    manager->SetNextMusic(0, 2);
    EXPECT_EQ(Run(0.4f), Pair(0.6, 0.4));
    EXPECT_EQ(Run(0.2f), Pair(0.8, 0.2));
    manager->SetNextMusic(1, 0);
    EXPECT_EQ(Run(0.1f), Pair(0, 1));
    // There is none of this number.
    manager->SetNextMusic(2, 1);
    EXPECT_EQ(Run(0.4f), Pair(0, 1));
    EXPECT_EQ(Run(0.6f), Pair(0, 0.6));
    EXPECT_EQ(Run(0.1f), Pair(0, 0));

    // What had only come in between is not heard again.
    manager->SetNextMusic(0, 0);
    Run(0.1f);
    for (const uint32_t next : {1, 0, 2}) {
        manager->SetNextMusic(next, 1);
        Run(0.2f);
    }
    EXPECT_EQ(Run(0.1f), Pair(0.8, 0));
    // Nor is what has nearly gone: the louder one gives way, from where it is.
    for (const float seconds : {1.0f, 0.1f}) Run(seconds);
    manager->SetNextMusic(0, 1);
    for (const float seconds : {0.8f, 0.1f}) Run(seconds);
    for (const uint32_t next : {2, 1}) manager->SetNextMusic(next, 1);
    for (const float seconds : {0.5f, 0.3f}) Run(seconds);
    EXPECT_EQ(Run(0.1f), Pair(0.2, 0.8));
    manager->SetNextMusic(2, 1);
    Run(0.4f);
    EXPECT_EQ(Run(0.1f), Pair(0, 0.5));
    manager->SetNextMusic(0, 1);
    Run(0.5f);
    EXPECT_EQ(Run(0.1f), Pair(0.5, 0.2));
}

TEST_F(SceneSoundManagerTest, ChangesTheVolumeOverTime) {
    manager->SetNextMusicAdditional(first, 0);
    EXPECT_EQ(Run(0.1f), Pair(1, 0));
    manager->SetMusicVolume(0, 1);
    EXPECT_EQ(Run(0.5f), Pair(0.5, 0));
    EXPECT_EQ(Run(0.3f), Pair(0.2, 0));
    EXPECT_EQ(Run(0.3f), Pair(0, 0));
    manager->SetMusicVolume(0.4f, 0);
    EXPECT_EQ(Run(0.1f), Pair(0.4, 0));
}

TEST_F(SceneSoundManagerTest, OnlyOneSceneIsHeard) {
    manager->SetNextMusic(0, 0);
    EXPECT_EQ(Run(0.1f), Pair(1, 0));
    const std::unique_ptr<SceneSoundManager> other(new SceneSoundManager);
    ASSERT_TRUE(other->Copy(*manager));
    other->RunOneFrame(1);
    other->SetNextMusic(1, 0);
    other->RunOneFrame(0.1f);
    EXPECT_EQ(Run(0.1f), Pair(0, 1));
    // Its music begins again when it is asked for.
    manager->SetNextMusic(0, 0);
    EXPECT_EQ(Run(0.1f), Pair(1, 0));
    // Until another one begins, it goes on when the scene begins anew.
    manager->Reinit();
    EXPECT_EQ(Run(0.1f), Pair(1, 0));
    other->SetNextMusic(1, 0);
    other->RunOneFrame(0.1f);
    EXPECT_EQ(Run(0.1f), Pair(0, 1));
}

TEST_F(SceneSoundManagerTest, TellsWhatPlays) {
    EXPECT_FALSE(manager->GetCurrentMusic());
    EXPECT_EQ(manager->GetCurrentMusicLength(), 0);
    manager->SetCurrentMusicPlaybackCursor(1);
    manager->SetNextMusic(0, 0);
    EXPECT_EQ(manager->GetNextMusic(), first);
    manager->SetMusicVolume(0.5f, 0);
    manager->RunOneFrame(0.1f);
    EXPECT_EQ(manager->GetCurrentMusic(), first);
    EXPECT_EQ(manager->GetMusicVolume(), 0.5f);
    EXPECT_NEAR(manager->GetCurrentMusicLength(), 1, 0.001);
    manager->SetCurrentMusicPlaybackCursor(0.25f);
    EXPECT_NEAR(manager->GetCurrentMusicPlaybackCursor(), 0.25, 0.001);

    manager->RemoveReferencedMusicAt(2);
    manager->RemoveReferencedMusicAt(0);
    manager->RemoveReferencedMusic(first);
    ASSERT_EQ(manager->GetReferencedMusics().GetCount(), 1u);
    manager->RemoveReferencedMusic(second);
    EXPECT_TRUE(manager->GetReferencedMusics().IsEmpty());
}

TEST_F(SceneSoundManagerTest, SavesItsList) {
    const std::string importedName = Resource::kImportMarker + std::string("Third");
    const Ref<SNDMusic> imported = LoadMusic(importedName.c_str(), Testing::MakeWav(Testing::Tone(300)));
    manager->AddReferencedMusic(imported);
    manager->AddReferencedMusic(first);
    File file;
    file.OpenForSave((folder / "section").c_str());
    manager->Save(file);
    file << "";
    file.Close();
    LoadMusic("Third", Testing::MakeWav(Testing::Tone(300)));

    SceneSoundManager loaded;
    file.OpenForLoad((folder / "section").c_str());
    EXPECT_TRUE(loaded.Load(file, 35));
    ResourceRefs refs;
    EXPECT_FALSE(loaded.SearchReferencedResources(Resource::kSound, refs, false));
    EXPECT_TRUE(loaded.SearchReferencedResources(Resource::kMusic, refs, false));
    ASSERT_EQ(refs.GetCount(), 3u);
    EXPECT_EQ(refs[0], (ResourceRef{Resource::kMusic, "First"}));
    EXPECT_EQ(refs[2], (ResourceRef{Resource::kMusic, "Third"}));
}

}  // namespace
}  // namespace Corvane::EngineCore
