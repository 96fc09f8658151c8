#include "EngineCore/LowLevel/Core/BoxGrid.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

namespace Corvane::EngineCore {

namespace {

using Pairs = std::multiset<std::pair<uint32_t, uint32_t>>;

Pairs FindByComparingAll(const Array<Box>& boxes) {
    Pairs pairs;
    for (uint32_t i = 0; i < boxes.GetCount(); ++i) {
        for (uint32_t j = i + 1; j < boxes.GetCount(); ++j) {
            if (boxes[i].Intersect(boxes[j])) pairs.insert({i, j});
        }
    }
    return pairs;
}

Pairs FindByGrid(const Array<Box>& boxes) {
    Pairs pairs;
    BoxGrid(boxes).ForEachPair([&](uint32_t i, uint32_t j) { pairs.insert(std::minmax(i, j)); });
    return pairs;
}

}  // namespace

TEST(BoxGrid, FindsEachPairOnce) {
    const struct {
        const char* name;
        Vector3 extent;
        float largest;
    } cases[] = {
        {"a level", {100, 5, 100}, 8}, {"a corridor", {0, 1, 500}, 5}, {"a tower", {3, 1000, 0}, 20},
        {"all in one place", {}, 1},   {"points", {20, 20, 20}, 0},    {"far away", {1e18f, 1, 1}, 1e17f},
    };
    std::mt19937 random;
    std::uniform_real_distribution<float> share(0, 1);
    const auto pick = [&](const Vector3& range) {
        return range * Vector3(share(random), share(random), share(random));
    };
    for (const auto& c : cases) {
        Array<Box> boxes;
        for (uint32_t count : {0, 1, 200}) {
            while (boxes.GetCount() < count) {
                const Vector3 corner = pick(c.extent);
                // A few are much larger than the others.
                const float size = boxes.GetCount() % 50 ? c.largest : 10 * c.largest;
                boxes.Add({corner, corner + pick({size, size, size})});
            }
            EXPECT_EQ(FindByGrid(boxes), FindByComparingAll(boxes)) << c.name << ", " << count << " boxes";
        }
    }
}

}  // namespace Corvane::EngineCore
