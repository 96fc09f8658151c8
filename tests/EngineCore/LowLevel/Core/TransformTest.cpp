#include "EngineCore/LowLevel/Core/Transform.h"

#include "EngineCore/LowLevel/Core/Math.h"
#include "tests/Support/Geometry.h"

namespace Corvane::EngineCore {

using Testing::IsNear;

namespace {

constexpr Space kSpaces[] = {Space::kGlobal, Space::kParent, Space::kLocal};

/// A node below three others, all placed at random.
struct Chain {
    Transform nodes[4];
    Transform& last = nodes[3];

    Chain(Testing::RandomGeometry& random, bool sameScaleInAllDirections, bool randomOptions) {
        for (int i = 0; i < 4; ++i) {
            nodes[i].SetTranslation(random.Vector(-5, 5), Space::kParent);
            nodes[i].SetRotation(random.Rotation(), Space::kParent);
            if (sameScaleInAllDirections) {
                const float scale = random.Number(0.5f, 2);
                nodes[i].SetScale({scale, scale, scale});
            } else {
                nodes[i].SetScale(random.Vector(0.5f, 2));
                nodes[i].SetShear(random.Vector(-0.5f, 0.5f));
            }
            if (i > 0) nodes[i].SetParent(&nodes[i - 1], false);
            if (randomOptions) nodes[i].SetOption(random.Below(32) << 16, false);
        }
    }
};

Matrix44 GetOwnMatrix(const Transform& node) {
    Matrix44 matrix;
    matrix.CreateTransfo(node.GetTranslation(Space::kParent), node.GetRotation(Space::kParent),
                         node.GetScale(), node.GetShear());
    return matrix;
}

}  // namespace

TEST(Transform, ImpossibleRotationsAreNone) {
    for (float component : {0.0f, 1e30f, INFINITY, NAN}) {
        Transform node;
        node.SetRotation({0, component, 0, 0}, Space::kParent);
        EXPECT_EQ(node.GetRotation(Space::kParent), Quaternion()) << component;
    }
}

TEST(Transform, NewNode) {
    Transform node;
    EXPECT_EQ(node.GetFlags(), 0x1F0002u);
    EXPECT_EQ(node.GetGlobalMatrix(), Matrix44());
    EXPECT_EQ(node.GetDirection(Space::kGlobal), Vector3(0, 0, -1));
}

TEST(Transform, GlobalMatrixIsTheProductOfTheChain) {
    Testing::RandomGeometry random;
    for (int i = 0; i < 50; ++i) {
        Chain chain(random, false, false);
        Matrix44 product;
        for (const Transform& node : chain.nodes) product = product * GetOwnMatrix(node);
        EXPECT_TRUE(IsNear(chain.last.GetGlobalMatrix(), product, 1e-3f));
        EXPECT_TRUE(IsNear(chain.last.GetInverseGlobalMatrix() * product, Matrix44(), 1e-2f));
    }
}

TEST(Transform, SpacesAgreeWithEachOther) {
    Testing::RandomGeometry random;
    for (int i = 0; i < 300; ++i) {
        Chain chain(random, i % 2, i % 4 > 1);
        const Transform& node = chain.last;
        const Vector3 point = random.Vector(-5, 5);

        Vector3 moved = point;
        node.LocalToGlobal(moved, true, true, true, true);
        EXPECT_TRUE(IsNear(moved, node.GetGlobalMatrix().TransformVector34(point), 1e-3f));
        moved = {};
        node.LocalToGlobal(moved, true, random.Below(2), random.Below(2), random.Below(2));
        EXPECT_TRUE(IsNear(moved, node.GetTranslation(Space::kGlobal)));
        moved = {1, 0, 0};
        node.LocalToGlobal(moved, false, true, false, false);
        EXPECT_TRUE(IsNear(moved, node.GetXAxis(Space::kGlobal)));

        // Every way there and back, with any of the switches.
        const bool parts[4] = {random.Below(2) == 1, random.Below(2) == 1, random.Below(2) == 1,
                               random.Below(2) == 1};
        const struct {
            void (Transform::*there)(Vector3&, bool, bool, bool, bool) const;
            void (Transform::*back)(Vector3&, bool, bool, bool, bool) const;
            void (Transform::*turnThere)(Quaternion&) const;
            void (Transform::*turnBack)(Quaternion&) const;
        } ways[] = {{&Transform::LocalToGlobal, &Transform::GlobalToLocal, &Transform::LocalToGlobal,
                     &Transform::GlobalToLocal},
                    {&Transform::LocalToParent, &Transform::ParentToLocal, &Transform::LocalToParent,
                     &Transform::ParentToLocal},
                    {&Transform::ParentToGlobal, &Transform::GlobalToParent, &Transform::ParentToGlobal,
                     &Transform::GlobalToParent}};
        for (const auto& way : ways) {
            moved = point;
            (node.*way.there)(moved, parts[0], parts[1], parts[2], parts[3]);
            (node.*way.back)(moved, parts[0], parts[1], parts[2], parts[3]);
            EXPECT_TRUE(IsNear(moved, point, 1e-3f));
            const Quaternion rotation = random.Rotation();
            Quaternion turned = rotation;
            (node.*way.turnThere)(turned);
            (node.*way.turnBack)(turned);
            EXPECT_TRUE(IsNear(turned, rotation));
        }
    }
}

TEST(Transform, WhatIsSetInASpaceIsReadThere) {
    Testing::RandomGeometry random;
    for (int i = 0; i < 300; ++i) {
        Chain chain(random, i % 2, i % 4 > 1);
        Transform& node = chain.last;
        for (const Space space : {Space::kGlobal, Space::kParent}) {
            const Vector3 translation = random.Vector(-5, 5), step = random.Vector(-5, 5);
            const Quaternion rotation = random.Rotation(), turn = random.Rotation();
            node.SetTranslation(translation, space);
            EXPECT_TRUE(IsNear(node.GetTranslation(space), translation, 1e-3f));
            node.Translate(step, space);
            EXPECT_TRUE(IsNear(node.GetTranslation(space), translation + step, 1e-3f));
            node.SetRotation(rotation, space);
            EXPECT_TRUE(IsNear(node.GetRotation(space), rotation));
            node.Rotate(turn, space);
            EXPECT_TRUE(IsNear(node.GetRotation(space), turn * rotation));
            // In its own space, the node turns and moves along its own axes.
            node.Rotate(turn, Space::kLocal);
            EXPECT_TRUE(IsNear(node.GetRotation(space), turn * rotation * turn));
        }
        const Vector3 before = node.GetTranslation(Space::kParent);
        node.Translate({0, 0, 2}, Space(7));
        EXPECT_TRUE(IsNear(node.GetTranslation(Space::kParent), before + node.GetZAxis(Space::kParent) * 2));
    }
}

TEST(Transform, RotationMatchesMatrixUnderEvenScale) {
    Testing::RandomGeometry random;
    for (int i = 0; i < 50; ++i) {
        Chain chain(random, true, false);
        Vector3 translation, scale, shear;
        Quaternion rotation;
        ASSERT_TRUE(chain.last.GetGlobalMatrix().ExtractTransfo(translation, rotation, scale, shear));
        EXPECT_TRUE(IsNear(chain.last.GetRotation(Space::kGlobal), rotation));
        EXPECT_TRUE(IsNear(chain.last.ComputeGlobalScale(), scale, 1e-3f));
        EXPECT_NEAR(chain.last.GetGlobalUniformScale(), scale.x, 1e-3f);
    }
}

TEST(Transform, InheritanceOptions) {
    const Vector3 place(1, 0, 0);
    const struct {
        const char* name;
        uint32_t off;
        Vector3 expectedPlace, expectedXAxis;
    } cases[] = {
        // The parent stands at (10, 0, 0), is turned a quarter around Z and twice as large.
        {"everything", 0, {10, 2, 0}, {0, 2, 0}},
        {"no translation", Transform::kInheritsTranslation, {1, 0, 0}, {0, 2, 0}},
        {"no rotation", Transform::kInheritsRotation, {10, 2, 0}, {2, 0, 0}},
        {"no scale", Transform::kInheritsScale, {10, 2, 0}, {0, 1, 0}},
        {"translation not turned", Transform::kTranslationAffectedByParentRotation, {12, 0, 0}, {0, 2, 0}},
        {"translation not scaled", Transform::kTranslationAffectedByParentScale, {10, 1, 0}, {0, 2, 0}},
        {"nothing", Transform::kInheritanceOptions, {1, 0, 0}, {1, 0, 0}},
    };
    Quaternion quarter;
    quarter.SetAxisAngle({0, 0, -1}, Math::kPi / 2);
    for (const auto& c : cases) {
        Transform parent, node;
        parent.SetTranslation({10, 0, 0}, Space::kParent);
        parent.SetRotation(quarter, Space::kParent);
        parent.SetScale({2, 2, 2});
        node.SetParent(&parent, false);
        node.SetTranslation(place, Space::kParent);
        node.SetOption(c.off, false);
        EXPECT_TRUE(IsNear(node.GetTranslation(Space::kGlobal), c.expectedPlace)) << c.name;
        EXPECT_TRUE(IsNear(node.GetGlobalMatrix().GetColumn(0), c.expectedXAxis)) << c.name;
    }
}

TEST(Transform, NewParentKeepsThePlaceInTheWorld) {
    Testing::RandomGeometry random;
    for (int i = 0; i < 100; ++i) {
        Chain from(random, false, false), to(random, false, i % 2);
        Transform& node = from.last;
        node.SetOption(random.Below(32) << 16, false);
        const Matrix44 before = node.GetGlobalMatrix();
        node.SetParent(&to.last, true);
        EXPECT_TRUE(IsNear(node.GetGlobalMatrix(), before, 2e-3f));
        node.SetParent(nullptr, true);
        EXPECT_TRUE(IsNear(node.GetGlobalMatrix(), before, 2e-3f));
        EXPECT_FALSE(node.HasFlags(Transform::kHasParent));
    }

    // A hidden node comes back as it was.
    Chain chain(random, true, false);
    Transform hidden;
    hidden.SetScale({0, 0, 0});
    hidden.SetTranslation({1, 2, 3}, Space::kGlobal);
    hidden.SetParent(&chain.last, true);
    EXPECT_EQ(hidden.GetScale(), Vector3());
    EXPECT_TRUE(IsNear(hidden.GetTranslation(Space::kGlobal), {1, 2, 3}));
}

TEST(Transform, ChangesStayVisibleUntilUpdate) {
    Transform parent, node, sibling;
    node.SetParent(&parent, false);
    sibling.SetParent(&parent, false);
    const auto updateAll = [&] {
        for (Transform* transform : {&parent, &node, &sibling}) transform->Update();
    };
    updateAll();
    EXPECT_TRUE(parent.IsUpToDate() && node.IsUpToDate() && sibling.IsUpToDate());

    parent.SetTranslation({1, 0, 0}, Space::kGlobal);
    // Reading doesn't count as having seen the change, and updating one node doesn't hide it from the others.
    EXPECT_EQ(node.GetTranslation(Space::kGlobal), Vector3(1, 0, 0));
    EXPECT_FALSE(node.IsUpToDate());
    node.Update();
    EXPECT_TRUE(node.IsUpToDate());
    EXPECT_FALSE(parent.IsUpToDate() || sibling.IsUpToDate());
    EXPECT_TRUE(parent.HasFlags(Transform::kDirty));

    // A node that takes over the content of another one changes for those below it.
    updateAll();
    Transform other;
    other.SetTranslation({5, 0, 0}, Space::kGlobal);
    other.Update();
    parent = other;
    EXPECT_FALSE(node.IsUpToDate());
    EXPECT_EQ(node.GetTranslation(Space::kGlobal), Vector3(5, 0, 0));
}

TEST(Transform, ScaleOfZeroKeepsAnInverse) {
    Transform group, node;
    node.SetParent(&group, false);
    for (Transform* transform : {&group, &node}) {
        transform->SetTranslation({1, 2, 3}, Space::kParent);
        transform->SetScale({0, 0, 0});
    }
    // Seen from the hidden node, everything else is far away.
    const Vector3 local = node.GetInverseGlobalMatrix().TransformVector34({1, 2, 4});
    EXPECT_TRUE(std::isfinite(local.z) && local.z > 1e6f);
}

TEST(Transform, RotatesAroundAPoint) {
    Quaternion quarter;
    quarter.SetAxisAngle({0, -1, 0}, Math::kPi / 2);
    const struct {
        Space space;
        Vector3 point, expected;
    } cases[] = {
        // The node stands at (3, 0, 0) below a parent at (1, 0, 0) and is turned a quarter to the left.
        {Space::kGlobal, {0, 0, 0}, {0, 0, -4}},
        {Space::kParent, {0, 0, 0}, {1, 0, -3}},
        {Space::kLocal, {0, 0, -1}, {3, 0, -1}},
        {Space(3), {0, 0, 0}, {4, 0, 0}},
    };
    for (const auto& c : cases) {
        Transform parent, node;
        parent.SetTranslation({1, 0, 0}, Space::kParent);
        node.SetParent(&parent, false);
        node.SetTranslation({3, 0, 0}, Space::kParent);
        node.SetRotation(quarter, Space::kParent);
        node.RotateAround(c.point, quarter, c.space);
        EXPECT_TRUE(IsNear(node.GetTranslation(Space::kGlobal), c.expected)) << int(c.space);
        EXPECT_EQ(node.GetRotation(Space::kParent), quarter);
    }
    // A moon that moves by a degree in each frame, after half an hour.
    Quaternion degree;
    degree.SetAxisAngle({0, 1, 0}, Math::kDegreesToRadians);
    Transform moon;
    moon.SetTranslation({10, 0, 0}, Space::kGlobal);
    for (int i = 0; i < 100000; ++i) moon.RotateAround({}, degree, Space::kGlobal);
    EXPECT_NEAR(moon.GetTranslation(Space::kGlobal).Length(), 10, 1e-3f);
}

TEST(Transform, TargetsPointsInEverySpace) {
    Testing::RandomGeometry random;
    for (int i = 0; i < 100; ++i) {
        for (const Space space : kSpaces) {
            Chain chain(random, true, false);
            Transform& node = chain.last;
            Vector3 point = random.Vector(-5, 5), up = random.Direction();
            Vector3 target = point;
            if (space == Space::kParent) node.ParentToGlobal(target, true, true, true, true);
            if (space == Space::kLocal) node.LocalToGlobal(target, true, true, true, true);
            node.Target(point, up, 1, space);
            const Vector3 position = node.GetTranslation(Space::kGlobal);
            EXPECT_TRUE(
                IsNear(node.GetDirection(Space::kGlobal), Vector3(target - position).Normalize(), 1e-3f));
            if (space == Space::kGlobal) {
                EXPECT_GE(node.GetYAxis(Space::kGlobal).Dot(up), -1e-4f);
                EXPECT_NEAR(node.GetXAxis(Space::kGlobal).Dot(up), 0, 1e-3f);
            }
        }
    }

    Transform node;
    node.Target({-5, 0, 0}, {0, 1, 0}, 0.5f, Space::kGlobal);
    EXPECT_TRUE(IsNear(node.GetDirection(Space::kGlobal), {-0.70711f, 0, -0.70711f}));
    const Quaternion before = node.GetRotation(Space::kGlobal);
    node.Target({0, 0, 0}, {0, 1, 0}, 1, Space::kGlobal);
    node.Target({9, 0, 0}, {0, 0, 0}, 1, Space::kGlobal);
    node.Target({9, 0, 0}, {0, 1, 0}, -1, Space::kGlobal);
    EXPECT_EQ(node.GetRotation(Space::kGlobal), before);
    // Straight up: any side will do.
    node.Target({0, 9, 0}, {0, 1, 0}, 1, Space::kGlobal);
    EXPECT_TRUE(IsNear(node.GetDirection(Space::kGlobal), {0, 1, 0}));
}

}  // namespace Corvane::EngineCore
