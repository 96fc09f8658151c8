#pragma once

#include <vorbis/codec.h>

#include <algorithm>
#include <memory>

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Movie/MOVFile.h"
#include "EngineCore/LowLevel/Movie/TheoraLibrary.h"

namespace Corvane::EngineCore {

/// Decodes a film: the first Theora stream of an Ogg file and, if there is one, the first Vorbis stream. It
/// goes through the file once. It knows neither threads nor time.
class MOVDecoder : public Allocated<Memory::kGeneral> {
public:
    enum class Progress {
        kDone,
        kWaiting,  ///< for more of the file
        kOver,
    };

    /// Larger pictures would take hundreds of megabytes.
    static constexpr uint32_t kMaxSide = 4096;

    MOVDecoder(MOVFile& file, bool withSound);
    MOVDecoder(const MOVDecoder&) = delete;
    MOVDecoder& operator=(const MOVDecoder&) = delete;
    ~MOVDecoder();

    /// Comes before all that follows, and may be repeated. It is over when this is no film.
    Progress ReadHeaders();

    uint16_t GetWidth() const { return uint16_t(m_info.pic_width); }
    uint16_t GetHeight() const { return uint16_t(m_info.pic_height); }
    /// 0 without sound.
    int GetSoundFrequency() const { return m_sound ? int(m_soundInfo.rate) : 0; }

    /// Goes on to the next picture that is another one.
    Progress DecodePicture();
    /// When the last picture began, and when it ends as far as is known, in seconds.
    double GetPictureStart() const { return GetTime(m_shownIndex); }
    double GetPictureEnd() const { return GetTime(m_pictureCount); }
    /// How much of the file has been decoded, from 0 to 1.
    float GetProgress() const { return float(double(m_usedSize) / std::max(m_file.file.GetTotalSize(), 1u)); }
    /// Into the bytes R, G, B, A; the bottom row first.
    void ConvertPicture(uint8_t* texels);

    /// Appends the next samples, of all channels together. The first belongs to the first picture.
    Progress DecodeSound(Array<float>& samples);

private:
    struct FreeStream {
        void operator()(ogg_stream_state* stream) const {
            ogg_stream_clear(stream);
            delete stream;
        }
    };
    using Stream = std::unique_ptr<ogg_stream_state, FreeStream>;

    double GetTime(int64_t picture) const {
        return double(picture) * m_info.fps_denominator / m_info.fps_numerator;
    }
    Progress ReadPage();
    void BeginStream(ogg_page& page);
    Progress NextPacket(const Stream& stream, ogg_packet& packet);
    void TakeSamples(Array<float>& samples);
    void PlaceSound(Array<float>& samples) const;

    /// Null on a system without; then nothing is a film.
    const TheoraLibrary* const m_theora = TheoraLibrary::Load();
    MOVFile& m_file;
    const bool m_withSound;
    ogg_sync_state m_sync;
    bool m_haveStreamsBegun = false;
    uint64_t m_usedSize = 0;

    Stream m_pictures;
    int m_pictureHeaders = 0;
    th_info m_info = {};
    th_comment m_comment = {};
    th_setup_info* m_setup = nullptr;
    th_dec_ctx* m_decoder = nullptr;
    int64_t m_pictureCount = 0;
    int64_t m_shownIndex = 0;
    /// The number that the first picture has in the file, where that is known.
    int64_t m_firstNumber = -1;

    Stream m_sound;
    int m_soundHeaders = 0;
    vorbis_info m_soundInfo;
    vorbis_comment m_soundComment;
    vorbis_dsp_state m_synthesis = {};
    vorbis_block m_block = {};
    bool m_isSoundPlaced = false;
};

}  // namespace Corvane::EngineCore
