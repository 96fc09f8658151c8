#pragma once

#include <theora/codec.h>

#include "tests/Support/SoundFiles.h"

namespace Corvane::Testing {

/// A film to be made.
struct Movie {
    int width = 64;
    int height = 48;
    int pictureCount = 10;
    int rate = 25;
    th_pixel_fmt format = TH_PF_420;
    /// Where the picture lies within what is encoded.
    int left = 0;
    int top = 0;
    /// 0xRRGGBB; row 0 is the top one.
    std::function<uint32_t(int picture, int x, int y)> color;
    /// Null for none.
    Wave sound = nullptr;
    double soundStart = 0;
    double soundSeconds = 1;
};

/// Encodes it: an Ogg file with Theora pictures and Vorbis sound.
std::string MakeMovieFile(const Movie& movie);

}  // namespace Corvane::Testing
