#pragma once

#include <complex>
#include <cstdint>

#include "EngineCore/LowLevel/Core/Array.h"

namespace Corvane::EngineCore {

/// The inverse 2-D Fourier transform of an N × N complex grid, N a power of two.
class IFFTransform {
public:
    using Complex = std::complex<float>;

    bool Initialize(uint32_t size);
    /// Copies N × N values, row by row.
    void SetSource(const Complex* grid);
    void Execute();
    /// Turns each real part v into (v + range) / (2 × range), clamped to 0..1. A range of 0 stands for the largest
    /// magnitude that this transform has seen so far.
    void Normalize(float range);
    const Complex* GetData() const { return m_data.GetData(); }
    uint32_t GetSize() const { return m_size; }

private:
    void TransformLine(Complex* first, uint32_t stride);

    uint32_t m_size = 0;
    float m_largestMagnitude = 0;
    Array<Complex> m_data;
    Array<Complex> m_roots;
};

}  // namespace Corvane::EngineCore
