#include "EngineCore/LowLevel/Graphics/GFXVertexRing.h"

namespace Corvane::EngineCore {

bool GFXVertexRing::Reserve(GFXVertexBuffer::VertexFormat format, uint32_t count) {
    if (!m_buffer) m_buffer = GFXVertexBuffer::Create(format, GFXBuffer::kDynamic, count);
    return m_buffer && (m_buffer->GetCount() >= count || m_buffer->Resize(count));
}

uint8_t* GFXVertexRing::BeginBatch(uint32_t count) {
    if (!m_buffer || count == 0) return nullptr;
    const bool fits = count < m_buffer->GetCount() - m_nextFree;
    const uint32_t first = fits ? m_nextFree : 0;
    if (!m_buffer->Lock(GFXBuffer::kWrite, first, count, fits ? GFXBuffer::kKeep : GFXBuffer::kDiscard)) {
        return nullptr;
    }
    m_buffer->SetDrawRange(first, count);
    m_nextFree = first + count;
    return m_buffer->GetLocked();
}

void GFXVertexRing::EndBatch(uint32_t count) {
    m_buffer->Unlock(count);
    if (count >= m_buffer->GetDrawCount()) return;
    m_buffer->SetDrawRange(m_buffer->GetDrawFirst(), count);
    m_nextFree = m_buffer->GetDrawFirst() + count;
}

}  // namespace Corvane::EngineCore
