#include "EngineCore/LowLevel/Graphics/GFXCullingTree.h"

#include <set>

#include "EngineCore/LowLevel/Core/Frustum.h"
#include "tests/Support/MeshTest.h"

namespace Corvane::EngineCore {
namespace {

using GFXCullingTreeTest = Testing::MeshTest;

TEST_F(GFXCullingTreeTest, GivesAllTrianglesThatAreSeenAndFewOthers) {
    constexpr uint32_t kCount = 5000;
    Testing::RandomGeometry random;
    std::vector<Vector3> positions;
    Array<uint32_t> corners;
    for (uint32_t i = 0; i < kCount; ++i) {
        const Vector3 place = random.Vector(-50, 50);
        for (uint32_t k = 0; k < 3; ++k) {
            corners.Add(uint32_t(positions.size()));
            positions.push_back(place + random.Vector(-1, 1));
        }
    }
    const Ref<VB> vb = MakeVB(positions);
    GFXCullingTree tree;
    ASSERT_TRUE(tree.Build(*vb, corners));
    ASSERT_EQ(tree.GetIndexCount(), 3 * kCount);
    const Ref<IB> ib = IB::Create(2, IB::kDynamic, 3 * kCount);

    Matrix44 camera, view, projection;
    projection.CreatePersp(0.5f, 0.5f, 1, 60);
    for (int i = 0; i < 20; ++i) {
        camera.CreateTransfo(random.Vector(-60, 60), random.Rotation(), 1);
        view.SetInverse(camera);
        Frustum frustum;
        frustum.Setup(view, projection);
        ASSERT_TRUE(tree.UpdateIB(*ib, frustum));
        std::set<uint32_t> drawn;
        for (uint32_t k = 0; k < ib->GetDrawCount(); k += 3) {
            const uint32_t first = ib->GetIndex(k);
            EXPECT_TRUE(ib->GetIndex(k + 1) == first + 1 && ib->GetIndex(k + 2) == first + 2);
            EXPECT_TRUE(drawn.insert(first / 3).second) << "twice";
        }
        uint32_t seenCount = 0;
        for (uint32_t k = 0; k < kCount; ++k) {
            Box box = Box::Nothing();
            for (uint32_t corner = 0; corner < 3; ++corner) box.Extend(positions[3 * k + corner]);
            if (!frustum.IntersectFast(box)) continue;
            ++seenCount;
            EXPECT_TRUE(drawn.count(k)) << k;
        }
        EXPECT_LT(drawn.size(), seenCount * 2 + kCount / 5);
    }
}

TEST_F(GFXCullingTreeTest, RefusesWhatDoesntFitInto16Bits) {
    GFXCullingTree tree;
    EXPECT_FALSE(tree.Build(*VB::Create(VB::kPNT, VB::kStatic, 0x10001), {0, 1, 2}));
    const Ref<VB> vb = MakeVB({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}});
    ASSERT_TRUE(tree.Build(*vb, {0, 1, 2, 0, 2, 1}));
    EXPECT_FALSE(tree.UpdateIB(*IB::Create(4, IB::kDynamic, 6), {}));
    EXPECT_FALSE(tree.UpdateIB(*IB::Create(2, IB::kDynamic, 3), {}));
}

/// All triangles at one place can't be told apart.
TEST_F(GFXCullingTreeTest, EndsWithEqualTriangles) {
    const Ref<VB> vb = MakeVB(std::vector<Vector3>(3, {1, 1, 1}));
    Array<uint32_t> corners;
    for (uint32_t i = 0; i < 300; ++i) corners.Add(i % 3);
    GFXCullingTree tree;
    EXPECT_TRUE(tree.Build(*vb, corners));
    EXPECT_EQ(tree.GetIndexCount(), 300u);
}

}  // namespace
}  // namespace Corvane::EngineCore
