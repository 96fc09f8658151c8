#include "EngineCore/LowLevel/Movie/MOVFile.h"

#include <algorithm>
#include <cstring>

namespace Corvane::EngineCore {

uint32_t MOVFile::Read(void* to, uint32_t size) {
    file.LockStream(true);
    Buffer& content = file.GetStream();
    size = std::min(size, content.GetSize() - m_cursor);
    if (size > 0) std::memcpy(to, content.GetData() + m_cursor, size);
    m_cursor += size;
    m_isPartial |= file.IsStreaming();
    if (m_isPartial) {
        content.RemoveLeft(m_cursor);
        m_cursor = 0;
    }
    file.LockStream(false);
    return size;
}

bool MOVFile::Rewind() {
    m_cursor = 0;
    return !std::exchange(m_isPartial, false) || file.OpenForLoad(String(file.GetPath()), true, "", true);
}

float MOVFile::GetBufferedShare() {
    if (!file.IsDownloading()) return 1;
    file.LockStream(true);
    const Buffer& content = file.GetStream();
    const float share = float(content.GetSize()) / float(std::max(content.GetCapacity(), 1u));
    file.LockStream(false);
    return std::min(share, 0.99f);
}

}  // namespace Corvane::EngineCore
