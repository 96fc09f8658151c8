#include "EngineCore/LowLevel/Core/Md5.h"

#include <array>
#include <cmath>

#include "EngineCore/LowLevel/Core/DigestBlocks.h"

namespace Corvane::EngineCore {

namespace {

/// The algorithm's constants are the fractions of the first sines.
std::array<uint32_t, 64> ComputeSines() {
    std::array<uint32_t, 64> sines;
    for (int i = 0; i < 64; ++i) sines[i] = uint32_t(std::fabs(std::sin(i + 1.0)) * 4294967296.0);
    return sines;
}

void Process(uint32_t (&state)[4], const uint32_t* words) {
    static const std::array<uint32_t, 64> sines = ComputeSines();
    static constexpr int kShifts[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};
    auto [a, b, c, d] = state;
    for (int i = 0; i < 64; ++i) {
        const int round = i / 16;
        uint32_t mix;
        int word;
        switch (round) {
            case 0:
                mix = (b & c) | (~b & d), word = i;
                break;
            case 1:
                mix = (b & d) | (c & ~d), word = 5 * i + 1;
                break;
            case 2:
                mix = b ^ c ^ d, word = 3 * i + 5;
                break;
            default:
                mix = c ^ (b | ~d), word = 7 * i;
                break;
        }
        const uint32_t turned = std::rotl(a + mix + sines[i] + words[word % 16], kShifts[round][i % 4]);
        a = d, d = c, c = b, b += turned;
    }
    state[0] += a, state[1] += b, state[2] += c, state[3] += d;
}

}  // namespace

String Md5::Compute(const String& text) {
    uint32_t state[4] = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476};
    ForEachDigestBlock<std::endian::little>(text, [&](const uint32_t* words) { Process(state, words); });
    // The digest is the state's bytes, lowest first.
    for (uint32_t& word : state) word = __builtin_bswap32(word);
    return String().Format("%08x%08x%08x%08x", state[0], state[1], state[2], state[3]);
}

}  // namespace Corvane::EngineCore
