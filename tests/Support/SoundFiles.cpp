#include "tests/Support/SoundFiles.h"

#include <vorbis/vorbisenc.h>

#include <cmath>
#include <cstdint>
#include <numbers>

namespace Corvane::Testing {

namespace {

template <typename T>
std::string ToBytes(T value) {
    return {reinterpret_cast<const char*>(&value), sizeof(value)};
}

}  // namespace

Wave Tone(double pitch) {
    return [pitch](double time) { return std::sin(time * pitch * 2 * std::numbers::pi) / 2; };
}

std::string MakeWav(const Wave& wave, int frequency, int channels, double seconds) {
    std::string samples;
    for (int i = 0; i < int(frequency * seconds); ++i) {
        const auto sample = int16_t(std::lround(wave(double(i) / frequency) * 32767));
        for (int channel = 0; channel < channels; ++channel) samples += ToBytes(sample);
    }
    const uint32_t size = uint32_t(samples.size());
    return "RIFF" + ToBytes(36 + size) + "WAVEfmt " + ToBytes(16u) + ToBytes(uint16_t(1)) +
           ToBytes(uint16_t(channels)) + ToBytes(frequency) + ToBytes(frequency * channels * 2) +
           ToBytes(uint16_t(channels * 2)) + ToBytes(uint16_t(16)) + "data" + ToBytes(size) + samples;
}

std::string MakeOgg(const Wave& wave, int frequency, int channels, double seconds) {
    vorbis_info info;
    vorbis_comment comment;
    vorbis_dsp_state state;
    vorbis_block block;
    ogg_stream_state stream;
    ogg_packet packet, comments, books;
    ogg_page page;
    std::string file;
    const auto write = [&] {
        file.append(reinterpret_cast<char*>(page.header), size_t(page.header_len));
        file.append(reinterpret_cast<char*>(page.body), size_t(page.body_len));
    };

    vorbis_info_init(&info);
    vorbis_encode_init_vbr(&info, channels, frequency, 0.6f);
    vorbis_comment_init(&comment);
    vorbis_analysis_init(&state, &info);
    vorbis_block_init(&state, &block);
    ogg_stream_init(&stream, 1);
    vorbis_analysis_headerout(&state, &comment, &packet, &comments, &books);
    for (ogg_packet* header : {&packet, &comments, &books}) ogg_stream_packetin(&stream, header);
    while (ogg_stream_flush(&stream, &page)) write();

    const int count = int(frequency * seconds);
    float** buffer = vorbis_analysis_buffer(&state, count);
    for (int i = 0; i < count; ++i) {
        for (int channel = 0; channel < channels; ++channel)
            buffer[channel][i] = float(wave(double(i) / frequency));
    }
    vorbis_analysis_wrote(&state, count);
    vorbis_analysis_wrote(&state, 0);
    while (vorbis_analysis_blockout(&state, &block) == 1) {
        vorbis_analysis(&block, nullptr);
        vorbis_bitrate_addblock(&block);
        while (vorbis_bitrate_flushpacket(&state, &packet)) ogg_stream_packetin(&stream, &packet);
        while (ogg_stream_pageout(&stream, &page)) write();
    }
    while (ogg_stream_flush(&stream, &page)) write();

    ogg_stream_clear(&stream);
    vorbis_block_clear(&block);
    vorbis_dsp_clear(&state);
    vorbis_comment_clear(&comment);
    vorbis_info_clear(&info);
    return file;
}

}  // namespace Corvane::Testing
