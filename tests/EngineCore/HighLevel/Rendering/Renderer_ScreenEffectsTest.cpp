#include "EngineCore/HighLevel/Rendering/Renderer.h"

#include <functional>
#include <limits>

#include "EngineCore/LowLevel/Graphics/GFXRenderTarget.h"
#include "tests/Support/Geometry.h"
#include "tests/Support/RenderingTest.h"
#include "tests/Support/TemporaryFolder.h"

namespace Corvane::EngineCore {

namespace {

using Testing::Picture;
using Testing::Screen;

constexpr GFXColor kRed = GFXColor(0x800000FF);

/// A red box, 2 by 2 meters.
class RendererScreenEffectsTest : public Testing::RenderingTest {
protected:
    void SetUp() override {
        RenderingTest::SetUp();
        if (!m_renderer) return;
        m_lens = m_camera->GetCameraAttributes();
        m_box = AddShape(CreateBox({2, 2, 0.1f}), CreateMaterial(kRed), {0, 0, 0});
    }

    static int GetRed(const Picture& picture, int x, int y = Screen::kHeight / 2) {
        return picture.At(x, y) >> 24;
    }
    /// Pixels of the middle row that are neither box nor background.
    int CountMixedPixels(const Picture& picture) const {
        int count = 0;
        for (int x = 0; x < Screen::kWidth; ++x) {
            const int red = GetRed(picture, x);
            count += red > 10 && red < 245;
        }
        return count;
    }

    ObjectCameraAttributes* m_lens = nullptr;
    Object* m_box = nullptr;
};

}  // namespace

TEST_F(RendererScreenEffectsTest, SceneSettingsChangeThePicture) {
    SceneSettings& settings = m_scene->GetSettings();
    const Picture plain = Draw();
    const auto isPlain = [&] { return bool(Screen::IsSame(Draw(), plain, 0)); };
    EXPECT_EQ(GetRed(plain, Screen::kWidth / 2), 0xFF);

    settings.levels = {.master = 0.5f, .red = 0, .green = 1, .blue = 1};
    EXPECT_NEAR(GetRed(Draw(), Screen::kWidth / 2), 0x7F, 2);
    settings.levels.master = 0;
    EXPECT_TRUE(isPlain());
    settings.saturation = {.master = 1, .red = 0.25f, .green = 0, .blue = 0};
    EXPECT_NEAR(GetRed(Draw(), 0), 0x3F, 2);
    settings.saturation.master = 0;

    settings.contrast = -0.5f;
    EXPECT_NEAR(GetRed(Draw(), Screen::kWidth / 2), 0xBF, 2);
    settings.contrast = 0;
    settings.monochrome = {.master = 1, .red = 1, .green = 1, .blue = 1};
    EXPECT_NEAR(GetRed(Draw(), Screen::kWidth / 2), 0x4C, 2);
    settings.monochrome.master = 0;
    EXPECT_TRUE(isPlain());

    settings.bloom = {.exposure = 2, .threshold = 1, .kernelSize = 1, .coloring = 1, .motionBlur = 0};
    EXPECT_TRUE(isPlain()) << "nothing is as bright as that";
    settings.bloom.threshold = 0.5f;
    EXPECT_GT(CountMixedPixels(Draw()), 40);
    settings.bloom.exposure = 0;
    EXPECT_TRUE(isPlain());
}

TEST_F(RendererScreenEffectsTest, BlursWhatIsOutOfFocus) {
    m_lens->maxViewDistance = 100;
    ObjectCameraAttributes::Effects& effects = m_lens->effects;
    effects.depthBlurFactor = 1;
    // The box is 10 meters away.
    const struct {
        float focusMin, focusMax;
        bool isSharp;
    } rows[] = {{0, 1000, true}, {0, 40, true}, {5, 40, true},    {0, 1e4f, true},
                {0, 1e6f, true}, {0, 1, false}, {60, 1000, false}};
    for (const auto& row : rows) {
        effects.depthBlurFocusMin = row.focusMin;
        effects.depthBlurFocusMax = row.focusMax;
        // At its left edge.
        const int red = GetRed(Draw(), Screen::kWidth / 2 - 30);
        if (row.isSharp)
            EXPECT_GE(red, 250) << row.focusMin << ", " << row.focusMax;
        else
            EXPECT_LE(red, 220) << row.focusMin << ", " << row.focusMax;
    }
}

TEST_F(RendererScreenEffectsTest, BlursWhatMoves) {
    const int sharp = CountMixedPixels(Draw());
    const auto step = [&] {
        m_camera->GetTransform().Translate({0.5f, 0, 0}, Space::kGlobal);
        return CountMixedPixels(Draw());
    };
    ObjectCameraAttributes::Effects& effects = m_lens->effects;
    for (float* factor : {&effects.motionBlurFactor, &effects.velocityBlurFactor}) {
        SCOPED_TRACE(factor == &effects.motionBlurFactor ? "motion" : "velocity");
        *factor = 0.5f;
        EXPECT_LE(step(), sharp) << "there is no earlier picture";
        EXPECT_GE(step(), sharp + 6);
        for (int frame = 0; frame < 10; ++frame) Draw();
        EXPECT_LE(CountMixedPixels(Draw()), sharp) << "it stands still";
        *factor = 0;
        step();
        EXPECT_LE(step(), sharp);
    }
    // Not even the strongest blur keeps the picture as it is for good.
    effects.motionBlurFactor = 1;
    Draw();
    m_box->SetStatus(Object::kStatusVisible, false);
    for (int frame = 0; frame < 60; ++frame) Draw();
    EXPECT_LE(GetRed(Draw(), Screen::kWidth / 2), 16);
}

TEST_F(RendererScreenEffectsTest, Distorts) {
    const Picture plain = Draw();
    ObjectCameraAttributes::Effects& effects = m_lens->effects;
    effects.distortionFactor = 0.5f;
    effects.distortionAmplitude = 0.2f;
    effects.distortionFrequency = 0;
    effects.distortionTiling = 10;
    const Picture waves = Draw();
    EXPECT_FALSE(Screen::IsSame(waves, plain, 100));
    GFXDevice& device = *GFXDevice::GetInstance();
    device.Swap();
    EXPECT_TRUE(Screen::IsSame(Draw(), waves, 0)) << "they stand still";
    effects.distortionFrequency = 10;
    while (std::abs(std::fmod(device.GetTime(), 0.1f) - 0.05f) > 0.03f) device.Swap();
    EXPECT_FALSE(Screen::IsSame(Draw(), waves, 100));
    effects.distortionAmplitude = 0;
    EXPECT_TRUE(Screen::IsSame(Draw(), plain, 0));
}

TEST_F(RendererScreenEffectsTest, TheEyesDoNotMixTheirPictures) {
    m_scene->GetSettings().background.color = GFXColor(0x4080C0FF);
    constexpr uint8_t kAboveAndBelow = 1, kSideBySide = 2;
    for (const uint8_t mode : {kAboveAndBelow, kSideBySide}) {
        const auto drawFrames = [&] {
            for (int frame = 0; frame < 12; ++frame)
                EXPECT_TRUE(m_renderer->DrawStereo(m_scene, 0.5f, 10, mode, true));
            return Screen::ReadPixels();
        };
        const Picture picture = drawFrames();
        ObjectCameraAttributes::Effects& effects = m_lens->effects;
        for (float* factor : {&effects.motionBlurFactor, &effects.velocityBlurFactor}) {
            *factor = 0.5f;
            EXPECT_TRUE(Screen::IsSame(drawFrames(), picture)) << int(mode);
            *factor = 0;
        }
        effects.distortionFactor = effects.distortionAmplitude = 1;
        EXPECT_TRUE(Screen::IsSame(drawFrames(), picture)) << int(mode);
        effects.distortionFactor = 0;
    }
}

/// Damaged files hold any numbers.
TEST_F(RendererScreenEffectsTest, NonsenseLeavesNothingBehind) {
    const Picture plain = Draw();
    const ObjectCameraAttributes::Effects effects = m_lens->effects;
    const float nearest = m_lens->minViewDistance, farthest = m_lens->maxViewDistance;
    constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();
    constexpr float kNumbers[] = {0,      0.5f,  1,    -1,
                                  1e-30f, 1e30f, kNaN, std::numeric_limits<float>::infinity()};
    Testing::RandomGeometry random;
    const auto getNumber = [&] { return kNumbers[random.Below(std::size(kNumbers))]; };
    for (int round = 0; round < 100; ++round) {
        m_lens->effects = {getNumber(), getNumber(), getNumber(), getNumber(), getNumber(),
                           getNumber(), getNumber(), getNumber(), getNumber()};
        m_lens->minViewDistance = round % 4 ? 0.1f : getNumber();
        m_lens->maxViewDistance = round % 5 ? 100 : getNumber();
        Draw();
    }
    m_lens->effects = effects;
    m_lens->minViewDistance = nearest;
    m_lens->maxViewDistance = farthest;
    EXPECT_TRUE(Screen::IsSame(Draw(), plain, 0));
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

TEST_F(RendererScreenEffectsTest, DamagedColorsOfWhatIsOffAreNotSeen) {
    const Picture plain = Draw();
    constexpr float kInfinity = std::numeric_limits<float>::infinity();
    const Testing::TemporaryFolder folder;
    folder.Write("levels", std::string(reinterpret_cast<const char*>(&kInfinity), sizeof(kInfinity)));
    File file;
    ASSERT_TRUE(file.OpenForLoad((folder / "levels").c_str()));
    file >> m_scene->GetSettings().levels.red;
    EXPECT_TRUE(Screen::IsSame(Draw(), plain, 0));
}

/// All at once, on a screen that changes its size and its context.
TEST_F(RendererScreenEffectsTest, WorkOnAfterChangesOfTheScreen) {
    SceneSettings& settings = m_scene->GetSettings();
    settings.levels = {.master = 1, .red = 0.8f, .green = 1, .blue = 1};
    settings.saturation = {.master = 1, .red = 0, .green = 0, .blue = 0.2f};
    settings.bloom = {.exposure = 1, .threshold = 0.5f, .kernelSize = 1, .coloring = 1, .motionBlur = 0.5f};
    settings.contrast = 0.2f;
    settings.monochrome.master = 0.2f;
    m_lens->effects = {.velocityBlurFactor = 1,
                       .motionBlurFactor = 0.5f,
                       .depthBlurFactor = 0.5f,
                       .depthBlurFocusMin = 50,
                       .depthBlurFocusMax = 60,
                       .distortionFactor = 0,
                       .distortionAmplitude = 0,
                       .distortionFrequency = 0,
                       .distortionTiling = 1};
    const auto drawFrames = [&] {
        for (int frame = 0; frame < 20; ++frame) Draw();
        return Draw();
    };
    const Picture picture = drawFrames();
    EXPECT_GT(GetRed(picture, Screen::kWidth / 2), 0x80);
    GFXRenderTarget& target = *GFXDevice::GetInstance()->GetRenderTarget();
    for (const auto& [width, height] :
         {std::pair{100, 50}, {1, 1}, {7, 200}, {Screen::kWidth, Screen::kHeight}}) {
        target.Resize(uint16_t(width), uint16_t(height));
        drawFrames();
    }
    EXPECT_TRUE(Screen::IsSame(drawFrames(), picture, 6));
    Kernel::GetInstance()->HandleGraphicContextLoss();
    EXPECT_TRUE(Screen::IsSame(drawFrames(), picture, 6));
}

TEST_F(RendererScreenEffectsTest, NothingShinesThroughOfALostPicture) {
    m_lens->effects.motionBlurFactor = 0.9f;
    m_scene->GetSettings().bloom = {
        .exposure = 1, .threshold = 0.5f, .kernelSize = 1, .coloring = 1, .motionBlur = 0.9f};
    const Picture picture = Draw();
    GFXRenderTarget& target = *GFXDevice::GetInstance()->GetRenderTarget();
    target.Resize(Screen::kWidth / 2, Screen::kHeight);
    Draw();
    target.Resize(Screen::kWidth, Screen::kHeight);
    EXPECT_TRUE(Screen::IsSame(Draw(), picture));
    Kernel::GetInstance()->HandleGraphicContextLoss();
    EXPECT_TRUE(Screen::IsSame(Draw(), picture));
}

TEST_F(RendererScreenEffectsTest, NothingShinesThroughOfWhatWasLeft) {
    m_game->AddReferencedScene("Other", 0);
    const Ref<Scene> level = m_scene, other = m_game->GetReferencedScene("Other");
    other->SetActiveCamera(other->CreateObject(Object::kTypeCamera));
    for (Scene* scene : {level.Get(), other.Get()}) {
        scene->GetActiveCamera()->GetCameraAttributes()->effects.motionBlurFactor = 0.9f;
        SceneSettings& settings = scene->GetSettings();
        settings.background.color = GFXColor(0x000000FF);
        settings.bloom = {
            .exposure = 1, .threshold = 0.5f, .kernelSize = 1, .coloring = 1, .motionBlur = 0.9f};
    }
    const struct {
        const char* name;
        std::function<void()> leave;
    } rows[] = {
        {"another level", [&] { m_scene = other; }},
        {"a menu without a level", [&] { m_renderer->Draw(nullptr, true); }},
        {"a movie", [&] { m_renderer->DrawOverlayMovie(nullptr); }},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        m_scene = level;
        m_box->SetStatus(Object::kStatusVisible, true);
        for (int frame = 0; frame < 5; ++frame) Draw();
        m_box->SetStatus(Object::kStatusVisible, false);
        row.leave();
        const Picture picture = Draw();
        Screen::Save(picture, std::string("-") + row.name);
        EXPECT_TRUE(Screen::IsColor(picture, 0x000000FF, 0));
    }
}

}  // namespace Corvane::EngineCore
