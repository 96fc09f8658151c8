#include "EngineCore/HighLevel/Animation/AnimBank.h"

#include "tests/Support/AnimationTest.h"

namespace Corvane::EngineCore {
namespace {

class AnimBankTest : public Testing::AnimationTest {
protected:
    AnimBankTest() {
        for (const char* name : {"Walk", "Run"}) Create<AnimClip>(Resource::kAnimClip, name)->Save();
    }
    Ref<AnimBank> Load(const char* name) { return factory.Get<AnimBank>(Resource::kAnimBank, name); }
    Ref<AnimClip> LoadClip(const char* name) { return factory.Get<AnimClip>(Resource::kAnimClip, name); }
};

TEST_F(AnimBankTest, KeepsClipsByNumber) {
    const Ref<AnimBank> bank = Create<AnimBank>(Resource::kAnimBank, "Hero");
    const Ref<AnimClip> walk = LoadClip("Walk"), run = LoadClip("Run");
    EXPECT_TRUE(bank->SetClip(7, nullptr));
    EXPECT_FALSE(bank->HasBeenModified());
    bank->SetClip(7, walk);
    bank->SetClip(3, run);
    EXPECT_TRUE(bank->HasBeenModified());
    EXPECT_TRUE(bank->Save());
    EXPECT_FALSE(bank->HasBeenModified());

    ResourceRefs refs;
    EXPECT_FALSE(bank->SearchReferencedResources(Resource::kAnimBank, refs, false));
    EXPECT_TRUE(bank->SearchReferencedResources(Resource::kAnimClip, refs, false));
    EXPECT_EQ(refs.GetCount(), 2u);
    EXPECT_EQ(refs[0], (ResourceRef{Resource::kAnimClip, "Run"}));

    bank->SetClip(3, walk);
    EXPECT_EQ(run->GetRefCount(), 1u);
    bank->SetClip(7, nullptr);
    EXPECT_EQ(bank->GetClip(7), nullptr);
    EXPECT_TRUE(bank->Reload());
    EXPECT_EQ(bank->GetClip(3), run);
    EXPECT_EQ(bank->GetClip(7), walk);
}

TEST_F(AnimBankTest, LoadsWhatItFinds) {
    for (const char* name : {"Pack/Walk", "Pack/Run"}) {
        folder.Write(GetPath(Resource::kAnimClip, name), "");
        Create<AnimClip>(Resource::kAnimClip, name)->Save();
    }
    for (const char* name : {"Pack/Old", "Pack/Huge"}) folder.Write(GetPath(Resource::kAnimBank, name), "");
    // Up to version 1, a clip's number was its position.
    WriteFile(Resource::kAnimBank, "Pack/Old", 1, [](File& file) {
        file << 4u << "Walk"
             << ""
             << "Jump"
             << "Run";
    });
    const Ref<AnimBank> bank = Load("Pack/Old");
    ASSERT_TRUE(bank);
    EXPECT_EQ(bank->GetItems().GetCount(), 2u);
    EXPECT_EQ(bank->GetClip(0)->GetName(), "Pack/Walk");
    EXPECT_EQ(bank->GetClip(3)->GetName(), "Pack/Run");

    WriteFile(Resource::kAnimBank, "Pack/Huge", 2, [](File& file) { file << 0xFFFFFFFFu << 5u << "Walk"; });
    EXPECT_FALSE(Load("Pack/Huge"));
}

}  // namespace
}  // namespace Corvane::EngineCore
