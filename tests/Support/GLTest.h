#pragma once

#include <GLES2/gl2.h>
#include <gtest/gtest.h>

#include <cstdint>
#include <string>
#include <vector>

#include "Platform/Host/Window.h"

namespace Corvane::Testing {

/// Pixels that were drawn. Colours are 0xRRGGBBAA; as in GL, row 0 is the bottom one.
struct Picture {
    int width = 0;
    int height = 0;
    std::vector<uint32_t> pixels;

    uint32_t At(int x, int y) const { return pixels[size_t(y) * width + x]; }
};

/// Fixture of tests that draw. All tests of the program share one window without a display and its OpenGL
/// ES 2.0 context, so each test sets the GL states that it needs.
///
/// With the environment variable CORVANE_TEST_PICTURES naming a folder, each test leaves there what it drew
/// last, as a PNG file.
class GLTest : public ::testing::Test {
protected:
    static constexpr int kWidth = 320;
    static constexpr int kHeight = 240;

    void SetUp() override;
    void TearDown() override;

    /// Null only where no test can draw.
    static Host::Window* GetWindow();

    /// Reads from the current frame buffer.
    static Picture ReadPixels(int x = 0, int y = 0, int width = kWidth, int height = kHeight);
    /// Whether no channel of any pixel is further than `tolerance` from the colour.
    static ::testing::AssertionResult IsColor(const Picture& picture, uint32_t color, int tolerance = 2);
    static ::testing::AssertionResult IsSame(const Picture& picture, const Picture& expected,
                                             int tolerance = 2);
    /// Saves one more picture of the test, when pictures are asked for.
    static void Save(const Picture& picture, const std::string& suffix = "");
};

}  // namespace Corvane::Testing
