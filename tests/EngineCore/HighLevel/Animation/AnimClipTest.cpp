#include "EngineCore/HighLevel/Animation/AnimClip.h"

#include "EngineCore/LowLevel/Core/Crc32.h"
#include "tests/Support/AnimationTest.h"

namespace Corvane::EngineCore {
namespace {

using testing::Contains;
using testing::HasSubstr;
using Testing::IsNear;
using testing::Pair;

class AnimClipTest : public Testing::AnimationTest {
protected:
    Ref<AnimClip> Load(const char* name) { return factory.Get<AnimClip>(Resource::kAnimClip, name); }

    /// A channel with a translation of 3 keys, as the versions up to the newest stored it.
    static void WriteChannel(File& file, uint8_t version, const char* name) {
        if (version >= 2) file << Crc32::Compute(name);
        if (version != 2) file << name;
        file.BeginWriteSection();
        file << 1u << AnimChannel::kTranslation;
        file.BeginWriteSection();
        file << AnimCurve::kVector3 << 3 * (version >= 4 ? 16u : 14u);
        for (uint16_t frame : {10, 20, 50}) {
            if (version >= 4)
                file << uint32_t(frame);
            else
                file << frame;
            file << Vector3(frame, 0, 0);
        }
        file.EndWriteSection();
        file.EndWriteSection();
    }
};

TEST_F(AnimClipTest, LoadsEveryVersionAndSavesTheNewest) {
    for (uint8_t version : {0, 1, 2, 3, 4}) {
        SCOPED_TRACE(int(version));
        WriteFile(Resource::kAnimClip, "Walk", version, [version](File& file) {
            file << 2u;
            WriteChannel(file, version, "Hips");
            WriteChannel(file, version, "Spine");
        });
        const std::string original = folder.Read(GetPath(Resource::kAnimClip, "Walk"));
        const Ref<AnimClip> clip = Load("Walk");
        ASSERT_TRUE(clip);
        EXPECT_EQ(clip->GetFirstKeyFrame(), 10u);
        EXPECT_EQ(clip->GetLastKeyFrame(), 50u);
        EXPECT_EQ(clip->ComputeSystemMemoryUsed(), 2 * 3 * 16u);
        const AnimChannel* channel = clip->GetChannel(Crc32::Compute("Spine"));
        ASSERT_TRUE(channel && channel->GetTrack(AnimChannel::kTranslation));
        EXPECT_EQ(channel->GetName(), version == 2 ? "" : "Spine");
        Vector3 value;
        EXPECT_TRUE(channel->GetTrack(AnimChannel::kTranslation)->Evaluate(35, value));
        EXPECT_TRUE(IsNear(value, {35, 0, 0}));

        EXPECT_TRUE(clip->Save());
        if (version == 4) {
            EXPECT_EQ(folder.Read(GetPath(Resource::kAnimClip, "Walk")).size(), original.size());
        }
        EXPECT_TRUE(clip->Reload());
        EXPECT_EQ(clip->GetChannels().GetCount(), 2u);
        EXPECT_EQ(clip->GetLastKeyFrame(), 50u);
    }
}

TEST_F(AnimClipTest, RangeSpansAllTracks) {
    const auto clip = Create<AnimClip>(Resource::kAnimClip, "Wave");
    EXPECT_EQ(clip->GetFirstKeyFrame(), 0u);
    EXPECT_EQ(clip->GetLastKeyFrame(), 0u);
    EXPECT_TRUE(clip->AddKey("Hand", AnimChannel::kRotation, 10, Quaternion()));
    EXPECT_TRUE(clip->AddKey("Arm", AnimChannel::kTranslation, 5, Vector3()));
    EXPECT_TRUE(clip->AddKey("Hand", AnimChannel::kTranslation, 40, Vector3()));
    EXPECT_TRUE(clip->AddKey("Hand", AnimChannel::kRotation, 50, Quaternion()));
    EXPECT_FALSE(clip->AddKey("Hand", AnimChannel::kRotation, 60, Vector3()));
    EXPECT_EQ(clip->GetChannels().GetCount(), 2u);
    EXPECT_EQ(clip->GetFirstKeyFrame(), 5u);
    EXPECT_EQ(clip->GetLastKeyFrame(), 50u);
}

TEST_F(AnimClipTest, ChannelsCanBeEdited) {
    const auto clip = Create<AnimClip>(Resource::kAnimClip, "Wave");
    const uint32_t hand = Crc32::Compute("Hand"), paw = Crc32::Compute("Paw");
    for (uint32_t frame = 0; frame < 10; ++frame) {
        for (AnimChannel::TrackType track : {AnimChannel::kTranslation, AnimChannel::kScale})
            clip->AddKey("Hand", track, frame, Vector3(1, 1, 1));
    }
    clip->AddKey("Arm", AnimChannel::kRotation, 20, Quaternion());
    EXPECT_FALSE(clip->ChangeChannelName(hand, "Arm"));
    EXPECT_FALSE(clip->ChangeChannelName(paw, "Foot"));
    EXPECT_TRUE(clip->ChangeChannelName(hand, "Paw"));
    EXPECT_FALSE(clip->GetChannel(hand));
    ASSERT_TRUE(clip->GetChannel(paw));
    EXPECT_EQ(clip->GetChannel(paw)->GetName(), "Paw");

    clip->Scale(3);
    clip->Optimize();
    Vector3 place, scale;
    EXPECT_TRUE(clip->GetChannel(paw)->GetTrack(AnimChannel::kTranslation)->Evaluate(5, place));
    EXPECT_TRUE(clip->GetChannel(paw)->GetTrack(AnimChannel::kScale)->Evaluate(5, scale));
    EXPECT_EQ(place, Vector3(3, 3, 3));
    EXPECT_EQ(scale, Vector3(1, 1, 1));
    EXPECT_EQ(clip->GetChannel(paw)->GetTrack(AnimChannel::kScale)->GetKeyCount(), 2u);

    clip->RemoveChannel(Crc32::Compute("Arm"));
    EXPECT_EQ(clip->GetLastKeyFrame(), 9u);
    clip->GetChannel(paw)->RemoveAllTracks();
    clip->OnChannelsChanged();
    EXPECT_FALSE(clip->GetChannel(paw)->GetTrack(AnimChannel::kScale));
    EXPECT_EQ(clip->GetLastKeyFrame(), 0u);
    clip->RemoveAllChannels();
    EXPECT_EQ(clip->GetLastKeyFrame(), 0u);
    EXPECT_TRUE(clip->AddKey("Hand", AnimChannel::kTranslation, 0, Vector3()));
}

TEST_F(AnimClipTest, SurvivesDamagedFiles) {
    WriteFile(Resource::kAnimClip, "Twice", 4, [](File& file) {
        file << 2u;
        WriteChannel(file, 4, "Hips");
        WriteChannel(file, 4, "Hips");
    });
    EXPECT_FALSE(Load("Twice"));
    EXPECT_THAT(log.Take(), Contains(Pair(Log::kLoadSave, HasSubstr("two channels"))));

    // Bytes that are wrong change the animation, or spoil it, but nothing else.
    const std::string file = folder.Read(GetPath(Resource::kAnimClip, "Twice"));
    for (size_t i = 0; i < file.size(); ++i) {
        std::string damaged = file;
        damaged[i] = char(0xFF);
        folder.Write(GetPath(Resource::kAnimClip, "Damaged"), damaged);
        folder.Write(GetPath(Resource::kAnimClip, "Cut"), file.substr(0, i));
        EXPECT_FALSE(Load("Cut")) << i;
        const Ref<AnimClip> clip = Load("Damaged");
        if (!clip) continue;
        for (const AnimChannel& channel : clip->GetChannels().GetValues()) {
            for (const AnimCurve& track : channel.GetTracks().GetValues()) {
                Vector3 value;
                for (float time : {-1.0f, 10.0f, 30.0f, 1e10f}) track.Evaluate(time, value);
            }
        }
    }
}

}  // namespace
}  // namespace Corvane::EngineCore
