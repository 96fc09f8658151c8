#include "EngineCore/HighLevel/Animation/AnimController.h"
#include "tests/Support/ScriptTest.h"

namespace Corvane::EngineCore {

namespace {

/// An object whose bank has the clips 0, "Walk", and 3, "Jump".
class AIScriptAPI_AnimationTest : public Testing::ScriptTest {
protected:
    AIScriptAPI_AnimationTest() : ScriptTest(AIScriptAPI_Animation) {
        m_object = m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID);
        Name("object", m_object.Get());
        const auto bank = Create<AnimBank>(Resource::kAnimBank, "Bank");
        bank->SetClip(0, CreateClip("Walk", 10, 20));
        bank->SetClip(3, CreateClip("Jump", 30, 50));
        m_object->CreateAnimController();
        m_object->GetAnimController()->SetAnimBank(bank);
    }

    template <typename T>
    static Ref<T> Create(Resource::Type type, const char* name) {
        return Ref<T>::Adopt(static_cast<T*>(Resource::GetFactory()->CreatePersistantResource(type, name)));
    }
    static Ref<AnimClip> CreateClip(const char* name, uint32_t first, uint32_t last) {
        const auto clip = Create<AnimClip>(Resource::kAnimClip, name);
        for (uint32_t frame : {first, last}) clip->AddKey("x", AnimChannel::kTranslation, frame, Vector3());
        return clip;
    }

    Ref<Object> m_object;
};
SCRIPT_TESTS(AIScriptAPI_AnimationTest);

TEST_P(AIScriptAPI_AnimationTest, LayersPlayClips) {
    Expect({
        {"animation.getClipName ( object, 3 ), animation.getClipName ( object, 1 )", "'Jump', ''"},
        {"animation.getClipKeyFrameRangeMin ( object, 3 ), animation.getClipKeyFrameRangeMax ( object, 3 )",
         "30, 50"},
        {"animation.getClipKeyFrameRangeMax ( object, 2 )", "0"},

        {"animation.setCurrentClip ( object, 1, 256 + 3 )", ""},
        {"animation.getCurrentClip ( object, 1 )", GetParam() == Testing::ScriptSide::kLua ? "3" : "259"},
        {"animation.setCurrentClip ( object, 1, 3 )", ""},
        {"animation.getCurrentClip ( object, 1 ), animation.getPlaybackCursor ( object, 1 )", "3, 30"},
        {"animation.getPlaybackKeyFrameBegin ( object, 1 ), animation.getPlaybackKeyFrameEnd ( object, 1 )",
         "30, 50"},
        {"animation.setPlaybackKeyFrameBegin ( object, 1, 35 )", ""},
        {"animation.setPlaybackKeyFrameEnd ( object, 1, 45 )", ""},
        // It plays already.
        {"animation.changeClip ( object, 1, 3 )", ""},
        {"animation.getPlaybackKeyFrameBegin ( object, 1 ), animation.getPlaybackCursor ( object, 1 )",
         "35, 35"},
        {"animation.setPlaybackCursor ( object, 1, 99.5 )", ""},
        {"animation.matchPlaybackCursor ( object, 0, 1 )", ""},
        {"animation.matchPlaybackCursor ( object, 0, 8 )", ""},
        {"animation.getPlaybackCursor ( object, 0 )", "99.5"},

        {"animation.setPlaybackLevel ( object, 1, 1.5 )", ""},
        {"animation.setPlaybackSpeed ( object, 1, -3 )", ""},
        {"animation.setSkeletonScale ( object, 1, 2 )", ""},
        {"animation.setPlaybackMode ( object, 1, animation.kPlaybackModeLoopMirrored )", ""},
        {"animation.setPlaybackIgnoreNotAnimatedChannels ( object, 1, false )", ""},
        {"animation.setPlaybackIgnoreIfCursorOutOfRange ( object, 1, nil )", ""},
        {"animation.getPlaybackLevel ( object, 1 ), animation.getPlaybackSpeed ( object, 1 )", "1, -3"},
        {"animation.getSkeletonScale ( object, 1 ), animation.getPlaybackMode ( object, 1 )", "2, 4"},
        {"animation.getPlaybackIgnoreNotAnimatedChannels ( object, 1 )", "false"},
        {"animation.getPlaybackIgnoreIfCursorOutOfRange ( object, 1 )", "false"},
        {"animation.getPlaybackIgnoreIfCursorOutOfRange ( object, 0 )", "true"},

        {"animation.setObjectChannel ( object, 'Root' )", ""},
    });
    EXPECT_EQ(m_object->GetAnimController()->GetObjectChannel(), "Root");
}

TEST_P(AIScriptAPI_AnimationTest, WithoutALayer) {
    Expect({
        {"animation.setPlaybackSpeed ( object, 8, 5 )", ""},
        {"animation.getPlaybackSpeed ( object, 8 ), animation.getSkeletonScale ( object, 8 )", "0, 1"},
        // 256 is layer 0.
        {"animation.getPlaybackSpeed ( object, 256 )", "60"},
    });
    m_object->DestroyAnimController();
    Expect({
        {"animation.setCurrentClip ( object, 0, 1 )", ""},
        {"animation.getPlaybackSpeed ( object, 0 ), animation.getSkeletonScale ( object, 0 )", "0, 1"},
        {"animation.getPlaybackIgnoreNotAnimatedChannels ( object, 0 )", "false"},
        {"animation.getClipName ( object, 0 )", "''"},
    });
}

/// Numbers that scripts set by mistake must not harm the frames that follow.
TEST_P(AIScriptAPI_AnimationTest, FramesGoOnWithAnyNumber) {
    for (const char* number : {"0 / 0", "1 / 0", "-1 / 0", "1e30", "-1e30", "4294967295"}) {
        for (const char* function : {"setPlaybackSpeed", "setPlaybackCursor", "setPlaybackKeyFrameBegin",
                                     "setPlaybackKeyFrameEnd", "setSkeletonScale", "setPlaybackMode"}) {
            for (int mode = 0; mode < 5; ++mode) {
                Expect({{"animation.setPlaybackMode ( object, 0, " + std::to_string(mode) + " )", ""},
                        {std::string("animation.") + function + " ( object, 0, " + number + " )", ""}});
                m_object->GetAnimController()->RunOneFrame(0.1f, nullptr);
                m_object->GetAnimController()->RunOneFrame(0.1f, nullptr);
            }
        }
    }
}

}  // namespace

}  // namespace Corvane::EngineCore
