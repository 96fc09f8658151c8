#pragma once

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Graphics/GFXBuffer.h"

namespace Corvane::EngineCore {

class File;

/// Vertex numbers of 2 or 4 bytes. Only those of 2 bytes can be drawn.
class GFXIndexBuffer final : public GFXBuffer {
public:
    /// Null, with an error in the log, without memory.
    static Ref<GFXIndexBuffer> Create(uint8_t indexSize, Usage usage, uint32_t count);
    /// With these indices, in 2 bytes if all of them fit.
    static Ref<GFXIndexBuffer> Create(const Array<uint32_t>& indices, Usage usage = kStatic);
    /// For `Load`.
    static Ref<GFXIndexBuffer> CreateEmpty();

    uint32_t GetIndexSize() const { return m_stride; }
    uint32_t GetIndex(uint32_t position) const;

    /// How many indices a draw takes from the start, and at most while shadows are drawn. A resize sets both
    /// to all.
    uint32_t GetDrawCount() const { return m_drawCount; }
    void SetDrawCount(uint32_t count) { m_drawCount = count < m_count ? count : m_count; }
    uint32_t GetShadowDrawLimit() const { return m_shadowDrawLimit; }
    void SetShadowDrawLimit(uint32_t limit) { m_shadowDrawLimit = limit; }

    /// Those that a draw takes; empty without memory.
    Array<uint32_t> GetIndices() const;
    /// The largest of them, 0 for none. They are read again only after a change.
    uint32_t GetLargestIndex() const;

    /// Copies indices, adding `offset` to each.
    bool CopyRange(const GFXIndexBuffer* source, uint32_t sourceFirst, uint32_t first, uint32_t count,
                   uint32_t offset = 0);
    /// Narrows the indices to 2 bytes if all of them fit.
    void Optimize();

    bool Save(File& file);
    bool Load(File& file);

protected:
    bool IsIndexBuffer() const override { return true; }
    void OnResized() override { m_drawCount = m_shadowDrawLimit = m_count; }

private:
    explicit GFXIndexBuffer(Usage usage) : GFXBuffer(usage) { m_stride = 4; }

    uint32_t m_drawCount = 0;
    uint32_t m_shadowDrawLimit = 0;

    /// What the largest index was found in.
    mutable uint32_t m_searchedCount = 0;
    mutable uint32_t m_searchedRevision = 0;
    mutable uint32_t m_largestIndex = 0;
};

}  // namespace Corvane::EngineCore
