#include "tests/Support/GLTest.h"

#include <SDL.h>
#include <zlib.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>

namespace Corvane::Testing {

namespace {

Host::Window* OpenWindow(int width, int height) {
    // SDL_VIDEODRIVER in the environment wins: somebody wants to look at the window.
    SDL_SetHint(SDL_HINT_VIDEODRIVER, "offscreen");
    // The software driver has a way to read textures that only some processors take, and that rounds
    // otherwise.
    setenv("GALLIVM_PERF", "no_aos_sampling", false);
    // Never closed: the drivers' own clean-up at the program's end may come before ours.
    return Host::Window::Open("Corvane tests", width, height).release();
}

int GetDistance(uint32_t a, uint32_t b) {
    int distance = 0;
    for (int shift = 0; shift < 32; shift += 8) {
        distance = std::max(distance, std::abs(int(a >> shift & 0xFF) - int(b >> shift & 0xFF)));
    }
    return distance;
}

std::string ToText(uint32_t color) {
    char text[16];
    std::snprintf(text, sizeof text, "0x%08X", color);
    return text;
}

template <typename ExpectedAt>
::testing::AssertionResult Compare(const Picture& picture, int tolerance, ExpectedAt expectedAt) {
    std::string firstDifference;
    int differences = 0;
    for (int y = 0; y < picture.height; ++y) {
        for (int x = 0; x < picture.width; ++x) {
            if (GetDistance(picture.At(x, y), expectedAt(x, y)) <= tolerance) continue;
            if (++differences > 1) continue;
            firstDifference = "(" + std::to_string(x) + ", " + std::to_string(y) + ") is " +
                              ToText(picture.At(x, y)) + " instead of " + ToText(expectedAt(x, y));
        }
    }
    if (differences == 0) return ::testing::AssertionSuccess();
    return ::testing::AssertionFailure() << differences << " of " << picture.pixels.size()
                                         << " pixels differ; the first one " << firstDifference;
}

void AppendNumber(std::string& data, uint32_t number) {
    for (int shift = 24; shift >= 0; shift -= 8) data += char(number >> shift);
}

void AppendChunk(std::string& file, const std::string& kind, const std::string& content) {
    AppendNumber(file, uint32_t(content.size()));
    const std::string data = kind + content;
    file += data;
    AppendNumber(file, uint32_t(crc32(0, reinterpret_cast<const Bytef*>(data.data()), uInt(data.size()))));
}

std::string EncodePNG(const Picture& picture) {
    std::string header;
    AppendNumber(header, uint32_t(picture.width));
    AppendNumber(header, uint32_t(picture.height));
    header.append("\x08\x06\x00\x00\x00", 5);  // 8 bits, RGBA

    std::string rows;
    for (int y = picture.height - 1; y >= 0; --y) {
        rows += '\0';  // not filtered
        for (int x = 0; x < picture.width; ++x) AppendNumber(rows, picture.At(x, y));
    }
    uLongf size = compressBound(rows.size());
    std::string compressed(size, '\0');
    compress(reinterpret_cast<Bytef*>(compressed.data()), &size, reinterpret_cast<const Bytef*>(rows.data()),
             rows.size());
    compressed.resize(size);

    std::string file = "\x89PNG\r\n\x1A\n";
    AppendChunk(file, "IHDR", header);
    AppendChunk(file, "IDAT", compressed);
    AppendChunk(file, "IEND", "");
    return file;
}

}  // namespace

void GLTest::SetUp() {
    if (!GetWindow()) {
        const std::string reason = std::string("No OpenGL ES 2.0 context: ") + SDL_GetError();
        if (std::getenv("CI")) FAIL() << reason;
        GTEST_SKIP() << reason;
    }
    // Errors of an earlier test are not this one's.
    while (glGetError() != GL_NO_ERROR) {
    }
}

void GLTest::TearDown() {
    if (!GetWindow()) return;
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
    glBindFramebuffer(GL_FRAMEBUFFER, 0);
    Save(ReadPixels());
}

Host::Window* GLTest::GetWindow() {
    static Host::Window* const window = OpenWindow(kWidth, kHeight);
    return window;
}

Picture GLTest::ReadPixels(int x, int y, int width, int height) {
    Picture picture = {width, height, std::vector<uint32_t>(size_t(width) * height)};
    glReadPixels(x, y, width, height, GL_RGBA, GL_UNSIGNED_BYTE, picture.pixels.data());
    for (uint32_t& pixel : picture.pixels) pixel = __builtin_bswap32(pixel);
    return picture;
}

::testing::AssertionResult GLTest::IsColor(const Picture& picture, uint32_t color, int tolerance) {
    return Compare(picture, tolerance, [color](int, int) { return color; });
}

::testing::AssertionResult GLTest::IsSame(const Picture& picture, const Picture& expected, int tolerance) {
    if (picture.width != expected.width || picture.height != expected.height) {
        return ::testing::AssertionFailure() << "the pictures differ in size";
    }
    return Compare(picture, tolerance, [&](int x, int y) { return expected.At(x, y); });
}

void GLTest::Save(const Picture& picture, const std::string& suffix) {
    const char* folder = std::getenv("CORVANE_TEST_PICTURES");
    if (!folder || !*folder) return;
    const ::testing::TestInfo* test = ::testing::UnitTest::GetInstance()->current_test_info();
    std::string name = std::string(test->test_suite_name()) + "." + test->name() + suffix + ".png";
    std::replace(name.begin(), name.end(), '/', '_');
    std::filesystem::create_directories(folder);
    std::ofstream(std::filesystem::path(folder) / name, std::ios::binary) << EncodePNG(picture);
}

}  // namespace Corvane::Testing
