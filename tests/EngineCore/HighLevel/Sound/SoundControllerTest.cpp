#include "EngineCore/HighLevel/Sound/SoundController.h"

#include "EngineCore/HighLevel/Object/ObjectFactory.h"
#include "tests/Support/SoundTest.h"

namespace Corvane::EngineCore {
namespace {

using Testing::GetLoudness;
using Testing::MakeWav;
using Testing::Tone;

constexpr double kPitch = 441;
// Authors choose any numbers.
constexpr uint32_t kTone = 3, kOther = 0xFFFFFFFF;

class SoundControllerTest : public Testing::SoundTest {
protected:
    SoundControllerTest() {
        SetCreator<SoundBank>(Resource::kSoundBank);
        LoadSound("Tone", MakeWav(Tone(kPitch)));
        LoadSound("Other", MakeWav(Tone(882)));
        File file;
        folder.Write(GetPath(Resource::kSoundBank, "Bank"), "");
        file.OpenForSave((folder / GetPath(Resource::kSoundBank, "Bank")).c_str());
        file << "NcX" << uint8_t(2) << 3u << kTone << "Tone" << 5u << "Missing" << kOther << "Other";
        file.Close();
        object->CreateSoundController();
        sounds = object->GetSoundController();
        sounds->SetSoundBank(factory.Get<SoundBank>(Resource::kSoundBank, "Bank"));
    }

    ObjectFactory objects;
    const Ref<Object> object = Ref<Object>::Adopt(objects.CreateObject(Object::kTypeDummy, 1));
    SoundController* sounds;
};

TEST_F(SoundControllerTest, PlaysEachSoundOnce) {
    for (uint32_t sound : {0u, 5u, 1000000u}) {
        sounds->PlaySound(sound, 1, true);
        EXPECT_FALSE(sounds->IsSoundPlaying(sound));
    }
    sounds->PlaySound(kOther, 0, true);
    sounds->PlaySound(kTone, 1, false);
    sounds->PlaySound(kTone, 1, false);
    EXPECT_NEAR(GetLoudness(ListenLater(0.3), kPitch), 0.5, 0.01);
    EXPECT_GT(sounds->GetSoundPlaybackProgress(kTone), 0.4f);

    sounds->PauseSound(kTone);
    EXPECT_TRUE(sounds->IsSoundPlaying(kTone) && sounds->IsSoundPaused(kTone));
    EXPECT_LT(GetLoudness(ListenLater(0.3), kPitch), 0.001);
    // It goes on, from now on in a loop.
    sounds->PlaySound(kTone, 0.5f, true);
    EXPECT_NEAR(GetLoudness(ListenLater(1.5), kPitch), 0.25, 0.01);
    sounds->SetSoundVolume(kTone, 1);
    EXPECT_NEAR(GetLoudness(ListenLater(0.3), kPitch), 0.5, 0.01);
    sounds->StopSound(kTone);
    EXPECT_FALSE(sounds->IsSoundPlaying(kTone));
    EXPECT_TRUE(sounds->IsSoundPlaying(kOther));

    // One that has ended begins again.
    for (int i = 0; i < 2; ++i) {
        sounds->PlaySound(kTone, 1, false);
        EXPECT_TRUE(sounds->IsSoundPlaying(kTone));
        Listen(1.3);
        EXPECT_FALSE(sounds->IsSoundPlaying(kTone));
    }
    sounds->Reinit();
    EXPECT_FALSE(sounds->IsSoundPlaying(kOther));
    EXPECT_THAT(ListenLater(0.1), testing::Each(0));
}

TEST_F(SoundControllerTest, FadesWithTheDistanceOfItsObject) {
    const auto expectLoudness = [this](double loudness) {
        EXPECT_NEAR(GetLoudness(ListenLater(0.3), kPitch), loudness, 0.01);
    };
    object->GetTransform().SetTranslation({0, 4, 0}, Space::kParent);
    sounds->PlaySound(kTone, 1, true);
    expectLoudness(0.5);
    sounds->EnableDistanceAttenuation(true);
    expectLoudness(0.125);
    sounds->SetAttenuationReferenceDistance(2);
    expectLoudness(0.25);
    sounds->SetAttenuationRolloffFactor(2);
    expectLoudness(0.5 / 3);
    object->GetTransform().SetTranslation({0, 1, 0}, Space::kParent);
    object->Update(false);
    expectLoudness(0.5);
    object->DestroySoundController();
    EXPECT_THAT(ListenLater(0.1), testing::Each(0));
}

TEST_F(SoundControllerTest, SavesItsSettings) {
    sounds->EnableDistanceAttenuation(true);
    sounds->SetAttenuationReferenceDistance(7);
    sounds->SetAttenuationRolloffFactor(0.5f);
    File file;
    file.OpenForSave((folder / "record").c_str());
    sounds->Save(file);
    file.Close();
    const Ref<Object> copy = Ref<Object>::Adopt(objects.CreateObject(object.Get(), 2));
    for (uint8_t version : {41, 42, 43}) {
        const bool isNew = version > 41;
        SoundController loaded(object);
        file.OpenForLoad((folder / "record").c_str());
        EXPECT_TRUE(loaded.Load(file, version));
        EXPECT_EQ(file.GetBytesLeft(), 0u);
        file.Close();
        for (const SoundController* controller : {&loaded, isNew ? copy->GetSoundController() : &loaded}) {
            EXPECT_EQ(controller->GetSoundBank(), sounds->GetSoundBank());
            EXPECT_EQ(controller->IsDistanceAttenuationEnabled(), isNew);
            EXPECT_EQ(controller->GetAttenuationReferenceDistance(), isNew ? 7 : 1);
            EXPECT_EQ(controller->GetAttenuationRolloffFactor(), isNew ? 0.5f : 1);
        }
    }
    ResourceRefs refs;
    EXPECT_TRUE(sounds->SearchReferencedResources(ResourceRef::kEveryType, refs, false));
    EXPECT_EQ(refs.GetCount(), 3u);
    EXPECT_EQ(refs[0], (ResourceRef{Resource::kSoundBank, "Bank"}));
}

}  // namespace
}  // namespace Corvane::EngineCore
