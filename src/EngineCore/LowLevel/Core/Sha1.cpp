#include "EngineCore/LowLevel/Core/Sha1.h"

#include <array>

#include "EngineCore/LowLevel/Core/DigestBlocks.h"

namespace Corvane::EngineCore {

namespace {

using Digest = std::array<uint32_t, 5>;

void Process(Digest& state, const uint32_t* words) {
    uint32_t schedule[80];
    std::memcpy(schedule, words, 64);
    for (int i = 16; i < 80; ++i) {
        schedule[i] = std::rotl(schedule[i - 3] ^ schedule[i - 8] ^ schedule[i - 14] ^ schedule[i - 16], 1);
    }
    auto [a, b, c, d, e] = state;
    for (int i = 0; i < 80; ++i) {
        uint32_t mix;
        switch (i / 20) {
            case 0:
                mix = ((b & c) | (~b & d)) + 0x5A827999;
                break;
            case 1:
                mix = (b ^ c ^ d) + 0x6ED9EBA1;
                break;
            case 2:
                mix = ((b & c) | (b & d) | (c & d)) + 0x8F1BBCDC;
                break;
            default:
                mix = (b ^ c ^ d) + 0xCA62C1D6;
                break;
        }
        const uint32_t next = std::rotl(a, 5) + mix + e + schedule[i];
        e = d, d = c, c = std::rotl(b, 30), b = a, a = next;
    }
    state[0] += a, state[1] += b, state[2] += c, state[3] += d, state[4] += e;
}

Digest ComputeDigest(const String& text) {
    Digest state = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0};
    ForEachDigestBlock<std::endian::big>(text, [&](const uint32_t* words) { Process(state, words); });
    return state;
}

String ToBytes(Digest digest) {
    for (uint32_t& word : digest) word = __builtin_bswap32(word);
    return String(reinterpret_cast<const char*>(digest.data()), sizeof(digest));
}

/// The key, filled with zeros to a whole block, with every byte turned by the pad.
String PadKey(const String& key, char pad) {
    char block[64] = {};
    std::memcpy(block, key.GetText(), key.GetLength());
    for (char& c : block) c ^= pad;
    return String(block, sizeof(block));
}

}  // namespace

String Sha1::Compute(const String& text) {
    const Digest digest = ComputeDigest(text);
    return String().Format("%08x%08x%08x%08x%08x", digest[0], digest[1], digest[2], digest[3], digest[4]);
}

String Sha1::Compute(const String& message, const String& key) {
    const String blockKey = key.GetLength() > 64 ? ToBytes(ComputeDigest(key)) : key;
    const String inner = ToBytes(ComputeDigest(PadKey(blockKey, 0x36) + message));
    return Compute(PadKey(blockKey, 0x5C) + inner);
}

}  // namespace Corvane::EngineCore
