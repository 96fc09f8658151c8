#pragma once

#include "EngineCore/LowLevel/Graphics/GFXVertexBuffer.h"

namespace Corvane::EngineCore {

/// A dynamic vertex buffer into which draws write their vertices, batch after batch. Only a batch that no
/// longer fits behind the others starts at the beginning again and discards them.
class GFXVertexRing {
public:
    /// Makes the buffer, or lets it grow, so that it has at least `count` vertices.
    bool Reserve(GFXVertexBuffer::VertexFormat format, uint32_t count);
    void Free() { *this = GFXVertexRing(); }

    /// Locks room for a batch and makes it the buffer's draw range; null when it has no such room.
    uint8_t* BeginBatch(uint32_t count);
    /// Who wrote fewer vertices tells how many; the others stay free.
    void EndBatch(uint32_t count = 0xFFFFFFFF);

    GFXVertexBuffer* GetBuffer() const { return m_buffer; }

private:
    Ref<GFXVertexBuffer> m_buffer;
    uint32_t m_nextFree = 0;
};

}  // namespace Corvane::EngineCore
