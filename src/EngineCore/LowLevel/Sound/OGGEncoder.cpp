#include "EngineCore/LowLevel/Sound/OGGEncoder.h"

#include <vorbis/vorbisenc.h>

#include <algorithm>
#include <vector>

namespace Corvane::EngineCore {

Buffer OGGEncoder::Encode(const float* samples, uint32_t count, uint32_t channelCount, uint32_t frequency,
                          float quality) {
    uint32_t done = 0;
    const auto read = [&](float* piece, uint32_t wanted) {
        const uint32_t step = std::min(count - done, wanted);
        std::copy_n(samples + size_t(done) * channelCount, size_t(step) * channelCount, piece);
        done += step;
        return step;
    };
    return Encode(read, channelCount, frequency, quality);
}

Buffer OGGEncoder::Encode(const Reader& read, uint32_t channelCount, uint32_t frequency, float quality) {
    Buffer file;
    vorbis_info info;
    vorbis_info_init(&info);
    if (vorbis_encode_init_vbr(&info, long(channelCount), long(frequency), quality) != 0) {
        vorbis_info_clear(&info);
        return file;
    }
    vorbis_comment comment;
    vorbis_dsp_state state;
    vorbis_block block;
    ogg_stream_state stream;
    vorbis_comment_init(&comment);
    vorbis_comment_add_tag(&comment, "ENCODER", "Meridel/Vorlix");
    vorbis_analysis_init(&state, &info);
    vorbis_block_init(&state, &block);
    // The same sound gives the same file.
    ogg_stream_init(&stream, 0);

    ogg_packet packet;
    ogg_page page;
    const auto writePages = [&](auto nextPage) {
        while (nextPage(&stream, &page)) {
            file.AddData(uint32_t(page.header_len), page.header);
            file.AddData(uint32_t(page.body_len), page.body);
        }
    };
    ogg_packet comments, books;
    vorbis_analysis_headerout(&state, &comment, &packet, &comments, &books);
    for (ogg_packet* header : {&packet, &comments, &books}) ogg_stream_packetin(&stream, header);
    writePages(ogg_stream_flush);

    // The encoder keeps what it hasn't encoded yet: it gets a long sound in pieces.
    constexpr uint32_t kPiece = 4096;
    std::vector<float> piece(size_t(kPiece) * channelCount);
    for (uint32_t step = 1; step > 0;) {
        step = read(piece.data(), kPiece);
        float** buffer = vorbis_analysis_buffer(&state, int(step));
        for (uint32_t i = 0; i < step * channelCount; ++i)
            buffer[i % channelCount][i / channelCount] = piece[i];
        // None at all tells it that this is the end.
        vorbis_analysis_wrote(&state, int(step));
        while (vorbis_analysis_blockout(&state, &block) == 1) {
            vorbis_analysis(&block, nullptr);
            vorbis_bitrate_addblock(&block);
            while (vorbis_bitrate_flushpacket(&state, &packet)) ogg_stream_packetin(&stream, &packet);
            writePages(ogg_stream_pageout);
        }
    }
    writePages(ogg_stream_flush);

    ogg_stream_clear(&stream);
    vorbis_block_clear(&block);
    vorbis_dsp_clear(&state);
    vorbis_comment_clear(&comment);
    vorbis_info_clear(&info);
    return file;
}

}  // namespace Corvane::EngineCore
