#include "tests/Support/MovieFiles.h"

#include <theora/theoraenc.h>

#include <algorithm>
#include <cmath>
#include <vector>

namespace Corvane::Testing {

namespace {

struct Page {
    double time;
    std::string bytes;
};

constexpr double kBeginning = -2, kHeader = -1;

Page MakePage(const ogg_page& page, double time) {
    return {time, std::string(reinterpret_cast<const char*>(page.header), size_t(page.header_len)) +
                      std::string(reinterpret_cast<const char*>(page.body), size_t(page.body_len))};
}

class PictureEncoder {
public:
    explicit PictureEncoder(const Movie& movie) : m_movie(movie) {
        th_info_init(&m_info);
        m_info.frame_width = uint32_t(movie.width + movie.left + 15) & ~15u;
        m_info.frame_height = uint32_t(movie.height + movie.top + 15) & ~15u;
        m_info.pic_width = uint32_t(movie.width);
        m_info.pic_height = uint32_t(movie.height);
        m_info.pic_x = uint32_t(movie.left);
        m_info.pic_y = uint32_t(movie.top);
        m_info.fps_numerator = uint32_t(movie.rate);
        m_info.fps_denominator = 1;
        m_info.pixel_fmt = movie.format;
        m_info.quality = 63;
        m_info.keyframe_granule_shift = 6;
        m_encoder = th_encode_alloc(&m_info);
        ogg_stream_init(&m_stream, 1);
    }
    ~PictureEncoder() {
        ogg_stream_clear(&m_stream);
        th_encode_free(m_encoder);
        th_info_clear(&m_info);
    }

    std::vector<Page> Encode() {
        th_comment comment;
        th_comment_init(&comment);
        ogg_packet packet;
        for (double time = kBeginning; th_encode_flushheader(m_encoder, &comment, &packet) > 0;
             time = kHeader) {
            ogg_stream_packetin(&m_stream, &packet);
            Flush(time);
        }
        th_comment_clear(&comment);
        for (int picture = 0; picture < m_movie.pictureCount; ++picture) {
            EncodePicture(picture);
            while (th_encode_packetout(m_encoder, picture + 1 == m_movie.pictureCount, &packet) > 0)
                ogg_stream_packetin(&m_stream, &packet);
            Flush(double(picture) / m_movie.rate);
        }
        return std::move(m_pages);
    }

private:
    void Flush(double time) {
        ogg_page page;
        while (ogg_stream_flush(&m_stream, &page)) m_pages.push_back(MakePage(page, time));
    }

    void EncodePicture(int picture) {
        constexpr double kParts[3][4] = {
            {65.481, 128.553, 24.966, 16}, {-37.797, -74.203, 112, 128}, {112, -93.786, -18.214, 128}};
        th_ycbcr_buffer planes;
        std::vector<uint8_t> texels[3];
        for (int i = 0; i < 3; ++i) {
            const int halfWide = i > 0 && m_movie.format != TH_PF_444;
            const int halfHigh = i > 0 && m_movie.format == TH_PF_420;
            const int width = int(m_info.frame_width) >> halfWide;
            const int height = int(m_info.frame_height) >> halfHigh;
            for (int y = 0; y < height; ++y) {
                for (int x = 0; x < width; ++x) {
                    // What lies around the picture is that of its edge.
                    const uint32_t color = m_movie.color(
                        picture, std::clamp((x << halfWide) - m_movie.left, 0, m_movie.width - 1),
                        std::clamp((y << halfHigh) - m_movie.top, 0, m_movie.height - 1));
                    double part = kParts[i][3];
                    for (int j = 0; j < 3; ++j) part += kParts[i][j] * (color >> (16 - 8 * j) & 255) / 255;
                    texels[i].push_back(uint8_t(std::lround(part)));
                }
            }
            planes[i] = {width, height, width, texels[i].data()};
        }
        th_encode_ycbcr_in(m_encoder, planes);
    }

    const Movie& m_movie;
    th_info m_info;
    th_enc_ctx* m_encoder;
    ogg_stream_state m_stream;
    std::vector<Page> m_pages;
};

/// The pages of a sound file, told to begin later.
std::vector<Page> SplitSound(const std::string& file, int frequency, double start) {
    std::vector<Page> pages;
    ogg_sync_state sync;
    ogg_sync_init(&sync);
    std::copy(file.begin(), file.end(), ogg_sync_buffer(&sync, long(file.size())));
    ogg_sync_wrote(&sync, long(file.size()));
    ogg_page page;
    while (ogg_sync_pageout(&sync, &page) == 1) {
        int64_t position = ogg_page_granulepos(&page);
        const double time = pages.empty()   ? kBeginning
                            : position == 0 ? kHeader
                                            : double(position) / frequency;
        if (position > 0) {
            position += int64_t(start * frequency);
            for (int i = 0; i < 8; ++i) page.header[6 + i] = uint8_t(position >> 8 * i);
            ogg_page_checksum_set(&page);
        }
        pages.push_back(MakePage(page, time));
    }
    ogg_sync_clear(&sync);
    return pages;
}

}  // namespace

std::string MakeMovieFile(const Movie& movie) {
    std::vector<Page> pages = PictureEncoder(movie).Encode();
    if (movie.sound) {
        constexpr int kFrequency = 44100;
        const std::string sound = MakeOgg(movie.sound, kFrequency, 2, movie.soundSeconds);
        for (Page& page : SplitSound(sound, kFrequency, movie.soundStart)) pages.push_back(std::move(page));
    }
    std::stable_sort(pages.begin(), pages.end(),
                     [](const Page& a, const Page& b) { return a.time < b.time; });
    std::string file;
    for (const Page& page : pages) file += page.bytes;
    return file;
}

}  // namespace Corvane::Testing
