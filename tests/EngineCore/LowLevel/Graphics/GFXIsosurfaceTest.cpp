#include "EngineCore/LowLevel/Graphics/GFXIsosurface.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <map>

#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Graphics/GFXParticleSystemInstance.h"

namespace Corvane::EngineCore {

namespace {

using Particles = Array<GFXParticle, Memory::kMeshes>;

GFXParticle MakeParticle(const Vector3& position, float size, uint8_t alpha = 255) {
    GFXParticle particle;
    particle.position = position;
    particle.size = size;
    particle.color = GFXColor::FromBytes(0, 0, 128, alpha);
    return particle;
}

class GFXIsosurfaceTest : public testing::Test {
protected:
    /// Checks that the surface has neither gaps nor doubles, and gives the volume inside of it.
    float Measure(const Particles& particles) {
        m_surface.Update(particles);
        const GFXMeshInstance* instance = m_surface.GetMeshInstance();
        if (!instance) return 0;
        const GFXMeshSubset& subset = *instance->GetMesh()->GetSubset(0);
        m_vertices = subset.GetVB();
        const Array<uint32_t> corners = subset.GetIB()->GetIndices();
        std::map<std::pair<uint32_t, uint32_t>, int> sides;
        float volume = 0;
        for (uint32_t i = 0; i < corners.GetCount(); i += 3) {
            for (int side = 0; side < 3; ++side) ++sides[{corners[i + side], corners[i + (side + 1) % 3]}];
            // Positive when the triangle is seen from outside.
            volume +=
                GetPosition(corners[i]).Dot(GetPosition(corners[i + 1]).Cross(GetPosition(corners[i + 2]))) /
                6;
        }
        int lonely = 0;
        for (const auto& [side, count] : sides) {
            const auto neighbour = sides.find({side.second, side.first});
            lonely += neighbour == sides.end() || neighbour->second != count;
        }
        EXPECT_EQ(lonely, 0);
        return volume;
    }
    const Vector3& GetPosition(uint32_t vertex) const {
        return m_vertices->Get<Vector3>(GFXVertexBuffer::kPosition, vertex);
    }

    GFXIsosurface m_surface;
    const GFXVertexBuffer* m_vertices = nullptr;
};

constexpr float kBall = 4 / 3.f * Math::kPi;

}  // namespace

TEST_F(GFXIsosurfaceTest, OneParticleIsABall) {
    const struct {
        Vector3 center;
        float size;
        uint8_t alpha;
        float radius;
    } rows[] = {{{}, 0.9f, 255, 1}, {{100, -20, 3}, 0.225f, 255, 0.5f}, {{1, 2, 3}, 3.6f, 64, 1.0019f}};
    for (const auto& [center, size, alpha, radius] : rows) {
        const float volume = Measure({MakeParticle(center, size, alpha)});
        EXPECT_NEAR(volume / (kBall * radius * radius * radius), 1, 0.03f);
        ASSERT_GT(m_vertices->GetDrawCount(), 500u);
        for (uint32_t i = 0; i < m_vertices->GetDrawCount(); ++i) {
            const Vector3 outwards = (GetPosition(i) - center) / radius;
            EXPECT_NEAR(outwards.Length(), 1, 0.01f);
            EXPECT_GT(outwards.Dot(m_vertices->Get<Vector3>(GFXVertexBuffer::kNormal, i)), 0.98f);
        }
    }
}

TEST_F(GFXIsosurfaceTest, NearParticlesFlowTogether) {
    const auto measure = [this](float distance) {
        return Measure({MakeParticle({}, 0.9f), MakeParticle({distance, 0, 0}, 0.9f)}) / kBall;
    };
    EXPECT_NEAR(measure(4), 2, 0.1f);
    // There is a bridge between them, where none of them reaches on its own.
    EXPECT_GT(measure(2.05f), 2.1f);
    float nearest = 1000;
    for (uint32_t i = 0; i < m_vertices->GetDrawCount(); ++i)
        nearest = std::min(nearest, std::abs(GetPosition(i).x - 1.025f));
    EXPECT_LT(nearest, 0.1f);
}

TEST_F(GFXIsosurfaceTest, NeverTears) {
    Math::SetRandomSeed(1);
    for (int run = 0; run < 10; ++run) {
        Particles particles;
        const float spread = Math::Rand(0, 8);
        for (int i = 0; i < 20 * run; ++i) {
            particles.Add(MakeParticle(
                {Math::Rand(-spread, spread), Math::Rand(-1, 1), Math::Rand(-spread, spread)}, Math::Rand()));
        }
        EXPECT_GE(Measure(particles), 0);
    }
}

TEST_F(GFXIsosurfaceTest, FollowsSmallDropsWithoutEndAndLargeOnesForAWhile) {
    constexpr int kCount = 20000;
    const GFXParticle last = MakeParticle({4, 0, 0}, 0.9f);
    Particles drops, crowd;
    for (int i = 0; i < kCount; ++i) {
        drops.Add(MakeParticle({}, 1e-4f));
        crowd.Add(MakeParticle({}, 0.9f));
    }
    drops.Add(last);
    crowd.Add(last);
    const auto reachesLast = [this] { return m_surface.GetBoundingBox().max.x > 4; };
    Measure(drops);
    EXPECT_TRUE(reachesLast());
    Measure(crowd);
    EXPECT_FALSE(reachesLast());
}

TEST_F(GFXIsosurfaceTest, BearsNonsense) {
    const float kInfinity = std::numeric_limits<float>::infinity(), kNaN = std::nanf("");
    const GFXParticle ball = MakeParticle({}, 0.9f);
    for (const GFXParticle& particle :
         {MakeParticle({}, 0), MakeParticle({}, -1), MakeParticle({}, 1, 0), MakeParticle({}, kInfinity),
          MakeParticle({}, kNaN), MakeParticle({kNaN, 0, 0}, 1), MakeParticle({0, kInfinity, 0}, 1)}) {
        EXPECT_EQ(Measure({particle}), 0);
        EXPECT_TRUE(m_surface.IsEmpty());
        EXPECT_NEAR(Measure({particle, ball}), kBall, 0.1f);
    }
    for (float far : {1e6f, 1e10f, 1e19f, 3e38f}) {
        Measure({MakeParticle({far, -far, 0}, 1)});
        Measure({ball, MakeParticle({far, -far, far}, 1)});
    }
    for (float size : {1e-6f, 1e20f, 3e38f}) Measure({ball, MakeParticle({}, size)});
    EXPECT_EQ(Measure({}), 0);
}

}  // namespace Corvane::EngineCore
