#include "EngineCore/LowLevel/Core/ImageUtils.h"

#include <bit>

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/ImageCodec.h"

namespace Corvane::EngineCore {

using ImageCodec::Read;

namespace {

constexpr uint32_t kHeaderSize = 52;
constexpr uint32_t kTag = 0x21525650;  // "PVR!"

ImageUtils::Format ReadFormat(const uint8_t* data) {
    const bool hasAlpha = Read<uint32_t>(data + 40) != 0;
    switch (data[16]) {
        case 0x0C:
        case 0x18:
            return hasAlpha ? ImageUtils::kPVRTCA2 : ImageUtils::kPVRTC2;
        case 0x0D:
        case 0x19:
            return hasAlpha ? ImageUtils::kPVRTCA4 : ImageUtils::kPVRTC4;
        case 0x36:
            return ImageUtils::kETC1;
        default:
            return ImageUtils::kNoFormat;
    }
}

// ETC1: each half of a block has a base colour and a table of steps that are added to all three channels.

uint32_t AddStep(const int base[3], int step) {
    uint32_t color = 0;
    for (int i = 0; i < 3; ++i) color |= uint32_t(std::clamp(base[i] + step, 0, 255)) << 8 * i;
    return color;
}

void DecodeETC1Block(const uint8_t* block, uint32_t texels[16]) {
    constexpr int kSteps[8][2] = {{2, 8},   {5, 17},  {9, 29},   {13, 42},
                                  {18, 60}, {24, 80}, {33, 106}, {47, 183}};
    const bool differential = block[3] & 2, halvesAreRows = block[3] & 1;

    uint32_t palettes[2][4];
    int bases[2][3];
    for (int i = 0; i < 3; ++i) {
        if (differential) {
            const int first = block[i] >> 3, difference = (block[i] & 7) - (block[i] & 4) * 2;
            const int second = (first + difference) & 31;
            bases[0][i] = first << 3 | first >> 2;
            bases[1][i] = second << 3 | second >> 2;
        } else {
            bases[0][i] = (block[i] >> 4) * 17;
            bases[1][i] = (block[i] & 15) * 17;
        }
    }
    for (int half = 0; half < 2; ++half) {
        const int* steps = kSteps[block[3] >> (half == 0 ? 5 : 2) & 7];
        palettes[half][0] = AddStep(bases[half], steps[0]);
        palettes[half][1] = AddStep(bases[half], steps[1]);
        palettes[half][2] = AddStep(bases[half], -steps[0]);
        palettes[half][3] = AddStep(bases[half], -steps[1]);
    }

    // Indices run down the columns; their high and low bits lie apart, the first texel in the lowest bit.
    const uint32_t highBits = block[4] << 8 | block[5], lowBits = block[6] << 8 | block[7];
    for (uint32_t i = 0; i < 16; ++i) {
        const uint32_t x = i / 4, y = i % 4;
        const uint32_t index = (highBits >> i & 1) << 1 | (lowBits >> i & 1);
        texels[4 * y + x] = palettes[(halvesAreRows ? y : x) / 2][index];
    }
}

// PVRTC: two small pictures, one texel a block, are enlarged to full size; each texel mixes the two by its
// own weight.

/// Four channels of 16 bits, which are computed all at once. Red is the lowest.
using Channels = uint64_t;

constexpr Channels kColorMask = 0x0000FFFFFFFFFFFF;

Channels Pack(uint64_t red, uint64_t green, uint64_t blue, uint64_t alpha) {
    return red | green << 16 | blue << 32 | alpha << 48;
}

/// The two colours of a block: 5 bits for red, green and blue, 4 for alpha.
struct BlockColors {
    Channels a, b;
};

BlockColors ReadColors(uint32_t word) {
    const auto extend3 = [](uint32_t value) { return (value & 7) << 2 | (value & 7) >> 1; };
    const auto extend4 = [](uint32_t value) { return (value & 15) << 1 | (value & 15) >> 3; };
    const Channels a = word & 0x8000 ? Pack(word >> 10 & 31, word >> 5 & 31, extend4(word >> 1), 15)
                                     : Pack(extend4(word >> 8), extend4(word >> 4), extend3(word >> 1),
                                            (word >> 12 & 7) << 1);
    const Channels b = word & 0x80000000 ? Pack(word >> 26 & 31, word >> 21 & 31, word >> 16 & 31, 15)
                                         : Pack(extend4(word >> 24), extend4(word >> 20), extend4(word >> 16),
                                                (word >> 28 & 7) << 1);
    return {a, b};
}

/// The colours at a position between two others, times their distance.
BlockColors Interpolate(const BlockColors& first, const BlockColors& second, uint32_t distance,
                        uint32_t position) {
    const uint32_t rest = distance - position;
    return {first.a * rest + second.a * position, first.b * rest + second.b * position};
}

/// How much of the second colour a texel takes, in eighths.
constexpr uint8_t kWeights[4] = {0, 3, 5, 8};
/// Added to the weight of a texel that is transparent whatever its colours say.
constexpr uint8_t kTransparent = 16;

/// A level whose blocks are 8 (2 bits a texel) or 4 (4 bits a texel) texels wide and 4 high.
template <uint32_t kBlockWidth>
class PVRTCLevel {
public:
    PVRTCLevel(uint32_t width, uint32_t height, const uint8_t* source)
        : m_blocksX(std::max(2u, width / kBlockWidth)),
          m_blocksY(std::max(2u, height / 4)),
          m_pitch(m_blocksX * kBlockWidth),
          m_source(source) {}

    /// False without memory.
    bool ReadWeights() {
        if (m_weights.AddEmpty(m_pitch * m_blocksY * 4) == m_weights.kNone) return false;
        for (uint32_t y = 0; y < m_blocksY; ++y) {
            for (uint32_t x = 0; x < m_blocksX; ++x)
                ReadBlockWeights(GetBlock(x, y), m_weights.GetData() + y * 4 * m_pitch + x * kBlockWidth);
        }
        if (kBlockWidth == 8) InterpolateWeights();
        return true;
    }

    template <uint32_t kBytesPerPixel>
    void Decode(uint32_t width, uint32_t height, uint8_t* destination) const {
        // Between the centres of four neighbours the colours change evenly. The picture repeats at its edges.
        for (uint32_t y = 0; y < m_blocksY; ++y) {
            for (uint32_t x = 0; x < m_blocksX; ++x) {
                const uint32_t nextX = (x + 1) % m_blocksX, nextY = (y + 1) % m_blocksY;
                const BlockColors topLeft = GetColors(x, y), topRight = GetColors(nextX, y);
                const BlockColors bottomLeft = GetColors(x, nextY), bottomRight = GetColors(nextX, nextY);
                for (uint32_t row = 0; row < 4; ++row) {
                    const uint32_t pixelY = (y * 4 + 2 + row) % (m_blocksY * 4);
                    if (pixelY >= height) continue;
                    DecodeRow<kBytesPerPixel>(
                        Interpolate(topLeft, bottomLeft, 4, row), Interpolate(topRight, bottomRight, 4, row),
                        x * kBlockWidth + kBlockWidth / 2, width, m_weights.GetData() + pixelY * m_pitch,
                        destination + size_t(pixelY) * width * kBytesPerPixel);
                }
            }
        }
    }

private:
    template <uint32_t kBytesPerPixel>
    void DecodeRow(const BlockColors& left, const BlockColors& right, uint32_t firstX, uint32_t width,
                   const uint8_t* weights, uint8_t* pixels) const {
        const uint32_t lastX = m_pitch - 1;  // all ones, as sides are powers of two
        for (uint32_t i = 0; i < kBlockWidth; ++i) {
            const uint32_t x = (firstX + i) & lastX;
            if (x >= width) continue;
            const uint32_t color = Mix(Interpolate(left, right, kBlockWidth, i), weights[x]);
            std::memcpy(pixels + x * kBytesPerPixel, &color, kBytesPerPixel);
        }
    }

    /// Blocks lie in the order of a Z: the bits of their two positions alternate, as far as both sides have
    /// bits.
    const uint8_t* GetBlock(uint32_t x, uint32_t y) const {
        const uint32_t sharedBits = std::countr_zero(std::min(m_blocksX, m_blocksY));
        uint32_t index = (m_blocksX > m_blocksY ? x : y) >> sharedBits << 2 * sharedBits;
        for (uint32_t i = 0; i < sharedBits; ++i)
            index |= (y >> i & 1) << 2 * i | (x >> i & 1) << (2 * i + 1);
        return m_source + size_t(index) * 8;
    }
    BlockColors GetColors(uint32_t x, uint32_t y) const {
        return ReadColors(Read<uint32_t>(GetBlock(x, y) + 4));
    }

    void ReadBlockWeights(const uint8_t* block, uint8_t* weights) const {
        uint32_t bits = Read<uint32_t>(block);
        const bool otherMode = block[4] & 1;
        if (kBlockWidth == 4) {
            constexpr uint8_t kOtherWeights[4] = {0, 4, 4 + kTransparent, 8};
            const uint8_t* table = otherMode ? kOtherWeights : kWeights;
            for (uint32_t i = 0; i < 16; ++i) weights[i / 4 * m_pitch + i % 4] = table[bits >> 2 * i & 3];
            return;
        }
        if (!otherMode) {
            for (uint32_t i = 0; i < 32; ++i) weights[i / 8 * m_pitch + i % 8] = bits >> i & 1 ? 8 : 0;
            return;
        }
        // Every second texel has two bits. Those of the first and of the middle one also tell, in their low
        // bits, which neighbours the texels between them take; the high bit then stands for both.
        const bool oneDirection = bits & 1, vertical = bits >> 20 & 1;
        const uint8_t missing = !oneDirection ? kFromAll : vertical ? kFromRows : kFromColumns;
        const uint32_t usedBits = oneDirection ? 1 | 1 << 20 : 1;
        bits = (bits & ~usedBits) | (bits >> 1 & usedBits);
        for (uint32_t i = 0; i < 32; ++i) {
            const uint32_t row = i / 8, column = i % 8;
            const bool stored = (row + column) % 2 == 0;
            weights[row * m_pitch + column] = stored ? kWeights[bits >> i / 2 * 2 & 3] : missing;
        }
    }

    void InterpolateWeights() {
        const uint32_t height = m_blocksY * 4;
        for (uint32_t y = 0; y < height; ++y) {
            uint8_t* row = m_weights.GetData() + y * m_pitch;
            const uint8_t* above = m_weights.GetData() + (y + height - 1) % height * m_pitch;
            const uint8_t* below = m_weights.GetData() + (y + 1) % height * m_pitch;
            for (uint32_t x = 0; x < m_pitch; ++x) {
                if (row[x] < kFromAll) continue;
                const uint32_t columns = row[(x + m_pitch - 1) % m_pitch] + row[(x + 1) % m_pitch];
                const uint32_t rows = above[x] + below[x];
                row[x] = row[x] == kFromAll ? (columns + rows + 2) / 4
                                            : ((row[x] == kFromRows ? rows : columns) + 1) / 2;
            }
        }
    }

    static uint32_t Mix(const BlockColors& colors, uint8_t weight) {
        const uint32_t eighths = weight % kTransparent;
        const Channels mixed = ToBytes(colors.a) * (8 - eighths) + ToBytes(colors.b) * eighths;
        const uint32_t alpha = weight >= kTransparent ? 0 : mixed >> 51 & 255;
        return (mixed >> 3 & 255) | (mixed >> 19 & 255) << 8 | (mixed >> 35 & 255) << 16 | alpha << 24;
    }
    /// The sums of the enlargement as values up to 255.
    static Channels ToBytes(Channels sums) {
        constexpr uint32_t kExtraBits = kBlockWidth == 8 ? 1 : 0;
        const Channels color = sums & kColorMask;
        const uint64_t alpha = sums >> (48 + kExtraBits);
        return (color >> (1 + kExtraBits) & 0x00FF00FF00FF) + (color >> (6 + kExtraBits) & 0x000700070007) +
               ((alpha + (alpha >> 4)) << 48);
    }

    /// Marks of weights that come from the neighbours.
    static constexpr uint8_t kFromAll = 32, kFromRows = 33, kFromColumns = 34;

    const uint32_t m_blocksX, m_blocksY, m_pitch;
    const uint8_t* const m_source;
    Array<uint8_t> m_weights;
};

template <uint32_t kBlockWidth, uint32_t kBytesPerPixel>
bool DecodeLevel(uint32_t width, uint32_t height, const uint8_t* source, uint8_t* destination) {
    PVRTCLevel<kBlockWidth> level(width, height, source);
    if (!level.ReadWeights()) return false;
    level.template Decode<kBytesPerPixel>(width, height, destination);
    return true;
}

}  // namespace

bool ImageUtils::ReadHeaderInfosPVR(const uint8_t* data, uint32_t size, Header& header) {
    if (!data || size < kHeaderSize || Read<uint32_t>(data + 44) != kTag) return false;
    header = {};
    header.format = ReadFormat(data);
    header.height = Read<uint32_t>(data + 4);
    header.width = Read<uint32_t>(data + 8);
    header.mipCount = Read<uint32_t>(data + 12);
    // The file counts the levels besides the first.
    if (header.mipCount != UINT32_MAX) ++header.mipCount;
    header.bytesPerPixel = header.format == kPVRTCA2 || header.format == kPVRTCA4 ? 4 : 3;
    header.dataOffset = kHeaderSize;
    return GetCompressedSize(header.format, header.width, header.height) != 0 &&
           ImageCodec::CheckLevels(header, size - kHeaderSize);
}

bool ImageUtils::DecompressPVR(const uint8_t* data, uint32_t size, const Header& header, uint8_t* pixels) {
    Header own;
    return pixels && ReadHeaderInfosPVR(data, size, own) && own == header &&
           DecompressLevel(own.format, own.width, own.height, data + own.dataOffset, size - own.dataOffset,
                           pixels);
}

void ImageCodec::DecodeETC1(uint32_t width, uint32_t height, const uint8_t* source, uint8_t* destination) {
    DecodeBlocks<3, 8, DecodeETC1Block>(width, height, source, destination);
}

bool ImageCodec::DecodePVRTC(ImageUtils::Format format, uint32_t width, uint32_t height,
                             const uint8_t* source, uint8_t* destination) {
    switch (format) {
        case ImageUtils::kPVRTC2:
            return DecodeLevel<8, 3>(width, height, source, destination);
        case ImageUtils::kPVRTC4:
            return DecodeLevel<4, 3>(width, height, source, destination);
        case ImageUtils::kPVRTCA2:
            return DecodeLevel<8, 4>(width, height, source, destination);
        case ImageUtils::kPVRTCA4:
            return DecodeLevel<4, 4>(width, height, source, destination);
        default:
            return false;
    }
}

}  // namespace Corvane::EngineCore
