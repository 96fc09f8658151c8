#include <gmock/gmock.h>
#define STB_IMAGE_IMPLEMENTATION
#define STBI_ONLY_PNG
#include <stb/stb_image.h>

#include "EngineCore/HighLevel/Object/ObjectGroupAttributes.h"
#include "tests/Support/Gamepad.h"
#include "tests/Support/InputEvents.h"
#include "tests/Support/PackTest.h"

namespace Corvane {

using namespace EngineCore;

namespace {

/// Plays the sample game from its pack, by touching the screen.
class HarbourLightTest : public Testing::PackTest {
protected:
    HarbourLightTest() : PackTest(CORVANE_SAMPLE_PACK) {}

    void Touch(float x, float y) const {
        const Testing::InputEvents events(GetWindow()->GetSDLWindow());
        events.MoveFinger(SDL_FINGERDOWN, 7, x, y);
        VRNClient_RunOneFrame();
        events.MoveFinger(SDL_FINGERUP, 7, x, y);
        VRNClient_RunOneFrame();
    }

    /// Drops the next floor when it has gone past the middle of the tower by a distance.
    void DropFloor(float distance) {
        const int number = ++m_floorCount;
        const Object* below = GetObject(String().Format("Floor%d", number - 1));
        const Vector3 middle = below ? below->GetTransform().GetTranslation(Space::kGlobal) : Vector3();
        float before = 0;
        for (int i = 0; i < 600; ++i) {
            VRNClient_RunOneFrame();
            const Object* load = GetObject("Load");
            if (!load) continue;
            const Vector3 place = load->GetTransform().GetTranslation(Space::kGlobal);
            const float now = std::hypot(place.x - middle.x, place.z - middle.z);
            // The next frame would not bring it nearer.
            if (std::abs(now - distance) <= std::abs(now - before) * 0.51f) break;
            before = now;
        }
        Touch(0.5f, 0.5f);
    }
    /// Waits until it lies, too.
    void BuildFloor(float distance) {
        DropFloor(distance);
        Run(0.5f);
    }

    /// Looks at eight by eight pixels at once: drivers differ in the single ones.
    static ::testing::AssertionResult LooksLike(const char* name) {
        const Testing::Picture picture = ReadPixels();
        Save(picture, std::string(".") + name);
        const std::string path = std::string(CORVANE_SAMPLE_PICTURES "/") + name + ".png";
        int width, height, channels;
        const std::unique_ptr<stbi_uc, void (*)(void*)> expected(
            stbi_load(path.c_str(), &width, &height, &channels, 3), stbi_image_free);
        if (!expected || width != kWidth || height != kHeight)
            return ::testing::AssertionFailure() << "no picture " << path;

        constexpr int kBlock = 8, kTolerance = 16;
        int differences = 0;
        for (int y = 0; y < kHeight; y += kBlock) {
            for (int x = 0; x < kWidth; x += kBlock) {
                for (int channel = 0; channel < 3; ++channel) {
                    int sum = 0;
                    for (int i = 0; i < kBlock * kBlock; ++i) {
                        const int column = x + i % kBlock, row = y + i / kBlock;
                        sum += int(picture.At(column, kHeight - 1 - row) >> (24 - 8 * channel) & 0xFF) -
                               expected.get()[(row * kWidth + column) * 3 + channel];
                    }
                    differences += std::abs(sum) > kTolerance * kBlock * kBlock;
                }
            }
        }
        // Stones fall a little differently on each kind of processor.
        if (differences <= 20) return ::testing::AssertionSuccess();
        return ::testing::AssertionFailure() << differences << " blocks differ from " << path;
    }

    int m_floorCount = 0;
};

}  // namespace

TEST_F(HarbourLightTest, PlaysToItsEndAndKeepsTheBestTower) {
    Run(1.5f);
    EXPECT_TRUE(LooksLike("Title"));
    EXPECT_EQ(GetText("Game.Best"), "");

    Touch(0.5f, 0.5f);
    for (const float distance : {0.f, 0.f, 0.5f, 0.f}) BuildFloor(distance);
    EXPECT_EQ(GetText("Game.Score"), "4");
    EXPECT_TRUE(LooksLike("Building"));

    const uint32_t missedFloor = GetObject("Load")->GetID();
    BuildFloor(2);
    float highest = 0;
    for (int i = 0; i < 5 * kFramesPerSecond; ++i) {
        VRNClient_RunOneFrame();
        if (const Object* floor = GetScene()->GetObjectWithID(missedFloor))
            highest = std::max(highest, floor->GetTransform().GetTranslation(Space::kGlobal).y);
    }
    EXPECT_LT(highest, 5) << "it must fall";
    EXPECT_TRUE(LooksLike("Ending"));
    EXPECT_EQ(GetText("Game.Floors"), "4 floors");
    EXPECT_EQ(GetText("Game.Boats"), "One boat came home");
    EXPECT_EQ(GetText("Game.Record"), "Your best yet");

    Restart();
    EXPECT_EQ(GetText("Game.Best"), "Best: 4 floors");
}

TEST_F(HarbourLightTest, BeginsWithAGamepad) {
    if (SDL_NumJoysticks() > 0) GTEST_SKIP() << "there are other joysticks";
    const Testing::Gamepad gamepad;
    Run(1.5f);
    EXPECT_FALSE(GetObject("Load"));
    gamepad.SetButton(true, SDL_CONTROLLER_BUTTON_A);
    Run(1.5f);
    EXPECT_TRUE(GetObject("Load"));
}

TEST_F(HarbourLightTest, LetsAMissedFloorFallFromWhereItHits) {
    Run(1.5f);
    Touch(0.5f, 0.5f);
    while (!GetObject("Load")) VRNClient_RunOneFrame();
    const uint32_t missedFloor = GetObject("Load")->GetID();
    DropFloor(2.5f);
    while (GetObject("Load")) VRNClient_RunOneFrame();
    const Transform& transform = GetScene()->GetObjectWithID(missedFloor)->GetTransform();
    const float start = transform.GetTranslation(Space::kGlobal).y;
    EXPECT_GT(start, 1) << "the ground throws out what has sunk into it";
    for (int i = 0; i < kFramesPerSecond; ++i) {
        VRNClient_RunOneFrame();
        EXPECT_LT(transform.GetTranslation(Space::kGlobal).y, start + 0.6f);
    }
}

TEST_F(HarbourLightTest, StartsAnewWhileTheLastGameIsStillCelebrated) {
    Run(1);
    Touch(0.5f, 0.5f);
    for (int i = 0; i < 3; ++i) BuildFloor(0);
    BuildFloor(2);
    while (!GetObject("Beam")) VRNClient_RunOneFrame();

    // The second touch comes before there is anything to drop.
    Touch(0.5f, 0.5f);
    Touch(0.5f, 0.5f);
    m_floorCount = 0;
    BuildFloor(0);
    EXPECT_EQ(GetText("Game.Score"), "1");
    Run(1);
    const Vector3 before = GetObject("Load")->GetTransform().GetTranslation(Space::kGlobal);
    Run(0.5f);
    const Vector3 after = GetObject("Load")->GetTransform().GetTranslation(Space::kGlobal);
    EXPECT_GT(after.DistTo(before), 0.5f) << "the gull has forgotten its load";
    const Object* lantern = GetObject("Boat1")->GetGroupAttributes()->GetSubObjects()[1];
    EXPECT_FALSE(lantern->HasStatus(Object::kStatusVisible)) << "a boat has come home too late";
}

TEST_F(HarbourLightTest, BeginsOnceWhenSeveralKeysAreHitAtOnce) {
    Run(1.5f);
    const Testing::InputEvents events(GetWindow()->GetSDLWindow());
    for (const SDL_Scancode key : {SDL_SCANCODE_A, SDL_SCANCODE_S}) events.SetKey(true, key);
    // The log would tell of a second beginning.
    VRNClient_RunOneFrame();
    EXPECT_EQ(GetText("Game.Score"), "0");
}

TEST_F(HarbourLightTest, DropsNothingBeforeTheGullBringsIt) {
    Run(1);
    Touch(0.5f, 0.5f);
    DropFloor(0);
    // In each frame, while it falls and after it has landed.
    const Testing::InputEvents events(GetWindow()->GetSDLWindow());
    for (int i = 0; i < 22; ++i) {
        events.SetKey(true, SDL_Scancode(SDL_SCANCODE_A + i));
        VRNClient_RunOneFrame();
    }
    EXPECT_EQ(GetText("Game.Score"), "1");
    EXPECT_TRUE(GetObject("Load"));
    EXPECT_FALSE(GetObject("Lamp"));
}

}  // namespace Corvane
