#include "EngineCore/LowLevel/Core/IFFTransform.h"

#include <numbers>

#include "tests/Support/Geometry.h"

namespace Corvane::EngineCore {

TEST(IFFTransform, EqualsThePlainSum) {
    using Complex = IFFTransform::Complex;
    Testing::RandomGeometry random;
    for (const uint32_t size : {1u, 2u, 8u, 16u}) {
        Array<Complex> source;
        for (uint32_t i = 0; i < size * size; ++i) source.Add({random.Number(-1, 1), random.Number(-1, 1)});
        IFFTransform transform;
        ASSERT_TRUE(transform.Initialize(size));
        transform.SetSource(source.GetData());
        transform.Execute();
        const int half = int(size) / 2;
        for (int x = 0; x < int(size); ++x) {
            for (int y = 0; y < int(size); ++y) {
                std::complex<double> sum;
                for (int i = 0; i < int(size); ++i) {
                    for (int j = 0; j < int(size); ++j) {
                        const double turns = double((i - half) * x + (j - half) * y) / size;
                        sum += std::complex<double>(source[uint32_t(i * int(size) + j)]) *
                               std::polar(1.0, 2 * std::numbers::pi * turns);
                    }
                }
                const Complex result = transform.GetData()[x * int(size) + y];
                ASSERT_NEAR(std::abs(std::complex<double>(result) - sum), 0, 1e-4)
                    << size << ": " << x << ", " << y;
            }
        }
    }
    IFFTransform transform;
    EXPECT_FALSE(transform.Initialize(0));
    EXPECT_FALSE(transform.Initialize(100));
    EXPECT_FALSE(transform.Initialize(0x80000000));
}

TEST(IFFTransform, NormalizesByTheLargestMagnitudeSoFar) {
    IFFTransform transform;
    ASSERT_TRUE(transform.Initialize(1));
    const auto normalize = [&](float value, float range) {
        const IFFTransform::Complex source(value, 100);
        transform.SetSource(&source);
        transform.Execute();
        transform.Normalize(range);
        return transform.GetData()->real();
    };
    EXPECT_NEAR(normalize(-4, 0), 0, 1e-5f);
    EXPECT_NEAR(normalize(2, 0), 0.75f, 1e-5f);
    EXPECT_NEAR(normalize(2, 10), 0.6f, 1e-5f);
    EXPECT_EQ(normalize(20, 10), 1);
    EXPECT_NEAR(normalize(2, 0), 0.75f, 1e-5f);
}

}  // namespace Corvane::EngineCore
