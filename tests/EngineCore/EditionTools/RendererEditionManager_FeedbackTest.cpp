#include "tests/Support/OverlayTest.h"

namespace Corvane::EngineCore {

using Edition = SceneEditionManager;
using Testing::Extent;
using Testing::Picture;

using RendererEditionManagerFeedbackTest = Testing::OverlayTest;

TEST_F(RendererEditionManagerFeedbackTest, SelectionRectangleIsDrawnFromAnyCorner) {
    Edition& edition = GetEdition();
    edition.rectangle = {{-0.4f, -0.4f}, {0.6f, 0.8f}};
    EXPECT_EQ(DrawExtent(), Extent());
    edition.selectionMode = Edition::kSelectInRectangle;
    const Picture picture = Draw();
    EXPECT_EQ(Extent(picture), Extent(-2, -1.5f, 3, 3));
    for (const auto& [start, end] :
         {std::pair(Vector2(0.6f, 0.8f), Vector2(-0.4f, -0.4f)), {{0.6f, -0.4f}, {-0.4f, 0.8f}}}) {
        edition.rectangle = {start, end};
        EXPECT_TRUE(Testing::Screen::IsSame(Draw(), picture));
    }
}

TEST_F(RendererEditionManagerFeedbackTest, ToolsShowWhatTheyDo) {
    ChooseFont();
    Edition& edition = GetEdition();
    edition.infoBoxText = "x";
    EXPECT_EQ(DrawExtent(), Extent(-3.75f, -3, 3.75f, -2.25f));
    edition.infoBoxText = "";

    edition.measure = {Edition::kMeasureDistance, {1, 1, 0}, {3, 1, 0}};
    const Extent measured = DrawExtent();
    EXPECT_NEAR(measured.right, 3, 0.1f);
    EXPECT_NEAR(measured.top, 1, 0.1f);
    EXPECT_NEAR(measured.bottom, -0.75f * 3.75f, 0.2f) << "no distance";
    edition.infoBoxText = "x";
    Draw();
    EXPECT_FALSE(Testing::Screen::IsColor(Testing::Screen::ReadPixels(0, 52, Testing::Screen::kWidth, 16),
                                          Extent::kBackground))
        << "the box hides the distance";
    edition.infoBoxText = "";
    edition.measure.mode = Edition::kNoMeasure;

    Edition::PaintBrush& brush = edition.paintBrush;
    brush.mode = Edition::kPaintSphere;
    brush.position = {2, 1, 0};
    brush.normal = {0, 0, 1};
    EXPECT_EQ(DrawExtent(), Extent(1, 0, 3, 2));
    brush.mode = Edition::kPaintCircles;
    EXPECT_EQ(DrawExtent(), Extent());
    brush.innerCircle = {{-1, 0, 0}, {1, 0, 0}};
    brush.outerCircle = {{-2, 0, 0}, {2, 0, 0}, {2, 1, 0}, {-2, 1, 0}};
    const Picture picture = Draw();
    EXPECT_EQ(Extent(picture), Extent(-2, 0, 2, 1));
    EXPECT_TRUE(HasColor(picture, -2, 0.5f, 0xFFFF44FF)) << "the circle is open";
}

}  // namespace Corvane::EngineCore
