#pragma once

#include "EngineCore/LowLevel/Core/Buffer.h"

namespace Corvane::EngineCore {

/// A buffer of typed little-endian values with a position for reading. A text is stored as a 32-bit length
/// that counts the terminating zero, the characters and the zero. Reads past the end give zero, null or an
/// empty text.
class CommandBuffer : public Buffer {
public:
    void Write_uint8(uint32_t value);
    void Write_uint16(uint32_t value);
    void Write_uint32(uint32_t value);
    void Write_int32(int32_t value) { Write_uint32(uint32_t(value)); }
    void Write_float(float value);
    void Write_pointer(const void* value);
    void Write_string(const char* text);

    uint8_t Read_uint8();
    uint16_t Read_uint16();
    uint32_t Read_uint32();
    int32_t Read_int32() { return int32_t(Read_uint32()); }
    float Read_float();
    void* Read_pointer();
    /// The text stays in the buffer.
    const char* Read_string();

    uint32_t GetReadOffset() const { return m_readOffset; }
    void SetReadOffset(uint32_t offset) { m_readOffset = offset; }
    bool IsAtEnd() const { return m_readOffset >= GetSize(); }

private:
    template <typename T>
    void Write(T value);
    template <typename T>
    T Read();

    uint32_t m_readOffset = 0;
};

}  // namespace Corvane::EngineCore
