#include "EngineCore/LowLevel/Core/Compressor.h"

#include <zlib.h>

namespace Corvane::EngineCore {

namespace {

/// An NRV2B stream: whole bytes, and between them bytes whose bits, highest first, say what the whole ones
/// mean.
class UCLStream {
public:
    UCLStream(const uint8_t* data, uint32_t size) : m_next(data), m_end(data + size) {}

    bool HasOverrun() const { return m_overrun; }

    uint8_t ReadByte() {
        if (m_next < m_end) return *m_next++;
        m_overrun = true;
        return 0;
    }
    uint32_t ReadBit() {
        if (m_bitCount == 0) {
            m_bits = ReadByte();
            m_bitCount = 8;
        }
        return m_bits >> --m_bitCount & 1;
    }
    /// A number of at least 2: each bit behind the leading one is followed by a bit that says whether it was
    /// the last.
    uint32_t ReadNumber() {
        uint32_t number = 1;
        do {
            // No valid stream holds so large a number.
            if (number > 0x7FFFFFFF) m_overrun = true;
            number = number * 2 + ReadBit();
        } while (ReadBit() == 0 && !m_overrun);
        return number;
    }

private:
    const uint8_t* m_next;
    const uint8_t* m_end;
    uint32_t m_bits = 0;
    uint32_t m_bitCount = 0;
    bool m_overrun = false;
};

}  // namespace

bool Compressor::CompressZLIB(const uint8_t* source, uint32_t sourceSize, Buffer& destination,
                              Effort effort) {
    uLong size = compressBound(sourceSize);
    if (size > UINT32_MAX || !destination.SetDataSize(uint32_t(size))) return false;
    const bool done = compress2(destination.GetData(), &size, source, sourceSize, effort) == Z_OK;
    destination.SetDataSize(done ? uint32_t(size) : 0);
    return done;
}

bool Compressor::DecompressZLIB(const uint8_t* source, uint32_t sourceSize, uint8_t* destination,
                                uint32_t& destinationSize) {
    uLong size = destinationSize;
    const bool done = uncompress(destination, &size, source, sourceSize) == Z_OK;
    destinationSize = uint32_t(size);
    return done;
}

bool Compressor::DecompressUCL(const uint8_t* source, uint32_t sourceSize, uint8_t* destination,
                               uint32_t& destinationSize) {
    // The end of a stream stands where the offset of a repetition would.
    constexpr uint32_t kEnd = 0x1000002;
    // Repetitions from further back than this are one byte longer.
    constexpr uint32_t kNear = 0xD00;

    UCLStream stream(source, sourceSize);
    const uint32_t room = destinationSize;
    uint32_t& written = destinationSize;
    uint32_t offset = 1;
    written = 0;
    while (true) {
        for (; stream.ReadBit() == 1; destination[written++] = stream.ReadByte()) {
            if (written == room || stream.HasOverrun()) return false;
        }

        // A 2 stands for the offset of the repetition before.
        const uint32_t high = stream.ReadNumber();
        if (high > 2) {
            const uint32_t low = stream.ReadByte();
            if (high >= kEnd) return high == kEnd && low == 0xFF && !stream.HasOverrun();
            offset = (high - 3) * 256 + low + 1;
        }

        uint32_t length = stream.ReadBit() * 2;
        length += stream.ReadBit();
        if (length == 0) length = stream.ReadNumber() + 2;
        length += offset > kNear ? 2 : 1;
        if (stream.HasOverrun() || offset > written || length > room - written) return false;
        for (; length > 0; --length, ++written) destination[written] = destination[written - offset];
    }
}

}  // namespace Corvane::EngineCore
