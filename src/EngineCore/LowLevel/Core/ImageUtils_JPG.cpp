#include "EngineCore/LowLevel/Core/ImageUtils.h"

#include <sys/resource.h>

#include <csetjmp>
#include <cstdio>

// They need what stands above.
#include <jerror.h>
#include <jpeglib.h>

#include "EngineCore/LowLevel/Core/ImageCodec.h"

namespace Corvane::EngineCore {

namespace {

/// Keeps the library's errors from ending the program and from writing to the console.
struct ErrorHandler : jpeg_error_mgr {
    std::jmp_buf escape;

    ErrorHandler() {
        jpeg_std_error(this);
        error_exit = Leave;
        output_message = [](j_common_ptr) {};
        emit_message = [](j_common_ptr codec, int level) {
            if (level < 0 && IsDataMissing(codec)) Leave(codec);
        };
    }
    /// The library only warns and fills the picture up with grey.
    static bool IsDataMissing(j_common_ptr codec) {
        if (codec->err->msg_code == JWRN_HIT_MARKER) return true;
        // Without its last scans a progressive picture is blurred; others may lack no more than the end
        // marker.
        return codec->err->msg_code == JWRN_JPEG_EOF &&
               reinterpret_cast<j_decompress_ptr>(codec)->progressive_mode;
    }
    [[noreturn]] static void Leave(j_common_ptr codec) {
        std::longjmp(static_cast<ErrorHandler*>(codec->err)->escape, 1);
    }

    /// Runs the calls of the library in `work`; false at the first error. They are left at once, so `work`
    /// may have no local objects with destructors.
    template <typename Work>
    bool Try(Work work) {
        if (setjmp(escape)) return false;
        return work();
    }
};

/// Lets go of a file that takes too long.
struct Supervisor : jpeg_progress_mgr {
    /// Pictures have some ten. Each takes time for the whole picture, even if it adds nothing.
    static constexpr int kMostScans = 100;

    explicit Supervisor(const std::atomic<bool>* cancelledFlag) : cancelled(cancelledFlag) {
        progress_monitor = [](j_common_ptr codec) {
            const auto* self = static_cast<Supervisor*>(codec->progress);
            const bool isCancelled = self->cancelled && *self->cancelled;
            if (isCancelled || reinterpret_cast<j_decompress_ptr>(codec)->input_scan_number > kMostScans)
                ErrorHandler::Leave(codec);
        };
    }

    const std::atomic<bool>* cancelled;
};

/// Writes to the end of a buffer.
struct Destination : jpeg_destination_mgr {
    explicit Destination(Buffer& buffer) : file(buffer) {
        init_destination = AddRoom;
        empty_output_buffer = [](j_compress_ptr encoder) -> boolean {
            AddRoom(encoder);
            return TRUE;
        };
        term_destination = [](j_compress_ptr encoder) {
            Buffer& file = static_cast<Destination*>(encoder->dest)->file;
            file.SetDataSize(file.GetSize() - uint32_t(encoder->dest->free_in_buffer));
        };
    }
    static void AddRoom(j_compress_ptr encoder) {
        Buffer& file = static_cast<Destination*>(encoder->dest)->file;
        const uint32_t size = file.GetSize();
        const uint32_t room = std::max(size, 64u << 10);
        if (!file.AddData(room, nullptr)) ErrorHandler::Leave(reinterpret_cast<j_common_ptr>(encoder));
        encoder->dest->next_output_byte = file.GetData() + size;
        encoder->dest->free_in_buffer = room;
    }

    Buffer& file;
};

/// To be called within `ErrorHandler::Try`.
bool ReadHeader(jpeg_decompress_struct& decoder, const uint8_t* data, uint32_t size,
                ImageUtils::Header& header) {
    jpeg_create_decompress(&decoder);
    jpeg_mem_src(&decoder, data, size);
    jpeg_read_header(&decoder, TRUE);
    if (decoder.jpeg_color_space != JCS_RGB && decoder.jpeg_color_space != JCS_YCbCr) return false;

    header = {};
    header.width = decoder.image_width;
    header.height = decoder.image_height;
    header.bytesPerPixel = 3;
    header.format = ImageUtils::kRGB;
    // Even a flat area of 16 x 16 pixels takes some bits.
    constexpr uint32_t kMostPixelsPerByte = 512;
    // A picture with several scans takes 9 bytes of memory for each pixel until it is whole.
    constexpr uint32_t kMostPixels = 8192 * 8192;
    if (uint64_t(header.width) * header.height > kMostPixels) return false;
    return ImageCodec::CheckSize(header, uint64_t(header.width) * header.height / kMostPixelsPerByte, size);
}

/// Gives up as soon as another thread sets the flag, if there is one.
bool Decompress(const uint8_t* data, uint32_t size, const ImageUtils::Header& header, uint8_t* pixels,
                const std::atomic<bool>* cancelled) {
    if (!data || size == 0 || !pixels) return false;
    jpeg_decompress_struct decoder = {};
    ErrorHandler errors;
    Supervisor supervisor(cancelled);
    decoder.err = &errors;
    const bool decoded = errors.Try([&] {
        ImageUtils::Header own;
        if (!ReadHeader(decoder, data, size, own) || own != header) return false;
        decoder.progress = &supervisor;
        decoder.out_color_space = JCS_RGB;
        jpeg_start_decompress(&decoder);
        while (decoder.output_scanline < own.height) {
            // The file begins with the top row.
            JSAMPROW row = pixels + size_t(own.height - 1 - decoder.output_scanline) * own.width * 3;
            jpeg_read_scanlines(&decoder, &row, 1);
        }
        return true;
    });
    jpeg_destroy_decompress(&decoder);
    return decoded;
}

}  // namespace

bool ImageUtils::ReadHeaderInfosJPG(const uint8_t* data, uint32_t size, Header& header) {
    if (!data || size == 0) return false;
    jpeg_decompress_struct decoder = {};
    ErrorHandler errors;
    decoder.err = &errors;
    const bool read = errors.Try([&] { return ReadHeader(decoder, data, size, header); });
    jpeg_destroy_decompress(&decoder);
    return read;
}

bool ImageUtils::DecompressJPG(const uint8_t* data, uint32_t size, const Header& header, uint8_t* pixels) {
    return Decompress(data, size, header, pixels, nullptr);
}

bool ImageUtils::CompressJPG(uint32_t width, uint32_t height, uint32_t bytesPerPixel, const uint8_t* pixels,
                             Buffer& file, uint8_t quality) {
    if (!pixels || bytesPerPixel != 3) return false;
    jpeg_compress_struct encoder = {};
    ErrorHandler errors;
    encoder.err = &errors;
    Destination destination(file);
    const uint32_t start = file.GetSize();
    const bool encoded = errors.Try([&] {
        jpeg_create_compress(&encoder);
        encoder.dest = &destination;
        encoder.image_width = width;
        encoder.image_height = height;
        encoder.input_components = 3;
        encoder.in_color_space = JCS_RGB;
        jpeg_set_defaults(&encoder);
        jpeg_set_quality(&encoder, quality, TRUE);
        jpeg_start_compress(&encoder, TRUE);
        while (encoder.next_scanline < height) {
            JSAMPROW row =
                const_cast<uint8_t*>(pixels) + size_t(height - 1 - encoder.next_scanline) * width * 3;
            jpeg_write_scanlines(&encoder, &row, 1);
        }
        jpeg_finish_compress(&encoder);
        return true;
    });
    jpeg_destroy_compress(&encoder);
    if (!encoded) file.SetDataSize(start);
    return encoded;
}

ImageUtils::JPGDecompressor::JPGDecompressor(Buffer&& file, uint32_t width, uint32_t height,
                                             uint32_t levelCount)
    : m_file(std::move(file)), m_width(width), m_height(height), m_levelCount(levelCount) {
    SetName("JPGDecompressorThread");
}

void ImageUtils::JPGDecompressor::Run() {
    // A scene may have a hundred pictures, and its frames go first. Linux takes a thread for a process.
    if (IsRunning()) setpriority(PRIO_PROCESS, 0, 10);
    if (Decode() && !m_cancelled)
        MakeSmallerLevels(m_width, m_height, 3, m_levelCount, m_pixels.GetData());
    else
        m_pixels.Empty(true);
    m_file.Empty(true);
}

bool ImageUtils::JPGDecompressor::Decode() {
    Header header;
    if (!ReadHeaderInfosJPG(m_file.GetData(), m_file.GetSize(), header)) return false;
    if (!ImageCodec::IsValidSize(m_width, m_height)) return false;
    if (!m_pixels.SetDataSize(GetLevelsSize(m_width, m_height, 3, m_levelCount))) return false;
    if (header.width == m_width && header.height == m_height)
        return Decompress(m_file.GetData(), m_file.GetSize(), header, m_pixels.GetData(), &m_cancelled);

    Buffer picture;
    return picture.SetDataSize(header.width * header.height * 3) &&
           Decompress(m_file.GetData(), m_file.GetSize(), header, picture.GetData(), &m_cancelled) &&
           !m_cancelled &&
           Resample(header.width, header.height, 3, picture.GetData(), m_width, m_height, m_pixels.GetData());
}

}  // namespace Corvane::EngineCore
