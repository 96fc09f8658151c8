#include "EngineCore/HighLevel/Rendering/RendererOcean.h"

#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Graphics/GFXRenderTarget.h"

namespace Corvane::EngineCore {

GFXRenderMap* RendererOcean::GetMap(Ref<GFXRenderMap>& map) const {
    if (!map) map = GFXRenderMap::Create();
    if (!map) return nullptr;
    // Ripples hide that it is coarser than the screen.
    constexpr uint16_t kMaxSide = 512;
    const uint16_t side = std::min(m_device.GetRenderTarget()->GetWidth(), kMaxSide);
    map->SetDesiredWidth(side);
    map->SetDesiredHeight(side);
    return map;
}

void RendererOcean::Draw(const RendererView& view) {
    const SceneOcean* ocean = view.GetScene().GetOcean();
    const GFXTexture* reflection = m_reflection ? m_reflection->GetColorTexture() : nullptr;
    const GFXTexture* refraction = m_refraction ? m_refraction->GetColorTexture() : nullptr;
    if (!view.IsOceanInSight() || !reflection || !refraction) return;
    if (!BuildGrid(ocean->GetWaves().GetSide()) || !UpdateNormals(ocean->GetWaves())) return;
    UpdateVertices(*ocean, view.GetPosition());
    m_device.SetPrimitiveType(GFXDevice::kTriangleList);
    m_device.SetVertexSource(m_vertices);
    m_device.SetIndexSource(m_indices);
    // As a rule, only the edge of the grid reaches beyond what the viewer can see.
    const bool isEdgeFar = ocean->GetWavesRange() < view.GetLens().maxViewDistance;
    m_device.DrawOcean(ocean->settings.surface, *reflection, *refraction, *m_normals,
                       isEdgeFar ? m_edgeIndices : m_indices);
}

bool RendererOcean::BuildGrid(uint32_t side) {
    if (m_places.GetCount() == side) return true;
    m_places.RemoveAll(false);
    if (side < 2) return false;
    m_vertices = GFXVertexBuffer::Create(GFXVertexBuffer::kPNT, GFXBuffer::kDynamic, side * side);
    Array<uint32_t> indices, edgeIndices;
    if (!m_vertices || !indices.Reserve(6 * side * side)) return false;
    const uint32_t last = side - 2;
    for (uint32_t row = 0; row <= last; ++row) {
        for (uint32_t column = 0; column <= last; ++column) {
            const bool isEdge = row == 0 || column == 0 || row == last || column == last;
            const uint32_t corner = row * side + column;
            for (uint32_t offset : {0u, 1u, side + 1, side + 1, side, 0u}) {
                indices.Add(corner + offset);
                if (isEdge) edgeIndices.Add(corner + offset);
            }
        }
    }
    m_indices = GFXIndexBuffer::Create(indices);
    m_edgeIndices = GFXIndexBuffer::Create(edgeIndices);
    if (!m_indices || !m_edgeIndices) return false;

    // In the outer half the grid is twice as wide. Its edge is the horizon.
    constexpr int kHorizon = 100000;
    const int half = int(side) / 2, quarter = half / 2;
    for (int i = -half; i < half; ++i)
        m_places.Add(std::abs(i) <= quarter ? i : 2 * i - (i < 0 ? -quarter : quarter));
    m_places[0] = -kHorizon;
    m_places[side - 1] = kHorizon;
    return true;
}

void RendererOcean::UpdateVertices(const SceneOcean& ocean, const Vector3& eye) {
    const OceanWaves& waves = ocean.GetWaves();
    const OceanWaves::Sample* samples = waves.GetSamples().GetData();
    const uint32_t side = waves.GetSide(), mask = side - 1;
    const float unit = ocean.settings.unitSize, amplitude = ocean.settings.surface.wavesAmplitude;
    // In steps of two, all vertices stay on samples when the grid moves, and the waves stand still.
    const auto getMiddle = [&](float position) { return 2 * std::floor(position / unit / 2); };
    const float middleX = getMiddle(eye.x), middleZ = getMiddle(eye.z);
    const Vector3 middle(middleX * unit, ocean.settings.wavesMeanHeight, middleZ * unit);
    Matrix44 matrix;
    matrix.SetColumn(3, middle);
    m_device.SetModelMatrix(matrix);

    if (!m_vertices->Lock(GFXBuffer::kWrite, 0, 0, GFXBuffer::kDiscard)) return;
    const Vector3 toEye = eye - middle;
    const uint32_t firstRow = waves.GetIndex(middleX), firstColumn = waves.GetIndex(middleZ);
    const float fading = 1 / ocean.GetWavesRange();
    for (uint32_t i = 0; i < side; ++i) {
        const OceanWaves::Sample* row = samples + ((firstRow + m_places[i]) & mask) * side;
        const float x = float(m_places[i]) * unit;
        for (uint32_t j = 0; j < side; ++j) {
            const float z = float(m_places[j]) * unit;
            const float height = std::max(1 - toEye.DistTo({x, 0, z}) * fading, 0.f) * amplitude;
            const OceanWaves::Sample& sample = row[(firstColumn + m_places[j]) & mask];
            const float slope = -height / unit;
            m_vertices->GetLocked<Vector3>(GFXVertexBuffer::kPosition, i * side + j) = {
                x, sample.height * height, z};
            m_vertices->GetLocked<Vector3>(GFXVertexBuffer::kNormal, i * side + j) = {
                sample.slopeX * slope, 1, sample.slopeZ * slope};
        }
    }
    m_vertices->Unlock();
}

bool RendererOcean::UpdateNormals(const OceanWaves& waves) {
    constexpr float kSteepness = 2;
    const auto side = uint16_t(waves.GetSide());
    const uint32_t count = waves.GetSamples().GetCount();
    if (m_normalTexels.GetCount() != count * 3) {
        m_normalTexels.RemoveAll(true);
        if (m_normalTexels.AddEmpty(count * 3) == m_normalTexels.kNone) return false;
    }
    uint8_t* texel = m_normalTexels.GetData();
    for (const OceanWaves::Sample& sample : waves.GetSamples()) {
        const Vector3 normal =
            Vector3(-sample.slopeZ * kSteepness, -sample.slopeX * kSteepness, 1).Normalize();
        for (int i = 0; i < 3; ++i) *texel++ = uint8_t(128 + 127 * normal[i]);
    }
    if (!m_normals) m_normals = GFXTexture::CreateTemporary();
    if (!m_normals) return false;
    // A lost context leaves a texture without smaller levels.
    if (m_normals->GetWidth() == side && m_normals->GetMipCount() > 1)
        return m_normals->UpdateData(m_normalTexels.GetData());
    return m_normals->CreateFromMemory(ImageUtils::kRGB, GFXTexture::kDynamic, side, side,
                                       m_normalTexels.GetData(), count * 3, true);
}

}  // namespace Corvane::EngineCore
