#include "Platform/Host/Window.h"

#include <SDL.h>

#include "tests/Support/GLTest.h"

namespace Corvane::Host {
namespace {

class WindowTest : public Testing::GLTest {};

TEST_F(WindowTest, DrawsWithDepthAndStencil) {
    EXPECT_EQ(GetWindow()->GetWidth(), kWidth);
    EXPECT_EQ(GetWindow()->GetHeight(), kHeight);
    GLint depth = 0, stencil = 0;
    glGetIntegerv(GL_DEPTH_BITS, &depth);
    glGetIntegerv(GL_STENCIL_BITS, &stencil);
    EXPECT_GE(depth, 16);
    EXPECT_GE(stencil, 8);

    glClearColor(0.2f, 0.4f, 0.6f, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    glEnable(GL_SCISSOR_TEST);
    glScissor(10, 20, 30, 40);
    glClearColor(1, 0, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    glDisable(GL_SCISSOR_TEST);
    EXPECT_TRUE(IsColor(ReadPixels(10, 20, 30, 40), 0xFF0000FF));
    EXPECT_TRUE(IsColor(ReadPixels(0, 60, kWidth, 100), 0x336699FF));
    EXPECT_FALSE(IsColor(ReadPixels(9, 20, 30, 40), 0xFF0000FF));
    EXPECT_FALSE(IsSame(ReadPixels(9, 20, 30, 40), ReadPixels(10, 20, 30, 40)));
}

TEST_F(WindowTest, LeavesTheProgramItsKindOfContext) {
    const std::pair<SDL_GLattr, int> wishes[] = {
        {SDL_GL_CONTEXT_PROFILE_MASK, SDL_GL_CONTEXT_PROFILE_CORE},
        {SDL_GL_CONTEXT_MAJOR_VERSION, 3},
        {SDL_GL_CONTEXT_MINOR_VERSION, 3},
        {SDL_GL_CONTEXT_FLAGS, SDL_GL_CONTEXT_FORWARD_COMPATIBLE_FLAG},
        {SDL_GL_SHARE_WITH_CURRENT_CONTEXT, 1},
        {SDL_GL_FRAMEBUFFER_SRGB_CAPABLE, 1},
    };
    for (const auto& [attribute, value] : wishes) SDL_GL_SetAttribute(attribute, value);
    EXPECT_TRUE(Window::Open("", 16, 16)) << SDL_GetError();
    for (const auto& [attribute, value] : wishes) {
        int found = -1;
        SDL_GL_GetAttribute(attribute, &found);
        EXPECT_EQ(found, value) << attribute;
    }
    SDL_GL_ResetAttributes();
}

TEST_F(WindowTest, IsNoLargerThanTheScreen) {
    SDL_Rect screen;
    ASSERT_EQ(SDL_GetDisplayUsableBounds(0, &screen), 0);
    const std::unique_ptr<Window> window = Window::Open("", screen.w + 1, 16);
    ASSERT_TRUE(window) << SDL_GetError();
    EXPECT_EQ(window->GetWidth(), screen.w);
    EXPECT_EQ(window->GetHeight(), 16);
}

TEST_F(WindowTest, TellsWhyItCannotOpen) {
    SDL_GL_SetAttribute(SDL_GL_MULTISAMPLEBUFFERS, 1);
    SDL_GL_SetAttribute(SDL_GL_MULTISAMPLESAMPLES, 1000);  // more than any device has
    EXPECT_EQ(Window::Open("", 16, 16), nullptr);
    EXPECT_STRNE(SDL_GetError(), "");
    SDL_GL_ResetAttributes();
}

}  // namespace
}  // namespace Corvane::Host

/// Offscreen, no window is too large.
extern "C" [[gnu::visibility("default")]] const char* SDL_GetCurrentVideoDriver() {
    return "x11";
}
