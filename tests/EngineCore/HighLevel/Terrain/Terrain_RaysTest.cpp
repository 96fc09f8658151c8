#include "EngineCore/HighLevel/Terrain/Terrain.h"

#include <random>

#include "EngineCore/HighLevel/Dynamics/DYNController.h"
#include "EngineCore/LowLevel/Core/Ray3.h"
#include "tests/Support/Geometry.h"
#include "tests/Support/Landscape.h"
#include "tests/Support/SceneTest.h"

namespace Corvane::EngineCore {

namespace {

class Terrain_RaysTest : public Testing::SceneTest {
protected:
    static constexpr Testing::LandscapeSize kSize = {.columns = 3, .rows = 2, .cells = 5, .chunkWidth = 8};

    static float GetHeight(float x, float z) { return 3 * std::sin(x * 0.9f) * std::cos(z * 0.7f) + x / 4; }

    /// By looking at every triangle; negative without a hit.
    static float FindDistance(const Terrain& terrain, const Ray3& ray) {
        float nearest = Math::kLargest;
        for (const TerrainChunk& chunk : terrain.GetChunks()) {
            for (uint32_t z = 0; z < kSize.cells; ++z) {
                for (uint32_t x = 0; x < kSize.cells; ++x) {
                    const Vector3 low = chunk.GetPoint(z, x), high = chunk.GetPoint(z + 1, x + 1);
                    float distance;
                    if (ray.Intersect(low, high, chunk.GetPoint(z, x + 1), distance, true))
                        nearest = std::min(nearest, distance);
                    if (ray.Intersect(high, low, chunk.GetPoint(z + 1, x), distance, true))
                        nearest = std::min(nearest, distance);
                }
            }
        }
        return nearest == Math::kLargest ? -1 : std::sqrt(nearest);
    }
};

TEST_F(Terrain_RaysTest, FindTheNearestTriangle) {
    const Terrain& terrain = Testing::AddLandscape(*m_scene, kSize, GetHeight);
    std::mt19937 random(1);
    const auto getPoint = [&](float reach) {
        std::uniform_real_distribution<float> side(-reach, reach);
        const float x = side(random), y = side(random), z = side(random);
        return Vector3(x, y / 2, z);
    };
    int hitCount = 0;
    for (int i = 0; i < 5000; ++i) {
        const Ray3 ray = {getPoint(20), getPoint(14)};
        const float expected = FindDistance(terrain, ray);
        uint32_t chunk = 99;
        Vector3 point, normal;
        float distance = -1;
        const bool isHit = terrain.LaunchRay(ray, chunk, point, normal, distance);
        hitCount += isHit;
        ASSERT_EQ(isHit, expected >= 0) << i;
        if (!isHit) continue;
        ASSERT_NEAR(distance, expected, 1e-3f) << i;
        ASSERT_NEAR(ray.origin.DistTo(point), expected, 1e-3f);
        const Box& box = terrain.GetChunks()[chunk].boundingBox;
        ASSERT_LT(box.GetSquaredDistanceTo(point), 1e-4f);
        ASSERT_LT(normal.Dot(ray.GetDirection()), 0);
        ASSERT_NEAR(normal.Length(), 1, 1e-4f);
    }
    EXPECT_GT(hitCount, 1000);

    uint32_t chunk;
    Vector3 point, normal;
    float distance;
    ASSERT_TRUE(terrain.LaunchRay({{1, 20, 2}, {0, -1, 0}, Math::kLargest}, chunk, point, normal, distance));
    EXPECT_NEAR(distance, FindDistance(terrain, {{1, 20, 2}, {1, -20, 2}}), 1e-3f);
}

TEST_F(Terrain_RaysTest, NothingSlipsThroughSeams) {
    const Terrain& terrain = Testing::AddLandscape(*m_scene, kSize, GetHeight);
    uint32_t chunk;
    Vector3 point, normal;
    float distance;
    // Down on every grid line, corner and border, and along them.
    for (int i = 0; i <= 150; ++i) {
        for (int k = 0; k <= 100; ++k) {
            const Vector3 foot = {float(i) * 0.16f - 12, -20, float(k) * 0.16f - 8};
            ASSERT_TRUE(terrain.LaunchRay({foot + Vector3(0, 40, 0), foot}, chunk, point, normal, distance));
            ASSERT_FALSE(terrain.LaunchRay({foot, foot + Vector3(0, 40, 0)}, chunk, point, normal, distance));
        }
        const float x = float(i) * 0.16f - 12;
        ASSERT_TRUE(terrain.LaunchRay({{x, 20, -8}, {x, -20, 8}}, chunk, point, normal, distance)) << x;
    }
    const Ray3 misses[] = {{{12.1f, 9, 0}, {12.1f, -9, 0}},
                           {{0, 9, 0}, {0, 8, 0}},
                           {{0, 9, 0}, {0, 9, 0}},
                           {{NAN, 9, 0}, {0, -9, 0}},
                           {{0, 9, 0}, {0, -INFINITY, 0}}};
    for (const Ray3& ray : misses) EXPECT_FALSE(terrain.LaunchRay(ray, chunk, point, normal, distance));
}

TEST_F(Terrain_RaysTest, LandThatIsBeingChangedIsSafe) {
    Terrain& terrain = Testing::AddLandscape(*m_scene, kSize, GetHeight);
    terrain.settings.flags = Terrain::kIsCollider;
    Object* ball = Add(Object::kTypeDummy, {11, 9, 7});
    ball->CreateDYNController();
    ball->GetDYNController()->CreateSphereBody(20);
    ball->GetDYNController()->Enable(DYNController::kDynamics, true);
    ball->GetDYNController()->Enable(DYNController::kCollisions, true);
    const auto use = [&] {
        SceneDynamicsManager::RayHit hit;
        m_scene->GetDynamicsManager()->LaunchRayOnTerrainStaticGeom({{-12, 20, -8}, {12, -20, 8}}, hit);
        m_scene->RunOneFrame(1 / 60.f);
    };
    use();
    terrain.GetChunks()[1].geometryMap.SetSize(0);
    terrain.GetChunks()[2].geometryMap.SetSize(1);
    terrain.ComputeBoundingBox();
    use();
    while (!terrain.GetChunks().IsEmpty()) {
        terrain.RemoveChunkAt(0);
        use();
    }
    terrain.Clear();
    use();
    terrain.AddChunk();
    use();
}

}  // namespace

}  // namespace Corvane::EngineCore
