#include "EngineCore/LowLevel/Movie/MOVDecoder.h"

#include <algorithm>
#include <cmath>

#include "EngineCore/LowLevel/Movie/MOVColors.h"
#include "EngineCore/LowLevel/Sound/SNDSource.h"

namespace Corvane::EngineCore {

MOVDecoder::MOVDecoder(MOVFile& file, bool withSound) : m_file(file), m_withSound(withSound) {
    ogg_sync_init(&m_sync);
    vorbis_info_init(&m_soundInfo);
    vorbis_comment_init(&m_soundComment);
    if (!m_theora) return;
    m_theora->info_init(&m_info);
    m_theora->comment_init(&m_comment);
}

MOVDecoder::~MOVDecoder() {
    vorbis_block_clear(&m_block);
    vorbis_dsp_clear(&m_synthesis);
    vorbis_comment_clear(&m_soundComment);
    vorbis_info_clear(&m_soundInfo);
    ogg_sync_clear(&m_sync);
    if (!m_theora) return;
    m_theora->decode_free(m_decoder);
    m_theora->setup_free(m_setup);
    m_theora->comment_clear(&m_comment);
    m_theora->info_clear(&m_info);
}

MOVDecoder::Progress MOVDecoder::ReadPage() {
    ogg_page page;
    for (int found; (found = ogg_sync_pageout(&m_sync, &page)) != 1;) {
        // Bytes that belong to no page have been skipped.
        if (found < 0) continue;
        constexpr uint32_t kPiece = 16384;
        const bool isGrowing = m_file.IsGrowing();
        char* piece = ogg_sync_buffer(&m_sync, kPiece);
        const uint32_t size = piece ? m_file.Read(piece, kPiece) : 0;
        if (size == 0) return isGrowing ? Progress::kWaiting : Progress::kOver;
        ogg_sync_wrote(&m_sync, long(size));
    }
    if (ogg_page_bos(&page)) {
        BeginStream(page);
        return Progress::kDone;
    }
    // All streams begin before the first one goes on.
    m_haveStreamsBegun = true;
    const bool hasPictures = m_pictures && ogg_stream_pagein(m_pictures.get(), &page) == 0;
    if (hasPictures && m_decoder && m_firstNumber < 0 && ogg_page_granulepos(&page) > 0) {
        m_firstNumber =
            m_theora->granule_frame(m_decoder, ogg_page_granulepos(&page)) + 1 - ogg_page_packets(&page);
    }
    if (!hasPictures && m_sound) ogg_stream_pagein(m_sound.get(), &page);
    return Progress::kDone;
}

void MOVDecoder::BeginStream(ogg_page& page) {
    Stream stream(new ogg_stream_state);
    ogg_packet packet;
    ogg_stream_init(stream.get(), ogg_page_serialno(&page));
    ogg_stream_pagein(stream.get(), &page);
    if (ogg_stream_packetout(stream.get(), &packet) != 1) return;
    if (!m_pictures && m_theora->decode_headerin(&m_info, &m_comment, &m_setup, &packet) > 0) {
        m_pictures = std::move(stream);
        m_pictureHeaders = 1;
    } else if (m_withSound && !m_sound && vorbis_synthesis_idheader(&packet) &&
               vorbis_synthesis_headerin(&m_soundInfo, &m_soundComment, &packet) == 0) {
        m_sound = std::move(stream);
        m_soundHeaders = 1;
    }
}

MOVDecoder::Progress MOVDecoder::NextPacket(const Stream& stream, ogg_packet& packet) {
    for (int found; (found = ogg_stream_packetout(stream.get(), &packet)) != 1;) {
        // A page is missing, but there may be more behind it.
        if (found < 0) continue;
        // Not for the other stream to be read to its end.
        if (ogg_stream_eos(stream.get())) return Progress::kOver;
        if (const Progress progress = ReadPage(); progress != Progress::kDone) return progress;
    }
    m_usedSize += uint64_t(packet.bytes);
    return Progress::kDone;
}

MOVDecoder::Progress MOVDecoder::ReadHeaders() {
    constexpr int kHeaders = 3;
    if (!m_theora) return Progress::kOver;
    while (!m_pictures) {
        if (m_haveStreamsBegun) return Progress::kOver;
        if (const Progress progress = ReadPage(); progress != Progress::kDone) return progress;
    }
    ogg_packet packet;
    for (; m_pictureHeaders < kHeaders; ++m_pictureHeaders) {
        if (const Progress progress = NextPacket(m_pictures, packet); progress != Progress::kDone)
            return progress;
        if (m_theora->decode_headerin(&m_info, &m_comment, &m_setup, &packet) <= 0) return Progress::kOver;
    }
    for (; m_sound && m_soundHeaders < kHeaders; ++m_soundHeaders) {
        if (const Progress progress = NextPacket(m_sound, packet); progress != Progress::kDone)
            return progress;
        if (vorbis_synthesis_headerin(&m_soundInfo, &m_soundComment, &packet) != 0) return Progress::kOver;
    }
    if (m_decoder) return Progress::kDone;

    // Before anything is made of that size.
    if (std::max(m_info.frame_width, m_info.frame_height) > kMaxSide || GetWidth() == 0 || GetHeight() == 0 ||
        m_info.fps_numerator == 0 || m_info.fps_denominator == 0) {
        return Progress::kOver;
    }
    if (m_sound && (!SNDSource::IsFrequency(m_soundInfo.rate) ||
                    vorbis_synthesis_init(&m_synthesis, &m_soundInfo) != 0 ||
                    vorbis_block_init(&m_synthesis, &m_block) != 0)) {
        m_sound = nullptr;
    }
    m_decoder = m_theora->decode_alloc(&m_info, m_setup);
    return m_decoder ? Progress::kDone : Progress::kOver;
}

MOVDecoder::Progress MOVDecoder::DecodePicture() {
    for (;;) {
        ogg_packet packet;
        if (const Progress progress = NextPacket(m_pictures, packet); progress != Progress::kDone)
            return progress;
        const int64_t index = m_pictureCount++;
        // Instead of one that is damaged or stays the same, the last one is shown for longer.
        if (m_theora->decode_packetin(m_decoder, &packet, nullptr) != 0) continue;
        m_shownIndex = index;
        return Progress::kDone;
    }
}

void MOVDecoder::ConvertPicture(uint8_t* texels) {
    th_ycbcr_buffer planes;
    m_theora->decode_ycbcr_out(m_decoder, planes);
    const bool isHalfWide = planes[1].width < planes[0].width,
               isHalfHigh = planes[1].height < planes[0].height;
    const auto getRow = [&](const th_img_plane& plane, uint32_t y, bool isHalfWide, bool isHalfHigh) {
        return plane.data + ptrdiff_t(y >> isHalfHigh) * plane.stride + (m_info.pic_x >> isHalfWide);
    };
    const uint32_t width = GetWidth(), height = GetHeight();
    for (uint32_t row = 0; row < height; ++row) {
        const uint32_t y = m_info.pic_y + height - 1 - row;
        MOVColors::ConvertRow(getRow(planes[0], y, false, false),
                              getRow(planes[1], y, isHalfWide, isHalfHigh),
                              getRow(planes[2], y, isHalfWide, isHalfHigh), isHalfWide,
                              texels + size_t(row) * width * 4, width);
    }
}

MOVDecoder::Progress MOVDecoder::DecodeSound(Array<float>& samples) {
    // Only the end of a page tells where its sound belongs, and no page has more packets.
    constexpr int kMaxPackets = 255;
    int count = 0;
    do {
        ogg_packet packet;
        if (const Progress progress = NextPacket(m_sound, packet); progress != Progress::kDone)
            return progress;
        if (vorbis_synthesis(&m_block, &packet) == 0) vorbis_synthesis_blockin(&m_synthesis, &m_block);
        TakeSamples(samples);
    } while (!m_isSoundPlaced && m_synthesis.granulepos < 0 && ++count < kMaxPackets);
    if (!std::exchange(m_isSoundPlaced, true)) PlaceSound(samples);
    return Progress::kDone;
}

void MOVDecoder::TakeSamples(Array<float>& samples) {
    float** channels;
    while (const int count = vorbis_synthesis_pcmout(&m_synthesis, &channels)) {
        const uint32_t first = samples.AddEmpty(uint32_t(count));
        for (int i = 0; i < count && first != samples.kNone; ++i) {
            float sum = 0;
            for (int channel = 0; channel < m_soundInfo.channels; ++channel) sum += channels[channel][i];
            samples[first + uint32_t(i)] = sum / float(m_soundInfo.channels);
        }
        vorbis_synthesis_read(&m_synthesis, count);
    }
}

void MOVDecoder::PlaceSound(Array<float>& samples) const {
    if (m_synthesis.granulepos < 0) return;
    const double start = double(m_synthesis.granulepos - samples.GetCount());
    const double pictureStart = GetTime(std::max<int64_t>(m_firstNumber, 0)) * double(m_soundInfo.rate);
    const double delay = std::round(start - pictureStart);
    // A minute without sound is no film that was made so.
    if (std::abs(delay) > 60.0 * double(m_soundInfo.rate)) return;
    if (delay < 0) {
        samples.RemoveAt(0, std::min(uint32_t(-delay), samples.GetCount()));
        return;
    }
    const uint32_t count = samples.GetCount();
    if (samples.AddEmpty(uint32_t(delay)) != samples.kNone)
        std::rotate(samples.begin(), samples.begin() + count, samples.end());
}

}  // namespace Corvane::EngineCore
