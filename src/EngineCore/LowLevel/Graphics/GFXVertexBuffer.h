#pragma once

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Graphics/GFXBuffer.h"

namespace Corvane::EngineCore {

class File;
struct Matrix44;

/// The vertices of one piece of geometry, interleaved in one of 21 fixed formats.
class GFXVertexBuffer final : public GFXBuffer {
public:
    /// Numbers are those of stored files. The letters tell the components in their order: P position, N
    /// normal, C colour, T texture coordinates, W skinning weights and joint indices, G tangent.
    enum VertexFormat : uint8_t {
        kNoFormat = 0,
        kPNT = 1,
        kPNTW = 2,
        kC = 3,
        kG = 4,
        kPC = 5,
        kPCT = 6,
        kT = 7,
        kPNCTT = 8,
        kPNTT = 9,
        kPNTTW = 10,
        kPNCTTT = 11,
        kPNCTW = 12,
        kPNCTTW = 13,
        kPNCTTTW = 14,
        kPNCT = 15,
        kTCP = 16,
        kTNP = 17,
        kTCNP = 18,
        kCP = 19,
        kPT = 20,
        kTP = 21,
    };
    enum Component : uint8_t {
        kPosition,   ///< 3 floats
        kNormal,     ///< 3 floats
        kTexCoord0,  ///< 2 floats
        kTexCoord1,
        kTexCoord2,
        kColor,    ///< 4 bytes: red, green, blue, alpha
        kWeights,  ///< 4 bytes
        kJoints,   ///< 4 bytes, in the order of the weights
        kTangent,  ///< 4 floats; the last one is the handedness, 1 or -1
        kComponentCount,
    };

    /// Null, with an error in the log, without memory.
    static Ref<GFXVertexBuffer> Create(VertexFormat format, Usage usage, uint32_t count);
    /// For `Load`.
    static Ref<GFXVertexBuffer> CreateEmpty();
    /// A buffer with some of these vertices, in any order. Null without memory.
    Ref<GFXVertexBuffer> CreateSelection(const Array<uint32_t>& vertices) const;
    /// A buffer that also has colours, and the places on a light map as its third texture coordinates; each
    /// may be null. Null without memory, for other formats than `kPNT` and `kPNTT`, and when any count
    /// differs.
    Ref<GFXVertexBuffer> CreateInterleaved(const GFXVertexBuffer* colors,
                                           const GFXVertexBuffer* places) const;

    VertexFormat GetFormat() const { return m_format; }
    bool Has(Component component) const { return m_offsets[component] >= 0; }
    /// The component's place in a vertex, or -1.
    int GetOffset(Component component) const { return m_offsets[component]; }
    /// A component that the format has, of any vertex; no lock is needed to read it.
    template <typename T>
    const T& Get(Component component, uint32_t vertex) const {
        return *reinterpret_cast<const T*>(GetData() + size_t(vertex) * m_stride + m_offsets[component]);
    }
    /// The same for writing, with vertices counted from the first locked one.
    template <typename T>
    T& GetLocked(Component component, uint32_t vertex) const {
        return *reinterpret_cast<T*>(GetLocked() + size_t(vertex) * m_stride + m_offsets[component]);
    }
    using GFXBuffer::GetLocked;

    /// What a draw without indices takes: all vertices, unless something else was set since the last resize.
    void SetDrawRange(uint32_t first, uint32_t count);
    uint32_t GetDrawFirst() const { return m_drawFirst; }
    uint32_t GetDrawCount() const { return m_drawCount; }

    /// The largest number of joints that pull at one vertex, 0 to 4.
    uint8_t GetSkinningMaxWeights() const { return m_skinningMaxWeights; }
    void CalculateSkinningMaxWeights();
    /// Puts the strongest weights first.
    void OptimizeSkinningData();

    /// Whether any colour is not black, and any alpha not 255.
    void AnalyzeColorValues(bool& hasColor, bool& hasAlpha) const;
    void FlipTexCoords(bool flipU, bool flipV);
    /// Copies the components that both formats have. With a transform, positions and normals go through it.
    bool CopyRange(const GFXVertexBuffer* source, uint32_t sourceFirst, uint32_t first, uint32_t count,
                   const Matrix44* transform = nullptr);
    /// Only from a format to its twin with the components reversed: `kPNT` to `kTNP`, `kPCT` to `kTCP`.
    bool ChangeVertexFormat(VertexFormat format);
    /// Converts floats to 16.16 fixed point, and back.
    void SetUseFixedPointValues(bool fixedPoint);

    /// Whether two vertices are near enough to be welded.
    bool Compare(uint32_t a, uint32_t b) const;
    /// The caller holds a lock that covers both.
    void Swap(uint32_t a, uint32_t b);

    bool Save(File& file);
    bool Load(File& file);

protected:
    bool IsIndexBuffer() const override { return false; }
    void OnResized() override { SetDrawRange(0, m_count); }

private:
    explicit GFXVertexBuffer(Usage usage) : GFXBuffer(usage) { SetFormat(kNoFormat); }
    /// Finds the components' places and gives the bytes per vertex.
    uint32_t SetFormat(VertexFormat format);
    /// Into the locked vertices.
    void CopyComponent(Component component, const GFXVertexBuffer& source, Component sourceComponent,
                       uint32_t sourceFirst, uint32_t count);

    VertexFormat m_format;
    uint8_t m_skinningMaxWeights = 4;
    bool m_fixedPoint = false;
    int8_t m_offsets[kComponentCount];
    uint32_t m_drawFirst = 0;
    uint32_t m_drawCount = 0;
};

}  // namespace Corvane::EngineCore
