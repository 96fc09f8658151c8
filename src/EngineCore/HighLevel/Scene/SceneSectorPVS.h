#pragma once

#include <cstring>

#include "EngineCore/LowLevel/Core/Buffer.h"

namespace Corvane::EngineCore {

/// What may be seen from one sector of a scene: a bit for each sector, beginning with the lowest bit of the
/// first byte.
class SceneSectorPVS {
public:
    /// Fewer are not worth it.
    static constexpr uint32_t kMinSectorCount = 8;
    static uint32_t GetSize(uint32_t sectorCount) { return sectorCount / 8 + (sectorCount % 8 > 0); }

    /// All sectors are hidden at first. False, and then without a set, for too few sectors.
    bool Create(uint32_t sectorCount) {
        Destroy();
        if (sectorCount < kMinSectorCount || !m_bits.SetDataSize(GetSize(sectorCount))) return false;
        std::memset(m_bits.GetData(), 0, m_bits.GetSize());
        return true;
    }
    void Destroy() { m_bits.Empty(true); }
    bool Exists() const { return !m_bits.IsEmpty(); }

    /// What has no sector, -1, is never hidden.
    bool IsSectorVisible(int sector) const {
        return sector < 0 || m_bits.GetData()[sector / 8] >> sector % 8 & 1;
    }
    void SetSectorVisible(uint32_t sector, bool visible) {
        if (!Exists()) return;
        const auto bit = uint8_t(1 << sector % 8);
        uint8_t& byte = m_bits.GetData()[sector / 8];
        byte = uint8_t(visible ? byte | bit : byte & ~bit);
    }

    const Buffer& GetBits() const { return m_bits; }
    Buffer& GetBits() { return m_bits; }

private:
    Buffer m_bits;
};

}  // namespace Corvane::EngineCore
