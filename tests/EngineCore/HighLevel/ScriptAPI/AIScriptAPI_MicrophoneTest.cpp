#include "EngineCore/LowLevel/Sound/SNDDevice.h"
#include "tests/Support/ScriptTest.h"

namespace Corvane::EngineCore {
namespace {

struct MicrophoneTest : Testing::ScriptTest {
    MicrophoneTest() : ScriptTest(AIScriptAPI_Microphone) {}
    SNDDevice device;
};
SCRIPT_TESTS(MicrophoneTest);

TEST_P(MicrophoneTest, KeepsTheListOfListeners) {
    Expect({
        {"microphone.addUserToDiffusionList ( 7 ), microphone.getDiffusionListUserCount ( )", "false, 0"},
        {"microphone.isUserInDiffusionList ( 7 ), microphone.getDiffusionListUserIDAt ( 0 )", "false, nil"},
        {"microphone.removeUserFromDiffusionList ( 7 )", ""},
        {"microphone.emptyDiffusionList ( )", ""},
    });
    m_game->CreatePlayer(m_game->GetCurrentPlayerID(), true);
    Expect({
        {"microphone.addUserToDiffusionList ( 7.9 ), microphone.addUserToDiffusionList ( 7 )", "true, true"},
        {"microphone.addUserToDiffusionList ( 9 ), microphone.getDiffusionListUserCount ( )", "true, 2"},
        {"microphone.removeUserFromDiffusionList ( 7 )", ""},
        {"microphone.isUserInDiffusionList ( 7 ), microphone.isUserInDiffusionList ( 9 )", "false, true"},
        {"microphone.getDiffusionListUserIDAt ( 0 ), microphone.getDiffusionListUserIDAt ( 1 )", "9, nil"},
        {"microphone.emptyDiffusionList ( )", ""},
        {"microphone.getDiffusionListUserCount ( )", "0"},
    });
}

TEST_P(MicrophoneTest, AnswersWhetherItIsThereOrNot) {
    AIVariable::Table spectrum;
    spectrum.AddEmpty(3);
    Name("t", &spectrum);
    const auto expectNothing = [&] {
        Expect({
            {"microphone.getActivityLevel ( ), microphone.getSpectrumLevels ( t )", "0, false"},
            {"microphone.enableSpectrumAnalyzer ( true )", "false"},
            {"microphone.enableSpectrumAnalyzer ( false )", "true"},
        });
    };
    expectNothing();
    Expect({{"microphone.enable ( true ), microphone.startRecordingAsMusic ( 'm' )", "false, false"},
            {"microphone.startDiffusion ( )", "false"}});

    // One that hears only silence.
    ASSERT_TRUE(device.Init());
    expectNothing();
    Expect({
        {"microphone.enable ( true ), microphone.enableSpectrumAnalyzer ( true )", "true, true"},
        {"microphone.setSpectrumWidth ( 7 )", ""},
        {"microphone.getSpectrumLevels ( t ), microphone.getSpectrumLevels ( nil )", "true, false"},
        {"microphone.startDiffusion ( ), microphone.startRecordingAsMusic ( 'm' )", "true, false"},
        {"microphone.stopRecording ( )", ""},
        {"microphone.startRecordingAsMusic ( '' ), microphone.startDiffusion ( )", "true, false"},
        {"microphone.stopDiffusion ( )", ""},
        {"microphone.startDiffusion ( ), microphone.enable ( false )", "true, true"},
    });
    EXPECT_EQ(spectrum.GetCount(), 3 + 8);
    EXPECT_FALSE(device.IsRecording());
}

TEST_P(MicrophoneTest, TheSpectrumIsAPowerOfTwoWide) {
    const std::pair<const char*, const char*> kRows[] = {{"0", "2"},      {"1", "1"},    {"3", "2"},
                                                         {"6", "4"},      {"7", "8"},    {"100", "128"},
                                                         {"1000", "256"}, {"5e9", "256"}};
    EXPECT_EQ(Call("microphone.getSpectrumWidth ( )"), "256");
    for (const auto& [wanted, width] : kRows) {
        Call(std::string("microphone.setSpectrumWidth ( ") + wanted + " )");
        EXPECT_EQ(Call("microphone.getSpectrumWidth ( )"), width) << wanted;
    }
}

}  // namespace
}  // namespace Corvane::EngineCore
