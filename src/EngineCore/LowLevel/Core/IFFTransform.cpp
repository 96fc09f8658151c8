#include "EngineCore/LowLevel/Core/IFFTransform.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>

#include "EngineCore/LowLevel/Core/Math.h"

namespace Corvane::EngineCore {

IFFTransform::Roots IFFTransform::ComputeRoots(uint32_t size) {
    Roots roots;
    if (!roots.Reserve(size / 2)) return roots;
    for (uint32_t i = 0; i < size / 2; ++i) {
        const double angle = 2 * std::numbers::pi * i / size;
        roots.Add(Complex(float(std::cos(angle)), float(std::sin(angle))));
    }
    return roots;
}

bool IFFTransform::Initialize(uint32_t size) {
    m_size = 0;
    m_largestMagnitude = 0;
    m_data.RemoveAll(true);
    m_roots.RemoveAll(true);
    // 65536² values would overflow the count.
    if (!std::has_single_bit(size) || size > 0x8000) return false;
    m_roots = ComputeRoots(size);
    if (m_roots.GetCount() != size / 2 || m_data.AddEmpty(size * size) == m_data.kNone) return false;
    m_size = size;
    return true;
}

void IFFTransform::SetSource(const Complex* grid) {
    // Moves frequency 0 from the middle to the first place.
    const uint32_t half = m_size / 2;
    for (uint32_t row = 0; row < m_size; ++row) {
        const Complex* from = grid + size_t(row) * m_size;
        Complex* to = m_data.GetData() + size_t((row + half) % m_size) * m_size;
        std::rotate_copy(from, from + half, from + m_size, to);
    }
}

void IFFTransform::Execute() {
    for (int direction = 0; direction < 2; ++direction) {
        TransformColumns(m_data.GetData(), m_size, m_roots);
        Transpose();
    }
}

/// All columns at once: each step works on two whole rows, side by side in memory.
void IFFTransform::TransformColumns(Complex* grid, uint32_t columnCount, const Roots& roots) {
    float* data = reinterpret_cast<float*>(grid);
    const size_t rowSize = size_t(columnCount) * 2;
    const uint32_t rowCount = roots.GetCount() * 2;

    // Rows change places with the one whose number has the same bits in reverse order.
    for (uint32_t row = 1, reversed = 0; row < rowCount; ++row) {
        uint32_t bit = rowCount / 2;
        for (; reversed & bit; bit /= 2) reversed ^= bit;
        reversed ^= bit;
        if (row < reversed)
            std::swap_ranges(data + row * rowSize, data + (row + 1) * rowSize, data + reversed * rowSize);
    }

    for (uint32_t half = 1; half < rowCount; half *= 2) {
        for (uint32_t row = 0; row < rowCount; ++row) {
            if (row & half) continue;
            const Complex root = roots[(row & (half - 1)) * (rowCount / 2 / half)];
            float* a = data + row * rowSize;
            float* b = a + half * rowSize;
            for (size_t i = 0; i < rowSize; i += 2) {
                const float real = b[i] * root.real() - b[i + 1] * root.imag();
                const float imaginary = b[i] * root.imag() + b[i + 1] * root.real();
                b[i] = a[i] - real;
                b[i + 1] = a[i + 1] - imaginary;
                a[i] += real;
                a[i + 1] += imaginary;
            }
        }
    }
}

void IFFTransform::Transpose() {
    for (uint32_t row = 0; row < m_size; ++row) {
        for (uint32_t column = row + 1; column < m_size; ++column) {
            std::swap(m_data[row * m_size + column], m_data[column * m_size + row]);
        }
    }
}

void IFFTransform::Normalize(float range) {
    if (range == 0) {
        for (const Complex& value : m_data)
            m_largestMagnitude = std::max(m_largestMagnitude, std::abs(value.real()));
        range = m_largestMagnitude + 1e-6f;
    }
    for (Complex& value : m_data) value = Math::Saturate((value.real() + range) / (2 * range));
}

}  // namespace Corvane::EngineCore
