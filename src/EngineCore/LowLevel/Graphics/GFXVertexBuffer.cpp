#include "EngineCore/LowLevel/Graphics/GFXVertexBuffer.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "EngineCore/LowLevel/Core/File.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Core/Matrix44.h"
#include "EngineCore/LowLevel/Core/Vector2.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"

namespace Corvane::EngineCore {

namespace {

constexpr uint32_t kFormatCount = 22;

struct Format {
    /// In the letters of the format's name.
    const char* components;
    /// The words that become fixed point, first word in bit 0.
    uint16_t fixedPointWords;
    bool canBeWelded;
};

constexpr Format kFormats[kFormatCount] = {
    {"", 0, false},      {"PNT", 0xFF, true},   {"PNTW", 0xFF, true},   {"C", 0, true},
    {"G", 0x3, false},   {"PC", 0x7, true},     {"PCT", 0x37, true},    {"T", 0x3, true},
    {"PNCTT", 0, false}, {"PNTT", 0x3FF, true}, {"PNTTW", 0x3FF, true}, {"PNCTTT", 0, false},
    {"PNCTW", 0, false}, {"PNCTTW", 0, false},  {"PNCTTTW", 0, false},  {"PNCT", 0, false},
    {"TCP", 0x3B, true}, {"TNP", 0xFF, true},   {"TCNP", 0, false},     {"CP", 0, true},
    {"PT", 0, false},    {"TP", 0, false},
};

constexpr uint8_t kComponentSizes[GFXVertexBuffer::kComponentCount] = {12, 12, 8, 8, 8, 4, 4, 4, 16};

constexpr uint32_t kRecordMarker = 0xFFFFFFFF;
constexpr uint8_t kRecordVersion = 1;

const Format& FindFormat(uint8_t format) {
    return kFormats[format < kFormatCount ? format : 0];
}

uint8_t CountWeights(const uint8_t* weights) {
    for (uint8_t count = 4; count > 0; --count) {
        if (weights[count - 1]) return count;
    }
    return 0;
}

int32_t ToFixedPoint(float value) {
    constexpr float kLimit = 32768;
    if (value >= kLimit) return INT32_MAX;
    return value > -kLimit ? int32_t(value * 65536) : INT32_MIN;
}

}  // namespace

Ref<GFXVertexBuffer> GFXVertexBuffer::Create(VertexFormat format, Usage usage, uint32_t count) {
    auto buffer = Ref<GFXVertexBuffer>::Adopt(new GFXVertexBuffer(usage));
    if (!buffer) {
        Log::Error(Log::kRendering, "Not enougth memory to allocate vertex buffer");
        return {};
    }
    const uint32_t stride = buffer->SetFormat(format);
    return buffer->AllocData(count, stride) ? buffer : Ref<GFXVertexBuffer>();
}

Ref<GFXVertexBuffer> GFXVertexBuffer::CreateEmpty() {
    return Create(kNoFormat, kStatic, 0);
}

Ref<GFXVertexBuffer> GFXVertexBuffer::CreateSelection(const Array<uint32_t>& vertices) const {
    Ref<GFXVertexBuffer> selection = Create(m_format, GetUsage(), 0);
    if (!selection || !selection->AllocData(vertices.GetCount(), m_stride)) return {};
    std::copy_n(m_offsets, kComponentCount, selection->m_offsets);
    selection->m_skinningMaxWeights = m_skinningMaxWeights;
    selection->m_fixedPoint = m_fixedPoint;
    if (vertices.IsEmpty() || !selection->Lock(kWrite)) return selection;
    uint8_t* target = selection->GetLocked();
    for (uint32_t vertex : vertices) {
        std::memcpy(target, GetData() + size_t(vertex) * m_stride, m_stride);
        target += m_stride;
    }
    selection->Unlock();
    return selection;
}

Ref<GFXVertexBuffer> GFXVertexBuffer::CreateInterleaved(const GFXVertexBuffer* colors,
                                                        const GFXVertexBuffer* places) const {
    const bool hasTwoSets = m_format == kPNTT;
    if ((!hasTwoSets && m_format != kPNT) || (colors && colors->m_count != m_count) ||
        (places && places->m_count != m_count))
        return {};
    VertexFormat format = hasTwoSets || places ? kPNCTT : kPNCT;
    if (hasTwoSets && places) format = kPNCTTT;
    const Ref<GFXVertexBuffer> all = Create(format, kStatic, m_count);
    if (!all || !all->Lock(kWrite)) return {};
    // The second set is the surface's own, or isn't there.
    if (places && !hasTwoSets) std::swap(all->m_offsets[kTexCoord1], all->m_offsets[kTexCoord2]);
    for (const Component component : {kPosition, kNormal, kTexCoord0, kTexCoord1})
        all->CopyComponent(component, *this, component, 0, m_count);
    if (colors) all->CopyComponent(kColor, *colors, kColor, 0, m_count);
    if (places) all->CopyComponent(kTexCoord2, *places, kTexCoord0, 0, m_count);
    all->Unlock();
    return all;
}

void GFXVertexBuffer::CopyComponent(Component component, const GFXVertexBuffer& source,
                                    Component sourceComponent, uint32_t sourceFirst, uint32_t count) {
    if (!Has(component) || !source.Has(sourceComponent)) return;
    for (uint32_t i = 0; i < count; ++i) {
        std::memcpy(&GetLocked<uint8_t>(component, i), &source.Get<uint8_t>(sourceComponent, sourceFirst + i),
                    kComponentSizes[component]);
    }
}

uint32_t GFXVertexBuffer::SetFormat(VertexFormat format) {
    m_format = format;
    std::fill_n(m_offsets, kComponentCount, int8_t(-1));
    uint32_t stride = 0;
    uint8_t texCoord = kTexCoord0;
    const auto place = [&](uint8_t component) {
        m_offsets[component] = int8_t(stride);
        stride += kComponentSizes[component];
    };
    for (const char* letter = FindFormat(format).components; *letter; ++letter) {
        switch (*letter) {
            case 'P':
                place(kPosition);
                break;
            case 'N':
                place(kNormal);
                break;
            case 'C':
                place(kColor);
                break;
            case 'T':
                place(texCoord++);
                break;
            case 'G':
                place(kTangent);
                break;
            case 'W':
                place(kWeights);
                place(kJoints);
                break;
        }
    }
    return stride;
}

void GFXVertexBuffer::SetDrawRange(uint32_t first, uint32_t count) {
    m_drawFirst = std::min(first, m_count);
    m_drawCount = std::min(count, m_count - m_drawFirst);
}

void GFXVertexBuffer::CalculateSkinningMaxWeights() {
    if (!Has(kWeights)) return;
    m_skinningMaxWeights = 0;
    for (uint32_t i = 0; i < m_count; ++i) {
        m_skinningMaxWeights = std::max(m_skinningMaxWeights, CountWeights(&Get<uint8_t>(kWeights, i)));
    }
}

void GFXVertexBuffer::OptimizeSkinningData() {
    if (!Has(kWeights)) return;
    Log::Message(Log::kRendering, "Optimizing skinning data...");
    if (Lock(kReadWrite)) {
        for (uint32_t i = 0; i < m_count; ++i) {
            uint8_t* weights = &GetLocked<uint8_t>(kWeights, i);
            uint8_t* joints = &GetLocked<uint8_t>(kJoints, i);
            bool sorted = true;
            for (int a = 0; a < 3; ++a) {
                for (int b = a + 1; b < 4; ++b) {
                    if (weights[a] >= weights[b]) continue;
                    std::swap(weights[a], weights[b]);
                    std::swap(joints[a], joints[b]);
                    sorted = false;
                }
            }
            // Joints that pull at nothing are cleared, but the fourth never was.
            for (int a = 0; a < 3 && !sorted; ++a) {
                if (weights[a] == 0) joints[a] = 0;
            }
        }
        Unlock();
        CalculateSkinningMaxWeights();
    }
    Log::MessageF(Log::kRendering, "Done (%d).", m_skinningMaxWeights);
}

void GFXVertexBuffer::AnalyzeColorValues(bool& hasColor, bool& hasAlpha) const {
    hasColor = hasAlpha = false;
    if (!Has(kColor)) return;
    for (uint32_t i = 0; i < m_count && !(hasColor && hasAlpha); ++i) {
        const uint8_t* color = &Get<uint8_t>(kColor, i);
        hasColor |= color[0] || color[1] || color[2];
        hasAlpha |= color[3] != 255;
    }
}

void GFXVertexBuffer::FlipTexCoords(bool flipU, bool flipV) {
    if (!(flipU || flipV) || !Has(kTexCoord0) || !Lock(kReadWrite)) return;
    for (uint32_t i = 0; i < m_count; ++i) {
        Vector2& coordinates = GetLocked<Vector2>(kTexCoord0, i);
        if (flipU) coordinates.x = 1 - coordinates.x;
        if (flipV) coordinates.y = 1 - coordinates.y;
    }
    Unlock();
}

bool GFXVertexBuffer::CopyRange(const GFXVertexBuffer* source, uint32_t sourceFirst, uint32_t first,
                                uint32_t count, const Matrix44* transform) {
    if (!source || sourceFirst > source->m_count || count > source->m_count - sourceFirst) return false;
    if (count == 0) return true;
    if (!Lock(kWrite, first, count)) return false;

    if (source->m_format == m_format && source->m_stride == m_stride) {
        std::memmove(GetLocked(), source->GetData() + size_t(sourceFirst) * m_stride,
                     size_t(count) * m_stride);
    } else {
        // No two formats share a tangent, so it is never copied.
        for (uint8_t c = 0; c < kTangent; ++c)
            CopyComponent(Component(c), *source, Component(c), sourceFirst, count);
    }
    if (transform) {
        // In place: the positions and normals are the source's by now.
        if (Has(kPosition) && source->Has(kPosition)) {
            Vector3* positions = &GetLocked<Vector3>(kPosition, 0);
            transform->BatchTransformVector34(count, positions, m_stride, positions, m_stride);
        }
        if (Has(kNormal) && source->Has(kNormal)) {
            Vector3* normals = &GetLocked<Vector3>(kNormal, 0);
            transform->BatchTransformVector33(count, normals, m_stride, normals, m_stride);
        }
    }
    Unlock();
    return true;
}

bool GFXVertexBuffer::ChangeVertexFormat(VertexFormat format) {
    if (!(m_format == kPNT && format == kTNP) && !(m_format == kPCT && format == kTCP)) return false;
    int8_t oldOffsets[kComponentCount];
    std::copy_n(m_offsets, kComponentCount, oldOffsets);
    uint8_t old[32];
    // Vertices from a file may be shorter or longer than their format's.
    if (!Has(kTexCoord0) || m_stride > sizeof(old) || !Lock(kReadWrite)) return false;
    SetFormat(format);
    for (uint32_t i = 0; i < m_count; ++i) {
        uint8_t* vertex = GetLocked() + size_t(i) * m_stride;
        std::memcpy(old, vertex, m_stride);
        for (int c = 0; c < kComponentCount; ++c) {
            if (m_offsets[c] >= 0)
                std::memcpy(vertex + m_offsets[c], old + oldOffsets[c], kComponentSizes[c]);
        }
    }
    Unlock();
    return true;
}

void GFXVertexBuffer::SetUseFixedPointValues(bool fixedPoint) {
    if (fixedPoint == m_fixedPoint || !Lock(kReadWrite)) return;
    const uint32_t words = FindFormat(m_format).fixedPointWords & ((1ull << m_stride / 4) - 1);
    for (uint32_t i = 0; i < m_count; ++i) {
        uint8_t* vertex = GetLocked() + size_t(i) * m_stride;
        for (uint32_t word = 0; words >> word; ++word) {
            if (!(words >> word & 1)) continue;
            float value;
            int32_t fixed;
            if (fixedPoint) {
                std::memcpy(&value, vertex + word * 4, 4);
                fixed = ToFixedPoint(value);
                std::memcpy(vertex + word * 4, &fixed, 4);
            } else {
                std::memcpy(&fixed, vertex + word * 4, 4);
                value = float(fixed) / 65536;
                std::memcpy(vertex + word * 4, &value, 4);
            }
        }
    }
    Unlock();
    m_fixedPoint = fixedPoint;
}

bool GFXVertexBuffer::Compare(uint32_t a, uint32_t b) const {
    if (a >= m_count || b >= m_count || !FindFormat(m_format).canBeWelded) return false;
    for (uint8_t c = 0; c < kComponentCount; ++c) {
        const auto component = Component(c);
        if (!Has(component)) continue;
        const uint32_t size = kComponentSizes[component];
        if (size == 4) {
            if (std::memcmp(&Get<uint8_t>(component, a), &Get<uint8_t>(component, b), size) != 0)
                return false;
            continue;
        }
        const float tolerance = component == kPosition ? 0.0001f : 0.001f;
        const float* valuesA = &Get<float>(component, a);
        const float* valuesB = &Get<float>(component, b);
        for (uint32_t i = 0; i < size / 4; ++i) {
            if (!(std::abs(valuesA[i] - valuesB[i]) < tolerance)) return false;
        }
    }
    return true;
}

void GFXVertexBuffer::Swap(uint32_t a, uint32_t b) {
    uint8_t* vertices = GetLocked();
    std::swap_ranges(vertices + size_t(a) * m_stride, vertices + size_t(a + 1) * m_stride,
                     vertices + size_t(b) * m_stride);
}

bool GFXVertexBuffer::Save(File& file) {
    if (GetSize() == 0) {
        Log::Warning(Log::kRendering, "Could not lock vertex buffer data while attempting to save it");
        return false;
    }
    // Files hold floats.
    const bool fixedPoint = m_fixedPoint;
    SetUseFixedPointValues(false);
    file << kRecordMarker << kRecordVersion << m_count << uint8_t(m_stride) << m_format;
    const bool saved = file.WriteBuffer(GetData(), m_stride, m_count);
    SetUseFixedPointValues(fixedPoint);
    return saved;
}

bool GFXVertexBuffer::Load(File& file) {
    FreeData();
    m_fixedPoint = false;

    uint32_t count;
    uint8_t version, stride;
    VertexFormat format;
    file >> count;
    // Older records begin with the count.
    const bool isOld = count != kRecordMarker;
    if (!isOld) file >> version >> count;
    file >> stride >> format;
    if (isOld && stride == 4) format = kC;

    SetFormat(format);
    if (file.HasOverrun() || !file.CanHold(count, stride) || stride % 4 != 0) {
        Log::Warning(Log::kLoadSave, "Corrupted vertex buffer");
        return false;
    }
    // A record may have shorter vertices than its format; what lies beyond them is not there.
    for (int c = 0; c < kComponentCount; ++c) {
        if (m_offsets[c] + kComponentSizes[c] > stride) m_offsets[c] = -1;
    }
    if (!Has(kJoints)) m_offsets[kWeights] = -1;
    if (!AllocData(count, stride)) return false;
    if (count == 0) return true;
    if (!Lock(kWrite)) {
        Log::Warning(Log::kLoadSave, "Could not lock vertex buffer data while attempting to load it");
        return false;
    }
    file.ReadBuffer(GetLocked(), stride, count);
    Unlock();
    CalculateSkinningMaxWeights();

    const GFXDevice* device = GFXDevice::GetInstance();
    if (device && device->GetCapabilities().reversedVertexFormats && format != kC) {
        const bool changed = ChangeVertexFormat(format == kPNT ? kTNP : kTCP);
        if (!changed) Log::Warning(Log::kLoadSave, "Could not find suitable reversed vertex format");
    }
    return true;
}

}  // namespace Corvane::EngineCore
