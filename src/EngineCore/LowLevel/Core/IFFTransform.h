#pragma once

#include <complex>
#include <cstdint>

#include "EngineCore/LowLevel/Core/Array.h"

namespace Corvane::EngineCore {

/// The inverse 2-D Fourier transform of an N × N complex grid, N a power of two.
///
/// Frequency 0 stands in the middle of the source, at (N/2, N/2), and the sum is not divided by N²: the
/// result at (x, y) is the sum of source(i, j) × e^(2πi((i - N/2)x + (j - N/2)y) / N).
class IFFTransform {
public:
    using Complex = std::complex<float>;
    using Roots = Array<Complex>;

    /// e^(2πik / size) for the first half of the circle. Empty without memory.
    static Roots ComputeRoots(uint32_t size);
    /// The transform in one dimension, of each column by itself, in place: frequency 0 comes first. There are
    /// twice as many rows as roots.
    static void TransformColumns(Complex* grid, uint32_t columnCount, const Roots& roots);

    bool Initialize(uint32_t size);
    /// Copies N × N values, row by row.
    void SetSource(const Complex* grid);
    void Execute();
    /// Turns each real part v into (v + range) / (2 × range), clamped to 0..1. A range of 0 stands for the
    /// largest magnitude that this transform has seen so far.
    void Normalize(float range);
    const Complex* GetData() const { return m_data.GetData(); }
    uint32_t GetSize() const { return m_size; }

private:
    void Transpose();

    uint32_t m_size = 0;
    float m_largestMagnitude = 0;
    Array<Complex> m_data;
    Roots m_roots;
};

}  // namespace Corvane::EngineCore
