#include "EngineCore/LowLevel/Core/CommandBuffer.h"

#include <algorithm>
#include <cstring>

namespace Corvane::EngineCore {

template <typename T>
void CommandBuffer::Write(T value) {
    const uint32_t end = GetSize();
    if (end <= UINT32_MAX - sizeof(T) && SetDataSize(end + sizeof(T)))
        std::memcpy(GetData() + end, &value, sizeof(T));
}

void CommandBuffer::Write_uint8(uint32_t value) {
    Write(uint8_t(value));
}
void CommandBuffer::Write_uint16(uint32_t value) {
    Write(uint16_t(value));
}
void CommandBuffer::Write_uint32(uint32_t value) {
    Write(value);
}
void CommandBuffer::Write_float(float value) {
    Write(value);
}
void CommandBuffer::Write_pointer(const void* value) {
    Write(value);
}

void CommandBuffer::Write_string(const char* text) {
    if (!text) text = "";
    const uint32_t size = uint32_t(std::strlen(text)) + 1;
    Write_uint32(size);
    AddData(size, text);
}

template <typename T>
T CommandBuffer::Read() {
    T value = {};
    const uint32_t left = GetSize() - std::min(m_readOffset, GetSize());
    if (left < sizeof(T)) {
        m_readOffset = std::max(m_readOffset, GetSize());
        return value;
    }
    std::memcpy(&value, GetData() + m_readOffset, sizeof(T));
    m_readOffset += sizeof(T);
    return value;
}

uint8_t CommandBuffer::Read_uint8() {
    return Read<uint8_t>();
}
uint16_t CommandBuffer::Read_uint16() {
    return Read<uint16_t>();
}
uint32_t CommandBuffer::Read_uint32() {
    return Read<uint32_t>();
}
float CommandBuffer::Read_float() {
    return Read<float>();
}
void* CommandBuffer::Read_pointer() {
    return Read<void*>();
}

const char* CommandBuffer::Read_string() {
    const uint32_t size = Read_uint32();
    const uint32_t left = GetSize() - std::min(m_readOffset, GetSize());
    if (size == 0 || left == 0) return "";
    const char* text = reinterpret_cast<const char*>(GetData() + m_readOffset);
    m_readOffset += std::min(size, left);
    // A text that is cut off, or has lost its zero, would be read on into what follows.
    return size <= left && text[size - 1] == 0 ? text : "";
}

}  // namespace Corvane::EngineCore
