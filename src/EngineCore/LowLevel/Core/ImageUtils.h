#pragma once

#include <atomic>
#include <cstdint>
#include <span>

#include "EngineCore/LowLevel/Core/Buffer.h"
#include "EngineCore/LowLevel/Core/String.h"
#include "EngineCore/LowLevel/Core/Thread.h"

namespace Corvane::EngineCore {

/// Image files and pixel blocks in memory. Pixels are rows of `bytesPerPixel` bytes a pixel, in the order R,
/// G, B and perhaps A. Row 0 is the bottom row of the picture. DDS and PVR files hold their rows in this
/// order themselves, since devices take their data as it is. Every function answers whether it could.
class ImageUtils {
public:
    /// Pixel formats; the numbers are those of stored files.
    enum Format : uint8_t {
        kNoFormat = 0,
        kRGB = 1,
        kBGR = 2,
        kRGBA = 3,
        kRGBA4 = 4,  ///< this and the following even codes hold the same bytes as the code before them
        kBGRA = 5,
        kBGRA4 = 6,
        kARGB = 7,
        kARGB4 = 8,
        kABGR = 9,
        kABGR4 = 10,
        kDXT1 = 11,
        kDXT3 = 12,
        kDXT5 = 13,
        kDepth32 = 14,
        kDepth24 = 15,
        kDepth16 = 16,
        kTexel32 = 17,
        kPVRTC2 = 18,
        kPVRTC4 = 19,
        kPVRTCA2 = 20,
        kPVRTCA4 = 21,
        kTexel16 = 22,
        kETC1 = 23,
        kHalfFloats = 24,  ///< RGBA that the device draws for itself; no file has it
    };

    /// What a header announces has been checked: the sides are in 1..`kMaxSide`, and the file can hold the
    /// levels.
    struct Header {
        uint32_t width = 0;
        uint32_t height = 0;
        uint32_t bytesPerPixel = 0;  ///< after decoding
        Format format = kNoFormat;   ///< of the file's data; uncompressed 32-bit DDS data count as `kARGB`
        uint32_t mipCount = 1;
        uint32_t dataOffset = 0;  ///< of the first level in the file

        bool operator==(const Header&) const = default;
    };

    /// What is known of a file that holds texels as devices take them.
    struct Container {
        const char* tag;
        uint32_t tagOffset;
        Format firstFormat;
        Format lastFormat;
        const char* formats;  ///< as people call them
        bool isDeflated = false;
    };
    /// What the engine does with one kind of image file.
    struct FileFormat {
        const char* extension;
        bool (*readHeader)(const uint8_t* data, uint32_t size, Header& header);
        /// Null when only textures take such files.
        bool (*decompress)(const uint8_t* data, uint32_t size, const Header& header, uint8_t* pixels);
        /// Takes 3 or 4 bytes a pixel. Null when such files are only read.
        bool (*compress)(uint32_t width, uint32_t height, uint32_t bytesPerPixel, const uint8_t* pixels,
                         Buffer& file);
        /// Null for pictures.
        const Container* container = nullptr;
    };
    /// By the ending of a file's name; null for any other.
    static const FileFormat* FindFileFormat(const String& name);
    /// Those that textures can have, from what people paint to what devices take.
    static std::span<const FileFormat> GetTextureFormats();

    /// Larger pictures are refused: no device takes them, and the bytes of smaller ones can be counted in 32
    /// bits.
    static constexpr uint32_t kMaxSide = 16384;

    /// True colour of 24 or 32 bits, run-length encoded or not.
    static bool ReadHeaderInfosTGA(const uint8_t* data, uint32_t size, Header& header);
    /// Colour only, no grey-scale and no CMYK.
    static bool ReadHeaderInfosJPG(const uint8_t* data, uint32_t size, Header& header);
    /// Uncompressed, of 24 or 32 bits.
    static bool ReadHeaderInfosBMP(const uint8_t* data, uint32_t size, Header& header);
    static bool ReadHeaderInfosPPM(const uint8_t* data, uint32_t size, Header& header);
    /// Also reads the header of a DDZ file, in which a zlib stream stands in place of the levels.
    static bool ReadHeaderInfosDDS(const uint8_t* data, uint32_t size, Header& header);
    /// PVRTC, and ETC1 in the same container.
    static bool ReadHeaderInfosPVR(const uint8_t* data, uint32_t size, Header& header);

    /// Decode a whole file's first level into the pixels that its header announces.
    static bool DecompressTGA(const uint8_t* data, uint32_t size, const Header& header, uint8_t* pixels);
    static bool DecompressJPG(const uint8_t* data, uint32_t size, const Header& header, uint8_t* pixels);
    static bool DecompressBMP(const uint8_t* data, uint32_t size, const Header& header, uint8_t* pixels);
    static bool DecompressPPM(const uint8_t* data, uint32_t size, const Header& header, uint8_t* pixels);
    static bool DecompressDDS(const uint8_t* data, uint32_t size, const Header& header, uint8_t* pixels);
    static bool DecompressPVR(const uint8_t* data, uint32_t size, const Header& header, uint8_t* pixels);

    /// The bytes of one level in a compressed format; 0 for other formats, and for sides that are no powers
    /// of two in PVRTC.
    static uint32_t GetCompressedSize(Format format, uint32_t width, uint32_t height);
    /// Decodes one level of any compressed format into RGB (DXT1, PVRTC without alpha, ETC1) or RGBA.
    static bool DecompressLevel(Format format, uint32_t width, uint32_t height, const uint8_t* source,
                                uint32_t sourceSize, uint8_t* destination);
    /// The opposite, for DXT only. The destination has the size that `GetCompressedSize` tells.
    static bool CompressLevel(Format format, uint32_t width, uint32_t height, const uint8_t* source,
                              uint8_t* destination);
    static bool DecompressR5G6B5(uint32_t width, uint32_t height, const uint8_t* source,
                                 uint8_t* destination);

    /// Append an encoded picture to the file. TGA takes 3 or 4 bytes a pixel, and with `keepChannelOrder`
    /// writes them as they are; BMP and PPM leave alpha out; JPEG takes 3 bytes only.
    static bool CompressTGA(uint32_t width, uint32_t height, uint32_t bytesPerPixel, const uint8_t* pixels,
                            Buffer& file, bool runLength, bool keepChannelOrder = false);
    static bool CompressJPG(uint32_t width, uint32_t height, uint32_t bytesPerPixel, const uint8_t* pixels,
                            Buffer& file, uint8_t quality);
    static bool CompressBMP(uint32_t width, uint32_t height, uint32_t bytesPerPixel, const uint8_t* pixels,
                            Buffer& file);
    static bool CompressPPM(uint32_t width, uint32_t height, uint32_t bytesPerPixel, const uint8_t* pixels,
                            Buffer& file);
    static bool WriteTGA(const String& path, uint32_t width, uint32_t height, uint32_t bytesPerPixel,
                         const uint8_t* pixels, bool runLength, bool keepChannelOrder = false);

    /// Converts between formats 1 to 10; a missing alpha becomes 255. Source and destination may be the same.
    static bool Convert(uint32_t width, uint32_t height, const uint8_t* source, Format sourceFormat,
                        uint8_t* destination, Format destinationFormat);
    /// Averages where the picture shrinks and interpolates where it grows.
    static bool Resample(uint32_t sourceWidth, uint32_t sourceHeight, uint32_t bytesPerPixel,
                         const uint8_t* source, uint32_t width, uint32_t height, uint8_t* destination);
    /// Reverses the order of the rows, or of the pixels in each row.
    static bool Flip(uint32_t width, uint32_t height, uint32_t bytesPerPixel, uint8_t* pixels,
                     bool vertically);
    /// Fills a buffer with black and opaque pixels of 4 bytes.
    static bool MakeBlack(uint32_t width, uint32_t height, Buffer& pixels);

    // Pictures with several levels have sides that are powers of two.

    /// The size of a picture with its smaller levels. Each level has half the sides of the one before it, and
    /// a side of one pixel stays.
    static uint32_t GetLevelsSize(uint32_t width, uint32_t height, uint32_t bytesPerPixel,
                                  uint32_t levelCount);
    /// Makes the smaller levels, which lie behind the first one: each of their pixels is the average of four.
    static void MakeSmallerLevels(uint32_t width, uint32_t height, uint32_t bytesPerPixel,
                                  uint32_t levelCount, uint8_t* levels);

    /// Decodes a JPEG file on its own thread into RGB pixels of the size asked for, with smaller levels.
    class JPGDecompressor : public Thread {
    public:
        JPGDecompressor(Buffer&& file, uint32_t width, uint32_t height, uint32_t levelCount = 1);
        /// Doesn't wait for the end of a picture that nobody wants any more.
        ~JPGDecompressor() override {
            m_cancelled = true;
            Wait();
        }

        uint32_t GetWidth() const { return m_width; }
        uint32_t GetHeight() const { return m_height; }
        uint32_t GetLevelCount() const { return m_levelCount; }
        /// The pixels once the thread has ended, or null when the file could not be decoded.
        const uint8_t* GetPixels() const { return m_pixels.GetData(); }
        uint32_t GetPixelsSize() const { return m_pixels.GetSize(); }

        /// Decodes on the calling thread, for when `Start` fails.
        void Run() override;

    private:
        bool Decode();

        std::atomic<bool> m_cancelled = false;
        Buffer m_file;
        Buffer m_pixels;
        uint32_t m_width;
        uint32_t m_height;
        uint32_t m_levelCount;
    };
};

}  // namespace Corvane::EngineCore
