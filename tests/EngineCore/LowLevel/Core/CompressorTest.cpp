#include "EngineCore/LowLevel/Core/Compressor.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace Corvane::EngineCore {

namespace {

using Decompress = bool(const uint8_t*, uint32_t, uint8_t*, uint32_t&);

std::string Unpack(Decompress* decompress, const std::vector<uint8_t>& packed, uint32_t room) {
    std::vector<uint8_t> content(room);
    uint32_t size = room;
    if (!decompress(packed.data(), uint32_t(packed.size()), content.data(), size)) return "failed";
    EXPECT_LE(size, room);
    return {content.begin(), content.begin() + size};
}

}  // namespace

TEST(CompressorTest, RestoresWhatItCompressed) {
    const std::string text(5000, 'x');
    Buffer packed;
    ASSERT_TRUE(Compressor::CompressZLIB(reinterpret_cast<const uint8_t*>(text.data()), 5000, packed));
    EXPECT_LT(packed.GetSize(), 100u);
    const std::vector<uint8_t> bytes(packed.GetData(), packed.GetData() + packed.GetSize());
    EXPECT_EQ(Unpack(Compressor::DecompressZLIB, bytes, 6000), text);
    EXPECT_EQ(Unpack(Compressor::DecompressZLIB, bytes, 4999), "failed");
}

TEST(CompressorTest, ReadsUCL) {
    const std::vector<uint8_t> packed = {
        0xEC, 0x61, 0x62, 0x63, 0x02, 0x87, 0x20, 0x54, 0xFF, 0x68, 0x65, 0x20, 0x71, 0x75, 0x69, 0x63, 0x6B,
        0xFF, 0x20, 0x62, 0x72, 0x6F, 0x77, 0x6E, 0x20, 0x66, 0xFB, 0x6F, 0x78, 0x2C, 0x20, 0x74, 0x14, 0x21,
        0xE4, 0x64, 0x6F, 0x67, 0xAD, 0xD0, 0x29, 0x2E, 0x00, 0x00, 0x00, 0x00, 0x00, 0x48, 0xFF,
    };
    const std::string text =
        "abcabcabcabcabcabc The quick brown fox, the quick brown dog, the quick brown fox.";
    EXPECT_EQ(Unpack(Compressor::DecompressUCL, packed, 100), text);
    EXPECT_EQ(Unpack(Compressor::DecompressUCL, packed, uint32_t(text.size())), text);
    EXPECT_EQ(Unpack(Compressor::DecompressUCL, packed, uint32_t(text.size()) - 1), "failed");

    for (size_t size = 0; size < packed.size(); ++size) {
        const std::vector<uint8_t> cutOff(packed.begin(), packed.begin() + long(size));
        EXPECT_EQ(Unpack(Compressor::DecompressUCL, cutOff, 100), "failed") << size;
    }
    // Whatever a flipped bit makes of it, nothing outside the two buffers is touched.
    for (size_t bit = 0; bit < packed.size() * 8; ++bit) {
        std::vector<uint8_t> damaged = packed;
        damaged[bit / 8] ^= uint8_t(1 << bit % 8);
        Unpack(Compressor::DecompressUCL, damaged, 100);
    }
}

}  // namespace Corvane::EngineCore
