#pragma once

#include <bit>
#include <cstdint>
#include <cstring>

#include "EngineCore/LowLevel/Core/String.h"

namespace Corvane::EngineCore {

/// What MD5 and SHA-1 share: the message is followed by a one bit, zeros and its length in bits, and read in
/// blocks of 64 bytes as 32-bit words. They differ in the order of the bytes.
template <std::endian ByteOrder, typename Process>
void ForEachDigestBlock(const String& message, Process process) {
    constexpr uint32_t kBlockSize = 64;
    const auto* bytes = reinterpret_cast<const uint8_t*>(message.GetText());
    const uint32_t length = message.GetLength();

    const auto processBytes = [&](const uint8_t* block) {
        uint32_t words[kBlockSize / 4];
        std::memcpy(words, block, kBlockSize);
        if constexpr (ByteOrder != std::endian::native) {
            for (uint32_t& word : words) word = __builtin_bswap32(word);
        }
        process(words);
    };
    uint32_t done = 0;
    for (; length - done >= kBlockSize; done += kBlockSize) processBytes(bytes + done);

    uint8_t last[2 * kBlockSize] = {};
    const uint32_t rest = length - done;
    std::memcpy(last, bytes + done, rest);
    last[rest] = 0x80;
    const uint32_t lastSize = rest + 1 + 8 <= kBlockSize ? kBlockSize : 2 * kBlockSize;
    uint64_t bitCount = uint64_t(length) * 8;
    if constexpr (ByteOrder != std::endian::native) bitCount = __builtin_bswap64(bitCount);
    std::memcpy(last + lastSize - 8, &bitCount, 8);
    for (uint32_t i = 0; i < lastSize; i += kBlockSize) processBytes(last + i);
}

}  // namespace Corvane::EngineCore
