#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Graphics/GFXGrass.h"
#include "tests/Support/Clock.h"
#include "tests/Support/TextureTest.h"

namespace Corvane::EngineCore {
namespace {

/// Draws in pixels: the view is as large as the window, and looks along -Z.
class GFXDevice_GrassTest : public Testing::TextureTest {
protected:
    void SetUp() override {
        TextureTest::SetUp();
        if (!device) return;
        Matrix44 projection;
        projection.CreateOrtho({0, 0}, {kWidth, kHeight}, -100, 100);
        device->SetProjMatrix(projection);
        device->SetViewMatrix(Matrix44());
        device->SetModelMatrix(Matrix44());
        device->Clear(true, true, true, GFXColor(0x000000FF));
        // Red and green below, blue and a hole above.
        const uint32_t texels[] = {0xFF0000FF, 0xFF00FF00, 0xFFFF0000, 0x80FFFFFF};
        m_texture = GFXTexture::CreateTemporary();
        m_texture->CreateColor32(2, 2, GFXTexture::kStatic, reinterpret_cast<const uint8_t*>(texels));
        m_grass = {.texture = m_texture, .alphaReference = 0.6f, .filteringMode = GFXMaterial::kNearest};
    }

    /// A card of 40 x 40 pixels, with its left lower corner there.
    static GFXEntityAnchor MakeCard(float x, float y, float z = 0) {
        GFXEntityAnchor anchor;
        anchor.color = GFXColor(0xFFFFFFFF);
        anchor.placement.Translate({x + 20, y, z});
        anchor.placement.Scale(40, 40, 40);
        return anchor;
    }
    void Draw(std::initializer_list<GFXEntityAnchor> anchors,
              GFXDrawSettings::Fog fog = GFXDrawSettings::kNoFog) {
        m_grass.anchors = anchors.begin();
        m_grass.count = uint32_t(anchors.size());
        ASSERT_TRUE(device->DrawGrassBegin(fog));
        device->DrawGrass(m_grass);
        device->DrawGrassEnd();
    }
    static uint32_t ReadPixel(int x, int y) { return ReadPixels(x, y, 1, 1).At(0, 0) | 0xFF; }

    Ref<GFXTexture> m_texture;
    GFXGrass m_grass;
};

TEST_F(GFXDevice_GrassTest, CardsStandUprightAndHideOnlyWhatTheyCover) {
    Draw({MakeCard(0, 0), MakeCard(20, 20, -50)});
    EXPECT_EQ(ReadPixel(10, 10), 0xFF0000FFu);
    EXPECT_EQ(ReadPixel(30, 10), 0x00FF00FFu);
    EXPECT_EQ(ReadPixel(10, 30), 0x0000FFFFu);
    EXPECT_EQ(ReadPixel(30, 30), 0xFF0000FFu) << "seen through the hole of the card before it";
    EXPECT_EQ(ReadPixel(50, 50), 0x000000FFu);
}

TEST_F(GFXDevice_GrassTest, OnlyTheUpperCornersSway) {
    m_grass.windAmplitude = 30;
    // Where the wind stands still and is strongest: the sine and the cosine of the corners' places.
    const float y = 100;
    GFXEntityAnchor card = MakeCard(0, y, Math::kPi / 2);
    Draw({card});
    EXPECT_EQ(ReadPixel(10, int(y) + 1), 0xFF0000FFu);
    // The upper left corner moves by cos(z) * sin(x) = 0, the right one by cos(x) * sin(z) = cos(40).
    const float bend = 30 * std::cos(40.f);
    EXPECT_LT(bend, -15);
    EXPECT_EQ(ReadPixel(1, int(y) + 35), 0x0000FFFFu);
    EXPECT_EQ(ReadPixel(35, int(y) + 35), 0x000000FFu);
}

TEST_F(GFXDevice_GrassTest, SwaysInEveryFrameAfterMonths) {
    m_grass.windAmplitude = 30;
    m_grass.windSpeed = 2;
    const Testing::TimeLeap hundredDays(100 * 24 * 3600);
    Testing::Picture last;
    for (int frame = 0; frame < 5; ++frame) {
        const Testing::TimeLeap leap(0.1 * frame);
        device->Swap();
        device->Clear(true, true, true, GFXColor(0x000000FF));
        Draw({MakeCard(100, 100)});
        const Testing::Picture picture = ReadPixels();
        EXPECT_TRUE(frame == 0 || !IsSame(picture, last)) << frame;
        last = picture;
    }
}

TEST_F(GFXDevice_GrassTest, FogLiesOverIt) {
    device->SetFog({.color = GFXColor(0xFFFFFFFF), .density = 0.05f, .height = 100});
    const struct {
        GFXDrawSettings::Fog fog;
        float y;
        uint32_t color;
    } rows[] = {
        {GFXDrawSettings::kNoFog, 0, 0xFF0000FF},
        {GFXDrawSettings::kHeightFog, 0, 0xFFFCFCFF},
        {GFXDrawSettings::kHeightFog, 100, 0xFF0000FF},
        // Without perspective, everything is at the distance 1.
        {GFXDrawSettings::kDistanceFog, 0, 0xFF0C0CFF},
    };
    for (const auto& row : rows) {
        device->Clear(true, true, true, GFXColor(0x000000FF));
        Draw({MakeCard(0, row.y)}, row.fog);
        EXPECT_TRUE(IsColor(ReadPixels(2, int(row.y) + 2, 1, 1), row.color, 4)) << row.fog << " " << row.y;
    }
}

TEST_F(GFXDevice_GrassTest, DrawsAsManyAsThereAre) {
    std::vector<GFXEntityAnchor> cards(10000, MakeCard(0, 0));
    cards.back() = MakeCard(100, 100);
    m_grass.anchors = cards.data();
    m_grass.count = uint32_t(cards.size());
    ASSERT_TRUE(device->DrawGrassBegin(GFXDrawSettings::kNoFog));
    device->DrawGrass(m_grass);
    // Without a texture there is nothing to see.
    const GFXEntityAnchor unseen = MakeCard(200, 100);
    device->DrawGrass({.anchors = &unseen, .count = 1});
    device->DrawGrassEnd();
    EXPECT_EQ(ReadPixel(10, 10), 0xFF0000FFu);
    EXPECT_EQ(ReadPixel(110, 110), 0xFF0000FFu);
    EXPECT_EQ(ReadPixel(210, 110), 0x000000FFu);
}

TEST_F(GFXDevice_GrassTest, GridsHaveAxes) {
    // From above, with the origin in the middle and Z downwards.
    Matrix44 view;
    view.SetColumn(1, {0, 0, 1});
    view.SetColumn(2, {0, -1, 0});
    view.SetColumn(3, {160.5f, 120.5f, 0});
    device->SetViewMatrix(view);
    for (const bool showAxes : {true, false}) {
        device->Clear(true, true, true, GFXColor(0x000000FF));
        ASSERT_TRUE(device->DrawGrid(5, 20, GFXColor(0x404040FF), GFXColor(0xC0C0C0FF), showAxes));
        EXPECT_EQ(ReadPixel(162, 120), showAxes ? 0xFF0000FFu : 0xC0C0C0FFu);
        EXPECT_EQ(ReadPixel(160, 118), showAxes ? 0x0000FFFFu : 0xC0C0C0FFu);
        EXPECT_EQ(ReadPixel(158, 120), 0xC0C0C0FFu);
        EXPECT_EQ(ReadPixel(165, 118), 0x404040FFu);
        EXPECT_EQ(ReadPixel(210, 118), 0xC0C0C0FFu);
        EXPECT_EQ(ReadPixel(163, 118), 0x000000FFu);
        EXPECT_EQ(ReadPixel(262, 118), 0x000000FFu);
    }
}

}  // namespace
}  // namespace Corvane::EngineCore
