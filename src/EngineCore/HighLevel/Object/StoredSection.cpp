#include "EngineCore/HighLevel/Object/StoredSection.h"

namespace Corvane::EngineCore {

bool StoredSection::Load(File& file) {
    m_content.Empty(false);
    if (!file.BeginReadSection()) return false;
    const uint32_t size = file.GetCurrentSectionSize();
    const bool isRead = m_content.AddData(size, nullptr) && file.ReadBuffer(m_content.GetData(), 1, size);
    file.EndReadSection();
    return isRead;
}

bool StoredSection::Save(File& file) const {
    if (!file.BeginWriteSection()) return false;
    const bool isWritten = file.WriteBuffer(m_content.GetData(), 1, m_content.GetSize());
    file.EndWriteSection();
    return isWritten;
}

}  // namespace Corvane::EngineCore
