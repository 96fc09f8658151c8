#pragma once

#include <cstdint>

namespace Corvane::EngineCore {

class BitField256 {
public:
    bool Get(uint8_t bit) const { return m_words[bit / 32] >> (bit % 32) & 1; }
    void Set(uint8_t bit, bool value) {
        const uint32_t mask = 1u << (bit % 32);
        if (value)
            m_words[bit / 32] |= mask;
        else
            m_words[bit / 32] &= ~mask;
    }
    void Clear() { *this = BitField256(); }
    bool operator==(const BitField256&) const = default;
    /// The bits that the other one doesn't have.
    BitField256 Without(const BitField256& other) const {
        BitField256 result;
        for (int i = 0; i < 8; ++i) result.m_words[i] = m_words[i] & ~other.m_words[i];
        return result;
    }

private:
    uint32_t m_words[8] = {};
};

}  // namespace Corvane::EngineCore
